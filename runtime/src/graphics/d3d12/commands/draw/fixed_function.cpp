/*
 * Turns guest registers into viewport, scissor, blend factor, stencil reference and topology, and
 * hands them to a shared CommandListState. UpdateFixedFunctionState takes a viewport such as
 * GetViewport returns, and reads the other registers afresh on each call. GetViewport keeps its
 * last result under a key of its inputs, which InvalidateViewport drops. SetTopology reads no
 * registers: it goes by the converted draw alone and can refuse it.
 */
#include "graphics/d3d12/commands/draw/fixed_function.h"

#include <orvane/core/log.h>

#include "graphics/d3d12/services/command_list_state.h"

namespace orvane::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;

constexpr uint32_t kMaxViewportExtent = 32767;

// A cached viewport is reused while these registers keep their values, so one that the calculation
// reads and this list lacks would leave a stale viewport in use. The 11 entries fill the key's
// array, and the two must grow together.
constexpr std::array kViewportRegisters = {
    reg::PA_CL_CLIP_CNTL,     reg::PA_SU_SC_MODE_CNTL,  reg::PA_CL_VTE_CNTL,
    reg::PA_SU_VTX_CNTL,      reg::PA_SC_WINDOW_OFFSET, reg::PA_CL_VPORT_XSCALE,
    reg::PA_CL_VPORT_XOFFSET, reg::PA_CL_VPORT_YSCALE,  reg::PA_CL_VPORT_YOFFSET,
    reg::PA_CL_VPORT_ZSCALE,  reg::PA_CL_VPORT_ZOFFSET};

// An adaptive patch has the factor of each edge where others have one index.
D3D12_PRIMITIVE_TOPOLOGY GetPatchTopology(PrimitiveType primitive, bool is_adaptive) {
  switch (primitive) {
    case PrimitiveType::kTriangleList:
      return D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST;
    case PrimitiveType::kQuadList:
      return D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST;
    case PrimitiveType::kTrianglePatch:
      return is_adaptive ? D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST
                         : D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST;
    case PrimitiveType::kQuadPatch:
      return is_adaptive ? D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST
                         : D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST;
    // SetTopology takes this as a refusal of the draw.
    default:
      return D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  }
}

// Geometry shaders make triangles of points, rectangles and quads.
D3D12_PRIMITIVE_TOPOLOGY GetTopology(PrimitiveType primitive) {
  switch (primitive) {
    case PrimitiveType::kPointList:
      return D3D_PRIMITIVE_TOPOLOGY_POINTLIST;
    case PrimitiveType::kLineList:
      return D3D_PRIMITIVE_TOPOLOGY_LINELIST;
    case PrimitiveType::kLineStrip:
      return D3D_PRIMITIVE_TOPOLOGY_LINESTRIP;
    case PrimitiveType::kTriangleList:
    case PrimitiveType::kRectangleList:
      return D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
    case PrimitiveType::kTriangleStrip:
      return D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP;
    // A line with adjacency has four vertices, which gives the geometry shader a whole quad at a
    // time.
    case PrimitiveType::kQuadList:
      return D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ;
    // Triangle fans end here too, so they must come converted to another type.
    default:
      return D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  }
}

// The host has one reference for both faces: the back's only where no front is drawn.
uint32_t GetStencilReference(const RegisterFile& registers, bool is_polygonal,
                             reg::DepthControl depth_control) {
  const auto mode = registers.Get<reg::RasterizerMode>();
  // Without a separate back face state the front's values hold for both faces, and points and
  // lines have no back. With cull_front 1 and cull_back 0 the back's reference is taken; with both
  // 1 no polygon is drawn, and the front's is set.
  const bool only_backs =
      is_polygonal && depth_control.back_face_enable && mode.cull_front && !mode.cull_back;
  return registers
      .Get<reg::StencilRefMask>(only_backs ? reg::RB_STENCILREFMASK_BF : reg::RB_STENCILREFMASK)
      .reference;
}

}  // namespace

// The list and the registers are kept by reference and must outlive this object. The settings and
// the path are read once, here.
FixedFunction::FixedFunction(CommandListState& list, const RegisterFile& registers,
                             const D3D12RenderTargetCache& render_targets)
    : list_(list),
      registers_(registers),
      settings_(render_targets.settings()),
      uses_host_targets_(render_targets.GetPath() == RenderTargetCache::Path::kHostRenderTargets) {}

// The result refers to a member, so a later call with other inputs overwrites it.
const draw_util::HostViewport& FixedFunction::GetViewport(
    reg::DepthControl normalized_depth_control, bool shader_writes_depth) {
  ViewportInfoCacheKey key = {
      .depth_format = registers_.Get<reg::DepthInfo>().format,
      .options = {.draw_resolution_scale_x = settings_.edram.scale_x,
                  .draw_resolution_scale_y = settings_.edram.scale_y,
                  .flip_y = true,
                  .max_width = kMaxViewportExtent,
                  .max_height = kMaxViewportExtent,
                  .normalized_depth_control = reg::ToWord(normalized_depth_control),
                  .round_depth_to_float24 =
                      uses_host_targets_ && settings_.depth_float24_convert_in_pixel_shader,
                  .halve_depth_range = uses_host_targets_,
                  .shader_writes_depth = shader_writes_depth}};
  for (size_t i = 0; i < kViewportRegisters.size(); ++i)
    key.registers[i] = registers_[kViewportRegisters[i]];
  // An empty key, as at first and after InvalidateViewport, equals no other and so forces the
  // calculation. The options are taken out of the key itself, so that what is compared is what is
  // used.
  if (viewport_key_ != key) {
    viewport_key_ = key;
    viewport_ = draw_util::GetHostViewportInfo(registers_, key.options);
  }
  return viewport_;
}

void FixedFunction::UpdateFixedFunctionState(const draw_util::HostViewport& viewport,
                                             bool is_polygonal,
                                             reg::DepthControl normalized_depth_control) {
  list_.SetViewport({static_cast<float>(viewport.x), static_cast<float>(viewport.y),
                     static_cast<float>(viewport.width), static_cast<float>(viewport.height),
                     viewport.z_min, viewport.z_max});
  const draw_util::Scissor scissor = draw_util::GetScissor(registers_);
  // The scissor is in guest pixels, while the viewport gets the scale through its options.
  // Direct3D wants edges, not sizes: x 16 and width 64 at scale 2 become left 32 and right 160.
  const auto host_x = [this](uint32_t x) { return static_cast<LONG>(x * settings_.edram.scale_x); };
  const auto host_y = [this](uint32_t y) { return static_cast<LONG>(y * settings_.edram.scale_y); };
  list_.SetScissorRect({host_x(scissor.x), host_y(scissor.y), host_x(scissor.x + scissor.width),
                        host_y(scissor.y + scissor.height)});

  // Only the host's own blending and stencil test use the values below, so they are left alone on
  // any other path.
  if (!uses_host_targets_) return;
  list_.SetBlendFactor(
      {registers_.Get<float>(reg::RB_BLEND_RED), registers_.Get<float>(reg::RB_BLEND_GREEN),
       registers_.Get<float>(reg::RB_BLEND_BLUE), registers_.Get<float>(reg::RB_BLEND_ALPHA)});
  list_.SetStencilReference(
      GetStencilReference(registers_, is_polygonal, normalized_depth_control));
}

bool FixedFunction::SetTopology(const PrimitiveProcessor::HostDraw& draw) {
  const D3D12_PRIMITIVE_TOPOLOGY topology =
      draw.is_tessellated()
          ? GetPatchTopology(draw.host_primitive,
                             draw.tessellation_mode == xenos::TessellationMode::kAdaptive)
          : GetTopology(draw.host_primitive);
  // Nothing has reached the list yet, so a refused draw leaves the topology as it was.
  if (topology == D3D_PRIMITIVE_TOPOLOGY_UNDEFINED) {
    log::Error(log::gpu_category(),
               "Host {}primitive type {} returned by the primitive processor is not supported by "
               "the Direct3D 12 command processor",
               draw.is_tessellated() ? "tessellated " : "",
               static_cast<uint32_t>(draw.host_primitive));
    return false;
  }
  list_.SetPrimitiveTopology(topology);
  return true;
}

}  // namespace orvane::graphics::d3d12
