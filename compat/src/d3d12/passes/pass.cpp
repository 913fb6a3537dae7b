/*
 * Recognises shaders by their checksums and gathers what the C++ code in their place needs. The
 * two FindPass functions match a compute stage or a whole graphics pipeline against the tables of
 * known kinds. For a dispatch or draw, MakePass then gives the registers' contents, as a
 * PassInput, to the make function of the kind that was found. Null from either step means that the
 * shaders have to run. For draws the vertex shader's arithmetic is repeated here, so that a pass
 * gets its rectangle in whole pixels.
 */
#include "pass.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "d3d12/float_mode.h"

namespace compat::d3d12 {

using dxbc::OperandType;

// Compares with the start of a range alone: where a range begins at register 2, a search for
// register 3 gives null. The result points into the program's declarations.
const shader::ResourceRange* PassInput::Find(OperandType type, uint32_t register_index) const {
  const auto& ranges = stage_.program->declarations.resources;
  const auto found = std::ranges::find_if(ranges, [&](const shader::ResourceRange& range) {
    return range.type == type && range.first == register_index;
  });
  return found == ranges.end() ? nullptr : &*found;
}

// With groups of 8 by 8 threads, 240 by 135 groups cover 1920 by 1080 pixels. An input made
// without group counts has zeros here and fails, as the third count has to be 1.
bool PassInput::Covers(uint32_t width, uint32_t height) const {
  const auto& group = stage_.program->declarations.thread_group_size;
  return groups_[0] * group[0] >= width && groups_[1] * group[1] >= height && groups_[2] == 1;
}

std::span<const uint32_t> PassInput::Constants() const {
  const auto* range = Find(OperandType::kConstantBuffer, 0);
  return range ? resources_.FindConstantBuffer(*range, 0) : std::span<const uint32_t>();
}

shader::BufferView PassInput::Buffer(uint32_t register_index) const {
  const auto* range = Find(OperandType::kResource, register_index);
  return range ? resources_.FindBuffer(*range, register_index) : shader::BufferView();
}

const TextureView* PassInput::FindPicture(OperandType type, uint32_t register_index) const {
  const auto* range = Find(type, register_index);
  const TextureView* view = range ? resources_.FindView(*range, register_index) : nullptr;
  // A single picture has the shape of an array too, so the slices have to be counted as well.
  const bool is_picture = view && view->texture && view->shape == TextureView::Shape::kArray &&
                          view->sample_count == 1 && view->slice_count == 1;
  return is_picture ? view : nullptr;
}
const TextureView* PassInput::Texture(uint32_t register_index) const {
  return FindPicture(OperandType::kResource, register_index);
}
const TextureView* PassInput::WritableTexture(uint32_t register_index) const {
  return FindPicture(OperandType::kUnorderedAccessView, register_index);
}

const PassKind* FindPass(const ShaderStage& stage) {
  for (const std::span<const PassKind> kinds : {GammaPasses(), FxaaPasses()}) {
    const auto found = std::ranges::find(kinds, stage.program->checksum, &PassKind::checksum);
    // This points into the table behind the span, and so outlives the loop's own copy of the span.
    if (found != kinds.end()) return &*found;
  }
  return nullptr;
}

const RectanglePassKind* FindPass(const GraphicsPipeline& pipeline) {
  // With a single target the first entry is the one that counts, and with a single sample the
  // lowest bit of the mask.
  const D3D12_RENDER_TARGET_BLEND_DESC& blend = pipeline.blend.RenderTarget[0];
  const bool is_plain =
      pipeline.pixel && !pipeline.geometry && !pipeline.tessellation &&
      pipeline.target_count == 1 && pipeline.raster_samples == 1 && (pipeline.sample_mask & 1) &&
      !blend.BlendEnable && blend.RenderTargetWriteMask == D3D12_COLOR_WRITE_ENABLE_ALL &&
      !pipeline.depth_stencil.DepthEnable && !pipeline.depth_stencil.StencilEnable &&
      pipeline.raster.CullMode == D3D12_CULL_MODE_NONE &&
      pipeline.raster.FillMode == D3D12_FILL_MODE_SOLID;
  if (!is_plain) return nullptr;
  const std::span<const RectanglePassKind> kinds = PresentationPasses();
  const auto found = std::ranges::find_if(kinds, [&](const RectanglePassKind& kind) {
    return kind.vertex_checksum == pipeline.vertex.program->checksum &&
           kind.pixel_checksum == pipeline.pixel.program->checksum;
  });
  return found == kinds.end() ? nullptr : &*found;
}

namespace {

// What the runtime's vertex shader for rectangles makes of its constants: offset and size, where
// the viewport goes from -1 to 1, and upwards.
Area FindRectangle(std::span<const uint32_t> constants, const D3D12_VIEWPORT& viewport) {
  // Reads four words unchecked; MakePass turns away shorter constants before.
  float values[4];
  std::transform(constants.begin(), constants.begin() + 4, values, std::bit_cast<float, uint32_t>);
  // Positions have 1/256 of a pixel, and pixels belong to the rectangle that has their center.
  const auto first = [](float start, float length, float position) {
    // Rounds by the thread's current mode, which is why MakePass sets up its FloatMode before it
    // calls this.
    const float edge = std::nearbyint((start + length * 0.5f * (1 + position)) * 256) / 256;
    // An edge at 10.5 gives 10, as that pixel's center lies on it, and one at 10.75 gives 11. Used
    // for both ends, this makes the end exclusive, and rectangles that touch share no pixel. The
    // clamp keeps the value within what an int can hold.
    return static_cast<int>(std::ceil(std::clamp(edge, -32768.0f, 32768.0f) - 0.5f));
  };
  const auto column = [&](float x) { return first(viewport.TopLeftX, viewport.Width, x); };
  const auto row = [&](float y) { return first(viewport.TopLeftY, viewport.Height, -y); };
  // For a viewport 1920 wide at 0, offset -1 and size 2 give columns 0 to 1920. Rows count
  // downwards, so an offset of 1 and a size of -2 cover the full height.
  return {column(values[0]), row(values[1]), column(values[0] + values[2]),
          row(values[1] + values[3])};
}

}  // namespace

std::unique_ptr<const Pass> MakePass(const PassKind& kind, const PassInput& input) {
  const FloatMode float_mode;
  return kind.make(input);
}

std::unique_ptr<const Pass> MakePass(const DrawCall& draw, ShaderResources& resources) {
  const FloatMode float_mode;
  const GraphicsPipeline& pipeline = *draw.pipeline;
  const bool is_rectangle = draw.topology == D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP &&
                            draw.vertex_count == 4 && draw.instance_count == 1 &&
                            !draw.is_indexed && draw.first_vertex == 0;
  // Up to here the resources are untouched; the null results further down leave them set for the
  // vertex shader.
  if (!pipeline.pass || !is_rectangle || draw.sample_counter) return nullptr;
  const OutputState& output = *draw.output;
  resources.Set(*draw.arguments, pipeline.vertex);
  const std::span<const uint32_t> constants = PassInput(resources, pipeline.vertex).Constants();
  if (constants.size() < 4 || !output.target_count || !output.targets[0].texture) return nullptr;
  const Area area = FindRectangle(constants, output.viewport).Intersection(draw.area);
  if (area.is_empty()) return nullptr;
  // The rectangle has been computed by now, so the same object can turn to the pixel shader's
  // registers.
  resources.Set(*draw.arguments, pipeline.pixel);
  return pipeline.pass->make({PassInput(resources, pipeline.pixel), output.targets[0], area});
}

}  // namespace compat::d3d12
