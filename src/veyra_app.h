// The title's application: the runtime's own, with this game in it.
#pragma once

#include <orvane/app/orvane_app.h>

#include <memory>

namespace veyra {

class VeyraApp final : public orvane::OrvaneApp {
 public:
  static std::unique_ptr<orvane::ui::WindowedApp> Create(
      orvane::ui::WindowedAppContext& app_context);

  explicit VeyraApp(orvane::ui::WindowedAppContext& app_context);

  // Everything lies beside the program.
  void OnConfigurePaths(orvane::PathConfig& paths) override;
  // All keys are the game's: none opens an overlay.
  void OnKeyDown(orvane::ui::KeyEvent&) override {}
};

}  // namespace veyra
