/*
 * Creates buffers and textures, and keeps a second, unpacked copy of textures in blocks. Create
 * and CreateReserved refuse a faulty description before anything is allocated, and release a
 * resource that got no memory. The unpacked copy has a state for each subresource: OnWritten marks
 * it stale, and the next reader brings it up to date in Unpack while others wait. Whoever changes
 * blocks must call OnWritten afterwards, or readers go on seeing the old texels.
 */
#include "resource.h"

#include <algorithm>

#include "addresses.h"
#include "d3d12/dump.h"
#include "d3d12/report.h"
#include "d3d12/texture/blocks.h"
#include "tiles.h"

namespace compat::d3d12 {
namespace {

constexpr uint64_t kLargestSide = 16384;
constexpr uint64_t kLargest3dSide = 2048;
constexpr uint64_t kMostSlices = 2048;

// Why there can be no such resource; null for a sound description.
const char* FindFault(const D3D12_RESOURCE_DESC& description) {
  const bool is_3d = description.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  const uint32_t samples = description.SampleDesc.Count;
  if (description.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) {
    if (description.Width == 0) return "a buffer without bytes";
    if (description.Height != 1 || description.DepthOrArraySize != 1 ||
        description.MipLevels != 1 || samples != 1) {
      return "a buffer with the shape of a texture";
    }
    if (description.Format != DXGI_FORMAT_UNKNOWN) return "a buffer with a format";
    if (description.Layout != D3D12_TEXTURE_LAYOUT_ROW_MAJOR) return "a buffer not in rows";
    return nullptr;
  }
  if (!is_3d && description.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D) {
    return "an unsupported dimension";
  }
  const Format* format = FindFormat(description.Format);
  if (!format) return "an unsupported format";
  const uint64_t largest_side = is_3d ? kLargest3dSide : kLargestSide;
  // Taking away 1 lets one test refuse both 0 and too much, as 0 wraps round to a huge number. A
  // side of 16384 passes as 16383.
  if (description.Width - 1 >= largest_side || description.Height - 1 >= largest_side ||
      description.DepthOrArraySize - 1u >= kMostSlices) {
    return "an unsupported size";
  }
  // Has to follow the test of the size, since FullLevelCount cuts the width to 32 bits. 0 levels
  // pass here, and stand for all of them.
  if (description.MipLevels > FullLevelCount(description)) return "more levels than there can be";
  if (description.Layout != D3D12_TEXTURE_LAYOUT_UNKNOWN) return "an unsupported layout";

  const D3D12_RESOURCE_FLAGS flags = description.Flags;
  const bool is_target = (flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET) != 0;
  const bool is_depth_stencil = (flags & D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL) != 0;
  const bool is_writable = (flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS) != 0;
  if (samples != 1 && samples != 2 && samples != 4) return "an unsupported number of samples";
  if (samples > 1 &&
      (is_3d || description.MipLevels != 1 || is_writable || !(is_target || is_depth_stencil))) {
    return "samples in a texture that is not only a render target";
  }
  if (format->is_block() && (is_target || is_depth_stencil || is_writable)) {
    return "a format that cannot be written texel by texel";
  }
  if (is_depth_stencil && (is_3d || is_target || is_writable)) {
    return "a depth buffer that is something else as well";
  }
  return nullptr;
}

// Judges what depends on the heap, the state and the clear value, and leaves the rest to the
// function above. Buffers in upload and readback heaps must start in the one state named here. Of
// the clear value, only its presence matters.
const char* FindFault(const D3D12_HEAP_PROPERTIES& heap, const D3D12_RESOURCE_DESC& description,
                      D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE* clear_value) {
  switch (heap.Type) {
    case D3D12_HEAP_TYPE_DEFAULT:
      break;
    case D3D12_HEAP_TYPE_UPLOAD:
      if (state != D3D12_RESOURCE_STATE_GENERIC_READ) return "an upload heap in another state";
      break;
    case D3D12_HEAP_TYPE_READBACK:
      if (state != D3D12_RESOURCE_STATE_COPY_DEST) return "a readback heap in another state";
      break;
    default:
      return "an unsupported heap type";
  }
  const bool is_buffer = description.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
  if (!is_buffer && heap.Type != D3D12_HEAP_TYPE_DEFAULT) return "a texture in a buffers' heap";
  constexpr auto kTargets =
      D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET | D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL;
  if (clear_value && !(description.Flags & kTargets)) return "a clear value for no render target";
  return FindFault(description);
}

}  // namespace

HRESULT Resource::Create(const D3D12_HEAP_PROPERTIES* heap, const D3D12_RESOURCE_DESC* description,
                         D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE* clear_value,
                         REFIID id, void** resource) {
  if (!heap || !description) {
    return Refuse(E_INVALIDARG, "CreateCommittedResource: no heap or no description");
  }
  const auto refuse = [&](HRESULT result, const char* fault) {
    return Refuse(result, "CreateCommittedResource: %s (%llux%ux%u, %u levels, %u samples, %s)",
                  fault, static_cast<unsigned long long>(description->Width), description->Height,
                  description->DepthOrArraySize, description->MipLevels,
                  description->SampleDesc.Count, FormatName(description->Format));
  };
  if (const char* fault = FindFault(*heap, *description, state, clear_value)) {
    return refuse(E_INVALIDARG, fault);
  }
  // Without a place for the result, the caller only asks whether the arguments are valid, and
  // S_FALSE says that they are.
  if (!resource) return S_FALSE;
  D3D12_RESOURCE_DESC complete = *description;
  // Filled in before the resource copies the description, so that GetDesc tells the real number of
  // levels and not 0.
  if (complete.MipLevels == 0) complete.MipLevels = static_cast<UINT16>(FullLevelCount(complete));
  auto* created = new Resource(complete, heap->Type);
  // The constructor cannot return a failure, so it shows only here. Textures in blocks need both
  // their memories; unpacked_ is not even set when the first is lacking.
  if (!created->data() || (created->unpacked_ && !created->unpacked_->memory->data())) {
    created->Release();
    return refuse(E_OUTOFMEMORY, "not enough memory");
  }
  created->set_state(state);
  return HandOut(created, id, resource);
}

HRESULT Resource::CreateReserved(const D3D12_RESOURCE_DESC* description,
                                 D3D12_RESOURCE_STATES state, REFIID id, void** resource) {
  // A null description makes this false, and is then refused along with the textures.
  const bool is_buffer = description && description->Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
  if (const char* fault = is_buffer ? FindFault(*description) : "only buffers are supported") {
    return Refuse(E_INVALIDARG, "CreateReservedResource: %s", fault);
  }
  if (!resource) return S_FALSE;
  auto* created = new Resource(*description, D3D12_HEAP_TYPE_DEFAULT, true);
  if (!created->data()) {
    created->Release();
    return Refuse(E_OUTOFMEMORY, "CreateReservedResource: not enough addresses");
  }
  created->set_state(state);
  return HandOut(created, id, resource);
}

// Members are initialized in the order in which the class declares them, and that order matters:
// is_buffer() reads description_, layout_ needs format_, and memory_ needs the size of layout_.
// The format of a texture must be a known one, as FindFault has made sure, since format_ is
// dereferenced. Reserved buffers are rounded up to whole tiles and get pages of their own.
Resource::Resource(const D3D12_RESOURCE_DESC& description, D3D12_HEAP_TYPE heap_type,
                   bool is_reserved)
    : description_(description),
      heap_type_(heap_type),
      is_reserved_(is_reserved),
      format_(is_buffer() ? nullptr : FindFormat(description.Format)),
      layout_(is_buffer() ? TextureLayout() : TextureLayout(description, *format_)),
      memory_(is_buffer() ? description.Width : layout_.size(), is_reserved ? kTileBytes : 1) {
  // Without memory nothing is registered. The destructor makes the same test, so it takes back
  // only what was added here.
  if (!data()) return;
  if (is_buffer()) AddBuffer(*this);
  // Textures, and what shaders write, are mostly used whole.
  const bool is_written = description.Flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS;
  if (!is_buffer() || (is_written && !is_reserved)) memory_.PreferLargePages();
  if (format_ && format_->is_block()) {
    unpacked_ = std::make_unique<Unpacked>();
    unpacked_->layout = TextureLayout::OfUnpacked(description, *format_);
    unpacked_->memory = std::make_unique<LazyMemory>(unpacked_->layout.size());
    // The states start as 0, which is kStale, so each level is unpacked when it is first read.
    unpacked_->states = std::make_unique<std::atomic<UnpackState>[]>(layout_.subresource_count());
  }
  TrackForDump(this);
}

// Undoes the registrations in reverse order. This runs before the members free the memory, whose
// addresses may then be given to another buffer.
Resource::~Resource() {
  if (!data()) return;
  ForgetForDump(this);
  if (is_buffer()) RemoveBuffer(*this);
}

// The memory stays where it is and the processor can reach it directly, so mapping only hands out
// the pointer, and Unmap has nothing to do. Only buffers can be outside the default heap, hence
// the single subresource.
HRESULT Resource::Map(UINT subresource, const D3D12_RANGE*, void** mapped) {
  if (subresource != 0 || heap_type_ == D3D12_HEAP_TYPE_DEFAULT) {
    return Refuse(E_INVALIDARG, "Map: the processor has no access to \"%s\"", name().c_str());
  }
  if (mapped) *mapped = data();
  return S_OK;
}

void Resource::Unmap(UINT, const D3D12_RANGE*) {}

D3D12_GPU_VIRTUAL_ADDRESS Resource::GetGPUVirtualAddress() {
  return is_buffer() ? reinterpret_cast<D3D12_GPU_VIRTUAL_ADDRESS>(data()) : 0;
}

void Resource::OnWritten(uint32_t level, uint32_t slice) {
  if (!unpacked_) return;
  // States go slice by slice: with 5 levels, level 2 of slice 3 has number 17. The relaxed store
  // does not make the new blocks visible to other threads; whatever lets the readers start again
  // must do that.
  unpacked_->states[slice * layout_.level_count() + level].store(UnpackState::kStale,
                                                                 std::memory_order_relaxed);
}

// Returns the texels of one level once they are ready. Of the threads that find it stale, one does
// the work, and the others sleep until it is done.
uint8_t* Resource::Unpack(uint32_t level, uint32_t slice) const {
  auto& state = unpacked_->states[slice * layout_.level_count() + level];
  // Pairs with the release below: a thread that sees kReady also sees all the texels written
  // before it.
  UnpackState found = state.load(std::memory_order_acquire);
  while (found != UnpackState::kReady) {
    // Only one thread can win the step from kStale to kUnpacking. The losers go on to wait, as a
    // failed exchange puts the state it met into found.
    if (found == UnpackState::kStale &&
        state.compare_exchange_strong(found, UnpackState::kUnpacking, std::memory_order_acquire)) {
      UnpackLevel(level, slice);
      state.store(UnpackState::kReady, std::memory_order_release);
      state.notify_all();
      break;
    }
    // Sleeps only if the state is still kUnpacking, so a notification sent just before is not
    // missed.
    if (found == UnpackState::kUnpacking) state.wait(found, std::memory_order_acquire);
    found = state.load(std::memory_order_acquire);
  }
  return unpacked_->memory->data() + unpacked_->layout.OffsetOf(level, slice);
}

// Blocks lie in memory in the order in which they are visited, without gaps, so their pointer
// simply runs on. Texels need two steps, since a block covers several rows of them.
void Resource::UnpackLevel(uint32_t index, uint32_t slice) const {
  const Level& packed = layout_.level(index);
  const Level& unpacked = unpacked_->layout.level(index);
  const UnpackBlock unpack = FindUnpackBlock(description_.Format);
  const uint32_t columns = packed.row_size / format_->block_size;
  // The bytes that one block takes up in a row of texels. With 4x4 blocks of 8 bytes and texels of
  // 4, a width of 10 gives 3 columns, rows of 48 bytes and a stride of 16.
  const uint32_t stride = unpacked.row_size / columns;
  const uint8_t* blocks = LevelData(index, slice);
  uint8_t* texels = unpacked_->memory->data() + unpacked_->layout.OffsetOf(index, slice);
  // The slices of a 3D level follow each other directly in both layouts, so they count as further
  // rows of blocks.
  for (uint32_t row = 0; row < packed.row_count * packed.depth; ++row) {
    for (uint32_t column = 0; column < columns; ++column) {
      unpack(blocks, texels + column * stride, unpacked.row_size);
      blocks += format_->block_size;
    }
    texels += uint64_t{unpacked.row_size} * format_->block_height;
  }
}

}  // namespace compat::d3d12
