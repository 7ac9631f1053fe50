/*
 * Prints a line and tests the stream after std::endl has flushed it, so a failed write shows at
 * once.
 */
#include "demonstrations/output.h"

#include <iostream>

#include "platform/descriptor.h"

void print(const std::string& text) {
  if (!(std::cout << text << std::endl)) throw_system_error("sortie standard");
}
