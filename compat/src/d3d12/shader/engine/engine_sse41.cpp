#include "engine_table.h"

namespace compat::shader {

HandlerSets Sse41Handlers() {
  return {&kAllLanesHandlers, &kSomeLanesHandlers};
}

}  // namespace compat::shader
