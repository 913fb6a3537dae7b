// What the game tells and asks about its local users.
#include <orvane/kernel/xam/achievements.h>

#include "guest_records.h"
#include "messages.h"

namespace orvane::kernel::xam::apps {
namespace {

// The index and the 12 bytes after it fill 16 bytes, which puts the message's own fields at offset
// 16. The handlers here use only the index, but the padding must stay.
struct UserHead {
  be_u32 index;
  uint8_t unread[12];
};

}  // namespace

// Stores the value without advertising it. Peers see it when a session of this user is next
// published, as PublishSessionAdvertisement copies the user's tables then.
X_RESULT XGIUserSetContextEx(XgiState& xgi, const Message& message) {
  struct Block {
    UserHead user;
    UserContextRecord context;
  };
  const auto [user, context] = message.As<Block>();
  xgi.users.SetContext(user.index, context.id, context.value);
  log::Info(log::krnl_category(),
            "[XEXONLINE] XGIUserSetContextEx user={} context={:08X} value={:08X}", user.index,
            context.id, context.value);
  return X_ERROR_SUCCESS;
}

// The record at the address serves both ways: the game fills in the id, and the same record is
// written back with the value.
X_RESULT XGIUserGetContext(XgiState& xgi, const Message& message) {
  struct Block {
    UserHead user;
    be_u32 context_address;
  };
  const auto [user, address] = message.As<Block>();
  auto context = message.guest.Read<UserContextRecord>(address);
  // One copy serves both lookups below, so a context set by another thread in between cannot make
  // them disagree.
  const auto contexts = xgi.users.Copy(user.index).contexts;
  const bool found = contexts.contains(context.id);
  // A context that was never set reads as 0 and the call still succeeds. Only the log tells it
  // from one that was set to 0.
  context.value = found ? contexts.at(context.id) : 0;
  message.guest.Write(address, context);
  log::Info(log::krnl_category(),
            "[XEXONLINE] XGIUserGetContext user={} context={:08X} value={:08X} found={}",
            user.index, context.id, context.value, found);
  return X_ERROR_SUCCESS;
}

// The message gives no type, so it is derived from the property's id.
X_RESULT XGIUserSetPropertyEx(XgiState& xgi, const Message& message) {
  struct Block {
    UserHead user;
    be_u32 id, size, value_address;
  };
  const auto block = message.As<Block>();
  // The size is cut to the room in data before it is narrowed to a byte. Narrowing first would
  // turn a size of 300 into 44.
  SystemLinkProperty property = {
      .id = block.id,
      .type = static_cast<uint8_t>(system::xam::TypeOfId(block.id)),
      .size = static_cast<uint8_t>(std::min<size_t>(block.size, sizeof property.data))};
  // The bytes are copied as they lie in guest memory, with no change of byte order.
  std::ranges::copy(message.guest.ReadArray<uint8_t>(block.value_address, property.size),
                    property.data.begin());
  xgi.users.SetProperty(block.user.index, property);
  // Logs the size the game gave, next to only those bytes that were kept.
  log::Info(log::krnl_category(),
            "[XEXONLINE] XGIUserSetPropertyEx user={} property={:08X} type={} size={} ptr={:08X} "
            "value={}",
            block.user.index, property.id, property.type, block.size, block.value_address,
            FormatHexBytes({property.data.data(), property.size}));
  return X_ERROR_SUCCESS;
}

X_RESULT XGIUserWriteAchievements(XgiState& xgi, const Message& message) {
  struct Achievement {
    be_u32 user_index, id;
  };
  const uint32_t count = message.Word(0), address = message.Word(1);
  log::Debug(log::krnl_category(), "XGIUserWriteAchievements({}, {:08X})", count, address);
  const auto achievements = message.guest.ReadArray<Achievement>(address, count);
  // Fewer entries than asked for means that the array could not be read in full. The check
  // precedes the loop, so if 2 of 3 entries were read, none is unlocked.
  if (achievements.size() != count) return kInvalidArgument;
  // Each entry names its own user, so one message can unlock achievements for several.
  for (const auto& [user_index, id] : achievements) UnlockAchievement(&xgi.kernel, user_index, id);
  return X_ERROR_SUCCESS;
}

X_RESULT XUserGetANID(XgiState&, const Message& message) {
  log::Debug(log::krnl_category(), "XUserGetANID({:08X}, {:08X}, {:08X}, {:08X})", message.Word(0),
             message.Word(1), message.Word(2), message.Word(3));
  return X_ERROR_SUCCESS;
}

X_RESULT XInvalidateGamerTileCache(XgiState&, const Message&) {
  log::Info(log::krnl_category(),
            "[XEXONLINE][PROFILE] XInvalidateGamerTileCache -> local cache invalidated");
  return X_ERROR_SUCCESS;
}

// Takes the extent from the message itself and assumes no layout: the whole buffer is cleared,
// whatever its length.
X_RESULT ProbeCapabilities(XgiState&, const Message& message) {
  message.guest.Zero(message.buffer, message.length);
  log::Info(log::krnl_category(),
            "[XEXONLINE][XGI] capability probe 0x000B0071 -> empty local result ({} bytes)",
            message.length);
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::kernel::xam::apps
