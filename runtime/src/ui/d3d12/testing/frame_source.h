// Hands a presenter frames from memory, as the GPU would. One thread at a time.
#pragma once

#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <array>
#include <cstring>
#include <vector>

namespace orvane::testing {

// One picture in memory, its rows packed without padding, so texels must hold width * height
// entries.
struct Frame {
  uint32_t width;
  uint32_t height;
  std::vector<uint32_t> texels;  // ten bits each of red, green and blue, from the lowest
  // Unless given, the aspect ratio is that of the size, which means square texels. The defaults
  // read width and height, so those must stay declared before them.
  uint32_t aspect_x = width;
  uint32_t aspect_y = height;
  bool is_8bpc = false;
};

// The texel that an 8-bit target shows as 0xRRGGBB.
constexpr uint32_t TexelOf(uint32_t color) {
  // Rounds to nearest, so that narrowing gives the same byte back: 128 becomes 514, and 514 * 255
  // / 1023 is 128.1. The mask lets the callers shift without clearing the higher channels.
  const auto widen = [](uint32_t byte) { return ((byte & 0xFF) * 1023 + 127) / 255; };
  return widen(color >> 16) | widen(color >> 8) << 10 | widen(color) << 20;
}

// Publish hands the presenter a callback in which Write fills the texture through upload memory
// and a copy on the direct queue. Submission numbers decide when an allocator or an upload page
// may be used again.
class FrameSource {
 public:
  // Upload pages are 8 MiB, and a frame has to fit into one: 1920 by 1080 takes 7680 * 1080 =
  // 8294400 bytes, just below that.
  explicit FrameSource(const ui::d3d12::D3D12Provider& provider)
      : provider_(provider), uploads_(provider, 8 << 20) {
    ID3D12Device* const device = provider.GetDevice();
    for (auto& allocator : allocators_) {
      device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator));
    }
    device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocators_[0].Get(), nullptr,
                              IID_PPV_ARGS(&list_));
    // A new list is open for recording, while Write begins with a Reset, which needs a closed one.
    list_->Close();
    submissions_.Initialize(device, provider.GetDirectQueue());
  }

  bool Publish(ui::Presenter& presenter, const Frame& frame) {
    return presenter.RefreshGuestOutput(
        frame.width, frame.height, frame.aspect_x, frame.aspect_y, [&](auto& context) {
          using Context = ui::d3d12::D3D12Presenter::D3D12GuestOutputRefreshContext;
          context.SetIs8bpc(frame.is_8bpc);
          Write(static_cast<Context&>(context).texture(), frame);
          return true;
        });
  }

 private:
  void Write(ID3D12Resource* texture, const Frame& frame) {
    namespace util = ui::d3d12::util;
    constexpr auto kState = ui::d3d12::D3D12Presenter::kGuestOutputState;
    const uint64_t submission = submissions_.GetCurrentSubmission();
    // Submission 9 takes allocator 9 % 8 = 1, last used by submission 1, and so waits for that
    // one. The first eight find unused allocators.
    if (submission > allocators_.size()) {
      submissions_.AwaitSubmissionCompletion(submission - allocators_.size());
    }
    uploads_.Reclaim(submissions_.GetCompletedSubmission());
    auto [layout, size] = util::GetFootprint(provider_.GetDevice(), texture);
    const auto upload = uploads_.Request(submission, size, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
    // The footprint counts from 0, but the copy has to start where the pool placed this upload.
    // The alignment asked for above makes that a valid offset.
    layout.Offset = upload.offset;
    for (size_t y = 0; y < frame.height; ++y) {
      // Rows are packed in the frame but lie RowPitch apart in the upload, so they are copied one
      // by one.
      std::memcpy(upload.data + y * layout.Footprint.RowPitch, &frame.texels[y * frame.width],
                  frame.width * sizeof(uint32_t));
    }

    ID3D12CommandAllocator* const allocator = allocators_[submission % allocators_.size()].Get();
    const auto source = util::InBuffer(upload.buffer, layout);
    const auto destination = util::InTexture(texture);
    // Allowed only once the GPU has finished with the allocator's last list, which the wait above
    // ensures.
    allocator->Reset();
    list_->Reset(allocator, nullptr);
    util::Transition(list_.Get(), texture, kState, D3D12_RESOURCE_STATE_COPY_DEST);
    list_->CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
    util::Transition(list_.Get(), texture, D3D12_RESOURCE_STATE_COPY_DEST, kState);
    list_->Close();
    util::Execute(provider_.GetDirectQueue(), list_.Get());
    // Ends the submission after its list is queued, so that its completion covers the copy.
    submissions_.NextSubmission();
  }

  const ui::d3d12::D3D12Provider& provider_;
  ui::d3d12::D3D12UploadBufferPool uploads_;
  // More than the presenter has, so that it is not this which keeps the device from lagging.
  std::array<ComPtr<ID3D12CommandAllocator>, 8> allocators_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  // Declared last and so destroyed first, while the list, the allocators and the uploads that the
  // GPU may still use are alive.
  ui::d3d12::D3D12SubmissionTracker submissions_;
};

}  // namespace orvane::testing
