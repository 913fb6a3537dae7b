// Device registers behind guest addresses. Their host pages are inaccessible: a plain load or store
// faults, the handler recognises the instruction and asks the device. Other faults in guest memory
// go to guest memory itself, with the global critical region held. One handler per process.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace orvane {
struct HostException;
}

namespace orvane::runtime {

// The thread context is always null. Values are guest values.
using MMIOReadCallback = uint32_t (*)(void* thread_context, void* context, uint32_t address);
using MMIOWriteCallback = void (*)(void* thread_context, void* context, uint32_t address,
                                   uint32_t value);

// Holds the guest addresses that equal address under the mask.
struct MMIORange {
  uint32_t address;
  uint32_t mask;
  uint32_t size;
  void* context;
  MMIOReadCallback read;
  MMIOWriteCallback write;
};

// A load or store of the host processor that touched a device.
struct MovAccess {
  uint32_t length;
  bool is_load;
  bool byte_swap;  // the instruction swaps bytes itself
  uint32_t value_register;
  bool is_constant;  // stores an immediate
  uint32_t constant;
};
bool DecodeMovAccess(const uint8_t* instruction, MovAccess* out_access);

class MMIOHandler {
 public:
  using HostToGuestCallback = uint32_t (*)(const void* context, const void* host_address);
  // Called with the global critical region held; true when the access may be retried.
  using AccessViolationCallback = bool (*)(void* context, void* host_address, bool is_write);

  // Null when a handler is installed already.
  static std::unique_ptr<MMIOHandler> Install(uint8_t* virtual_membase, uint8_t* physical_membase,
                                              uint8_t* membase_end,
                                              HostToGuestCallback host_to_guest,
                                              const void* host_to_guest_context,
                                              AccessViolationCallback access_violation,
                                              void* access_violation_context);
  virtual ~MMIOHandler();
  MMIOHandler(const MMIOHandler&) = delete;
  MMIOHandler& operator=(const MMIOHandler&) = delete;

  static MMIOHandler* global_handler() { return global_handler_; }

  bool AddRange(uint32_t address, uint32_t mask, uint32_t size, void* context,
                MMIOReadCallback read, MMIOWriteCallback write);
  MMIORange* FindRange(uint32_t address);

  // Device accesses that translated code knows to be such. False when no range holds the address.
  bool TryLoad(uint32_t address, uint32_t* out_value);
  bool TryStore(uint32_t address, uint32_t value);

 private:
  MMIOHandler() = default;
  static bool ExceptionCallbackThunk(HostException* exception, void* data);
  bool ExceptionCallback(HostException* exception);
  bool AccessDevice(const MMIORange& range, uint32_t address, HostException* exception);

  static inline MMIOHandler* global_handler_ = nullptr;

  uint8_t* virtual_membase_ = nullptr;
  uint8_t* physical_membase_ = nullptr;
  uint8_t* membase_end_ = nullptr;
  HostToGuestCallback host_to_guest_ = nullptr;
  const void* host_to_guest_context_ = nullptr;
  AccessViolationCallback access_violation_ = nullptr;
  void* access_violation_context_ = nullptr;
  std::vector<MMIORange> ranges_;
};

}  // namespace orvane::runtime
