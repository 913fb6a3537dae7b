// Set-up and shut-down, and the requests from outside the command stream.
#include <gmock/gmock.h>
#include <orvane/core/log_config.h>
#include <orvane/system/memory.h>
#include <spdlog/sinks/stdout_sinks.h>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/testing/trace_reader.h"
#include "testing/captured_log.h"
#include "testing/same_elements.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::Contains;
using ::testing::ElementsAreArray;
using ::testing::HasSubstr;

constexpr auto kBoxes = xenos::PrimitiveType::kRectangleList;

// Makes the first creation fail, then the second, and so on, until a set-up gets through without
// meeting the failure. One processor serves all rounds, so anything that ShutdownContext left
// behind would disturb the next.
TEST(D3D12CommandProcessor, EveryFailedCreationHasItsLineAndLeavesAFreshStart) {
  TestBackend gpu({.interlock = true});
  TestCommandProcessor processor(&gpu.graphics(), gpu.runtime().kernel_state());
  std::vector<std::string> last_lines;
  for (int failing = 1;; ++failing) {
    // A new capture for each round, so that the last line belongs to this failure and not to an
    // earlier one.
    testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
    compat::FailDeviceCreation(failing);
    const bool is_set_up = processor.SetupContext();
    // Turns the failing off again and tells whether the chosen creation was reached at all.
    const bool has_failed = compat::FailDeviceCreation(0);
    // A set-up that succeeds in spite of a failed creation must still give a backend that can open
    // and close a submission.
    EXPECT_TRUE(!is_set_up || (processor.BeginSubmission(true) && processor.EndSubmission(true)));
    processor.ShutdownContext();
    // Both counters must be back at their first value, even after a round that had submitted work.
    EXPECT_EQ(processor.GetCurrentSubmission(), 1u);
    EXPECT_EQ(processor.GetCurrentFrame(), 1u);
    // The number has passed the last creation, so every one of them has had its turn.
    if (!has_failed) break;
    ASSERT_FALSE(log.lines().empty()) << "creation " << failing;
    const std::string line = log.lines().back();
    // A part the backend can do without costs a warning and the set-up goes on; for a part it
    // needs, there is an error and the set-up fails.
    EXPECT_EQ(is_set_up, line.starts_with("warning")) << line;
    // Several creations within one part end in the same line, so repeats in a row are folded into
    // one.
    if (last_lines.empty() || last_lines.back() != line) last_lines.push_back(line);
  }

  const std::string create = "error: Failed to create ";
  const std::string initialize = "error: Failed to initialize ";
  const std::string bindless =
      create + "the global root signature for bindless resources, the version for use ";
  const std::string gamma = " gamma ramp application compute pipeline";
  // The order is checked too. It is that of SetupContext: submissions, shared memory, render
  // targets, bindings, the other caches, the swapper and the queries.
  EXPECT_THAT(
      last_lines,
      ElementsAreArray<std::string>(
          {create + "the submission fence",
           create + "the fence for awaiting queue operations done since the latest submission",
           create + "a command allocator",
           create + "the graphics command list",
           initialize + "shared memory",
           initialize + "the render target cache",
           create + "the bindless CBV/SRV/UAV descriptor heap",
           create + "the bindless sampler descriptor heap",
           bindless + "without tessellation",
           bindless + "with tessellation",
           initialize + "the geometric primitive processor",
           initialize + "the texture cache",
           create + "the gamma ramp buffer",
           create + "the gamma ramp upload buffer",
           create + "the gamma ramp application root signature",
           create + "the 256-entry table" + gamma,
           create + "the 256-entry table" + gamma + " with perceptual luma output",
           create + "the PWL" + gamma,
           create + "the PWL" + gamma + " with perceptual luma output",
           create + "the FXAA root signature",
           create + "the FXAA compute pipeline",
           create + "the extreme-quality FXAA compute pipeline",
           "warning: D3D12CommandProcessor: Failed to create occlusion query heap, using fake "
           "sample counts",
           "warning: D3D12CommandProcessor: Failed to allocate occlusion query readback buffer, "
           "using fake sample counts"}));
}

// In the second row, tier 1 rules out bindless and a scale of 8 comes down to 7. In the third, the
// missing tiled resources take the scale back to 1x1, so the description has no suffix, and the
// missing ordered views force the RTV/DSV path.
TEST(D3D12CommandProcessor, MakesDoWithWhatTheDeviceHas) {
  const struct {
    BackendOptions options;
    const char* description;
    bool is_bindless;
    bool reduces_scale;
  } cases[] = {{{.interlock = true, .scale_x = 3}, "Direct3D 12 - ROV 3x1", true, false},
               {{.scale_y = 8, .faults = {.binding_tier_1 = true}},
                "Direct3D 12 - RTV/DSV 1x7",
                false,
                true},
               {{.interlock = true,
                 .scale_x = 2,
                 .faults = {.no_tiled_resources = true, .no_rasterizer_ordered_views = true}},
                "Direct3D 12 - RTV/DSV",
                true,
                true}};
  for (const auto& row : cases) {
    testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
    TestBackend gpu(row.options);
    EXPECT_EQ(gpu.backend().GetBackendDescription(), row.description);
    EXPECT_EQ(gpu.backend().bindless_resources_used(), row.is_bindless);
    // Value turns the matcher into a bool, so that one line checks both that the warning comes and
    // that it stays away.
    EXPECT_EQ(::testing::Value(log.lines(), Contains(HasSubstr("reducing to"))), row.reduces_scale);
    const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
    gpu.Run(BeginScene(gpu.arena())
                .DrawVertices(Box({0, 0, 64, 64}, {0, 0, 1, 1}), kBoxes)
                .Resolve(frame)
                .Swap(frame));
    // The box is drawn in opaque blue, {0, 0, 1, 1}. Red is in the lowest byte of a pixel, so blue
    // reads as 0xFFFF0000.
    EXPECT_TRUE(testing::AllElementsAre(gpu.Presented().pixels, 0xFFFF0000)) << row.description;
  }
}

TEST(D3D12CommandProcessor, InvalidatedMemoryIsReadAgain) {
  TestBackend gpu;
  const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
  // The byte order is given explicitly because the test later copies host floats over these
  // vertices without swapping them.
  const cmd::VertexBuffer vertices =
      gpu.arena().PutVertices(Box({0, 0, 64, 64}, {}), xenos::Endian{});
  gpu.arena().Allocate(1 << 20);  // Keeps later writes away from their pages.
  // Gets the vertices uploaded, so that the later draws would show the old colour if an
  // invalidation did nothing.
  gpu.Run(BeginScene(gpu.arena()).Set(vertices).Draw({kBoxes, 3}));
  // The first way drops everything, the second only the range of the vertices.
  const std::function<void()> ways[] = {
      [&] { gpu.backend().InvalidateGpuMemory(); },
      [&] { gpu.backend().TracePlaybackWroteMemory(vertices.address, vertices.size); }};
  float red = 0;
  for (const auto& invalidate : ways) {
    // Flips the colour each time: the first way must show 255 and the second 0, so a stale upload
    // can't pass for a new one.
    red = 1 - red;
    // No watch sees the physical view.
    std::memcpy(gpu.memory().TranslatePhysical(memory::PhysicalAddress{vertices.address}),
                Box({0, 0, 64, 64}, {red}).data(), vertices.size);
    gpu.OnGpuThread(invalidate);
    // The vertex buffer is not set again, so only the invalidation can make the backend look at
    // the memory once more.
    gpu.Run(gpu.NewStream().Draw({kBoxes, 3}).Resolve(frame));
    // Only red is ever non-zero, alpha included, so the whole texel is 255 or 0.
    EXPECT_EQ(gpu.arena().ReadTexels(frame)[0], red * 255);
  }
}

TEST(D3D12CommandProcessor, AFrameTraceBeginsWithTheEdramAndWhatTheGpuWrote) {
  for (BackendOptions options :
       {BackendOptions{}, {.interlock = true}, {.scale_x = 2, .scale_y = 2}}) {
    SCOPED_TRACE(::testing::PrintToString(options));
    testing::TempFolder folder;
    // Without readback, the resolved texels stay on the GPU, and the trace has to fetch them
    // itself.
    options.settings = {{"readback_resolve", "none"}};
    TestBackend gpu(options);
    const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
    const cmd::VertexBuffer vertices = gpu.arena().PutVertices(Box({0, 0, 64, 64}, {0, 1, 0, 1}));
    // Although requested before the first frame, the trace begins after the first swap. That frame
    // therefore only prepares the state, and the second draw and swap are what is recorded.
    gpu.backend().RequestFrameTrace(folder.path());
    gpu.Run(BeginScene(gpu.arena())
                .Set(vertices)
                .Draw({kBoxes, 3})
                .Resolve(frame, {.color_clear = 0x12345678})
                .Swap(frame)
                .Draw({kBoxes, 3})
                .Swap(frame));

    using Record = cmd::TraceRecord;
    const std::vector<Record> records =
        cmd::ReadTraceFile(std::filesystem::directory_iterator(folder.path())->path());
    // Finds the read that covers an address. The subtraction is unsigned, so an address below the
    // start of a record wraps to a huge offset and fails the same single comparison.
    const auto find_read = [&](uint32_t address) {
      return std::ranges::find_if(records, [&](const Record& record) {
        return record.type == Record::kRead && address - record.address < record.words.size() * 4;
      });
    };
    const auto first_packet = std::ranges::find(records, Record::kPacketStart, &Record::type);
    const auto edram = std::ranges::find(records, Record::kEdram, &Record::type);
    const auto resolved = find_read(frame.address);
    // Being strictly before the first packet also means that the record was found, so it can be
    // dereferenced below.
    ASSERT_TRUE(resolved < first_packet);
    // Only the unscaled cases are held to having the EDRAM in the trace.
    if (options.scale_x == 1) {
      ASSERT_TRUE(edram < first_packet);
      // The resolve cleared the 64 by 64 target to this value, so 4096 words of the snapshot must
      // hold it.
      EXPECT_EQ(std::ranges::count(edram->words, 0x12345678), 64 * 64);
    }
    // The record may begin before the texture, so the distance in bytes is divided by 4 to get the
    // index of its first word. The value is opaque green, as drawn.
    EXPECT_EQ(resolved->words[(frame.address - resolved->address) / 4], 0xFF00FF00);
    // The vertices went to the GPU in the frame before, yet the trace must contain them to be
    // playable by itself.
    EXPECT_TRUE(find_read(vertices.address) != records.end()) << "uploaded before the trace";
  }
}

// The folder outlives both runs: the first fills it with its pipelines and the second begins with
// them.
TEST(D3D12CommandProcessor, WithStoredPipelinesTheFirstFrameIsWhole) {
  testing::TempFolder folder;
  for (const bool is_second_run : {false, true}) {
    TestBackend gpu(
        {.bindless = false, .pipeline_creation = BackendOptions::Creation::kInBackground});
    // Blocks so that the stored pipelines are loaded before the first draw asks for one.
    gpu.graphics().InitializeShaderStorage(folder.path(), 1, /*blocking=*/true);
    const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
    gpu.Run(BeginScene(gpu.arena())
                .LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(1))
                .Set(gpu.arena().PutTexture({}, std::vector{0xFF123456u}), 1)
                .DrawVertices(Box({0, 0, 64, 64}, {}), kBoxes)
                .Resolve(frame)
                .Swap(frame));
    gpu.Settle();
    // In the first run the pipeline is still being made in the background when the draw comes, so
    // the image may lack the box and is not checked.
    if (is_second_run) {
      EXPECT_TRUE(testing::AllElementsAre(gpu.Presented().pixels, 0xFF123456));
    }
  }
}

TEST(D3D12CommandProcessor, AnAnalysisToolTakesTheFrameInsteadOfATrace) {
  testing::TempFolder folder;
  TestBackend gpu({.faults = {.has_graphics_analysis = true}});
  const cmd::Texture frame = gpu.arena().Allocate({.width = 8, .height = 8});
  gpu.backend().RequestFrameTrace(folder.path());
  // The first swap begins the requested capture and the second ends it, which gives exactly one.
  gpu.Run(gpu.NewStream().Swap(frame).Swap(frame));
  EXPECT_EQ(compat::GraphicsAnalysisCaptures().ended, 1);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(D3D12CommandProcessorDeathTest, ARemovedDeviceEndsTheProcess) {
  // Runs the death test in a newly started process, because a fork of one with running threads is
  // unreliable.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto lose_device = [] {
    TestBackend gpu;
    // EXPECT_DEATH matches what the child writes to stderr, so the log has to go there.
    AddSinkToCategory(log::gpu_category(), std::make_shared<spdlog::sinks::stderr_sink_mt>());
    // One of the two operations has completed, so the one at index 1, type 5, must be marked as
    // the fault.
    compat::RemoveDevices(
        {.reason = DXGI_ERROR_DEVICE_RESET, .breadcrumbs = {4, 5}, .completed_breadcrumbs = 1});
    gpu.Run(BeginScene(gpu.arena()));
  };
  EXPECT_DEATH(lose_device(), "DEVICE_RESET.*op type 5 <-- FAULT.*Graphics device lost");
}

}  // namespace
}  // namespace orvane::graphics::d3d12
