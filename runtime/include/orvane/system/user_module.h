// The game's executable, or a library of the game, loaded from a file. One thread loads it;
// afterwards any thread may ask.
#pragma once

#include <orvane/system/module.h>
#include <orvane/system/xex_format.h>
#include <orvane/system/xmodule.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace orvane::filesystem {
class Entry;
}
namespace orvane::runtime {
class XexModule;
}

namespace orvane::system {

class UserModule final : public XModule {
 public:
  enum class ModuleFormat : uint32_t { kNone = 0, kXex = 1, kElf = 2 };

  explicit UserModule(KernelState* kernel_state) : XModule(kernel_state, ModuleType::kUserModule) {}
  ~UserModule() override;

  // A patch beside the file is applied if the configuration says so.
  X_STATUS LoadFromFile(std::string_view path);
  // X_STATUS_PENDING asks for LoadContinue.
  X_STATUS LoadFromMemory(std::span<const uint8_t> file);
  X_STATUS LoadContinue();
  void AfterLoad() {}
  X_STATUS Unload();

  const std::string& path() const override { return path_; }
  const std::string& name() const override { return name_; }
  bool is_library() const { return is_library_; }
  uint32_t entry_point() const { return entry_point_; }
  uint32_t default_stack_size() const { return default_stack_size_; }
  uint32_t title_id() const;
  // The image when the file is a XEX, or null.
  runtime::XexModule* xex_module() const;

  uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) override;
  uint32_t GetProcAddressByName(std::string_view name) override;
  X_STATUS FindResource(std::string_view name, uint32_t* out_address, uint32_t* out_size) override;

  X_STATUS GetOptionalHeader(uint32_t key, runtime::XexOptionalHeader* out_header) const;
  // The value, or the guest address of what the header holds under the key; 0 when it is not there.
  X_STATUS GetOptionalHeaderValue(uint32_t key, uint32_t* out_value) const;
  // The same for any header in guest memory.
  static X_STATUS GetOptionalHeaderValue(memory::Memory& memory, uint32_t header_address,
                                         uint32_t key, uint32_t* out_value);

  std::optional<runtime::XexTlsInfo> tls_info() const;

  // What the kernel state keeps of a library of the game, under the global critical region.
  struct Use {
    uint32_t load_count = 1;
    std::string translated_name;  // that its translated code is registered under
  };
  Use& use() { return use_; }

  static object_ref<UserModule> Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                        std::string_view path);

 private:
  // The first step of loading, as LoadFromMemory.
  X_STATUS ReadFile(std::string_view path);
  X_STATUS ReadEntry(filesystem::Entry& entry);
  bool ApplyPatchFile(std::string_view path);

  std::string name_;
  std::string path_;
  uint32_t guest_xex_header_ = 0;
  ModuleFormat module_format_ = ModuleFormat::kNone;
  bool is_library_ = false;
  uint32_t entry_point_ = 0;
  uint32_t default_stack_size_ = 0;
  std::unique_ptr<runtime::Module> image_;
  Use use_;
};

}  // namespace orvane::system
