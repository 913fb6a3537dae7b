/*
 * Small helpers that place the records folder and turn times and ids into text.
 */
#include "record_files.h"

#include <fmt/chrono.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/content_manager.h>

#include <ctime>

namespace orvane::kernel::xam {

std::filesystem::path RecordsRoot(const system::KernelState& kernel_state) {
  // Both "data/user" and "data/user/" give "data".
  const std::filesystem::path& root = kernel_state.content_manager()->root_path();
  // Without a name it ends in a separator.
  return root.has_filename() ? root.parent_path() : root.parent_path().parent_path();
}

std::string FormatUtcTime(std::chrono::system_clock::time_point time, const char* format) {
  const std::tm parts = fmt::gmtime(time);
  char text[64];
  // strftime gives 0 when the text doesn't fit in the 64 bytes, so the result is then empty.
  return {text, std::strftime(text, sizeof text, format, &parts)};
}

std::string Hex32(uint32_t value) {
  return fmt::format("{:08X}", value);
}
std::string Hex64(uint64_t value) {
  return fmt::format("{:016X}", value);
}

}  // namespace orvane::kernel::xam
