#include "veyra_app.h"

#include <orvane/platform/filesystem.h>
#include <orvane/ppc/image_info.h>

#include <system_error>

// The translated game defines it.
extern FuncMapping func_mappings[];

namespace veyra {
namespace {

// Where the game's executable lies in guest memory.
PPCImageInfo ImageInfo() {
  return {.code_base = 0x82180000,
          .code_size = 0x727A00,
          .image_base = 0x82000000,
          .image_size = 0xD20000,
          .func_mappings = func_mappings};
}

bool HoldsGame(const std::filesystem::path& folder) {
  std::error_code error;
  return std::filesystem::is_regular_file(folder / "default.xex", error);
}

}  // namespace

std::unique_ptr<orvane::ui::WindowedApp> VeyraApp::Create(
    orvane::ui::WindowedAppContext& app_context) {
  return std::make_unique<VeyraApp>(app_context);
}

VeyraApp::VeyraApp(orvane::ui::WindowedAppContext& app_context)
    : OrvaneApp(app_context, "veyra", ImageInfo(), "") {}

void VeyraApp::OnConfigurePaths(orvane::PathConfig& paths) {
  const std::filesystem::path folder = orvane::filesystem::GetExecutableFolder();
  if (paths.game_data_root.empty()) {
    paths.game_data_root = HoldsGame(folder) ? folder : folder / "game";
  }
  paths.user_data_root = folder / "saves";
  if (paths.update_data_root.empty()) paths.update_data_root = paths.game_data_root;
}

}  // namespace veyra

orvane::ui::AppCreator orvane::ui::GetTitleAppCreator() {
  return &veyra::VeyraApp::Create;
}
