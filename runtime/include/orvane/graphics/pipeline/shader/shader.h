// One shader of the game: its microcode, what the analysis found out about it, and its
// translations, one for each host variant that draws ask for. The pipeline cache owns shaders and
// serialises analysis and the changes to the set of translations; everything else only reads.
#pragma once

#include <orvane/graphics/registers/microcode.h>

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace orvane::graphics {

struct TranslationError {
  bool is_fatal = false;
  std::string message;
};

struct VertexBinding {
  uint32_t binding_index = 0;   // Position in the sequence.
  uint32_t fetch_constant = 0;  // Slot, 0 to 95.
  uint32_t stride_words = 0;
  std::vector<VertexFetchRecord> attributes;
};

// One for each instruction that samples or asks; those of one fetch constant share an index.
struct TextureBinding {
  size_t binding_index = 0;
  uint32_t fetch_constant = 0;
  TextureFetchRecord fetch;
};

struct ConstantUsage {
  bool UsesFloat(uint32_t index) const { return float_bitmap[index / 64] >> (index % 64) & 1; }

  std::array<uint64_t, 4> float_bitmap{};
  uint32_t loop_bitmap = 0;
  std::array<uint32_t, 8> bool_bitmap{};
  std::array<uint32_t, 3> vertex_fetch_bitmap{};
  uint32_t float_count = 0;
  bool float_dynamic_addressing = false;  // Then all 256 count as used.
};

// Export data elements (eM0 is bit 0) around one control-flow instruction.
struct CfExportMarks {
  uint8_t export_data_before = 0;  // May have been written when it is reached.
  uint8_t export_data_by_exec = 0;
};

// What the analysis fills in.
struct ShaderUsage {
  std::vector<VertexBinding> vertex_bindings;
  std::vector<TextureBinding> texture_bindings;
  ConstantUsage constant_usage;
  std::set<uint32_t> labels;  // Control-flow indices that loops, calls and jumps name.
  uint32_t cf_pair_index_bound = 0;
  uint32_t register_static_address_bound = 0;
  uint32_t interpolators_written = 0;
  uint32_t point_outputs_written = 0;  // Point size, edge flag, vertex kill.
  uint32_t color_targets_written = 0;
  bool register_dynamic_addressing = false;
  bool kills_pixels = false;
  bool uses_texture_fetch_results = false;
  bool writes_depth = false;
  std::vector<CfExportMarks> cf_export_marks;  // Empty, or one per control-flow instruction.
  uint8_t export_data_written = 0;
  uint8_t export_data_written_before_end = 0;
  std::set<uint32_t> memexport_stream_constants;
};

class Shader {
 public:
  class Translation;

  // The words are copied; those of another byte order than the host's are swapped.
  Shader(ShaderType type, uint64_t ucode_hash, const uint32_t* ucode_dwords, size_t dword_count,
         std::endian source_endian = std::endian::native);
  virtual ~Shader();
  Shader(const Shader&) = delete;
  Shader& operator=(const Shader&) = delete;

  ShaderType type() const { return type_; }
  bool is_vertex() const { return type_ == ShaderType::kVertex; }
  bool is_pixel() const { return type_ == ShaderType::kPixel; }
  uint64_t ucode_hash() const { return ucode_hash_; }
  std::span<const uint32_t> ucode_dwords() const { return ucode_dwords_; }

  std::optional<MicrocodeSlot> GetSlot(uint32_t slot) const {
    return GetMicrocodeSlot(ucode_dwords_, slot);
  }

  // Fills the usage in, once. The buffer is scratch space and holds the disassembly afterwards.
  void AnalyzeUcode(StringBuffer& buffer);
  bool is_ucode_analyzed() const { return is_ucode_analyzed_; }
  const std::string& ucode_disassembly() const { return ucode_disassembly_; }
  const ShaderUsage& usage() const { return usage_; }

  // Which interpolators the pixel shader reads under these register values, without the one that
  // gets the pixel's position, which is returned apart (0xFFFFFFFF: none).
  uint32_t GetInterpolatorInputMask(uint32_t sq_program_cntl, uint32_t sq_context_misc,
                                    uint32_t& param_gen_interpolator) const;

  Translation* GetTranslation(uint64_t modification) const;
  Translation* GetOrCreateTranslation(uint64_t modification, bool* is_new = nullptr);
  void DestroyTranslation(uint64_t modification);
  const std::unordered_map<uint64_t, std::unique_ptr<Translation>>& translations() const {
    return translations_;
  }

  // Writes the microcode and its disassembly into the folder; returns the names of both files.
  std::pair<std::filesystem::path, std::filesystem::path> DumpUcode(
      const std::filesystem::path& folder) const;

  // The opening of the storage file in which the shader was last queued for writing.
  uint32_t storage_epoch() const { return storage_epoch_; }
  void set_storage_epoch(uint32_t epoch) { storage_epoch_ = epoch; }

 protected:
  virtual std::unique_ptr<Translation> CreateTranslationInstance(uint64_t modification);

  // The analysis, instruction by instruction.
  template <typename Record>
  void GatherControlFlowInformation(const Record& record);
  // False when some of them are not there.
  bool AnalyzeExecBlock(const ExecRecord& exec, MicrocodeSlot& last_full_vertex_fetch,
                        size_t& next_texture_binding_index, StringBuffer& buffer);
  void GatherVertexFetchInformation(const MicrocodeSlot& words,
                                    MicrocodeSlot& last_full_vertex_fetch, StringBuffer& buffer);
  void GatherTextureFetchInformation(const MicrocodeSlot& words, size_t& next_texture_binding_index,
                                     StringBuffer& buffer);
  void GatherAluInstructionInformation(const MicrocodeSlot& words, uint32_t exec_cf_index,
                                       StringBuffer& buffer);
  void GatherOperandInformation(const OperandRecord& operand);
  void GatherFetchResultInformation(const ResultRecord& result);
  void GatherAluResultInformation(const ResultRecord& result, uint32_t exec_cf_index);
  void GatherRegisterInformation(uint32_t index, AddressingMode addressing);
  void PropagateExportMarks();

  const ShaderType type_;
  std::vector<uint32_t> ucode_dwords_;  // In host byte order.
  const uint64_t ucode_hash_;
  bool is_ucode_analyzed_ = false;
  std::string ucode_disassembly_;
  ShaderUsage usage_;
  std::unordered_map<uint64_t, std::unique_ptr<Translation>> translations_;
  uint32_t storage_epoch_ = 0xFFFFFFFF;
};

// The shader for one host variant. Filled in once, by the translator.
class Shader::Translation {
 public:
  Translation(Shader& shader, uint64_t modification)
      : shader_(shader), modification_(modification) {}
  virtual ~Translation() = default;
  Translation(const Translation&) = delete;
  Translation& operator=(const Translation&) = delete;

  Shader& shader() const { return shader_; }
  uint64_t modification() const { return modification_; }

  // Everything else may be read, without a lock, once this is true.
  bool is_translated() const { return is_translated_.load(std::memory_order_acquire); }
  bool is_valid() const { return is_valid_; }
  const std::vector<TranslationError>& errors() const { return errors_; }
  const std::vector<uint8_t>& translated_binary() const { return translated_binary_; }
  std::string GetTranslatedBinaryString() const {
    return std::string(translated_binary_.begin(), translated_binary_.end());
  }
  const std::string& host_disassembly() const { return host_disassembly_; }

  // Writes a valid translation into the folder; returns the names of the binary and of the
  // disassembly.
  std::pair<std::filesystem::path, std::filesystem::path> Dump(const std::filesystem::path& folder,
                                                               std::string_view prefix) const;

 protected:
  friend class ShaderTranslator;

  Shader& shader_;
  const uint64_t modification_;
  bool is_valid_ = false;
  std::atomic<bool> is_translated_ = false;
  std::vector<TranslationError> errors_;
  std::vector<uint8_t> translated_binary_;
  std::string host_disassembly_;
};

// Which descriptor a texture binding of the translated shader wants. Hashed as it lies in memory.
struct HostTextureBinding {
  uint32_t bindless_descriptor_index;
  uint32_t fetch_constant;
  TextureDimension dimension;
  uint32_t is_signed;
};
static_assert(sizeof(HostTextureBinding) == 16);

struct HostSamplerBinding {
  uint32_t bindless_descriptor_index;
  uint32_t fetch_constant;
  TextureFilter mag_filter;
  TextureFilter min_filter;
  TextureFilter mip_filter;
  AnisoFilter aniso_filter;
};
static_assert(sizeof(HostSamplerBinding) == 24);

// A shader whose translations are Direct3D containers. The bindings are the same for all of them.
class DxbcShader : public Shader {
 public:
  using Shader::Shader;

  class DxbcTranslation : public Translation {
   public:
    using Translation::Translation;
  };

  const std::vector<HostTextureBinding>& host_texture_bindings() const {
    return host_texture_bindings_;
  }
  const std::vector<HostSamplerBinding>& host_sampler_bindings() const {
    return host_sampler_bindings_;
  }
  uint32_t used_texture_mask() const { return used_texture_mask_; }

 protected:
  friend class DxbcShaderTranslator;

  std::unique_ptr<Translation> CreateTranslationInstance(uint64_t modification) override;

  std::once_flag bindings_published_;  // By the first valid translation; the others wait for it.
  std::vector<HostTextureBinding> host_texture_bindings_;
  std::vector<HostSamplerBinding> host_sampler_bindings_;
  uint32_t used_texture_mask_ = 0;  // Bit per texture fetch constant.
};

}  // namespace orvane::graphics
