/*
 * Reports uses that the current state of a resource does not allow, but stops none of them. The
 * checks compare a use with the state kept in the resource, and PassTransition moves that state
 * on. Transitions must therefore be passed in the order of the commands, between the uses they
 * separate.
 */
#include "states.h"

#include <string>

#include "addresses.h"
#include "d3d12/report.h"
#include "resource.h"

namespace compat::d3d12 {
namespace {

// The common state turns into these by itself; for buffers, into any.
constexpr auto kImplicitTextureStates =
    D3D12_RESOURCE_STATE_COPY_SOURCE | D3D12_RESOURCE_STATE_COPY_DEST |
    D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE | D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

bool Allows(const Resource& resource, D3D12_RESOURCE_STATES wanted) {
  const D3D12_RESOURCE_STATES state = resource.state();
  // One common bit is enough. Equality is tested as well because the common state, which is also
  // the one for presenting, is 0 and shares no bit with itself.
  if (state == wanted || (state & wanted)) return true;
  // The state itself is not changed by such a use; it stays common for the next check.
  return state == D3D12_RESOURCE_STATE_COMMON &&
         (resource.is_buffer() || (wanted & kImplicitTextureStates));
}

// Most resources have no name, and are told apart by their size.
std::string Describe(const Resource& resource) {
  if (!resource.name().empty()) return '"' + resource.name() + '"';
  const D3D12_RESOURCE_DESC& description = resource.description();
  const std::string width = std::to_string(description.Width);
  if (resource.is_buffer()) return "a buffer of " + width + " bytes";
  return "a texture of " + width + "x" + std::to_string(description.Height) + " in format " +
         std::to_string(description.Format);
}

}  // namespace

void CheckUse(const Resource* resource, const Use& use) {
  if (!resource || Allows(*resource, use.states)) return;
  Report("%s is %s in state 0x%X", Describe(*resource).c_str(), use.name, resource->state());
}

void CheckBufferUse(const void* memory, const Use& use) {
  if (!memory) return;
  const Resource* buffer = BufferAt(reinterpret_cast<uint64_t>(memory));
  // CheckUse accepts null in silence, so a missing buffer is reported just once.
  if (!buffer) Report("a buffer that was released is %s", use.name);
  CheckUse(buffer, use);
}

void PassTransition(const D3D12_RESOURCE_TRANSITION_BARRIER& transition) {
  Resource* const resource = Resource::From(transition.pResource);
  if (!resource) return Report("a transition without a resource");
  if (resource->state() != transition.StateBefore) {
    Report("%s has a transition from state 0x%X to 0x%X, but is in state 0x%X",
           Describe(*resource).c_str(), transition.StateBefore, transition.StateAfter,
           resource->state());
  }
  // Taken over even after a mismatch, so that one wrong transition does not make the correct ones
  // after it look wrong too.
  resource->set_state(transition.StateAfter);
}

}  // namespace compat::d3d12
