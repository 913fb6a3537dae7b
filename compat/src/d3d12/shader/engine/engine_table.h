// The table of all operations for one instruction set.
#pragma once

#include "engine_arithmetic.h"
#include "engine_flow.h"
#include "engine_functions.h"
#include "engine_memory.h"

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

// Filled at compile time. What nothing sets stays null, and Executor::Execute calls entries
// without a check, so a new operation has to be in one of the lists or be set by hand.
template <bool kAllLanes>
constexpr Handlers MakeHandlers() {
  Handlers handlers{};
  const auto set = [&](Operation operation, int count, Handler handler) {
    handlers.by_word[OperationWord(operation, count)] = handler;
  };
// One handler for each number of components. The type comes last, as variable arguments, because
// the commas between its template arguments would split it.
#define COUNTS(name, handler, ...)                                    \
  {                                                                   \
    using Type = __VA_ARGS__;                                         \
    set(Operation::k##name, 1, Type::template handler<1, kAllLanes>); \
    set(Operation::k##name, 2, Type::template handler<2, kAllLanes>); \
    set(Operation::k##name, 3, Type::template handler<3, kAllLanes>); \
    set(Operation::k##name, 4, Type::template handler<4, kAllLanes>); \
  }
#define PLAIN(name, ...) \
  COUNTS(name, Handle, Arithmetic<decltype(&operations::name), &operations::name>)
#define MODIFIED(name, ...) \
  COUNTS(name, HandleModified, Arithmetic<decltype(&operations::name), &operations::name>)
#define FUNCTION(name) \
  COUNTS(name, Handle, ValueFunction<decltype(&functions::name), &functions::name>)
#define FLOW(name) set(Operation::k##name, 1, flow::name);
// The three loads are set after the lists, so that their vector versions replace whatever a list
// has put there.
#define MEMORY(name) set(Operation::k##name, 1, memory::Call<shader::name>);
  COMPAT_SHADER_ARITHMETIC(PLAIN)
  COUNTS(MinUniform, Handle, UniformLimit<false>)
  COUNTS(MaxUniform, Handle, UniformLimit<true>)
  COMPAT_SHADER_SHIFTS(PLAIN)
  COMPAT_SHADER_MODIFIED(MODIFIED)
  COMPAT_SHADER_FUNCTIONS(FUNCTION)
  COMPAT_SHADER_FLOW(FLOW)
  COMPAT_SHADER_MEMORY(MEMORY)
  set(Operation::kLoadConstant, 1, memory::LoadConstant<kAllLanes>);
  set(Operation::kLoadRaw, 1, memory::LoadRaw<kAllLanes>);
  set(Operation::kLoadTyped, 1, memory::LoadTyped<kAllLanes>);
#undef COUNTS
#undef PLAIN
#undef MODIFIED
#undef FUNCTION
#undef FLOW
#undef MEMORY
  return handlers;
}

// Both tables have to be complete, as Execute looks up any operation in whichever is current.
inline constexpr Handlers kAllLanesHandlers = MakeHandlers<true>();
inline constexpr Handlers kSomeLanesHandlers = MakeHandlers<false>();
// In the order of Engine's members. Copies of it share the two tables, which last as long as the
// program.
inline constexpr Engine kEngine = {&kAllLanesHandlers, &kSomeLanesHandlers, memory::Fill,
                                   memory::Copy, memory::Add};

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
