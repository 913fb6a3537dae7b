// The shaders that read host render targets, written for each combination of formats and samples
// that is needed. A transfer draws one target's contents into another; a dump puts them into the
// EDRAM buffer. Both go through the bits that the console would have in a sample.
#pragma once

#include <orvane/graphics/d3d12/services/render_target_settings.h>
#include <orvane/graphics/pipeline/render_target/render_target_key.h>

#include <bit>
#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

enum class TransferMode : uint32_t {
  kColorToDepth,
  kColorToColor,
  kDepthToDepth,
  kDepthToColor,
  // Where shaders cannot write the stencil: eight draws, each of which sets one bit or discards.
  kColorToStencilBit,
  kDepthToStencilBit,
  // The depth of a third target is taken wherever it rounds to the source's.
  kColorAndHostDepthToDepth,
  kDepthAndHostDepthToDepth,
};

enum class TransferOutput : uint32_t { kColor, kDepth, kStencilBit };

// What a transfer may bind, in the order of the root parameters.
enum TransferBinding : uint32_t {
  kTransferStencilMask = 1 << 0,       // b0
  kTransferColor = 1 << 1,             // t0
  kTransferDepth = 1 << 2,             // t1
  kTransferStencil = 1 << 3,           // t2
  kTransferAddress = 1 << 4,           // b1
  kTransferHostDepth = 1 << 5,         // t3
  kTransferHostDepthAddress = 1 << 6,  // b2
};

// The bindings of each root signature.
inline constexpr uint32_t kTransferRootSignatures[] = {
    kTransferAddress | kTransferColor,
    kTransferAddress | kTransferDepth,
    kTransferAddress | kTransferDepth | kTransferStencil,
    kTransferAddress | kTransferStencilMask | kTransferColor,
    kTransferAddress | kTransferStencilMask | kTransferStencil,
    kTransferAddress | kTransferHostDepth | kTransferHostDepthAddress | kTransferColor,
    kTransferAddress | kTransferHostDepth | kTransferHostDepthAddress | kTransferDepth,
    kTransferAddress | kTransferHostDepth | kTransferHostDepthAddress | kTransferDepth |
        kTransferStencil,
};

struct TransferModeInfo {
  TransferOutput output;
  uint32_t root_signature[2];  // Without and with the stencil reference output.
};
inline constexpr TransferModeInfo kTransferModes[] = {
    {TransferOutput::kDepth, {0, 0}},      {TransferOutput::kColor, {0, 0}},
    {TransferOutput::kDepth, {1, 2}},      {TransferOutput::kColor, {2, 2}},
    {TransferOutput::kStencilBit, {3, 3}}, {TransferOutput::kStencilBit, {4, 4}},
    {TransferOutput::kDepth, {5, 5}},      {TransferOutput::kDepth, {6, 7}},
};

struct TransferShaderKey {
  uint32_t word() const { return std::bit_cast<uint32_t>(*this); }

  TransferOutput output() const { return kTransferModes[static_cast<uint32_t>(mode)].output; }
  uint32_t root_signature(const RenderTargetSettings& settings) const {
    return kTransferModes[static_cast<uint32_t>(mode)]
        .root_signature[settings.use_stencil_reference_output];
  }
  uint32_t bindings(const RenderTargetSettings& settings) const {
    return kTransferRootSignatures[root_signature(settings)];
  }
  // Keys without a base and a pitch.
  RenderTargetKey dest() const;
  RenderTargetKey source() const;

  xenos::MsaaSamples dest_msaa_samples : 2;
  uint32_t dest_resource_format : 4;
  xenos::MsaaSamples source_msaa_samples : 2;
  xenos::MsaaSamples host_depth_source_msaa_samples : 2;
  uint32_t source_resource_format : 4;
  // The host depth is the destination's own, and has been stored in the EDRAM buffer.
  bool host_depth_source_is_copy : 1;
  TransferMode mode : 3;
  uint32_t unused_18 : 14;
};

struct TransferAddressConstant {
  uint32_t dest_pitch : 10;  // In tiles from row to row.
  uint32_t source_pitch : 10;
  int32_t dest_base_minus_source_base : 12;
};

// These replace the words by a container.
void BuildTransferShader(TransferShaderKey key, const RenderTargetSettings& settings,
                         std::vector<uint32_t>& words);

// In tiles.
struct DumpOffsets {
  uint32_t first_tile : 12;  // Of the dispatch.
  uint32_t source_base : 11;
  uint32_t unused_23 : 9;
};
struct DumpPitches {
  uint32_t dest_pitch : 10;
  uint32_t source_pitch : 10;
  uint32_t unused_20 : 12;
};

// A thread dumps one sample.
inline constexpr uint32_t kDumpGroupWidth = 40;
inline constexpr uint32_t kDumpGroupHeight = 16;

// For all targets with this one's samples and format.
void BuildDumpShader(RenderTargetKey source, const RenderTargetSettings& settings,
                     std::vector<uint32_t>& words);

}  // namespace orvane::graphics::d3d12
