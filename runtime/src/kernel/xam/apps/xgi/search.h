// Finding the sessions of other PCs that the game could join, and handing them to it.
#pragma once

#include <vector>

#include "guest_records.h"
#include "kernel/xam/apps/message.h"
#include "xgi_state.h"

namespace orvane::kernel::xam::apps {

inline constexpr uint32_t kMostSearchResults = 64;

// What is empty or zero asks for nothing.
struct SearchFilters {
  std::vector<UserPropertyRecord> properties;
  std::vector<UserContextRecord> contexts;
  std::vector<XnKid> session_ids;
  uint32_t user_count = 0;  // for whom there must be room
};

// The emptiest first. Takes in the players' cards that it meets on the way, and remembers the
// result for the join that may follow. Waits for the network: call it with no lock held.
std::vector<SystemLinkLobby> DiscoverSystemLinkSessions(XgiState& xgi, uint32_t max_results,
                                                        const SearchFilters& filters);

// Moves the properties and contexts that the game asked for to the front, in its order, and then
// the host's XUID and name. The others follow by id.
void PrioritizeVeyraSearchMetadata(SystemLinkLobby& lobby, const SearchFilters& filters);

// The size argument is the buffer's size, or the address of that, where the required size is then
// reported.
void WriteSearchResultsFromSizePointer(XgiState& xgi, const GuestView& guest,
                                       uint32_t size_argument, uint32_t results_address,
                                       const std::vector<SystemLinkLobby>& lobbies);

}  // namespace orvane::kernel::xam::apps
