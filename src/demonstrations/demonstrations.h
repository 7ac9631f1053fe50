#pragma once

#include <string>

/// Studies of every kind on given networks. They print their results, and all but the last two draw
/// a figure into the folder `plots` when it has a name.
void demo_static(const std::string& plots);
void demo_dynamic(const std::string& plots);
void demo_emt(const std::string& plots);
void demo_dispatch(const std::string& plots);
void demo_opf(const std::string& plots);
void demo_sizing(const std::string& plots);
