/*
 * Hands out the operation table as compiled here for SSE4.1.
 */
#include "engine_table.h"

namespace compat::shader {

Engine Sse41Engine() {
  return kEngine;
}

}  // namespace compat::shader
