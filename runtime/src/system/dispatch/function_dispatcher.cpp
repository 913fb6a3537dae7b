/*
 * Maps guest addresses to host functions and calls them on a guest thread's state. A module first
 * gets an address range with room for thunks behind its code; SetFunction then enters functions
 * both in functions_ and in the table in guest memory. RegisterModule records what its callback
 * enters, so that UnregisterModule can take it out again. Execute looks a function up and runs it
 * in a fresh guest stack frame. mutex_ guards the tables and is locked again by nested calls, so
 * it has to be recursive; Execute does not hold it while the guest function runs.
 */
#include <compat/thread_control.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/platform/bits.h>
#include <orvane/ppc/global_region.h>
#include <orvane/ppc/runtime_calls.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/memory.h>
#include <orvane/system/runtime.h>
#include <orvane/system/thread_state.h>

#include <algorithm>

namespace orvane::runtime {
namespace {

// At four bytes each, this is room for 16384 thunks per module.
constexpr uint32_t kThunkReserve = 0x10000;
constexpr uint32_t kThunkSize = 4;

constexpr uint32_t kCallFrameSize = 176;    // what a guest caller sets up for its callee
constexpr uint32_t kStackArguments = 0x54;  // above the callee's stack pointer
// Stands in lr while guest code runs on behalf of a host caller, which has no guest address to
// return to.
constexpr uint64_t kHostReturnAddress = 0xBCBCBCBC;
constexpr uint64_t kNoSuchFunction = 0xDEADBABE;

// The ends are exclusive, so ranges that merely touch, such as 0 to 4 and 4 to 8, do not overlap.
bool Overlap(uint32_t a_begin, uint32_t a_end, uint32_t b_begin, uint32_t b_end) {
  return a_begin < b_end && b_begin < a_end;
}

}  // namespace

// The result is never null, so the caller can call it without a check. Without a runtime, a
// dispatcher or a registered function it is the trap, which reports the failure when it is called.
PPCFunc* ResolveIndirectCall(uint32_t target) {
  Runtime* const runtime = Runtime::GetInstance();
  FunctionDispatcher* const dispatcher = runtime ? runtime->function_dispatcher() : nullptr;
  // The processor ignores the low two bits of a branch target.
  PPCFunc* const function = dispatcher ? dispatcher->LookupFunction(target & ~3u) : nullptr;
  compat::StopPoint(__builtin_return_address(0));
  return function ? function : &InvalidFunctionTrap;
}

// Has the signature of a guest function so that it can stand in for one. The address in the
// message comes from indirect_target, which the calling code must have set before the call. It
// ends the process.
void InvalidFunctionTrap(PPCContext& ctx, uint8_t*) {
  log::Critical(log::core_category(),
                "[FATAL] Call to invalid or unregistered function at guest address 0x{:08X} "
                "(lr=0x{:08X}, ctr=0x{:08X}, r1=0x{:08X}, r3=0x{:08X})",
                ctx.indirect_target, static_cast<uint32_t>(ctx.lr), ctx.ctr, ctx.r1, ctx.r3);
  FlushLogAndAbort();
}

FunctionDispatcher::FunctionDispatcher(memory::Memory* memory, ExportResolver* export_resolver)
    : memory_(memory), export_resolver_(export_resolver) {}

// Covers a module's thunks as well as its code. Callers hold mutex_, and the pointer is good only
// until module_tables_ changes.
FunctionDispatcher::ModuleTable* FunctionDispatcher::FindTable(uint32_t address) {
  const auto table = std::ranges::find_if(module_tables_, [&](const ModuleTable& module) {
    return module.code_base <= address && address < module.thunk_end;
  });
  return table == module_tables_.end() ? nullptr : &*table;
}

// Checks come first and changes last, so a refused module leaves the dispatcher's own tables as
// they were. Only one entrypoint module can be registered at a time.
bool FunctionDispatcher::InitializeFunctionTable(uint32_t code_base, uint32_t code_size,
                                                 uint32_t image_base, uint32_t image_size,
                                                 bool is_entrypoint) {
  code_size = AlignUp(code_size, kThunkSize);  // sections end anywhere, thunks do not begin so
  std::lock_guard guard(mutex_);
  if (is_entrypoint && entrypoint_code_base_ != 0) {
    log::Error(log::core_category(),
               "InitializeFunctionTable: entrypoint already registered at {:08X}",
               entrypoint_code_base_);
    return false;
  }
  // Thunks begin right behind the aligned code. Code at 82000000 of size 1000 hexadecimal has its
  // thunks from 82001000 up to, but not including, 82011000.
  const ModuleTable added = {.code_base = code_base,
                             .code_size = code_size,
                             .image_base = image_base,
                             .image_size = image_size,
                             .next_thunk = code_base + code_size,
                             .thunk_end = code_base + code_size + kThunkReserve};
  for (const ModuleTable& module : module_tables_) {
    if (Overlap(image_base, added.table_end(), module.image_base, module.table_end())) {
      log::Error(log::core_category(),
                 "Module image range [{:08X}, {:08X}) overlaps existing [{:08X}, {:08X})",
                 image_base, added.table_end(), module.image_base, module.table_end());
      return false;
    }
    if (Overlap(code_base, added.thunk_end, module.code_base, module.thunk_end)) {
      log::Error(log::core_category(),
                 "Module code range [{:08X}, {:08X}) overlaps existing [{:08X}, {:08X})", code_base,
                 added.thunk_end, module.code_base, module.thunk_end);
      return false;
    }
  }
  // Guest memory goes first: if it refuses, no module has been recorded that lacks a table there.
  if (!memory_->InitializeFunctionTable(code_base, code_size, image_base, image_size)) {
    log::Error(log::core_category(), "Failed to initialize guest memory function table");
    return false;
  }
  module_tables_.push_back(added);
  if (is_entrypoint) entrypoint_code_base_ = code_base;
  log::Info(log::core_category(),
            "Function table initialized for module: code={:08X}-{:08X}, image={:08X}-{:08X}",
            code_base, code_base + code_size, image_base, image_base + image_size);
  return true;
}

bool FunctionDispatcher::SetFunction(uint32_t guest_address, PPCFunc* function) {
  std::lock_guard guard(mutex_);
  if (!FindTable(guest_address)) {
    log::Error(log::core_category(),
               "SetFunction: address {:08X} outside all registered module ranges", guest_address);
    return false;
  }
  if (!memory_->SetFunctionTableEntry(guest_address, reinterpret_cast<void*>(function))) {
    log::Error(log::core_category(),
               "SetFunction: dispatcher / Memory module-table state out of sync at {:08X}",
               guest_address);
    // An older entry for this address must go too, or lookups here would keep finding a function
    // that guest memory did not accept.
    functions_.erase(guest_address);
    return false;
  }
  functions_[guest_address] = function;
  // True only while a RegisterModule callback runs. Thunks allocated by the callback are recorded
  // as well, since AllocateThunk comes through here.
  if (recording_) batch_.push_back(guest_address);
  return true;
}

PPCFunc* FunctionDispatcher::LookupFunction(uint32_t guest_address) {
  std::lock_guard guard(mutex_);
  const auto function = functions_.find(guest_address);
  return function == functions_.end() ? nullptr : function->second;
}

std::optional<uint32_t> FunctionDispatcher::FindFunctionAround(const void* instruction) {
  // Gives up instead of waiting when another thread holds the lock, so the caller is never blocked
  // by it.
  const std::unique_lock guard(mutex_, std::try_to_lock);
  if (!guard || !compat::IsStoppableCode(instruction)) return std::nullopt;
  const auto asked = reinterpret_cast<uintptr_t>(instruction);
  uintptr_t nearest = 0;
  std::optional<uint32_t> found;
  // Looks for the highest host start address that is not above the instruction: with functions at
  // 1000 and 2000, 1800 belongs to the first. Nothing marks where a function ends, so this is the
  // nearest one before the instruction. Null functions are skipped because nearest starts at 0.
  // The map is keyed by guest address, hence the full scan.
  for (const auto& [guest_address, function] : functions_) {
    const auto start = reinterpret_cast<uintptr_t>(function);
    if (start > asked || start <= nearest) continue;
    nearest = start;
    found = guest_address;
  }
  return found;
}

uint32_t FunctionDispatcher::FindModuleCodeBase(uint32_t address) {
  std::lock_guard guard(mutex_);
  const ModuleTable* const module = FindTable(address);
  // 0 means that no module holds the address.
  return module ? module->code_base : 0;
}

// A caller address of 0 stands for the entrypoint module. The caller must hold mutex_, as the
// result points into module_tables_.
FunctionDispatcher::ModuleTable* FunctionDispatcher::FindCallersTable(uint32_t caller_address) {
  if (caller_address != 0) {
    ModuleTable* const module = FindTable(caller_address);
    if (!module) {
      log::Error(log::core_category(),
                 "AllocateThunk: caller_address {:08X} not in any registered module",
                 caller_address);
    }
    return module;
  }
  if (entrypoint_code_base_ == 0) {
    log::Error(log::core_category(),
               "AllocateThunk: caller_address=0 but no entrypoint registered");
    return nullptr;
  }
  ModuleTable* const module = FindTable(entrypoint_code_base_);
  if (!module) {
    log::Error(log::core_category(),
               "AllocateThunk: entrypoint code_base {:08X} not in module_tables_",
               entrypoint_code_base_);
  }
  return module;
}

uint32_t FunctionDispatcher::AllocateThunk(PPCFunc* function, uint32_t caller_address) {
  std::lock_guard guard(mutex_);
  ModuleTable* const module = FindCallersTable(caller_address);
  if (!module) return 0;
  // Comparing for equality is enough, because next_thunk starts a whole number of thunks below the
  // end and moves one at a time.
  if (module->next_thunk == module->thunk_end) {
    log::Error(log::core_category(), "Thunk address space exhausted for module at {:08X}",
               module->code_base);
    return 0;
  }
  const uint32_t thunk = module->next_thunk;
  if (!SetFunction(thunk, function)) return 0;
  // Advances only after the function is entered, so a failure does not use up the slot.
  module->next_thunk += kThunkSize;
  return thunk;
}

// Clears both places SetFunction writes to; they have to stay in step.
void FunctionDispatcher::ForgetFunction(uint32_t guest_address) {
  functions_.erase(guest_address);
  memory_->SetFunctionTableEntry(guest_address, nullptr);
}

void FunctionDispatcher::ForgetFunctions(const ModuleInfo& module) {
  for (const uint32_t address : module.functions) ForgetFunction(address);
  const ModuleTable* const table = FindTable(module.code_base);
  // FindTable accepts any address inside a module, so the base is compared to avoid clearing the
  // thunks of a different one.
  if (table && table->code_base == module.code_base) {
    // Thunks allocated after registration are not in the module's recorded list, so all those
    // handed out are walked here. next_thunk stays where it is, and a module registered again at
    // the same base gets new thunk addresses behind the old ones.
    for (uint32_t thunk = table->code_end(); thunk < table->next_thunk; thunk += kThunkSize) {
      ForgetFunction(thunk);
    }
  }
}

void FunctionDispatcher::RegisterModule(std::string_view name, uint32_t code_base,
                                        ModuleRegistration registration) {
  std::lock_guard guard(mutex_);
  // The lock does not stop a callback from registering another module on the same thread, and a
  // second recording would clear the first one's batch.
  if (recording_) {
    log::Critical(log::core_category(),
                  "[FATAL] RegisterModule called while already recording (re-entrancy)");
    FlushLogAndAbort();
  }
  if (const auto known = modules_.find(std::string(name)); known != modules_.end()) {
    log::Warn(log::core_category(),
              "RegisterModule: '{}' is already registered; cleaning up prior batch", name);
    // With the same base only the functions are forgotten and the address range stays. With
    // another base the old module goes entirely, its range included.
    if (known->second.code_base == code_base) {  // its table is used again
      ForgetFunctions(known->second);
    } else {
      UnregisterModule(name);
    }
  }
  log::Info(log::core_category(), "Registering module: {} (code_base={:08X})", name, code_base);

  // The destructor ends the recording even if the callback throws, so later calls of SetFunction
  // are not added to a stale batch.
  struct Recording {
    explicit Recording(FunctionDispatcher& dispatcher) : owner(dispatcher) {
      owner.batch_.clear();
      owner.recording_ = true;
    }
    ~Recording() {
      owner.recording_ = false;
      owner.batch_.clear();
    }
    FunctionDispatcher& owner;
  } recording(*this);
  // The callback enters its functions through the pointer it is given. The lock is held
  // throughout, so entries from other threads cannot slip into the batch.
  registration(this);
  log::Info(log::core_category(), "Module '{}' registered {} functions", name, batch_.size());
  // The batch is moved out before the guard's destructor clears it.
  modules_[std::string(name)] = {code_base, std::move(batch_)};
}

// Returns the range of thunk addresses that were handed out, end exclusive, or nothing if the name
// is unknown or the module has no table.
std::optional<std::pair<uint32_t, uint32_t>> FunctionDispatcher::UnregisterModule(
    std::string_view name) {
  std::lock_guard guard(mutex_);
  const auto known = modules_.find(std::string(name));
  if (known == modules_.end()) {
    log::Warn(log::core_category(), "UnregisterModule: module '{}' not found", name);
    return std::nullopt;
  }
  const ModuleInfo module = std::move(known->second);
  modules_.erase(known);
  log::Info(log::core_category(), "Unregistering module: {} ({} functions)", name,
            module.functions.size());
  // Must come before the table is erased, which holds the extent of the thunks, and before guest
  // memory drops its table, whose entries are cleared here.
  ForgetFunctions(module);

  const auto table = std::ranges::find(module_tables_, module.code_base, &ModuleTable::code_base);
  if (table == module_tables_.end()) return std::nullopt;
  // Copied now because erasing the table invalidates the iterator.
  const std::pair thunks(table->code_end(), table->next_thunk);
  module_tables_.erase(table);
  if (entrypoint_code_base_ == module.code_base) entrypoint_code_base_ = 0;
  memory_->DestroyFunctionTable(module.code_base);
  return thunks;
}

bool FunctionDispatcher::Execute(ThreadState* thread_state, uint32_t guest_address) {
  PPCFunc* const function = LookupFunction(guest_address);
  if (!function) {
    log::Error(log::cpu_category(), "Execute({:08X}): function not in function table",
               guest_address);
    return false;
  }
  // Guest code may call the host, which may execute guest code again, so the earlier binding is
  // put back afterwards.
  ThreadState* const previous = ThreadState::Get();
  ThreadState::Bind(thread_state);
  PPCContext& context = *thread_state->context();
  const uint64_t return_address = std::exchange(context.lr, kHostReturnAddress);
  context.r1 -= kCallFrameSize;
  function(context, memory_->virtual_membase());
  // Adding the size back, rather than restoring a saved value, relies on the guest function
  // returning with r1 as it found it.
  context.r1 += kCallFrameSize;
  context.lr = return_address;
  ThreadState::Bind(previous);
  return true;
}

uint64_t FunctionDispatcher::ExecuteWithArgs(ThreadState* thread_state, uint32_t guest_address,
                                             std::span<const uint64_t> arguments) {
  PPCContext& context = *thread_state->context();
  // Execute lowers r1 only later, so the frame is subtracted here already: the ninth argument goes
  // to r1 - 176 + 84, which is 92 below the present r1.
  auto parameter = static_cast<uint32_t>(context.r1 - kCallFrameSize + kStackArguments);
  // The first eight arguments go to r3 to r10. The rest take eight bytes each on the stack, of
  // which only the low 32 bits are written, in big-endian order.
  for (size_t i = 0; i < arguments.size(); ++i) {
    if (i < 8) {
      context.r(3 + static_cast<int>(i)) = arguments[i];
    } else {
      *memory_->TranslateVirtual<be_u32>(parameter) = static_cast<uint32_t>(arguments[i]);
      parameter += 8;
    }
  }
  return Execute(thread_state, guest_address) ? context.r3 : kNoSuchFunction;
}

uint64_t FunctionDispatcher::ExecuteInCriticalRegion(ThreadState* thread_state,
                                                     uint32_t guest_address,
                                                     std::span<const uint64_t> arguments) {
  // Held for the whole guest call, so other users of the global lock wait until the function
  // returns.
  std::lock_guard region(GetGlobalCriticalMutex());
  PPCContext& context = *thread_state->context();
  // The word at the start of the processor control region is 0 while an interrupt is handled.
  auto* const processor_word =
      memory_->TranslateVirtual<uint32_t>(static_cast<uint32_t>(context.r13));
  // The word is only zeroed and later put back unchanged, so its byte order does not matter.
  const uint32_t kept = std::exchange(*processor_word, 0);
  // At most five arguments are passed, in r3 to r7; further ones are dropped.
  const uint64_t result = ExecuteWithArgs(thread_state, guest_address,
                                          arguments.first(std::min<size_t>(arguments.size(), 5)));
  *processor_word = kept;
  return result;
}

}  // namespace orvane::runtime
