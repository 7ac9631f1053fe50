/*
 * Runs as a child process if so started, otherwise as the program.
 */
#include "platform/console.h"
#include "server/program.h"

int main(int argc, char** argv) {
  console::prepare();
  if (const auto status = run_as_child(argc, argv, jobs)) return *status;
  return run_program({argv + 1, argv + argc});
}
