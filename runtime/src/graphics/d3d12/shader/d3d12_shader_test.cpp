/*
 * Checks the disassembly of a translated shader, its text as well as its log lines, with fake
 * tools, and that binding layout IDs are set once. The fakes put a prefix before the bytes they
 * are given, so the expected text shows which tools ran and on what. One chosen step can be made
 * to fail. The objects that the fakes hand out are counted, which reveals references that were not
 * released.
 */
#include <combaseapi.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/graphics/d3d12/shader/d3d12_shader.h>
#include <orvane/graphics/pipeline/shader/shader_translator.h>
#include <orvane/platform/string_buffer.h>

#include <cstring>

#include "testing/captured_log.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// An object that lives as long as its last user.
template <typename Interface>
class Object : public Interface {
 public:
  // Virtual because Release deletes through this class, and the string of a derived Blob has to be
  // destroyed as well.
  virtual ~Object() { --count; }
  HRESULT QueryInterface(REFIID, void**) override { return E_NOINTERFACE; }
  ULONG AddRef() override { return ++users_; }
  // The count is kept in a local, since users_ is gone after the deletion.
  ULONG Release() override {
    const ULONG left = --users_;
    if (!left) delete this;
    return left;
  }
  // There is one counter for each interface, not one in total, so the test adds up three of them.
  static inline int count = 0;

 protected:
  Object() { ++count; }

 private:
  // The first reference belongs to whoever receives the new object, as with COM output parameters.
  // A ComPtr takes it over without AddRef.
  ULONG users_ = 1;
};

template <typename Interface>
class Blob : public Object<Interface> {
 public:
  explicit Blob(std::string text) : text_(std::move(text)) {}
  LPVOID GetBufferPointer() override { return text_.data(); }
  SIZE_T GetBufferSize() override { return text_.size(); }

 protected:
  std::string text_;
};

// Its length leaves out the NUL, while the text of DisassembleDxbc counts it, so both kinds of
// tools are covered.
class Text : public Blob<IDxcBlobUtf8> {
 public:
  using Blob::Blob;
  LPCSTR GetStringPointer() override { return text_.c_str(); }
  SIZE_T GetStringLength() override { return text_.size(); }
};

// Tools that note what they do in the text that they pass on, until one of them fails.
enum class Step { kConvert, kWrap, kDisassemble, kText, kNone };

// One object plays all three tools. It lives on the stack of the test, so AddRef and Release count
// nothing and never delete it.
class Tools final : public IDxbcConverter, public IDxcUtils, public IDxcCompiler {
 public:
  explicit Tools(Step failing) : failing_(failing) {}

  HRESULT QueryInterface(REFIID, void**) override { return E_NOINTERFACE; }
  ULONG AddRef() override { return 1; }
  ULONG Release() override { return 1; }
  HRESULT Convert(LPCVOID dxbc, UINT32 size, LPCWSTR, LPVOID* dxil, UINT32* dxil_size,
                  LPWSTR*) override {
    if (failing_ == Step::kConvert) return E_FAIL;
    *dxil = CoTaskMemAlloc(size);
    // The memory comes from CoTaskMemAlloc because the code under test frees it with
    // CoTaskMemFree.
    std::memcpy(*dxil, dxbc, size);
    *dxil_size = size;
    return S_OK;
  }
  // Keeps a copy, where the real tool refers to the memory of the caller, so this test doesn't
  // show how long that memory has to live.
  HRESULT CreateBlobFromPinned(LPCVOID data, UINT32 size, UINT32,
                               IDxcBlobEncoding** blob) override {
    if (failing_ == Step::kWrap) return E_FAIL;
    *blob = new Blob<IDxcBlobEncoding>(std::string(static_cast<const char*>(data), size));
    return S_OK;
  }
  HRESULT Disassemble(IDxcBlob* source, IDxcBlobEncoding** text) override {
    if (failing_ == Step::kDisassemble) return E_FAIL;
    *text = new Blob<IDxcBlobEncoding>(
        "dxil of " +
        std::string(static_cast<char*>(source->GetBufferPointer()), source->GetBufferSize()));
    return S_OK;
  }
  HRESULT GetBlobAsUtf8(IDxcBlob* blob, IDxcBlobUtf8** text) override {
    if (failing_ == Step::kText) return E_FAIL;
    *text =
        new Text(std::string(static_cast<char*>(blob->GetBufferPointer()), blob->GetBufferSize()));
    return S_OK;
  }

 private:
  const Step failing_;
};

HRESULT DisassembleDxbc(LPCVOID code, SIZE_T size, UINT flags, LPCSTR, ID3DBlob** text) {
  // Instruction numbering, 4, and instruction offsets, 32.
  EXPECT_EQ(flags, 36u);
  const std::string dxbc = "dxbc of " + std::string(static_cast<const char*>(code), size);
  *text = new Blob<ID3DBlob>(dxbc + '\0');  // As the real one, with the end of the text.
  return S_OK;
}

class Translator : public ShaderTranslator {
 protected:
  // These two bytes stand in for a compiled shader and are the "DX" at the end of the expected
  // texts.
  std::vector<uint8_t> CompleteTranslation() override { return {'D', 'X'}; }
};

// One translation serves all the rows, so they also show that a call replaces the former text: the
// fourth row expects an empty one after three that were not.
TEST(D3D12Shader, Disassembly) {
  const struct {
    // Names the row in the trace when an expectation fails.
    int line;
    pD3DDisassemble d3d_disassemble;
    bool disassemble_dxbc;
    bool has_dxil_tools;
    // No tool checks for kNone, so with it all steps succeed.
    Step failing;
    const char* text;
    // Null means that nothing may be logged.
    const char* complaint;
  } kCases[] = {
      {__LINE__, DisassembleDxbc, true, false, Step::kNone, "dxbc of DX", nullptr},
      {__LINE__, DisassembleDxbc, true, true, Step::kNone, "dxbc of DX\n\ndxil of DX", nullptr},
      {__LINE__, DisassembleDxbc, false, true, Step::kNone, "dxil of DX", nullptr},
      {__LINE__, nullptr, false, false, Step::kNone, "", nullptr},
      {__LINE__, nullptr, true, true, Step::kNone, "dxil of DX",
       "error: Failed to disassemble DXBC shader 0000000000000ABC"},
      {__LINE__, DisassembleDxbc, true, true, Step::kConvert, "dxbc of DX",
       "error: Failed to convert shader 0000000000000ABC to DXIL"},
      {__LINE__, DisassembleDxbc, true, true, Step::kWrap, "dxbc of DX",
       "error: Failed to create a blob with DXIL shader 0000000000000ABC"},
      {__LINE__, DisassembleDxbc, true, true, Step::kDisassemble, "dxbc of DX",
       "error: Failed to disassemble DXIL shader 0000000000000ABC"},
      {__LINE__, DisassembleDxbc, true, true, Step::kText, "dxbc of DX",
       "error: Failed to get DXIL shader 0000000000000ABC disassembly as UTF-8"},
  };
  // The hash is what the complaints print, padded to sixteen digits.
  D3D12Shader shader(ShaderType::kVertex, 0xABC, nullptr, 0);
  StringBuffer buffer;
  shader.AnalyzeUcode(buffer);
  // The cast gives access to the disassembly, and it fails unless the shader created its own kind
  // of translation.
  auto* const translation =
      dynamic_cast<D3D12Shader::D3D12Translation*>(shader.GetOrCreateTranslation(1));
  ASSERT_NE(translation, nullptr);
  Translator().TranslateAnalyzedShader(*translation);
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // Made anew for each row, so that complaints of earlier rows don't count.
    const orvane::testing::CapturedLog log(log::gpu_category());
    Tools tools(test.failing);
    Tools* const dxil_tools = test.has_dxil_tools ? &tools : nullptr;
    translation->DisassembleDxbcAndDxil(test.d3d_disassemble, test.disassemble_dxbc, dxil_tools,
                                        dxil_tools, dxil_tools);
    EXPECT_EQ(translation->host_disassembly(), test.text);
    if (test.complaint) {
      EXPECT_THAT(log.lines(), ElementsAre(test.complaint));
    } else {
      EXPECT_THAT(log.lines(), IsEmpty());
    }
    // The smart pointers of the call are gone by now, so a count above zero is a leaked reference,
    // be it on the path of success or of a failure.
    EXPECT_EQ(
        Object<ID3DBlob>::count + Object<IDxcBlobEncoding>::count + Object<IDxcBlobUtf8>::count, 0);
  }
}

// The first StartSettingBindingLayoutIds grants the setting and the second refuses it, while the
// IDs stay as they were set.
TEST(D3D12Shader, BindingLayoutsAreSetOnce) {
  D3D12Shader shader(ShaderType::kVertex, 0, nullptr, 0);
  EXPECT_EQ(shader.texture_binding_layout_id(), 0u);
  EXPECT_TRUE(shader.StartSettingBindingLayoutIds());
  shader.SetBindingLayoutIds(3, 4);
  EXPECT_FALSE(shader.StartSettingBindingLayoutIds());
  EXPECT_EQ(shader.texture_binding_layout_id(), 3u);
  EXPECT_EQ(shader.sampler_binding_layout_id(), 4u);
}

}  // namespace
}  // namespace orvane::graphics::d3d12
