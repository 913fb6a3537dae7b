// How the device calculates, whatever mode the calling thread is in: to the nearest, without
// exceptions, denormals taken for 0.
#pragma once

#include <cstdint>

namespace compat::d3d12 {

class FloatMode {
 public:
  FloatMode() {
    asm volatile("stmxcsr %0" : "=m"(saved_) : : "memory");
    if (is_changed()) Load(kMode);
  }
  ~FloatMode() {
    if (is_changed()) Load(saved_);
  }
  FloatMode(const FloatMode&) = delete;

 private:
  static constexpr uint32_t kMode = 0x9FC0;
  static constexpr uint32_t kFlags = 0x3F;  // What has happened, not what is to be done.

  // Loading a mode holds up all arithmetic under way, and mostly it is there already.
  bool is_changed() const { return (saved_ & ~kFlags) != kMode; }
  // The compiler must not move arithmetic across the change.
  static void Load(uint32_t mode) { asm volatile("ldmxcsr %0" : : "m"(mode) : "memory"); }

  uint32_t saved_;
};

}  // namespace compat::d3d12
