/*
 * Turns host access violations inside the guest mapping into device accesses or passes them to a
 * callback. A fault in a registered range is carried out by decoding the host instruction, calling
 * the device and stepping over the instruction. Other faults are handled under the global mutex,
 * and the instruction is run again if they are resolved. TryLoad and TryStore reach the same
 * ranges without a fault. One handler at a time can be registered in the process.
 */
#include <orvane/core/endian.h>
#include <orvane/core/log.h>
#include <orvane/platform/exception_handler.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/ppc/runtime_calls.h>
#include <orvane/system/mmio_handler.h>

#include <algorithm>
#include <mutex>

namespace orvane::runtime {

using Operation = HostException::AccessViolationOperation;

// Returns null if a handler is already registered. The caller owns the result; global_handler_
// merely refers to it until the destructor clears it.
std::unique_ptr<MMIOHandler> MMIOHandler::Install(uint8_t* virtual_membase,
                                                  uint8_t* physical_membase, uint8_t* membase_end,
                                                  HostToGuestCallback host_to_guest,
                                                  const void* host_to_guest_context,
                                                  AccessViolationCallback access_violation,
                                                  void* access_violation_context) {
  if (global_handler_) return nullptr;
  std::unique_ptr<MMIOHandler> handler(new MMIOHandler);
  handler->virtual_membase_ = virtual_membase;
  handler->physical_membase_ = physical_membase;
  handler->membase_end_ = membase_end;
  handler->host_to_guest_ = host_to_guest;
  handler->host_to_guest_context_ = host_to_guest_context;
  handler->access_violation_ = access_violation;
  handler->access_violation_context_ = access_violation_context;
  // The fields are filled in first, because a fault may reach the thunk as soon as it is
  // installed.
  ExceptionHandler::Install(ExceptionCallbackThunk, handler.get());
  global_handler_ = handler.get();
  return handler;
}

MMIOHandler::~MMIOHandler() {
  // Uninstalled with the same pair of function and object that Install registered, so that no
  // later fault is sent to a destroyed handler.
  ExceptionHandler::Uninstall(ExceptionCallbackThunk, this);
  if (global_handler_ == this) {
    global_handler_ = nullptr;
  } else {
    log::Error(log::core_category(), "~MMIOHandler: global_handler_ does not match this instance");
  }
}

// The address must have no bits outside the mask, or FindRange can never match it. Where ranges
// overlap, the one added first wins. Growing the vector may invalidate pointers returned by
// FindRange.
bool MMIOHandler::AddRange(uint32_t address, uint32_t mask, uint32_t size, void* context,
                           MMIOReadCallback read, MMIOWriteCallback write) {
  ranges_.push_back({address, mask, size, context, read, write});
  return true;
}

// The mask alone decides, not the size: with address 0x7FC80000 and mask 0xFFFF0000, an access to
// 0x7FC80714 is reduced to 0x7FC80000 and matches.
MMIORange* MMIOHandler::FindRange(uint32_t address) {
  const auto found = std::ranges::find_if(
      ranges_, [&](const MMIORange& range) { return (address & range.mask) == range.address; });
  return found == ranges_.end() ? nullptr : &*found;
}

// The value is passed on as the device gives it, without a swap. If no range matches, out_value is
// left untouched.
bool MMIOHandler::TryLoad(uint32_t address, uint32_t* out_value) {
  const MMIORange* const range = FindRange(address);
  if (range) *out_value = range->read(nullptr, range->context, address);
  return range != nullptr;
}

bool MMIOHandler::TryStore(uint32_t address, uint32_t value) {
  const MMIORange* const range = FindRange(address);
  if (range) range->write(nullptr, range->context, address, value);
  return range != nullptr;
}

bool MMIOHandler::ExceptionCallbackThunk(HostException* exception, void* data) {
  return static_cast<MMIOHandler*>(data)->ExceptionCallback(exception);
}

// True resumes the thread with its context as it then stands; false means the fault was not
// handled here.
bool MMIOHandler::ExceptionCallback(HostException* exception) {
  if (exception->code != HostException::Code::kAccessViolation ||
      exception->access_violation_operation == Operation::kUnknown) {
    return false;
  }
  auto* const fault_address = reinterpret_cast<uint8_t*>(exception->fault_address);
  if (fault_address < virtual_membase_ || fault_address > membase_end_) return false;
  // Devices are looked up by guest address, so just the part below the physical view is checked
  // for them.
  if (fault_address < physical_membase_) {
    const uint32_t address = host_to_guest_(host_to_guest_context_, fault_address);
    if (const MMIORange* const range = FindRange(address)) {
      // Returns before the global mutex is taken below, so this path does not acquire it for the
      // device callback.
      return AccessDevice(*range, address, exception);
    }
  }

  const bool is_write = exception->access_violation_operation == Operation::kWrite;
  // Memory changes its watches under the same mutex, so the protection read below cannot change
  // through them before the callback runs.
  std::lock_guard region(GetGlobalCriticalMutex());
  size_t length;
  memory::PageAccess access;
  // Another thread may have dealt with it while this one waited.
  if (memory::QueryProtect(fault_address, &length, &access) &&
      access != memory::PageAccess::kNoAccess &&
      !(is_write && access == memory::PageAccess::kReadOnly)) {
    // The page now permits this access, so running the instruction again is enough. A write to a
    // page that is still read-only does not get here.
    return true;
  }
  return access_violation_ && access_violation_(access_violation_context_, fault_address, is_write);
}

// Does what the faulting instruction would have done, and goes on after it.
bool MMIOHandler::AccessDevice(const MMIORange& range, uint32_t address, HostException* exception) {
  HostThreadContext& context = *exception->thread_context;
  MovAccess access;
  if (!DecodeMovAccess(reinterpret_cast<const uint8_t*>(context.rip), &access)) {
    log::Error(log::core_category(), "Unable to decode MMIO load or store instruction at {:p}",
               reinterpret_cast<const void*>(context.rip));
    // The instruction pointer has not been moved and no device has been called.
    return false;
  }
  // Devices speak in guest values, plain moves in the order of the bytes in memory.
  const auto in_order = [&](uint32_t value) { return access.byte_swap ? value : ByteSwap(value); };
  uint64_t& value_register = context.int_registers[access.value_register];
  if (access.is_load) {
    // If the device returns 0x11223344, a byte-swapping load puts that into the register, while a
    // plain move gets 0x44332211. The upper 32 bits become zero, as after any 32-bit move on
    // x86-64.
    value_register = in_order(range.read(nullptr, range.context, address));
    // Marks the register as changed for the code that restores the thread's context.
    exception->modified_int_registers |= 1 << access.value_register;
  } else {
    // The value is either part of the instruction itself or the low 32 bits of the source
    // register.
    const uint32_t value =
        access.is_constant ? access.constant : static_cast<uint32_t>(value_register);
    range.write(nullptr, range.context, address, in_order(value));
  }
  // Without this step the thread would fault on the same instruction again and repeat the device
  // access.
  context.rip += access.length;
  return true;
}

// Needs an installed handler, since the pointer is used without a check. False tells the caller
// that the address belongs to no device.
bool TryLoadDevice(uint32_t address, uint32_t* out_value) {
  return MMIOHandler::global_handler()->TryLoad(address, out_value);
}
bool TryStoreDevice(uint32_t address, uint32_t value) {
  return MMIOHandler::global_handler()->TryStore(address, value);
}

}  // namespace orvane::runtime
