// The one local player: an identity, fixed when the kernel state makes the profile, and the
// settings that games read and write. Those that belong to a title are kept in one file each. Any
// thread may call any operation.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xam/user_data.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

ORVANE_CVAR_DECLARE(std::string, user_profile_name);
ORVANE_CVAR_DECLARE(std::string, user_profile_xuid);
ORVANE_CVAR_DECLARE(std::string, user_profile_machine);

namespace orvane::system {
class KernelState;
}

namespace orvane::system::xam {

class UserProfile {
 public:
  static constexpr uint64_t kFallbackXuid = 0xB13EBABEBABEBABE;
  static constexpr size_t kMaxNameSize = 15;  // in bytes

  // The room after a guest's result records, where strings and binary values go.
  struct ExtraData {
    stream::ByteStream stream;
    uint32_t guest_address;  // of the stream's first byte
  };

  // Never changes once the profile has it: a new value is a new setting.
  class Setting {
   public:
    virtual ~Setting() = default;

    static constexpr bool IsTitleSpecific(uint32_t id) { return (id & 0x3F00) == 0x3F00; }
    static constexpr uint32_t MaxSizeOf(uint32_t id) { return id >> 16 & 0xFFF; }
    bool is_title_specific() const { return IsTitleSpecific(id); }

    // Into a record that the caller has zeroed. A value that does not fit into what is left of the
    // extra data reads as an empty one.
    virtual void Append(X_USER_DATA& record, ExtraData& extra) const = 0;
    // The content of the setting's file, and the setting that such a content makes of this one.
    // Only binary settings have any.
    virtual std::vector<uint8_t> Serialize() const { return {}; }
    virtual std::unique_ptr<Setting> Deserialize(std::vector<uint8_t>) const { return nullptr; }

    const uint32_t id;
    const UserDataType data_type;
    const bool has_value;

   protected:
    Setting(uint32_t setting_id, UserDataType type, bool is_set = true)
        : id(setting_id), data_type(type), has_value(is_set) {}
  };

  template <typename T, UserDataType kType>
  struct NumberSetting final : Setting {
    NumberSetting(uint32_t setting_id, T number) : Setting(setting_id, kType), value(number) {}
    void Append(X_USER_DATA& record, ExtraData&) const override {
      record.type = kType;
      record.Set(value);
    }
    const T value;
  };
  using Int32Setting = NumberSetting<int32_t, UserDataType::kInt32>;
  using FloatSetting = NumberSetting<float, UserDataType::kFloat>;

  struct UnicodeSetting final : Setting {
    UnicodeSetting(uint32_t setting_id, std::u16string text)
        : Setting(setting_id, UserDataType::kUnicode), value(std::move(text)) {}
    void Append(X_USER_DATA& record, ExtraData& extra) const override;
    const std::u16string value;
  };

  struct BinarySetting final : Setting {
    // Without a value.
    explicit BinarySetting(uint32_t setting_id)
        : Setting(setting_id, UserDataType::kBinary, false) {}
    BinarySetting(uint32_t setting_id, std::vector<uint8_t> bytes)
        : Setting(setting_id, UserDataType::kBinary), value(std::move(bytes)) {}
    void Append(X_USER_DATA& record, ExtraData& extra) const override;
    std::vector<uint8_t> Serialize() const override { return value; }
    std::unique_ptr<Setting> Deserialize(std::vector<uint8_t> bytes) const override;
    const std::vector<uint8_t> value;
  };

  UserProfile();

  KernelState* kernel_state() const { return kernel_state_; }
  void set_kernel_state(KernelState* kernel_state) { kernel_state_ = kernel_state; }

  uint64_t xuid() const { return xuid_; }
  const std::string& name() const { return name_; }  // valid UTF-8, never empty

  // Take the places of the settings with their ids. A title's own are saved at once, all of them or
  // none; false when that fails, and then the values hold for this run only.
  bool AddSettings(std::vector<std::unique_ptr<Setting>> settings);
  bool AddSetting(std::unique_ptr<Setting> setting);
  // Null for an id that was never added. A title's own is read from its file first, if need be.
  std::shared_ptr<const Setting> GetSetting(uint32_t id);

 private:
  struct Slot {
    std::shared_ptr<const Setting> setting;
    uint32_t loaded_title = 0;  // whose value it is
  };

  void AddDefaultSettings();
  void LoadTitleSettings();

  const uint64_t xuid_;
  const std::string name_;
  KernelState* kernel_state_ = nullptr;
  std::mutex mutex_;  // for the settings and their files
  std::unordered_map<uint32_t, Slot> settings_by_id_;
};

}  // namespace orvane::system::xam
