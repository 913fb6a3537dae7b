// The save tool: unlocks the game's content in the active player's save and fills the purse, after
// making a backup. It works on the files alone, before there is a runtime. Any one thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

namespace veyra {

// What comes with the translated game; a build may lack either.
struct SaveUnlockData {
  std::optional<uint32_t> title_id;
  // Records of six upper-case hexadecimal digits: four of an offset into the content flags, two of
  // the byte to store there.
  std::string_view unlock_table;
};

// Returns the text for the status line. Unless that reports success, the save is as it was.
std::u16string_view RunSaveUnlock(const std::filesystem::path& program_folder,
                                  const SaveUnlockData& data);
// The same without the look at whether the game is running.
std::u16string_view UnlockActiveSave(const std::filesystem::path& program_folder,
                                     const SaveUnlockData& data);

// False without a table, and at a damaged record or one beyond the end; earlier ones stay applied.
[[nodiscard]] bool ApplySaveUnlock(std::span<uint8_t> save, std::string_view unlock_table);

}  // namespace veyra
