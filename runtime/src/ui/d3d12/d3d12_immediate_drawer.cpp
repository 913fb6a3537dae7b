/*
 * Draws batches of coloured lines and triangles, with or without a texture, into the command list
 * of a UI draw context. Begin takes over the submission numbers, frees what the GPU has finished
 * with and sets the state that all draws share. BeginDrawBatch uploads vertices and indices, and
 * Draw then binds only what differs from bound_. New textures wait in upload buffers until the
 * next Begin or Draw records their copies. Resources that a submission may still use stay in
 * retired_ until it has completed.
 */
#include "ui/d3d12/d3d12_immediate_drawer.h"

#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <cstddef>
#include <cstring>
#include <utility>

#include "ui/d3d12/presentation_shaders.h"

namespace orvane::ui::d3d12 {
namespace {

constexpr DXGI_FORMAT kTextureFormat = DXGI_FORMAT_R8G8B8A8_UNORM;
// Bytes per texel of kTextureFormat; the two must change together, as the rows are copied by this
// size.
constexpr size_t kTexelSize = 4;
constexpr uint32_t kViewsPerPage = 2048;
// A null view reads as zeros. With this mapping a draw without a texture samples 1 in each
// component instead.
constexpr uint32_t kAllOnes = D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(
    D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1, D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1,
    D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1, D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1);

// The values are positions in the parameters of CreateRootSignature, so both need the same order.
enum RootParameter : uint32_t { kTexture, kSampler, kConstants };

// In the order of ImmediatePrimitiveType.
constexpr struct {
  const char* name;
  // Pipelines are created with the type and the command list gets the topology. A draw needs the
  // two to agree.
  D3D12_PRIMITIVE_TOPOLOGY_TYPE type;
  D3D_PRIMITIVE_TOPOLOGY topology;
} kPrimitives[] = {
    {"line", D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE, D3D_PRIMITIVE_TOPOLOGY_LINELIST},
    {"triangle", D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE, D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST},
};

// The colour's four bytes reach the shader as floats from 0 to 1.
constexpr D3D12_INPUT_ELEMENT_DESC kVertexLayout[] = {
    {"POSITION", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(ImmediateVertex, x)},
    {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(ImmediateVertex, u)},
    {"COLOR", 0, DXGI_FORMAT_R8G8B8A8_UNORM, 0, offsetof(ImmediateVertex, color)},
};

// Colours are mixed by the source's alpha: 1.0 with alpha 0.25 over 0.4 gives 0.25 + 0.3 = 0.55.
// The alphas are added instead, so 0.25 over 0.5 gives 0.75.
constexpr D3D12_RENDER_TARGET_BLEND_DESC kAlphaBlending{
    .BlendEnable = TRUE,
    .SrcBlend = D3D12_BLEND_SRC_ALPHA,
    .DestBlend = D3D12_BLEND_INV_SRC_ALPHA,
    .BlendOp = D3D12_BLEND_OP_ADD,
    .SrcBlendAlpha = D3D12_BLEND_ONE,
    .DestBlendAlpha = D3D12_BLEND_ONE,
    .BlendOpAlpha = D3D12_BLEND_OP_ADD,
    .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL};

}  // namespace

// Belongs to the caller, and either it or the drawer may go first. Its destructor tells the
// drawer, and the drawer's destructor clears the pointer in the textures that are left.
class D3D12ImmediateDrawer::D3D12ImmediateTexture final : public ImmediateTexture {
 public:
  D3D12ImmediateTexture(uint32_t width, uint32_t height) : ImmediateTexture(width, height) {}
  ~D3D12ImmediateTexture() override {
    if (drawer) drawer->OnImmediateTextureDestroyed(*this);
  }

  // Both or neither.
  D3D12ImmediateDrawer* drawer = nullptr;
  ComPtr<ID3D12Resource> resource;
  // Also the slot in the sampler heap.
  SamplerIndex sampler = kNearestClamp;
  // The submission that last drew with it; 0 if there was none on the present timeline.
  uint64_t last_submission = 0;
};

D3D12ImmediateDrawer::D3D12ImmediateDrawer(const D3D12Provider& provider)
    : provider_(provider),
      vertex_pool_(provider),
      view_pool_(provider.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewsPerPage) {}

D3D12ImmediateDrawer::~D3D12ImmediateDrawer() {
  SetPresenter(nullptr);
  // These textures live on with their owners. Without the pointer their destructors do not call a
  // drawer that is gone, and without the resource they no longer hold GPU memory.
  for (D3D12ImmediateTexture* const texture : textures_) {
    texture->drawer = nullptr;
    texture->resource.Reset();
  }
}

bool D3D12ImmediateDrawer::Initialize() {
  // The order matters, as the pipelines are created with the root signature.
  return CreateRootSignature() && CreatePipelines() && CreateSamplers();
}

bool D3D12ImmediateDrawer::CreateRootSignature() {
  // Direct3D 12 keeps samplers in a heap type of their own, so texture and sampler need separate
  // tables.
  const D3D12_DESCRIPTOR_RANGE texture{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE sampler{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::RootTable(&texture, D3D12_SHADER_VISIBILITY_PIXEL),
      util::RootTable(&sampler, D3D12_SHADER_VISIBILITY_PIXEL),
      util::RootConstants(0, util::kWordCount<ImmediateConstants>, D3D12_SHADER_VISIBILITY_VERTEX),
  };
  // The flag is required because the pipelines have an input layout.
  root_signature_ = util::CreateRootSignature(
      provider_, {.NumParameters = std::size(parameters),
                  .pParameters = parameters,
                  .Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT});
  if (!root_signature_) {
    log::Error(log::core_category(), "D3D12ImmediateDrawer: Failed to create the root signature");
    return false;
  }
  return true;
}

bool D3D12ImmediateDrawer::CreatePipelines() {
  // The pipeline description points to the bytecode rather than holding it, so both vectors must
  // live until the last pipeline is created.
  const std::vector<uint8_t> vertex_shader = WriteImmediateVertexShader();
  const std::vector<uint8_t> pixel_shader = WriteImmediatePixelShader();
  D3D12_GRAPHICS_PIPELINE_STATE_DESC description = util::DescribePlainPipeline(
      root_signature_.Get(), vertex_shader, pixel_shader, D3D12Presenter::kSwapChainFormat);
  description.BlendState.RenderTarget[0] = kAlphaBlending;
  description.InputLayout = {kVertexLayout, std::size(kVertexLayout)};
  // The pipelines have the same order as kPrimitives, so that Draw can index both by the primitive
  // type.
  for (size_t i = 0; i < pipelines_.size(); ++i) {
    description.PrimitiveTopologyType = kPrimitives[i].type;
    if (FAILED(provider_.GetDevice()->CreateGraphicsPipelineState(&description,
                                                                  IID_PPV_ARGS(&pipelines_[i])))) {
      log::Error(log::core_category(), "D3D12ImmediateDrawer: Failed to create the {} pipeline",
                 kPrimitives[i].name);
      return false;
    }
  }
  return true;
}

bool D3D12ImmediateDrawer::CreateSamplers() {
  samplers_ = util::CreateDescriptorHeap(provider_.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER,
                                         kCount, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!samplers_) {
    log::Error(log::core_category(),
               "D3D12ImmediateDrawer: Failed to create the sampler descriptor heap");
    return false;
  }
  const auto write = [this](SamplerIndex index, D3D12_FILTER filter,
                            D3D12_TEXTURE_ADDRESS_MODE address) {
    // The fields left out are zero. With a MaxLOD of 0 only the first mip level is sampled.
    const D3D12_SAMPLER_DESC sampler{filter, address, address, address, 0, /*MaxAnisotropy=*/1};
    provider_.GetDevice()->CreateSampler(
        &sampler,
        provider_.OffsetSamplerDescriptor(samplers_->GetCPUDescriptorHandleForHeapStart(), index));
  };
  write(kNearestClamp, D3D12_FILTER_MIN_MAG_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP);
  write(kLinearClamp, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP);
  write(kNearestRepeat, D3D12_FILTER_MIN_MAG_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_WRAP);
  write(kLinearRepeat, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_WRAP);
  return true;
}

void D3D12ImmediateDrawer::OnLeavePresenter() {
  // Must come first: the calls below free or reuse what the GPU could otherwise still be reading.
  static_cast<D3D12Presenter*>(presenter())->AwaitUISubmissionCompletionFromUIThread(submission_);
  // The numbers count on the old presenter's timeline. Compared with those of another presenter,
  // they could hold resources too long or free them too early.
  for (D3D12ImmediateTexture* const texture : textures_) texture->last_submission = 0;
  retired_.clear();
  vertex_pool_.ChangeSubmissionTimeline();
  view_pool_.ChangeSubmissionTimeline();
  // With both at 0, a texture destroyed before the next Begin is not retired, as 0 > 0 is false.
  submission_ = completed_submission_ = 0;
}

// Textures.

std::unique_ptr<ImmediateTexture> D3D12ImmediateDrawer::CreateTexture(uint32_t width,
                                                                      uint32_t height,
                                                                      ImmediateTextureFilter filter,
                                                                      bool repeat,
                                                                      const uint8_t* data) {
  // The caller gets a texture even if its resource could not be created. It then has no drawer and
  // is drawn as if there were no texture.
  auto texture = std::make_unique<D3D12ImmediateTexture>(width, height);
  texture->resource = CreateTextureResource(width, height, data);
  if (texture->resource) {
    const bool is_linear = filter == ImmediateTextureFilter::kLinear;
    texture->sampler = repeat ? (is_linear ? kLinearRepeat : kNearestRepeat)
                              : (is_linear ? kLinearClamp : kNearestClamp);
    texture->drawer = this;
    // Only a plain pointer, which OnImmediateTextureDestroyed takes out again.
    textures_.insert(texture.get());
  }
  return texture;
}

ComPtr<ID3D12Resource> D3D12ImmediateDrawer::CreateTextureResource(uint32_t width, uint32_t height,
                                                                   const uint8_t* data) {
  const auto fail = [=](const char* action) {
    log::Error(log::core_category(), "D3D12ImmediateDrawer: Failed to {} a {}x{} texture", action,
               width, height);
    return nullptr;
  };
  // Starts as a copy destination, since UploadTextures records the copy later, when there is a
  // command list.
  const ComPtr<ID3D12Resource> texture = util::CreateResource(
      provider_, util::kDefaultHeapProperties,
      util::DescribeTexture2D(width, height, kTextureFormat), D3D12_RESOURCE_STATE_COPY_DEST);
  if (!texture) return fail("create");
  const auto [layout, buffer_size] = util::GetFootprint(provider_.GetDevice(), texture.Get());
  const ComPtr<ID3D12Resource> buffer =
      util::CreateResource(provider_, util::kUploadHeapProperties,
                           util::DescribeBuffer(buffer_size), D3D12_RESOURCE_STATE_GENERIC_READ);
  if (!buffer) return fail("create an upload buffer for");
  uint8_t* const mapping = util::MapForWriting(buffer.Get());
  if (!mapping) return fail("map an upload buffer for");

  // The data has no gaps between rows, but the rows of an upload buffer start at multiples of 256
  // bytes. At a width of 100 a row has 400 bytes and the pitch is 512, so row 3 goes from byte
  // 1200 to byte 1536 after the offset.
  const size_t row_size = width * kTexelSize;
  for (size_t y = 0; y < height; ++y) {
    std::memcpy(mapping + layout.Offset + y * layout.Footprint.RowPitch, data + y * row_size,
                row_size);
  }
  buffer->Unmap(0, nullptr);
  // Holds references of its own, so the copy can still be recorded if the texture object is
  // destroyed before it.
  pending_uploads_.push_back({texture, buffer});
  return texture;
}

void D3D12ImmediateDrawer::OnImmediateTextureDestroyed(D3D12ImmediateTexture& texture) {
  textures_.erase(&texture);
  // With submission 5 completed, a texture last drawn in 7 must wait, while one last drawn in 5 is
  // let go with its object.
  if (texture.last_submission > completed_submission_) {
    retired_.push_back({std::move(texture.resource), texture.last_submission});
  }
}

// Called by Begin and again by each Draw, so that a texture created in between is filled before it
// is sampled. Needs submission_ to be current, as the resources are retired under that number.
void D3D12ImmediateDrawer::UploadTextures() {
  if (pending_uploads_.empty()) return;
  std::vector<D3D12_RESOURCE_BARRIER> barriers;
  // The exchange empties the list first, so each upload is recorded once.
  for (const auto& [texture, buffer] : std::exchange(pending_uploads_, {})) {
    const D3D12_TEXTURE_COPY_LOCATION destination = util::InTexture(texture.Get());
    const D3D12_TEXTURE_COPY_LOCATION source = util::InBuffer(
        buffer.Get(), util::GetFootprint(provider_.GetDevice(), texture.Get()).layout);
    list()->CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
    barriers.push_back(util::TransitionBarrier(texture.Get(), D3D12_RESOURCE_STATE_COPY_DEST,
                                               D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE));
    // The texture is kept as well as the buffer. If its owner destroys it before any draw, its
    // last_submission is 0, and nothing else would hold it until the copy has run.
    retired_.push_back({texture, submission_});
    retired_.push_back({buffer, submission_});
  }
  // One call after all copies makes the textures readable for the pixel shader.
  list()->ResourceBarrier(static_cast<UINT>(barriers.size()), barriers.data());
}

// Drawing.

ID3D12GraphicsCommandList* D3D12ImmediateDrawer::list() const {
  return static_cast<D3D12UIDrawContext&>(context()).command_list();
}

void D3D12ImmediateDrawer::Begin(UIDrawContext& context, float space_width, float space_height) {
  // Must come first, as list() and the coordinate space below are asked of the base class.
  ImmediateDrawer::Begin(context, space_width, space_height);
  const auto& paint = static_cast<D3D12UIDrawContext&>(context);
  submission_ = paint.current_submission();
  completed_submission_ = paint.completed_submission();
  // Drops the references to resources whose last submission has completed.
  std::erase_if(retired_, [this](const RetiredResource& retired) {
    return retired.last_submission <= completed_submission_;
  });
  view_pool_.Reclaim(completed_submission_);
  vertex_pool_.Reclaim(completed_submission_);
  UploadTextures();

  const D3D12_VIEWPORT viewport{.Width = static_cast<float>(context.render_target_width()),
                                .Height = static_cast<float>(context.render_target_height()),
                                .MaxDepth = 1};
  // The reciprocals of the size: a space 1280 units wide gives 0.00078125.
  const ImmediateConstants constants{{1 / coordinate_space_width(), 1 / coordinate_space_height()}};
  list()->RSSetViewports(1, &viewport);
  list()->SetGraphicsRootSignature(root_signature_.Get());
  list()->SetGraphicsRoot32BitConstants(kConstants, util::kWordCount<ImmediateConstants>,
                                        &constants, 0);
  // A new command list does not inherit bindings, so what earlier frames bound must not count as
  // bound.
  bound_ = {};
}

void D3D12ImmediateDrawer::BeginDrawBatch(const ImmediateDrawBatch& batch) {
  // Stays so on each early return below. Draw then skips the batch instead of reading buffers of
  // an earlier one.
  batch_ = Batch::kNone;
  if (batch.vertices.empty()) return;
  const auto vertices = Upload(std::as_bytes(batch.vertices), alignof(ImmediateVertex));
  if (!vertices) {
    log::Error(log::core_category(), "D3D12ImmediateDrawer: Failed to get a buffer for {} vertices",
               batch.vertices.size());
    return;
  }
  const D3D12_VERTEX_BUFFER_VIEW vertex_view{vertices.gpu_address, static_cast<UINT>(vertices.size),
                                             sizeof(ImmediateVertex)};
  list()->IASetVertexBuffers(0, 1, &vertex_view);
  if (batch.indices.empty()) {
    batch_ = Batch::kUnindexed;
    return;
  }

  const auto indices = Upload(std::as_bytes(batch.indices), sizeof(uint16_t));
  if (!indices) {
    log::Error(log::core_category(), "D3D12ImmediateDrawer: Failed to get a buffer for {} indices",
               batch.indices.size());
    return;
  }
  // Indices have 16 bits, as the alignment of the upload assumes.
  const D3D12_INDEX_BUFFER_VIEW index_view{indices.gpu_address, static_cast<UINT>(indices.size),
                                           DXGI_FORMAT_R16_UINT};
  list()->IASetIndexBuffer(&index_view);
  batch_ = Batch::kIndexed;
}

D3D12UploadBufferPool::Allocation D3D12ImmediateDrawer::Upload(std::span<const std::byte> bytes,
                                                               size_t alignment) {
  // The memory is tied to the current submission, and Begin lets the pool reuse it once that has
  // completed. On failure nothing is copied and the empty allocation goes back to the caller.
  const auto allocation = vertex_pool_.Request(submission_, bytes.size(), alignment);
  if (allocation) std::memcpy(allocation.data, bytes.data(), bytes.size());
  return allocation;
}

void D3D12ImmediateDrawer::Draw(const ImmediateDraw& draw) {
  const auto primitive = static_cast<size_t>(draw.primitive_type);
  // The second check also keeps the index into kPrimitives in range.
  if (batch_ == Batch::kNone || primitive >= pipelines_.size()) return;
  const std::optional<Edges<int32_t>> scissor = ScissorToRenderTarget(draw);
  if (!scissor) return;
  // Must precede the draw in the command list, or the texture would be sampled before its copy.
  UploadTextures();
  if (!BindTexture(static_cast<D3D12ImmediateTexture*>(draw.texture))) return;

  // The exchange stores the new rectangle and returns the old one, so comparing and remembering
  // are one step.
  if (std::exchange(bound_.scissor, *scissor) != *scissor) {
    const D3D12_RECT rectangle{scissor->left, scissor->top, scissor->right, scissor->bottom};
    list()->RSSetScissorRects(1, &rectangle);
  }
  if (std::exchange(bound_.primitive_type, draw.primitive_type) != draw.primitive_type) {
    list()->IASetPrimitiveTopology(kPrimitives[primitive].topology);
    list()->SetPipelineState(pipelines_[primitive].Get());
  }
  if (batch_ == Batch::kIndexed) {
    list()->DrawIndexedInstanced(draw.count, 1, draw.index_offset, draw.base_vertex, 0);
  } else {
    // Without indices, base_vertex is the first vertex and index_offset has no effect.
    list()->DrawInstanced(draw.count, 1, static_cast<UINT>(draw.base_vertex), 0);
  }
}

bool D3D12ImmediateDrawer::BindTexture(D3D12ImmediateTexture* texture) {
  ID3D12Resource* const resource = texture ? texture->resource.Get() : nullptr;
  // The view comes before the sampler: BindView may set other heaps, which unsets the sampler's
  // table too, and then marks it as unbound.
  if (!BindView(resource)) return false;
  // Keeps the resource alive through this submission, even if the texture is destroyed right after
  // the draw.
  if (resource) texture->last_submission = submission_;
  const SamplerIndex sampler = resource ? texture->sampler : kNearestClamp;
  // After a change of heaps the old value is kCount, which equals no real sampler, so the table is
  // set again.
  if (std::exchange(bound_.sampler, sampler) != sampler) {
    list()->SetGraphicsRootDescriptorTable(
        kSampler, provider_.OffsetSamplerDescriptor(samplers_->GetGPUDescriptorHandleForHeapStart(),
                                                    sampler));
  }
  return true;
}

bool D3D12ImmediateDrawer::BindView(ID3D12Resource* resource) {
  // Comparing addresses is enough: a texture that was drawn and then destroyed stays in retired_
  // until its submission completes, so no new resource can take its address meanwhile.
  const bool is_another = resource != bound_.texture;
  uint32_t index;
  const uint64_t heap_index =
      view_pool_.Request(submission_, bound_.heap_index, is_another ? 1 : 0, 1, index);
  if (heap_index == D3D12DescriptorHeapPool::kHeapIndexInvalid) return false;
  if (heap_index != bound_.heap_index) {
    // Both heaps are given together, since this call replaces the whole set.
    ID3D12DescriptorHeap* const heaps[] = {view_pool_.GetCurrentHeap(), samplers_.Get()};
    list()->SetDescriptorHeaps(std::size(heaps), heaps);
    bound_.heap_index = heap_index;
    bound_.sampler = kCount;  // setting heaps unsets all tables
  } else if (!is_another) {
    // The same texture in the same heap: its table is still set.
    return true;
  }
  bound_.texture = resource;
  // Without a resource there is still a view to write, as the shader's table must point to a
  // descriptor.
  util::CreateTexture2DSRV(
      provider_.GetDevice(),
      provider_.OffsetViewDescriptor(view_pool_.GetCurrentHeapCPUStart(), index), resource,
      kTextureFormat, resource ? D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING : kAllOnes);
  list()->SetGraphicsRootDescriptorTable(
      kTexture, provider_.OffsetViewDescriptor(view_pool_.GetCurrentHeapGPUStart(), index));
  return true;
}

}  // namespace orvane::ui::d3d12
