// The log files of this run, and of those before it.
#pragma once

#include <filesystem>
#include <string>

namespace orvane {

// Makes the next numbered log file, "folder/app_001.log" in an empty folder, which is made when it
// is missing. Nobody else gets the same. Only the newest ten runs keep their files. Throws when the
// folder cannot be made or listed.
std::filesystem::path NextLogFile(const std::filesystem::path& folder, const std::string& app_name);

// Where the first file of a long run stays while later ones come and go: "app_001.start.log".
std::filesystem::path StartOfLog(const std::filesystem::path& file);

// Where LogLastLine writes.
void SetFileOfLastLine(const std::string& file);

}  // namespace orvane
