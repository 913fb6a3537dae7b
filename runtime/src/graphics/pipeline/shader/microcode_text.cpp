#include <orvane/graphics/pipeline/shader/microcode.h>
#include <orvane/platform/string_buffer.h>

namespace orvane::graphics {}  // namespace orvane::graphics
