// The immediate drawer over Direct3D 12: it records into the list of the presenter's paint.
// Whatever a paint reads is kept until the presenter says that the paint has completed.
#pragma once

#include <orvane/ui/d3d12/d3d12_descriptor_heap_pool.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <orvane/ui/immediate_drawer.h>

#include <array>
#include <optional>
#include <unordered_set>
#include <vector>

namespace orvane::ui::d3d12 {

class D3D12Provider;

class D3D12ImmediateDrawer final : public ImmediateDrawer {
 public:
  explicit D3D12ImmediateDrawer(const D3D12Provider& provider);
  ~D3D12ImmediateDrawer() override;
  bool Initialize();

  std::unique_ptr<ImmediateTexture> CreateTexture(uint32_t width, uint32_t height,
                                                  ImmediateTextureFilter filter, bool repeat,
                                                  const uint8_t* data) override;
  void Begin(UIDrawContext& context, float coordinate_space_width,
             float coordinate_space_height) override;
  void BeginDrawBatch(const ImmediateDrawBatch& batch) override;
  void Draw(const ImmediateDraw& draw) override;
  void EndDrawBatch() override { batch_ = Batch::kNone; }

  // What it holds for paints that have not completed.
  size_t page_count() const { return vertex_pool_.page_count() + view_pool_.page_count(); }
  size_t retired_resource_count() const { return retired_.size(); }

 private:
  class D3D12ImmediateTexture;

  enum SamplerIndex : uint32_t {
    kNearestClamp,
    kLinearClamp,
    kNearestRepeat,
    kLinearRepeat,
    kCount
  };
  enum class Batch { kNone, kUnindexed, kIndexed };
  struct PendingUpload {
    ComPtr<ID3D12Resource> texture;
    ComPtr<ID3D12Resource> buffer;
  };
  struct RetiredResource {
    ComPtr<ID3D12Resource> resource;
    uint64_t last_submission;
  };
  // What is set in the list of this paint.
  struct Bound {
    Edges<int32_t> scissor{};
    std::optional<ImmediatePrimitiveType> primitive_type;
    uint64_t heap_index = D3D12DescriptorHeapPool::kHeapIndexInvalid;
    ID3D12Resource* texture = nullptr;
    SamplerIndex sampler = kCount;
  };

  void OnLeavePresenter() override;
  void OnImmediateTextureDestroyed(D3D12ImmediateTexture& texture);

  bool CreateRootSignature();
  bool CreatePipelines();
  bool CreateSamplers();
  ComPtr<ID3D12Resource> CreateTextureResource(uint32_t width, uint32_t height,
                                               const uint8_t* data);
  ID3D12GraphicsCommandList* list() const;
  void UploadTextures();
  D3D12UploadBufferPool::Allocation Upload(std::span<const std::byte> bytes, size_t alignment);
  bool BindTexture(D3D12ImmediateTexture* texture);
  bool BindView(ID3D12Resource* resource);

  const D3D12Provider& provider_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, 2> pipelines_;  // by the type of primitive
  ComPtr<ID3D12DescriptorHeap> samplers_;

  std::unordered_set<D3D12ImmediateTexture*> textures_;
  std::vector<PendingUpload> pending_uploads_;
  std::vector<RetiredResource> retired_;
  D3D12UploadBufferPool vertex_pool_;
  D3D12DescriptorHeapPool view_pool_;

  uint64_t submission_ = 0;  // of the paint that is or was last recorded
  uint64_t completed_submission_ = 0;
  Batch batch_ = Batch::kNone;
  Bound bound_;
};

}  // namespace orvane::ui::d3d12
