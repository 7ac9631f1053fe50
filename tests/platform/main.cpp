#include <gtest/gtest.h>

#include "obey.h"
#include "platform/console.h"

// The tests start processes of this program.
int main(int argc, char** argv) {
  console::prepare();
  if (const auto status = run_as_child(argc, argv, {{"obey", obey}})) return *status;
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
