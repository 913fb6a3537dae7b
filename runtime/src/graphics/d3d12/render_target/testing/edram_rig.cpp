/*
 * Drives the real backend in tests of the EDRAM: it fills the EDRAM from a snapshot, claims parts
 * of it for render targets and reads back either its words or resolved memory. Streams set the
 * guest's state first, and cache updates then act on it. Work on the backend is passed to the GPU
 * thread, mostly through Record, which also begins a submission. The free functions build shaders
 * and draws for such streams, and Dice picks random contents, areas and samples.
 */
#include "edram_rig.h"

#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/services/testing/test_services.h"
#include "graphics/d3d12/texture/testing/scaled_memory.h"
#include "graphics/pipeline/shader/testing/analyzed_shader.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/testing/trace_reader.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::d3d12 {

namespace {

// Resolved data is fetched by DownloadResolved instead, when a test asks for it.
BackendOptions WithoutReadback(BackendOptions options) {
  options.has_presenter = false;
  options.settings.emplace_back("readback_resolve", "none");
  return options;
}

}  // namespace

EdramRig::EdramRig(BackendOptions options) : TestBackend(WithoutReadback(std::move(options))) {}

D3D12RenderTargetCache& EdramRig::cache() {
  return *backend().caches().render_targets;
}

// A failed assertion leaves only the inner function, so `function` is skipped and the caller goes
// on. Callers therefore start from a result that means failure, such as false or no bytes. They
// read it right afterwards, so OnGpuThread must have finished by then.
void EdramRig::Record(const std::function<void()>& function) {
  OnGpuThread([&] {
    ASSERT_TRUE(backend().BeginSubmission(true));
    function();
  });
}

cmd::Stream EdramRig::NewDrawing() {
  cmd::Stream stream = NewStream();
  stream.Set(cmd::Target{}).Set(cmd::Scissor{}).Set(cmd::PixelCoordinates{});
  stream.LoadShaders(cmd::PlainVertexShader(), ConstantsPixelShader());
  stream.Set(cmd::ColorMask{0xF});
  return stream;
}

bool EdramRig::Update(uint32_t depth_control, uint32_t color_mask) {
  // Has no microcode and is made once, at the first call.
  static const AnalyzedShader vertex_shader(ShaderType::kVertex, {});
  return cache().Update(true, depth_control, color_mask, vertex_shader);
}

bool EdramRig::Claim(const ModelTarget& target, DepthRenderTargetFormat depth_format,
                     int32_t rows) {
  cmd::Stream stream = NewStream();
  stream.Set(cmd::Target{.width = 8192, .height = 8192, .depth_base = 0})
      .Set(cmd::Scissor{{0, 0, 8192, rows}});
  // The stream has to run before the update, which is given only the depth control and the mask
  // and needs the target already set. SetTarget comes last, so it replaces the depth base of 0 for
  // a depth target.
  Run(SetTarget(stream, target, depth_format));
  bool is_done = false;
  // Color is claimed with a mask and no depth control, depth the other way round, so that one kind
  // of target is in use at a time.
  Record([&] { is_done = target.color ? Update(0, 0xF) : Update(1, 0); });
  return is_done;
}

void EdramRig::RestoreSnapshot(const std::vector<uint32_t>& words) {
  // No length is passed, so the vector must hold a whole snapshot.
  OnGpuThread([&] { backend().RestoreEdramSnapshot(words.data()); });
}

std::vector<uint32_t> EdramRig::DownloadSnapshot() {
  const testing::TempFolder folder;
  Record([&] {
    ASSERT_TRUE(processor().trace_writer().Open(folder / "trace", 0));
    // The words take the way of a trace: the copy is submitted, the wait lets the GPU finish it,
    // and only then can the data be written to the file. The file is closed before it is read
    // below.
    if (cache().InitializeTraceSubmitDownloads()) {
      backend().AwaitAllQueueOperationsCompletion();
      cache().InitializeTraceCompleteDownloads();
    }
    processor().trace_writer().Close();
  });
  const std::vector<cmd::TraceRecord> records = cmd::ReadTraceFile(folder / "trace");
  // Without a record, as after a failed download, the result is empty.
  return records.empty() ? std::vector<uint32_t>() : records.front().words;
}

ResolvedMemory EdramRig::DownloadResolved(uint32_t address, uint32_t length) {
  // The bytes start at this address and carry the layout's scale, which is what ReadTexel needs to
  // find a texel in them.
  ResolvedMemory memory = {address, layout()};
  Record([&] {
    if (!cache().IsDrawResolutionScaled()) {
      D3D12SharedMemory& shared = *backend().caches().shared_memory;
      ASSERT_TRUE(shared.RequestRange(address, length));
      shared.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
      memory.bytes = DownloadBuffer(backend(), shared.GetBuffer(), address, length);
      return;
    }
    D3D12TextureCache& textures = *backend().caches().textures;
    // The order matters: the memory has to exist before a window onto it is selected, and both the
    // transition and current_range refer to the selected one. Its length is that of the scaled
    // data, not of the guest's.
    ASSERT_TRUE(textures.EnsureScaledResolveMemoryCommitted(address, length));
    ASSERT_TRUE(textures.SelectScaledResolveWindow(address, length));
    textures.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_COPY_SOURCE);
    const auto range = ScaledMemoryOf(textures).current_range();
    memory.bytes = DownloadBuffer(backend(), range.window, range.offset, range.length);
  });
  return memory;
}

cmd::Words ConstantsPixelShader() {
  using namespace ucode;
  // Colors come from constants 0 and 1, so a test can change them without another shader.
  return Program(
      {Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), C(0)), Move(Color(1), C(1))})});
}

cmd::Stream& DrawBox(cmd::Stream& stream, const cmd::Rectangle& area, float depth, float slope) {
  const auto corner = [&](int32_t x, int32_t y) {
    // Depth grows by the slope for each pixel to the right or down, which makes one plane of both
    // triangles. From 0.25 with a slope of 0.001, a box of 100 by 50 ends at 0.4.
    const float z = depth + slope * static_cast<float>(x - area.left + y - area.top);
    return cmd::Vertex{{static_cast<float>(x), static_cast<float>(y), z, 1}};
  };
  return stream.DrawVertices({corner(area.left, area.top), corner(area.right, area.top),
                              corner(area.left, area.bottom), corner(area.right, area.bottom)},
                             xenos::PrimitiveType::kTriangleStrip);
}

cmd::Stream& SetTarget(cmd::Stream& stream, const ModelTarget& target,
                       DepthRenderTargetFormat depth_format) {
  stream.Set(target.surface);
  // The depth format has no effect for a color target.
  return target.color ? stream.Set(cmd::ColorTarget{.base = target.base, .format = *target.color})
                      : stream.Set(cmd::DepthTarget{target.base, depth_format});
}

std::vector<uint32_t> Dice::Words(size_t count) {
  std::vector<uint32_t> words(count);
  std::ranges::generate(words, [&] { return Word(); });
  return words;
}

cmd::Rectangle Dice::Area(uint32_t width, uint32_t height, uint32_t unit) {
  const auto interval = [&](uint32_t size) {
    // The end lies at least one unit after the start, so no area is empty, and both are multiples
    // of the unit. For a size of 160 and a unit of 80, a first of 1 leaves only 80 to 160. The
    // size must be at least one unit.
    const uint32_t first = Below(size / unit), end = first + 1 + Below(size / unit - first);
    return std::pair(static_cast<int32_t>(first * unit), static_cast<int32_t>(end * unit));
  };
  const auto [left, right] = interval(width);
  const auto [top, bottom] = interval(height);
  return {left, top, right, bottom};
}

xenos::CopySampleSelect Dice::Samples(xenos::MsaaSamples msaa, bool may_average) {
  if (!may_average || msaa == xenos::MsaaSamples::k1X || Below(2)) {
    return xenos::CopySampleSelect{Below(GetSampleCount(msaa))};
  }
  // Averages start at 4. With 2X only 4 is possible, samples 0 and 1; with 4X it is 4, 5 or 6.
  return xenos::CopySampleSelect{4 + Below(msaa == xenos::MsaaSamples::k4X ? 3 : 1)};
}

}  // namespace orvane::graphics::d3d12
