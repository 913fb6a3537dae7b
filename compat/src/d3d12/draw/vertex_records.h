// Moves the values of vertices between their records and the lanes of a shader; see linkage.h.
#pragma once

#include <immintrin.h>

#include <algorithm>
#include <span>

#include "d3d12/pipeline/linkage.h"
#include "d3d12/shader/engine/executor.h"

namespace compat::d3d12 {

// Lane i gets the values of record i.
inline void ReadRecords(std::span<const Link> links, std::span<const float* const> records,
                        shader::Executor& executor) {
  for (const Link& link : links) {
    float* values = executor.lanes(link.place).floats();
    for (size_t lane = 0; lane < records.size(); ++lane) values[lane] = records[lane][link.index];
  }
}

// The first lanes' outputs become records that follow each other; `place_of` says where component i
// of a record is.
template <typename PlaceOf>
void WriteRecords(const shader::Executor& executor, const RecordLayout& layout, PlaceOf place_of,
                  int lane_count, float* records) {
  static constexpr shader::Lanes kNothing{};
  const auto component_count = static_cast<uint32_t>(layout.places.size());
  const uint32_t stride = layout.stride();
  for (uint32_t i = 0; i < component_count; i += 4) {
    const float* sources[4];
    for (uint32_t j = 0; j < 4; ++j) {
      const shader::Place place =
          i + j < component_count ? place_of(layout.places[i + j]) : shader::Place{0};
      sources[j] = place ? executor.lanes(place).floats() : kNothing.floats();
    }
    for (int lane = 0; lane < lane_count; lane += 4) {
      __m128 rows[4];
      for (int j = 0; j < 4; ++j) rows[j] = _mm_load_ps(sources[j] + lane);
      _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
      for (int j = 0; j < std::min(4, lane_count - lane); ++j) {
        _mm_store_ps(records + (lane + j) * stride + i, rows[j]);
      }
    }
  }
}

inline void WriteRecords(const shader::Executor& executor, const RecordLayout& layout,
                         int lane_count, float* records) {
  WriteRecords(
      executor, layout, [](shader::Place place) { return place; }, lane_count, records);
}

}  // namespace compat::d3d12
