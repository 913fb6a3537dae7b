/*
 * Keeps a fixed table that leads from key names to virtual-key codes and back, and a process-wide
 * list of named actions whose keys are texts in configuration variables. RegisterBind adds an
 * entry together with a flag that reads and writes the entry's key text. HandleKeyBinds turns the
 * texts into codes again at each event and runs the first live entry that matches. One mutex
 * covers the list.
 */
#include <orvane/core/cvar.h>
#include <orvane/ui/key_bindings.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

namespace orvane::ui {
namespace {

using KeyNames = std::vector<std::pair<std::string, uint16_t>>;

// Order matters where two names share a code: "Return" stands before "NumpadEnter", so the way
// back from 0x0D gives "Return".
KeyNames MakeKeyNames() {
  KeyNames names = {
      {"Backtick", 0xC0},   {"Minus", 0xBD},       {"Plus", 0xBB},        {"Comma", 0xBC},
      {"Period", 0xBE},     {"Semicolon", 0xBA},   {"Slash", 0xBF},       {"Backslash", 0xDC},
      {"LBracket", 0xDB},   {"RBracket", 0xDD},    {"Quote", 0xDE},       {"Escape", 0x1B},
      {"Return", 0x0D},     {"Space", 0x20},       {"Tab", 0x09},         {"Backspace", 0x08},
      {"Delete", 0x2E},     {"Insert", 0x2D},      {"Home", 0x24},        {"End", 0x23},
      {"PageUp", 0x21},     {"PageDown", 0x22},    {"Left", 0x25},        {"Right", 0x27},
      {"Up", 0x26},         {"Down", 0x28},        {"Shift", 0x10},       {"Control", 0x11},
      {"Alt", 0x12},        {"NumpadEnter", 0x0D}, {"NumpadPlus", 0x6B},  {"NumpadMinus", 0x6D},
      {"NumpadStar", 0x6A}, {"NumpadSlash", 0x6F}, {"PrintScreen", 0x2C}, {"Pause", 0x13},
      {"CapsLock", 0x14},   {"NumLock", 0x90},     {"ScrollLock", 0x91},  {"LMB", 0x01},
      {"RMB", 0x02},        {"MMB", 0x04},         {"Mouse4", 0x05},      {"Mouse5", 0x06},
  };
  // Codes count up with the numbers: "F" from 1 with 24 keys at 0x70 ends with "F24" at 0x70 + 23
  // = 0x87.
  const auto add_row = [&](const std::string& prefix, int first, int count, uint16_t first_code) {
    for (int i = 0; i < count; ++i) {
      names.emplace_back(prefix + std::to_string(first + i), static_cast<uint16_t>(first_code + i));
    }
  };
  add_row("F", 1, 24, 0x70);
  add_row("", 0, 10, 0x30);
  add_row("Numpad", 0, 10, 0x60);
  // The code of a letter key is the ASCII value of the capital, so "A" is 0x41.
  for (char letter = 'A'; letter <= 'Z'; ++letter)
    names.emplace_back(std::string(1, letter), letter);
  return names;
}

const KeyNames& key_names() {
  static const KeyNames names = MakeKeyNames();
  return names;
}

struct KeyBind {
  std::string name;
  cvar::Text key{""};
  std::function<void()> action;  // empty once it is unregistered
};

// Never destroyed, and entries stay where they are: the variables refer to them until the very end
// of the process.
struct KeyBinds {
  std::mutex lock;
  // A deque keeps references to its elements valid while it grows at the end; a vector would move
  // them.
  std::deque<KeyBind> entries;
};
KeyBinds& key_binds() {
  static KeyBinds& instance = *new KeyBinds;
  return instance;
}

}  // namespace

// The match is exact and minds the case: "F3" gives 0x72, "f3" gives 0, which stands for no key.
uint16_t ParseKeyName(std::string_view name) {
  const auto found = std::ranges::find(key_names(), name,
                                       [](const auto& key) { return std::string_view(key.first); });
  return found == key_names().end() ? 0 : found->second;
}

std::string KeyNameFromVirtualKey(uint16_t code) {
  const auto found = std::ranges::find(key_names(), code, &KeyNames::value_type::second);
  return found == key_names().end() ? "" : found->first;
}

void RegisterBind(std::string_view name, std::string_view default_key, std::string_view description,
                  std::function<void()> action) {
  KeyBinds& all = key_binds();
  std::lock_guard guard(all.lock);
  KeyBind& bind = all.entries.emplace_back();
  bind.name = name;
  bind.key.set(default_key);
  bind.action = std::move(action);
  // The callbacks hold a reference to the entry, so it is filled in before they are handed over.
  cvar::RegisterFlag({
      .name = bind.name,
      .type = cvar::FlagType::String,
      .category = "Input/Keybinds/System",
      .description = std::string(description),
      .parse =
          [&bind](std::string_view text) {
            // Text that names no key is accepted too. The bind then has no key until the text
            // changes again.
            bind.key.set(text);
            return true;
          },
      .get = [&bind] { return bind.key.get(); },
      .default_value = std::string(default_key),
  });
}

// Empties the action but leaves the entry, which the flag's callbacks still use. A later bind of
// the same name gets an entry of its own.
void UnregisterBind(std::string_view name) {
  KeyBinds& all = key_binds();
  std::lock_guard guard(all.lock);
  const auto is_it = [&](const KeyBind& bind) { return bind.name == name && bind.action; };
  const auto found = std::ranges::find_if(all.entries, is_it);
  if (found != all.entries.end()) found->action = nullptr;
}

bool HandleKeyBinds(KeyEvent& event) {
  KeyBinds& all = key_binds();
  std::lock_guard guard(all.lock);
  for (KeyBind& bind : all.entries) {
    if (!bind.action) continue;
    const uint16_t code = ParseKeyName(bind.key.get());
    // Without the test for 0, an event with code 0 would run a bind whose text names no key.
    if (code == 0 || code != event.key_code) continue;
    // The lock is held here and is not recursive, so an action must not register, unregister or
    // handle binds.
    bind.action();
    event.handled = true;
    return true;
  }
  return false;
}

}  // namespace orvane::ui
