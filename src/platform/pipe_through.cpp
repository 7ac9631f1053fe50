#include "platform/pipe_through.h"

#include <array>
#include <cstdio>
#include <memory>
#include <stdexcept>

#include "platform/descriptor.h"

namespace {

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

}  // namespace

std::string pipe_through(const std::string& command, std::string_view input) {
  // The command reads a file, so that neither side ever waits for the other.
  const File text(std::tmpfile(), std::fclose);
  if (!text || std::fwrite(input.data(), 1, input.size(), text.get()) != input.size() ||
      std::fflush(text.get()) != 0) {
    throw_system_error(command);
  }
  const std::string path = "/dev/fd/" + std::to_string(fileno(text.get()));
  File output(popen((command + " < " + path).c_str(), "r"), pclose);
  if (!output) throw_system_error(command);
  std::string result;
  std::array<char, 65536> buffer;
  while (const std::size_t count = std::fread(buffer.data(), 1, buffer.size(), output.get())) {
    result.append(buffer.data(), count);
  }
  if (pclose(output.release()) != 0) throw std::runtime_error(command + " : échec");
  return result;
}
