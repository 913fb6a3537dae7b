/*
 * Keeps a shader's microcode and the translations made from it. The constructor takes its own copy
 * of the words in native byte order, and each translation is built on first request and then found
 * again by its modification value. The shader owns the translations, and callers get plain
 * pointers to them.
 */
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/platform/copy_and_swap.h>

#include <algorithm>

namespace orvane::graphics {

Shader::Shader(ShaderType type, uint64_t ucode_hash, const uint32_t* ucode_dwords,
               size_t dword_count, std::endian source_endian)
    : type_(type), ucode_dwords_(dword_count), ucode_hash_(ucode_hash) {
  // Swapping here, once, lets the rest of the code read the words as native integers.
  if (source_endian == std::endian::native) {
    std::copy_n(ucode_dwords, dword_count, ucode_dwords_.begin());
  } else {
    memory::CopyAndSwap32Unaligned(ucode_dwords_.data(), ucode_dwords, dword_count);
  }
}

Shader::~Shader() = default;

std::unique_ptr<Shader::Translation> Shader::CreateTranslationInstance(uint64_t modification) {
  return std::make_unique<Translation>(*this, modification);
}

std::unique_ptr<Shader::Translation> DxbcShader::CreateTranslationInstance(uint64_t modification) {
  return std::make_unique<DxbcTranslation>(*this, modification);
}

Shader::Translation* Shader::GetTranslation(uint64_t modification) const {
  const auto found = translations_.find(modification);
  return found == translations_.end() ? nullptr : found->second.get();
}

Shader::Translation* Shader::GetOrCreateTranslation(uint64_t modification, bool* is_new) {
  Translation* translation = GetTranslation(modification);
  if (is_new) *is_new = !translation;
  if (!translation) {
    translation = translations_.emplace(modification, CreateTranslationInstance(modification))
                      .first->second.get();
  }
  return translation;
}

// Pointers handed out earlier for this modification dangle afterwards. An unknown modification
// changes nothing.
void Shader::DestroyTranslation(uint64_t modification) {
  translations_.erase(modification);
}

}  // namespace orvane::graphics
