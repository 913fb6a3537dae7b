// Calls exports as the game does: through their host functions, with arguments in registers, on a
// guest stack and in guest memory. For one thread, which the guest's kernel must know.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/kernel/imports.h>
#include <orvane/system/kernel_state.h>

#include <array>
#include <cstring>
#include <vector>

namespace orvane::testing {

class GuestCaller {
 public:
  GuestCaller() = default;
  ~GuestCaller() { memory_.SystemFree(stack_); }
  GuestCaller(const GuestCaller&) = delete;
  GuestCaller& operator=(const GuestCaller&) = delete;

  // All of the result register.
  uint64_t operator()(PPCFunc* function, const std::vector<uint64_t>& arguments = {}) {
    for (int i = 0; const uint64_t argument : arguments) {
      if (i < 8) ctx_.r(3 + i) = argument;
      if (i >= 8) At<be_u32>(stack_ + 0x54 + 8 * (i - 8)) = static_cast<uint32_t>(argument);
      ++i;
    }
    ctx_.r1 = stack_;
    function(ctx_, memory_.virtual_membase());
    return ctx_.r3;
  }

  // Guest addresses, valid while this lives.
  uint32_t Reserve(size_t size) {
    if (next_ + size > stack_ + kSize) std::abort();
    return std::exchange(next_, next_ + static_cast<uint32_t>(size + 7) / 8 * 8);
  }
  template <typename T>
  uint32_t Put(const T& value) {
    const uint32_t address = Reserve(sizeof value);
    std::memcpy(memory_.TranslateVirtual(address), &value, sizeof value);
    return address;
  }
  uint32_t PutWords(auto... words) {
    return Put(std::array{be_u32(static_cast<uint32_t>(words))...});
  }

  template <typename T>
  T& At(uint64_t address) const {
    return *memory_.TranslateVirtual<T>(static_cast<uint32_t>(address));
  }
  uint32_t Word(uint64_t address) const { return At<be_u32>(address); }
  std::string Text(uint64_t address, size_t size) const { return {&At<char>(address), size}; }

 private:
  static constexpr uint32_t kSize = 0x40000;
  static constexpr uint32_t kStackSize = 0x100;

  memory::Memory& memory_ = *system::kernel_state()->memory();
  const uint32_t stack_ = memory_.SystemAlloc(kSize, 32);
  uint32_t next_ = stack_ + kStackSize;
  PPCContext ctx_{};
};

}  // namespace orvane::testing
