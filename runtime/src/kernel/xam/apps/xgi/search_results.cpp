// Lobbies as the game's search results.
#include <orvane/system/kernel_state.h>

#include "lobbies.h"
#include "search.h"

namespace orvane::kernel::xam::apps {
namespace {

constexpr uint32_t kAlignment = 32;
constexpr uint32_t kLowestAddress = 0x10000;  // the guest has no memory below

// The results follow.
struct SearchResultsHeader {
  be_u32 count;
  be_u32 results_address;
};

// The session info takes 60 bytes and the eight words 32. The counts therefore start at byte 76
// and the addresses at 84, in both cases properties before contexts.
struct SearchResultRecord {
  SessionInfoRecord session_info;
  be_u32 open_public_slots, open_private_slots;
  be_u32 filled_public_slots, filled_private_slots;
  be_u32 property_count, context_count;
  be_u32 properties_address, contexts_address;
};
static_assert(sizeof(SearchResultRecord) == 92);

UserContextRecord ToRecord(const SystemLinkContext& context) {
  return {context.id, context.value};
}

// Text and binary properties keep their id and type but go out without a value. For the others,
// the copy is limited to the array, whatever size the peer claims.
UserPropertyRecord ToRecord(const SystemLinkProperty& property) {
  UserPropertyRecord record = {.id = property.id, .data = {.type = UserDataType{property.type}}};
  // The game would take these for a size and an address, and they are a peer's choice.
  if (record.data.type != UserDataType::kUnicode && record.data.type != UserDataType::kBinary) {
    std::memcpy(record.data.value, property.data.data(),
                std::min<size_t>(property.size, property.data.size()));
  }
  return record;
}

struct GuestArray {
  uint32_t count = 0;
  uint32_t address = 0;
};

// Copies the items into a newly allocated guest array, in the record type that the matching
// ToRecord returns. An empty list allocates nothing.
template <typename Item>
GuestArray HandOver(XgiState& xgi, const GuestView& guest, const std::vector<Item>& items) {
  std::vector<decltype(ToRecord(Item()))> records;
  for (const Item& item : items) records.push_back(ToRecord(item));
  const auto size = static_cast<uint32_t>(std::span(records).size_bytes());
  const uint32_t address = size != 0 ? xgi.kernel.memory()->SystemAlloc(size, kAlignment) : 0;
  // Covers both an empty list and a failed allocation. Count and address become zero together, so
  // the game never gets a count without an array behind it.
  if (address == 0) return {};
  guest.WriteArray(address, records);
  // The game reads the array after this call has returned, so it isn't freed here; result_arrays
  // gets its address and size instead.
  xgi.result_arrays.Add(address, size);
  return {static_cast<uint32_t>(records.size()), address};
}

// Takes the counts from what was handed over, not from the lobby: if the memory runs out, the
// session is still listed, only without its properties or contexts.
SearchResultRecord MakeResult(XgiState& xgi, const GuestView& guest, const SystemLinkLobby& lobby,
                              size_t index) {
  const GuestArray contexts = HandOver(xgi, guest, lobby.contexts);
  const GuestArray properties = HandOver(xgi, guest, lobby.properties);
  log::Info(log::krnl_category(),
            "System-link search result {}: name='{}' xuid={:016X} host={:08X}:{} public_open={} "
            "private_open={} public_filled={} private_filled={} properties={} contexts={}",
            index, ParseAdvertisedName(lobby), lobby.host_xuid, lobby.host_address, lobby.game_port,
            lobby.open_public_slots, lobby.open_private_slots, lobby.filled_public_slots,
            lobby.filled_private_slots, properties.count, contexts.count);
  return {.session_info = SessionInfoRecord::Of(lobby),
          .open_public_slots = lobby.open_public_slots,
          .open_private_slots = lobby.open_private_slots,
          .filled_public_slots = lobby.filled_public_slots,
          .filled_private_slots = lobby.filled_private_slots,
          .property_count = properties.count,
          .context_count = contexts.count,
          .properties_address = properties.address,
          .contexts_address = contexts.address};
}

void WriteSearchResults(XgiState& xgi, const GuestView& guest, uint32_t size, uint32_t address,
                        const std::vector<SystemLinkLobby>& lobbies) {
  // The header must fit before its size is subtracted below; a size of 7 would otherwise wrap
  // around to a huge capacity.
  if (size < sizeof(SearchResultsHeader) || !guest.Holds(address, size)) {
    log::Warn(log::krnl_category(),
              "System-link search rejected a missing or undersized results buffer");
    return;
  }
  // Rounds down to whole records: 100 bytes hold one, 191 still one, 192 two.
  const size_t capacity = (size - sizeof(SearchResultsHeader)) / sizeof(SearchResultRecord);
  std::vector<SearchResultRecord> results;
  // Lobbies beyond the capacity aren't converted, so no guest memory is spent on them.
  for (size_t i = 0; i < std::min(capacity, lobbies.size()); ++i) {
    results.push_back(MakeResult(xgi, guest, lobbies[i], i));
  }
  const SearchResultsHeader header = {.count = static_cast<uint32_t>(results.size()),
                                      .results_address = address + uint32_t{sizeof header}};
  // Clears the whole buffer, including the part that no result fills. It has to come before the
  // writes, which it would otherwise wipe out.
  guest.Zero(address, size);
  guest.Write(address, header);
  guest.WriteArray(header.results_address, results);
  log::Info(log::krnl_category(),
            "System-link search completed: discovered={} returned={} capacity={} bytes={}",
            lobbies.size(), results.size(), capacity, size);
}

}  // namespace

void WriteSearchResultsFromSizePointer(XgiState& xgi, const GuestView& guest,
                                       uint32_t size_argument, uint32_t results_address,
                                       const std::vector<SystemLinkLobby>& lobbies) {
  // Counts all lobbies, not just those that fit: three need 8 + 3 * 92 = 284 bytes.
  const auto required = static_cast<uint32_t>(sizeof(SearchResultsHeader) +
                                              sizeof(SearchResultRecord) * lobbies.size());
  // Sizes and addresses don't collide in practice: a full search of 64 lobbies needs 5896 bytes,
  // far below 0x10000.
  const bool is_address = size_argument >= kLowestAddress;
  const uint32_t size = is_address ? guest.Read<be_u32>(size_argument).get() : size_argument;
  // Tells the game what to allocate, both for a query without a buffer and for a buffer that is
  // too small. The old size was read first, so the results written below still keep to the buffer
  // as it is. A plain size has nowhere to report to.
  if (is_address && (results_address == 0 || size < required)) {
    guest.WriteWord(size_argument, required);
  }
  // Without a buffer the call ends as a size query, and no arrays are allocated.
  if (results_address != 0) return WriteSearchResults(xgi, guest, size, results_address, lobbies);
  log::Info(log::krnl_category(),
            "System-link search size query: discovered={} required={} current={}", lobbies.size(),
            required, size);
}

}  // namespace orvane::kernel::xam::apps
