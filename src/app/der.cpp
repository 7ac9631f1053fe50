/*
 * Passes the arguments after the program's name to run_der.
 */
#include "demonstrations/command_line.h"

int main(int argc, char** argv) { return run_der({argv + 1, argv + argc}); }
