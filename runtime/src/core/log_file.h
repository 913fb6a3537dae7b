// The log file of this run.
#pragma once

#include <filesystem>
#include <string>

namespace orvane {

// Makes the next numbered log file, "folder/app_001.log" in an empty folder, which is made when it
// is missing. Nobody else gets the same. Throws when the folder cannot be made or listed.
std::filesystem::path NextLogFile(const std::filesystem::path& folder, const std::string& app_name);

}  // namespace orvane
