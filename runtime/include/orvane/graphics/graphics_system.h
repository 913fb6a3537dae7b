// The console's GPU, and how its picture comes into a window. So far this is only what the
// application needs to know of it.
#pragma once

#include <orvane/system/interfaces.h>
#include <orvane/ui/graphics_provider.h>
#include <orvane/ui/presenter.h>

#include <cstdint>
#include <filesystem>
#include <memory>

namespace orvane::graphics {

class GraphicsSystem : public system::IGraphicsSystem {
 public:
  bool HasPresenter() const override { return presenter_ != nullptr; }
  void Shutdown() override {
    presenter_.reset();
    provider_.reset();
  }

  // Null before SetupPresentation, and where nothing can be shown.
  ui::GraphicsProvider* provider() const { return provider_.get(); }
  ui::Presenter* presenter() const { return presenter_.get(); }

  // Loads what earlier runs of the title have kept; returns when that is done if it is to block.
  virtual void InitializeShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                                       bool blocking) = 0;

 protected:
  std::unique_ptr<ui::GraphicsProvider> provider_;
  std::unique_ptr<ui::Presenter> presenter_;
};

}  // namespace orvane::graphics
