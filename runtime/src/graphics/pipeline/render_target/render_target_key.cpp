/*
 * Reads the format number of a render target key, either as a depth format, checked to be a known
 * one, or as a name that depends on whether the key is for depth.
 */
#include <orvane/core/fatal_error.h>
#include <orvane/graphics/pipeline/render_target/render_target_key.h>

namespace orvane::graphics {

DepthRenderTargetFormat RenderTargetKey::depth_format() const {
  const DepthRenderTargetFormat format{resource_format};
  // The check looks at the number alone and not at is_depth, so callers must ask this of depth
  // keys only.
  if (format > DepthRenderTargetFormat::kD24FS8) {
    AssertionFailed(__FILE__, __LINE__,
                    "resource_format == xenos::DepthRenderTargetFormat::kD24S8 || "
                    "resource_format == xenos::DepthRenderTargetFormat::kD24FS8",
                    "Illegal resource format");
  }
  return format;
}

const char* RenderTargetKey::format_name() const {
  return is_depth ? xenos::GetDepthRenderTargetFormatName(resource_format)
                  : xenos::GetColorRenderTargetFormatName(resource_format);
}

}  // namespace orvane::graphics
