#include "renderer.h"

#include <algorithm>

namespace compat::d3d12 {
namespace {

// Parts share no vertices, so they should not be too small, nor too few for the threads.
constexpr uint32_t kLargestPart = 256;
constexpr uint32_t kSmallestPart = 32;

// What is collected takes memory.
constexpr uint64_t kMostPrimitives = 1 << 18;
constexpr size_t kMostDraws = 1 << 13;

}  // namespace

Renderer::Renderer(Workers& workers) : workers_(workers) {
  for (int i = 0; i < workers.count(); ++i) stages_.push_back(std::make_unique<Stages>());
}

void Renderer::Add(const DrawCall& call) {
  Draw draw{call, PrimitiveSource(call)};
  const uint64_t count = uint64_t{draw.source.primitive_count()} * call.instance_count;
  if (count == 0) return;
  draws_.push_back(std::move(draw));
  primitive_count_ += count;
}

bool Renderer::is_full() const {
  return primitive_count_ >= kMostPrimitives || draws_.size() >= kMostDraws;
}

void Renderer::DivideIntoParts() {
  parts_.clear();
  const auto threads = static_cast<uint32_t>(workers_.count());
  for (Draw& draw : draws_) {
    draw.first_part = static_cast<uint32_t>(parts_.size());
    const uint32_t count = draw.source.primitive_count();
    const uint32_t size = std::clamp(count / (threads * 2), kSmallestPart, kLargestPart);
    for (uint32_t instance = 0; instance < draw.call.instance_count; ++instance) {
      for (uint32_t first = 0; first < count; first += size) {
        parts_.push_back({static_cast<uint32_t>(&draw - draws_.data()), instance, first,
                          std::min(size, count - first)});
      }
    }
    draw.end_part = static_cast<uint32_t>(parts_.size());
  }
}

void Renderer::Finish() {
  if (draws_.empty()) return;
  DivideIntoParts();
  chunks_.resize(parts_.size());
  workers_.Run(static_cast<uint32_t>(parts_.size()), [this](int worker, uint32_t number) {
    const Part& part = parts_[number];
    const Draw& draw = draws_[part.draw];
    chunks_[number] =
        stages_[worker]->geometry.Run(draw.call, draw.source, part.instance, part.first, part.count);
  });

  Area tiles;
  for (const PrimitiveChunk& chunk : chunks_) tiles.Include(chunk.tiles);
  const int width = tiles.right - tiles.left;
  const int tile_count = width * (tiles.bottom - tiles.top);
  workers_.Run(static_cast<uint32_t>(tile_count), [&](int worker, uint32_t number) {
    DrawTile(stages_[worker]->pixel, tiles.left + static_cast<int>(number) % width,
             tiles.top + static_cast<int>(number) / width);
  });

  for (const auto& stages : stages_) stages->geometry.Clear();
  states_.Clear();
  draws_.clear();
  primitive_count_ = 0;
}

void Renderer::DrawTile(PixelStage& stage, int x, int y) {
  for (const Draw& draw : draws_) {
    bool has_begun = false;
    for (uint32_t i = draw.first_part; i < draw.end_part; ++i) {
      const PrimitiveChunk& chunk = chunks_[i];
      for (const uint32_t number : chunk.At(x, y)) {
        if (!has_begun) stage.Begin(draw.call);
        has_begun = true;
        stage.Draw(chunk.primitives[number], x, y);
      }
    }
    if (has_begun) stage.End();
  }
}

}  // namespace compat::d3d12
