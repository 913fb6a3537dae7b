/*
 * Builds a DXBC shader container in a vector of 32-bit words that the caller owns. ContainerWriter
 * reserves the header and chunk table, then measures how far the vector grows between BeginChunk
 * and EndChunk, so the other writers here just append to that vector. Sizes and offsets not known
 * in advance start as zero and are patched later. Offsets inside a signature or resource
 * definition are bytes from the start of that block, not of the container.
 * ResourceDefinitionWriter needs Types, Variables and ConstantBuffers in that order, as each uses
 * the table offset the one before it stored.
 */
#include <orvane/dxbc/checksum.h>
#include <orvane/dxbc/container.h>
#include <orvane/dxbc/words.h>

namespace orvane::graphics::dxbc {

namespace {

constexpr uint32_t kHeaderWords = 8;
constexpr uint32_t kResourceDefinitionHeaderWords = 15;
constexpr uint32_t kTypeSize = 36;
constexpr uint32_t kVariableSize = 40;
constexpr uint32_t kConstantBufferSize = 24;
constexpr uint32_t kBindingSize = 40;
constexpr uint32_t kMemberSize = 12;
constexpr uint32_t kNone = 0xFFFFFFFF;

// Expects both values to fit in 16 bits: low is not masked, so a larger one would spill into high.
uint32_t Low16(uint32_t low, uint32_t high) {
  return low | high << 16;
}

uint32_t VersionHighHalf(ProgramType type) {
  switch (type) {
    case ProgramType::kPixel:
      return 0xFFFF;
    case ProgramType::kVertex:
      return 0xFFFE;
    case ProgramType::kGeometry:
      return 0x4753;
    case ProgramType::kHull:
      return 0x4853;
    case ProgramType::kDomain:
      return 0x4453;
    case ProgramType::kCompute:
      return 0x4353;
  }
  return 0;
}

}  // namespace

// chunk_count must be exact. The offset table gets its room here, and one BeginChunk too many
// would write its offset over the start of the first chunk.
ContainerWriter::ContainerWriter(std::vector<uint32_t>& words, uint32_t chunk_count)
    : words_(words), chunk_count_(chunk_count) {
  words_.clear();
  words_.resize(kHeaderWords + chunk_count);
}

void ContainerWriter::BeginChunk(uint32_t four_cc) {
  words_[kHeaderWords + chunks_written_++] = static_cast<uint32_t>(words_.size() * 4);
  words_.push_back(four_cc);
  words_.push_back(0);
  // Index of the first content word. The size word sits right before it, and EndChunk fills that
  // in without counting the two words pushed above.
  chunk_start_ = words_.size();
}

void ContainerWriter::EndChunk() {
  words_[chunk_start_ - 1] = static_cast<uint32_t>((words_.size() - chunk_start_) * 4);
}

// contents must not point into words_, since a vector can't insert a range of its own elements.
void ContainerWriter::Chunk(uint32_t four_cc, std::span<const uint32_t> contents) {
  BeginChunk(four_cc);
  words_.insert(words_.end(), contents.begin(), contents.end());
  EndChunk();
}

void ContainerWriter::Finish() {
  const auto size = static_cast<uint32_t>(words_.size() * 4);
  words_[0] = ::dxbc::kContainerFourCc;
  words_[5] = 1;
  words_[6] = size;
  words_[7] = chunk_count_;
  // Comes last so that the size and chunk count are already in place. The 16 bytes of the result
  // fill words 1 to 4.
  ComputeContainerChecksum(words_.data(), size, reinterpret_cast<uint8_t*>(&words_[1]));
}

size_t BeginCode(std::vector<uint32_t>& words, ProgramType type) {
  words.push_back(0x51 | static_cast<uint32_t>(type) << 16);
  words.push_back(0);
  return words.size() - 2;
}

// The length is in words, not bytes, and includes the two words that BeginCode pushed.
void EndCode(std::vector<uint32_t>& words, size_t start) {
  words[start + 1] = static_cast<uint32_t>(words.size() - start);
}

void WriteSignature(std::vector<uint32_t>& words, std::span<const SignatureElement> elements,
                    bool has_streams) {
  const size_t start = words.size();
  const size_t element_words = has_streams ? 7 : 6;
  words.push_back(static_cast<uint32_t>(elements.size()));
  words.push_back(8);
  for (const SignatureElement& element : elements) {
    if (has_streams) words.push_back(0);
    words.insert(words.end(),
                 {0, element.semantic_index, static_cast<uint32_t>(element.system_value),
                  static_cast<uint32_t>(element.component_type), element.register_index,
                  element.mask | element.second_mask << 8});
  }
  const auto name_word = [&](size_t element) {
    return start + 2 + element * element_words + (has_streams ? 1 : 0);
  };
  for (size_t i = 0; i < elements.size(); ++i) {
    uint32_t name_offset = 0;
    // Elements of one name follow each other but for clip and cull distances, so search backwards.
    for (size_t j = i; j-- && !name_offset;) {
      if (elements[j].name == elements[i].name) name_offset = words[name_word(j)];
    }
    if (!name_offset) {
      // With three elements of six words, the first name lands at (2 + 3 * 6) * 4 = 80.
      name_offset = static_cast<uint32_t>((words.size() - start) * 4);
      AppendText(words, elements[i].name);
    }
    words[name_word(i)] = name_offset;
  }
}

ResourceDefinitionWriter::ResourceDefinitionWriter(std::vector<uint32_t>& words, ProgramType type,
                                                   uint32_t flags)
    : words_(words), start_(words.size()) {
  constexpr uint32_t kHeaderSize = kResourceDefinitionHeaderWords * 4;
  // Words 0 to 3 are the counts and offsets that ConstantBuffers and Bindings patch; they stay
  // zero when those are not called.
  words_.insert(words_.end(), {0, 0, 0, 0, VersionHighHalf(type) << 16 | 0x0501, flags, kHeaderSize,
                               0x25441313, kHeaderSize, kConstantBufferSize, kVariableSize,
                               kBindingSize, kTypeSize, kMemberSize, 0});
  AppendText(words_, "Brindle");
}

// Stores a text once and returns the same offset for later uses, whatever kind of entry asks for
// it.
uint32_t ResourceDefinitionWriter::Name(std::string_view name) {
  for (const auto& [known_name, known_offset] : names_) {
    if (known_name == name) return known_offset;
  }
  const uint32_t name_offset = offset();
  AppendText(words_, name);
  names_.emplace_back(name, name_offset);
  return name_offset;
}

void ResourceDefinitionWriter::Types(std::span<const TypeDescription> types) {
  // Names go in before the table. Name appends text on first use, which would otherwise land in
  // the middle of the entries; in the loop below it just looks offsets up.
  for (const TypeDescription& type : types) Name(type.name);
  types_offset_ = offset();
  for (const TypeDescription& type : types) {
    words_.insert(
        words_.end(),
        {Low16(static_cast<uint32_t>(type.variable_class), static_cast<uint32_t>(type.type)),
         Low16(1, type.columns), Low16(type.elements, 0), 0, 0, 0, 0, 0, Name(type.name)});
  }
}

void ResourceDefinitionWriter::Variables(std::span<const VariableDescription> variables) {
  for (const VariableDescription& variable : variables) Name(variable.name);
  variables_offset_ = offset();
  for (const VariableDescription& variable : variables) {
    // variable.type is an index into the list given to Types, so 1 becomes types_offset_ + 36.
    words_.insert(words_.end(),
                  {Name(variable.name), variable.start, variable.size, variable.is_used ? 2u : 0u,
                   types_offset_ + variable.type * kTypeSize, 0, kNone, 0, kNone, 0});
  }
}

void ResourceDefinitionWriter::ConstantBuffers(std::span<const ConstantBufferDescription> buffers) {
  for (const ConstantBufferDescription& buffer : buffers) Name(buffer.name);
  words_[start_] = static_cast<uint32_t>(buffers.size());
  words_[start_ + 1] = offset();
  for (const ConstantBufferDescription& buffer : buffers) {
    // first_variable counts through the one table shared by the buffers: a buffer starting at
    // variable 3 points 120 bytes into it.
    words_.insert(words_.end(),
                  {Name(buffer.name), buffer.variable_count,
                   variables_offset_ + buffer.first_variable * kVariableSize, buffer.size, 0, 0});
  }
}

void ResourceDefinitionWriter::Bindings(std::span<const BindingDescription> bindings) {
  for (const BindingDescription& binding : bindings) Name(binding.name);
  words_[start_ + 2] = static_cast<uint32_t>(bindings.size());
  words_[start_ + 3] = offset();
  for (const BindingDescription& binding : bindings) {
    words_.insert(words_.end(), {Name(binding.name), static_cast<uint32_t>(binding.type),
                                 binding.return_type, static_cast<uint32_t>(binding.dimension),
                                 binding.sample_count, binding.bind_point, binding.bind_count,
                                 binding.flags, binding.space, binding.id});
  }
}

}  // namespace orvane::graphics::dxbc
