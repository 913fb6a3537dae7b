#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/platform/string_buffer.h>

namespace orvane::graphics {}  // namespace orvane::graphics
