/*
 * Keeps a title's guest shaders and pipeline descriptions in two files of appended records, for a
 * later run to load. The calls go in order: Open, the two reads, StartWriting, additions and flush
 * requests, Close. The reads change stored_pipelines_ and the shaders' epochs without taking
 * lock_, so they must be over before StartWriting. Add queues under lock_, and RequestFlush wakes
 * the writer thread, which moves the queue into its own list and has Write append it to the files.
 */
#include "shader_storage.h"

#include <compat/folder_lock.h>
#include <dxbc.h>
#include <orvane/core/log.h>
#include <orvane/platform/copy_and_swap.h>
#include <orvane/platform/filesystem.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <string>
#include <utility>

#include "shader_library.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::dxbc::FourCc;

// ExpectHeader compares these words exactly, so changing either one empties the files already in
// place.
constexpr std::array<uint32_t, 2> kShaderFileHeader = {FourCc('B', 'R', 'S', 'H'), 0x19122020};

constexpr std::array<uint32_t, 3> PipelineFileHeader(bool uses_interlock) {
  return {FourCc('B', 'R', 'P', 'S'), FourCc('D', 'X', 'R', uses_interlock ? 'O' : 'T'),
          0x26022620};
}

#pragma pack(push, 4)
// Stored byte for byte. The packing removes four bytes of tail padding, giving 8 + 4 = 12 instead
// of 16.
struct ShaderRecordHeader {
  uint64_t hash;
  uint32_t dword_count : 31;
  uint32_t is_pixel_shader : 1;
};
#pragma pack(pop)
static_assert(sizeof(ShaderRecordHeader) == 12);

struct StoredPipelineDescription {
  uint64_t hash;
  PipelineDescription description;
};
// Records are raw memory, so this size is part of the file format. A layout change that keeps 72
// bytes passes the check and still calls for a new file header.
static_assert(sizeof(StoredPipelineDescription) == 72);

template <typename T>
bool Read(FILE* file, T& value) {
  return std::fread(&value, sizeof value, 1, file) == 1;
}

template <typename T>
void Append(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

uint64_t SizeOf(FILE* file) {
  filesystem::Seek(file, 0, SEEK_END);
  return static_cast<uint64_t>(std::max<int64_t>(filesystem::Tell(file), 0));
}

// Also switches a stream from reading to writing.
void CutOff(FILE* file, uint64_t length) {
  filesystem::Seek(file, 0, SEEK_END);
  filesystem::TruncateStdioFile(file, length);
}

// All of the records or none: whatever follows half a record is lost. A file that has been empty,
// as on a full disk, gets its header first.
template <typename Header>
bool AppendRecords(FILE* file, const Header& header, std::string records) {
  // A failed write returns the file to this length. Empty records on a file that has its header
  // write nothing and succeed.
  const uint64_t size = SizeOf(file);
  if (size == 0) records.insert(0, reinterpret_cast<const char*>(&header), sizeof header);
  if (std::fwrite(records.data(), 1, records.size(), file) == records.size()) return true;
  CutOff(file, size);
  return false;
}

// Goes to the first record. False when the file had another header, and has only this one now.
template <typename Header>
bool ExpectHeader(FILE* file, const Header& expected) {
  Header found;
  if (filesystem::Seek(file, 0, SEEK_SET) && Read(file, found) && found == expected) return true;
  CutOff(file, 0);
  AppendRecords(file, expected, "");
  return false;
}

void LogDisabled(std::string_view action, const std::filesystem::path& path) {
  log::Error(log::gpu_category(), "Failed to {}, persistent shader storage will be disabled: {}",
             action, filesystem::PathToUtf8(path));
}

}  // namespace

bool ShaderStorage::Open(const std::filesystem::path& cache_root, uint32_t title_id,
                         bool uses_interlock) {
  const std::filesystem::path folder = cache_root / "shaders" / "shareable";
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) {
    LogDisabled("create the shareable shader storage directory", folder);
    return false;
  }

  const auto open = [&](const std::string& name, std::string_view action) {
    // Mode a+b creates a missing file, keeps the contents of an existing one, and puts writes at
    // the end wherever reading stopped.
    File file(filesystem::OpenFile(folder / name, "a+b"));
    if (file) {
      // A buffer would be written when it is full, in the middle of a record.
      std::setvbuf(file.get(), nullptr, _IONBF, 0);
    } else {
      LogDisabled(action, folder / name);
    }
    return file;
  };
  File pipelines =
      open(fmt::format("{:08X}.{}.d3d12.xpso", title_id, uses_interlock ? "rov" : "rtv"),
           "open the Direct3D 12 pipeline description storage file for writing");
  if (!pipelines) return false;
  shader_file_ =
      open(fmt::format("{:08X}.xsh", title_id), "open the guest shader storage file for writing");
  if (!shader_file_) return false;
  // Handed over once both files are open, so a failure above leaves pipeline_file_ as it was.
  pipeline_file_ = std::move(pipelines);
  uses_interlock_ = uses_interlock;
  folder_ = folder;
  // Shaders claimed for an earlier storage carry an older number, so they can be claimed and
  // written again for this one.
  ++epoch_;
  return true;
}

std::vector<PipelineDescription> ShaderStorage::ReadPipelines() {
  const compat::FolderLock lock(folder_);
  FILE* const file = pipeline_file_.get();
  const auto header = PipelineFileHeader(uses_interlock_);
  if (!ExpectHeader(file, header)) return {};
  std::vector<PipelineDescription> descriptions;
  StoredPipelineDescription record;
  // Reading ends at the first short or mismatching record, and CutOff drops it with whatever
  // follows. Three good records leave 12 + 3 * 72 = 228 bytes.
  while (Read(file, record) && record.hash == record.description.hash()) {
    descriptions.push_back(record.description);
    stored_pipelines_.insert(record.hash);
  }
  CutOff(file, sizeof header + descriptions.size() * sizeof record);
  return descriptions;
}

std::optional<std::vector<Shader*>> ShaderStorage::ReadShaders(const LoadShader& load) {
  const compat::FolderLock lock(folder_);
  FILE* const file = shader_file_.get();
  const uint64_t size = SizeOf(file);
  if (!ExpectHeader(file, kShaderFileHeader)) return std::nullopt;
  std::vector<Shader*> shaders;
  std::vector<uint32_t> microcode;
  uint64_t valid_length = sizeof kShaderFileHeader;
  ShaderRecordHeader record;
  while (Read(file, record)) {
    const size_t count = record.dword_count;
    const uint64_t end = valid_length + sizeof record + count * sizeof(uint32_t);
    // Checked before the resize, so a damaged count cannot ask for more memory than the file could
    // fill. A first record of 100 words ends at 8 + 12 + 400 = 420.
    if (end > size) break;
    microcode.resize(count);
    if (count && std::fread(microcode.data(), sizeof(uint32_t), count, file) != count) break;
    if (HashMicrocode(microcode) != record.hash) break;
    // Advanced before load is called, so a record whose shader is refused there stays in the file.
    // The buffer is reused for the next record, so the microcode passed to load is good for that
    // call alone.
    valid_length = end;
    Shader* const shader = load(record.is_pixel_shader ? ShaderType::kPixel : ShaderType::kVertex,
                                microcode, record.hash);
    // Claiming lists a shader once even if its record is repeated, and keeps Add from writing it
    // again.
    if (shader && Claim(*shader)) shaders.push_back(shader);
  }
  CutOff(file, valid_length);
  return shaders;
}

void ShaderStorage::StartWriting() {
  // The new thread blocks on this lock until is_writing_ is set. Otherwise it could find the flag
  // false and end at once.
  std::lock_guard guard(lock_);
  writer_ = CacheThread::Start("D3D12 Storage writer", [this] { StorageWriteThread(); });
  is_writing_ = writer_ != nullptr;
}

void ShaderStorage::Close() {
  {
    std::lock_guard guard(lock_);
    is_writing_ = false;
  }
  has_work_.notify_one();
  // The writer makes one last pass after is_writing_ goes false, so it has to be finished before
  // the files are closed.
  writer_.reset();
  shader_file_.reset();
  pipeline_file_.reset();
  stored_pipelines_.clear();
  needs_flush_ = false;
}

bool ShaderStorage::Claim(Shader& shader) const {
  if (shader.storage_epoch() == epoch_) return false;
  shader.set_storage_epoch(epoch_);
  return true;
}

void ShaderStorage::Add(Shader& shader) {
  std::lock_guard guard(lock_);
  // The flag is tested before claiming, or a shader dropped here would be marked as stored. The
  // queue holds a pointer, so the shader must live until the writer has saved it or Close has
  // returned.
  if (!is_writing_ || !Claim(shader)) return;
  queued_.shaders.push_back(&shader);
  needs_flush_ = true;
}

void ShaderStorage::Add(const PipelineDescription& description) {
  std::lock_guard guard(lock_);
  // One that was stored but could not be created comes up again in every run.
  if (!is_writing_ || !stored_pipelines_.insert(description.hash()).second) return;
  queued_.pipelines.push_back(description);
  needs_flush_ = true;
}

void ShaderStorage::RequestFlush() {
  // Returns without the lock when nothing was added since the last request. An addition that slips
  // in after the exchange sets the flag again, which costs an extra pass at worst.
  if (!needs_flush_.exchange(false)) return;
  std::lock_guard guard(lock_);
  wants_flush_ = true;
  has_work_.notify_one();
}

void ShaderStorage::StorageWriteThread() {
  Additions unsaved;
  for (bool is_last = false; !is_last;) {
    std::unique_lock guard(lock_);
    has_work_.wait(guard, [this] { return wants_flush_ || !is_writing_; });
    wants_flush_ = false;
    // Read under the same lock as the queue is taken, so the last pass gets whatever Add accepted
    // before Close. The file work then runs unlocked, and Add does not wait for the disk.
    is_last = !is_writing_;
    const Additions added = std::exchange(queued_, {});
    guard.unlock();
    std::ranges::copy(added.shaders, std::back_inserter(unsaved.shaders));
    std::ranges::copy(added.pipelines, std::back_inserter(unsaved.pipelines));
    // Write clears what reached the files. The rest stays in unsaved and is tried again on the
    // next pass.
    Write(unsaved);
  }
}

void ShaderStorage::Write(Additions& additions) const {
  std::string shaders, pipelines;
  for (const Shader* shader : additions.shaders) {
    const std::span<const uint32_t> words = shader->ucode_dwords();
    Append(shaders, ShaderRecordHeader{shader->ucode_hash(), static_cast<uint32_t>(words.size()),
                                       shader->is_pixel()});
    const size_t start = shaders.size();
    shaders.resize(start + words.size_bytes());
    // Puts the words back into the guest's byte order, in which ReadShaders hashes them. On a
    // little-endian host the word 0x01020304 is stored as the bytes 01 02 03 04.
    memory::CopyAndSwap32Unaligned(&shaders[start], words.data(), words.size());
  }
  for (const PipelineDescription& description : additions.pipelines) {
    Append(pipelines, StoredPipelineDescription{description.hash(), description});
  }
  const compat::FolderLock lock(folder_);
  // Each list is cleared on the success of its own file, so a failure of one does not make the
  // other's records be written twice.
  if (AppendRecords(shader_file_.get(), kShaderFileHeader, std::move(shaders))) {
    additions.shaders.clear();
  }
  if (AppendRecords(pipeline_file_.get(), PipelineFileHeader(uses_interlock_),
                    std::move(pipelines))) {
    additions.pipelines.clear();
  }
}

}  // namespace orvane::graphics::d3d12
