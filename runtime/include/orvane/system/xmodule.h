// A loaded module as a kernel object: one of the console's own libraries or an image of the game.
// The guest knows it by the address of its record.
#pragma once

#include <orvane/system/thunk_cache.h>
#include <orvane/system/xobject.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace orvane::runtime {
class Module;
}

namespace orvane::system {

class XModule : public XObject {
 public:
  static constexpr Type kObjectType = Type::kModule;

  enum class ModuleType : uint32_t { kKernelModule = 0, kUserModule = 1 };

  XModule(KernelState* kernel_state, ModuleType module_type);
  ~XModule() override;

  ModuleType module_type() const { return module_type_; }
  // The image of a user module that is loaded, or null.
  runtime::Module* image_module() const { return image_module_; }
  // An X_LDR_DATA_TABLE_ENTRY, which lives as long as the object. 0 when there was no memory.
  uint32_t guest_module_record() const { return guest_module_record_; }

  virtual const std::string& path() const = 0;
  virtual const std::string& name() const = 0;  // without folder and extension

  // Whether the name is the module's name, its path or the path's last part, in any case.
  bool Matches(std::string_view name) const;

  // Guest addresses; 0 when there is no such export. `caller_address` is where the guest asks from,
  // 0 for nowhere.
  virtual uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) = 0;
  virtual uint32_t GetProcAddressByName(std::string_view name) = 0;
  virtual X_STATUS FindResource(std::string_view name, uint32_t* out_address, uint32_t* out_size);

  // After a module was unloaded, with the thunks that the dispatcher took from it.
  void EvictThunkCacheRange(uint32_t low, uint32_t high) { thunk_cache_.EvictRange(low, high); }

  static object_ref<XModule> FromGuestModuleRecord(KernelState* kernel_state,
                                                   const X_LDR_DATA_TABLE_ENTRY* record);
  static X_HANDLE GetHandleFromGuestModuleRecord(const X_LDR_DATA_TABLE_ENTRY* record) {
    return record->handle;
  }

  bool Save(stream::ByteStream* stream) override;
  // Loads the image again. Always gives a user module.
  static object_ref<XModule> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  void NotifyLoaded();
  void NotifyUnloaded();
  void AllocateGuestModuleRecord();

  runtime::Module* image_module_ = nullptr;
  ThunkCache thunk_cache_;  // of this module's exports

 private:
  // Whether the guest's memory holds this module's record there.
  bool IsGuestModuleRecord(uint32_t address) const;

  const ModuleType module_type_;
  uint32_t guest_module_record_ = 0;
};

}  // namespace orvane::system
