// The current value of every register of the console GPU, in the host's byte order. Guest threads
// and the GPU's own thread read and write it without a lock, one word at a time.
#pragma once

#include <array>
#include <cstdint>

namespace orvane::graphics {

class RegisterFile {
 public:
  static constexpr uint32_t kRegisterCount = 0x5003;

  void Clear() { values_.fill(0); }

  uint32_t& operator[](uint32_t index) { return values_[index]; }
  uint32_t operator[](uint32_t index) const { return values_[index]; }

 private:
  std::array<uint32_t, kRegisterCount> values_{};
};

// Indices, under the names that the console has for them.
namespace reg {

inline constexpr uint32_t SQ_VS_CONST = 0x2307;
inline constexpr uint32_t SQ_PS_CONST = 0x2308;
inline constexpr uint32_t SHADER_CONSTANT_000_X = 0x4000;
inline constexpr uint32_t SHADER_CONSTANT_FETCH_00_0 = 0x4800;
inline constexpr uint32_t SHADER_CONSTANT_BOOL_000_031 = 0x4900;
inline constexpr uint32_t SHADER_CONSTANT_LOOP_00 = 0x4908;

}  // namespace reg

}  // namespace orvane::graphics
