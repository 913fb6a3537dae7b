/*
 * Compares the chunks around the code with what the code itself says. CheckOtherChunks takes the
 * declarations gathered from the code and the instructions that were read, and counts or derives
 * from them what the statistics, feature flags, signatures and resource definitions should hold.
 * Differences go to a shared list of faults, and a broken chunk ends just its own check, so that
 * one run reports as much as it can. Offsets and counts read from a chunk are mostly compared with
 * its size before they are followed.
 */
#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/container.h>

#include <algorithm>
#include <cstring>

#include "checker.h"
#include "checker_steps.h"

namespace orvane::graphics::dxbc {
namespace {

using Words = std::span<const uint32_t>;

// One entry of a signature, with the name resolved and the two masks unpacked from their shared
// word. For inputs, second_mask holds the components said to be read.
struct Element {
  std::string name;
  uint32_t semantic_index, system_value, component_type, register_index, mask, second_mask;
};

// Keeps references and spans, not copies, so the container, the shader, the instructions and the
// faults must outlive it. CheckOtherChunks uses it within a single expression.
class ChunkCheck {
 public:
  ChunkCheck(std::span<const uint8_t> container, const DeclaredShader& shader,
             std::span<const ReadInstruction> instructions, Faults& faults)
      : container_(container), shader_(shader), instructions_(instructions), faults_(faults) {}

  // The checks do not build on each other, so their order decides just the order of the faults.
  void Run() {
    CheckStatistics();
    CheckFeatures();
    CheckSignatures();
    CheckResourceDefinitions();
  }

 private:
  // Counts the instructions anew and compares the result word by word with the chunk. Declarations
  // that set a field directly end in continue and so skip the counting below.
  void CheckStatistics() {
    const Words chunk = FindChunk(container_, kChunkStatistics);
    Statistics counted{};
    std::vector<uint32_t> scratch;
    // Serves just for CountClass, so that the classes are counted by the assembler's own rules.
    // The scratch words exist because its constructor wants a place for code.
    Assembler counter(scratch, counted);
    for (const ReadInstruction& instruction : instructions_) {
      const uint32_t control = instruction.control();
      switch (instruction.opcode) {
        case Opcode::kDclTemps:
          counted.temp_register_count = instruction.words[0];
          continue;
        case Opcode::kDclIndexableTemp:
          // Arrays add up, one declaration each, with words[1] as the number of elements. Arrays
          // of 4 and 6 elements give 10.
          counted.temp_array_count += instruction.words[1];
          continue;
        case Opcode::kDclMaxOutputVertexCount:
          counted.gs_max_output_vertex_count = instruction.words[0];
          continue;
        case Opcode::kDclGsInputPrimitive:
          counted.input_primitive = control;
          continue;
        case Opcode::kDclGsOutputPrimitiveTopology:
          counted.gs_output_topology = control;
          continue;
        case Opcode::kDclInputControlPointCount:
          counted.control_point_count = control;
          continue;
        case Opcode::kDclTessDomain:
          counted.tessellator_domain = control;
          continue;
        case Opcode::kDclTessPartitioning:
          counted.hs_partitioning = control;
          continue;
        case Opcode::kDclTessOutputPrimitive:
          counted.hs_output_primitive = control;
          continue;
        default:
          break;
      }
      // Declarations that reach this point do not count as instructions, but they still go on to
      // CountClass below.
      if (!IsDeclaration(instruction)) ++counted.instruction_count;
      const auto is_array = [](const ReadOperand& operand) {
        return operand.type == OperandType::kIndexableTemp;
      };
      // A mov from or to an indexable temp counts as an array instruction instead of going through
      // CountClass. Counting it in both places would make the chunk look wrong.
      if (instruction.opcode == Opcode::kMov &&
          (is_array(instruction.dests[0]) || is_array(instruction.sources[0]))) {
        ++counted.array_instruction_count;
      } else {
        counter.CountClass(instruction.opcode);
      }
    }
    const auto words = counted.words();
    // The sizes must agree before the loop below indexes both lists with the same number.
    if (chunk.size() != words.size()) {
      faults_.Add("the statistics have {} words", chunk.size());
      return;
    }
    for (size_t i = 0; i < words.size(); ++i) {
      if (chunk[i] != words[i])
        faults_.Add("statistic {} is {} instead of {}", i, chunk[i], words[i]);
    }
  }

  // Derives the flags from the declarations and demands equality, so a flag too many is a fault as
  // much as a missing one.
  void CheckFeatures() {
    uint64_t needed = 0;
    if (shader_.has_ordered_view) needed |= ::dxbc::kFeatureRasterizerOrderedViews;
    // Views in pixel and compute shaders need no flag; in the other stages they do.
    if (!shader_.uavs.empty() && shader_.type != ProgramType::kPixel &&
        shader_.type != ProgramType::kCompute) {
      needed |= ::dxbc::kFeatureUavsAtEveryStage;
    }
    if (shader_.outputs.contains({OperandType::kOutputStencilRef, 0})) {
      needed |= ::dxbc::kFeatureStencilRef;
    }
    const Words chunk = FindChunk(container_, kChunkFeatures);
    // The flags are 64 bits with the low word first: words 0 and 1 give bit 32. A chunk of another
    // size counts as no flags, so a shader that needs none passes without the chunk.
    const uint64_t flags = chunk.size() == 2 ? chunk[0] | uint64_t{chunk[1]} << 32 : 0;
    if (flags != needed) faults_.Add("the feature flags are {:#x} instead of {:#x}", flags, needed);
  }

  // Returns the elements of a signature and reports faults within it. An empty chunk gives no
  // elements and no fault here; the comparison with the declarations then shows whether any were
  // needed.
  std::vector<Element> ReadSignature(uint32_t four_cc) {
    const Words chunk = FindChunk(container_, four_cc);
    // With streams, each element has one more word in front of the usual six.
    const size_t size = four_cc == kChunkOutputSignatureWithStreams ? 7 : 6;
    std::vector<Element> elements;
    // The size is tested first, as the count is read from the chunk. Dividing the space instead of
    // multiplying the count avoids an overflow: 14 words leave room for (14 - 2) / 6 = 2 elements.
    if (chunk.size() < 2 || chunk[0] > (chunk.size() - 2) / size || chunk[1] != 8) {
      if (!chunk.empty()) faults_.Add("a signature is cut");
      return elements;
    }
    for (size_t i = 0; i < chunk[0]; ++i) {
      // Skips the extra word, if there is one, so that words[0] is the name offset in both
      // layouts.
      const Words words = chunk.subspan(2 + i * size + (size - 6), 6);
      const auto* bytes = reinterpret_cast<const char*>(chunk.data());
      const size_t offset = words[0];
      std::string name;
      // Name offsets are in bytes from the start of the chunk and must point behind the elements.
      // One element of six words ends at (2 + 6) * 4 = 32, so 32 is the lowest offset allowed.
      if (offset < (2 + chunk[0] * size) * 4 || offset >= chunk.size() * 4) {
        faults_.Add("element {} of a signature has no name", i);
      } else {
        // The length is bounded by the end of the chunk, in case the name has no terminating zero.
        name.assign(bytes + offset, strnlen(bytes + offset, chunk.size() * 4 - offset));
      }
      // The last word packs both masks: 0x030F means mask xyzw and second mask xy.
      elements.push_back(
          {name, words[1], words[2], words[3], words[4], words[5] & 0xFF, words[5] >> 8 & 0xFF});
    }
    for (size_t i = 0; i < elements.size(); ++i) {
      // Looks at each pair of elements once.
      for (size_t j = 0; j < i; ++j) {
        const Element &a = elements[i], &b = elements[j];
        if (a.name == b.name && a.semantic_index == b.semantic_index) {
          faults_.Add("{}{} is twice in a signature", a.name, a.semantic_index);
        }
        // Elements may share a register if their components are apart, such as xy and zw. Those
        // without a register all carry kNoRegister, which is no overlap.
        if (a.register_index == b.register_index && a.register_index != kNoRegister &&
            a.mask & b.mask) {
          faults_.Add("{}{} lies over {}{}", a.name, a.semantic_index, b.name, b.semantic_index);
        }
      }
    }
    return elements;
  }

  // Joins the masks of the elements in one register, since a declaration may cover several of
  // them: xy and zw together give 0b1111. A register without elements gives 0.
  static uint32_t MaskOf(const std::vector<Element>& elements, uint32_t register_index) {
    uint32_t mask = 0;
    for (const Element& element : elements) {
      if (element.register_index == register_index) mask |= element.mask;
    }
    return mask;
  }

  // Checks both ways: what the code declares must be in the signature, and what the signature
  // marks as read must be declared.
  void CheckInputSignature(const std::vector<Element>& inputs) {
    std::map<uint32_t, uint32_t> declared;
    for (const auto& [key, mask] : shader_.inputs) {
      // Other kinds of input, such as thread ids, are not looked up in the signature.
      if (key.first != OperandType::kInput && key.first != OperandType::kInputControlPoint)
        continue;
      declared[key.second] |= mask;
      if (mask & ~MaskOf(inputs, key.second)) {
        faults_.Add("v{} is declared, but not in the signature", key.second);
      }
    }
    for (const Element& element : inputs) {
      // The lookup adds a mask of 0 for a register that was not declared, so any component said to
      // be read there is a fault.
      if (!passes_points_on() && element.second_mask & ~declared[element.register_index]) {
        faults_.Add("{}{} is said to be read, but not declared", element.name,
                    element.semantic_index);
      }
    }
  }

  void CheckOutputSignature(const std::vector<Element>& outputs, const Registers& registers) {
    for (const auto& [key, mask] : registers) {
      // Outputs other than kOutput, such as depth, have no numbered register. They are looked up
      // among the elements that carry kNoRegister.
      const uint32_t register_index = key.first == OperandType::kOutput ? key.second : kNoRegister;
      if (mask & ~MaskOf(outputs, register_index)) {
        faults_.Add("an output (type {}, register {}) is not in the signature",
                    static_cast<uint32_t>(key.first), key.second);
      }
    }
    for (const Element& element : outputs) {
      if (element.register_index == kNoRegister) continue;
      const auto declared = registers.find({OperandType::kOutput, element.register_index});
      if (declared == registers.end() || element.mask & ~declared->second) {
        faults_.Add("{}{} is not declared", element.name, element.semantic_index);
      }
    }
  }

  // A hull shader without a control point phase has no code that touches the points, so
  // declarations cannot be held against the signatures.
  bool passes_points_on() const {
    return shader_.type == ProgramType::kHull && !shader_.has_control_point_phase;
  }

  void CheckSignatures() {
    const std::vector<Element> inputs = ReadSignature(kChunkInputSignature);
    const std::vector<Element> outputs =
        ReadSignature(shader_.type == ProgramType::kGeometry ? kChunkOutputSignatureWithStreams
                                                             : kChunkOutputSignature);
    CheckInputSignature(inputs);
    // Points that are passed on must keep register and mask, element by element; names are not
    // compared.
    const auto place = [](const Element& e) { return std::pair(e.register_index, e.mask); };
    if (!passes_points_on()) {
      CheckOutputSignature(outputs, shader_.vertex_outputs);
    } else if (!std::ranges::equal(inputs, outputs, {}, place, place)) {
      faults_.Add("control points are passed on, but their signatures differ");
    }
    // Hull shaders have a second set of outputs, those declared from the first fork phase on, with
    // a signature of its own.
    if (shader_.type == ProgramType::kHull) {
      CheckOutputSignature(ReadSignature(kChunkPatchConstantSignature), shader_.patch_outputs);
    }
  }

  // The header gives the number of constant buffers, their byte offset, the number of bindings,
  // their byte offset and the target, in words 0 to 4. Bindings are compared with the declared
  // ranges first, then the buffers with their declared sizes.
  void CheckResourceDefinitions() {
    const Words chunk = FindChunk(container_, kChunkResourceDefinitions);
    if (chunk.size() < 15) {
      faults_.Add("there are no resource definitions");
      return;
    }
    // Indexed by the program type, so the order must follow that enumeration. The entry forms the
    // upper half of the target word.
    static constexpr uint32_t kTargets[] = {0xFFFF, 0xFFFE, 0x4753, 0x4853, 0x4453, 0x4353};
    if (chunk[4] != (kTargets[static_cast<uint32_t>(shader_.type)] << 16 | 0x0501)) {
      faults_.Add("the resource definitions are for another kind of shader");
    }
    // Finds a record in a table that starts at byte offset first: with first 60, index 1 and 10
    // words it starts at word 15 + 10 = 25. An empty result means that the fault is already
    // reported, and callers stop there.
    const auto record = [&](uint32_t first, uint32_t index, uint32_t words) -> Words {
      const size_t start = first / 4 + size_t{index} * words;
      if (start + words > chunk.size()) {
        faults_.Add("a resource definition lies outside its chunk");
        return {};
      }
      return chunk.subspan(start, words);
    };
    std::map<uint32_t, Range> found[4];  // Constant buffers, samplers, resources, views.
    for (uint32_t i = 0; i < chunk[2]; ++i) {
      const Words binding = record(chunk[3], i, 10);
      if (binding.empty()) return;
      const auto type = static_cast<BindingType>(binding[1]);
      const uint32_t kind = type == BindingType::kConstantBuffer                             ? 0
                            : type == BindingType::kSampler                                  ? 1
                            : type == BindingType::kTypedUav || type == BindingType::kRawUav ? 3
                                                                                             : 2;
      // A count of 0 means a range without an end. Otherwise first 3 and count 2 give last 4.
      const uint32_t last = binding[6] ? binding[5] + binding[6] - 1 : ::dxbc::kUnboundedRange;
      // Ids must be unique within one kind only; a sampler and a resource may both have id 0.
      if (!found[kind].emplace(binding[9], Range{binding[5], last, binding[8]}).second) {
        faults_.Add("two bindings have id {}", binding[9]);
      }
    }
    // Takes the declared ranges by value, since it clears the two fields that a binding does not
    // carry. Without that, equal constant buffers would look different.
    const auto compare = [&](const char* what, std::map<uint32_t, Range> declared,
                             const std::map<uint32_t, Range>& defined) {
      for (auto& [id, range] : declared) {
        range.size_in_vectors = 0;
        range.is_dynamically_indexed = false;
      }
      if (declared != defined) faults_.Add("the {} declared and defined differ", what);
    };
    compare("constant buffers", shader_.constant_buffers, found[0]);
    compare("samplers", shader_.samplers, found[1]);
    compare("resources", shader_.resources, found[2]);
    compare("unordered access views", shader_.uavs, found[3]);

    if (chunk[0] != shader_.constant_buffers.size()) {
      faults_.Add("{} constant buffers are described", chunk[0]);
      return;
    }
    uint32_t index = 0;
    // The map runs by rising id, so the buffers must be described in that order for each to meet
    // its own declaration.
    for (const auto& [id, range] : shader_.constant_buffers) {
      const Words buffer = record(chunk[1], index++, 6);
      if (buffer.empty()) return;
      // Sizes are rounded up to whole vectors of 16 bytes: 20 bytes need (20 + 15) / 16 = 2.
      if ((buffer[3] + 15) / 16 != range.size_in_vectors) {
        faults_.Add("constant buffer {} is declared with {} vectors and defined with {} bytes", id,
                    range.size_in_vectors, buffer[3]);
      }
      for (uint32_t i = 0; i < buffer[1]; ++i) {
        const Words variable = record(buffer[2], i, 10);
        if (variable.empty()) return;
        // Offset plus size may reach the end of the buffer but not pass it: in 32 bytes, 16 + 16
        // fits and 20 + 16 does not.
        if (variable[1] + variable[2] > buffer[3])
          faults_.Add("a constant lies outside its buffer");
      }
    }
  }

  const std::span<const uint8_t> container_;
  const DeclaredShader& shader_;
  const std::span<const ReadInstruction> instructions_;
  Faults& faults_;
};

}  // namespace

// The shader must be the result of CheckCode for these same instructions, or the chunks are
// compared with the wrong declarations.
void CheckOtherChunks(std::span<const uint8_t> container, const DeclaredShader& shader,
                      std::span<const ReadInstruction> instructions, Faults& faults) {
  ChunkCheck(container, shader, instructions, faults).Run();
}

}  // namespace orvane::graphics::dxbc
