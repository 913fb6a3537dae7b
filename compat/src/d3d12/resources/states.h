// The states of resources, as a strict device judges them. They change while no draw is under way,
// so every worker may ask.
#pragma once

#include <d3d12.h>

namespace compat::d3d12 {

class Resource;

struct Use {
  const char* name;
  D3D12_RESOURCE_STATES states;  // Any of these allows it.
};

inline constexpr Use kCopySource = {"the source of a copy", D3D12_RESOURCE_STATE_COPY_SOURCE};
inline constexpr Use kCopyDestination = {"the destination of a copy",
                                         D3D12_RESOURCE_STATE_COPY_DEST};
inline constexpr Use kIndices = {"an index buffer", D3D12_RESOURCE_STATE_INDEX_BUFFER};
inline constexpr Use kVertices = {"a vertex buffer",
                                  D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER};
inline constexpr Use kColorTarget = {"a render target", D3D12_RESOURCE_STATE_RENDER_TARGET};
inline constexpr Use kDepthTarget = {"a depth buffer", D3D12_RESOURCE_STATE_DEPTH_WRITE};
inline constexpr Use kPixelShaderRead = {"a pixel shader's resource",
                                         D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE};
inline constexpr Use kOtherShaderRead = {"the resource of a shader other than a pixel shader",
                                         D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE};
inline constexpr Use kUnorderedAccess = {"an unordered access view",
                                         D3D12_RESOURCE_STATE_UNORDERED_ACCESS};
inline constexpr Use kPresent = {"the image to present", D3D12_RESOURCE_STATE_PRESENT};

// Report what the state does not allow. Null is a view of nothing, and allows everything.
void CheckUse(const Resource* resource, const Use& use);
void CheckBufferUse(const void* memory, const Use& use);

void PassTransition(const D3D12_RESOURCE_TRANSITION_BARRIER& transition);

}  // namespace compat::d3d12
