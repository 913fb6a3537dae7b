/*
 * Brings the buffers that a program draws to the windows, and keeps a copy of what each window
 * showed last. Present puts a job in the engine's line; it copies the current buffer into the
 * window's picture, which a second step then gives to the display. Jobs refer to buffers without
 * owning them, so the engine is run through the last present before buffers are replaced or the
 * swap chain goes. The pictures belong to the whole process, so LastPresentedImage needs no swap
 * chain.
 */
#include "swap_chain.h"

#include <compat/device.h>
#include <winuser.h>

#include <cstring>
#include <map>
#include <mutex>

#include "d3d12/dump.h"
#include "d3d12/report.h"
#include "user/display.h"

namespace compat {
namespace d3d12 {
namespace {

struct Picture {
  std::mutex lock;
  Image image;
};

// What windows showed last.
struct Shown {
  std::mutex lock;
  std::map<HWND, std::shared_ptr<Picture>> pictures;
  HWND last_window = nullptr;
};

Shown& shown() {
  static Shown& instance = *new Shown;
  return instance;
}

std::shared_ptr<Picture> PictureOf(HWND window) {
  auto& [lock, pictures, last_window] = shown();
  std::lock_guard guard(lock);
  last_window = window;
  if (!pictures.contains(window)) {
    // Swept only when a window is new, which is enough to keep pictures of closed windows from
    // piling up; jobs still in line share ownership of theirs.
    std::erase_if(pictures, [](const auto& entry) { return !IsWindow(entry.first); });
    pictures[window] = std::make_shared<Picture>();
  }
  return pictures[window];
}

// One copy is enough since MakeBuffers only allows a format of 4 bytes for each pixel: 40 by 30
// are 4800 bytes. The lock keeps Show and LastPresentedImage from seeing half a picture.
void Keep(const Resource& buffer, Picture& picture) {
  std::lock_guard guard(picture.lock);
  Image& image = picture.image;
  image.width = static_cast<uint32_t>(buffer.description().Width);
  image.height = buffer.description().Height;
  image.pixels.resize(size_t{image.width} * image.height);
  std::memcpy(image.pixels.data(), buffer.data(), image.pixels.size() * sizeof(uint32_t));
}

void Show(HWND window, Picture& picture) {
  std::lock_guard guard(picture.lock);
  display().ShowPicture(window, picture.image.pixels, picture.image.width);
}

}  // namespace

HRESULT SwapChain::Create(std::shared_ptr<Engine> engine, HWND window,
                          const DXGI_SWAP_CHAIN_DESC1* description, IDXGISwapChain1** swap_chain) {
  if (!description || !swap_chain) return DXGI_ERROR_INVALID_CALL;
  *swap_chain = nullptr;
  if (!IsWindow(window)) return Refuse(DXGI_ERROR_INVALID_CALL, "a swap chain without a window");
  if (description->SampleDesc.Count != 1 || description->Stereo ||
      description->SwapEffect != DXGI_SWAP_EFFECT_FLIP_DISCARD) {
    return Refuse(DXGI_ERROR_UNSUPPORTED, "a swap chain that does not simply flip its buffers");
  }
  Microsoft::WRL::ComPtr<IDXGISwapChain1> created;
  auto* made = new SwapChain(std::move(engine), window);
  // Owns the object from here on, so a failure in MakeBuffers destroys it; Detach passes the one
  // reference to the caller.
  created.Attach(made);
  const HRESULT result = made->MakeBuffers(description->BufferCount, description->Width,
                                           description->Height, description->Format);
  if (SUCCEEDED(result)) *swap_chain = created.Detach();
  return result;
}

HRESULT SwapChain::MakeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format) {
  constexpr UINT kFewest = 2;
  constexpr UINT kMost = 16;
  if (count < kFewest || count > kMost || format != DXGI_FORMAT_B8G8R8A8_UNORM) {
    return Refuse(DXGI_ERROR_INVALID_CALL, "a swap chain of %u buffers of %s", count,
                  FormatName(format));
  }
  // Stays empty if the window has gone; a side without a length then becomes 1, as textures cannot
  // have 0.
  RECT client{};
  GetClientRect(window_, &client);
  const D3D12_HEAP_PROPERTIES heap = {.Type = D3D12_HEAP_TYPE_DEFAULT};
  const D3D12_RESOURCE_DESC description = {
      .Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
      .Width = width ? width : static_cast<UINT>(std::max(client.right, 1)),
      .Height = height ? height : static_cast<UINT>(std::max(client.bottom, 1)),
      .DepthOrArraySize = 1,
      .MipLevels = 1,
      .Format = format,
      .SampleDesc = {1, 0},
      .Flags = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
  };
  // Built aside, so a failure halfway leaves the old buffers and the current index as they were.
  Buffers buffers(count);
  for (auto& buffer : buffers) {
    const HRESULT result = Resource::Create(&heap, &description, D3D12_RESOURCE_STATE_PRESENT,
                                            nullptr, IID_PPV_ARGS(buffer.GetAddressOf()));
    if (FAILED(result)) return result;
    buffer->SetName(u"Swap chain buffer");
  }
  buffers_ = std::move(buffers);
  current_ = 0;
  return S_OK;
}

HRESULT SwapChain::ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format, UINT) {
  for (const auto& buffer : buffers_) {
    // Release returns the count that is left: 1 is the swap chain's own reference, and more means
    // that somebody else still holds the buffer.
    buffer->AddRef();
    if (buffer->Release() > 1) {
      return Refuse(DXGI_ERROR_INVALID_CALL, "ResizeBuffers: a buffer is still in use");
    }
  }
  // Jobs in line still read the old buffers, which MakeBuffers lets go.
  engine_->RunThrough(last_present_);
  const D3D12_RESOURCE_DESC old = buffers_[0]->GetDesc();
  return MakeBuffers(count ? count : static_cast<UINT>(buffers_.size()), width, height,
                     format == DXGI_FORMAT_UNKNOWN ? old.Format : format);
}

HRESULT SwapChain::GetBuffer(UINT index, REFIID id, void** surface) {
  if (index >= buffers_.size()) return DXGI_ERROR_INVALID_CALL;
  return buffers_[index]->QueryInterface(id, surface);
}

HRESULT SwapChain::Present(UINT sync_interval, UINT flags) {
  if (const DeviceRemoval* removal = engine_->removal()) {
    // Only a reset is reported as itself; a hung device, for instance, is reported as removed.
    return removal->reason == DXGI_ERROR_DEVICE_RESET ? removal->reason : DXGI_ERROR_DEVICE_REMOVED;
  }
  if (flags & DXGI_PRESENT_TEST) return S_OK;
  if (sync_interval != 0) {
    last_shown_ = AwaitVerticalBlank(MonitorFromWindow(window_, MONITOR_DEFAULTTONEAREST),
                                     last_shown_, sync_interval);
  }
  // A plain pointer: a reference held by the job would make ResizeBuffers refuse. `last_present_`
  // makes the buffer last instead.
  const Resource* const buffer = Resource::From(buffers_[current_].Get());
  const std::shared_ptr<Picture> picture = PictureOf(window_);
  last_present_ = engine_->Submit(
      [picture, buffer](Processor& processor) {
        processor.Check(buffer, kPresent);
        Keep(*buffer, *picture);
        DumpAtPresent();
      },
      // A display may be slow, and the device has other things to do.
      [picture, window = window_] { Show(window, *picture); });
  // Moves on without waiting for the job: of 3 buffers, 2 is followed by 0.
  current_ = (current_ + 1) % static_cast<UINT>(buffers_.size());
  return S_OK;
}

}  // namespace d3d12

Image LastPresentedImage(HWND window) {
  // Presents may still be in line; without this the image could be an older one.
  d3d12::Engine::ForEach(&d3d12::Engine::RunAll);
  auto& shown = d3d12::shown();
  std::lock_guard guard(shown.lock);
  const auto found = shown.pictures.find(window ? window : shown.last_window);
  if (found == shown.pictures.end()) return {};
  std::lock_guard picture_guard(found->second->lock);
  return found->second->image;
}

}  // namespace compat
