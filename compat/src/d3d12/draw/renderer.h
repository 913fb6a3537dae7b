// Carries out draws. It collects them until something else needs their results: then first all
// their vertices are worked on, in parts, and after them the screen, tile by tile. In each tile the
// primitives of all draws follow each other in the order in which they were asked for, so every
// pixel sees them in that order, whatever the number of threads.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "arena.h"
#include "d3d12/turn_lock.h"
#include "d3d12/workers.h"
#include "draw_call.h"
#include "geometry_stage.h"
#include "pixel_stage.h"

namespace compat::d3d12 {

class Renderer {
 public:
  // With the lock, others are let in between.
  Renderer(Workers& workers, TurnLock* lock);

  // A copy that lives until the draws are done.
  template <typename State>
  const State* Keep(const State& state) {
    return new (states_.Take<State>(1)) State(state);
  }

  // Its states have to live until the next Finish: see Keep.
  void Add(const DrawCall& draw);
  void Finish();
  bool has_draws() const { return !draws_.empty(); }
  // There is so much to do that it should be done before more is added.
  bool is_full() const;

 private:
  struct Draw {
    DrawCall call;
    PrimitiveSource source;
  };

  struct Part {
    uint32_t draw;
    uint32_t instance;
    uint32_t first;
    uint32_t count;
    uint32_t expected_primitives;
  };

  // One for each thread.
  struct Stages {
    GeometryStage geometry;
    PixelStage pixel;
  };

  void DivideIntoParts();
  void DrawParts(std::span<const Part> parts);
  // Goes on with that one of the parts that reach into its row, and leaves the number of the next.
  // Returns whether all are done.
  bool DrawTile(std::span<const Part> parts, PixelStage& stage, int x, int y, size_t& next) const;

  Workers& workers_;
  TurnLock* const lock_;
  std::vector<std::unique_ptr<Stages>> stages_;
  Arena states_;
  std::vector<Draw> draws_;
  uint64_t primitive_count_ = 0;
  std::vector<Part> parts_;
  std::vector<PrimitiveChunk> chunks_;  // By part.
  // By row of tiles: the parts that reach into it.
  std::vector<std::vector<uint32_t>> parts_of_rows_;
  std::vector<size_t> progress_;  // By tile: what DrawTile left.
};

}  // namespace compat::d3d12
