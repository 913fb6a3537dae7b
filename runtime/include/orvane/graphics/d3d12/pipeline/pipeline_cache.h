// Every guest shader that the backend has seen and every pipeline made of them, with the files that
// keep both from one run to the next. Nothing is forgotten before Shutdown.
//
// The command processor owns the cache and calls it on "GPU Commands" alone. The cache has threads
// of its own: "D3D12 Pipelines" translate and create in the background, "Shader Translation" help
// while the storage is loaded, "D3D12 Storage writer" appends to its files. A draw goes:
//
//   cache.AnalyzeShader(*vertex_shader);
//   PipelineRequest request = {
//       .vertex = vertex_shader->GetOrCreateTranslation(
//           cache.GetCurrentVertexShaderModification(*vertex_shader, host_type, interpolators)),
//       ...};
//   const Pipeline* pipeline = cache.ConfigurePipeline(request);
//   if (!pipeline) return false;
//   if (!pipeline->state.load(std::memory_order_acquire)) return true;  // not yet, or never
//   ... pipeline->root_signature ...
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline.h>
#include <orvane/graphics/d3d12/shader/d3d12_shader.h>
#include <orvane/graphics/registers/register_file.h>

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvane::graphics::d3d12 {

class BuiltInShaders;
class CreationQueue;
class ShaderLibrary;
class ShaderStorage;

class PipelineCache {
 public:
  PipelineCache(const RegisterFile& registers, PipelineHost host);
  ~PipelineCache();
  PipelineCache(const PipelineCache&) = delete;
  PipelineCache& operator=(const PipelineCache&) = delete;

  // Starts the creation threads. Always true.
  bool Initialize();
  // Ends all threads and frees all shaders and pipelines; those still queued are not created.
  void Shutdown();

  // Loads what earlier runs of the title have stored, and from then on stores what is new. When
  // blocking, every stored pipeline exists on return. A failure only leaves the storage off.
  void InitializeShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                               bool blocking);
  void ShutdownShaderStorage();

  // The microcode is in the guest's byte order. Equal microcode gives the same shader, of the type
  // that was asked for first.
  D3D12Shader* LoadShader(ShaderType type, const uint32_t* microcode, uint32_t dword_count);
  // Does nothing the second time.
  void AnalyzeShader(Shader& shader);

  // Which translation of an analysed shader the registers ask for.
  uint64_t GetCurrentVertexShaderModification(const Shader& shader, HostVertexShaderType host_type,
                                              uint32_t interpolator_mask) const;
  // A parameter interpolator above 15 stands for none.
  uint64_t GetCurrentPixelShaderModification(const Shader& shader, uint32_t interpolator_mask,
                                             uint32_t parameter_interpolator,
                                             reg::DepthControl normalized_depth_control) const;

  // Null when the draw cannot be made. The pipeline may be without a state; see there.
  const Pipeline* ConfigurePipeline(const PipelineRequest& request);

  // Has the storage flushed, and waits for queued pipelines where the user wants that.
  void EndSubmission();
  bool IsCreatingPipelines() const;

 private:
  Pipeline* FindPipeline(const PipelineDescription& description) const;
  // `color_targets` has a bit for each that may be written.
  std::unique_ptr<Pipeline> MakePipeline(const PipelineDescription& description,
                                         Shader::Translation& vertex, Shader::Translation* pixel,
                                         uint32_t color_targets);
  Pipeline& Keep(std::unique_ptr<Pipeline> pipeline);
  Pipeline* AddPipeline(const PipelineRequest& request, const PipelineDescription& description,
                        bool is_asynchronous);
  std::span<const uint32_t> GetOrGenerateGeometryShader(const PipelineDescription& description);

  // These may run on a creation thread. Preparing translates both shaders, has them stored and
  // finds the root signature; the format takes the name of the stage that failed.
  bool Prepare(Pipeline& pipeline, std::string_view failure_format);
  void CreateState(Pipeline& pipeline) const;
  void CreateQueuedPipeline(Pipeline& pipeline);

  // pipeline_cache_storage.cpp
  void LoadStoredShaders(std::span<const PipelineDescription> descriptions);
  void CreateStoredPipelines(std::span<const PipelineDescription> descriptions, bool blocking);

  const RegisterFile& registers_;
  const PipelineHost host_;
  const std::unique_ptr<ShaderLibrary> shaders_;
  const std::unique_ptr<const BuiltInShaders> built_in_shaders_;
  const std::unique_ptr<ShaderStorage> storage_;
  const std::unique_ptr<CreationQueue> creation_queue_;

  std::unordered_map<uint32_t, std::vector<uint32_t>> geometry_shaders_;    // by key
  std::unordered_multimap<uint64_t, std::unique_ptr<Pipeline>> pipelines_;  // by hash
  const Pipeline* current_pipeline_ = nullptr;
};

}  // namespace orvane::graphics::d3d12
