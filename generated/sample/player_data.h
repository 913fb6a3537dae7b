// What the stops for the player and the save find in the game's image.
#pragma once

#include <orvane/system/xam/content_records.h>

#include <cstdint>

namespace sample {

// The first of a title's own settings: binary, of up to 1,000 bytes.
inline constexpr uint32_t kSettingId = 0x63E83FFF;
inline constexpr uint32_t kSavedScore = 1234;
inline constexpr uint32_t kSavedVolume = 7;

struct PlayerData {
  char welcome[96] = "Player: welcome, {:s}! {} notifications were waiting, and a task has run.";
  char achievement[96] = "Player: achievement {} is worth {} points; unlocked before this run: {}.";

  char written[96] = "Save: '{:s}' is written, with its thumbnail and a setting of the profile.";
  char found[96] = "Save: found '{:s}' with the score {}; the profile has the volume {}.";
  char root_name[8] = "save";
  char score_path[16] = "save:\\score";
  orvane::be_u32 score = kSavedScore;
  orvane::be_u32 volume = kSavedVolume;
  orvane::be_u32 setting_id = kSettingId;
  orvane::system::xam::XCONTENT_DATA save = {.device_id = 1,
                                             .content_type = orvane::system::xam::kSavedGameContent,
                                             .display_name = {u'T', u'o', u'u', u'r'},
                                             .file_name = "tour"};
  // A PNG of one green pixel.
  uint8_t thumbnail[69] = {0x89, 0x50, 0x4E, 0x47, 0x0D, 0x0A, 0x1A, 0x0A, 0x00, 0x00, 0x00, 0x0D,
                           0x49, 0x48, 0x44, 0x52, 0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x01,
                           0x08, 0x02, 0x00, 0x00, 0x00, 0x90, 0x77, 0x53, 0xDE, 0x00, 0x00, 0x00,
                           0x0C, 0x49, 0x44, 0x41, 0x54, 0x78, 0x9C, 0x63, 0xF0, 0x5B, 0x66, 0x05,
                           0x00, 0x02, 0x74, 0x01, 0x2F, 0xEC, 0x0D, 0x0D, 0x9C, 0x00, 0x00, 0x00,
                           0x00, 0x49, 0x45, 0x4E, 0x44, 0xAE, 0x42, 0x60, 0x82};
};

}  // namespace sample
