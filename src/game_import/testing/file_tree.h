// The files below a folder as a value that tests compare.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "cpk_builder/cpk_builder.h"
#include "testing/temp_folder.h"

namespace veyra {

using FileTree = std::map<std::string, std::string>;  // contents by relative path

inline FileTree ReadTree(const std::filesystem::path& folder) {
  FileTree tree;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    tree[entry.path().lexically_relative(folder)] = orvane::testing::ReadText(entry);
  }
  return tree;
}

inline void WriteTree(const std::filesystem::path& folder, const FileTree& tree) {
  for (const auto& [name, content] : tree) {
    std::filesystem::create_directories((folder / name).parent_path());
    orvane::testing::WriteText(folder / name, content);
  }
}

inline std::string TextOf(const orvane::cpk_builder::Bytes& bytes) {
  return {bytes.begin(), bytes.end()};
}

// An archive with these files, compressed where they are long enough.
inline std::string Pack(const FileTree& tree) {
  orvane::cpk_builder::Archive archive;
  for (const auto& [name, content] : tree) {
    archive.files.push_back({"", name, {content.begin(), content.end()}, true});
  }
  return TextOf(BuildCpk(archive));
}

}  // namespace veyra
