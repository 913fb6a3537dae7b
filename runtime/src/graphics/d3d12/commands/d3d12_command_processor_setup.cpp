// What the backend consists of, in the order in which it is made and unmade.
#include <orvane/core/cvar.h>
#include <orvane/graphics/d3d12/commands/d3d12_command_processor.h>

#include <orvane/graphics/debug_markers.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/draw/draw_recorder.h"
#include "graphics/d3d12/commands/occlusion_queries.h"
#include "graphics/d3d12/commands/readback/memexport_readback.h"
#include "graphics/d3d12/commands/readback/resolve_readback.h"
#include "graphics/d3d12/commands/swap/swapper.h"
#include "graphics/d3d12/services/fail.h"

// Read once in each SetupContext. Turning it on is not enough by itself, as the device must also
// have resource binding tier 2.
ORVANE_CVAR(bool, d3d12_bindless, true, "GPU/D3D12", "Use bindless resources where available")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::graphics::d3d12 {
namespace {

// Returns the configured scale, reduced in place to what the device can do, and warns if either
// step had to change the request.
EdramLayout ChooseResolutionScale(const ui::d3d12::D3D12Provider& provider) {
  EdramLayout scale;
  const bool is_allowed = TextureCache::GetConfigDrawResolutionScale(scale.scale_x, scale.scale_y);
  // Called before either result is tested, because the clamping has to happen even when the
  // configured value was already refused.
  const bool is_supported = D3D12TextureCache::ClampDrawResolutionScaleToMaxSupported(
      scale.scale_x, scale.scale_y, provider);
  if (!is_allowed || !is_supported) {
    log::Warn(log::gpu_category(),
              "The requested draw resolution scale is not supported by the device or the emulator, "
              "reducing to {}x{}",
              scale.scale_x, scale.scale_y);
  }
  return scale;
}

// Gathers what the pipeline cache needs to know about the device and the other caches. The render
// target cache must be initialized by now, as the interlock choice and the target settings are
// read from it.
PipelineHost DescribePipelineHost(D3D12CommandServices& services, const Caches& caches) {
  const ui::d3d12::D3D12Provider& provider = services.GetD3D12Provider();
  return {.device = provider.GetDevice(),
          .vendor_id = provider.GetAdapterVendorID(),
          .bindless_resources_used = services.bindless_resources_used(),
          .has_graphics_debugger = provider.GetGraphicsAnalysis() != nullptr,
          .uses_interlock = caches.uses_interlock(),
          .targets = caches.render_targets->settings(),
          .root_signature =
              [&services](const DxbcShader& vertex, const DxbcShader* pixel, bool is_tessellated) {
                // The callback keeps a reference to the services, so the pipeline cache has to be
                // destroyed before they are shut down, as ShutdownContext does. The pixel shader
                // may be null.
                return services.GetRootSignature(&vertex, pixel, is_tessellated);
              },
          .disassemble = provider.GetD3DDisassemble(),
          .create_dxil_converter = provider.GetDxilconvCreateInstance(),
          .create_dxc_object = provider.GetDxcompilerCreateInstance()};
}

// Gives, for example, "Direct3D 12 - ROV 3x1", or just "Direct3D 12 - RTV/DSV" when the resolution
// is not scaled.
std::string Describe(const Caches& caches) {
  const EdramLayout& scale = caches.render_targets->edram_layout();
  return fmt::format("{} - {}{}", D3D12CommandProcessor::kBackendName,
                     caches.uses_interlock() ? "ROV" : "RTV/DSV",
                     caches.textures->IsDrawResolutionScaled()
                         ? fmt::format(" {}x{}", scale.scale_x, scale.scale_y)
                         : "");
}

}  // namespace

// The holder of the caches is made here, still empty, so that ShutdownContext can reach into it
// however early a set-up fails.
D3D12CommandProcessor::D3D12CommandProcessor(GraphicsSystem* graphics_system,
                                             system::KernelState* kernel_state)
    : CommandProcessor(graphics_system, kernel_state, "d3d12_readback_memexport"),
      caches_(std::make_unique<Caches>()) {}

// Defined here because deleting the owned parts needs their complete types, which this file
// includes.
D3D12CommandProcessor::~D3D12CommandProcessor() = default;

// Stops at the first part that can't be made and leaves the earlier ones in place; ShutdownContext
// then clears them, after which the set-up can be tried again.
bool D3D12CommandProcessor::SetupContext() {
  if (!CommandProcessor::SetupContext())
    return Fail("Failed to initialize base command processor context");
  auto& provider = static_cast<ui::d3d12::D3D12Provider&>(*graphics_system().provider());
  SetDebugMarkersEnabled(IsGpuDebugMarkersEnabled());
  // Decided once, before anything is made, since the submissions, the bindings and the texture
  // cache all have to agree on it.
  const bool bindless =
      cvars::d3d12_bindless() && provider.GetResourceBindingTier() >= D3D12_RESOURCE_BINDING_TIER_2;
  if (!SetupSubmissions(provider, bindless) || !CreateCaches()) return false;
  // These views are copied from the shared memory and the render target cache, so both must exist
  // first.
  if (bindless) WriteSystemViews();

  swapper_ = std::make_unique<Swapper>(*this, *caches_->textures, register_file(), gamma_ramps());
  if (!swapper_->Initialize()) return false;
  const EdramLayout& scale = caches_->render_targets->edram_layout();
  resolve_readback_ = std::make_unique<ResolveReadback>(*this, *caches_->shared_memory,
                                                        *caches_->textures, memory());
  memexport_readback_ =
      std::make_unique<MemexportReadback>(*this, *caches_->shared_memory, memory());
  // One guest pixel covers this many host pixels: a scale of 2x2 gives 4. There is no result to
  // check, because a failure here only leads to fake sample counts and a warning.
  queries_ = std::make_unique<OcclusionQueries>(*this, scale.scale_x * scale.scale_y);
  // Made last, so that a non-null draws_ means that the whole set-up succeeded. ShutdownContext
  // relies on this, so a step that can fail must not be added after it.
  draws_ = std::make_unique<DrawRecorder>(*this, *caches_, register_file());
  SetBackendDescription(Describe(*caches_));
  return true;
}

// The order follows the dependencies: later caches take references to earlier ones, and the
// bindings need an answer that only the render target cache can give.
bool D3D12CommandProcessor::CreateCaches() {
  // These names refer to the members of Caches themselves, so the assignments below fill *caches_.
  // They are bound by position and must keep the order of the members' declaration.
  auto& [shared_memory, render_targets, primitives, textures, pipelines] = *caches_;
  const auto [scale_x, scale_y] = ChooseResolutionScale(GetD3D12Provider());

  shared_memory = std::make_unique<D3D12SharedMemory>(*this, memory(), trace_writer());
  if (!shared_memory->Initialize()) return Fail("Failed to initialize shared memory");
  render_targets = std::make_unique<D3D12RenderTargetCache>(
      register_file(), memory(), trace_writer(), scale_x, scale_y, *this);
  if (!render_targets->Initialize()) return Fail("Failed to initialize the render target cache");
  // Has to wait for the render target cache, which settles whether the interlock path is used. It
  // logs its own failures, so no line is added here.
  if (!SetupBindings(caches_->uses_interlock())) return false;
  primitives = std::make_unique<D3D12PrimitiveProcessor>(register_file(), memory(), trace_writer(),
                                                         *shared_memory, *this);
  if (!primitives->Initialize())
    return Fail("Failed to initialize the geometric primitive processor");
  // Creation and initialization are one step here, and null means that either failed.
  textures = D3D12TextureCache::Create(register_file(), *shared_memory, scale_x, scale_y, *this,
                                       bindless_resources_used());
  if (!textures) return Fail("Failed to initialize the texture cache");
  pipelines =
      std::make_unique<PipelineCache>(register_file(), DescribePipelineHost(*this, *caches_));
  // Fail logs and returns false, so it is reached only when Initialize fails, and the result is
  // that of Initialize.
  return pipelines->Initialize() || Fail("Failed to initialize the graphics pipeline cache");
}

// Fills the fixed places that bindless shaders use for the shared memory and the EDRAM. It is
// called once per set-up, so the views must stay valid until the shut-down.
void D3D12CommandProcessor::WriteSystemViews() {
  const D3D12SharedMemory& shared_memory = *caches_->shared_memory;
  const D3D12RenderTargetCache& render_targets = *caches_->render_targets;
  const auto place = [this](SystemBindlessView view) {
    return GetSystemBindlessViewHandlePair(view).cpu;
  };
  shared_memory.CopyRawSrvDescriptor(place(SystemBindlessView::kSharedMemoryRawSrv));
  shared_memory.CopyRawUavDescriptor(place(SystemBindlessView::kSharedMemoryRawUav));
  render_targets.CopyEdramRawSrvDescriptor(place(SystemBindlessView::kEdramRawSrv));
  render_targets.CopyEdramRawUavDescriptor(place(SystemBindlessView::kEdramRawUav));
  // The typed views come in three element sizes, given as powers of two: 4, 8 and 16.
  for (const uint32_t size_log2 : {2u, 3u, 4u}) {
    shared_memory.CopyTypedSrvDescriptor(GetSharedMemoryUintSrvHandlePair(size_log2).cpu,
                                         size_log2);
    shared_memory.CopyTypedUavDescriptor(GetSharedMemoryUintUavHandlePair(size_log2).cpu,
                                         size_log2);
    render_targets.CopyEdramTypedSrvDescriptor(GetEdramUintSrvHandlePair(size_log2).cpu, size_log2);
    render_targets.CopyEdramTypedUavDescriptor(GetEdramUintUavHandlePair(size_log2).cpu, size_log2);
  }
}

// Also cleans up after a failed set-up: resetting a part that was never made does nothing.
void D3D12CommandProcessor::ShutdownContext() {
  // Nothing is recorded before the set-up has succeeded.
  if (draws_) AwaitAllQueueOperationsCompletion();
  // From here on, a caller asking for the description gets the bare name instead of the path and
  // scale of a backend that is being taken apart.
  SetBackendDescription(kBackendName);
  // The parts that use the caches go first, as they hold references into them.
  draws_.reset();
  queries_.reset();
  memexport_readback_.reset();
  resolve_readback_.reset();
  swapper_.reset();
  // Textures and primitives both refer to the shared memory, which is therefore the last of the
  // caches to go. The services follow, since all of the caches were built on them.
  caches_->textures.reset();
  caches_->pipelines.reset();
  caches_->primitives.reset();
  caches_->render_targets.reset();
  caches_->shared_memory.reset();
  ShutdownServices();
  CommandProcessor::ShutdownContext();
}

// Returns a copy made under the lock, so that the caller never holds a reference to a string that
// a set-up or shut-down may replace.
std::string D3D12CommandProcessor::GetBackendDescription() const {
  const std::lock_guard lock(description_mutex_);
  return description_;
}

void D3D12CommandProcessor::SetBackendDescription(std::string description) {
  const std::lock_guard lock(description_mutex_);
  description_ = std::move(description);
}

}  // namespace orvane::graphics::d3d12
