// Who the player is to the game and to other players: a name and an XUID, kept in profile.toml in
// the save root. They belong to one PC, so that a copied save folder does not show up twice on a
// network. For the UI thread, before the runtime is made.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace veyra {

struct ProfileIdentity {
  bool operator==(const ProfileIdentity&) const = default;

  std::string name;
  uint64_t xuid = 0;
  std::string machine_id;
};

// The stored identity, with a name that is fit, and with a new XUID when it is another PC's;
// nothing when none is stored or it has no valid XUID. Throws std::runtime_error for a profile that
// may be there but cannot be read: that one must not be replaced.
std::optional<ProfileIdentity> LoadProfileIdentity(const std::filesystem::path& save_root);
// Without a name it takes the account's. When one player alone has saves there, and has played here
// before, it is that player, whose profile was lost.
ProfileIdentity CreateProfileIdentity(const std::filesystem::path& save_root,
                                      std::string_view requested_name);
// Stores it, and sets the variables from which the runtime takes its player. `error` may be null.
bool SaveAndActivateProfileIdentity(const std::filesystem::path& save_root,
                                    const ProfileIdentity& identity, std::string* error);

// 16 hexadecimal digits, the same at every start on this PC and account.
std::string ComputeMachineId();
// 1 to 15 letters, digits, spaces, underscores and hyphens, with no space at either end.
std::string SanitizeProfileName(std::string_view text);
// Those that were ever handed out in this save root, or have saves there.
std::set<uint64_t> ReadUsedXuids(const std::filesystem::path& save_root);
uint64_t GenerateUniqueXuid(const std::filesystem::path& save_root);

}  // namespace veyra
