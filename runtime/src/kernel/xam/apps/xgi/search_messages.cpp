// The six ways in which the game asks for sessions. A search that finds nothing succeeds.
#include <fmt/ranges.h>

#include "messages.h"
#include "search.h"

namespace orvane::kernel::xam::apps {
namespace {

// These blocks mirror the words of the guest's messages, so the order and width of their fields
// are fixed.
struct SearchHead {
  be_u32 procedure, user_index, max_results;
};
// The two counts share one word: two properties and one context arrive as 0x00020001.
struct FilterArrays {
  be_u16 property_count, context_count;
  be_u32 properties, contexts;
};
struct ResultsBuffer {
  be_u32 size_argument, address;
};

// Shared by both searches by id. The reserved words are only logged.
struct ByIdsBlock {
  be_u32 user_index, id_count, ids;
  ResultsBuffer results;
  be_u32 reserved[3];
};

// Leaves session_ids empty, so these searches accept sessions of any id.
SearchFilters ReadFilters(const GuestView& guest, const FilterArrays& arrays, uint32_t user_count) {
  return {
      .properties = guest.ReadArray<UserPropertyRecord>(arrays.properties, arrays.property_count),
      .contexts = guest.ReadArray<UserContextRecord>(arrays.contexts, arrays.context_count),
      .user_count = user_count};
}

std::string Describe(const FilterArrays& arrays) {
  return fmt::format("{}, {}, {:08X}, {:08X}", arrays.property_count, arrays.context_count,
                     arrays.properties, arrays.contexts);
}

// Success here says nothing about the buffer: a size query and a buffer that was refused return it
// too. The game learns the outcome from the count in the buffer or from the size that is written
// back.
X_RESULT Answer(XgiState& xgi, const Message& message, const ResultsBuffer& results,
                const std::vector<SystemLinkLobby>& lobbies) {
  WriteSearchResultsFromSizePointer(xgi, message.guest, results.size_argument, results.address,
                                    lobbies);
  return X_ERROR_SUCCESS;
}

// Read straight from the message; the methods add nothing to its size, which stays 12 + 12 + 8 =
// 32 bytes.
struct SearchBlock {
  std::string Arguments() const {
    return fmt::format("{}, {}, {}, {}, {}, {:08X}", head.procedure, head.user_index,
                       head.max_results, Describe(filters), results.size_argument, results.address);
  }
  // Uses the same filters twice, first to choose the lobbies and then to order each one's
  // properties and contexts. The weighted and by-id searches call the discovery directly, so their
  // lobbies keep the advertised order.
  std::vector<SystemLinkLobby> Find(XgiState& xgi, const GuestView& guest, uint32_t users) const {
    const SearchFilters wanted = ReadFilters(guest, filters, users);
    auto lobbies = DiscoverSystemLinkSessions(xgi, head.max_results, wanted);
    for (SystemLinkLobby& lobby : lobbies) PrioritizeVeyraSearchMetadata(lobby, wanted);
    return lobbies;
  }

  SearchHead head;
  FilterArrays filters;
  ResultsBuffer results;
};
static_assert(sizeof(SearchBlock) == 32);

// The number of ids is also the limit on results: three ids bring back at most three sessions.
// With no ids there is no id filter and the limit is raised to 1, so the first session in the sort
// order is returned.
X_RESULT SearchByIds(XgiState& xgi, const Message& message, const ByIdsBlock& block) {
  SearchFilters filters;
  if (block.id_count <= kMostSearchResults) {
    filters.session_ids = message.guest.ReadArray<XnKid>(block.ids, block.id_count);
  }
  return Answer(xgi, message, block.results,
                DiscoverSystemLinkSessions(xgi, block.id_count, filters));
}

}  // namespace

X_RESULT XSessionSearch(XgiState& xgi, const Message& message) {
  const auto search = message.As<SearchBlock>();
  log::Debug(log::krnl_category(), "XSessionSearch({})", search.Arguments());
  // This message carries no user count, so room for one is asked for.
  const auto lobbies = search.Find(xgi, message.guest, 1);
  log::Info(log::krnl_category(), "[XEXONLINE][SEARCH] filtered result count={}", lobbies.size());
  return Answer(xgi, message, search.results, lobbies);
}

X_RESULT XSessionSearchEx(XgiState& xgi, const Message& message) {
  // The plain search's block with one more word behind it, which is why Find and Arguments can be
  // shared.
  struct Block {
    SearchBlock search;
    be_u32 user_count;
  };
  const auto [search, user_count] = message.As<Block>();
  log::Info(log::krnl_category(), "[XEXONLINE][SEARCH] XSessionSearchEx({}, {})",
            search.Arguments(), user_count);
  const auto lobbies = search.Find(xgi, message.guest, user_count);
  log::Info(log::krnl_category(), "[XEXONLINE][SEARCH] extended filtered result count={}",
            lobbies.size());
  return Answer(xgi, message, search.results, lobbies);
}

X_RESULT XSessionSearchWeighted(XgiState& xgi, const Message& message) {
  // The weighted arrays come before the real filters, so they must stay in the layout although
  // only the log reads them. Without them the filters would be read 12 bytes too early.
  struct Block {
    SearchHead head;
    FilterArrays weighted;  // neither filter nor order
    FilterArrays filters;
    ResultsBuffer results;
    be_u32 user_count, reserved;
  };
  static_assert(sizeof(Block) == 52);
  const auto block = message.As<Block>();
  log::Info(log::krnl_category(),
            "[XEXONLINE][SEARCH] XSessionSearchWeighted({:08X}, {:08X}, {:08X}, {}, {}, {:08X}, "
            "{:08X}, {:08X}, {:08X})",
            block.head.procedure, block.head.user_index, block.head.max_results,
            Describe(block.weighted), Describe(block.filters), block.results.size_argument,
            block.results.address, block.user_count, block.reserved);
  // Passes on the second pair of arrays only. A user count of 0 still asks for one open slot.
  const auto lobbies = DiscoverSystemLinkSessions(
      xgi, block.head.max_results, ReadFilters(message.guest, block.filters, block.user_count));
  log::Info(log::krnl_category(),
            "[XEXONLINE][SEARCH] weighted filtered result count={} (weighted criteria retained for "
            "ranking diagnostics)",
            lobbies.size());
  return Answer(xgi, message, block.results, lobbies);
}

X_RESULT XSessionSearchByID(XgiState& xgi, const Message& message) {
  const auto block = message.As<ByIdsBlock>();
  log::Debug(log::krnl_category(), "XSessionSearchByID({}, {:08X}, {:08X}, {:08X}, {:08X}, {})",
             block.user_index, block.id_count, block.ids, block.results.size_argument,
             block.results.address, fmt::join(block.reserved, ", "));
  // From here on both by-id messages are the same; only their log lines differ.
  return SearchByIds(xgi, message, block);
}

X_RESULT XSessionSearchByIds(XgiState& xgi, const Message& message) {
  const auto block = message.As<ByIdsBlock>();
  log::Debug(log::krnl_category(),
             "XSessionSearchByIds({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {})", block.user_index,
             block.id_count, block.ids, block.results.size_argument, block.results.address,
             fmt::join(block.reserved, ", "));
  return SearchByIds(xgi, message, block);
}

// There are no invitations: the best session stands in for one.
X_RESULT XSessionGetInvitationData(XgiState& xgi, const Message& message) {
  const uint32_t user_index = message.Word(0), out_session_info = message.Word(1);
  // Refused before the discovery, which would wait for the network.
  if (out_session_info == 0) return kInvalidArgument;
  // A limit of 1 and no filters give the session with the most open slots. The discovery also
  // remembers it, which lets a later join be completed from it.
  const auto lobbies = DiscoverSystemLinkSessions(xgi, 1, {});
  // With no session found, an empty record is written and the call still succeeds, so the game has
  // to look at the record itself.
  auto info = lobbies.empty() ? SessionInfoRecord{} : SessionInfoRecord::Of(lobbies.front());
  // Cleared in both cases, whatever Of put there.
  info.online_xuid = {};
  message.guest.Write(out_session_info, info);
  log::Info(log::krnl_category(), "XSessionGetInvitationData user={} ptr={:08X} found={}",
            user_index, out_session_info, !lobbies.empty());
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::kernel::xam::apps
