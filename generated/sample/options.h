// The sample's archive, and the blob by which the title changes two places of it for the game.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace sample {

// One file in the archive: as it is there, and as the game is to read it.
inline constexpr std::string_view kStoredOptions = "speakers 2.0, screen=television set";
inline constexpr std::string_view kPatchedOptions = "speakers 5.1, screen:PC monitor set";

struct OptionsRange {
  uint32_t start;
  uint32_t size;
};
inline constexpr OptionsRange kPatchedRanges[] = {{9, 3}, {20, 11}};
// The first ends inside a patched range, the second begins inside one.
inline constexpr OptionsRange kFirstRead = {0, 10}, kSecondRead = {21, 14};

// For the program that makes the game.
struct OptionsFiles {
  std::vector<uint8_t> archive;
  uint32_t place;  // of the options in it
  std::vector<uint8_t> blob;
};
OptionsFiles WriteOptionsFiles();

}  // namespace sample
