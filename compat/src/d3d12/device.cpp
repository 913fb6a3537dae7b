/*
 * Makes every object a program gets from the device and answers its questions about what the
 * device can do. A creation passes through BeginCreation, then through checks of its arguments and
 * of the faults the engine is set to show, and ends in HandOut or in the Create function of the
 * class concerned. Views and samplers are no objects: they become descriptors written to an
 * address, so those methods have no result and can only report a problem. The engine is the one
 * thing they share: it holds the faults and the removal, and queues and fences are given the same
 * one.
 */
#include "device.h"

#include <compat/device.h>
#include <dxgi.h>

#include <algorithm>
#include <cstring>

#include "command_list.h"
#include "d3d12/pipeline/root_signature.h"
#include "d3d12/resources/copies.h"
#include "d3d12/resources/descriptors.h"
#include "d3d12/resources/query_heap.h"
#include "d3d12/resources/resource.h"
#include "d3d12/resources/tiles.h"
#include "fence.h"
#include "kernel/process/modules.h"
#include "removal_data.h"
#include "report.h"

namespace compat::d3d12 {
namespace {

// In bytes, 32 MiB. CreateCommittedResource leaves anything larger unfilled, which bounds the time
// a creation can spend on the fill.
constexpr uint64_t kLargestUnzeroedResource = 32 << 20;

// What the resource needs and the device denies; null when there is nothing.
const char* FindDenied(const D3D12_RESOURCE_DESC& description, const DeviceFaults& faults) {
  // For a buffer the width is its size in bytes. With 31 address bits, 2^31 bytes still pass and
  // one byte more is denied. The 64-bit 1 keeps the shift valid for 32 bits and more.
  if (description.Width > uint64_t{1} << faults.address_bits_per_resource) {
    return "more memory than a resource has addresses for";
  }
  // The first reason found is the one returned. It is a literal that completes the message of the
  // caller, so it needs no owner.
  if (faults.no_two_samples && description.SampleDesc.Count == 2) return "two samples";
  const Format* format = FindFormat(description.Format);
  // A format that is not found passes this test, as buffers have none. With blocks of 4 by 4, a
  // texture of 10 by 8 is denied because 10 % 4 leaves 2, while 8 by 8 passes.
  if (faults.no_unaligned_block_textures && format && format->is_block() &&
      (description.Width % format->block_width || description.Height % format->block_height)) {
    return "a texture that does not consist of whole blocks";
  }
  return nullptr;
}

// Writes the answer when the caller has room for exactly that.
template <typename T>
HRESULT Answer(const T& answer, void* data, UINT size) {
  // The size must match exactly: a larger structure is refused as well, since the caller would
  // take its remaining fields for answers. On failure the data stay untouched.
  if (!data || size != sizeof answer) return E_INVALIDARG;
  *static_cast<T*>(data) = answer;
  return S_OK;
}

// Nothing else in this file uses this object, so its effect lies in its construction and it must
// not be dropped as unused. Each row pairs a name with the function that answers to it.
const BuiltInModule d3d12_module("d3d12.dll",
                                 {
                                     {"D3D12CreateDevice", &D3D12CreateDevice},
                                     {"D3D12GetDebugInterface", &D3D12GetDebugInterface},
                                     {"D3D12SerializeRootSignature", &D3D12SerializeRootSignature},
                                 });

}  // namespace

// The settings are taken at this moment, once for each device.
Device::Device() : engine_(Engine::Create(CurrentSettings())) {}

HRESULT Device::QueryInterface(REFIID id, void** object) {
  // The removal data can be had only after a removal; until then the base class answers for this
  // interface as for all others. Each query makes a new RemovalData, so two queries do not give
  // the same object.
  const DeviceRemoval* removal = engine_->removal();
  // The null pointer is never followed. It only carries the type whose id is wanted.
  if (removal && id == CompatIdOf(static_cast<ID3D12DeviceRemovedExtendedData**>(nullptr))) {
    return HandOut(new RemovalData(*removal), id, object);
  }
  return ComObject::QueryInterface(id, object);
}

HRESULT Device::GetDeviceRemovedReason() {
  const DeviceRemoval* removal = engine_->removal();
  return removal ? removal->reason : S_OK;
}

HRESULT Device::BeginCreation(void** object) const {
  // The removal is asked about first, so a removed device always says so, and IsCreationToFail()
  // is not called for it.
  const HRESULT result = engine_->removal()   ? DXGI_ERROR_DEVICE_REMOVED
                         : IsCreationToFail() ? E_OUTOFMEMORY
                                              : S_OK;
  // On success the pointer is left alone, because the creation that follows fills it. A caller may
  // also pass no pointer at all.
  if (FAILED(result) && object) *object = nullptr;
  return result;
}

HRESULT Device::CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* description, REFIID id,
                                   void** queue) {
  if (const HRESULT result = BeginCreation(queue); FAILED(result)) return result;
  // A bundle runs inside another command list and is never submitted by itself, so it has no
  // queue. The type is the only part of the description that is looked at; priority and flags have
  // no effect.
  if (!description || description->Type == D3D12_COMMAND_LIST_TYPE_BUNDLE) {
    return Refuse(E_INVALIDARG, "CreateCommandQueue: no such type of queue");
  }
  return HandOut(new CommandQueue(engine_), id, queue);
}

// The type is ignored: all allocators are alike, and CreateCommandList does not compare types
// either.
HRESULT Device::CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE, REFIID id, void** allocator) {
  if (const HRESULT result = BeginCreation(allocator); FAILED(result)) return result;
  return HandOut(new CommandAllocator, id, allocator);
}

HRESULT Device::CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description,
                                            REFIID id, void** state) {
  if (const HRESULT result = BeginCreation(state); FAILED(result)) return result;
  // Graphics pipelines are checked against the faults of the device, whereas the overload for
  // compute pipelines takes none.
  return PipelineState::Create(description, faults(), id, state);
}

HRESULT Device::CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description,
                                           REFIID id, void** state) {
  if (const HRESULT result = BeginCreation(state); FAILED(result)) return result;
  return PipelineState::Create(description, id, state);
}

HRESULT Device::CreateCommandList(UINT, D3D12_COMMAND_LIST_TYPE type,
                                  ID3D12CommandAllocator* allocator,
                                  ID3D12PipelineState* initial_state, REFIID id, void** list) {
  if (const HRESULT result = BeginCreation(list); FAILED(result)) return result;
  // This must come before the allocator is dereferenced below. The message tells the two cases
  // apart, though both give the same error.
  if (!allocator || type == D3D12_COMMAND_LIST_TYPE_BUNDLE) {
    return Refuse(E_INVALIDARG, "CreateCommandList: %s",
                  allocator ? "bundles are not supported" : "no allocator");
  }
  // The casts are unchecked, so both objects must have been made by this implementation. A null
  // initial state stays null and is allowed.
  return HandOut(new CommandList(*static_cast<CommandAllocator*>(allocator),
                                 static_cast<PipelineState*>(initial_state)),
                 id, list);
}

// The answers come from the same faults that the creation methods obey, so a change to one side
// needs the other. There is no BeginCreation here: a removed device still answers.
HRESULT Device::CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) {
  const UINT address_bits = faults().address_bits_per_resource;
  // The address space of a whole process, 2^40 bytes or 1 TiB, in contrast to the limit for one
  // resource, which is a fault that can vary.
  constexpr UINT kProcessAddressBits = 40;
  switch (feature) {
    case D3D12_FEATURE_D3D12_OPTIONS:
      // Fields that are not named here are zero, which means unsupported. The tier of tiled
      // resources must agree with CreateReservedResource, which refuses under the same fault.
      return Answer(
          D3D12_FEATURE_DATA_D3D12_OPTIONS{
              .TiledResourcesTier = faults().no_tiled_resources
                                        ? D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED
                                        : D3D12_TILED_RESOURCES_TIER_1,
              .ResourceBindingTier = faults().binding_tier_1 ? D3D12_RESOURCE_BINDING_TIER_1
                                                             : D3D12_RESOURCE_BINDING_TIER_3,
              .PSSpecifiedStencilRefSupported = !faults().no_stencil_reference,
              .ROVsSupported = !faults().no_rasterizer_ordered_views,
              .MaxGPUVirtualAddressBitsPerResource = address_bits,
              .ResourceHeapTier = D3D12_RESOURCE_HEAP_TIER_1,
          },
          data, size);
    case D3D12_FEATURE_D3D12_OPTIONS2:
      // All zero: none of these options is supported.
      return Answer(D3D12_FEATURE_DATA_D3D12_OPTIONS2{}, data, size);
    case D3D12_FEATURE_D3D12_OPTIONS7:
      return Answer(D3D12_FEATURE_DATA_D3D12_OPTIONS7{}, data, size);
    case D3D12_FEATURE_D3D12_OPTIONS8:
      // FindDenied refuses partial blocks under the same flag.
      return Answer(D3D12_FEATURE_DATA_D3D12_OPTIONS8{.UnalignedBlockTexturesSupported =
                                                          !faults().no_unaligned_block_textures},
                    data, size);
    case D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT:
      return Answer(
          D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT{address_bits, kProcessAddressBits}, data,
          size);
    case D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS: {
      // The structure carries the question as well as the answer, so Answer, which overwrites all
      // of it, cannot be used and its check is repeated.
      if (!data || size != sizeof(D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS)) {
        return E_INVALIDARG;
      }
      auto& levels = *static_cast<D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS*>(data);
      const Format* format = FindFormat(levels.Format);
      const bool has_samples = levels.SampleCount == 1 || levels.SampleCount == 4 ||
                               (levels.SampleCount == 2 && !faults().no_two_samples);
      // The truth value becomes the number of levels: 1 means that only quality 0 exists, 0 that
      // the combination is unsupported. Eight samples thus give 0, and still S_OK, because the
      // question itself was valid.
      levels.NumQualityLevels = has_samples && format && format->encode;
      return S_OK;
    }
    default:
      return E_INVALIDARG;
  }
}

HRESULT Device::CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id,
                                     void** heap) {
  if (const HRESULT result = BeginCreation(heap); FAILED(result)) return result;
  return DescriptorHeap::Create(description, id, heap);
}

// Programs multiply by this to step through a heap. It has to be the size of Descriptor for all
// types of heap, since CopyDescriptorsSimple treats the handles as pointers to an array of them.
UINT Device::GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE) {
  return sizeof(Descriptor);
}

HRESULT Device::CreateRootSignature(UINT, const void* blob, SIZE_T size, REFIID id,
                                    void** signature) {
  if (const HRESULT result = BeginCreation(signature); FAILED(result)) return result;
  return RootSignature::Create(blob, size, faults(), id, signature);
}

void Device::CreateShaderResourceView(ID3D12Resource* resource,
                                      const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  // As with the other views, a descriptor is made as a value and then written to the destination.
  // No object comes into being, so BeginCreation has no part in it and a removed device still
  // writes views.
  WriteDescriptor(destination, MakeShaderResourceView(Resource::From(resource), description));
}

void Device::CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                       const D3D12_UNORDERED_ACCESS_VIEW_DESC* description,
                                       D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  // The view is written all the same, only without its counter.
  if (counter) Report("CreateUnorderedAccessView: counters are not supported");
  WriteDescriptor(destination, MakeUnorderedAccessView(Resource::From(resource), description));
}

void Device::CreateRenderTargetView(ID3D12Resource* resource,
                                    const D3D12_RENDER_TARGET_VIEW_DESC* description,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  WriteDescriptor(destination, MakeRenderTargetView(Resource::From(resource), description));
}

void Device::CreateDepthStencilView(ID3D12Resource* resource,
                                    const D3D12_DEPTH_STENCIL_VIEW_DESC* description,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  WriteDescriptor(destination, MakeDepthStencilView(Resource::From(resource), description));
}

void Device::CreateSampler(const D3D12_SAMPLER_DESC* description,
                           D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  // The description is dereferenced, so without one nothing is written and the destination keeps
  // its old content.
  if (description) {
    WriteDescriptor(destination, MakeSampler(*description));
  } else {
    Report("CreateSampler: no description");
  }
}

void Device::CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                   D3D12_CPU_DESCRIPTOR_HANDLE source, D3D12_DESCRIPTOR_HEAP_TYPE) {
  if (!destination.ptr || !source.ptr) {
    Report("CopyDescriptorsSimple: no descriptors");
    return;
  }
  // The count is in descriptors, not bytes. The type of heap does not matter, because all
  // descriptors have the same size.
  std::copy_n(reinterpret_cast<const Descriptor*>(source.ptr), count,
              reinterpret_cast<Descriptor*>(destination.ptr));
}

D3D12_RESOURCE_ALLOCATION_INFO Device::GetResourceAllocationInfo(
    UINT, UINT count, const D3D12_RESOURCE_DESC* descriptions) {
  // 64 KiB, both the unit of every size and the alignment returned.
  constexpr UINT64 kAlignment = D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT;
  UINT64 total = 0;
  for (UINT i = 0; i < count; ++i) {
    const D3D12_RESOURCE_DESC& description = descriptions[i];
    const Format* format = FindFormat(description.Format);
    UINT64 size = description.Width;
    if (description.Dimension != D3D12_RESOURCE_DIMENSION_BUFFER) {
      // Without a format the size of a texture is unknown, and so is the sum. One such texture
      // fails the whole call, and a size of UINT64_MAX is how this interface signals that. Buffers
      // need no format: their width is their size.
      if (!format) {
        Report("GetResourceAllocationInfo: %s", FormatName(description.Format));
        return {UINT64_MAX, kAlignment};
      }
      size = TextureLayout(description, *format).size();
    }
    // Each size is rounded up by itself, so that every resource can start at a multiple of 64 KiB.
    // A buffer of 100 bytes takes 65536 and one of 65537 takes 131072; two of 100 bytes also take
    // 131072.
    total += (size + kAlignment - 1) / kAlignment * kAlignment;
  }
  return {total, kAlignment};
}

HRESULT Device::CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                        D3D12_HEAP_FLAGS heap_flags,
                                        const D3D12_RESOURCE_DESC* description,
                                        D3D12_RESOURCE_STATES initial_state,
                                        const D3D12_CLEAR_VALUE* clear_value, REFIID id,
                                        void** resource) {
  if (const HRESULT result = BeginCreation(resource); FAILED(result)) return result;
  // A missing description skips this test and is left to Resource::Create.
  if (const char* denied = description ? FindDenied(*description, faults()) : nullptr) {
    return Refuse(E_INVALIDARG, "CreateCommittedResource: %s", denied);
  }
  const HRESULT result =
      Resource::Create(heap_properties, description, initial_state, clear_value, id, resource);
  // The test is for S_OK and not for any success: S_FALSE, the usual answer to a call without an
  // output pointer, would leave nothing to dereference below.
  if (result == S_OK && engine_->is_strict() && (heap_flags & D3D12_HEAP_FLAG_CREATE_NOT_ZEROED)) {
    const Resource& created = *Resource::From(static_cast<ID3D12Resource*>(*resource));
    if (created.size() <= kLargestUnzeroedResource) {
      // The program said it does not need zeros. In strict mode it gets a pattern instead, so that
      // reading memory it never wrote shows up.
      std::memset(created.data(), kUnzeroedByte, created.size());
    }
  }
  return result;
}

HRESULT Device::CreateHeap(const D3D12_HEAP_DESC* description, REFIID id, void** heap) {
  if (const HRESULT result = BeginCreation(heap); FAILED(result)) return result;
  return Heap::Create(description, id, heap);
}

HRESULT Device::CreateReservedResource(const D3D12_RESOURCE_DESC* description,
                                       D3D12_RESOURCE_STATES initial_state,
                                       const D3D12_CLEAR_VALUE*, REFIID id, void** resource) {
  if (const HRESULT result = BeginCreation(resource); FAILED(result)) return result;
  // This comes before the look at the description, so a device without tiled resources gives that
  // reason whatever was asked for.
  if (faults().no_tiled_resources) {
    return Refuse(E_INVALIDARG, "CreateReservedResource: there are no tiled resources");
  }
  if (const char* denied = description ? FindDenied(*description, faults()) : nullptr) {
    return Refuse(E_INVALIDARG, "CreateReservedResource: %s", denied);
  }
  return Resource::CreateReserved(description, initial_state, id, resource);
}

HRESULT Device::CreateFence(UINT64 initial_value, D3D12_FENCE_FLAGS, REFIID id, void** fence) {
  if (const HRESULT result = BeginCreation(fence); FAILED(result)) return result;
  // The fence is given the engine of the device, as queues are. The flags have no effect.
  return HandOut(new Fence(engine_, initial_value), id, fence);
}

void Device::GetCopyableFootprints(const D3D12_RESOURCE_DESC* description, UINT first_subresource,
                                   UINT subresource_count, UINT64 base_offset,
                                   D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                                   UINT64* row_sizes, UINT64* total_size) {
  // The description is dereferenced unchecked and must not be null. Nothing of the device enters
  // into the result.
  FindFootprints(*description, first_subresource, subresource_count, base_offset, layouts,
                 row_counts, row_sizes, total_size);
}

HRESULT Device::CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* description, REFIID id, void** heap) {
  if (const HRESULT result = BeginCreation(heap); FAILED(result)) return result;
  return QueryHeap::Create(description, id, heap);
}

}  // namespace compat::d3d12

HRESULT D3D12CreateDevice(IUnknown*, D3D_FEATURE_LEVEL minimum_level, REFIID id, void** device) {
  using namespace compat;
  // The minimum is the least the program can live with, so 11_0 and everything below it are
  // accepted. A program that insists on 12_0, which is 0xC000, is refused. The adapter is not
  // looked at.
  if (minimum_level > D3D_FEATURE_LEVEL_11_0) {
    return d3d12::Refuse(DXGI_ERROR_UNSUPPORTED, "D3D12CreateDevice: feature level 0x%X",
                         minimum_level);
  }
  // Without an output pointer the caller only asks whether a device could be made. S_FALSE says
  // yes, and neither a device nor an engine is created.
  return device ? HandOut(new d3d12::Device, id, device) : S_FALSE;
}

HRESULT D3D12GetDebugInterface(REFIID, void** debug) {
  // There is no debug layer. The pointer is emptied so that a caller who ignores the result does
  // not use a stale one.
  if (debug) *debug = nullptr;
  return E_NOINTERFACE;
}
