// The two files in which a title's shaders and pipelines outlast a run. Both only grow, record by
// record, and hold nothing of the host, so people share them. All numbers are little-endian.
//
//   TITLE.xsh                "BRSH", version; then: hash, word count and type, microcode
//   TITLE.PATH.d3d12.xpso    "BRPS", "DXRT" or "DXRO", version; then: hash, PipelineDescription
//
// A file with another header is begun again. One with a damaged record is cut off before it. The
// title may run twice at a time, so all of this happens under the folder's lock.
//
// The pipeline cache owns the storage, and opens, reads and closes it on "GPU Commands". Any thread
// may add to it; "D3D12 Storage writer" does the writing.
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline_description.h>
#include <orvane/graphics/pipeline/shader/shader.h>

#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_set>
#include <vector>

#include "cache_thread.h"

namespace orvane::graphics::d3d12 {

class ShaderStorage {
 public:
  ~ShaderStorage() { Close(); }

  // To be called in this order on a closed storage, which is open to additions after the last.
  bool Open(const std::filesystem::path& cache_root, uint32_t title_id, bool uses_interlock);
  std::vector<PipelineDescription> ReadPipelines();
  // `load` gets the microcode in the guest's byte order, and gives null to pass a record over.
  // Returns each shader once, and nothing for a file that is new.
  using LoadShader = std::function<Shader*(ShaderType, std::span<const uint32_t>, uint64_t hash)>;
  std::optional<std::vector<Shader*>> ReadShaders(const LoadShader& load);
  void StartWriting();

  // Writes what is still queued.
  void Close();

  // Nothing happens for what the files hold already, or while they are closed. Shaders have to
  // live until Close.
  void Add(Shader& shader);
  void Add(const PipelineDescription& description);
  // What has been added so far is written soon, and need not wait for Close.
  void RequestFlush();

 private:
  struct CloseFile {
    void operator()(FILE* file) const { std::fclose(file); }
  };
  using File = std::unique_ptr<FILE, CloseFile>;

  struct Additions {
    std::vector<const Shader*> shaders;
    std::vector<PipelineDescription> pipelines;
  };

  // False for a shader that the file has. Else it counts as being there from now on.
  bool Claim(Shader& shader) const;
  void StorageWriteThread();
  // Leaves out what there is no room for.
  void Write(Additions& additions) const;

  std::filesystem::path folder_;
  // The writer's alone while there is one.
  File shader_file_;
  File pipeline_file_;
  bool uses_interlock_ = false;
  std::unique_ptr<CacheThread> writer_;
  std::atomic<bool> needs_flush_ = false;

  std::mutex lock_;
  std::condition_variable has_work_;
  bool is_writing_ = false;
  uint32_t epoch_ = 0;  // counts the openings of the shader file
  std::unordered_set<uint64_t> stored_pipelines_;
  Additions queued_;
  bool wants_flush_ = false;
};

}  // namespace orvane::graphics::d3d12
