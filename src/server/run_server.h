#pragma once

#include "server/command_line.h"

/// Serves calculation requests until Ctrl+C or the request to terminate; returns the exit status
/// that tells of it.
int run_server(const Options& options);
