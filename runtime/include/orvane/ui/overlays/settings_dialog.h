// All configuration variables by category, to be edited and saved. The application owns it.
#pragma once

#include <orvane/core/cvar.h>
#include <orvane/ui/imgui_dialog.h>

#include <array>
#include <filesystem>
#include <string>
#include <utility>

namespace orvane::ui {

struct CatNode;

class SettingsDialog final : public ImGuiDialog {
 public:
  SettingsDialog(ImGuiDrawer* drawer, std::filesystem::path config_path)
      : ImGuiDialog(drawer), config_path_(std::move(config_path)) {}

 private:
  void OnDraw(ImGuiIO& io) override;
  void DrawCategories();
  void DrawChildren(const CatNode& parent);
  void DrawRows();
  void DrawKeyBinding(const cvar::FlagEntry& entry);
  void DrawFooter();

  const std::filesystem::path config_path_;
  std::array<char, 128> search_{};
  std::string category_;   // empty for all
  std::string rebinding_;  // the variable that takes the next key, if any
};

}  // namespace orvane::ui
