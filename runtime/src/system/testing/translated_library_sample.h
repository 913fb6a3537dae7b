// A library of a game in two forms: what its image must look like, and its translated code in a
// library of the host.
#pragma once

#include <cstdint>

namespace translated_library_sample {

inline constexpr uint32_t kImageBase = 0x83000000;
// It accepts to be loaded when this word is not 0, and counts the calls by their reasons after it.
inline constexpr uint32_t kAccepts = 0x83000800;
inline constexpr uint32_t kDetachCount = 0x83020000;
inline constexpr uint32_t kAttachCount = 0x83020004;

inline constexpr uint32_t kEntryPoint = 0x83010000;
inline constexpr uint32_t kTwice = 0x83010010;  // uint32_t Twice(uint32_t value)
inline constexpr uint32_t kSpinWithoutCalls = 0x83010020;

}  // namespace translated_library_sample
