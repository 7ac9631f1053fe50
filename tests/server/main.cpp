#include <gtest/gtest.h>

#include <cstring>

#include "obey.h"
#include "platform/console.h"
#include "server/program.h"

// The tests start processes of this program, and with the first argument "program" the server as
// a whole.
int main(int argc, char** argv) {
  console::prepare();
  Jobs all = jobs;
  all["obey"] = obey;
  if (const auto status = run_as_child(argc, argv, all)) return *status;
  if (argc > 1 && std::strcmp(argv[1], "program") == 0) {
    return run_program({argv + 2, argv + argc});
  }
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
