// Where the player is in the menu, and what each command does there. For the UI thread.
#pragma once

#include <array>
#include <optional>

#include "menu/menu_input.h"
#include "menu/option_editor.h"

namespace veyra {

class MenuState {
 public:
  MenuState(MenuInput& input, MenuHost host) : input_(input), editor_(std::move(host)) {}

  // On the tab and the rows where it was left.
  void Open();
  void ForceClose();
  void Process(MenuCommand command);

  MenuTab tab() const { return current_tab_; }
  std::span<const MenuOption> options() const { return GetOptionCatalog(current_tab_); }
  size_t selected_row() const { return selected_option_[static_cast<size_t>(current_tab_)]; }
  const MenuOption& selected_option() const { return options()[selected_row()]; }
  // The highlighted value, while the selected row's list is open.
  std::optional<size_t> dropdown_value() const { return dropdown_value_; }
  const MenuStatus& status() const { return status_; }
  const OptionEditor& editor() const { return editor_; }

 private:
  void ProcessInList(MenuCommand command);
  void MoveRow(int direction);
  void MoveTab(int direction);
  void ChangeOptionValue(int direction);
  void OpenDropdown();

  MenuInput& input_;
  OptionEditor editor_;
  MenuTab current_tab_ = MenuTab::kGraphics;
  std::array<size_t, kMenuTabCount> selected_option_{};
  std::optional<size_t> dropdown_value_;
  MenuStatus status_;
};

}  // namespace veyra
