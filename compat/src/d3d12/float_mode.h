// How the device calculates, whatever mode the calling thread is in: to the nearest, without
// exceptions, denormals taken for 0.
#pragma once

#include <cstdint>

namespace compat::d3d12 {

class FloatMode {
 public:
  FloatMode() {
    asm volatile("stmxcsr %0" : "=m"(saved_) : : "memory");
    Load(0x9FC0);
  }
  ~FloatMode() { Load(saved_); }
  FloatMode(const FloatMode&) = delete;

 private:
  // The compiler must not move arithmetic across the change.
  static void Load(uint32_t mode) { asm volatile("ldmxcsr %0" : : "m"(mode) : "memory"); }

  uint32_t saved_;
};

}  // namespace compat::d3d12
