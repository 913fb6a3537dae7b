// The console's music player, to which games hand playlists of their own. Nothing is heard: it
// keeps the state that a player would have and sends the notifications that games wait for. Any
// thread; all of its state is under the global critical region.
#pragma once

#include <orvane/system/xam/app_manager.h>

#include <array>
#include <string>
#include <unordered_map>
#include <vector>

#include "message.h"

namespace orvane::kernel::xam::apps {

class XmpApp final : public system::xam::App {
 public:
  static constexpr uint32_t kId = 0xFA;
  enum Notification : uint32_t {
    XN_XMP_STATE = 0x0A000001,
    XN_XMP_BEHAVIOR = 0x0A000002,
    XN_XMP_CONTROLLER = 0x0A000003,
  };

  explicit XmpApp(system::KernelState* kernel_state) : App(kernel_state, kId) {}

  X_RESULT DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) override;

 private:
  enum class State : uint32_t { kIdle, kPlaying, kPaused };
  static constexpr uint32_t kSystemClient = 0;

  struct Song {
    uint32_t handle;
    std::u16string file_path;
    std::array<std::u16string, 5> tags;  // title, artist, album, album artist, genre
    uint32_t track_number;
    uint32_t duration;
    uint32_t format;
  };
  struct Playlist {
    uint32_t handle;
    std::u16string name;
    uint32_t flags;
    std::vector<Song> songs;
  };

  X_RESULT Answer(const Message& message);
  X_RESULT EnterState(State state);
  Playlist* FindPlaylist(uint32_t handle);
  Song ReadSong(const GuestView& guest, uint32_t address);
  bool has_song() const { return active_playlist_ && !active_playlist_->songs.empty(); }

  X_RESULT XMPCreateTitlePlaylist(const Message& message);
  X_RESULT XMPDeleteTitlePlaylist(uint32_t handle);
  X_RESULT XMPPlayTitlePlaylist(uint32_t playlist_handle, uint32_t song_handle);
  X_RESULT XMPContinue();
  X_RESULT XMPPause();
  X_RESULT XMPStop(uint32_t flags);
  X_RESULT XMPNext();
  X_RESULT XMPPrevious();
  X_RESULT XMPGetStatus(const Message& message);
  X_RESULT XMPGetInfo(const Message& message);
  X_RESULT XMPSetVolume(const Message& message);
  X_RESULT XMPGetVolume(const Message& message);
  X_RESULT XMPSetPlaybackBehavior(const Message& message);
  X_RESULT XMPGetPlaybackBehavior(const Message& message);
  X_RESULT XMPSetPlaybackController(const Message& message);

  State state_ = State::kIdle;
  uint32_t playback_client_ = 1;
  uint32_t playback_mode_ = 0;
  uint32_t repeat_mode_ = 0;
  uint32_t playback_flags_ = 0;
  float volume_ = 1.0f;
  const Playlist* active_playlist_ = nullptr;
  size_t active_song_index_ = 0;
  std::unordered_map<uint32_t, Playlist> playlists_;
  uint32_t last_playlist_handle_ = 1;
  uint32_t last_song_handle_ = 1;
};

}  // namespace orvane::kernel::xam::apps
