#pragma once

#include <string>

/// Studies of every kind on given networks. They print their results, and draw a figure into the
/// folder `plots` when it has a name.
void demo_static(const std::string& plots);
void demo_dynamic(const std::string& plots);
void demo_emt(const std::string& plots);
