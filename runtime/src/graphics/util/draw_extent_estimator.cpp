/*
 * Finds how many pixel rows from the top a draw can reach, using the registers, guest memory and,
 * if need be, the vertex shader itself. EstimateMaxY takes the scissor's end as the upper bound
 * and, with clipping on, narrows it by the viewport. With clipping off, it can hand over to
 * EstimateVertexMaxY, which interprets the shader for each index, collects the exports in a sink
 * that is emptied before every run, and keeps the largest y. Where vertices can't be worked out
 * that way, the result is kAllRows, which leaves the decision to the scissor.
 */
#include <orvane/graphics/util/draw_extent_estimator.h>

#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/graphics/util/draw_registers.h>
#include <orvane/platform/bits.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

ORVANE_CVAR(bool, execute_unclipped_draw_vs_on_cpu, false, "GPU",
            "Execute unclipped draw vertex shader on CPU");
// Only read when the flag above is on and the scissor ends before kAllRows in x or y.
ORVANE_CVAR(bool, execute_unclipped_draw_vs_on_cpu_with_scissor, false, "GPU",
            "Execute unclipped draw VS on CPU with scissor");

namespace orvane::graphics {
namespace {

using xenos::kVertexIndexMask;

struct Corner {
  int32_t x;
  int32_t y;
};

// The offset moves the window scissor but not the screen scissor, so it is added before the
// minimum. An end of 40 with an offset of -50 gives -10, so callers must expect negative ends.
Corner GetScissorEnd(const RegisterFile& registers) {
  const auto window = registers.Get<reg::WindowScissorBottomRight>();
  const auto screen = registers.Get<reg::ScreenScissorBottomRight>();
  const auto offset = registers.Get<reg::WindowScissorTopLeft>().window_offset_disable
                          ? reg::WindowOffset{}
                          : registers.Get<reg::WindowOffset>();
  return {std::min<int32_t>(window.x + offset.x, screen.x),
          std::min<int32_t>(window.y + offset.y, screen.y)};
}

// From the shader's y to pixels.
struct ViewportY {
  explicit ViewportY(const RegisterFile& registers) {
    const auto control = registers.Get<reg::ViewportControl>();
    if (control.y_scale_enable) scale = registers.Get<float>(reg::PA_CL_VPORT_YSCALE);
    if (control.y_offset_enable) offset = registers.Get<float>(reg::PA_CL_VPORT_YOFFSET);
  }

  float scale = 1.0f;
  float offset = 0.0f;
};

// What moves all vertices down after the viewport, in halves of a pixel.
int32_t GetVertexShiftInHalves(const RegisterFile& registers) {
  const bool is_offset = registers.Get<reg::RasterizerMode>().vertex_window_offset;
  return (is_offset ? registers.Get<reg::WindowOffset>().y * 2 : 0) +
         (registers.Get<reg::VertexControl>().pixel_center ? 0 : 1);
}

uint32_t GetViewportRows(const RegisterFile& registers, uint32_t most_rows) {
  const ViewportY viewport(registers);
  // A flipped y has a negative scale, so its absolute value leads to the lower end. With a scale
  // of -100, an offset of 100.5 and one half of shift, that is 0.5 + 100.5 + 100 = 201.
  const float bottom = static_cast<float>(GetVertexShiftInHalves(registers)) * 0.5f +
                       viewport.offset + std::abs(viewport.scale);
  // Written this way round, the test also catches NaN. Together with the minimum, which is taken
  // in floats, it keeps the cast within the range of uint32_t.
  if (!(bottom > 0.0f)) return 0;
  return static_cast<uint32_t>(std::min(bottom, static_cast<float>(most_rows)));
}

// Those with a sample above the edge, after the rasterizer's rounding to 256ths.
uint32_t GetRowsAbove(const RegisterFile& registers, float y) {
  constexpr int32_t kPixel = 256, kHalf = kPixel / 2;
  // An edge above the top is raised to 0 before the samples are considered, so it gives no rows
  // with multisampling either: (0 + 128 + 127) / 256 = 0.
  int32_t edge = std::max(FloatToFixed15_8(y) + GetVertexShiftInHalves(registers) * kHalf, 0);
  if (registers.Get<reg::SurfaceInfo>().msaa_samples != xenos::MsaaSamples::k1X) edge += kHalf;
  // Row r has its center at 256 * r + 128 and counts if the edge is below that. An edge of 128
  // gives 255 / 256 = 0 rows and 129 gives 1, so a center exactly on the edge isn't covered.
  return static_cast<uint32_t>((edge + kHalf - 1) / kPixel);
}

float GetPointRadius(const RegisterFile& registers, std::optional<float> exported_diameter) {
  constexpr float kUnit = 0.125f;
  if (!exported_diameter) return registers.Get<reg::PointSize>().height * kUnit * 0.5f;
  // As integers, which gives negative sizes and NaN a limit too.
  const auto bits = [](float value) { return std::bit_cast<int32_t>(value); };
  const auto limits = registers.Get<reg::PointLimits>();
  // Positive floats sort like their bits. With the sign bit set, the integer is negative and is
  // raised to the minimum, while a NaN without it lies above infinity and is cut to the maximum.
  const int32_t raised = std::max(bits(*exported_diameter), bits(limits.min_size * kUnit));
  return std::bit_cast<float>(std::min(raised, bits(limits.max_size * kUnit))) * 0.5f;
}

// The numbers of a draw's vertices, as the vertex shader gets them.
class VertexIndices {
 public:
  VertexIndices(const RegisterFile& registers, std::span<const uint8_t> memory,
                TraceWriter* trace_writer)
      : registers_(registers) {
    const auto draw = registers.Get<reg::DrawInitiator>();
    if (draw.source_select != xenos::SourceSelect::kIndexBuffer) return;
    const auto buffer = registers.Get<reg::DmaSize>();
    index_size_ = xenos::GetIndexSize(draw.index_format);
    endian_ = GetIndexEndian(draw.index_format, buffer.endian());
    // Wraps the address into physical memory, so the subtraction that limits the span can't go
    // below zero.
    const uint32_t base = GetIndexBufferBase(registers) % memory::Memory::kPhysicalSize;
    const size_t size = std::min<uint32_t>(buffer.index_count, draw.index_count) * index_size_;
    bytes_ = memory.subspan(base, std::min(size, memory.size() - base));
    if (trace_writer) trace_writer->WriteMemoryRead(base, bytes_.size());
  }

  // Nothing for the reset index.
  std::optional<uint32_t> At(uint32_t position) const {
    uint32_t index = position;
    if (index_size_) {
      index = Read(position);
      // Compared before the offset is added, with both sides cut to 24 bits, so VGT_INDX_OFFSET
      // has no influence on which indices are skipped.
      if (registers_.Get<reg::RasterizerMode>().primitive_reset &&
          index == Low24Of(reg::VGT_MULTI_PRIM_IB_RESET_INDX)) {
        return std::nullopt;
      }
    }
    // The sum wraps at 24 bits. The maximum is applied last, so it wins if the minimum is above
    // it.
    index = (index + registers_[reg::VGT_INDX_OFFSET]) & kVertexIndexMask;
    return std::min(std::max(index, Low24Of(reg::VGT_MIN_VTX_INDX)),
                    Low24Of(reg::VGT_MAX_VTX_INDX));
  }

 private:
  uint32_t Low24Of(uint32_t register_index) const {
    return registers_[register_index] & kVertexIndexMask;
  }

  uint32_t Read(uint32_t position) const {
    const size_t offset = size_t{position} * index_size_;
    // Positions past the buffer or the end of memory still make a vertex, the one with index 0.
    if (offset >= bytes_.size()) return 0;
    uint32_t stored = 0;
    std::memcpy(&stored, &bytes_[offset], index_size_);
    return xenos::SwapWord(stored, endian_) & kVertexIndexMask;
  }

  const RegisterFile& registers_;
  uint32_t index_size_ = 0;  // 0 without an index buffer.
  xenos::Endian endian_{};
  std::span<const uint8_t> bytes_;
};

}  // namespace

// What one run of the shader said about its vertex.
class DrawExtentEstimator::PositionYExportSink final : public ShaderInterpreter::ExportSink {
 public:
  void AllocExport(AllocKind, uint32_t) override {}
  void Export(uint32_t export_register, const float* value, uint32_t value_mask) override {
    constexpr uint32_t kPosition = 62, kPointSizeEdgeFlagKillVertex = 63;
    const auto take = [&](uint32_t component, std::optional<float>& field) {
      // Components outside the mask stay empty, by which GetBottomOf tells an export that was not
      // made from one that is 0.
      if (value_mask >> component & 1) field = value[component];
    };
    if (export_register == kPosition) {
      take(1, y);
      take(3, w);
    } else if (export_register == kPointSizeEdgeFlagKillVertex) {
      take(0, point_size);
      take(2, kill);
    }
  }
  // Without this, a vertex whose shader skips an export would get the value of the vertex before
  // it.
  void Reset() { y = w = point_size = kill = std::nullopt; }

  std::optional<float> y, w, point_size, kill;
};

// The interpreter is given physical_memory_, which must therefore be declared before interpreter_
// in the class, as that sets the order of initialization.
DrawExtentEstimator::DrawExtentEstimator(const RegisterFile& register_file,
                                         const memory::Memory& memory, TraceWriter* trace_writer)
    : registers_(register_file),
      physical_memory_(memory.physical_membase(), memory::Memory::kPhysicalSize),
      trace_writer_(trace_writer),
      interpreter_(register_file, physical_memory_, trace_writer) {}

uint32_t DrawExtentEstimator::EstimateMaxY(bool try_to_estimate_vertex_max_y,
                                           const Shader& vertex_shader) {
  const Corner scissor = GetScissorEnd(registers_);
  const auto rows = static_cast<uint32_t>(std::max(scissor.y, 0));
  if (!registers_.Get<reg::ClipControl>().clip_disable) return GetViewportRows(registers_, rows);
  if (!try_to_estimate_vertex_max_y || !cvars::execute_unclipped_draw_vs_on_cpu()) return rows;

  // A game that has set a scissor has most likely made it fit.
  const bool has_scissor =
      static_cast<uint32_t>(scissor.x) < kAllRows || static_cast<uint32_t>(scissor.y) < kAllRows;
  if (has_scissor && !cvars::execute_unclipped_draw_vs_on_cpu_with_scissor()) return rows;
  return std::min(rows, EstimateVertexMaxY(vertex_shader));
}

uint32_t DrawExtentEstimator::EstimateVertexMaxY(const Shader& vertex_shader) {
  const auto draw = registers_.Get<reg::DrawInitiator>();
  if (draw.index_count == 0) return 0;
  const bool are_indices_known = draw.source_select == xenos::SourceSelect::kIndexBuffer ||
                                 draw.source_select == xenos::SourceSelect::kAutoIndex;
  if (!are_indices_known || vertex_shader.usage().uses_texture_fetch_results ||
      IsTessellated(registers_)) {
    return kAllRows;
  }

  const VertexIndices indices(registers_, physical_memory_, trace_writer_);
  PositionYExportSink vertex;
  interpreter_.SetShader(vertex_shader.type(), vertex_shader.ucode_dwords());
  interpreter_.SetExportSink(&vertex);
  float max_y = std::numeric_limits<float>::lowest();
  for (uint32_t position = 0; position < draw.index_count; ++position) {
    const std::optional<uint32_t> index = indices.At(position);
    if (!index) continue;
    vertex.Reset();
    // The shader gets its index in r0.x as a float, which holds every 24-bit integer exactly.
    interpreter_.temp_registers()[0][0] = static_cast<float>(*index);
    interpreter_.Execute();
    // A y that is NaN, such as 0 / 0 from a w of 0, fails the comparison and leaves the maximum
    // alone.
    if (const std::optional<float> y = GetBottomOf(vertex); y && *y > max_y) max_y = *y;
  }
  // The sink is a local variable, so the interpreter must let go of it before the return.
  interpreter_.SetExportSink(nullptr);
  return GetRowsAbove(registers_, max_y);
}

std::optional<float> DrawExtentEstimator::GetBottomOf(const PositionYExportSink& vertex) const {
  // The shift drops the sign bit, so 0.0 and -0.0 keep the vertex, while other values, NaN
  // included, kill it.
  const bool is_killed = vertex.kill && std::bit_cast<uint32_t>(*vertex.kill) << 1 != 0;
  const bool needs_w = !registers_.Get<reg::ViewportControl>().xy_divided_by_w;
  if (is_killed || !vertex.y || (needs_w && !vertex.w)) return std::nullopt;

  const ViewportY viewport(registers_);
  // The radius is added after the viewport, as it is in pixels already and must not be scaled.
  const float y = (needs_w ? *vertex.y / *vertex.w : *vertex.y) * viewport.scale + viewport.offset;
  const bool is_point =
      registers_.Get<reg::DrawInitiator>().primitive_type == xenos::PrimitiveType::kPointList;
  return is_point ? y + GetPointRadius(registers_, vertex.point_size) : y;
}

}  // namespace orvane::graphics
