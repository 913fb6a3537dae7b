/*
 * Draws the settings window: a search field on top, categories on the left, matching variables on
 * the right and a save button below. The members search_, category_ and rebinding_ carry the
 * user's choices from frame to frame, while the tree and the rows are made anew from the
 * registered flags each time. DrawRows sends an entry to DrawVariable or, for a key binding, to
 * DrawKeyBinding; both store a new value through cvar::SetFlagByName.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ui/imgui_names.h>
#include <orvane/ui/overlays/settings_dialog.h>

#include <tuple>

#include "ui/overlays/setting_editors.h"
#include "ui/overlays/settings_model.h"

namespace orvane::ui {
namespace {

constexpr float kCategoriesWidth = 160;
constexpr float kFooterHeight = 30;
constexpr float kEditorColumn = 240;
constexpr float kEditorWidth = 160;
constexpr float kLeafIndent = 8;

struct LifecycleLook {
  const char* text;
  ImVec4 color;
};

LifecycleLook LookOf(cvar::Lifecycle lifecycle) {
  switch (lifecycle) {
    case cvar::Lifecycle::InitOnly:
      return {"Read-only - set at initialization only", {1, 0.4f, 0.4f, 1}};
    case cvar::Lifecycle::Live:
      return {"Live - changes apply immediately", {0.4f, 1, 0.4f, 1}};
    case cvar::Lifecycle::RequiresRestart:
      return {"Requires restart to take effect", {1, 1, 0.4f, 1}};
  }
  // Reached only by a value that none of the cases names; it gets white and no text.
  return {"", {1, 1, 1, 1}};
}

bool IsDisabled(const cvar::FlagEntry& entry) {
  // The pad's keys mean nothing unless the keyboard stands in for one.
  return entry.lifecycle == cvar::Lifecycle::InitOnly ||
         (entry.category == "Input/Keybinds/Controller" && !cvar::GetFlagBool("mnk_mode"));
}

ImGuiTreeNodeFlags SelectedIf(bool is_selected) {
  return is_selected ? ImGuiTreeNodeFlags_Selected : ImGuiTreeNodeFlags_None;
}

void DrawVariable(const cvar::FlagEntry& entry) {
  const LifecycleLook look = LookOf(entry.lifecycle);
  ImGui::AlignTextToFramePadding();
  ImGui::TextColored(look.color, "%-20s", entry.name.c_str());
  // A disabled row has most need to say why.
  if (ImGui::IsItemHovered(ImGuiHoveredFlags_AllowWhenDisabled)) {
    if (entry.description.empty()) {
      ImGui::SetTooltip("[%s]", look.text);
    } else {
      ImGui::SetTooltip("%s\n[%s]", entry.description.c_str(), look.text);
    }
  }
  ImGui::SameLine(kEditorColumn);
  ImGui::SetNextItemWidth(kEditorWidth);
  // Most frames return no value, and then nothing is set.
  if (const auto value = EditSetting(entry)) cvar::SetFlagByName(entry.name, *value);
}

void WarnOfRivals(const cvar::FlagEntry& binding) {
  const int rival_count = CountRivalBindings(binding, cvar::GetFlagEntries());
  if (rival_count == 0) return;
  // Goes on in the row of the last item drawn, so this must be called when the row is otherwise
  // complete.
  ImGui::SameLine();
  ImGui::TextColored({1, 0.8f, 0.2f, 1}, "(!)");
  if (ImGui::IsItemHovered()) {
    ImGui::SetTooltip("Key '%s' is also bound to %d other action(s)", binding.get().c_str(),
                      rival_count);
  }
}

}  // namespace

void SettingsDialog::OnDraw(ImGuiIO&) {
  ImGui::SetNextWindowSize({620, 480}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowBgAlpha(0.85f);
  if (ImGui::Begin("Settings##orvane", nullptr, ImGuiWindowFlags_NoCollapse)) {
    ImGui::SetNextItemWidth(-1);
    ImGui::InputText("##search", search_.data(), search_.size());
    ImGui::Separator();
    // The negative height keeps the footer's strip free at the bottom; the list on the right does
    // the same, with a width of 0 to take what remains.
    if (ImGui::BeginChild("##cats", {kCategoriesWidth, -kFooterHeight}, ImGuiChildFlags_Borders)) {
      DrawCategories();
    }
    ImGui::EndChild();
    ImGui::SameLine();
    if (ImGui::BeginChild("##cvars", {0, -kFooterHeight})) DrawRows();
    ImGui::EndChild();
    DrawFooter();
  }
  ImGui::End();
}

void SettingsDialog::DrawCategories() {
  // The ID is fixed and only the shown text comes from the file's name. An empty category_ stands
  // for all variables, so the root is then the selected node.
  const bool is_open =
      ImGui::TreeNodeEx("##root", ImGuiTreeNodeFlags_DefaultOpen | SelectedIf(category_.empty()),
                        "%s", filesystem::PathToUtf8(config_path_.stem()).c_str());
  // Asks about the last item, so it has to come before the children are drawn.
  if (ImGui::IsItemClicked()) category_.clear();
  if (!is_open) return;
  DrawChildren(BuildCategoryTree(cvar::GetFlagEntries()));
  ImGui::TreePop();
}

void SettingsDialog::DrawChildren(const CatNode& parent) {
  for (const auto& [name, node] : parent.children) {
    const bool is_selected = node.has_entries && node.path == category_;
    // A leaf is where some entry's category ends, so it can be chosen without a look at
    // has_entries.
    if (node.children.empty()) {
      ImGui::Indent(kLeafIndent);
      if (ImGui::Selectable(name.c_str(), is_selected)) category_ = node.path;
      ImGui::Unindent(kLeafIndent);
      continue;
    }
    // OpenOnArrow keeps a click on the name from folding the node, so that it can choose the
    // category instead.
    const bool is_open = ImGui::TreeNodeEx(name.c_str(), ImGuiTreeNodeFlags_OpenOnArrow |
                                                             ImGuiTreeNodeFlags_DefaultOpen |
                                                             SelectedIf(is_selected));
    // A node that is just a step on the way, like "UIX" when there is only "UIX/Deep/Down", cannot
    // be chosen.
    if (ImGui::IsItemClicked() && node.has_entries) category_ = node.path;
    if (is_open) {
      DrawChildren(node);
      ImGui::TreePop();
    }
  }
}

void SettingsDialog::DrawRows() {
  for (const cvar::FlagEntry& entry : cvar::GetFlagEntries()) {
    if (!PassesFilter(entry, search_.data(), category_)) continue;
    // The widgets of all rows have the same labels; the variable's name tells them apart.
    ImGui::PushID(entry.name.c_str());
    // Called for every row, with the condition as its argument, so that EndDisabled always has its
    // partner.
    ImGui::BeginDisabled(IsDisabled(entry));
    if (IsKeyBinding(entry)) {
      DrawKeyBinding(entry);
    } else {
      DrawVariable(entry);
    }
    ImGui::EndDisabled();
    ImGui::PopID();
  }
}

void SettingsDialog::DrawKeyBinding(const cvar::FlagEntry& entry) {
  ImGui::Text("%-20s", entry.description.c_str());
  ImGui::SameLine(kEditorColumn);
  // Holds one name at most, so one row at a time waits for a key, and it looks for one only while
  // it is drawn.
  if (rebinding_ == entry.name) {
    // Only a notice, so its result is not used: a click on it is taken as the left mouse button
    // like a click elsewhere.
    ImGui::Button("Press any key...##v", {140, 0});
    if (const auto key = CapturePressedKey()) {
      // An empty name ends the waiting and keeps the old key, whereas no name at all, the case
      // above, means waiting on.
      if (!key->empty()) cvar::SetFlagByName(entry.name, *key);
      rebinding_.clear();
    }
  } else {
    ImGui::Text("%-10s", entry.get().c_str());
    ImGui::SameLine();
    // The button reacts when the mouse is released, so the press that started the rebinding is
    // over and is not captured in the next frame.
    if (ImGui::SmallButton("Rebind##v")) rebinding_ = entry.name;
    ImGui::SameLine();
    if (ImGui::SmallButton("Reset##v")) cvar::SetFlagByName(entry.name, entry.default_value);
  }
  WarnOfRivals(entry);
}

void SettingsDialog::DrawFooter() {
  ImGui::Separator();
  // How it went is in the log.
  if (ImGui::Button("Save to config")) std::ignore = cvar::SaveConfig(config_path_);
  ImGui::SameLine();
  ImGui::TextDisabled("(%s)", filesystem::PathToUtf8(config_path_).c_str());
}

}  // namespace orvane::ui
