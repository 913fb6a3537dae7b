// While it lives, file dialogs are answered by a script that comes first on PATH in yad's place.
// They still need a display to be created. A dialog without an answer is dismissed.
#pragma once

#include <initializer_list>
#include <string>

#include "testing/stand_in_program.h"

namespace orvane::testing {

class ScriptedDialogs {
 public:
  // For the next dialogs, one each.
  void Answer(std::initializer_list<std::filesystem::path> paths) const {
    std::string lines;
    for (const auto& path : paths) lines += path.string() + '\n';
    WriteText(yad_ / "answers", lines);
  }
  // Between the two, dialogs stay open.
  void Hold() const { WriteText(yad_ / "held", ""); }
  void LetGo() const { std::filesystem::remove(yad_ / "held"); }

  // One on each line.
  std::string LastArguments() const { return ReadText(yad_ / "arguments"); }

 private:
  const StandInProgram yad_{"yad", R"sh(cd "$HERE"
printf '%s\n' "$@" >arguments
while [ -e held ]; do sleep 0.01; done
[ -s answers ] && head -n 1 answers && sed -i 1d answers)sh"};
};

}  // namespace orvane::testing
