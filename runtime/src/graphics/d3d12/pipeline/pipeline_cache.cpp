/*
 * Finds or creates the host pipeline for each draw. ConfigurePipeline turns the request and the
 * registers into a description, compares it with the current pipeline's, then searches the map,
 * and adds a pipeline if both miss. A synchronous pipeline is translated and given its state
 * before it is kept; an asynchronous one is kept and returned without a state, and a creation
 * thread later takes it through the same Prepare and CreateState. The state is stored last, so
 * whoever sees it can rely on the rest of the pipeline.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/pipeline/pipeline_cache.h>
#include <orvane/graphics/flags.h>

#include <algorithm>

#include "creation_queue.h"
#include "describe_draw.h"
#include "pipeline_state.h"
#include "shader_library.h"
#include "shader_storage.h"
#include "shaders/geometry_shader.h"

ORVANE_CVAR(int32_t, d3d12_pipeline_creation_threads, -1, "GPU/D3D12",
            "Number of pipeline creation threads (-1 for auto)")
    .range(-1, 32)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, d3d12_async_pipeline_wait_at_submission, false, "GPU/D3D12",
            "Wait for background pipeline creation at each submission")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::graphics::d3d12 {
namespace {

// A negative setting takes three quarters of the processors: 8 give 6, while 1 gives 0, which is
// raised to 1. A setting of 0 stays 0, and ConfigurePipeline then creates everything
// synchronously.
uint32_t ChooseCreationThreadCount() {
  const uint32_t processors = CountProcessors();
  const int32_t wanted = cvars::d3d12_pipeline_creation_threads();
  return wanted < 0 ? std::max(processors * 3 / 4, 1u)
                    : std::min(static_cast<uint32_t>(wanted), processors);
}

// The mask has four bits per target, and one of them is enough to count: 0x00F1 gives 0b0011.
uint32_t FindWrittenTargets(uint32_t color_mask) {
  uint32_t targets = 0;
  for (uint32_t i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    if (color_mask >> (4 * i) & 0b1111) targets |= 1u << i;
  }
  return targets;
}

}  // namespace

// The library and the built-in shaders take host_, as the parameter has been moved from by then.
// The queue's callback holds this, so the cache must stay at its address.
PipelineCache::PipelineCache(const RegisterFile& registers, PipelineHost host)
    : registers_(registers),
      host_(std::move(host)),
      shaders_(std::make_unique<ShaderLibrary>(host_)),
      built_in_shaders_(std::make_unique<BuiltInShaders>(host_)),
      storage_(std::make_unique<ShaderStorage>()),
      creation_queue_(std::make_unique<CreationQueue>(
          [this](Pipeline& pipeline) { CreateQueuedPipeline(pipeline); })) {}

PipelineCache::~PipelineCache() {
  Shutdown();
}

bool PipelineCache::Initialize() {
  shaders_->Initialize();
  creation_queue_->SetThreadCount(ChooseCreationThreadCount());
  return true;
}

// The order matters. The queue stops first because its callback uses the pipelines, the shaders
// and the storage. Pipelines go before the geometry shaders and the shader library, since they
// point into both.
void PipelineCache::Shutdown() {
  creation_queue_->Shutdown();
  ShutdownShaderStorage();
  current_pipeline_ = nullptr;
  pipelines_.clear();
  geometry_shaders_.clear();
  shaders_->Shutdown();
}

D3D12Shader* PipelineCache::LoadShader(ShaderType type, const uint32_t* microcode,
                                       uint32_t dword_count) {
  const std::span words(microcode, dword_count);
  return &shaders_->Load(type, words, HashMicrocode(words));
}

void PipelineCache::AnalyzeShader(Shader& shader) {
  shaders_->Analyze(shader);
}

// The translator's defaults bring in the register count and the host shader type, and the fields
// taken from the registers are laid over them. The result is the key under which a shader holds
// this translation.
uint64_t PipelineCache::GetCurrentVertexShaderModification(const Shader& shader,
                                                           HostVertexShaderType host_type,
                                                           uint32_t interpolator_mask) const {
  const auto initial =
      VertexShaderModification::FromBits(shaders_->translator().GetDefaultVertexShaderModification(
          CountAddressableRegisters(registers_, shader), static_cast<uint32_t>(host_type)));
  return DescribeVertexShader(registers_, shader, initial, interpolator_mask).bits();
}

uint64_t PipelineCache::GetCurrentPixelShaderModification(
    const Shader& shader, uint32_t interpolator_mask, uint32_t parameter_interpolator,
    reg::DepthControl normalized_depth_control) const {
  const auto initial =
      PixelShaderModification::FromBits(shaders_->translator().GetDefaultPixelShaderModification(
          CountAddressableRegisters(registers_, shader)));
  return DescribePixelShader(registers_, host_, shader, initial, interpolator_mask,
                             parameter_interpolator, normalized_depth_control)
      .bits();
}

const Pipeline* PipelineCache::ConfigurePipeline(const PipelineRequest& request) {
  // Microcode keeps the stage that it was first loaded for, and would take the other stage's
  // modification for its own.
  if (!request.vertex->shader().is_vertex()) return nullptr;
  if (request.pixel && !request.pixel->shader().is_pixel()) return nullptr;

  // A draw without a pixel shader is created at once, and so is every draw when there are no
  // creation threads to serve the queue.
  const bool is_asynchronous =
      request.pixel && creation_queue_->thread_count() && cvars::async_shader_compilation();
  // A failed vertex translation ends a synchronous draw here. An asynchronous draw goes on and
  // gets its pipeline, which stays without a state. Validity says something just once the
  // translation is done, so is_translated is asked first.
  if (!is_asynchronous && request.vertex->is_translated() && !request.vertex->is_valid()) {
    return nullptr;
  }
  if (request.pixel && request.pixel->is_translated() && !request.pixel->is_valid()) return nullptr;

  const std::optional<PipelineDescription> description =
      DescribePipeline(registers_, host_, request);
  if (!description) return nullptr;
  // Draws in a row often share their state, and this spares them the search. A failed request
  // leaves current_pipeline_ as it was.
  if (current_pipeline_ && current_pipeline_->description == *description) return current_pipeline_;
  const Pipeline* pipeline = FindPipeline(*description);
  if (!pipeline) pipeline = AddPipeline(request, *description, is_asynchronous);
  if (pipeline) current_pipeline_ = pipeline;
  return pipeline;
}

// With the flag set, this blocks until the queue has been worked off, so pipelines of this
// submission are finished when it returns.
void PipelineCache::EndSubmission() {
  if (cvars::d3d12_async_pipeline_wait_at_submission()) creation_queue_->Finish();
  storage_->RequestFlush();
}

bool PipelineCache::IsCreatingPipelines() const {
  return creation_queue_->is_busy();
}

// Different descriptions can share a hash, so each candidate is compared in full.
Pipeline* PipelineCache::FindPipeline(const PipelineDescription& description) const {
  const auto [first, end] = pipelines_.equal_range(description.hash());
  const auto found = std::find_if(
      first, end, [&](const auto& entry) { return entry.second->description == description; });
  return found == end ? nullptr : found->second.get();
}

// Fills in what is known without translating: the root signature and the state are still missing.
// The caller owns the result until it is passed to Keep.
std::unique_ptr<Pipeline> PipelineCache::MakePipeline(const PipelineDescription& description,
                                                      Shader::Translation& vertex,
                                                      Shader::Translation* pixel,
                                                      uint32_t color_targets) {
  auto pipeline = std::make_unique<Pipeline>();
  pipeline->description = description;
  pipeline->vertex = &vertex;
  pipeline->pixel = pixel;
  pipeline->geometry_shader = GetOrGenerateGeometryShader(description);
  // What is missed most comes first: the main colour, then other colours, then depth.
  const uint32_t written =
      pixel ? pixel->shader().usage().color_targets_written & color_targets : 0;
  const bool writes_depth = pixel ? pixel->shader().usage().writes_depth : description.depth_write;
  // A shader that writes targets 0b0011 under enabled targets 0b0010 leaves 0b0010, which gives 2.
  // Without any colour, the depth flag itself becomes 1 or 0.
  pipeline->priority = written & 1 ? 3 : written ? 2 : writes_depth;
  return pipeline;
}

// The hash is read before the call, because the move could otherwise empty the pointer first. The
// pipeline itself stays at its address, so references to it outlast changes to the map.
Pipeline& PipelineCache::Keep(std::unique_ptr<Pipeline> pipeline) {
  const uint64_t hash = pipeline->description.hash();
  return *pipelines_.emplace(hash, std::move(pipeline))->second;
}

// If Prepare fails, nothing is kept, and later synchronous draws end at the translation checks of
// ConfigurePipeline. If just the state can't be created, the pipeline is kept without one, so that
// the next draw finds it and doesn't try again.
Pipeline* PipelineCache::AddPipeline(const PipelineRequest& request,
                                     const PipelineDescription& description, bool is_asynchronous) {
  // Here, so that other threads only ever read what the analysis found.
  AnalyzeShader(request.vertex->shader());
  if (request.pixel) AnalyzeShader(request.pixel->shader());

  std::unique_ptr<Pipeline> made = MakePipeline(description, *request.vertex, request.pixel,
                                                FindWrittenTargets(request.color_mask));
  if (!is_asynchronous) {
    if (!Prepare(*made, "Failed to translate the {} shader!")) return nullptr;
    CreateState(*made);
  }
  // The queue takes the pipeline by reference, so the map must own it before it is pushed. From
  // the push on, a creation thread may be writing to it.
  Pipeline& pipeline = Keep(std::move(made));
  if (is_asynchronous) creation_queue_->Push(pipeline);
  storage_->Add(description);
  return &pipeline;
}

std::span<const uint32_t> PipelineCache::GetOrGenerateGeometryShader(
    const PipelineDescription& description) {
  if (description.geometry_shader == GeometryShaderType::kNone) return {};
  const GeometryShaderKey key =
      MakeGeometryShaderKey(description.geometry_shader,
                            VertexShaderModification::FromBits(description.vertex_modification),
                            PixelShaderModification::FromBits(description.pixel_modification));
  // An empty vector marks a key that has just been added. Later pipelines with the same key share
  // the words, which the cache keeps owning.
  std::vector<uint32_t>& words = geometry_shaders_[key.bits()];
  if (words.empty()) GenerateGeometryShader(key, words);
  return words;
}

// Runs on the drawing thread or on a creation thread. A missing pixel shader counts as success,
// and a failed vertex shader spares the work on the pixel shader.
bool PipelineCache::Prepare(Pipeline& pipeline, std::string_view failure_format) {
  const auto translate = [&](Shader::Translation* translation, const char* stage) {
    if (!translation) return true;
    const ShaderLibrary::Result result = shaders_->TranslateQueuedShader(*translation);
    // A translation that had failed before gives another result, so each failure is logged once,
    // however many pipelines use the shader.
    if (result == ShaderLibrary::Result::kFailedNow) {
      log::Error(log::gpu_category(), "{}", fmt::format(fmt::runtime(failure_format), stage));
    }
    if (result != ShaderLibrary::Result::kValid) return false;
    // Shaders reach the storage after a valid translation, so those that fail aren't stored from
    // here.
    storage_->Add(translation->shader());
    return true;
  };
  if (!translate(pipeline.vertex, "vertex") || !translate(pipeline.pixel, "pixel")) return false;
  pipeline.root_signature = host_.root_signature(
      static_cast<const DxbcShader&>(pipeline.vertex->shader()),
      pipeline.pixel ? &static_cast<const DxbcShader&>(pipeline.pixel->shader()) : nullptr,
      pipeline.description.is_tessellated());
  return pipeline.root_signature != nullptr;
}

// The release store makes everything that Prepare wrote visible to a thread that loads the state
// with acquire. Fields written after it would have no such guarantee.
void PipelineCache::CreateState(Pipeline& pipeline) const {
  pipeline.state.store(CreateD3D12Pipeline(pipeline, host_, *built_in_shaders_),
                       std::memory_order_release);
}

// On failure the pipeline stays in the map with an empty state, and the queue isn't given it
// again.
void PipelineCache::CreateQueuedPipeline(Pipeline& pipeline) {
  if (Prepare(pipeline, "Failed to translate queued {} shader")) CreateState(pipeline);
}

}  // namespace orvane::graphics::d3d12
