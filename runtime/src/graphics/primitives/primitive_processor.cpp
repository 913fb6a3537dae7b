/*
 * Turns the guest's draw registers into a draw that the host can carry out. Process picks the
 * host's primitive and shader kind, locates the guest's indices, and then settles where the host's
 * indices come from: none, guest memory, a built-in pattern or a converted copy. InitializeCommon
 * must run first, because it fixes the host's abilities and the offsets of the patterns that the
 * later steps rely on. Conversions pass through a cache keyed by everything that shapes their
 * result.
 */
#include <orvane/graphics/primitives/primitive_processor.h>

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/shared_memory/shared_memory.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/graphics/util/draw_registers.h>

#include "index_patterns.h"

ORVANE_CVAR(bool, force_convert_line_loops_to_strips, false, "GPU",
            "Force convert line loops to strips");
ORVANE_CVAR(bool, force_convert_quad_lists_to_triangle_lists, false, "GPU",
            "Force convert quad lists to triangle lists");
ORVANE_CVAR(bool, force_convert_triangle_fans_to_lists, false, "GPU",
            "Force convert triangle fans to lists");

namespace orvane::graphics {
namespace {

using xenos::IndexFormat;
using xenos::PrimitiveType;
using xenos::SourceSelect;
using HostDraw = PrimitiveProcessor::HostDraw;
using ShaderKind = HostVertexShaderType;

// Patterns for this many vertices use indices up to 0xFFFE, which fit 16 bits and never equal the
// restart value 0xFFFF.
constexpr uint32_t kMostVertices = 0xFFFF;
constexpr uint32_t kRectangleVertices = 3;

template <typename Enum>
uint32_t Number(Enum value) {
  return static_cast<uint32_t>(value);
}

// Patches are accepted in any mode, triangle and quad lists only in the modes numbered below
// kAdaptive. The comparison therefore depends on the order of the enumerators. Nothing is returned
// for other combinations, and the draw is then refused.
std::optional<ShaderKind> GetDomainShaderKind(PrimitiveType type, xenos::TessellationMode mode) {
  const bool has_control_points = mode < xenos::TessellationMode::kAdaptive;
  if (type == PrimitiveType::kTrianglePatch) return ShaderKind::kTriangleDomainPatchIndexed;
  if (type == PrimitiveType::kQuadPatch) return ShaderKind::kQuadDomainPatchIndexed;
  if (!has_control_points) return std::nullopt;
  if (type == PrimitiveType::kTriangleList) return ShaderKind::kTriangleDomainCPIndexed;
  if (type == PrimitiveType::kQuadList) return ShaderKind::kQuadDomainCPIndexed;
  return std::nullopt;
}

bool IsExpanded(const HostDraw& draw) {
  return draw.host_vertex_shader_kind == ShaderKind::kPointListAsTriangleStrip ||
         draw.host_vertex_shader_kind == ShaderKind::kRectangleListAsTriangleStrip;
}

// Lists are left out: an index equal to the reset index is an ordinary vertex there, even while
// the register enables resetting.
bool CanBeReset(PrimitiveType type) {
  return type == PrimitiveType::kLineStrip || type == PrimitiveType::kLineLoop ||
         type == PrimitiveType::kTriangleStrip || type == PrimitiveType::kTriangleFan ||
         type == PrimitiveType::kQuadStrip || type == PrimitiveType::kPolygon;
}

// Adaptive tessellation has its factors where other draws have indices.
bool HasNeededFactors(const HostDraw& draw, const reg::DrawInitiator& initiator) {
  if (!draw.is_tessellated() || draw.tessellation_mode != xenos::TessellationMode::kAdaptive) {
    return true;
  }
  const bool is_indexed = initiator.source_select == SourceSelect::kIndexBuffer;
  // The factors are 32-bit floats, so only an index buffer with elements of that size can hold
  // them.
  if (is_indexed && initiator.index_format == IndexFormat::kInt32) return true;
  log::Error(log::gpu_category(),
             "Primitive processor: Adaptive tessellation requires 32-bit floating-point edge "
             "tessellation factors in the index buffer, but {} index buffer is provided by the "
             "guest.",
             is_indexed ? "16-bit" : "no");
  return false;
}

}  // namespace

PrimitiveProcessor::PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                                       TraceWriter& trace_writer, SharedMemory& shared_memory)
    : registers_(register_file),
      memory_(memory),
      trace_writer_(trace_writer),
      shared_memory_(shared_memory),
      cache_(memory) {}

// Settles what the host can do and builds the patterns for what it cannot. The settings are read
// here alone and can only take abilities away, so changing one later has no effect until this runs
// again.
bool PrimitiveProcessor::InitializeCommon(const HostAbilities& host) {
  host_ = host;
  host_.triangle_fans &= !cvars::force_convert_triangle_fans_to_lists();
  host_.line_loops &= !cvars::force_convert_line_loops_to_strips();
  host_.quad_lists &= !cvars::force_convert_quad_lists_to_triangle_lists();

  size_t size = 0;
  // Hands out the current end of the buffer as an offset and moves the end on, or returns
  // kNoHandle for a pattern that no draw will ask for.
  const auto place = [&](bool is_needed, size_t bytes) {
    return is_needed ? std::exchange(size, size + bytes) : kNoHandle;
  };
  const auto size_of = [](IndexPattern pattern) {
    return GetHostIndexCount(pattern, kMostVertices) * sizeof(uint16_t);
  };
  // Points need one strip per vertex. If the host draws points itself, only rectangles remain, and
  // 65,535 / 3 = 21,845 strips suffice.
  const uint32_t expanded = kMostVertices / (host_.point_sprites ? kRectangleVertices : 1);
  // One copy of each pattern serves all smaller counts, since a shorter draw uses just its
  // beginning. Initializers run in order, so the expansion gets offset 0, which suits its 32-bit
  // indices and is where fill writes it. On a host with none of these abilities it takes (5 *
  // 65,535 - 1) * 4 = 1,310,696 bytes, and the fans start right there.
  builtin_offsets_ = {
      .expansion = place(!host_.point_sprites || !host_.rectangle_lists,
                         GetExpansionIndexCount(expanded) * sizeof(uint32_t)),
      .triangle_fans = place(!host_.triangle_fans, size_of(IndexPattern::kFanAsTriangles)),
      .quad_lists = place(!host_.quad_lists, size_of(IndexPattern::kQuadsAsTriangles)),
  };

  const auto fill = [&](void* buffer) {
    const auto write = [&](size_t offset, IndexPattern pattern) {
      if (offset == kNoHandle) return;
      // Offsets are in bytes while the pointer counts 16-bit indices, hence the division.
      WritePattern(static_cast<uint16_t*>(buffer) + offset / sizeof(uint16_t), pattern,
                   kMostVertices, std::identity());
    };
    if (builtin_offsets_.expansion != kNoHandle) {
      WriteExpansion(static_cast<uint32_t*>(buffer), expanded);
    }
    write(builtin_offsets_.triangle_fans, IndexPattern::kFanAsTriangles);
    write(builtin_offsets_.quad_lists, IndexPattern::kQuadsAsTriangles);
  };
  // A host that needs no pattern gets no buffer at all.
  if (size == 0 || InitializeBuiltinIndexBuffer(size, fill)) return true;
  Shutdown();
  return false;
}

// Works on a local draw and assigns the result only at the end, so a refused draw leaves the
// caller's result untouched.
bool PrimitiveProcessor::Process(HostDraw& result) {
  const auto initiator = registers_.Get<reg::DrawInitiator>();
  HostDraw draw{.guest_primitive = initiator.primitive_type,
                .host_primitive = initiator.primitive_type,
                .tessellation_mode = registers_.Get<reg::TessellationControl>().mode,
                .guest_index_count = initiator.index_count,
                .host_vertex_count = initiator.index_count};
  // Comes first because the shader kind and host primitive chosen here steer every later step.
  if (!ChooseHostPrimitive(draw)) return false;

  const bool is_indexed = initiator.source_select == SourceSelect::kIndexBuffer;
  if (!is_indexed && initiator.source_select != SourceSelect::kAutoIndex) {
    log::Error(log::gpu_category(),
               "Primitive processor: Unsupported vertex index source {}. Report the game to "
               "Brindle developers!",
               Number(initiator.source_select));
    return false;
  }
  // Finding the guest's indices may lower the counts, so it has to precede the steps that derive
  // host counts from them.
  if (!HasNeededFactors(draw, initiator) || (is_indexed && !FindGuestIndices(draw))) return false;

  // Points and rectangles made into strips take the built-in indices whether or not the guest has
  // its own, so this is asked before is_indexed matters.
  if (IsExpanded(draw)) {
    UseExpansionIndices(draw, is_indexed);
  } else if (!is_indexed) {
    UseAutoIndices(draw);
  } else if (!UseGuestIndices(draw)) {
    return false;
  }

  // In both cases the GPU reads the guest's indices, either as its index buffer or from the vertex
  // shader. Converted indices have a buffer of their own and need no such request.
  const bool host_reads_guest_indices =
      draw.index_buffer_source == IndexBufferSource::kGuestMemory ||
      draw.index_buffer_source == IndexBufferSource::kBuiltinForGuestIndexed;
  // Takes the guest's format from the register, because an expanded draw has had its own format
  // set to 32 bits by now.
  const uint32_t size = draw.guest_index_count * xenos::GetIndexSize(initiator.index_format);
  if (host_reads_guest_indices && !shared_memory_.RequestRange(draw.guest_index_address, size)) {
    log::Error(log::gpu_category(),
               "PrimitiveProcessor: Failed to request index buffer 0x{:08X}, 0x{:X} bytes needed, "
               "in the shared memory",
               draw.guest_index_address, size);
    return false;
  }
  result = draw;
  return true;
}

bool PrimitiveProcessor::ChooseHostPrimitive(HostDraw& draw) const {
  // Tessellated draws keep the guest's primitive type; only the shader kind changes.
  if (IsTessellated(registers_)) {
    const auto kind = GetDomainShaderKind(draw.guest_primitive, draw.tessellation_mode);
    if (!kind) {
      log::Error(log::gpu_category(),
                 "Primitive processor: Unsupported tessellation mode {} for primitive type {}. "
                 "Report the game to Brindle developers!",
                 Number(draw.tessellation_mode), Number(draw.guest_primitive));
      return false;
    }
    draw.host_vertex_shader_kind = *kind;
    return true;
  }

  // Replaces the primitive, and the shader kind if one is given, only where the host lacks the
  // type. It returns true in either case so that the switch can return it directly.
  const auto unless = [&](bool is_native, PrimitiveType type,
                          ShaderKind kind = ShaderKind::kVertex) {
    if (!is_native) {
      draw.host_primitive = type;
      draw.host_vertex_shader_kind = kind;
    }
    return true;
  };
  switch (draw.guest_primitive) {
    case PrimitiveType::kLineList:
    case PrimitiveType::kLineStrip:
    case PrimitiveType::kTriangleList:
    case PrimitiveType::kTriangleStrip:
      return true;
    case PrimitiveType::kPointList:
      return unless(host_.point_sprites, PrimitiveType::kTriangleStrip,
                    ShaderKind::kPointListAsTriangleStrip);
    case PrimitiveType::kRectangleList:
      return unless(host_.rectangle_lists, PrimitiveType::kTriangleStrip,
                    ShaderKind::kRectangleListAsTriangleStrip);
    case PrimitiveType::kTriangleFan:
      return unless(host_.triangle_fans, PrimitiveType::kTriangleList);
    case PrimitiveType::kLineLoop:
      return unless(host_.line_loops, PrimitiveType::kLineStrip);
    case PrimitiveType::kQuadList:
      return unless(host_.quad_lists, PrimitiveType::kTriangleList);
    // Types without a case, quad strips and polygons among them, are refused.
    default:
      log::Error(log::gpu_category(),
                 "Primitive processor: Unsupported primitive type {}. Report the game to Brindle "
                 "developers!",
                 Number(draw.guest_primitive));
      return false;
  }
}

// Makes the draw one of the guest's buffer as it is.
bool PrimitiveProcessor::FindGuestIndices(HostDraw& draw) const {
  const auto buffer = registers_.Get<reg::DmaSize>();
  // Both counts shrink together. Whatever follows, from the bounds check to the host's count, then
  // stays within the size that the guest declared.
  if (draw.guest_index_count > buffer.index_count) {
    log::Warn(log::gpu_category(),
              "Primitive processor: {} vertices attempted to be drawn with an index buffer only "
              "containing {}. Should be fetching zero indices instead of overflowing ones, but "
              "this is a rare situation, so not handled yet. Report the game to Brindle "
              "developers!",
              draw.guest_index_count, buffer.index_count);
    draw.guest_index_count = draw.host_vertex_count = buffer.index_count;
  }

  draw.index_buffer_source = IndexBufferSource::kGuestMemory;
  draw.index_format = registers_.Get<reg::DrawInitiator>().index_format;
  // May differ from the register for 16-bit indices, where a swap across 32 bits would mix
  // neighbours. The adjusted value is the one used from here on, for the reset index and
  // conversions too.
  draw.shader_index_endian = GetIndexEndian(draw.index_format, buffer.endian());
  if (draw.shader_index_endian != buffer.endian()) {
    log::Warn(log::gpu_category(),
              "Primitive processor: 32-bit endian swap mode {} is used for 16-bit indices. This "
              "shouldn't normally be happening, but report the game to Brindle developers for "
              "investigation of the intended behavior (ignore or actually swap across adjacent "
              "indices)! Currently disabling the swap for 16-and-32 and replacing 8-in-32 with "
              "8-in-16.",
              Number(buffer.endian()));
  }

  draw.guest_index_address = GetIndexBufferBase(registers_);
  const uint32_t size = draw.guest_index_count * xenos::GetIndexSize(draw.index_format);
  // Widened to 64 bits, as a 32-bit sum could wrap around and pass the check.
  if (uint64_t{draw.guest_index_address} + size <= SharedMemory::kBufferSize) return true;
  log::Error(log::gpu_category(),
             "Primitive processor: Index buffer at 0x{:08X}, 0x{:X} bytes required, is out of the "
             "physical memory bounds",
             draw.guest_index_address, size);
  return false;
}

void PrimitiveProcessor::UseExpansionIndices(HostDraw& draw, bool is_indexed) const {
  const bool is_point = draw.guest_primitive == PrimitiveType::kPointList;
  // The division drops an incomplete rectangle: seven guest indices make two rectangles, and those
  // take 5 * 2 - 1 = 9 host indices, the restart between them included.
  draw.host_vertex_count =
      GetExpansionIndexCount(draw.guest_index_count / (is_point ? 1 : kRectangleVertices));
  // The address and byte order that FindGuestIndices stored stay in the draw, for the shader that
  // fetches the guest's indices by itself.
  draw.index_buffer_source = is_indexed ? IndexBufferSource::kBuiltinForGuestIndexed
                                        : IndexBufferSource::kBuiltinForAutoIndexed;
  draw.index_format = IndexFormat::kInt32;
  // Needed even if the guest resets nothing, because an all-ones index separates the strips.
  draw.primitive_restart = true;
  draw.index_buffer_handle = builtin_offsets_.expansion;
}

void PrimitiveProcessor::UseAutoIndices(HostDraw& draw) const {
  // Nothing to rearrange, so the host just counts vertices. Tessellated draws leave here as well.
  if (draw.host_primitive == draw.guest_primitive) return;
  const IndexPattern pattern = PatternOf(draw.guest_primitive);
  draw.host_vertex_count = GetHostIndexCount(pattern, draw.guest_index_count);
  // A loop ends in a vertex whose place depends on the count, so no shared pattern could serve it.
  // Five vertices are drawn as six, with number 5 marked as the one that stands for vertex 0.
  // Below two vertices the host count is zero and nothing is marked.
  if (pattern == IndexPattern::kLoopAsStrip) {
    if (draw.host_vertex_count != 0) draw.loop_closing_vertex = draw.guest_index_count;
    return;
  }
  // Only fans and quad lists get this far, as points and rectangles were expanded before. Their
  // types differ only if the host lacks them, which is also when InitializeCommon placed their
  // patterns.
  draw.index_buffer_source = IndexBufferSource::kBuiltinForAutoIndexed;
  draw.index_buffer_handle = pattern == IndexPattern::kFanAsTriangles
                                 ? builtin_offsets_.triangle_fans
                                 : builtin_offsets_.quad_lists;
}

// As it would lie in the buffer. Nothing when no index can be it.
std::optional<uint32_t> PrimitiveProcessor::GetResetIndex(const HostDraw& draw) const {
  if (!registers_.Get<reg::RasterizerMode>().primitive_reset || !CanBeReset(draw.guest_primitive)) {
    return std::nullopt;
  }
  // Swapping the register's value once spares swapping each index before comparing. With bytes
  // swapped in 16 bits, 0x1234 is looked for as 0x3412.
  const uint32_t stored =
      xenos::SwapWord(registers_[reg::VGT_MULTI_PRIM_IB_RESET_INDX] & xenos::kVertexIndexMask,
                      draw.shader_index_endian);
  // A value such as 0x11234 keeps its upper half through a 16-bit swap, and no 16-bit index can
  // equal it.
  if (draw.index_format == IndexFormat::kInt16 && stored > UINT16_MAX) return std::nullopt;
  return stored;
}

// Decides whether the host can read the guest's buffer as it is or needs a converted copy. The key
// holds all that the copy depends on, so fields such as converted_type have to be set before
// ConvertOnce looks it up.
bool PrimitiveProcessor::UseGuestIndices(HostDraw& draw) {
  ConvertedIndexKey key{.base = draw.guest_index_address,
                        .count = draw.guest_index_count,
                        .format = draw.index_format,
                        .endian = draw.shader_index_endian,
                        .reset_index = GetResetIndex(draw)};
  // Without a reset index restarts stay off, so an index of all ones is then an ordinary vertex.
  draw.primitive_restart = key.reset_index.has_value();
  if (draw.host_primitive != draw.guest_primitive) {
    key.converted_type = draw.guest_primitive;
    return ConvertOnce(key, &PrimitiveProcessor::ConvertPrimitives, draw);
  }
  if (key.format == IndexFormat::kInt16) {
    // A reset index of 0xFFFF is already the value on which the host restarts, so the buffer can
    // be used directly.
    if (!key.reset_index || *key.reset_index == UINT16_MAX) return true;
    return ConvertOnce(key, &PrimitiveProcessor::ReplaceResetIndex16, draw);
  }
  // A 32-bit reset index was masked to the bits of a vertex index and cannot be all ones, so it
  // has to be replaced each time.
  if (key.reset_index) return ConvertOnce(key, &PrimitiveProcessor::ReplaceResetIndex32, draw);

  // A plain vertex shader can read what such a host cuts off from memory; a domain shader cannot.
  key.is_cut_to_24_bits = draw.is_tessellated() && !host_.full_32bit_vertex_indices;
  return !key.is_cut_to_24_bits || ConvertOnce(key, &PrimitiveProcessor::CutTo24Bits, draw);
}

// Fills the draw from a cached conversion or runs the given one. Returns false only if the
// conversion fails, and the draw is then as it was.
bool PrimitiveProcessor::ConvertOnce(const ConvertedIndexKey& key, Conversion conversion,
                                     HostDraw& draw) {
  // Done before the lookup, so the trace names the guest's indices even when a cached copy spares
  // reading them.
  trace_writer_.WriteMemoryRead(key.base, key.size_bytes());
  ConvertedIndexCache::CacheLookup lookup(cache_, key);
  if (!lookup.result) {
    // Starts as a copy of the draw's state, so a conversion has to change only what differs. One
    // that changes nothing leaves the draw on the guest's buffer.
    ConvertedIndexEntry entry{.host_vertex_count = draw.host_vertex_count,
                              .index_buffer_source = draw.index_buffer_source,
                              .index_format = draw.index_format,
                              .shader_index_endian = draw.shader_index_endian,
                              .primitive_restart = draw.primitive_restart,
                              .index_buffer_handle = draw.index_buffer_handle};
    if (!(this->*conversion)(key, entry)) return false;
    lookup.result = entry;
  }
  // Refers into lookup, which therefore has to live until the fields are copied.
  const ConvertedIndexEntry& entry = *lookup.result;
  // A converted line loop may come out as separate lines instead of the strip chosen earlier, and
  // this flag is the only way an entry changes the primitive.
  if (entry.is_line_list) draw.host_primitive = PrimitiveType::kLineList;
  draw.host_vertex_count = entry.host_vertex_count;
  draw.index_buffer_source = entry.index_buffer_source;
  draw.index_format = entry.index_format;
  draw.shader_index_endian = entry.shader_index_endian;
  draw.primitive_restart = entry.primitive_restart;
  draw.index_buffer_handle = entry.index_buffer_handle;
  return true;
}

}  // namespace orvane::graphics
