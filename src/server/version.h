#pragma once

/// The version that the program tells its operators and clients.
inline constexpr const char* VERSION = "2.0.0";
