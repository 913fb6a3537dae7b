// What the files of achievements, of the leaderboard and of matches have in common.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>

namespace orvane::system {
class KernelState;
}

namespace orvane::kernel::xam {

// The folder that holds the user data root.
std::filesystem::path RecordsRoot(const system::KernelState& kernel_state);

// In whole seconds, with the conversions of strftime.
std::string FormatUtcTime(std::chrono::system_clock::time_point time,
                          const char* format = "%Y-%m-%dT%H:%M:%SZ");

std::string Hex32(uint32_t value);
std::string Hex64(uint64_t value);

}  // namespace orvane::kernel::xam
