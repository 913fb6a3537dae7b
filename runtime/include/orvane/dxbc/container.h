// Puts a shader container together: header, chunks, checksum, and the contents of the chunks that
// describe the shader. Everything is appended to one array of words that belongs to the caller.
//
//   ContainerWriter container(words, 5);
//   container.BeginChunk(kChunkResourceDefinitions);
//   ...
//   container.EndChunk();
//   ...
//   container.Finish();
#pragma once

#include <orvane/dxbc/operand.h>

#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

namespace orvane::graphics::dxbc {

inline constexpr uint32_t kChunkResourceDefinitions = FourCc('R', 'D', 'E', 'F');
inline constexpr uint32_t kChunkInputSignature = FourCc('I', 'S', 'G', 'N');
inline constexpr uint32_t kChunkPatchConstantSignature = FourCc('P', 'C', 'S', 'G');
inline constexpr uint32_t kChunkOutputSignature = FourCc('O', 'S', 'G', 'N');
inline constexpr uint32_t kChunkOutputSignatureWithStreams = FourCc('O', 'S', 'G', '5');
inline constexpr uint32_t kChunkCode = FourCc('S', 'H', 'E', 'X');
inline constexpr uint32_t kChunkFeatures = FourCc('S', 'F', 'I', '0');
inline constexpr uint32_t kChunkStatistics = FourCc('S', 'T', 'A', 'T');

class ContainerWriter {
 public:
  // Empties `words`; its capacity stays.
  ContainerWriter(std::vector<uint32_t>& words, uint32_t chunk_count);

  void BeginChunk(uint32_t four_cc);
  void EndChunk();
  void Chunk(uint32_t four_cc, std::span<const uint32_t> contents);
  // All chunks are there: fills the header in, the checksum last.
  void Finish();

 private:
  std::vector<uint32_t>& words_;
  uint32_t chunk_count_;
  uint32_t chunks_written_ = 0;
  size_t chunk_start_ = 0;
};

// The code chunk begins with the version and its own length in words.
size_t BeginCode(std::vector<uint32_t>& words, ProgramType type);
void EndCode(std::vector<uint32_t>& words, size_t start);

// One element of a signature. The second mask tells what is read of an input and what is never
// written of an output.
struct SignatureElement {
  std::string_view name;
  uint32_t semantic_index = 0;
  SystemValue system_value = SystemValue::kUndefined;
  ComponentType component_type = ComponentType::kFloat32;
  uint32_t register_index = 0;
  uint32_t mask = 0b1111;
  uint32_t second_mask = 0;
};

inline constexpr uint32_t kNoRegister = 0xFFFFFFFF;

// The names follow the elements, each once.
void WriteSignature(std::vector<uint32_t>& words, std::span<const SignatureElement> elements,
                    bool has_streams = false);

// Resource definitions: what the shader calls its constants and resources.

enum class VariableClass : uint16_t { kScalar = 0, kVector = 1 };
enum class VariableType : uint16_t { kInt = 2, kFloat = 3, kUInt = 19 };

struct TypeDescription {
  std::string_view name;
  VariableClass variable_class = VariableClass::kScalar;
  VariableType type = VariableType::kFloat;
  uint16_t columns = 1;
  uint16_t elements = 0;  // 0: no array.

  bool operator==(const TypeDescription&) const = default;
};

struct VariableDescription {
  std::string_view name;
  uint32_t start = 0;  // In bytes, as the size.
  uint32_t size = 0;
  bool is_used = true;
  uint32_t type = 0;  // Index among the types.
};

struct ConstantBufferDescription {
  std::string_view name;
  uint32_t variable_count = 0;
  uint32_t first_variable = 0;  // Index among the variables.
  uint32_t size = 0;
};

enum class BindingType : uint32_t {
  kConstantBuffer = 0,
  kTexture = 2,
  kSampler = 3,
  kTypedUav = 4,
  kRawBuffer = 7,
  kRawUav = 8,
};

// How resource definitions number dimensions; the code's numbers differ.
enum class BindingDimension : uint32_t {
  kNone = 0,
  kBuffer = 1,
  kTexture2D = 4,
  kTexture2DArray = 5,
  kTexture2DMs = 6,
  kTexture3D = 8,
  kTextureCube = 9,
};

inline constexpr uint32_t kBindingUserPacked = 1;
// Two bits: one less than the number of components.
constexpr uint32_t BindingComponents(uint32_t count) {
  return (count - 1) << 2;
}

struct BindingDescription {
  std::string_view name;
  BindingType type = BindingType::kConstantBuffer;
  uint32_t return_type = 0;
  BindingDimension dimension = BindingDimension::kNone;
  uint32_t sample_count = 0;
  uint32_t bind_point = 0;
  uint32_t bind_count = 1;  // 0: no upper bound.
  uint32_t flags = 0;
  uint32_t space = 0;
  uint32_t id = 0;
};

inline constexpr uint32_t kCompiledForStrictFloats = 0x2500;
inline constexpr uint32_t kCompiledForUnboundedRanges = 0x100000;
inline constexpr uint32_t kCompiledForAllResourcesBound = 0x200000;

// Each name is written once, the first time it is asked for; descriptions of one kind go in one
// call, after the kinds that they refer to: types, variables, constant buffers, bindings.
class ResourceDefinitionWriter {
 public:
  ResourceDefinitionWriter(std::vector<uint32_t>& words, ProgramType type, uint32_t flags);

  uint32_t Name(std::string_view name);

  void Types(std::span<const TypeDescription> types);
  void Variables(std::span<const VariableDescription> variables);
  void ConstantBuffers(std::span<const ConstantBufferDescription> buffers);
  void Bindings(std::span<const BindingDescription> bindings);

 private:
  uint32_t offset() const { return static_cast<uint32_t>((words_.size() - start_) * 4); }

  std::vector<uint32_t>& words_;
  const size_t start_;
  uint32_t types_offset_ = 0;
  uint32_t variables_offset_ = 0;
  std::vector<std::pair<std::string_view, uint32_t>> names_;
};

}  // namespace orvane::graphics::dxbc
