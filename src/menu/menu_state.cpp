/*
 * Keeps the player's tab, a row for each tab and the open list, and turns commands into moves or
 * changes. Process sends a command to the list while one is open and otherwise to the rows and
 * tabs. Changes go through the OptionEditor, whose answer becomes the status; closing goes to
 * MenuInput.
 */
#include "menu/menu_state.h"

#include <utility>

namespace veyra {
namespace {

// Past either end comes the other.
size_t Step(size_t position, int direction, size_t count) {
  // The count is added first because the sum is unsigned: row 0 of 5 with -1 gives 4. The count
  // must not be 0.
  return (position + count + direction) % count;
}

}  // namespace

void MenuState::Open() {
  input_.Open();
  dropdown_value_.reset();
  status_ = {};
}

void MenuState::ForceClose() {
  input_.ForceClose();
  dropdown_value_.reset();
}

void MenuState::Process(MenuCommand command) {
  // While a list is open the tab commands do nothing, and kBack closes the list instead of the
  // menu.
  if (dropdown_value_) return ProcessInList(command);
  switch (command) {
    case MenuCommand::kNone:
      return;
    case MenuCommand::kUp:
      return MoveRow(-1);
    case MenuCommand::kDown:
      return MoveRow(+1);
    case MenuCommand::kLeft:
      return ChangeOptionValue(-1);
    case MenuCommand::kRight:
      return ChangeOptionValue(+1);
    case MenuCommand::kAccept:
      return selected_option().kind == MenuOptionKind::kChoice ? OpenDropdown()
                                                               : ChangeOptionValue(+1);
    case MenuCommand::kBack:
      return input_.Close();
    case MenuCommand::kPreviousTab:
      return MoveTab(-1);
    case MenuCommand::kNextTab:
      return MoveTab(+1);
  }
}

void MenuState::ProcessInList(MenuCommand command) {
  using enum MenuCommand;
  const MenuOption& option = selected_option();
  if (command == kUp || command == kLeft) {
    dropdown_value_ = Step(*dropdown_value_, -1, option.values.size());
  } else if (command == kDown || command == kRight) {
    dropdown_value_ = Step(*dropdown_value_, +1, option.values.size());
  } else if (command == kAccept) {
    // The exchange closes the list whatever the editor answers, so a refused value also leads back
    // to the row.
    status_ = editor_.ApplyChoiceValue(current_tab_, option, *std::exchange(dropdown_value_, {}));
  } else if (command == kBack) {
    dropdown_value_.reset();
    status_ = {"DROPDOWN CLOSED"};
  }
}

void MenuState::MoveRow(int direction) {
  selected_option_[static_cast<size_t>(current_tab_)] =
      Step(selected_row(), direction, options().size());
}

void MenuState::MoveTab(int direction) {
  current_tab_ =
      static_cast<MenuTab>(Step(static_cast<size_t>(current_tab_), direction, kMenuTabCount));
}

void MenuState::ChangeOptionValue(int direction) {
  const MenuOption& option = selected_option();
  if (option.kind == MenuOptionKind::kChoice) {
    const size_t position = Step(editor_.PositionOf(option), direction, option.values.size());
    status_ = editor_.ApplyChoiceValue(current_tab_, option, position);
  } else if (option.kind == MenuOptionKind::kToggle) {
    // A toggle and an action take no notice of the direction, so kLeft does the same as kRight.
    status_ = editor_.Toggle(current_tab_, option);
  } else if (option.action == MenuAction::kCloseMenu) {
    input_.Close();
  } else {
    status_ = editor_.Run(option.action);
  }
}

void MenuState::OpenDropdown() {
  // The list starts at the value the editor reports, so accepting at once picks that same value.
  dropdown_value_ = editor_.PositionOf(selected_option());
  status_ = {"SELECT A VALUE - A APPLY / B CANCEL"};
}

}  // namespace veyra
