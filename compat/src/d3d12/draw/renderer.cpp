/*
 * Turns collected draws into pixels in two passes over one list of parts. Finish cuts the draws
 * into parts and groups these into batches; for each batch, DrawParts has the workers make one
 * chunk of primitives per part and then visit the tiles that the chunks reach. A part's number in
 * its batch also names its chunk and stands in the lists by row. Parts are made by draw, instance
 * and first primitive, so going through the numbers upwards keeps the order of the draws.
 */
#include "renderer.h"

#include <algorithm>

#include "d3d12/report.h"

namespace compat::d3d12 {
namespace {

// Parts share no vertices, so they should not be too small, nor too few for the threads.
constexpr uint32_t kLargestPart = 256;
constexpr uint32_t kSmallestPart = 32;
// Patches become many triangles each.
constexpr uint32_t kMostPatches = 16;
// An estimate that only sizes the batches: a quad divided 64 times each way makes 8192 triangles.
constexpr uint32_t kTrianglesPerPatch = 256;

// What is collected takes memory.
constexpr uint64_t kMostPrimitives = 1 << 18;
constexpr size_t kMostDraws = 1 << 13;

}  // namespace

Renderer::Renderer(Workers& workers, TurnLock* lock) : workers_(workers), lock_(lock) {
  for (int i = 0; i < workers.count(); ++i) stages_.push_back(std::make_unique<Stages>());
}

void Renderer::Add(const DrawCall& call) {
  Draw draw{call, PrimitiveSource(call)};
  const uint64_t count = uint64_t{draw.source.primitive_count()} * call.instance_count;
  if (count == 0) return;
  draw.call.has_run_away = new (states_.Take<std::atomic<bool>>(1)) std::atomic<bool>(false);
  draws_.push_back(std::move(draw));
  primitive_count_ += count;
}

bool Renderer::is_full() const {
  return primitive_count_ >= kMostPrimitives || draws_.size() >= kMostDraws;
}

void Renderer::DivideIntoParts() {
  parts_.clear();
  const auto threads = static_cast<uint32_t>(workers_.count());
  for (const Draw& draw : draws_) {
    const bool has_patches = draw.call.pipeline->tessellation.has_value();
    const uint32_t count = draw.source.primitive_count();
    // Aims at two parts per thread for each instance. With 4 threads, 1000 primitives make 8 parts
    // of 125; 100 would give a size of 12, which is raised to 32, so the parts have 32, 32, 32 and
    // 4.
    const uint32_t size = std::clamp(count / (threads * 2), has_patches ? 1 : kSmallestPart,
                                     has_patches ? kMostPatches : kLargestPart);
    for (uint32_t instance = 0; instance < draw.call.instance_count; ++instance) {
      for (uint32_t first = 0; first < count; first += size) {
        const uint32_t part_size = std::min(size, count - first);
        parts_.push_back({static_cast<uint32_t>(&draw - draws_.data()), instance, first, part_size,
                          part_size * (has_patches ? kTrianglesPerPatch : 1)});
      }
    }
  }
}

void Renderer::Finish() {
  DivideIntoParts();
  for (size_t first = 0; first < parts_.size();) {
    size_t end = first;
    // The sum is tested before a part is added, so a batch has at least one part and passes the
    // limit by less than one.
    for (uint64_t primitives = 0; end < parts_.size() && primitives < kMostPrimitives; ++end) {
      primitives += parts_[end].expected_primitives;
    }
    DrawParts(std::span(parts_).subspan(first, end - first));
    first = end;
  }
  // Has to come before the states are cleared, as the flags that Add made live among them.
  if (std::ranges::any_of(draws_, [](const Draw& draw) { return draw.call.has_run_away->load(); }))
    Report("A shader does not end; the loops of its draw were cut short");
  states_.Clear();
  draws_.clear();
  primitive_count_ = 0;
}

void Renderer::DrawParts(std::span<const Part> parts) {
  chunks_.resize(parts.size());
  workers_.Run(static_cast<uint32_t>(parts.size()), [&](int worker, uint32_t number) {
    const Part& part = parts[number];
    const Draw& draw = draws_[part.draw];
    chunks_[number] = stages_[worker]->geometry.Run(draw.call, draw.source, part.instance,
                                                    part.first, part.count);
  });

  Area tiles;
  for (const PrimitiveChunk& chunk : chunks_) tiles.Include(chunk.tiles);
  parts_of_rows_.resize(std::max<size_t>(parts_of_rows_.size(), tiles.bottom));
  for (std::vector<uint32_t>& row : parts_of_rows_) row.clear();
  for (uint32_t i = 0; i < chunks_.size(); ++i) {
    for (int y = chunks_[i].tiles.top; y < chunks_[i].tiles.bottom; ++y)
      parts_of_rows_[y].push_back(i);
  }
  const int width = tiles.right - tiles.left;
  const int tile_count = width * (tiles.bottom - tiles.top);
  progress_.assign(static_cast<size_t>(tile_count), 0);
  // Each pass visits all tiles again, and finished ones return at once. A tile is left unfinished
  // only if there is a lock, so the pointer is not null below.
  for (std::atomic<bool> is_done = false; !is_done;) {
    is_done = true;
    workers_.Run(static_cast<uint32_t>(tile_count), [&](int worker, uint32_t number) {
      const int x = tiles.left + static_cast<int>(number) % width;
      const int y = tiles.top + static_cast<int>(number) / width;
      if (!DrawTile(parts, stages_[worker]->pixel, x, y, progress_[number])) is_done = false;
    });
    if (!is_done) lock_->LetOthersIn();
  }
  for (const auto& stages : stages_) stages->geometry.Clear();
}

bool Renderer::DrawTile(std::span<const Part> parts, PixelStage& stage, int x, int y,
                        size_t& next) const {
  constexpr uint32_t kNoDraw = ~0u;
  uint32_t draw = kNoDraw;
  const std::vector<uint32_t>& reaching = parts_of_rows_[y];
  for (; next < reaching.size(); ++next) {
    const uint32_t i = reaching[next];
    const std::span<const uint32_t> numbers = chunks_[i].At(x, y);
    if (numbers.empty()) continue;
    // Asked before the part is begun: next still names it, so the following pass starts with it
    // and draws nothing twice.
    if (lock_ && lock_->IsTurnOver()) break;
    if (parts[i].draw != draw) {
      if (draw != kNoDraw) stage.End();
      draw = parts[i].draw;
      stage.Begin(draws_[draw].call);
    }
    for (const uint32_t number : numbers) stage.Draw(chunks_[i].primitives[number], x, y);
  }
  // Needed after a break too, as the worker's stage goes on to other tiles.
  if (draw != kNoDraw) stage.End();
  return next == reaching.size();
}

}  // namespace compat::d3d12
