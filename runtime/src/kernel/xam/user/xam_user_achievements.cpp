// The title's achievements, with those marked that the player has.
#include <orvane/kernel/xam/achievements.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

#include "kernel/xam/user/local_user.h"

namespace orvane::kernel::xam {
namespace {

// The label, the description, and what stands for it while it is locked. The low bits of a
// request's flags ask for them, in this order.
constexpr size_t kTextCount = 3;
// Three texts give the mask 7.
constexpr u32 kAnyText = (1 << kTextCount) - 1;
// Shared by the three texts of an item, terminators included: 464 bytes are 232 UTF-16 units.
constexpr u32 kTextBytesPerItem = 464;
constexpr u32 kUnlockedFlag = 0x20000;

// Guest layout: 4 + 12 + 4 + 4 + 8 + 4 = 36 bytes. There is no padding, so the record size is not
// a multiple of 8 despite the 64-bit time.
struct X_ACHIEVEMENT_RECORD {
  be_u32 id;
  be_u32 text_addresses[kTextCount];
  be_u32 image_id;
  be_u32 score;
  be_u64 unlocked_at;
  be_u32 flags;
};
static_assert(sizeof(X_ACHIEVEMENT_RECORD) == 36);

// The texts are held apart from the record because their guest addresses are known only when a
// page is written.
struct AchievementEntry {
  X_ACHIEVEMENT_RECORD record;  // without addresses
  std::array<std::u16string, kTextCount> texts;
};

// 36 bytes without texts and 500 with them. A single text flag already reserves the full text
// room. The enumerator and the buffer size told to the game both come from here, so they agree.
constexpr u32 ItemSizeFor(u32 flags) {
  return u32{sizeof(X_ACHIEVEMENT_RECORD)} + (flags & kAnyText ? kTextBytesPerItem : 0);
}

// The text's address, or 0 when there is no room left for it.
uint32_t AppendText(std::span<be<char16_t>>& room, uint32_t& address, std::u16string_view text) {
  const size_t length = text.size() + 1;
  // Nothing is written or advanced for a text that does not fit, so a shorter one after it may
  // still find room.
  if (length > room.size()) return 0;
  WriteGuestText(room, text);
  room = room.subspan(length);
  // Returns the address before the advance. "Win" takes 4 units with its terminator, so the next
  // text lies 8 bytes further on.
  return std::exchange(address, address + static_cast<u32>(length * sizeof(char16_t)));
}

class XStaticAchievementEnumerator final : public system::XEnumerator {
 public:
  XStaticAchievementEnumerator(system::KernelState* kernel_state, u32 items_per_call, u32 flags,
                               std::vector<AchievementEntry> entries)
      : XEnumerator(kernel_state, items_per_call, ItemSizeFor(flags)),
        flags_(flags),
        entries_(std::move(entries)) {}

  X_RESULT WriteItems(uint32_t guest_buffer, uint8_t* buffer, uint32_t* out_item_count) override {
    // The buffer must hold a full page, even when fewer items are left.
    if (!IsGuestBuffer(guest_buffer, items_per_enumerate() * item_size())) {
      return X_ERROR_INVALID_PARAMETER;
    }
    const std::lock_guard region(runtime::GetGlobalCriticalMutex());
    // The last page may be short: 25 entries at 10 per call come as 10, 10 and 5, and the next
    // call reports the end.
    const size_t count = std::min(items_per_enumerate(), entries_.size() - cursor_);
    if (count == 0) return X_ERROR_NO_MORE_FILES;
    // Texts begin after the slots of a full page, also on a short one: with 10 per call, at byte
    // 360.
    const size_t texts_offset = items_per_enumerate() * sizeof(X_ACHIEVEMENT_RECORD);
    auto text_address = static_cast<uint32_t>(guest_buffer + texts_offset);
    // Without text flags the buffer has no such room, but then no text is written through this
    // span either.
    std::span room(reinterpret_cast<be<char16_t>*>(buffer + texts_offset),
                   count * kTextBytesPerItem / sizeof(char16_t));
    for (auto& record : std::span(reinterpret_cast<X_ACHIEVEMENT_RECORD*>(buffer), count)) {
      const AchievementEntry& entry = entries_[cursor_++];
      // The copy sets all addresses to 0, which is what remains for texts that were not asked for.
      record = entry.record;
      for (size_t i = 0; i < kTextCount; ++i) {
        // Bit 0 asks for the label, bit 1 for the description, bit 2 for the locked text.
        if (flags_ >> i & 1)
          record.text_addresses[i] = AppendText(room, text_address, entry.texts[i]);
      }
    }
    if (out_item_count) *out_item_count = static_cast<uint32_t>(count);
    return X_ERROR_SUCCESS;
  }

 private:
  const u32 flags_;
  const std::vector<AchievementEntry> entries_;
  size_t cursor_ = 0;
};

std::vector<AchievementEntry> ListAchievements(u32 title_id) {
  const util::XdbfReader database = kernel_state()->title_xdbf();
  const u32 language = database.GetExistingLanguage(cvars::user_language());
  const auto text = [&](uint16_t id) {
    return string::ToUtf16Lossy(database.GetStringTableEntry(language, id));
  };
  std::vector<AchievementEntry> entries;
  for (const util::XdbfAchievement& stored : database.GetAchievements()) {
    const u32 id = stored.id;
    // Looked up once, while the list is made. An unlock that comes later does not show in an
    // enumerator that already exists.
    const auto unlock = QueryAchievementUnlock(kernel_state(), Profile().xuid(), title_id, id);
    // An achievement still locked gets the time 0 and keeps its stored flags. The addresses are
    // left out and so start as 0.
    entries.push_back({.record = {.id = id,
                                  .image_id = stored.image_id,
                                  .score = stored.gamerscore.get(),
                                  .unlocked_at = unlock ? unlock->unlocked_at_filetime : 0,
                                  .flags = stored.flags | (unlock ? kUnlockedFlag : 0)},
                       .texts = {text(stored.name_id), text(stored.description_id),
                                 text(stored.locked_text_id)}});
  }
  return entries;
}

}  // namespace

u32 XamUserCreateAchievementEnumerator_entry(u32 title_id, u32 user_index, u32, u32 flags, u32,
                                             u32 items_per_call, mapped_u32 out_buffer_size,
                                             mapped_u32 out_handle) {
  constexpr EnumeratorSource kSource = {kGameInterfaceAppId, 0xB000A, 0xB000B};
  // A page of 0 items would make WriteItems report the end at once, so it is refused here.
  if (items_per_call == 0 || !out_buffer_size || user_index >= kUserCount || !out_handle) {
    return X_ERROR_INVALID_PARAMETER;
  }
  *out_buffer_size = items_per_call * ItemSizeFor(flags);
  // The buffer size is already written at this point and stays so if the setup below fails. Title
  // 0 means the running title.
  const auto enumerator = system::make_object<XStaticAchievementEnumerator>(
      kernel_state(), items_per_call, flags,
      ListAchievements(title_id != 0 ? title_id : kernel_state()->title_id()));
  // The handle is handed out only after this succeeds.
  const X_STATUS status = InitializeEnumerator(*enumerator, user_index, kSource);
  if (XFailed(status)) return status;
  *out_handle = enumerator->handle();
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserCreateAchievementEnumerator);

}  // namespace orvane::kernel::xam
