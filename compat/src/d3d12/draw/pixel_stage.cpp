/*
 * Takes the primitives of a draw through rasterising, depth and stencil tests, the pixel shader
 * and the color targets. Draw starts the rasteriser, which hands quads and blocks back to Add.
 * Covered quads, perhaps of several primitives, wait in a queue until it is full or the order of
 * drawing demands that Shade run the shader for them. Whole blocks can go past the queue if the
 * draw allows it, which Begin decides. End has to follow the last Draw, as quads may still be
 * waiting.
 */
#include "pixel_stage.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace compat::d3d12 {

using shader::LaneMask;

void PixelStage::Begin(const DrawCall& draw) {
  draw_ = &draw;
  pipeline_ = draw.pipeline;
  const OutputState& output = *draw.output;
  depth_stencil_ = DepthStencilTarget(*pipeline_, output);
  allowed_samples_ = 0;
  for (uint32_t i = 0; i < kSamplesPerPixel; ++i) {
    // Coverage has four bits for each sample, one for each pixel of the quad. A sample mask of
    // binary 101 gives 0x0F0F.
    if (pipeline_->sample_mask >> i & 1) allowed_samples_ |= 15u << (4 * i);
  }
  // These are reset before the early return below, or a draw without a pixel shader would keep the
  // flags of the draw before.
  has_color_ = false;
  shades_blocks_whole_ = false;
  keeps_order_ = pipeline_->writes_memory;
  if (!pipeline_->pixel) return;
  resources_.Set(*draw.arguments, pipeline_->pixel);
  executor_.Bind(pipeline_->pixel.program, resources_, draw.has_run_away);
  for (uint32_t i = 0; i < pipeline_->target_count; ++i) {
    const bool is_written = i < output.target_count && pipeline_->color_outputs[i];
    targets_[i] = is_written ? ColorTarget(output.targets[i], pipeline_->blend.RenderTarget[i],
                                           output.blend_factor)
                             : ColorTarget();
    has_color_ |= targets_[i].is_written();
    keeps_order_ |= targets_[i].is_blended();
  }
  shades_blocks_whole_ = MayShadeBlocksWhole();
}

// Blocks go to the targets without tests, counting or coverage of their own, so whatever needs one
// of these rules them out. Reads `targets_` and `has_color_`, so Begin has to set those first.
bool PixelStage::MayShadeBlocksWhole() const {
  const Coverage whole = WholePixels(15, pipeline_->raster_samples);
  if (depth_stencil_.is_tested() || draw_->sample_counter || pipeline_->runs_per_sample ||
      !(whole & allowed_samples_)) {
    return false;
  }
  // Shaders that write a framebuffer of their own leave nothing to do.
  if (!has_color_) return true;
  // If only sample 0 of four is allowed, writing a whole block would change the other three as
  // well.
  if (whole & ~allowed_samples_) return false;
  const auto takes_blocks = [](const ColorTarget& target) {
    return !target.is_written() || target.takes_blocks();
  };
  return !pipeline_->pixel.program->may_discard && !pipeline_->coverage_output &&
         std::all_of(targets_.begin(), targets_.begin() + pipeline_->target_count, takes_blocks);
}

void PixelStage::End() {
  // Late tests count their samples in here, so this comes before the sum is read.
  Shade();
  if (draw_->sample_counter && passed_samples_) {
    // Other threads' stages may add to the same counter. Samples are summed up locally to need
    // just one atomic operation here.
    draw_->sample_counter->fetch_add(passed_samples_, std::memory_order_relaxed);
  }
  passed_samples_ = 0;
}

void PixelStage::Draw(const Primitive& primitive, int tile_x, int tile_y) {
  // Runs keep this address while their quads wait, so the primitive must live until they are
  // shaded, in End at the latest.
  primitive_ = &primitive;
  tile_x_ = tile_x;
  tile_y_ = tile_y;
  const Area area = AreaInTile(primitive, tile_x, tile_y);
  if (area.is_empty()) return;
  if (depth_stencil_.is_tested()) depth_stencil_.memory().Prefetch(area);
  if (has_color_ && targets_[0].is_written()) targets_[0].memory().Prefetch(area);
  Rasterize(primitive, tile_x, tile_y, pipeline_->raster_samples, *this);
}

uint8_t& PixelStage::WaitingPixels(const Quad& quad) {
  // The mask needs a tile size that is a power of two. With tiles of 64 pixels, x = 70 becomes 6
  // and so column 3.
  return waiting_pixels_[(quad.y & (kTileSize - 1)) / 2][(quad.x & (kTileSize - 1)) / 2];
}

void PixelStage::Add(std::span<const Quad> quads, std::span<const Block> blocks) {
  const Weights weights = FindWeights(*primitive_, tile_x_, tile_y_);
  AddQuads(quads, weights);
  if (blocks.empty()) return;
  if (shades_blocks_whole_) return ShadeBlocksWhole(blocks, weights);
  for (const Block& block : blocks) {
    Quad listed[Block::kQuadCount];
    block.ListQuads(pipeline_->raster_samples, listed);
    AddQuads(listed, weights);
  }
}

// Holds if nothing the shader reads through links or as position varies over the primitive. A NaN
// is unequal to itself, so it counts as varying.
bool PixelStage::IsOfOneColor() const {
  const PixelInputs& inputs = pipeline_->pixel_inputs;
  const auto is_read = [](shader::Place place) { return place != 0; };
  const auto is_even = [&](const Link& link) {
    const auto value = [&](int vertex) { return primitive_->vertices[vertex][link.index]; };
    // Interpolation may take the sign from a zero, or leave it.
    return value(0) == value(1) && value(0) == value(2) &&
           (value(0) != 0.0f || !std::signbit(value(0)));
  };
  return !pipeline_->writes_memory && !primitive_->has_perspective &&
         std::ranges::none_of(inputs.system.position, is_read) &&
         std::ranges::all_of(inputs.links, is_even);
}

template <typename Write>
void PixelStage::WriteColors(Write write) {
  for (uint32_t i = 0; i < pipeline_->target_count && has_color_; ++i) {
    if (targets_[i].is_written()) write(targets_[i], &executor_.lanes(pipeline_->color_outputs[i]));
  }
}

void PixelStage::ShadeBlocksWhole(std::span<const Block> blocks, const Weights& weights) {
  static_assert(Block::kQuadCount == kQuadCount);
  // Quads of earlier primitives are drawn first, which also empties `runs_` for the single run
  // that covers a block.
  Shade();
  runs_[run_count_++] = {primitive_, weights, kQuadCount};
  if (IsOfOneColor()) {
    Quad quads[kQuadCount];
    // Any block would do, as the results are the same for all. Add has made sure that there is
    // one.
    blocks[0].ListQuads(pipeline_->raster_samples, quads);
    SetInputs(quads, kSamplesPerPixel);
    executor_.Run(shader::kAllLanes, shader::kAllLanes);
    WriteColors([&](const ColorTarget& target, const shader::Lanes* color) {
      target.WriteOneColor(blocks, color);
    });
    // Shade returns at once if no quads wait and would not remove this run, so it is done here.
    run_count_ = 0;
    return;
  }
  // A block ahead: wider vectors cannot read them before they have reached the cache.
  Quad quads[2][kQuadCount];
  // Two lists take turns: while block 3 is shaded from list 1, block 4 goes to list 0. Past the
  // last block there is nothing to list.
  const auto list = [&](size_t number) {
    if (number < blocks.size())
      blocks[number].ListQuads(pipeline_->raster_samples, quads[number % 2]);
  };
  list(0);
  for (size_t number = 0; number < blocks.size(); ++number) {
    list(number + 1);
    SetInputs(quads[number % 2], kSamplesPerPixel);
    executor_.Run(shader::kAllLanes, shader::kAllLanes);
    WriteColors([&](const ColorTarget& target, const shader::Lanes* color) {
      target.Write(blocks[number], color);
    });
  }
  run_count_ = 0;
}

// Queues what is left of a primitive's quads after the sample mask and early tests. Quads of one
// call share a run, and with it the depth plane for late tests, unless Shade comes between.
void PixelStage::AddQuads(std::span<const Quad> quads, const Weights& weights) {
  const DepthPlane plane =
      depth_stencil_.is_tested() ? depth_stencil_.FindPlane(*primitive_, weights) : DepthPlane();
  const bool is_tested_early = depth_stencil_.is_tested() && pipeline_->tests_early;
  const bool has_shader = static_cast<bool>(pipeline_->pixel);
  QuadRun* run = nullptr;
  for (const Quad& quad : quads) {
    Coverage coverage = quad.coverage & allowed_samples_;
    if (is_tested_early) coverage = depth_stencil_.Test({quad.x, quad.y, coverage}, plane);
    if (!coverage) continue;
    if (!has_shader) {
      Count(coverage);
      continue;
    }
    // No pixel may wait twice where order counts. If pixels 0011 of a quad wait, 0110 forces them
    // out first, while 1100 can join them.
    if (quad_count_ == kQuadCount || (keeps_order_ && WaitingPixels(quad) & PixelsOf(coverage))) {
      Shade();
      // Shade has emptied `runs_`, so the old pointer must not be extended.
      run = nullptr;
    }
    if (keeps_order_) WaitingPixels(quad) |= PixelsOf(coverage);
    // A run starts only with a quad to put in it, so runs never outnumber quads and the arrays
    // can't overflow.
    if (!run) {
      planes_[run_count_] = plane;
      run = &(runs_[run_count_++] = {primitive_, weights, 0});
    }
    // Centroids depend on the others, too.
    quads_[quad_count_] = {quad.x, quad.y, coverage | (quad.coverage & ~allowed_samples_)};
    // Ends are exclusive: runs of 2 and 3 quads end at 2 and 5.
    run->end = ++quad_count_;
  }
}

void PixelStage::Shade() {
  if (!quad_count_) return;
  if (pipeline_->runs_per_sample) {
    for (uint32_t i = 0; i < pipeline_->raster_samples; ++i) RunShader(i);
  } else {
    RunShader(kSamplesPerPixel);
  }
  // Clears only the marks of queued quads, and so needs `quad_count_` before it is reset.
  for (int i = 0; i < quad_count_ && keeps_order_; ++i) WaitingPixels(quads_[i]) = 0;
  quad_count_ = 0;
  run_count_ = 0;
}

void PixelStage::RunShader(uint32_t sample) {
  // Sample 2 alone has the bits 0xF00.
  const Coverage samples =
      allowed_samples_ & (sample < kSamplesPerPixel ? 15u << (4 * sample) : WholePixels(15));
  Quad drawn[kQuadCount];
  const std::span quads = std::span(drawn).first(quad_count_);
  LaneMask writing = 0;
  // Going backwards leaves quad 0 in the lowest four bits: pixels 1111 in quad 0 and 0001 in quad
  // 1 give 0x1F.
  for (size_t i = quads.size(); i-- > 0;) {
    quads[i] = quads_[i];
    quads[i].coverage &= samples;
    writing = writing << 4 | PixelsOf(quads[i].coverage);
  }
  if (!writing) return;
  // Takes the waiting quads, not the trimmed copies, because centroids need the coverage that the
  // mask removed.
  SetInputs(quads_, sample);
  // All four pixels of each quad run, covered or not, since derivatives need their neighbours.
  // Finish trims the copies before any color is written.
  Finish(quads, executor_.Run(shader::FirstLanes(4 * quad_count_), writing).discarded);
  WriteColors(
      [&](const ColorTarget& target, const shader::Lanes* color) { target.Write(quads, color); });
}

void PixelStage::SetInputs(const Quad* quads, uint32_t sample) {
  const PixelInputs& inputs = pipeline_->pixel_inputs;
  const bool has_samples = pipeline_->raster_samples > 1;
  // With one sample, a run for that sample is the same as one for the whole pixel.
  if (!has_samples) sample = kSamplesPerPixel;
  BestPixelFunctions().interpolate({.quads = quads,
                                    .runs = runs_,
                                    .run_count = run_count_,
                                    .sample = sample,
                                    .sample_count = pipeline_->raster_samples,
                                    .sample_mask = pipeline_->sample_mask,
                                    .system = &inputs.system,
                                    .links = inputs.links.data(),
                                    .link_count = inputs.links.size(),
                                    .has_perspective = inputs.has_perspective,
                                    .has_centroids = inputs.has_centroids && has_samples,
                                    .lanes = &executor_.lanes(0)});
}

void PixelStage::Count(Coverage coverage) {
  if (draw_->sample_counter) passed_samples_ += static_cast<uint64_t>(std::popcount(coverage));
}

// Discards and the shader's coverage come before the late test, so that it sees only samples that
// are left. Counting comes last, to include only those that passed.
void PixelStage::Finish(std::span<Quad> quads, LaneMask discarded) {
  const bool is_tested_late = depth_stencil_.is_tested() && !pipeline_->tests_early;
  if (!discarded && !pipeline_->coverage_output && !is_tested_late && !draw_->sample_counter)
    return;
  int run = 0;
  for (int i = 0; i < quad_count_; ++i) {
    // Null if the shader has no such output.
    const auto output = [&]<typename T>(shader::Place place, T) {
      // An element holds the four lanes of a quad, so `i` steps by quads.
      return place ? reinterpret_cast<const T*>(executor_.lanes(place).words) + i : nullptr;
    };
    Coverage& coverage = quads[i].coverage;
    coverage &= ~WholePixels(shader::LanesOfPart(discarded, i));
    if (const Words* const masks = output(pipeline_->coverage_output, Words())) {
      for (uint32_t sample = 0; sample < kSamplesPerPixel; ++sample) {
        // For sample 1 the inverted mask moves left by 30, which brings bit 1 to the sign. Pixels
        // whose bit was clear then lose their coverage in bits 4 to 7.
        coverage &= ~(shader::SignBits(~*masks << (31 - sample)) << (4 * sample));
      }
    }
    // One step is enough, because each run has at least one quad.
    if (i == runs_[run].end) ++run;
    if (is_tested_late) {
      coverage = depth_stencil_.Test(quads[i], planes_[run],
                                     {output(pipeline_->depth_output, shader::Floats()),
                                      output(pipeline_->stencil_output, Words())});
    }
    Count(coverage);
  }
}

}  // namespace compat::d3d12
