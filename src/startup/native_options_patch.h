// Two ranges of the game's archive hold its options data. The game reads other bytes there, from a
// blob in the program, while the file stays as it is. For the UI thread, before the game runs.
//
// The blob, little-endian: 12 bytes of header, then for each range its offset in the archive (8
// bytes), its length (4 bytes), the bytes that are expected there and those that take their place.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>

namespace veyra {

// False, with the reason in the log, when the game will read its archive unchanged.
bool InstallNativeOptionsPatch(const std::filesystem::path& game_data_root);
// With another blob than the program's.
bool InstallNativeOptionsPatch(const std::filesystem::path& game_data_root,
                               std::span<const uint8_t> blob);

}  // namespace veyra
