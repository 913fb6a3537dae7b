// The frame debugger's interface for the program under it. Whoever asked for it owns it.
#pragma once

#include <orvane/platform/dynamic_library.h>

#include <memory>

namespace orvane::ui {

class RenderDocAPI {
 public:
  // Null unless the debugger's library is in the process or can be found.
  static std::unique_ptr<RenderDocAPI> CreateIfConnected();

  // The table of functions of version 1.0.0.
  const void* GetAPI() const { return api_; }

 private:
  RenderDocAPI() = default;

  DynamicLibrary library_;
  void* api_ = nullptr;
};

}  // namespace orvane::ui
