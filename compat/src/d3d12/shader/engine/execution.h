// The state of a running program.
#pragma once

#include "d3d12/shader/operation.h"
#include "d3d12/shader/program/program.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace compat::shader {

inline constexpr size_t kMaxLevels = 128;

// No constant buffer is larger.
inline constexpr uint32_t kMaxVectors = 4096;

struct Execution;
struct Handlers;

using Handler = const uint16_t* (*)(const uint16_t* code, std::byte* file, Execution* execution,
                                    const Handlers* handlers);

struct Handlers {
  std::array<Handler, kOperationWordCount> by_word;
};

// What exists for each instruction set of the processor.
struct Engine {
  // One set of operations writes whole vectors, the other only the lanes that run.
  const Handlers* all_lanes;
  const Handlers* some_lanes;
  // Writes whole vectors as well.
  void (*fill)(Lanes& target, uint32_t value, LaneMask lanes);
  void (*copy)(Lanes& target, const Lanes& source, LaneMask lanes);
  // In all lanes. Vectors have to wait for what was written in narrower ones.
  void (*add)(Lanes& target, const Lanes& source, uint32_t value);
};

// An open block of the control flow. A lane is either running or in one mask of one level.
struct Level {
  LaneMask entered = 0;    // Of a loop or switch: who came into it, or into this round.
  LaneMask aside = 0;      // Done with the block, or waiting for its other branch.
  LaneMask continued = 0;  // Of a loop: waiting for the next round.
  LaneMask undecided = 0;  // Of a switch: not yet at their label.
  std::array<uint16_t, kLaneCount> labels{};
};

struct Execution {
  LaneMask running = 0;
  LaneMask occupied = 0;  // Lanes with something to do; the others hold rubbish.
  LaneMask writing = 0;   // Lanes whose writes to memory count.
  int64_t budget = 0;     // Instructions left.
  bool is_over_budget = false;

  const Handlers* handlers = nullptr;
  Engine engine{};
  const Program* program = nullptr;
  const uint16_t* code = nullptr;
  Resources* resources = nullptr;
  std::vector<std::span<const uint32_t>> constant_buffers;
  std::vector<BufferView> buffers;

  // Geometry shaders.
  std::array<uint16_t, kLaneCount> emitted_vertices{};
  std::array<uint16_t, kLaneCount> strips{};

  std::array<Level, kMaxLevels> levels;
};

Engine Sse41Engine();
Engine Avx2Engine();
Engine Avx512Engine();

// Memory operations, the same code for all processors. `code` starts with the operation.
#define X(name) void name(const uint16_t* code, std::byte* file, Execution& execution);
COMPAT_SHADER_MEMORY(X)
#undef X

}  // namespace compat::shader
