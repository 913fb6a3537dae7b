/*
 * Copies one texture into a buffer that the processor can read and turns its ten-bit channels into
 * bytes. Submit measures the texture, makes the buffer, and queues a command list with the copy
 * and a fence signal behind it. Read waits for that fence, maps the buffer and converts it row by
 * row. It relies on the buffer and footprint that Submit leaves in members, so it may only follow
 * a Submit that returned true.
 */
#include "ui/d3d12/guest_output_readback.h"

#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

namespace orvane::ui::d3d12 {
namespace {

// The constant false lets a caller log and give up in one expression, with the failing call to the
// left of the ||.
bool Fail(const char* action) {
  log::Error(log::core_category(), "D3D12Presenter: Failed to {}", action);
  return false;
}

// The ten lowest bits as a byte.
uint8_t NarrowChannel(uint32_t bits) {
  // The mask drops the channels above, so callers only shift. Adding a half makes the cast round
  // to nearest: 512 becomes 127.6 + 0.5 and gives 128.
  return static_cast<uint8_t>(static_cast<float>(bits & 0x3FF) * (255.0f / 1023.0f) + 0.5f);
}

CapturedImage Narrow(const uint8_t* rows, const D3D12_SUBRESOURCE_FOOTPRINT& layout) {
  CapturedImage image{layout.Width, layout.Height, size_t{layout.Width} * 4};
  image.data.resize(image.stride * image.height);
  uint8_t* out = image.data.data();
  for (size_t y = 0; y < layout.Height; ++y) {
    // Direct3D 12 wants the rows of a copy to start at multiples of 256 bytes, so 100 texels fill
    // 400 bytes of a 512-byte pitch. The image is packed without such gaps.
    const auto* const row = reinterpret_cast<const uint32_t*>(rows + y * layout.RowPitch);
    for (const uint32_t texel : std::span(row, layout.Width)) {
      *out++ = NarrowChannel(texel);
      *out++ = NarrowChannel(texel >> 10);
      *out++ = NarrowChannel(texel >> 20);
      *out++ = 0xFF;
    }
  }
  return image;
}

}  // namespace

bool GuestOutputReadback::Submit(ID3D12Resource* texture) {
  // Holds a reference, because the GPU reads the texture after this method has returned.
  texture_ = texture;
  footprint_ = util::GetFootprint(provider_.GetDevice(), texture);
  buffer_ = util::CreateResource(provider_, util::kReadbackHeapProperties,
                                 util::DescribeBuffer(footprint_.buffer_size),
                                 D3D12_RESOURCE_STATE_COPY_DEST);
  if (!buffer_) return Fail("create the guest output capture buffer");
  if (!Record() || !submissions_.Initialize(provider_.GetDevice(), provider_.GetDirectQueue())) {
    return false;
  }
  util::Execute(provider_.GetDirectQueue(), list_.Get());
  // The signal goes to the same queue after the list, so the fence cannot be reached before the
  // copy is done.
  return submissions_.NextSubmission() || Fail("signal the guest output capturing fence");
}

bool GuestOutputReadback::Record() {
  ID3D12Device* const device = provider_.GetDevice();
  if (FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                            IID_PPV_ARGS(&allocator_)))) {
    return Fail("create the guest output capturing command allocator");
  }
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(), nullptr,
                                       IID_PPV_ARGS(&list_)))) {
    return Fail("create the guest output capturing command list");
  }
  const D3D12_TEXTURE_COPY_LOCATION source = util::InTexture(texture_.Get());
  const D3D12_TEXTURE_COPY_LOCATION destination = util::InBuffer(buffer_.Get(), footprint_.layout);
  // The list takes the texture from the guest output state and puts it back there, so work queued
  // later finds it in the state it counts on.
  util::Transition(list_.Get(), texture_.Get(), D3D12Presenter::kGuestOutputState,
                   D3D12_RESOURCE_STATE_COPY_SOURCE);
  list_->CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
  util::Transition(list_.Get(), texture_.Get(), D3D12_RESOURCE_STATE_COPY_SOURCE,
                   D3D12Presenter::kGuestOutputState);
  return SUCCEEDED(list_->Close()) || Fail("close the guest output capturing command list");
}

bool GuestOutputReadback::Read(CapturedImage& image) {
  if (!submissions_.AwaitAllSubmissionsCompletion()) {
    return Fail("await the guest output capturing fence");
  }
  // The range only declares which bytes will be read. Map returns the start of the buffer all the
  // same, hence the offset added below.
  const D3D12_RANGE range{footprint_.layout.Offset, footprint_.buffer_size};
  void* mapping;
  if (FAILED(buffer_->Map(0, &range, &mapping))) return Fail("map the guest output capture buffer");
  image = Narrow(static_cast<const uint8_t*>(mapping) + range.Begin, footprint_.layout.Footprint);
  return true;
}

}  // namespace orvane::ui::d3d12
