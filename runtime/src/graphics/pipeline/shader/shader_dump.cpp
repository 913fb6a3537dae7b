/*
 * Writes a shader's microcode, or one translation of it, into a folder as a binary and, where
 * there is disassembly, a text file next to it. Both dump methods let PrepareFolder make the
 * folder, build the names from the hash and return the two paths, with an empty path for what was
 * left out. WriteFile does not report a file it could not open, so a returned path is no proof
 * that the file exists.
 */
#include <fmt/format.h>
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/platform/filesystem.h>

#include <cstdio>
#include <mutex>
#include <optional>
#include <system_error>

namespace orvane::graphics {

namespace {

namespace fs = std::filesystem;

// The folder with its whole path, made if need be.
std::optional<fs::path> PrepareFolder(const fs::path& folder) {
  // An empty path joined with a file name is just that name, so the files land in the current
  // directory.
  if (folder.empty()) return folder;
  std::error_code error;
  const fs::path absolute = fs::absolute(folder, error);
  // The result is false for a folder that already exists, so only the error code tells a failure.
  if (!error) fs::create_directories(absolute, error);
  if (!error) return absolute;

  // Every shader comes by here.
  static std::mutex mutex;
  // Holds just the last folder that failed: failures of A, A, B, A give three lines in the log.
  static fs::path reported;
  const std::lock_guard lock(mutex);
  if (reported != folder) {
    reported = folder;
    log::Error(log::gpu_category(), "Cannot dump shaders to {}: {}", filesystem::PathToUtf8(folder),
               error.message());
  }
  return std::nullopt;
}

void WriteFile(const fs::path& path, std::string_view mode, const void* data, size_t size) {
  if (FILE* const file = filesystem::OpenFile(path, mode)) {
    std::fwrite(data, 1, size, file);
    std::fclose(file);
  }
}

const char* GetExtension(const Shader& shader) {
  return shader.is_vertex() ? "vert" : "frag";
}

}  // namespace

std::pair<fs::path, fs::path> Shader::DumpUcode(const fs::path& requested_folder) const {
  const std::optional<fs::path> folder = PrepareFolder(requested_folder);
  if (!folder) return {};
  const char* const extension = GetExtension(*this);
  const fs::path binary =
      *folder / fmt::format("shader_{:016X}.ucode.bin.{}", ucode_hash_, extension);
  WriteFile(binary, "wb", ucode_dwords_.data(), ucode_dwords_.size() * sizeof(uint32_t));
  if (!is_ucode_analyzed_) return {binary, {}};
  const fs::path text = *folder / fmt::format("shader_{:016X}.ucode.{}", ucode_hash_, extension);
  WriteFile(text, "w", ucode_disassembly_.data(), ucode_disassembly_.size());
  return {binary, text};
}

std::pair<fs::path, fs::path> Shader::Translation::Dump(const fs::path& requested_folder,
                                                        std::string_view prefix) const {
  // Checked before the folder is made, so an invalid translation leaves nothing on disk.
  if (!is_valid_) return {};
  const std::optional<fs::path> folder = PrepareFolder(requested_folder);
  if (!folder) return {};
  const char* const extension = GetExtension(shader_);
  // The modification is in the name so that translations of one shader do not overwrite each
  // other.
  const std::string name =
      fmt::format("shader_{:016X}_{:016X}.{}", shader_.ucode_hash(), modification_, prefix);
  const fs::path binary = *folder / fmt::format("{}.bin.{}", name, extension);
  WriteFile(binary, "wb", translated_binary_.data(), translated_binary_.size());
  if (host_disassembly_.empty()) return {binary, {}};
  const fs::path text = *folder / fmt::format("{}.{}", name, extension);
  WriteFile(text, "w", host_disassembly_.data(), host_disassembly_.size());
  return {binary, text};
}

}  // namespace orvane::graphics
