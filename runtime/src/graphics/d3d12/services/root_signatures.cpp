/*
 * Builds the root signatures for guest draws in either binding model. Initialize makes the two
 * bindless ones up front, without and with tessellation, and Get then only picks between them. In
 * the bindful model, Get makes a signature when a combination of binding counts and tessellation
 * is first asked for, and keeps it in a map under a lock. GetRootBindfulExtraParameterIndices
 * decides where the optional tables go, so code that binds by those indices depends on its order.
 */
#include "graphics/d3d12/services/root_signatures.h"

#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <array>

#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/fail.h"

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// D3D12 takes this count as a range without an end, so a range after it in the same table needs an
// explicit offset.
constexpr uint32_t kUnbounded = 0xFFFFFFFF;
constexpr auto kSrv = D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
constexpr auto kUav = D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
constexpr auto kSampler = D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER;
constexpr auto kAllStages = D3D12_SHADER_VISIBILITY_ALL;
constexpr auto kPixelStage = D3D12_SHADER_VISIBILITY_PIXEL;

// The registers that the translator gives the constant buffers.
enum ConstantRegister : uint32_t { kSystem, kFloats, kBoolLoop, kFetch, kDescriptorIndices };

// Shared memory for reading and for export and, for the interlock path, the EDRAM.
constexpr D3D12_DESCRIPTOR_RANGE kMemoryRanges[] = {
    {kSrv, 1, 0, 0, 0}, {kUav, 1, 0, 0, 1}, {kUav, 1, 1, 0, 2}};

constexpr D3D12_ROOT_PARAMETER ConstantBuffer(ConstantRegister place,
                                              D3D12_SHADER_VISIBILITY stage) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
          .Descriptor = {place, 0},
          .ShaderVisibility = stage};
}

// RootTable describes a single range, so the count is set here. The table keeps only a pointer to
// the ranges, which must last until the signature is created.
constexpr D3D12_ROOT_PARAMETER Table(std::span<const D3D12_DESCRIPTOR_RANGE> ranges) {
  D3D12_ROOT_PARAMETER table = util::RootTable(ranges.data());
  table.DescriptorTable.NumDescriptorRanges = static_cast<UINT>(ranges.size());
  return table;
}

// With tessellation, the guest's vertex shader runs as the domain shader.
D3D12_SHADER_VISIBILITY VertexStage(bool tessellated) {
  return tessellated ? D3D12_SHADER_VISIBILITY_DOMAIN : D3D12_SHADER_VISIBILITY_VERTEX;
}

}  // namespace

// A missing shader counts as having no bindings. The pixel shader's counts come first.
BindingCounts BindingCounts::Of(const DxbcShader* vertex_shader, const DxbcShader* pixel_shader) {
  const auto textures = [](const DxbcShader* shader) {
    return shader ? static_cast<uint32_t>(shader->host_texture_bindings().size()) : 0;
  };
  const auto samplers = [](const DxbcShader* shader) {
    return shader ? static_cast<uint32_t>(shader->host_sampler_bindings().size()) : 0;
  };
  return {textures(pixel_shader), samplers(pixel_shader), textures(vertex_shader),
          samplers(vertex_shader)};
}

// Braces evaluate from left to right, so each count above 0 takes the next index, and the final
// next is the total. With counts 3, 0, 1 and 2, the indices are 6, none, 7 and 8, and the total is
// 9.
RootBindfulExtraParameterIndices GetRootBindfulExtraParameterIndices(const BindingCounts& counts) {
  uint32_t next = RootParameterBindful::kBaseCount;
  const auto place = [&next](uint32_t count) {
    return count ? std::optional(next++) : std::nullopt;
  };
  return {place(counts.textures_pixel), place(counts.samplers_pixel), place(counts.textures_vertex),
          place(counts.samplers_vertex), next};
}

bool RootSignatures::Initialize() {
  if (!bindless_) return true;
  root_signature_bindless_vs_ = CreateBindless(VertexStage(false));
  if (!root_signature_bindless_vs_) {
    return Fail(
        "Failed to create the global root signature for bindless resources, the version for use "
        "without tessellation");
  }
  root_signature_bindless_ds_ = CreateBindless(VertexStage(true));
  if (!root_signature_bindless_ds_) {
    return Fail(
        "Failed to create the global root signature for bindless resources, the version for use "
        "with tessellation");
  }
  return true;
}

ID3D12RootSignature* RootSignatures::Get(const DxbcShader* vertex_shader,
                                         const DxbcShader* pixel_shader, bool tessellated) {
  if (bindless_)
    return (tessellated ? root_signature_bindless_ds_ : root_signature_bindless_vs_).Get();

  const BindingCounts counts = BindingCounts::Of(vertex_shader, pixel_shader);
  // Packs the counts into bits 0 to 7, 8 to 14, 15 to 22 and 23 to 29, with tessellation at bit
  // 30. Counts of 3, 0, 1 and 2 give 3 + 32768 + 16777216 = 16809987. Keys stay distinct only
  // while textures are below 256 and samplers below 128 per stage.
  const uint32_t key = counts.textures_pixel | counts.samplers_pixel << 8 |
                       counts.textures_vertex << 15 | counts.samplers_vertex << 23 |
                       uint32_t{tessellated} << 30;
  // Held while the signature is created, so two threads cannot make the same one twice.
  const std::lock_guard lock(bindful_mutex_);
  // A new key gets a null entry, and a failed creation leaves it null, so the next call tries
  // again.
  Signature& signature = bindful_[key];
  if (!signature) signature = CreateBindful(counts, VertexStage(tessellated));
  if (!signature) {
    log::Error(log::gpu_category(),
               "Failed to create a root signature with {} pixel textures, {} pixel samplers, {} "
               "vertex textures and {} vertex samplers",
               counts.textures_pixel, counts.samplers_pixel, counts.textures_vertex,
               counts.samplers_vertex);
  }
  // The map keeps the reference; the caller gets a bare pointer and must not release it.
  return signature.Get();
}

RootSignatures::Signature RootSignatures::CreateBindless(
    D3D12_SHADER_VISIBILITY vertex_stage) const {
  // These are offsets from the start of the table, so the view heap must hold its system views at
  // these positions.
  constexpr auto kEdram = static_cast<uint32_t>(SystemBindlessView::kEdramUint32Uav);
  constexpr auto kTextures = static_cast<uint32_t>(SystemBindlessView::kNullTexture2DArray);
  // Arrays, volumes and cubes are the same descriptors in three register spaces.
  constexpr D3D12_DESCRIPTOR_RANGE kViews[] = {{kUav, 1, 1, 0, kEdram},
                                               {kSrv, kUnbounded, 0, 1, kTextures},
                                               {kSrv, kUnbounded, 0, 2, kTextures},
                                               {kSrv, kUnbounded, 0, 3, kTextures}};
  constexpr D3D12_DESCRIPTOR_RANGE kSamplers = {kSampler, kUnbounded, 0, 0, 0};

  using Root = RootParameterBindless;
  D3D12_ROOT_PARAMETER parameters[Root::kCount];
  parameters[Root::kFetchConstants] = ConstantBuffer(kFetch, kAllStages);
  parameters[Root::kFloatConstantsVertex] = ConstantBuffer(kFloats, vertex_stage);
  parameters[Root::kFloatConstantsPixel] = ConstantBuffer(kFloats, kPixelStage);
  parameters[Root::kDescriptorIndicesPixel] = ConstantBuffer(kDescriptorIndices, kPixelStage);
  parameters[Root::kDescriptorIndicesVertex] = ConstantBuffer(kDescriptorIndices, vertex_stage);
  parameters[Root::kSystemConstants] = ConstantBuffer(kSystem, kAllStages);
  parameters[Root::kBoolLoopConstants] = ConstantBuffer(kBoolLoop, kAllStages);
  // The EDRAM view is left out here, since the view heap table covers it.
  parameters[Root::kSharedMemory] = Table(std::span(kMemoryRanges).first(2));
  parameters[Root::kSamplerHeap] = util::RootTable(&kSamplers);
  // Without the interlock, the first range, the EDRAM view, is dropped. The others keep their
  // explicit offsets, so texture indices do not change.
  parameters[Root::kViewHeap] = Table(std::span(kViews).subspan(pixel_shader_interlock_ ? 0 : 1));
  return util::CreateRootSignature(provider_,
                                   {.NumParameters = Root::kCount, .pParameters = parameters});
}

RootSignatures::Signature RootSignatures::CreateBindful(
    const BindingCounts& counts, D3D12_SHADER_VISIBILITY vertex_stage) const {
  using Root = RootParameterBindful;
  D3D12_ROOT_PARAMETER parameters[CommandListState::kMaxRootParameters];
  parameters[Root::kFetchConstants] = ConstantBuffer(kFetch, kAllStages);
  parameters[Root::kFloatConstantsVertex] = ConstantBuffer(kFloats, vertex_stage);
  parameters[Root::kFloatConstantsPixel] = ConstantBuffer(kFloats, kPixelStage);
  parameters[Root::kSystemConstants] = ConstantBuffer(kSystem, kAllStages);
  parameters[Root::kBoolLoopConstants] = ConstantBuffer(kBoolLoop, kAllStages);
  // In table order these are t0, u0 and, with the interlock, u1, so three descriptors must then
  // lie in a row.
  parameters[Root::kSharedMemoryAndEdram] =
      Table(std::span(kMemoryRanges).first(pixel_shader_interlock_ ? 3 : 2));

  // Has one slot per parameter and stays in place until the signature is created, because the
  // tables point into it.
  D3D12_DESCRIPTOR_RANGE ranges[CommandListState::kMaxRootParameters];
  const auto add = [&](std::optional<uint32_t> index, D3D12_DESCRIPTOR_RANGE_TYPE type,
                       uint32_t count, D3D12_SHADER_VISIBILITY stage) {
    if (!index) return;
    // t0 is the shared memory.
    ranges[*index] = {type, count, type == kSrv ? 1u : 0u, 0, 0};
    parameters[*index] = util::RootTable(&ranges[*index], stage);
  };
  const RootBindfulExtraParameterIndices extra = GetRootBindfulExtraParameterIndices(counts);
  // Pixel and vertex textures both start at t1, and both sets of samplers at s0. They do not
  // clash, because each table is visible to one stage only.
  add(extra.textures_pixel, kSrv, counts.textures_pixel, kPixelStage);
  add(extra.samplers_pixel, kSampler, counts.samplers_pixel, kPixelStage);
  add(extra.textures_vertex, kSrv, counts.textures_vertex, vertex_stage);
  add(extra.samplers_vertex, kSampler, counts.samplers_vertex, vertex_stage);
  return util::CreateRootSignature(
      provider_, {.NumParameters = extra.parameter_count, .pParameters = parameters});
}

}  // namespace orvane::graphics::d3d12
