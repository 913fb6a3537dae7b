/*
 * Tests the walk over control flow, the register count, the handling of errors and the store of
 * translations in a shader. A recorder takes the place of a real translator and turns the calls it
 * gets into lines of text, so that order and arguments are compared together. The usage that
 * analysis would find is mostly written by hand, which lets a test choose labels, marks and
 * register bounds.
 */
#include <orvane/graphics/pipeline/shader/shader_translator.h>

#include "graphics/pipeline/shader/testing/analyzed_shader.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvane::graphics {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Writes down what it is asked to translate.
class Recorder : public ShaderTranslator {
 public:
  std::vector<std::string> log;
  std::vector<TranslationError> errors_to_emit;
  uint32_t registers = 0;

 protected:
  // The register count has to be final by the time this is called.
  void StartTranslation() override { registers = register_count(); }
  std::vector<uint8_t> CompleteTranslation() override {
    for (const auto& error : errors_to_emit) EmitTranslationError(error.message, error.is_fatal);
    return {1, 2, 3};
  }
  void PostTranslation() override {
    log.push_back(current_translation().is_valid() ? "ok" : "bad");
  }
  void ProcessLabel(uint32_t index) override { log.push_back(fmt::format("label {}", index)); }
  void ProcessCfInstructionBegin(uint32_t index) override {
    log.push_back(fmt::format("begin {}", index));
  }
  void ProcessCfInstructionEnd(uint32_t index) override {
    log.push_back(fmt::format("end {}", index));
  }
  void ProcessExecInstructionBegin(const ExecRecord& exec) override {
    log.push_back(fmt::format("exec {}", exec.dword_index));
  }
  void ProcessVertexFetchInstruction(const VertexFetchRecord& fetch) override {
    log.push_back(fmt::format("{} from r{}", fetch.opcode_name, fetch.operands[0].index));
  }
  void ProcessAluInstruction(const AluRecord&, uint8_t exported) override {
    log.push_back(fmt::format("alu {:05b}", exported));
  }
  void ProcessAllocInstruction(const AllocRecord&, uint8_t exported) override {
    log.push_back(fmt::format("alloc {:05b}", exported));
  }
};

// Packs two instructions of 48 bits into three words, the second one split across the last two.
// With {1, 2} and {0x00030004, 5} the words are 1, 0x00040002 and 0x00050003. The b of the first
// must fit in 16 bits, or it would run into the second.
std::vector<uint32_t> CfPair(CfInstruction first, CfInstruction second) {
  return {first.a, first.b | second.a << 16, second.a >> 16 | second.b << 16};
}

constexpr uint32_t Opcode(CfOpcode opcode) {
  return static_cast<uint32_t>(opcode) << 12;
}

TEST(ShaderTranslator, WalksInOrder) {
  // The exec starts at slot 2, right after the two slots of control flow, and runs 3 instructions:
  // 0b01 makes the first a fetch and the others arithmetic.
  std::vector<uint32_t> words =
      CfPair({2 | 3 << 12 | 0b01 << 16, Opcode(CfOpcode::kExec)}, {0, Opcode(CfOpcode::kAlloc)});
  const auto append = [&](const std::vector<uint32_t>& more) {
    words.insert(words.end(), more.begin(), more.end());
  };
  // The last exec names slots beyond the end of the program.
  append(CfPair({5 | 1 << 12 | 0b01 << 16, Opcode(CfOpcode::kExec)},
                {5 | 7 << 12 | 0b01 << 16, Opcode(CfOpcode::kExecEnd)}));
  append({6 << 5, 0, 0});                       // Full fetch from r6.
  append({35 | 1 << 15 | 0b1111 << 16, 0, 0});  // Writes eM2.
  append({0, 0, 0});                            // Arithmetic.
  // The register field says 9, yet r6 is expected, because a mini fetch takes its source from the
  // last full one.
  append({9 << 5, 1u << 30, 0});                // Mini fetch.

  ShaderUsage usage;
  usage.cf_pair_index_bound = 2;
  usage.labels = {3};
  usage.register_static_address_bound = 6;
  // Written to agree with the program: export 0 is done before the exec, exports 0 and 2 before
  // the alloc.
  usage.cf_export_marks = {{0b00001, 0}, {0b00101, 0}, {}, {}};
  AnalyzedShader shader(ShaderType::kVertex, usage, words);

  Recorder recorder;
  Shader::Translation& translation = *shader.GetOrCreateTranslation(0);
  EXPECT_TRUE(recorder.TranslateAnalyzedShader(translation));
  EXPECT_EQ(recorder.registers, 6u);
  // The first arithmetic instruction writes export 2 but is told 00001, since its own write counts
  // from the next one on. The last exec asks for seven instructions and gets one, because the
  // program ends with slot 5.
  EXPECT_THAT(recorder.log,
              ElementsAreArray({"begin 0", "exec 0", "vfetch_full from r6", "alu 00001",
                                "alu 00101", "end 0", "begin 1", "alloc 00101", "end 1", "begin 2",
                                "exec 2", "vfetch_mini from r6", "end 2", "label 3", "begin 3",
                                "exec 3", "vfetch_mini from r6", "end 3", "ok"}));
  EXPECT_TRUE(translation.is_translated());
  EXPECT_THAT(translation.translated_binary(), ElementsAre(1, 2, 3));
}

TEST(ShaderTranslator, RegistersForRelativeAddressing) {
  ShaderUsage usage;
  usage.register_static_address_bound = 6;
  usage.register_dynamic_addressing = true;
  AnalyzedShader shader(ShaderType::kVertex, usage);
  Recorder recorder;
  recorder.TranslateAnalyzedShader(*shader.GetOrCreateTranslation(0));
  EXPECT_EQ(recorder.registers, 64u);
}

TEST(ShaderTranslator, Errors) {
  AnalyzedShader shader(ShaderType::kPixel, {});
  Recorder recorder;
  recorder.errors_to_emit = {{false, "harmless"}};
  Shader::Translation& harmless = *shader.GetOrCreateTranslation(0);
  EXPECT_TRUE(recorder.TranslateAnalyzedShader(harmless));
  ASSERT_EQ(harmless.errors().size(), 1u);
  EXPECT_EQ(harmless.errors()[0].message, "harmless");

  // Errors found while the binary is put together count too.
  recorder.errors_to_emit = {{true, "fatal"}};
  Shader::Translation& fatal = *shader.GetOrCreateTranslation(1);
  EXPECT_FALSE(recorder.TranslateAnalyzedShader(fatal));
  // It ran to the end, so it counts as translated and keeps its binary although it is invalid. One
  // error is left, not two, because Reset clears those of the run before.
  EXPECT_TRUE(fatal.is_translated());
  EXPECT_FALSE(fatal.translated_binary().empty());
  EXPECT_EQ(fatal.errors().size(), 1u);

  // This one was never analyzed, so the call fails without marking it as translated.
  Shader unknown(ShaderType::kPixel, 0, nullptr, 0);
  Shader::Translation& refused = *unknown.GetOrCreateTranslation(0);
  EXPECT_FALSE(recorder.TranslateAnalyzedShader(refused));
  EXPECT_FALSE(refused.is_translated());
}

TEST(Shader, Translations) {
  const uint32_t words[] = {0x11223344, 5};
  Shader shader(ShaderType::kPixel, 9, words, 2, std::endian::big);
  // On a little-endian host the bytes of each big-endian word are reversed, so 5 becomes
  // 0x05000000.
  EXPECT_THAT(shader.ucode_dwords(), ElementsAre(0x44332211, 0x05000000));
  bool is_new = false;
  Shader::Translation* translation = shader.GetOrCreateTranslation(7, &is_new);
  EXPECT_TRUE(is_new);
  // is_new is still true from the call before, so it has to be written for a translation that was
  // found, too.
  EXPECT_EQ(shader.GetOrCreateTranslation(7, &is_new), translation);
  EXPECT_FALSE(is_new);
  // The pointer in translation must not be followed after this.
  shader.DestroyTranslation(7);
  EXPECT_EQ(shader.GetTranslation(7), nullptr);
}

}  // namespace
}  // namespace orvane::graphics
