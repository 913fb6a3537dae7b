// How the cache comes to hold what earlier runs have stored.
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/pipeline/pipeline_cache.h>
#include <orvane/platform/clock.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <set>
#include <unordered_set>

#include "creation_queue.h"
#include "describe_draw.h"
#include "shader_library.h"
#include "shader_storage.h"

namespace orvane::graphics::d3d12 {
namespace {

// Modifications by shader. One that is meant for the other stage would be nonsense to translate.
using NeededTranslations = std::map<std::pair<uint64_t, ShaderType>, std::set<uint64_t>>;

// Sets drop duplicates: three descriptions that use one vertex shader with modifications 1, 1 and
// 2 leave {1, 2} to translate. A pixel hash of 0 stands for no pixel shader and adds nothing.
NeededTranslations FindNeededTranslations(std::span<const PipelineDescription> descriptions) {
  NeededTranslations needed;
  for (const PipelineDescription& description : descriptions) {
    needed[{description.vertex_hash, ShaderType::kVertex}].insert(description.vertex_modification);
    if (!description.pixel_hash) continue;
    needed[{description.pixel_hash, ShaderType::kPixel}].insert(description.pixel_modification);
  }
  return needed;
}

// No hash covers a record's stage, and microcode keeps the stage that it is first loaded for: a
// wrong one would cost the game its draws with that shader in every run.
bool IsNeededOnlyInOtherStage(const NeededTranslations& needed, uint64_t hash, ShaderType type) {
  const ShaderType other = type == ShaderType::kVertex ? ShaderType::kPixel : ShaderType::kVertex;
  // A shader that both stages need, or neither, is let through with the type of its record.
  return needed.contains({hash, other}) && !needed.contains({hash, type});
}

// Shares the shaders out among all processors. Each shader goes to one thread.
class TranslationJob {
 public:
  // The library, the host and the array behind the span are referred to, not copied, and must
  // outlive the job.
  TranslationJob(ShaderLibrary& library, const PipelineHost& host, std::span<Shader* const> shaders,
                 NeededTranslations needed)
      : library_(library), host_(host), shaders_(shaders), needed_(std::move(needed)) {}

  // Returns the translations that have failed.
  std::vector<Shader::Translation*> Run() {
    std::vector<std::unique_ptr<CacheThread>> helpers;
    // The calling thread works too and is counted as one: 3 shaders on 8 processors start 2
    // helpers, and 0 or 1 shaders start none.
    while (helpers.size() + 1 < std::min<size_t>(shaders_.size(), CountProcessors())) {
      helpers.push_back(CacheThread::Start("Shader Translation", [this] { Work(); }));
    }
    Work();
    // The next line reads failed_ without its lock, so it relies on the helpers having ended here.
    helpers.clear();
    return std::move(failed_);
  }

 private:
  // Every thread has its own tools and disassembly buffer, so what the threads share is the
  // counter, the library and the list of failures.
  void Work() {
    TranslationTools tools(host_);
    if (library_.has_dxil_tools()) tools.CreateDxilTools(host_);
    StringBuffer disassembly;
    // The atomic increment hands each index to one thread. Threads that find no more work push the
    // counter past the end, which just ends their loops.
    for (size_t i = next_++; i < shaders_.size(); i = next_++) {
      shaders_[i]->AnalyzeUcode(disassembly);
      Translate(tools, *shaders_[i]);
    }
  }

  void Translate(TranslationTools& tools, Shader& shader) {
    const auto needed = needed_.find({shader.ucode_hash(), shader.type()});
    // A shader that no description asks for has been analysed but isn't translated until a draw
    // needs it.
    if (needed == needed_.end()) return;
    for (const uint64_t modification : needed->second) {
      bool is_new = false;
      Shader::Translation& translation = *shader.GetOrCreateTranslation(modification, &is_new);
      // An existing translation is skipped even if it is invalid, so an earlier failure isn't
      // repeated.
      if (translation.is_translated() || library_.TranslateAnalyzedShader(tools, translation)) {
        continue;
      }
      // A pipeline may refer to one that was there before.
      if (!is_new) continue;
      std::lock_guard guard(failed_lock_);
      failed_.push_back(&translation);
    }
  }

  ShaderLibrary& library_;
  const PipelineHost& host_;
  const std::span<Shader* const> shaders_;
  const NeededTranslations needed_;
  std::atomic<size_t> next_ = 0;

  std::mutex failed_lock_;
  std::vector<Shader::Translation*> failed_;
};

// Null covers every reason not to use the shader: it is absent, belongs to the other stage, lacks
// this modification, or was translated without success. The type is compared because the hash says
// nothing about the stage.
Shader::Translation* FindValidTranslation(const ShaderLibrary& library, ShaderType type,
                                          uint64_t hash, uint64_t modification) {
  const Shader* shader = library.Find(hash);
  if (!shader || shader->type() != type) return nullptr;
  Shader::Translation* translation = shader->GetTranslation(modification);
  return translation && translation->is_translated() && translation->is_valid() ? translation
                                                                                : nullptr;
}

// A stored description comes without the draw's colour mask, so its used targets stand in when
// MakePipeline sets the priority. Targets 0 and 2 give 0b101.
uint32_t FindUsedTargets(const PipelineDescription& description) {
  uint32_t targets = 0;
  for (uint32_t i = 0; i < description.render_targets.size(); ++i) {
    targets |= uint32_t{description.render_targets[i].is_used} << i;
  }
  return targets;
}

}  // namespace

void PipelineCache::InitializeShaderStorage(const std::filesystem::path& cache_root,
                                            uint32_t title_id, bool blocking) {
  // Loading wants the shaders to itself.
  creation_queue_->Finish();
  ShutdownShaderStorage();
  // Without storage the cache still works; draws then create everything themselves.
  if (!storage_->Open(cache_root, title_id, host_.uses_interlock)) return;
  // Pipelines are read before shaders, because they tell which modifications to translate and
  // which stage a shader belongs to. Descriptions that no draw could produce are dropped before
  // they can ask for anything.
  std::vector<PipelineDescription> descriptions = storage_->ReadPipelines();
  std::erase_if(descriptions, std::not_fn(CouldComeFromDraw));
  LoadStoredShaders(descriptions);
  // Both reads are over by now. It also comes before the pipelines are created, since Prepare adds
  // their shaders to the storage.
  storage_->StartWriting();
  if (!descriptions.empty()) CreateStoredPipelines(descriptions, blocking);
}

void PipelineCache::ShutdownShaderStorage() {
  storage_->Close();
}

void PipelineCache::LoadStoredShaders(std::span<const PipelineDescription> descriptions) {
  const uint64_t start = Clock::QueryHostUptimeMillis();
  NeededTranslations needed = FindNeededTranslations(descriptions);
  // Only these may go again; the command processor may hold any other.
  std::unordered_set<uint64_t> new_shaders;
  const auto stored = storage_->ReadShaders(
      [&](ShaderType type, std::span<const uint32_t> microcode, uint64_t hash) -> Shader* {
        if (IsNeededOnlyInOtherStage(needed, hash, type)) return nullptr;
        // This must come before Load, after which the shader would be found in any case.
        if (!shaders_->Find(hash)) new_shaders.insert(hash);
        return &shaders_->Load(type, microcode, hash);
      });
  if (!stored) return;

  TranslationJob job(*shaders_, host_, *stored, std::move(needed));
  // A shader with two failed modifications loses one per turn and is removed on the second, when
  // it has no translations left. Removing it sooner would leave a later entry of the list pointing
  // at freed memory.
  for (const Shader::Translation* failed : job.Run()) {
    Shader& shader = failed->shader();
    shader.DestroyTranslation(failed->modification());
    if (shader.translations().empty() && new_shaders.contains(shader.ucode_hash())) {
      shaders_->Remove(shader.ucode_hash());
    }
  }
  log::Info(log::gpu_category(), "Translated {} shaders from the storage in {} milliseconds",
            stored->size(), Clock::QueryHostUptimeMillis() - start);
}

void PipelineCache::CreateStoredPipelines(std::span<const PipelineDescription> descriptions,
                                          bool blocking) {
  const uint64_t start = Clock::QueryHostUptimeMillis();
  const size_t usual_thread_count = creation_queue_->thread_count();
  // This thread is one of those that work.
  const size_t worker_count = std::min<size_t>(descriptions.size(), CountProcessors());
  creation_queue_->SetThreadCount(std::max(usual_thread_count, worker_count - 1));

  size_t count = 0;
  for (const PipelineDescription& description : descriptions) {
    // Skips duplicates in the storage as well as pipelines that draws have already made.
    if (FindPipeline(description)) continue;
    Shader::Translation* const vertex = FindValidTranslation(
        *shaders_, ShaderType::kVertex, description.vertex_hash, description.vertex_modification);
    Shader::Translation* const pixel = FindValidTranslation(
        *shaders_, ShaderType::kPixel, description.pixel_hash, description.pixel_modification);
    // A missing pixel translation is fine if the description has no pixel shader, but otherwise
    // the pipeline would draw something else.
    if (!vertex || (description.pixel_hash && !pixel)) continue;
    // The description isn't added to the storage as AddPipeline would do, because it has just come
    // from there.
    creation_queue_->Push(
        Keep(MakePipeline(description, *vertex, pixel, FindUsedTargets(description))));
    ++count;
  }

  // This thread creates pipelines until the queue is empty. Other threads may still have some in
  // hand, and Finish waits for those when the caller wants to block.
  creation_queue_->DrainCreationQueue();
  creation_queue_->SetThreadCount(usual_thread_count);
  if (blocking) creation_queue_->Finish();
  log::Info(log::gpu_category(),
            "Created {} graphics pipelines (not including reading the descriptions) from the "
            "storage in {} milliseconds",
            count, Clock::QueryHostUptimeMillis() - start);
}

}  // namespace orvane::graphics::d3d12
