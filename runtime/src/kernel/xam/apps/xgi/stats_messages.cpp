// The statistics that the game writes during a match. Its leaderboard screens read them back
// through an enumerator, not through a message.
#include "guest_records.h"
#include "messages.h"

namespace orvane::kernel::xam::apps {
namespace {

// The counts in a message come from the game, so each is cut to one of these limits before an
// array is read. A view_count of 1000 reads 64 records and drops the rest without an error. One
// message can thus yield at most 64 * 128 = 8192 properties.
constexpr uint32_t kMostViews = 64;
constexpr uint32_t kMostProperties = 128;
// The next two limits count bytes in guest memory, not characters of the resulting hex text.
constexpr uint32_t kMostTextBytes = 512;
constexpr uint32_t kMostBinaryBytes = 256;

// Both the write and the flush message carry this block. It is laid over the game's buffer, so the
// order and width of the fields must stay as they are. views is the guest address of view_count
// ViewRecords.
struct StatsBlock {
  be_u32 handle;
  be_u64 xuid;
  be_u32 view_count, views;
};

// properties is again a guest address, of property_count UserPropertyRecords.
struct ViewRecord {
  be_u32 id, property_count, properties;
};

// Numbers become decimal text, while text and binary values become the hex of the bytes they point
// to. A type that no case names leaves the switch and is kept as the hex of the whole record, so
// its raw content is not lost.
std::string FormatValue(const GuestView& guest, const system::xam::X_USER_DATA& data) {
  const auto bytes = [&](uint32_t most) {
    // Such a value holds only a size and a guest address. The size is the game's, so it is cut to
    // the limit first: a text of 2000 bytes yields the hex of its first 512.
    const auto [size, address] = data.extent();
    return FormatHexBytes(guest.ReadArray<uint8_t>(address, std::min(size.get(), most)));
  };
  // clang-format off
  switch (data.type) {
    case UserDataType::kContext: return std::to_string(data.Get<uint32_t>());
    case UserDataType::kInt32: return std::to_string(data.Get<int32_t>());
    case UserDataType::kInt64: return std::to_string(data.Get<int64_t>());
    // Seventeen significant digits are enough to get the same double back from the text. A float
    // needs nine, so 0.1f is written as 0.100000001.
    case UserDataType::kDouble: return fmt::format("{:.17g}", data.Get<double>());
    case UserDataType::kUnicode: return bytes(kMostTextBytes);
    case UserDataType::kFloat: return fmt::format("{:.9g}", data.Get<float>());
    case UserDataType::kBinary: return bytes(kMostBinaryBytes);
    case UserDataType::kDateTime: return std::to_string(data.Get<uint64_t>());
  }
  // clang-format on
  return FormatHexBytes(std::bit_cast<std::array<uint8_t, sizeof data>>(data));
}

// Follows two levels of guest addresses, from the block to its views and from each view to its
// properties, and copies everything out. The result no longer depends on guest memory, which the
// game may reuse after the call. Views or properties with the same id are kept as separate entries
// in the order given.
SessionStatWrite ReadSessionStatViews(const GuestView& guest, const StatsBlock& block) {
  SessionStatWrite write = {.xuid = block.xuid};
  for (const ViewRecord& record :
       guest.ReadArray<ViewRecord>(block.views, std::min(block.view_count.get(), kMostViews))) {
    // The reference is used only within this round, because appending the next view may move the
    // earlier ones.
    SessionStatView& view = write.views.emplace_back(record.id);
    for (const UserPropertyRecord& property : guest.ReadArray<UserPropertyRecord>(
             record.properties, std::min(record.property_count.get(), kMostProperties))) {
      // The type code is stored beside the text because the text alone is ambiguous: 5 may have
      // been a context, an integer or a date.
      view.properties.push_back({.property_id = property.id,
                                 .type_code = static_cast<uint8_t>(property.data.type),
                                 .value = FormatValue(guest, property.data)});
    }
  }
  return write;
}

}  // namespace

// Only records the views under the session's handle. The match goes on, and nothing is advertised
// until a flush or another event does so.
X_RESULT XSessionWriteStats(XgiState& xgi, const Message& message) {
  const auto block = message.As<StatsBlock>();
  log::Info(log::krnl_category(),
            "[XEXONLINE][STATS] XSessionWriteStats({:08X}, {:016X}, {:08X}, {:08X})", block.handle,
            block.xuid, block.view_count, block.views);
  xgi.matches.RecordSessionStatWrites(block.handle, ReadSessionStatViews(message.guest, block));
  return X_ERROR_SUCCESS;
}

// Treats the flush as the end of one match and the start of the next: last views are recorded, the
// match is finished, new tracking begins, and the session is advertised again.
X_RESULT XSessionFlushStats(XgiState& xgi, const Message& message) {
  const auto block = message.As<StatsBlock>();
  log::Info(log::krnl_category(),
            "[XEXONLINE][STATS] XSessionFlushStats({:08X}, {:016X}, {:08X}, {:08X})", block.handle,
            block.xuid, block.view_count, block.views);
  // A flush may come without views. It then records no write but still finishes the match below.
  if (block.view_count != 0 && block.views != 0) {
    xgi.matches.RecordSessionStatWrites(block.handle, ReadSessionStatViews(message.guest, block));
  }
  // Works on a copy, so no table lock is held while FinishLocalMatch advertises. For an unknown
  // handle the game still gets success, and any views above have already been recorded.
  const std::optional<SystemLinkSession> session = xgi.sessions.CopySession(block.handle);
  if (!session) return X_ERROR_SUCCESS;
  // Must come before the new tracking begins, since it takes whatever track the handle has at that
  // moment.
  xgi.FinishLocalMatch(block.handle, *session);
  xgi.matches.BeginLocalMatchTracking(block.handle);
  xgi.PublishSessionAdvertisement(block.handle);
  log::Info(log::krnl_category(),
            "[XEXONLINE][STATS] flushed and replay-published leaderboard record for session {:08X}",
            block.handle);
  return X_ERROR_SUCCESS;
}

X_RESULT XSessionModifySkill(XgiState&, const Message& message) {
  log::Debug(log::krnl_category(), "XSessionModifySkill({:08X}, {}, {:08X}, {}, {}, {})",
             message.Word(0), message.Word(1), message.Word(2), message.Word(3), message.Word(4),
             message.Word(5));
  return X_ERROR_SUCCESS;
}

X_RESULT XUserReadStats(XgiState&, const Message& message) {
  struct Block {
    be_u32 title_id, xuid_count, xuids, spec_count, specs, results_size, results;
  };
  const auto block = message.As<Block>();
  log::Info(log::krnl_category(),
            "[XEXONLINE][STATS] XUserReadStats({}, {}, {:08X}, {}, {:08X}, {}, {:08X})",
            block.title_id, block.xuid_count, block.xuids, block.spec_count, block.specs,
            block.results_size, block.results);
  if (block.results == 0 || block.results_size == 0) return X_ERROR_SUCCESS;
  // Clears the full size that the game gave, so it finds zeros there and not leftover bytes.
  message.guest.Zero(block.results, block.results_size);
  log::Info(
      log::krnl_category(),
      "XUserReadStats direct request currently initialized safely; leaderboard UI uses "
      "populated XamUserCreateStatsEnumerator rows (title={:08X}, xuids={}, specs={}, size={})",
      block.title_id, block.xuid_count, block.spec_count, block.results_size);
  return X_ERROR_SUCCESS;
}

X_RESULT XUserResetStatsView(XgiState&, const Message& message) {
  log::Debug(log::krnl_category(), "XUserResetStatsView({:08X}, {})", message.Word(0),
             message.Word(1));
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::kernel::xam::apps
