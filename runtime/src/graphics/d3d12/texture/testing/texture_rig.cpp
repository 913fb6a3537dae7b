/*
 * Sets up a texture cache over test services, puts model data where the cache loads from, and
 * reads host textures back as plain images. The constructor ties the services' submission and
 * frame callbacks to the cache, then opens the first frame. Store writes through guest memory or,
 * for scaled keys, uploads into the selected scaled range, after which Bind has the cache request
 * the texture. Uploads and downloads are recorded in the deferred command list, so buffers must
 * outlive the recording, and a download ends the frame and opens a new one.
 */
#include "graphics/d3d12/texture/testing/texture_rig.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>

#include "graphics/d3d12/texture/testing/scaled_memory.h"

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

TextureRig::TextureRig(const TextureRigOptions& rig_options)
    : options(rig_options), services({.bindless = options.bindless, .faults = options.faults}) {
  EXPECT_TRUE(shared_memory.Initialize());
  // With bindless, a load binds the shared memory views that the services hold instead of writing
  // its own. They are therefore filled here, for elements of 8 and 16 bytes, before anything can
  // load.
  if (options.bindless) {
    for (const uint32_t size_log2 : {3, 4}) {
      shared_memory.CopyTypedSrvDescriptor(services.GetSharedMemoryUintSrvHandlePair(size_log2).cpu,
                                           size_log2);
    }
  }
  cache = D3D12TextureCache::Create(registers, shared_memory, options.scale_x, options.scale_y,
                                    services, options.bindless);
  // The callbacks are set once the cache exists but before the first BeginSubmission below, so
  // that the cache also hears of the first submission and frame.
  services.on_submission_opened = [this] {
    cache->BeginSubmission(services.GetCurrentSubmission());
  };
  services.on_frame_opened = [this] { cache->BeginFrame(); };
  services.on_frame_closing = [this] { cache->EndFrame(); };
  services.on_clear_caches = [this] { cache->ClearCache(); };
  services.on_submissions_completed = [this] {
    shared_memory.CompletedSubmissionUpdated();
    cache->CompletedSubmissionUpdated(services.GetCompletedSubmission());
  };
  services.BeginSubmission(true);
}

TextureRig::~TextureRig() {
  // The body runs before members are destroyed, so callbacks made while finishing still find the
  // cache and the shared memory.
  services.Finish();
}

void TextureRig::NextFrame() {
  EXPECT_TRUE(services.EndSubmission(true) && services.BeginSubmission(true));
}

const TextureCache::FetchBinding& TextureRig::Bind(const xenos::TextureFetchConstant& fetch) {
  SetTextureFetch(registers, *cache, 0, fetch);
  cache->RequestTextures(1);
  return cache->binding(0);
}

TextureModel TextureRig::Store(TextureKey key) {
  // A key that isn't scaled gets a scale of 1 even on a scaled rig, as its data then lies in
  // ordinary guest memory.
  const TextureModel model(key,
                           {.unaligned_block_textures = !options.faults.no_unaligned_block_textures,
                            .scale_x = key.scaled ? options.scale_x : 1,
                            .scale_y = key.scaled ? options.scale_y : 1},
                           random);
  Store(key, key.base_address(), model.base());
  Store(key, key.mip_address(), model.mips());
  return model;
}

void TextureRig::Store(TextureKey key, uint32_t address, const Bytes& bytes) {
  // The base or the mips may be absent, and a buffer of no bytes can't be created for the upload.
  if (bytes.empty()) return;
  if (!key.scaled) return memory.Write(address, bytes);
  // The bytes cover every host texel, while the cache counts in guest bytes: at 3x2, 24576 bytes
  // stand for 4096 of the guest's.
  const auto length = static_cast<uint32_t>(bytes.size()) / (options.scale_x * options.scale_y);
  ASSERT_TRUE(cache->EnsureScaledResolveMemoryCommitted(address, length));
  // WriteScaledRange takes no address and writes to whatever range is current, so the selection
  // has to come first. If either step fails, the assertion returns before anything is written or
  // marked.
  ASSERT_TRUE(cache->SelectScaledResolveWindow(address, length));
  WriteScaledRange(bytes);
  cache->MarkResolvedRange(address, length, key.texel_size_log2());
}

void TextureRig::WriteScaledRange(const Bytes& bytes) {
  cache->TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_COPY_DEST);
  const ScaledResolveMemory::Selection range = ScaledMemoryOf(*cache).current_range();
  Upload(bytes, range.window, range.offset);
}

void TextureRig::WriteSharedMemory(uint32_t address, const Bytes& bytes) {
  shared_memory.UseAs(D3D12_RESOURCE_STATE_COPY_DEST);
  Upload(bytes, shared_memory.GetBuffer(), address);
}

void TextureRig::Upload(const Bytes& bytes, ID3D12Resource* buffer, uint64_t offset) {
  const ComPtr<ID3D12Resource> upload =
      util::CreateResource(services.GetD3D12Provider(), util::kUploadHeapProperties,
                           util::DescribeBuffer(bytes.size()), D3D12_RESOURCE_STATE_GENERIC_READ);
  std::ranges::copy(bytes, util::MapForWriting(upload.Get()));
  // Callers have only queued the transition to the copy state; it must be in the list ahead of the
  // copy.
  services.SubmitBarriers();
  services.GetDeferredCommandList().CopyBufferRegion(buffer, offset, upload.Get(), 0, bytes.size());
  // The copy is only recorded so far, so the upload buffer has to live until the GPU has run it.
  services.QueueForDeletion(upload);
}

std::vector<LevelImage> DownloadTexture(D3D12CommandServices& services,
                                        TextureCache::Texture* cached) {
  if (!cached) return {};
  auto& texture = static_cast<D3D12TextureCache::D3D12Texture&>(*cached);
  texture.Transition(D3D12_RESOURCE_STATE_COPY_SOURCE);
  return DownloadCopySource(services, texture.resource());
}

std::vector<LevelImage> DownloadCopySource(D3D12CommandServices& services,
                                           ID3D12Resource* resource) {
  const D3D12_RESOURCE_DESC description = resource->GetDesc();
  const bool is_3d = description.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  // The slices of a 3D texture belong to one subresource per level, while each array layer has its
  // own: 5 levels and 6 layers make 30.
  const uint32_t count = description.MipLevels * (is_3d ? 1 : description.DepthOrArraySize);
  std::vector<D3D12_PLACED_SUBRESOURCE_FOOTPRINT> layouts(count);
  std::vector<UINT> row_counts(count);
  std::vector<UINT64> row_sizes(count);
  UINT64 size = 0;
  services.GetD3D12Provider().GetDevice()->GetCopyableFootprints(
      &description, 0, count, 0, layouts.data(), row_counts.data(), row_sizes.data(), &size);

  const ComPtr<ID3D12Resource> readback =
      util::CreateResource(services.GetD3D12Provider(), util::kReadbackHeapProperties,
                           util::DescribeBuffer(size), D3D12_RESOURCE_STATE_COPY_DEST);
  services.SubmitBarriers();
  for (uint32_t i = 0; i < count; ++i) {
    const D3D12_TEXTURE_COPY_LOCATION to = util::InBuffer(readback.Get(), layouts[i]);
    const D3D12_TEXTURE_COPY_LOCATION from = util::InTexture(resource, i);
    services.GetDeferredCommandList().CopyTextureRegion(&to, &from);
  }
  // The copies must have run before the buffer is read. The new submission leaves a frame open for
  // the caller, as before.
  EXPECT_TRUE(services.AwaitAllQueueOperationsCompletion() && services.BeginSubmission(true));
  void* mapped = nullptr;
  readback->Map(0, nullptr, &mapped);

  const bool has_pairs = description.Format == DXGI_FORMAT_G8R8_G8B8_UNORM ||
                         description.Format == DXGI_FORMAT_R8G8_B8G8_UNORM;
  std::vector<LevelImage> images;
  for (uint32_t i = 0; i < count; ++i) {
    const D3D12_SUBRESOURCE_FOOTPRINT& footprint = layouts[i].Footprint;
    // Footprints are in texels but row counts are in blocks, so their ratio is the block's edge: a
    // 64x32 BC1 level has 8 rows, 32 / 8 = 4, and thus 16 units of 8 bytes across. The paired
    // formats have blocks of 2x1, which the height can't reveal, hence their fixed 2.
    const uint32_t width = footprint.Width / (has_pairs ? 2 : footprint.Height / row_counts[i]);
    LevelImage& image = images.emplace_back(LevelImage{static_cast<uint32_t>(row_sizes[i] / width),
                                                       width, row_counts[i], footprint.Depth});
    // Slices follow one another without a gap beyond the row pitch, so the rows of all slices can
    // be walked as one run. Only the used part of each row is kept.
    for (uint32_t row = 0; row < image.height * image.depth; ++row) {
      const uint8_t* first =
          static_cast<uint8_t*>(mapped) + layouts[i].Offset + row * footprint.RowPitch;
      image.bytes.insert(image.bytes.end(), first, first + row_sizes[i]);
    }
  }
  return images;
}

}  // namespace orvane::graphics::d3d12
