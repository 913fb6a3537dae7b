// A runtime that has nothing but input, attached to a window. The thread that makes it is the UI
// thread.
#pragma once

#include <orvane/core/cvar.h>
#include <orvane/input/input_system.h>
#include <orvane/kernel/imports.h>
#include <orvane/system/memory.h>
#include <orvane/system/runtime.h>

#include <initializer_list>

#include "ui/win32/testing/recorded_window.h"

namespace orvane::testing {

class InputRuntime {
 public:
  // In guest memory, for the arguments of exports.
  struct Records {
    input::X_INPUT_STATE state;
    input::X_INPUT_CAPABILITIES capabilities;
    input::X_INPUT_VIBRATION vibration;
    input::X_INPUT_KEYSTROKE keystroke;
    be_u32 word;
  };

  // "none" leaves the silent pad alone.
  explicit InputRuntime(std::string_view backend = "sdl") {
    if (backend != "none") cvar::SetFlagByName("input_backend", backend);
    window->Open();
    runtime_.Setup(
        {.input_factory = [=](bool) { return input::InputSystem::Create(backend == "none"); }});
    input().AttachWindow(window.operator->());
    records = runtime_.memory()->TranslateVirtual<Records>(
        runtime_.memory()->SystemAlloc(sizeof(Records), 32));
  }
  ~InputRuntime() {
    input().DetachWindow();
    cvar::ResetAllFlags();
  }

  input::InputSystem& input() {
    return dynamic_cast<input::InputSystem&>(*runtime_.input_system());
  }
  uint32_t AddressOf(const void* record) { return runtime_.memory()->HostToGuest(record); }

  // As translated code calls it. Gives all of r3.
  uint64_t Call(PPCFunc* function, std::initializer_list<uint32_t> arguments) {
    for (size_t i = 0; i < arguments.size(); ++i) context_.r(3 + i) = arguments.begin()[i];
    function(context_, runtime_.memory()->virtual_membase());
    return context_.r3;
  }
  uint64_t GetState(uint32_t user, uint32_t flags = 0) {
    return Call(__imp__XamInputGetState, {user, flags, AddressOf(&records->state)});
  }

  ui::testing::RecordedWindow window;
  Records* records;

 private:
  Runtime runtime_{"", "", "", ""};
  PPCContext context_{};
};

}  // namespace orvane::testing
