// While one thread's list takes long, those of others are carried out.
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <random>
#include <thread>

#include "test_shaders.h"
#include "testing/same_elements.h"

namespace orvane::graphics::d3d12 {
namespace {

// Checks that a long list on one thread doesn't keep out the lists of another. The long list draws
// many blended layers and writes 1 to a buffer before its first draw and 2 before its last, while
// a Reader on a second thread copies that buffer back over and over with short lists. Each 1 it
// reads means that a list got in between, and the picture must still equal the one drawn without a
// second thread. The number of draws doubles until more than two reads have got in.
constexpr uint32_t kSize = 128;

// Lists of its own that read a number on the device, again and again.
class Reader {
 public:
  Reader(TestDevice& device, ID3D12Resource* number)
      : queue_(device.queue()),
        number_(number),
        readback_(device.Create(BufferDescription(4), D3D12_HEAP_TYPE_READBACK)) {
    CheckResult(
        device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator_)));
    CheckResult(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(),
                                          nullptr, IID_PPV_ARGS(&list_)));
    // Read starts by resetting the list, which D3D12 allows only for a closed one, so the first
    // call needs it closed here.
    CheckResult(list_->Close());
  }

  uint32_t Read() {
    allocator_->Reset();
    list_->Reset(allocator_.Get(), nullptr);
    list_->CopyBufferRegion(readback_.Get(), 0, number_, 0, 4);
    list_->Close();
    ID3D12CommandList* const lists[] = {list_.Get()};
    // Nothing is awaited between here and Map, so Read counts on a device that has carried out the
    // list when this call returns.
    queue_->ExecuteCommandLists(1, lists);
    void* memory = nullptr;
    readback_->Map(0, nullptr, &memory);
    uint32_t number = 0;
    std::memcpy(&number, memory, sizeof number);
    return number;
  }

 private:
  ID3D12CommandQueue* const queue_;
  ID3D12Resource* const number_;
  const Resource readback_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
};

TEST(LongLists, LetOthersInBetween) {
  TestDevice device(2);
  device.SetConstants(Floats({kSize, kSize}));
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = ColorShader();
  // Layers so transparent that each still shows through all above it.
  std::mt19937 random(3);
  std::vector<TestVertex> vertices;
  // One layer lets 1 - 1/4096 of the color below through, so about 98% of the lowest one is left
  // under the 63 others.
  for (int layer = 0; layer < 64; ++layer) {
    std::array<float, 4> color = {0, 0, 0, 0x1p-12f};
    for (int i = 0; i < 3; ++i) color[i] = static_cast<float>(random() % 256) / 255;
    // With sides of 2 * 128 = 256, the far corner (128, 128) of the canvas lies right on the long
    // edge, so one triangle covers all of it.
    for (const auto& [x, y] : {std::pair(0u, 0u), {2 * kSize, 0u}, {0u, 2 * kSize}})
      vertices.push_back({static_cast<float>(x), static_cast<float>(y), 0, 1, color});
  }
  const Resource buffer = CreateVertices(device, vertices);

  // 1 while the list is carried out.
  const Resource state = device.CreateBuffer(std::vector<uint32_t>(1));
  const Resource states = device.CreateBuffer(std::vector<uint32_t>{1, 2});
  const auto draw = [&](size_t count) {
    Canvas canvas(device, kSize, kSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
    std::vector<DrawDescription> draws(
        count, {.vertex = vertex_shader,
                .pixel = pixel_shader,
                .vertex_count = static_cast<uint32_t>(vertices.size()),
                .change = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                  D3D12_RENDER_TARGET_BLEND_DESC& blend = description.BlendState.RenderTarget[0];
                  blend.BlendEnable = TRUE;
                  blend.SrcBlend = blend.SrcBlendAlpha = D3D12_BLEND_SRC_ALPHA;
                  blend.DestBlend = blend.DestBlendAlpha = D3D12_BLEND_INV_SRC_ALPHA;
                  blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
                }});
    const auto set_state = [&](uint64_t number) {
      return [&, number](ID3D12GraphicsCommandList& list) {
        list.CopyBufferRegion(state.Get(), 0, states.Get(), (number - 1) * 4, 4);
      };
    };
    draws.front().before = set_state(1);
    draws.back().before = set_state(2);
    canvas.Draw(draws);
    return canvas.Pixels();
  };

  // However fast the machine is, some number of draws takes long enough. Before and after them
  // there may be room for others, too.
  constexpr size_t kMostDraws = 1 << 11;
  std::atomic<int> let_in_count = 0;
  for (size_t count = 2; let_in_count <= 2; count *= 2) {
    ASSERT_LE(count, kMostDraws);
    // Drawn while no other thread reads. It also leaves 2 in the buffer, so reads before the next
    // drawing begins don't count.
    const std::vector<uint32_t> expected = draw(count);
    let_in_count = 0;
    std::atomic<bool> is_drawn = false;
    // Joined at the end of each round, before the loop looks at the count, and declared after the
    // variables it uses so that they outlive it.
    std::jthread other([&] {
      Reader reader(device, state.Get());
      while (!is_drawn) {
        if (reader.Read() == 1) ++let_in_count;
      }
    });
    const std::vector<uint32_t> pixels = draw(count);
    is_drawn = true;
    EXPECT_TRUE(testing::SameElements(pixels, expected));
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
