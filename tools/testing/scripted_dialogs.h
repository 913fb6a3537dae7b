// While it lives, file dialogs are answered by a script that stands first on PATH in yad's place.
// They still need a display to be created. A dialog without an answer is dismissed.
#pragma once

#include <cstdlib>
#include <initializer_list>
#include <string>

#include "testing/temp_folder.h"

namespace orvane::testing {

class ScriptedDialogs {
 public:
  ScriptedDialogs() : old_path_(std::getenv("PATH")) {
    WriteText(folder_ / "yad", R"sh(#!/bin/sh
cd "$(dirname "$0")"
printf '%s\n' "$@" >arguments
while [ -e held ]; do sleep 0.01; done
[ -s answers ] && head -n 1 answers && sed -i 1d answers
)sh");
    std::filesystem::permissions(folder_ / "yad", std::filesystem::perms::owner_all);
    setenv("PATH", (folder_.path().string() + ':' + old_path_).c_str(), /*overwrite=*/true);
  }
  ~ScriptedDialogs() { setenv("PATH", old_path_.c_str(), /*overwrite=*/true); }

  // For the next dialogs, one each.
  void Answer(std::initializer_list<std::filesystem::path> paths) const {
    std::string lines;
    for (const auto& path : paths) lines += path.string() + '\n';
    WriteText(folder_ / "answers", lines);
  }
  // Between the two, dialogs stay open.
  void Hold() const { WriteText(folder_ / "held", ""); }
  void LetGo() const { std::filesystem::remove(folder_ / "held"); }

  // One on each line.
  std::string LastArguments() const { return ReadText(folder_ / "arguments"); }

 private:
  const TempFolder folder_;
  const std::string old_path_;
};

}  // namespace orvane::testing
