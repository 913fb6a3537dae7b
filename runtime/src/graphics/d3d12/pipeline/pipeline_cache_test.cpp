/*
 * Sends draws through a real PipelineCache on the fixture's host and checks which pipelines come
 * back, what they hold and what is logged. Tests build guest microcode, wrap it in a request and
 * pass it to ConfigurePipeline. StartCache replaces the cache, so host settings and startup flags
 * have to be set before it. Without creation threads a state can be read right after the draw;
 * with them a test has to wait, through EndSubmission and its flag or by polling.
 */
#include <gmock/gmock.h>
#include <libloaderapi.h>
#include <orvane/core/cvar.h>

#include <latch>
#include <thread>

#include "creation_queue.h"
#include "testing/cache_fixture.h"
#include "testing/captured_log.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace ucode;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class PipelineCacheTest : public ::testing::Test, protected CacheFixture {
 protected:
  // Each fetch constant and target gives different microcode and thus a shader of its own. The
  // constant decides the texture binding, the target which colour output is written.
  static Microcode Sampling(uint32_t fetch_constant, uint32_t target = 0) {
    return GuestProgram(
        {ExecEnd({TextureFetch(R(0), R(0), fetch_constant), Move(Color(target), R(0))})});
  }
  // The translator has no line domains.
  PipelineRequest Untranslatable() {
    return Request(TestVertexShader(), TestPixelShader(), xenos::PrimitiveType::kLinePatch,
                   HostVertexShaderType::kLineDomainCPIndexed);
  }
  // Callers read the results of the translation at once, so this needs a cache that creates
  // pipelines during the draw. The shader belongs to the cache and outlives the request.
  const D3D12Shader& Translated(const Microcode& pixel_shader) {
    const PipelineRequest request = Request(TestVertexShader(), pixel_shader);
    cache->ConfigurePipeline(request);
    return static_cast<const D3D12Shader&>(request.pixel->shader());
  }
};

TEST_F(PipelineCacheTest, EqualMicrocodeIsOneShaderAndEqualStateOnePipeline) {
  const Microcode code = TestVertexShader();
  const auto size = static_cast<uint32_t>(code.size());
  const D3D12Shader* shader = cache->LoadShader(ShaderType::kVertex, code.data(), size);
  // The copy lies at another address and names the other stage, yet the content decides. It is
  // gone after this statement, so the read below also shows that the shader has words of its own,
  // stored with their bytes swapped.
  EXPECT_EQ(cache->LoadShader(ShaderType::kPixel, Microcode(code).data(), size), shader);
  EXPECT_EQ(shader->ucode_dwords()[0], ByteSwap(code[0]));

  PipelineRequest request = Request(code, TestPixelShader());
  const Pipeline* first = cache->ConfigurePipeline(request);
  ASSERT_TRUE(first && first->state);
  EXPECT_EQ(first->root_signature, signature.Get());
  EXPECT_EQ(cache->ConfigurePipeline(request), first);
  request.color_mask = 1;
  EXPECT_NE(cache->ConfigurePipeline(request), first);
  // Another pipeline has become current in between, so the first one has to come from the map and
  // not from the shortcut for repeated draws.
  request.color_mask = 15;
  EXPECT_EQ(cache->ConfigurePipeline(request), first);
}

// Identifier 0 stands for no bindings, and new texture layouts are numbered in order of
// appearance. Sampler identifiers with bindless resources are numbered likewise; without them,
// they equal the number of fetches here: 2 for the shader with two, 1 for the others.
TEST_F(PipelineCacheTest, EqualBindingsHaveEqualIdentifiers) {
  const auto ids = [&](const Microcode& code) {
    const D3D12Shader& shader = Translated(code);
    return std::pair<int, int>(shader.texture_binding_layout_id(),
                               shader.sampler_binding_layout_id());
  };
  const Microcode two = GuestProgram(
      {ExecEnd({TextureFetch(R(0), R(0), 3), TextureFetch(R(0), R(0), 4), Move(Color(0), R(0))})});
  for (const bool is_bindless : {false, true}) {
    host.bindless_resources_used = is_bindless;
    // A new cache starts numbering afresh, which is why both passes can expect the same texture
    // identifiers.
    StartCache();
    EXPECT_EQ(ids(TestPixelShader()), std::pair(0, 0));
    EXPECT_EQ(ids(two), std::pair(1, is_bindless ? 1 : 2));
    EXPECT_EQ(ids(Sampling(3)), std::pair(2, is_bindless ? 2 : 1));
    // A different shader because of its colour target, but with the same bindings as the one
    // before, so both identifiers repeat.
    EXPECT_EQ(ids(Sampling(3, 1)), std::pair(2, is_bindless ? 2 : 1));
    EXPECT_EQ(ids(Sampling(4)), std::pair(3, is_bindless ? 2 : 1));
  }
  // The fixture's root signature has no bindless tables.
  EXPECT_THAT(compat::TakeDeviceReports(),
              ::testing::Each(HasSubstr("CreateGraphicsPipelineState")));
}

TEST_F(PipelineCacheTest, FailuresAreLoggedOnceAndNotTriedAgain) {
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  // The first draw fails in Prepare and logs; the second ends at the check for a translated but
  // invalid vertex shader.
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(cache->ConfigurePipeline(Untranslatable()));
  EXPECT_THAT(log.lines(), Contains("error: Failed to translate the vertex shader!").Times(1));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("translation failed; marking as ignored")).Times(1));

  const PipelineRequest request = Request(TestVertexShader(), TestPixelShader());
  compat::FailDeviceCreation(1);
  // The second draw gets the pipeline that was kept without a state, so the creation isn't
  // repeated and the message appears once.
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(cache->ConfigurePipeline(request)->state);
  EXPECT_THAT(log.lines(), Contains(fmt::format("error: Failed to create graphics pipeline with VS "
                                                "{:016X}, PS {:016X}",
                                                request.vertex->shader().ucode_hash(),
                                                request.pixel->shader().ucode_hash()))
                               .Times(1));

  // Makes EndSubmission wait for the creation thread, so the failure has been logged before the
  // checks below.
  cvar::SetFlagByName("d3d12_async_pipeline_wait_at_submission", "true");
  StartCache(1);
  const Pipeline* queued = cache->ConfigurePipeline(Untranslatable());
  cache->EndSubmission();
  // An asynchronous draw isn't stopped by the failed vertex shader. It finds the queued pipeline
  // again, still without a state.
  EXPECT_EQ(cache->ConfigurePipeline(Untranslatable()), queued);
  EXPECT_FALSE(queued->state);
  EXPECT_THAT(log.lines(), Contains("error: Failed to translate queued vertex shader").Times(1));
}

TEST_F(PipelineCacheTest, ADrawDoesNotWaitForAQueuedPipeline) {
  // Holds the creation thread inside Prepare for as long as the test likes. The callback waits
  // just for pipelines with a pixel shader, so the synchronous draw below can pass.
  std::latch may_go_on(1);
  host.root_signature = [&](const DxbcShader&, const DxbcShader* pixel, bool) {
    if (pixel) may_go_on.wait();
    return signature.Get();
  };
  StartCache(1);
  const Pipeline* queued = cache->ConfigurePipeline(Request(TestVertexShader(), TestPixelShader()));
  // The flag for waiting must be off here: the latch opens further down on this same thread, so
  // waiting would block forever.
  cache->EndSubmission();
  EXPECT_FALSE(queued->state);
  EXPECT_TRUE(cache->IsCreatingPipelines());
  // One without a pixel shader is never queued.
  EXPECT_TRUE(cache->ConfigurePipeline(Request(TestVertexShader(), {}))->state);

  may_go_on.count_down();
  cvar::SetFlagByName("d3d12_async_pipeline_wait_at_submission", "true");
  cache->EndSubmission();
  EXPECT_TRUE(queued->state);
  EXPECT_FALSE(cache->IsCreatingPipelines());
  // The cache's host refers to the local latch, so the cache goes while the latch still exists.
  cache.reset();
}

// For the thread sanitizer too: draws and creation threads share vertex shaders.
TEST_F(PipelineCacheTest, WhoeverSeesAStateSeesCompleteShaders) {
  StartCache(4);
  std::vector<const Pipeline*> pipelines;
  for (uint32_t i = 0; i < 96; ++i) {
    // Every fifth draw, from 0 on, is synchronous, so this thread translates while the creation
    // threads do.
    cvar::SetFlagByName("async_shader_compilation", i % 5 ? "true" : "false");
    // Neighbouring draws overlap on purpose: draws 3, 4 and 5 use vertex shader 1 with pixel
    // shaders 1, 2 and 2, so the last two share a pipeline.
    pipelines.push_back(
        cache->ConfigurePipeline(Request(TestVertexShader(i / 3), Sampling(i / 2 % 32))));
  }
  for (const Pipeline* pipeline : pipelines) {
    // The acquire load pairs with the release store in CreateState, which makes the plain reads
    // below valid. Asking whether the queue is busy lets a failed creation end in the assertion
    // instead of an endless loop.
    while (!pipeline->state.load(std::memory_order_acquire) && cache->IsCreatingPipelines()) {
      std::this_thread::yield();
    }
    ASSERT_TRUE(pipeline->state);
    EXPECT_EQ(pipeline->root_signature, signature.Get());
    // These shaders all fetch a texture, so 0, the identifier of no bindings, would mean that the
    // state was seen before the shader was complete.
    EXPECT_NE(static_cast<D3D12Shader&>(pipeline->pixel->shader()).texture_binding_layout_id(), 0u);
  }
}

TEST_F(PipelineCacheTest, TheMainColourIsCreatedFirst) {
  const auto priority = [&](const Microcode& pixel_shader, uint32_t color_mask) {
    PipelineRequest request = Request(TestVertexShader(), pixel_shader);
    request.color_mask = color_mask;
    return cache->ConfigurePipeline(request)->priority;
  };
  EXPECT_EQ(priority(Sampling(0), 0xFF), 3);
  EXPECT_EQ(priority(Sampling(0, 1), 0xFF), 2);
  EXPECT_EQ(priority(GuestProgram({ExecEnd({Move(Depth(), R(0))})}), 0xFF), 1);
  // The mask enables target 1 alone while the shader writes target 0, so no colour is left, and it
  // writes no depth either.
  EXPECT_EQ(priority(Sampling(0), 0xF0), 0);

  std::vector<int> order;
  // No thread count is set, so the pipelines wait until this thread drains the queue. That makes
  // the order depend on the priorities and not on timing.
  CreationQueue creation([&](Pipeline& pipeline) { order.push_back(pipeline.priority); });
  Pipeline pipelines[] = {{.priority = 1}, {.priority = 3}, {.priority = 0}, {.priority = 2}};
  for (Pipeline& pipeline : pipelines) creation.Push(pipeline);
  creation.DrainCreationQueue();
  // Pushed but not drained before the shutdown, which drops it: the later drain adds nothing, and
  // the order has four entries, not five.
  creation.Push(pipelines[0]);
  creation.Shutdown();
  creation.DrainCreationQueue();
  EXPECT_THAT(order, ElementsAre(3, 2, 1, 0));
}

TEST_F(PipelineCacheTest, ShadersAreDumpedAndDisassembledOnRequest) {
  const testing::TempFolder folder;
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  cvar::SetFlagByName("dump_shaders", folder.path().string());
  cvar::SetFlagByName("d3d12_dxbc_disasm", "true");
  cvar::SetFlagByName("d3d12_dxbc_disasm_dxilconv", "true");
  cvar::SetFlagByName("dxbc_source_map", "true");
  host.disassemble = reinterpret_cast<pD3DDisassemble>(
      GetProcAddress(LoadLibraryW(u"D3DCompiler_47.dll"), "D3DDisassemble"));
  StartCache();
  // The DXIL tools are missing here, which costs three messages but doesn't stop the cache. The
  // disassembly checked below doesn't depend on them.
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Failed to create DxbcConverter, converted DXIL"),
                                       HasSubstr("DxcUtils"), HasSubstr("DxcCompiler")));
  const PipelineRequest request = Request(TestVertexShader(), TestPixelShader());
  cache->ConfigurePipeline(request);
  EXPECT_THAT(request.pixel->host_disassembly(), HasSubstr("ret"));
  EXPECT_THAT(request.pixel->host_disassembly(), HasSubstr("// alloc colors"));
  std::vector<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
    names.push_back(file.path().filename());
  }
  // The text of the next check isn't part of this one, as an underscore follows d3d12 here. A file
  // with just the render target name can't satisfy both.
  EXPECT_THAT(names, Contains(HasSubstr(".d3d12_rtv.")));
  EXPECT_THAT(names, Contains(HasSubstr(".d3d12.")));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
