// The title's application: the runtime's own, with this game in it. The entry point owns it, and
// the base calls its hooks on the UI thread, in the order in which they are listed here.
#pragma once

#include <orvane/app/orvane_app.h>

#include <memory>
#include <optional>

#include "startup/diagnostic_modes.h"

namespace veyra {

class NativeGameMenu;

class VeyraApp final : public orvane::OrvaneApp {
 public:
  static std::unique_ptr<orvane::ui::WindowedApp> Create(
      orvane::ui::WindowedAppContext& app_context);

  explicit VeyraApp(orvane::ui::WindowedAppContext& app_context);
  ~VeyraApp() override;

  // Begins with the launcher. False when the player quits there.
  bool SetupEnvironment() override;
  // Everything lies beside the program.
  void OnConfigurePaths(orvane::PathConfig& paths) override;
  void OnPreSetup(orvane::RuntimeConfig& config) override;
  // Signs the player in. Without one there is no game: the program says why and ends.
  std::optional<orvane::PathConfig> OnFinalizePaths(const orvane::PathConfig& paths,
                                                    ResumeCallback resume) override;
  void OnPostSetup() override;
  // All keys are the game's: none opens an overlay, and the menu hears only the pad.
  void OnKeyDown(orvane::ui::KeyEvent&) override {}
  void OnShutdown() override;

 private:
  void CreateMenu();
  void InstallAutopilot();

  const DiagnosticModes modes_ = DiagnosticModes::FromEnvironment();
  std::unique_ptr<NativeGameMenu> menu_;
};

}  // namespace veyra
