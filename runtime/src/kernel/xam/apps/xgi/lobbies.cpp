/*
 * Packs a session into a lobby record to announce it, and packs a player's record into the same
 * form as a profile card. Both carry what has no field of its own as numbered properties, with
 * names cut into four-byte pieces. Readers find properties by id and take missing ones as zero, so
 * a card is told from a session by its tag. Each writer and its reader share one set of ids, which
 * must change together.
 */
#include "lobbies.h"

#include <orvane/core/split_mix.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/platform/string.h>

#include <cstring>

#include "guest_records.h"

namespace orvane::kernel::xam::apps {
namespace {

constexpr uint32_t kPhaseId = 0x7F470020;

// The numbers on a card are little-endian, unlike the game's.
constexpr uint32_t kCardTagId = 0x7F470001;
constexpr uint64_t kCardTag = 0x4C425031;
// Used by both MakeProfileCard and ParseProfileCard, so a counter added here is written and read
// without further code.
constexpr std::pair<uint32_t, uint64_t LanPlayerRecord::*> kCardCounters[] = {
    {0x7F470002, &LanPlayerRecord::record_version}, {0x7F470003, &LanPlayerRecord::games},
    {0x7F470004, &LanPlayerRecord::wins},           {0x7F470005, &LanPlayerRecord::losses},
    {0x7F470006, &LanPlayerRecord::draws},          {0x7F470007, &LanPlayerRecord::disconnects},
};
constexpr uint32_t kCardBattlePointsId = 0x7F470008;
constexpr NameProperties kCardNameIds = {0x7F470010, 0x7F470011, 0x7F470012, 0x7F470013,
                                         0x7F470014, 0x7F470015, 0x7F470016, 0x7F470017};
constexpr uint32_t kCardFlags = 0x80000000;
constexpr uint8_t kCardIdMark = 0x7F;  // no session's id begins so
constexpr uint64_t kCardSeedTag = 0x4C414E424F415244;

using NameBuffer = std::array<std::array<char, 4>, NameProperties().size()>;

// With the value's bytes as they lie.
template <typename T>
SystemLinkProperty IntegerProperty(uint32_t id, const T& value) {
  static_assert(sizeof(T) == 4 || sizeof(T) == 8);
  constexpr UserDataType kType = sizeof(T) == 4 ? UserDataType::kInt32 : UserDataType::kInt64;
  SystemLinkProperty property = {.id = id, .type = static_cast<uint8_t>(kType), .size = sizeof(T)};
  std::memcpy(property.data.data(), &value, sizeof value);
  return property;
}

// As much of it as the first property with that id has; zero for the rest.
template <typename T>
T ValueOf(const SystemLinkLobby& lobby, uint32_t id) {
  T value{};
  const auto property = std::ranges::find(lobby.properties, id, &SystemLinkProperty::id);
  if (property != lobby.properties.end()) {
    // The smaller size wins: a 4-byte property fills the first half of an 8-byte value and leaves
    // zeros behind it, while a longer one is cut.
    std::memcpy(&value, property->data.data(), std::min<size_t>(property->size, sizeof value));
  }
  return value;
}

std::vector<SystemLinkProperty> SpellName(std::string_view name, const NameProperties& ids) {
  // The last byte stays zero, so eight pieces hold at most 31 bytes of name. "Player" becomes
  // "Play", then "er" with two zeros, then six pieces of zeros. The empty ones are sent too.
  std::array<char, sizeof(NameBuffer)> text{};
  name.copy(text.data(), text.size() - 1);
  const auto pieces = std::bit_cast<NameBuffer>(text);
  std::vector<SystemLinkProperty> properties;
  for (size_t i = 0; i < ids.size(); ++i) properties.push_back(IntegerProperty(ids[i], pieces[i]));
  return properties;
}

std::string ParseName(const SystemLinkLobby& lobby, const NameProperties& ids) {
  std::string bytes;
  for (const uint32_t id : ids) {
    const auto piece = ValueOf<NameBuffer::value_type>(lobby, id);
    bytes.append(piece.begin(), piece.end());
  }
  // c_str ends the name at its first zero byte, which drops the padding. The cut in SpellName can
  // split a character of several bytes, so the text is made valid before it is converted.
  std::u16string name = string::ToUtf16(string::ToValidUtf8(bytes.c_str(), U'?'));
  // Covers the controls below the space, and 0x7F to 0x9F. In UTF-16 each of them is a single
  // unit, while the upper ones take two bytes in UTF-8.
  const auto is_control = [](char16_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); };
  std::ranges::replace_if(name, is_control, u'?');
  return string::ToUtf8(name);
}

// The same player always has the same card, whichever session it goes with.
void DeriveCardIdentity(SystemLinkLobby& card) {
  uint64_t state = card.host_xuid ^ kCardSeedTag;
  // Each byte depends on all the calls before it, so the order, number and salts of the calls are
  // part of the result. Changing any of them gives every player a different card.
  const auto next = [&state](uint64_t salt) {
    state = SplitMix64(state + kSplitMixIncrement + salt);
    return static_cast<uint8_t>(state >> 56);
  };
  // The two results are dropped, but the calls still move the state on.
  next(0);
  next(0);
  card.session_id[0] = kCardIdMark;
  for (size_t i = 1; i < card.session_id.size(); ++i) card.session_id[i] = next(i);
  for (size_t i = 0; i < card.key_exchange_key.size(); ++i) {
    card.key_exchange_key[i] = next(0x40 + i);
  }
}

}  // namespace

SystemLinkLobby MakeAdvertisement(uint32_t title_id, const SystemLinkSession& session,
                                  UserTables::User user, std::string_view player_name) {
  // A started session shows no open slots whatever is free, while its filled counts stay true.
  // Until a host xuid is set, the owner's stands in for it.
  SystemLinkLobby lobby = {
      .title_id = title_id,
      .session_id = session.session_id,
      .key_exchange_key = session.key_exchange_key,
      .host_mac = session.host_mac,
      .host_address = session.host_address,
      .game_port = session.game_port,
      .flags = session.flags,
      .max_public_slots = session.public_slots.count,
      .max_private_slots = session.private_slots.count,
      .open_public_slots = session.started ? 0 : session.public_slots.open(),
      .open_private_slots = session.started ? 0 : session.private_slots.open(),
      .filled_public_slots = session.public_slots.filled(),
      .filled_private_slots = session.private_slots.filled(),
      .host_xuid = session.host_xuid != 0 ? session.host_xuid : session.owner_xuid};
  for (const auto& [id, value] : user.contexts) lobby.contexts.push_back({id, value});

  // Stored by id, so the player's name replaces anything the game set under the same ids instead
  // of appearing twice.
  for (const SystemLinkProperty& piece : SpellName(player_name, kAdvertisedNameIds)) {
    user.properties[piece.id] = piece;
  }
  user.properties[kHostXuidId] = IntegerProperty(kHostXuidId, be_u64(lobby.host_xuid));
  for (const auto& [id, property] : user.properties) lobby.properties.push_back(property);
  // upper_bound relies on the properties being in ascending order of id. Inserting the phase at
  // its place, rather than appending it, keeps them so.
  lobby.properties.insert(
      std::ranges::upper_bound(lobby.properties, kPhaseId, {}, &SystemLinkProperty::id),
      IntegerProperty(kPhaseId, be_u32(static_cast<uint32_t>(session.phase))));
  return lobby;
}

SystemLinkLobby MakeProfileCard(uint32_t title_id, const SystemLinkSession& session,
                                const LanPlayerRecord& player) {
  // A session without a port yet gives the card port 1, so a card never carries port 0.
  SystemLinkLobby card = {.title_id = title_id,
                          .host_mac = session.host_mac,
                          .host_address = session.host_address,
                          .game_port = std::max<uint16_t>(session.game_port, 1),
                          .flags = kCardFlags,
                          .host_xuid = player.xuid,
                          .properties = {IntegerProperty(kCardTagId, kCardTag)}};
  DeriveCardIdentity(card);
  for (const auto& [id, counter] : kCardCounters) {
    card.properties.push_back(IntegerProperty(id, player.*counter));
  }
  card.properties.push_back(IntegerProperty(kCardBattlePointsId, player.battle_points));
  std::ranges::copy(SpellName(player.gamertag, kCardNameIds), std::back_inserter(card.properties));
  return card;
}

bool IsProfileCard(const SystemLinkLobby& lobby) {
  // A lobby without the tag reads as zero, which is not the tag, so ordinary sessions fail the
  // test.
  return ValueOf<uint64_t>(lobby, kCardTagId) == kCardTag;
}

// Does not look at the tag, so ask IsProfileCard first; an ordinary lobby would come out as a
// player without games.
LanPlayerRecord ParseProfileCard(const SystemLinkLobby& card) {
  LanPlayerRecord player = {.xuid = card.host_xuid,
                            .gamertag = ParseCardName(card),
                            .battle_points = ValueOf<int64_t>(card, kCardBattlePointsId)};
  for (const auto& [id, counter] : kCardCounters) player.*counter = ValueOf<uint64_t>(card, id);
  // A card without a version reads as 0, and versions count from 1.
  if (player.record_version == 0) player.record_version = 1;
  return player;
}

std::string ParseAdvertisedName(const SystemLinkLobby& lobby) {
  return ParseName(lobby, kAdvertisedNameIds);
}

std::string ParseCardName(const SystemLinkLobby& lobby) {
  return ParseName(lobby, kCardNameIds);
}

}  // namespace orvane::kernel::xam::apps
