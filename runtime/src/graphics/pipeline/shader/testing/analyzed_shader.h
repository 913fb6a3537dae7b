// For tests: a shader whose analysis is written down instead of run.
#pragma once

#include <orvane/graphics/pipeline/shader/shader.h>

#include <utility>
#include <vector>

namespace orvane::graphics {

class AnalyzedShader : public DxbcShader {
 public:
  AnalyzedShader(ShaderType type, ShaderUsage usage, const std::vector<uint32_t>& words = {})
      : DxbcShader(type, 0, words.data(), words.size()) {
    usage_ = std::move(usage);
    is_ucode_analyzed_ = true;
  }
};

}  // namespace orvane::graphics
