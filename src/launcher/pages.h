// The rows of the launcher's pages: what each says and what it does. Navigation, actions and
// drawing all go by this one table.
#pragma once

#include <span>
#include <string_view>
#include <variant>

#include "launcher/launcher_window.h"

namespace veyra {

struct PageRow {
  // A setting that is on or off.
  using Switch = bool LauncherSettings::*;
  // A setting with a text for each of its values.
  struct Choice {
    int32_t LauncherSettings::*index;
    std::span<const std::u16string_view> texts;
  };
  struct Command {
    std::u16string_view text;
    void (*run)(LauncherWindow&);
  };

  std::u16string_view ValueText(const LauncherSettings& settings) const;
  // By +1 or -1, and around at the ends. Nothing for a command.
  void Step(LauncherSettings& settings, int32_t direction) const;

  std::u16string_view label;
  std::variant<Switch, Choice, Command> value;
};

std::u16string_view TitleOf(LauncherPage page);
// None for the friends' page, which has a row for each friend.
std::span<const PageRow> RowsOf(LauncherPage page);

}  // namespace veyra
