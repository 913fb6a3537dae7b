/*
 * Ties a module to the record by which the guest knows it, and to the save stream. The constructor
 * allocates the record in guest memory and stores the module's handle there, which is the way back
 * from a record to the module through the object table. Saving writes a magic, the path, the
 * record's address and the object state, and restoring must read them in that order.
 */
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xmodule.h>

#include <utility>

#include "platform/name_case.h"

namespace orvane::system {
namespace {

constexpr uint32_t kSaveMagic = 0x584D4F44;  // "XMOD"

}  // namespace

XModule::XModule(KernelState* kernel_state, ModuleType module_type)
    : XObject(kernel_state, kObjectType), module_type_(module_type) {
  // Without a kernel state there is no guest memory to allocate from, and the module gets no
  // record.
  if (kernel_state) AllocateGuestModuleRecord();
}

void XModule::AllocateGuestModuleRecord() {
  guest_module_record_ = memory()->SystemAlloc(sizeof(X_LDR_DATA_TABLE_ENTRY), 32);
  if (guest_module_record_ == 0) return;
  memory()->TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(guest_module_record_)->handle = handle();
}

XModule::~XModule() {
  // Comes before the record is freed. The derived part is already destroyed here, so the kernel
  // state must not ask this module for its path or name.
  NotifyUnloaded();
  memory()->SystemFree(guest_module_record_);
}

void XModule::NotifyLoaded() {
  kernel_state()->OnModuleLoaded(this);
}
void XModule::NotifyUnloaded() {
  kernel_state()->OnModuleUnloaded(this);
}

bool XModule::Matches(std::string_view wanted) const {
  const std::string_view full_path = path();
  // Without a backslash rfind gives npos, and adding 1 wraps to 0, so the whole path is the file
  // name.
  const std::string_view file_name = full_path.substr(full_path.rfind('\\') + 1);
  return IsSameName(wanted, file_name) || IsSameName(wanted, name()) ||
         IsSameName(wanted, full_path);
}

X_STATUS XModule::FindResource(std::string_view, uint32_t*, uint32_t*) {
  return X_STATUS_UNSUCCESSFUL;
}

object_ref<XModule> XModule::FromGuestModuleRecord(KernelState* kernel_state,
                                                   const X_LDR_DATA_TABLE_ENTRY* record) {
  // Yields null when the handle has been closed or belongs to an object of another type.
  return kernel_state->object_table()->LookupObject<XModule>(
      GetHandleFromGuestModuleRecord(record));
}

bool XModule::Save(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "XModule {:08X} ({})", handle(), path());
  stream->Write(kSaveMagic);
  stream->Write(std::string_view(path()));
  stream->Write(guest_module_record_);
  return SaveObjectState(stream);
}

object_ref<XModule> XModule::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  if (stream->Read<uint32_t>() != kSaveMagic) return {};
  const auto path = stream->Read<std::string>();
  const auto guest_module_record = stream->Read<uint32_t>();
  // Needs the stream to stand at the object state, right after the record's address.
  const object_ref<XModule> module = UserModule::Restore(kernel_state, stream, path);
  if (!module) return {};
  log::Debug(log::sys_category(), "XModule {:08X} ({})", module->handle(), module->path());
  // The game goes on with the old record where guest memory came back too.
  if (guest_module_record != module->guest_module_record_ &&
      module->IsGuestModuleRecord(guest_module_record)) {
    // Takes up the saved record and frees the one that the constructor had just allocated, so the
    // module still owns exactly one.
    module->memory()->SystemFree(std::exchange(module->guest_module_record_, guest_module_record));
  }
  return module;
}

// The address comes from the stream and may point anywhere, so it is checked for readability
// before the handle is read from it.
bool XModule::IsGuestModuleRecord(uint32_t address) const {
  return memory()->IsReadable(address, sizeof(X_LDR_DATA_TABLE_ENTRY)) &&
         GetHandleFromGuestModuleRecord(
             memory()->TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(address)) == handle();
}

}  // namespace orvane::system
