// What is wrong is refused with a reason, or reads as 0; nothing ends the process.
#include <compat/device.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>

#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using testing::HasSubstr;

// Side in texels of the textures and canvases below. A row of four-byte texels takes 32 * 4 = 128
// bytes, which fits into the pitch of 256 that the texture copy further down uses.
constexpr uint32_t kSize = 32;

// Each row changes a fresh description of a 32 x 32 texture, or replaces it with that of a buffer,
// so a refusal can be traced to that row alone. A full chain for this size has 6 levels (32, 16,
// 8, 4, 2, 1), so 20 levels are too many.
TEST(Faults, ResourcesAreRefused) {
  TestDevice device;
  const struct {
    // The line of the row itself, which SCOPED_TRACE adds to a failure; without it the cases of
    // the loop could not be told apart.
    int line;
    std::function<void(D3D12_RESOURCE_DESC&)> change;
    const char* reason;
  } kCases[] = {
      {__LINE__, [](auto& d) { d.Width = 0; }, "size"},
      {__LINE__, [](auto& d) { d.Width = 1 << 20; }, "size"},
      {__LINE__, [](auto& d) { d.Height = 0; }, "size"},
      {__LINE__, [](auto& d) { d.DepthOrArraySize = 0; }, "size"},
      {__LINE__, [](auto& d) { d.MipLevels = 20; }, "levels"},
      {__LINE__, [](auto& d) { d.Format = DXGI_FORMAT_UNKNOWN; }, "format"},
      {__LINE__, [](auto& d) { d.Format = static_cast<DXGI_FORMAT>(-5); }, "format"},
      {__LINE__, [](auto& d) { d.Format = static_cast<DXGI_FORMAT>(100000); }, "format"},
      {__LINE__, [](auto& d) { d.Dimension = D3D12_RESOURCE_DIMENSION_UNKNOWN; }, "dimension"},
      {__LINE__, [](auto& d) { d.SampleDesc.Count = 0; }, "samples"},
      {__LINE__, [](auto& d) { d.SampleDesc.Count = 4; }, "samples"},
      {__LINE__,
       [](auto& d) {
         // 32 is a multiple of the block side of 4, so the size fits this format. It is the use as
         // a render target that does not go with blocks.
         d.Format = DXGI_FORMAT_BC1_UNORM;
         d.Flags = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
       },
       "texel by texel"},
      {__LINE__, [](auto& d) { d = BufferDescription(0); }, "bytes"},
      {__LINE__, [](auto& d) { d = BufferDescription(uint64_t{1} << 62); }, "memory"},
      {__LINE__,
       [](auto& d) {
         // The size is valid here, so only the format is left to refuse. A buffer has to have
         // DXGI_FORMAT_UNKNOWN.
         d = BufferDescription(16);
         d.Format = DXGI_FORMAT_R8_UNORM;
       },
       "format"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    D3D12_RESOURCE_DESC description = TextureDescription(kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM);
    test.change(description);
    const D3D12_HEAP_PROPERTIES heap = {.Type = D3D12_HEAP_TYPE_DEFAULT};
    Resource resource;
    // Failing HRESULT values are negative, so this accepts whatever error code is chosen. The text
    // checked below tells the reasons apart.
    EXPECT_LT(device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &description,
                                              D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                                              IID_PPV_ARGS(&resource)),
              0);
    EXPECT_FALSE(resource);
    EXPECT_THAT(compat::LastDeviceMessage(), HasSubstr(test.reason));
  }
}

// The first part expects the serializer to refuse a description and to explain it in the error
// blob. The second part feeds damaged copies of a good blob to the device and asks only that it
// comes back.
TEST(Faults, RootSignaturesAreRefused) {
  TestDevice device;
  // The fields are type, count, first register, space and offset in the table. The first range
  // covers t0 to t3 and the second t3 again. The offset of 4 keeps their places in the table
  // apart, so the register is the only conflict.
  const D3D12_DESCRIPTOR_RANGE overlapping[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 4, 0, 0, 0},
                                                {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 3, 0, 4}};
  // The same numbers as above, but s3 and t3 are different registers. What is wrong is that
  // samplers live in a heap of their own and cannot share a table with views.
  const D3D12_DESCRIPTOR_RANGE mixed[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 4, 0, 0, 0},
                                          {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1, 3, 0, 4}};
  const D3D12_DESCRIPTOR_RANGE empty[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0, 0, 0, 0}};
  // The zeroed ParameterType is D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, so it need not be set.
  // The parameter keeps only a pointer, so the ranges have to outlive it.
  const auto table = [](const D3D12_DESCRIPTOR_RANGE* ranges, UINT count) {
    D3D12_ROOT_PARAMETER parameter{};
    parameter.DescriptorTable = {count, ranges};
    return parameter;
  };
  D3D12_ROOT_PARAMETER constants{};
  constants.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
  // Register 0, space 0 and 65 values, one more than the 64 words that a whole root signature may
  // take.
  constants.Constants = {0, 0, 65};
  const struct {
    int line;
    D3D12_ROOT_PARAMETER parameter;
    const char* reason;
  } kCases[] = {
      {__LINE__, table(overlapping, 2), "twice"},
      {__LINE__, table(mixed, 2), "samplers and views"},
      {__LINE__, table(empty, 1), "without descriptors"},
      {__LINE__, constants, "constants"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const D3D12_ROOT_SIGNATURE_DESC description = {1, &test.parameter, 0, nullptr,
                                                   D3D12_ROOT_SIGNATURE_FLAG_NONE};
    ComPtr<ID3DBlob> blob, error;
    EXPECT_LT(
        D3D12SerializeRootSignature(&description, D3D_ROOT_SIGNATURE_VERSION_1, &blob, &error), 0);
    EXPECT_FALSE(blob);
    // An assertion rather than an expectation, because the next statement reads through this
    // pointer.
    ASSERT_TRUE(error);
    // The string is built from pointer and size, so it does not depend on a terminating zero in
    // the blob.
    EXPECT_THAT(
        std::string(static_cast<const char*>(error->GetBufferPointer()), error->GetBufferSize()),
        HasSubstr(test.reason));
  }

  // Damaged ones.
  const D3D12_DESCRIPTOR_RANGE range = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 4, 0, 0, 0};
  const D3D12_ROOT_PARAMETER parameter = table(&range, 1);
  const D3D12_ROOT_SIGNATURE_DESC description = {1, &parameter, 0, nullptr,
                                                 D3D12_ROOT_SIGNATURE_FLAG_NONE};
  ComPtr<ID3DBlob> blob;
  ASSERT_EQ(D3D12SerializeRootSignature(&description, D3D_ROOT_SIGNATURE_VERSION_1, &blob, nullptr),
            S_OK);
  // The fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(1);
  const auto* bytes = static_cast<const uint8_t*>(blob->GetBufferPointer());
  for (size_t i = 0; i < 2000; ++i) {
    // Each round starts from the intact blob, so damage does not pile up.
    std::vector<uint8_t> damaged(bytes, bytes + blob->GetBufferSize());
    damaged[random() % damaged.size()] = static_cast<uint8_t>(random());
    // One round in three also cuts the end off, at a length from 0 to one less than the full size.
    // The blob may thus be empty.
    if (i % 3 == 0) damaged.resize(random() % damaged.size());
    ComPtr<ID3D12RootSignature> signature;
    // The result is not checked, since a changed byte can still leave a valid signature, or even
    // be the same byte as before.
    device->CreateRootSignature(0, damaged.data(), damaged.size(), IID_PPV_ARGS(&signature));
  }
}

// Bad shaders come first, then states that the device does not offer. Both loops build on the root
// signature of the test device.
TEST(Faults, PipelinesAreRefused) {
  TestDevice device;
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = ColorShader();
  Shader damaged = pixel_shader;
  // One flipped bit in the middle leaves the length and the beginning as they were, so the damage
  // does not show in the first bytes.
  damaged[damaged.size() / 2] ^= 1;
  ShaderWriter foreign_input(ProgramType::kPixel);
  // The input carries a semantic that the refusal has to name, which tells a failed link between
  // the stages from a broken shader.
  const Float foreign = foreign_input.Input<float>({"OTHER"});
  Variable<float> foreign_color = foreign_input.Output<float>({"SV_Target"});
  foreign_color = foreign;
  const Shader unlinked = foreign_input.Finish();
  ShaderWriter foreign_register(ProgramType::kPixel);
  // The buffer sits at register t99, and the message is expected to name that register.
  const RawBuffer far_away = foreign_register.ReadOnlyBytes("far away", 99);
  Variable<float> color = foreign_register.Output<float>({"SV_Target"});
  color = AsFloat(far_away.Load(UInt(0), 4));
  const Shader unfed = foreign_register.Finish();

  const struct {
    int line;
    // The spans own nothing, so the shaders above have to live until the loop is done. An empty
    // span becomes a null pointer with length 0, which stands for a stage that is not given.
    std::span<const uint8_t> vertex;
    std::span<const uint8_t> pixel;
    const char* reason;
  } kCases[] = {
      {__LINE__, {}, pixel_shader, "no vertex shader"},
      {__LINE__, pixel_shader, pixel_shader, "another stage"},
      {__LINE__, vertex_shader, damaged, "pixel shader"},
      {__LINE__, vertex_shader, std::span(pixel_shader).first(3), "not a shader container"},
      {__LINE__, vertex_shader, std::span(pixel_shader).first(60), "pixel shader"},
      {__LINE__, vertex_shader, unlinked, "OTHER"},
      {__LINE__, vertex_shader, unfed, "t99"},
  };
  // The two shortened shaders fail for different reasons. 3 bytes cannot even hold the four-byte
  // tag of a container, while 60 bytes keep the beginning and lose what follows.
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    D3D12_GRAPHICS_PIPELINE_STATE_DESC description{};
    description.pRootSignature = device.signature();
    description.VS = {test.vertex.data(), test.vertex.size()};
    description.PS = {test.pixel.data(), test.pixel.size()};
    // The zeroed description would ask for 0 samples, which is an error of its own and could hide
    // the one under test.
    description.SampleDesc.Count = 1;
    ComPtr<ID3D12PipelineState> pipeline;
    EXPECT_LT(device->CreateGraphicsPipelineState(&description, IID_PPV_ARGS(&pipeline)), 0);
    EXPECT_FALSE(pipeline);
    EXPECT_THAT(compat::LastDeviceMessage(), HasSubstr(test.reason));
  }

  // What the device cannot do is not left out silently.
  const struct {
    int line;
    std::function<void(D3D12_GRAPHICS_PIPELINE_STATE_DESC&)> change;
    // Null means that the pipeline has to be created. The last row changes nothing and so proves
    // that the common description works, and that the other rows fail because of their change.
    const char* reason;
  } kStates[] = {
      {__LINE__, [](auto& state) { state.SampleDesc.Count = 8; }, "8 samples"},
      {__LINE__, [](auto& state) { state.NumRenderTargets = 9; }, "too many render targets"},
      {__LINE__, [](auto& state) { state.BlendState.AlphaToCoverageEnable = TRUE; }, "alpha"},
      {__LINE__, [](auto& state) { state.BlendState.RenderTarget[0].LogicOpEnable = TRUE; },
       "logic operations"},
      {__LINE__, [](auto&) {}, nullptr},
  };
  for (const auto& test : kStates) {
    SCOPED_TRACE(test.line);
    D3D12_GRAPHICS_PIPELINE_STATE_DESC description{};
    description.pRootSignature = device.signature();
    description.VS = {vertex_shader.data(), vertex_shader.size()};
    description.PS = {pixel_shader.data(), pixel_shader.size()};
    description.SampleDesc.Count = 1;
    test.change(description);
    ComPtr<ID3D12PipelineState> pipeline;
    const HRESULT result =
        device->CreateGraphicsPipelineState(&description, IID_PPV_ARGS(&pipeline));
    EXPECT_EQ(SUCCEEDED(result), !test.reason);
    // HasSubstr cannot take a null pointer, so the row that succeeds has to skip the message.
    if (test.reason) {
      EXPECT_THAT(compat::LastDeviceMessage(), HasSubstr(test.reason));
    }
  }
}

// Every thread copies a word that a view reaches, or should not reach.
Shader CopyShader() {
  ShaderWriter shader(ProgramType::kCompute);
  const RawBuffer source = shader.ReadOnlyBytes("source", 0);
  const TypedBuffer<uint32_t> result = shader.WritableBuffer<uint32_t>("result", 0);
  const UInt thread = shader.ThreadId();
  // Adding 1 separates three outcomes: a word of 7 that was read gives 8, a read that yields 0
  // gives 1, and a word that was not written keeps its first value of 100.
  result.Store(thread.x(), source.Load(thread.x() * 4) + 1);
  return shader.Finish();
}

// Views that reach past their buffer, overflow, have an unfit format or are of another kind may
// give only the words that both view and buffer contain. The other reads give 0.
TEST(Faults, ViewsOutsideOfTheirBuffers) {
  TestDevice device;
  const Shader shader = CopyShader();
  const Resource source = device.CreateBuffer(std::vector<uint32_t>(16, 7));
  const auto run = [&](UINT64 first, UINT count, DXGI_FORMAT format) {
    const Resource result = device.CreateBuffer(std::vector<uint32_t>(32, 100));
    D3D12_SHADER_RESOURCE_VIEW_DESC view{};
    view.Format = format;
    view.ViewDimension = D3D12_SRV_DIMENSION_BUFFER;
    // Elements of a raw view are words of 4 bytes, so first and count are in words, as is the size
    // of 16 of the source.
    view.Buffer = {first, count, 0, D3D12_BUFFER_SRV_FLAG_RAW};
    device->CreateShaderResourceView(source.Get(), &view, device.ShaderView(0));
    device.SetWritableWords(0, result.Get());
    // 40 is more than the 32 words of the result, so the last stores fall past its end and must do
    // no harm.
    device.Dispatch(shader, 40);
    std::vector<uint32_t> words(32);
    std::memcpy(words.data(), device.Download(result.Get()).data(), 128);
    return words;
  };
  // The readable words come first because the shader counts from the start of the view, not of the
  // buffer. They are 7 + 1 = 8, the rest 0 + 1 = 1.
  const auto expected = [](size_t readable) {
    std::vector<uint32_t> words(32, 1);
    std::fill_n(words.begin(), readable, 8);
    return words;
  };
  EXPECT_EQ(run(0, 16, DXGI_FORMAT_R32_TYPELESS), expected(16));
  // The buffer goes on after word 7, but the view ends there, so reads are cut at 4 words.
  EXPECT_EQ(run(4, 4, DXGI_FORMAT_R32_TYPELESS), expected(4));
  // Words 12 to 15 exist and 16 to 27 do not, which leaves 4 readable ones. The message is checked
  // before another run can replace it.
  EXPECT_EQ(run(12, 16, DXGI_FORMAT_R32_TYPELESS), expected(4));
  EXPECT_THAT(compat::LastDeviceMessage(), HasSubstr("elements 12 to 28"));
  // First element plus count does not fit into 64 bits, so the end of this view cannot be found by
  // plain addition.
  EXPECT_EQ(run(UINT64_MAX, UINT32_MAX, DXGI_FORMAT_R32_TYPELESS), expected(0));
  EXPECT_EQ(run(0, 16, DXGI_FORMAT_BC1_UNORM), expected(0));
  // Another kind of view where a buffer belongs.
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP));
  // Puts a sampler into the place from which the shader reads its buffer. The reads have to give
  // 0, so each word becomes 1.
  device->CopyDescriptorsSimple(1, device.ShaderView(0), device.SamplerPlace(0),
                                D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  const Resource result = device.CreateBuffer(std::vector<uint32_t>(4, 100));
  device.SetWritableWords(0, result.Get());
  device.Dispatch(shader, 4);
  uint32_t words[4];
  std::memcpy(words, device.Download(result.Get()).data(), sizeof words);
  EXPECT_THAT(words, testing::Each(1u));
}

// Each command is run by itself and has to leave a message with its reason. The same device serves
// all rows, so it has to stay usable after each of them.
TEST(Faults, CommandsThatMakeNoSense) {
  TestDevice device;
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = ColorShader();
  const Resource vertices = CreateVertices(device, {{0, 0}, {2 * kSize, 0}, {0, 2 * kSize}});
  // 16 bytes in all. Copying 16 bytes to offset 8 would end at 24. Copying 4 bytes to UINT64_MAX
  // would end at 3 if the sum wrapped around, so a check of the sum alone would let it pass.
  const Resource small = device.CreateBuffer(std::vector<uint32_t>(4, 5));
  const Resource texture =
      device.Create(TextureDescription(kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM));
  Canvas canvas(device, kSize, kSize);
  const struct {
    int line;
    std::function<void(ID3D12GraphicsCommandList&)> command;
    const char* reason;
  } kCases[] = {
      {__LINE__, [](auto& list) { list.DrawInstanced(3, 1, 0, 0); }, "without a pipeline"},
      {__LINE__, [](auto& list) { list.Dispatch(1, 1, 1); }, "without a pipeline"},
      {__LINE__, [&](auto& list) { list.CopyBufferRegion(small.Get(), 8, small.Get(), 0, 16); },
       "do not fit"},
      {__LINE__,
       [&](auto& list) { list.CopyBufferRegion(small.Get(), UINT64_MAX, small.Get(), 0, 4); },
       "do not fit"},
      {__LINE__, [&](auto& list) { list.CopyResource(small.Get(), texture.Get()); }, "not alike"},
      {__LINE__, [&](auto& list) { list.CopyResource(nullptr, texture.Get()); }, "null"},
      {__LINE__,
       [&](auto& list) {
         D3D12_TEXTURE_COPY_LOCATION to = {
             texture.Get(), D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX, {}};
         D3D12_TEXTURE_COPY_LOCATION from = {
             small.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {}};
         // 32 rows with a pitch of 256 need 31 * 256 + 128 = 8064 bytes, far more than the 16 of
         // the buffer. The footprint itself is well formed.
         from.PlacedFootprint = {0, {DXGI_FORMAT_R8G8B8A8_UNORM, kSize, kSize, 1, 256}};
         list.CopyTextureRegion(&to, 0, 0, 0, &from, nullptr);
       },
       "source"},
      {__LINE__, [&](auto& list) { list.SetGraphicsRootDescriptorTable(1, {0x1234}); },
       "outside of the heaps"},
      {__LINE__,
       [&](auto& list) {
         // The array is as long as the count, so the command has valid memory to read and the
         // refusal concerns the root parameter.
         const uint32_t values[17]{};
         list.SetComputeRoot32BitConstants(0, 17, values, 0);
       },
       "root constants"},
      {__LINE__, [&](auto& list) { list.SetGraphicsRootConstantBufferView(99, 0); },
       "root parameter 99"},
      {__LINE__,
       [&](auto& list) {
         // The address is made up and not taken from a resource, so there is nothing to bind.
         const D3D12_INDEX_BUFFER_VIEW view = {0x1000, 64, DXGI_FORMAT_R16_UINT};
         list.IASetIndexBuffer(&view);
       },
       "index buffer"},
      {__LINE__, [&](auto& list) { list.OMSetRenderTargets(1, nullptr, FALSE, nullptr); }, "null"},
      {__LINE__,
       [](auto& list) {
         // A zeroed handle, unlike the null pointer of the row before, can be read but names no
         // descriptor.
         const D3D12_CPU_DESCRIPTOR_HANDLE nowhere{};
         list.OMSetRenderTargets(1, &nowhere, FALSE, nullptr);
       },
       "render target"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    device.Run(test.command);
    EXPECT_THAT(compat::LastDeviceMessage(), HasSubstr(test.reason));
  }

  // Indices past the end of their buffer are 0, so these triangles have no area.
  canvas.Draw({.vertex = vertex_shader,
               .pixel = pixel_shader,
               .vertex_count = 300,
               .before = [&](ID3D12GraphicsCommandList& list) {
                 // 2 bytes hold a single 16-bit index, so a draw that starts at index 1 is already
                 // past the end.
                 const D3D12_INDEX_BUFFER_VIEW view = {small->GetGPUVirtualAddress(), 2,
                                                       DXGI_FORMAT_R16_UINT};
                 list.IASetIndexBuffer(&view);
                 list.DrawIndexedInstanced(300, 1, 1, 0, 0);
                 // 0xFFFFFFF0 + 300 wraps around to 284 in 32 bits. The start has to count as past
                 // the end as well, not come back into the buffer.
                 list.DrawIndexedInstanced(300, 1, 0xFFFFFFF0, 0, 0);
               }});
}

}  // namespace
}  // namespace orvane::graphics::d3d12
