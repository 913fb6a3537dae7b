/*
 * Implements the texture cache on Direct3D 12: creates the resources, loads them from guest memory
 * or from scaled resolve memory, and reports formats without support. The work is spread over
 * helpers, with the loader for the data, descriptors_ for the views, and scaled_memory_ and
 * scaled_copies_ for resolution scaling. These last two exist if the base class has scaled resolve
 * pages. A scaled load first fills the pages that were not resolved, then goes the same way as an
 * unscaled one.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "graphics/d3d12/texture/d3d12_texture.h"
#include "graphics/d3d12/texture/scaled_copies.h"
#include "graphics/d3d12/texture/scaled_resolve_memory.h"
#include "graphics/d3d12/texture/texture_descriptors.h"
#include "graphics/d3d12/texture/texture_loader.h"
#include "graphics/pipeline/texture/scaled_resolve_pages.h"

namespace orvane::graphics::d3d12 {

namespace {

// What every Direct3D 12 device can have.
constexpr uint32_t kMaxSize2D = 16384;
constexpr uint32_t kMaxSize3D = 2048;
constexpr uint32_t kMaxArraySize = 2048;
constexpr uint32_t kCubeFaces = 6;

}  // namespace

std::unique_ptr<D3D12TextureCache> D3D12TextureCache::Create(
    const RegisterFile& register_file, D3D12SharedMemory& shared_memory, uint32_t scale_x,
    uint32_t scale_y, D3D12CommandServices& command_processor, bool bindless) {
  std::unique_ptr<D3D12TextureCache> cache(new D3D12TextureCache(
      register_file, shared_memory, scale_x, scale_y, command_processor, bindless));
  // The constructor can't report failure, so the helpers are initialized here, and a cache that
  // fails is destroyed before the caller sees it.
  return cache->Initialize() ? std::move(cache) : nullptr;
}

// Members are initialized in the order of their declaration, whatever the order here. The scaled
// memory has to be declared ahead of the copies and the loader, which take it from the member. The
// loader gets null when there is no scaling.
D3D12TextureCache::D3D12TextureCache(const RegisterFile& register_file,
                                     D3D12SharedMemory& shared_memory, uint32_t scale_x,
                                     uint32_t scale_y, D3D12CommandServices& command_processor,
                                     bool bindless)
    : TextureCache(register_file, shared_memory, scale_x, scale_y),
      command_processor_(command_processor),
      unaligned_block_textures_(
          command_processor.GetD3D12Provider().IsUnalignedBlockCompressedTexturesSupported()),
      scaled_memory_(scaled_resolve_pages()
                         ? std::make_unique<ScaledResolveMemory>(
                               command_processor, scale_x * scale_y, *scaled_resolve_pages())
                         : nullptr),
      scaled_copies_(scaled_memory_ ? std::make_unique<ScaledCopies>(
                                          command_processor, shared_memory, *scaled_memory_,
                                          *scaled_resolve_pages(), scale_x, scale_y)
                                    : nullptr),
      loader_(std::make_unique<TextureLoader>(command_processor, shared_memory,
                                              scaled_memory_.get(), bindless)),
      descriptors_(std::make_unique<TextureDescriptors>(command_processor, bindless)) {}

bool D3D12TextureCache::Initialize() {
  // Stops at the first failure. Missing scaled copies are no failure, as there is then nothing to
  // initialize.
  return loader_->Initialize() && descriptors_->Initialize() &&
         (!scaled_copies_ || scaled_copies_->Initialize());
}

D3D12TextureCache::~D3D12TextureCache() {
  // Destructors of textures return their descriptors to descriptors_. Left to the base class, that
  // would happen after the members of this class are gone.
  DestroyTextures(true);
}

void D3D12TextureCache::ClearCache() {
  TextureCache::ClearCache();
  // Comes after the base class, as textures destroyed there still hand descriptors back.
  descriptors_->ReleasePages();
}

void D3D12TextureCache::BeginSubmission(uint64_t submission) {
  TextureCache::BeginSubmission(submission);
  if (scaled_memory_) scaled_memory_->BeginSubmission();
}

void D3D12TextureCache::BeginFrame() {
  TextureCache::BeginFrame();
  unsupported_formats_ = {};
}

// Logs one line for a format with everything that was missing in the frame, such as its name
// followed by "resource signed". Entries are emptied while being read, so a second call reports
// nothing new. The result tells whether anything was logged.
bool D3D12TextureCache::EndFrame() {
  bool has_reported = false;
  for (uint32_t format = 0; format < unsupported_formats_.size(); ++format) {
    const UnsupportedUse use = std::exchange(unsupported_formats_[format], {});
    if (!use.resource && !use.unsigned_view && !use.signed_view) continue;
    // The exchange gives the former value, so the heading appears once, before the first format,
    // and not at all in a frame without complaints.
    if (!std::exchange(has_reported, true)) {
      log::Error(log::gpu_category(), "Unsupported texture formats used in the frame:");
    }
    log::Error(log::gpu_category(), "* {}{}{}{}", xenos::FormatInfo::Get(format)->name,
               use.resource ? " resource" : "", use.unsigned_view ? " unsigned" : "",
               use.signed_view ? " signed" : "");
  }
  return has_reported;
}

// Formats and resources.

bool D3D12TextureCache::IsSignedVersionSeparateForFormat(TextureKey key) const {
  return GetHostFormatInfo(key.format).has_signed_copy();
}

bool D3D12TextureCache::IsLoadShaderAvailable(TextureKey key) const {
  // LoadTextureData passes key.scaled in the place of this true, so the question here is about the
  // pipeline for scaled loads.
  return loader_->GetPipeline(HostFormat(key, unaligned_block_textures_).GetLoadShaderIndex(),
                              true);
}

uint32_t D3D12TextureCache::GetHostFormatSwizzle(TextureKey key) const {
  return GetHostFormatInfo(key.format).swizzle;
}

uint32_t D3D12TextureCache::GetMaxHostTextureWidthHeight(TextureDimension dimension) const {
  return dimension == TextureDimension::k3D ? kMaxSize3D : kMaxSize2D;
}

uint32_t D3D12TextureCache::GetMaxHostTextureDepthOrArraySize(TextureDimension dimension) const {
  // Rounded down to whole cubes: 2048 / 6 is 341, and 341 * 6 makes 2046 faces.
  if (dimension == TextureDimension::kCube) return kMaxArraySize / kCubeFaces * kCubeFaces;
  return dimension == TextureDimension::k3D ? kMaxSize3D : kMaxArraySize;
}

std::unique_ptr<TextureCache::Texture> D3D12TextureCache::CreateTexture(TextureKey key) {
  const D3D12_RESOURCE_DESC description = D3D12Texture::DescribeResource(*this, key);
  if (description.Format == DXGI_FORMAT_UNKNOWN) {
    // Noted for EndFrame instead of logged here, so that a texture asked for again and again gives
    // one line in a frame.
    unsupported_formats_[static_cast<uint32_t>(key.format)].resource = true;
    return nullptr;
  }
  const ui::d3d12::D3D12Provider& provider = command_processor_.GetD3D12Provider();
  ComPtr<ID3D12Resource> resource;
  // The state must be the one that D3D12Texture starts with, or its first barrier would name a
  // wrong state before the transition.
  const HRESULT result = provider.GetDevice()->CreateCommittedResource(
      &ui::d3d12::util::kDefaultHeapProperties, provider.GetHeapFlagCreateNotZeroed(), &description,
      D3D12Texture::kInitialState, nullptr, IID_PPV_ARGS(&resource));
  if (FAILED(result)) {
    log::Error(log::gpu_category(),
               "D3D12TextureCache: texture allocation failed (HRESULT {:08X}, {}x{} mips={} "
               "array={}); requesting synchronized cache recovery",
               static_cast<uint32_t>(result), description.Width, description.Height,
               description.MipLevels, description.DepthOrArraySize);
    // Goes to the command services, not just to this cache. There is no second attempt in this
    // call, so the caller has to cope with null.
    command_processor_.ClearCaches();
    return nullptr;
  }
  return std::make_unique<D3D12Texture>(*this, key, std::move(resource), true);
}

bool D3D12TextureCache::LoadTextureData(Texture& cached, bool load_base, bool load_mips) {
  auto& texture = static_cast<D3D12Texture&>(cached);
  const TextureKey key = texture.key();
  const HostFormat format = texture.host_format();
  // Checked before the pages are filled, so that no copies are made for a load that can't follow.
  if (!loader_->GetPipeline(format.GetLoadShaderIndex(), key.scaled)) return false;
  if (key.scaled) {
    // Base and mips have separate ranges in guest memory, and those that are about to be loaded
    // are filled. A failure in either one gives up the load, since the loader would read pages
    // without valid contents.
    const auto fill = [&](TextureRegion region) {
      const SharedMemory::Range range = texture.guest_range(region);
      return FillUnresolvedPages(range.start, range.length, key.texel_size_log2());
    };
    if ((load_base && !fill(TextureRegion::kBase)) || (load_mips && !fill(TextureRegion::kMips))) {
      return false;
    }
  }
  // An unscaled texture is planned with 1x1 even while the cache draws at a higher scale.
  return loader_->Load(
      texture,
      PlanLoad(key, texture.guest_layout(), format, key.scaled ? draw_resolution_scale_x() : 1,
               key.scaled ? draw_resolution_scale_y() : 1, load_base, load_mips));
}

// Draw resolution scaling.

bool D3D12TextureCache::ClampDrawResolutionScaleToMaxSupported(
    uint32_t& scale_x, uint32_t& scale_y, const ui::d3d12::D3D12Provider& provider) {
  // Scaled memory is a buffer of the guest's size times the area, and its last address has to fit
  // the address bits of one resource. For a guest buffer of 2^n bytes, 2x2 needs n + 2 bits and
  // 3x3 needs n + 4. A scale of 1x1 passes without tiled resources, which also guarantees that the
  // loop below ends.
  const auto is_supported = [&] {
    const uint64_t area = scale_x * scale_y;
    if (area <= 1) return true;
    return provider.GetTiledResourcesTier() != D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED &&
           static_cast<uint32_t>(std::bit_width(area * SharedMemory::kBufferSize - 1)) <=
               provider.GetVirtualAddressBitsPerResource();
  };
  // Taken before the loop, so it tells whether the request was kept. The loop lowers the larger
  // scale, or x when they are equal: 3x3 becomes 2x3, then 2x2, 1x2 and 1x1, until one is
  // supported.
  const bool was_supported = is_supported();
  while (!is_supported()) --(scale_x < scale_y ? scale_y : scale_x);
  return was_supported;
}

bool D3D12TextureCache::EnsureScaledResolveMemoryCommitted(uint32_t start, uint32_t length,
                                                           uint32_t alignment_log2) {
  // False without scaling too, so true also tells the caller that there is scaled memory.
  return scaled_memory_ && scaled_memory_->Commit(start, length, alignment_log2);
}

bool D3D12TextureCache::FillUnresolvedPages(uint32_t start, uint32_t length,
                                            uint32_t pixel_size_log2) {
  // An empty range has nothing to fill and succeeds without reaching Fill. Without scaling the
  // result is false even for that.
  return scaled_copies_ && (length == 0 || scaled_copies_->Fill({start, length}, pixel_size_log2));
}

bool D3D12TextureCache::DownloadResolve(uint32_t start, uint32_t length, uint32_t pixel_size_log2,
                                        ID3D12Resource* destination) {
  // Unlike in FillUnresolvedPages, an empty range is passed on to Download.
  return scaled_copies_ && scaled_copies_->Download({start, length}, pixel_size_log2, destination);
}

bool D3D12TextureCache::SelectScaledResolveWindow(uint32_t start, uint32_t length,
                                                  uint32_t alignment_log2) {
  // Select comes before the calls below, which take no range of their own and leave it to
  // scaled_memory_ to know which one is meant.
  return scaled_memory_ && scaled_memory_->Select(start, length, alignment_log2);
}

void D3D12TextureCache::TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATES state) {
  // Neither this nor the three calls below check for scaled memory. A successful
  // SelectScaledResolveWindow is proof that it exists.
  scaled_memory_->Transition(state);
}

void D3D12TextureCache::WriteScaledResolveWindowSrv(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                    uint32_t element_size_log2) const {
  scaled_memory_->WriteSrv(handle, element_size_log2);
}

void D3D12TextureCache::WriteScaledResolveWindowUav(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                    uint32_t element_size_log2) const {
  scaled_memory_->WriteUav(handle, element_size_log2);
}

void D3D12TextureCache::MarkScaledResolveWindowWritten() {
  scaled_memory_->MarkWritten();
}

}  // namespace orvane::graphics::d3d12
