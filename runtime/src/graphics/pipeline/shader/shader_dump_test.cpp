/*
 * Tests shader dumps by writing them into temporary folders and comparing paths and contents. The
 * same three words of microcode serve all the tests, and a small translator gives a fixed binary
 * with or without an error. A shader has to be analyzed before it is translated, so the test of
 * translations does that first.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/shader/shader_translator.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/string_buffer.h>

#include "testing/captured_log.h"
#include "testing/temp_folder.h"

namespace orvane::graphics {
namespace {

using ::testing::ElementsAre;
using testing::ReadText;
using ::testing::StartsWith;
using testing::TempFolder;
using testing::WriteText;

constexpr uint32_t kWords[] = {0, 2 << 12, 0x64636261};

class Translator : public ShaderTranslator {
 public:
  bool fails = false;

 protected:
  std::vector<uint8_t> CompleteTranslation() override {
    // No fatal flag is given, so the default decides; the empty path expected for the bad
    // translation needs it to be fatal.
    if (fails) EmitTranslationError("wrong");
    return {'D', 'X'};
  }
};

TEST(ShaderDump, Microcode) {
  const TempFolder folder;
  // Neither level exists yet, so the dump has to make both.
  const auto wanted = folder / "new" / "dumps";
  Shader shader(ShaderType::kPixel, 0xABCDEF, kWords, 3);
  EXPECT_EQ(shader.DumpUcode(wanted),
            std::pair(wanted / "shader_0000000000ABCDEF.ucode.bin.frag", std::filesystem::path()));

  // With the flag set, AnalyzeUcode itself has to write the text file: no other call here does.
  cvar::SetFlagByName("dump_shaders", filesystem::PathToUtf8(wanted));
  StringBuffer buffer;
  shader.AnalyzeUcode(buffer);
  cvar::ResetFlag("dump_shaders");
  EXPECT_EQ(ReadText(wanted / "shader_0000000000ABCDEF.ucode.bin.frag"),
            std::string_view(reinterpret_cast<const char*>(kWords), 12));
  EXPECT_EQ(ReadText(wanted / "shader_0000000000ABCDEF.ucode.frag"), shader.ucode_disassembly());
  // Otherwise an empty file would match an empty disassembly above.
  EXPECT_FALSE(shader.ucode_disassembly().empty());
}

TEST(ShaderDump, Translations) {
  const TempFolder folder;
  Shader shader(ShaderType::kVertex, 1, kWords, 3);
  StringBuffer buffer;
  shader.AnalyzeUcode(buffer);
  Translator translator;
  Shader::Translation& good = *shader.GetOrCreateTranslation(0x1F);
  translator.TranslateAnalyzedShader(good);
  const auto [binary, text] = good.Dump(folder.path(), "d3d12_rov");
  EXPECT_EQ(binary, folder / "shader_0000000000000001_000000000000001F.d3d12_rov.bin.vert");
  EXPECT_EQ(ReadText(binary), "DX");
  EXPECT_TRUE(text.empty());

  translator.fails = true;
  Shader::Translation& bad = *shader.GetOrCreateTranslation(0x20);
  translator.TranslateAnalyzedShader(bad);
  EXPECT_TRUE(bad.Dump(folder.path(), "d3d12").first.empty());
}

TEST(ShaderDump, UnusableFolder) {
  const TempFolder folder;
  // A plain file in the middle of the path makes creating the folder fail.
  WriteText(folder / "file", "in the way");
  const Shader shader(ShaderType::kVertex, 1, kWords, 3);
  const testing::CapturedLog log(log::gpu_category());
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(shader.DumpUcode(folder / "file" / "dumps").first.empty());
  }
  // Two failed dumps into the same folder leave one line, since PrepareFolder remembers the last
  // folder it reported.
  EXPECT_THAT(log.lines(), ElementsAre(StartsWith("error: Cannot dump shaders to ")));
}

}  // namespace
}  // namespace orvane::graphics
