// A running title with the four apps, off the machine's network, and the means to message them.
#pragma once

#include <orvane/kernel/xam/apps.h>
#include <orvane/system/xam/app_manager.h>
#include <orvane/system/xam/user_profile.h>

#include "kernel/xam/apps/message.h"
#include "kernel/xam/net/testing/loopback_link.h"
#include "testing/running_title.h"

namespace orvane::kernel::xam::apps {

using Words = std::vector<uint32_t>;

constexpr uint32_t High(uint64_t value) {
  return static_cast<uint32_t>(value >> 32);
}
constexpr uint32_t Low(uint64_t value) {
  return static_cast<uint32_t>(value);
}

class AppsTest : public ::testing::Test {
 protected:
  static constexpr uint64_t kLocalXuid = system::xam::UserProfile::kFallbackXuid;
  // Enumerators without a value count up from the one before, and the gaps are bridged by explicit
  // values: kSetProperty is 0x000B0007 and kMigrate is 0x000B001E. Inserting one in the middle
  // shifts those after it.
  enum Xgi : uint32_t {
    kSetContext = 0x000B0006,
    kSetProperty,
    kWriteAchievements,
    kCreate = 0x000B0010,
    kDelete,
    kJoin,
    kLeave,
    kStart,
    kEnd,
    kSearch,
    kModify = 0x000B0018,
    kGetInvitation,
    kArbitrate,
    kSearchById,
    kSearchEx,
    kGetDetails,
    kMigrate,
    kWriteStats = 0x000B0025,
    kFlushStats,
    kGetContext = 0x000B0041,
    kSearchByIds = 0x000B0060,
    kSearchWeighted = 0x000B0065,
  };

  AppsTest() { RegisterApps(&title_.state()); }

  // In guest memory, with zeros after them up to the end of a page.
  uint32_t Put(const Words& words = {}) {
    // One word more than given, so that an empty list still gets an address of its own: no words
    // take 4 bytes, two words take 12.
    const auto size = static_cast<uint32_t>(4 * words.size() + 4);
    const uint32_t address = title_.memory().SystemAlloc(size, 32);
    guest_.WriteArray(address, std::vector<be_u32>(words.begin(), words.end()));
    return address;
  }
  // Empty, rather than filled with zeros, when the guest does not hold the whole count.
  Words Get(uint32_t address, uint32_t count = 1) const {
    const auto words = guest_.ReadArray<be_u32>(address, count);
    return {words.begin(), words.end()};
  }
  uint32_t WordAt(uint32_t address) const { return guest_.Read<be_u32>(address); }
  std::string Hex(uint32_t address, uint32_t size) const {
    return FormatHexBytes(guest_.ReadArray<uint8_t>(address, size));
  }

  // The block is freed before this returns, so anything an app writes into it is lost. For an
  // output, Put a separate buffer and pass its address as a word of the block. The length is in
  // bytes and leaves out the spare word: three words give 12.
  X_RESULT SendTo(uint32_t app, uint32_t message, const Words& block = {}) {
    const uint32_t address = Put(block);
    const X_RESULT result = title_.state().app_manager()->DispatchMessageSync(
        app, message, address, static_cast<uint32_t>(4 * block.size()));
    title_.memory().SystemFree(address);
    return result;
  }
  X_RESULT Send(Xgi message, const Words& block) { return SendTo(0xFB, message, block); }

  // Whether the model in Python agrees with what it finds in the test's folder.
  bool ModelAgrees(std::string_view check) const {
    return std::system(
               fmt::format("'{}' '{}' {} '{}'", VEYRA_PYTHON, XGI_MODEL, check, folder_.string())
                   .c_str()) == 0;
  }

  // Members are built in this order and destroyed in reverse, so the link exists for as long as
  // the title does. The two members below take their values from title_ and must stay after it.
  LoopbackLink link_;
  testing::RunningTitle title_{{.achievements = {{.id = 1}, {.id = 2}}}};
  const GuestView guest_{&title_.memory()};
  const std::filesystem::path folder_ = title_.user_data().parent_path();
};

}  // namespace orvane::kernel::xam::apps
