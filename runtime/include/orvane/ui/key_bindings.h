// Keys that do something of the runtime's own, such as opening an overlay. The key of each is a
// configuration variable that holds the key's name.
#pragma once

#include <orvane/ui/window.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace orvane::ui {

// The virtual-key code, 0 for what is not a key's name. Case counts.
uint16_t ParseKeyName(std::string_view name);
// Empty when the key has no name.
std::string KeyNameFromVirtualKey(uint16_t code);

// `name` is the variable's. The action must not register or unregister bindings.
void RegisterBind(std::string_view name, std::string_view default_key, std::string_view description,
                  std::function<void()> action);
void UnregisterBind(std::string_view name);

// Runs the action of the first binding with that key, and marks the event handled. False when there
// is none.
bool HandleKeyBinds(KeyEvent& event);

}  // namespace orvane::ui
