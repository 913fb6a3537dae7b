// Which host function runs a guest address. Keeps the map of translated functions, mirrors it into
// the guest function tables that indirect calls read, hands out guest addresses for host functions
// and lets the runtime call guest code.
#pragma once

#include <orvane/ppc/context.h>

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace orvane {
class ThreadState;
}
namespace orvane::memory {
class Memory;
}

namespace orvane::runtime {

class ExportResolver;

class IModuleRegistrar {
 public:
  virtual bool SetFunction(uint32_t guest_address, PPCFunc* function) = 0;

 protected:
  ~IModuleRegistrar() = default;
};

using ModuleRegistration = void (*)(IModuleRegistrar* registrar);

class FunctionDispatcher final : public IModuleRegistrar {
 public:
  FunctionDispatcher(memory::Memory* memory, ExportResolver* export_resolver);

  memory::Memory* memory() const { return memory_; }
  ExportResolver* export_resolver() const { return export_resolver_; }

  // Reserves a module's address ranges and creates its function table after the image.
  bool InitializeFunctionTable(uint32_t code_base, uint32_t code_size, uint32_t image_base,
                               uint32_t image_size, bool is_entrypoint);
  bool SetFunction(uint32_t guest_address, PPCFunc* function) override;
  PPCFunc* LookupFunction(uint32_t guest_address);
  // The guest address of the translated function that the host's instruction is part of. For crash
  // reports: waits for nobody, and may find nothing instead.
  std::optional<uint32_t> FindFunctionAround(const void* instruction);
  // The code base of the module that holds the address, 0 when none does.
  uint32_t FindModuleCodeBase(uint32_t address);
  // A new guest address for the function, in the thunk space of the caller's module (the
  // executable's for caller address 0). 0 on failure.
  uint32_t AllocateThunk(PPCFunc* function, uint32_t caller_address);

  void RegisterModule(std::string_view name, uint32_t code_base, ModuleRegistration registration);
  // The thunks that were allocated in the module: [first, end).
  std::optional<std::pair<uint32_t, uint32_t>> UnregisterModule(std::string_view name);

  // Guest calls from the host, on the calling thread with the registers of thread_state. False when
  // nothing is registered at the address; the other two then give 0xDEADBABE instead of r3.
  bool Execute(ThreadState* thread_state, uint32_t guest_address);
  uint64_t ExecuteWithArgs(ThreadState* thread_state, uint32_t guest_address,
                           std::span<const uint64_t> arguments);
  // As an interrupt: in the global critical region. Takes at most five arguments.
  uint64_t ExecuteInCriticalRegion(ThreadState* thread_state, uint32_t guest_address,
                                   std::span<const uint64_t> arguments);

 private:
  struct ModuleTable {
    uint32_t code_base;
    uint32_t code_size;
    uint32_t image_base;
    uint32_t image_size;
    uint32_t next_thunk;
    uint32_t thunk_end;

    uint32_t code_end() const { return code_base + code_size; }
    // The module's function table lies after its image.
    uint32_t table_end() const { return image_base + image_size + (thunk_end - code_base) * 2; }
  };
  struct ModuleInfo {
    uint32_t code_base;
    std::vector<uint32_t> functions;
  };

  // These are called with the mutex held.
  ModuleTable* FindTable(uint32_t address);
  ModuleTable* FindCallersTable(uint32_t caller_address);
  void ForgetFunction(uint32_t guest_address);
  void ForgetFunctions(const ModuleInfo& module);

  memory::Memory* memory_;
  ExportResolver* export_resolver_;
  std::recursive_mutex mutex_;  // after the global critical region, before the table mutex
  std::unordered_map<uint32_t, PPCFunc*> functions_;
  std::vector<ModuleTable> module_tables_;
  uint32_t entrypoint_code_base_ = 0;
  bool recording_ = false;
  std::vector<uint32_t> batch_;
  std::unordered_map<std::string, ModuleInfo> modules_;
};

}  // namespace orvane::runtime
