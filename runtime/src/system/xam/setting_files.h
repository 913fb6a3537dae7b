// A title's settings on the disk: one file for each, named by its id, with the setting's bytes.
//
// Games spread one block of data over several settings. So what is saved together goes into the
// file "unfinished" first, and from there into the others. Wherever that is broken off, the next
// use of the folder ends it, and the settings are all of one save.
//
// For the user profile. Several programs may use a folder at once.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string>

namespace orvane::system::xam {

class ContentManager;

using SettingValues = std::map<uint32_t, std::string>;

// The ids are all those that the profile knows. Whatever else an unfinished save names is dropped:
// it may have come with a folder that somebody else has made.

// Those that have files.
SettingValues LoadSettings(const ContentManager& content, const std::set<uint32_t>& ids);
// False when nothing was saved, which the log explains.
bool SaveSettings(const ContentManager& content, const std::set<uint32_t>& ids,
                  const SettingValues& values);

}  // namespace orvane::system::xam
