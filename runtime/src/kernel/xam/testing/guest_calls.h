// Calling exports as a game does, with their records in guest memory. Tests name fields by their
// offsets, so they share no mistake with the exports' own records. Needs a running kernel.
#pragma once

#include <orvane/kernel/imports.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "testing/guest_caller.h"

namespace orvane::testing {

// A place in guest memory. As an argument it is its address.
struct GuestPlace {
  operator uint32_t() const { return address; }  // NOLINT

  uint8_t* host() const { return system::kernel_state()->memory()->TranslateVirtual(address); }
  GuestPlace At(size_t offset) const { return {address + static_cast<uint32_t>(offset)}; }
  GuestPlace Follow(size_t offset) const { return {Word(offset)}; }

  uint32_t Word(size_t offset = 0) const { return LoadBigEndian<uint32_t>(host() + offset); }
  uint64_t Long(size_t offset = 0) const { return LoadBigEndian<uint64_t>(host() + offset); }
  std::vector<uint32_t> Words(size_t count) const {
    std::vector<uint32_t> words;
    while (words.size() < count) words.push_back(Word(4 * words.size()));
    return words;
  }
  std::string Bytes(size_t count) const { return {host(), host() + count}; }
  std::string Text() const { return reinterpret_cast<const char*>(host()); }
  std::u16string WideText() const {
    std::u16string text;
    while (const auto unit = LoadBigEndian<char16_t>(host() + 2 * text.size())) text += unit;
    return text;
  }

  void Put(std::initializer_list<uint32_t> words) const {
    uint8_t* place = host();
    for (const uint32_t word : words)
      StoreBigEndian<uint32_t>(std::exchange(place, place + 4), word);
  }
  // Without terminators.
  void Put(std::string_view bytes) const { std::ranges::copy(bytes, host()); }
  void Put(std::u16string_view text) const {
    for (size_t i = 0; i < text.size(); ++i) StoreBigEndian<char16_t>(host() + 2 * i, text[i]);
  }

  uint32_t address = 0;
};

// Zeroed but for what it is given.
struct GuestBlock : GuestPlace {
  explicit GuestBlock(uint32_t size = 0x1000)
      : GuestPlace{system::kernel_state()->memory()->SystemAlloc(size, 32)} {}
  explicit GuestBlock(std::initializer_list<uint32_t> words) : GuestBlock(0x1000) { Put(words); }
  explicit GuestBlock(std::string_view bytes) : GuestBlock(0x1000) { Put(bytes); }
  explicit GuestBlock(std::u16string_view text) : GuestBlock(0x1000) { Put(text); }
  ~GuestBlock() { system::kernel_state()->memory()->SystemFree(address); }
  GuestBlock(const GuestBlock&) = delete;
  GuestBlock& operator=(const GuestBlock&) = delete;
};

// What it leaves in r3. From any thread.
uint64_t Call(PPCFunc* function, const auto&... arguments) {
  return GuestCaller()(function, {static_cast<uint64_t>(arguments)...});
}

// Of a listener: "9=1 9=0".
inline std::string TakeNotifications(uint64_t listener) {
  const GuestBlock pair;
  std::string text;
  while (Call(__imp__XNotifyGetNext, listener, 0, pair, pair.At(4))) {
    text += (text.empty() ? "" : " ") + std::to_string(pair.Word()) + '=' +
            std::to_string(pair.Word(4));
  }
  return text;
}

}  // namespace orvane::testing
