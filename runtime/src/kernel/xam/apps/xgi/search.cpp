/*
 * Turns the lobbies heard from other PCs into the short list that the game may join. Discovery
 * yields sessions and players' cards mixed: cards are set aside, and the rest must pass a
 * usability check and then the game's filters. What remains is sorted, cut to the limit and
 * remembered in the session state, and the cards go to the LAN database together with the hosts
 * found. Putting a lobby's properties in the game's order is a separate step, which a caller takes
 * on each returned lobby.
 */
#include "search.h"

#include <orvane/kernel/xam/net/system_link_discovery.h>

#include <set>

#include "lobbies.h"

namespace orvane::kernel::xam::apps {
namespace {

uint32_t OpenSlots(const SystemLinkLobby& lobby) {
  return lobby.open_public_slots + lobby.open_private_slots;
}

bool NamesTheHost(uint32_t property_id) {
  return property_id == kHostXuidId || std::ranges::count(kAdvertisedNameIds, property_id) != 0;
}

// The game lists the host's name and XUID among its filters to have them filled in.
bool IsPlaceholder(const UserPropertyRecord& filter) {
  // Looks at the raw bytes, so 6D 65 00 00 begins with "me" and is a placeholder, while 6D 78 00
  // 00 is a real value to compare.
  const std::string_view value(reinterpret_cast<const char*>(filter.data.value),
                               sizeof filter.data.value);
  return NamesTheHost(filter.id) &&
         (filter.data.Get<uint64_t>() == 0 || value.starts_with("NoNa") || value.starts_with("me"));
}

bool Matches(const SystemLinkLobby& lobby, const UserPropertyRecord& filter) {
  if (IsPlaceholder(filter)) {
    log::Debug(log::krnl_category(),
               "[XEXONLINE][SEARCH] treating placeholder property {:08X} as output metadata",
               filter.id);
    return true;
  }
  // One property must agree in id, type and bytes at once. The advertised length decides how much
  // is compared: with 4 bytes advertised, the filter's later bytes don't count.
  return std::ranges::any_of(lobby.properties, [&](const SystemLinkProperty& property) {
    const size_t size = std::min<size_t>(property.size, property.data.size());
    return property.id == filter.id && UserDataType{property.type} == filter.data.type &&
           std::memcmp(property.data.data(), filter.data.value, size) == 0;
  });
}

bool Matches(const SystemLinkLobby& lobby, const UserContextRecord& filter) {
  return std::ranges::count(lobby.contexts, SystemLinkContext{filter.id, filter.value}) != 0;
}

// Even a user count of 0 needs one open slot, so a full lobby is never a match. Public and private
// slots count together: one of each has room for two users. Empty filter lists pass.
bool SessionMatchesSearchFilters(const SystemLinkLobby& lobby, const SearchFilters& filters) {
  const auto matches = [&](const auto& filter) { return Matches(lobby, filter); };
  return OpenSlots(lobby) >= std::max(filters.user_count, 1u) &&
         std::ranges::all_of(filters.contexts, matches) &&
         std::ranges::all_of(filters.properties, matches) &&
         (filters.session_ids.empty() ||
          std::ranges::count(filters.session_ids, lobby.session_id) != 0);
}

// Adds the lobby's id to ids_met as it checks, so call it just once for each lobby; a second call
// would report a duplicate.
bool IsUsable(const SystemLinkLobby& lobby, uint64_t local_xuid, std::set<XnKid>& ids_met) {
  const bool is_invalid = lobby.game_port == 0 || lobby.host_address == 0 || lobby.host_xuid == 0;
  const bool is_duplicate = !ids_met.insert(lobby.session_id).second;
  const bool is_own = lobby.host_xuid == local_xuid;
  if (!is_invalid && !is_duplicate && !is_own) return true;
  log::Info(log::krnl_category(),
            "[XEXONLINE][SEARCH] dropped result xuid={:016X} host={:08X}:{} invalid={} "
            "duplicate={} self={}",
            lobby.host_xuid, lobby.host_address, lobby.game_port, is_invalid, is_duplicate, is_own);
  return false;
}

// The items whose ids are listed come first, in the list's order; then the others by id.
template <typename Item>
void MoveToFront(std::vector<Item>& items, const std::vector<uint32_t>& ids) {
  // An id that isn't listed gets the list's length as its position, which puts it behind the
  // listed ones. With ids {30, 10}, the items 5, 10, 20, 30 become 30, 10, 5, 20.
  std::ranges::stable_sort(items, {}, [&](const Item& item) {
    return std::pair(std::ranges::find(ids, item.id) - ids.begin(), item.id);
  });
}

template <typename Record>
std::vector<uint32_t> IdsOf(const std::vector<Record>& records) {
  std::vector<uint32_t> ids;
  for (const Record& record : records) ids.push_back(record.id);
  return ids;
}

}  // namespace

std::vector<SystemLinkLobby> DiscoverSystemLinkSessions(XgiState& xgi, uint32_t max_results,
                                                        const SearchFilters& filters) {
  // A limit of 0 becomes 1, and 100 becomes 64.
  max_results = std::clamp(max_results, 1u, kMostSearchResults);
  std::vector<SystemLinkLobby> found;
  std::set<XnKid> ids_met;
  std::vector<LanPlayerRecord> cards;
  // All of them: the one that the filters ask for may be the last.
  for (SystemLinkLobby& lobby : SystemLinkDiscoveryService::Discover(xgi.title_id(), UINT32_MAX)) {
    // Must come before the other checks: a card feeds the database whatever the filters are, even
    // if the search returns no session.
    if (IsProfileCard(lobby)) {
      cards.push_back(ParseProfileCard(lobby));
    } else if (IsUsable(lobby, xgi.local_xuid(), ids_met) &&
               SessionMatchesSearchFilters(lobby, filters)) {
      found.push_back(std::move(lobby));
    }
  }
  // The swapped a and b put more open slots first, while equal ones go by ascending XUID. Slots 3
  // with XUID 9 precede slots 2 with XUID 1.
  std::ranges::stable_sort(found, [](const SystemLinkLobby& a, const SystemLinkLobby& b) {
    return std::pair(OpenSlots(b), a.host_xuid) < std::pair(OpenSlots(a), b.host_xuid);
  });
  // Cut only after sorting, so that the lobbies with the fewest open slots are the ones to go.
  if (found.size() > max_results) found.resize(max_results);

  xgi.sessions.RememberSearchResults(found);
  std::vector<LanDatabase::SeenPlayer> hosts;
  for (const SystemLinkLobby& lobby : found)
    hosts.push_back({lobby.host_xuid, ParseCardName(lobby)});
  xgi.lan_database.TakeInSearch(cards, hosts);
  log::Info(log::krnl_category(),
            "[XEXONLINE][SEARCH] replaced discovery snapshot with {} sessions", found.size());
  return found;
}

void PrioritizeVeyraSearchMetadata(SystemLinkLobby& lobby, const SearchFilters& filters) {
  // An id may be both a filter and one of the fixed ones; its first position counts, so the list
  // needs no removal of duplicates.
  std::vector<uint32_t> property_ids = IdsOf(filters.properties);
  property_ids.push_back(kHostXuidId);
  property_ids.insert(property_ids.end(), kAdvertisedNameIds.begin(), kAdvertisedNameIds.end());
  MoveToFront(lobby.properties, property_ids);
  MoveToFront(lobby.contexts, IdsOf(filters.contexts));
  log::Info(log::krnl_category(),
            "[XEXONLINE][SEARCH] prepared lobby card name='{}' host_xuid={:016X} properties={} "
            "contexts={}",
            ParseAdvertisedName(lobby), lobby.host_xuid, lobby.properties.size(),
            lobby.contexts.size());
}

}  // namespace orvane::kernel::xam::apps
