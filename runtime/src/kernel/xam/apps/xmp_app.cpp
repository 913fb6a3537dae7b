/*
 * Answers the messages that games send to the music player. DispatchMessageSync takes the global
 * critical region and wraps the message in a Message, and Answer picks a method by its id. The
 * methods read their arguments as words of the guest's block, write answers to the addresses found
 * there and return a result code. XMPCreateTitlePlaylist copies the game's records into
 * playlists_; playing one points active_playlist_ into that map, and XMPNext, XMPPrevious and
 * XMPGetInfo work on that pointer and the index beside it. Changes of state go through EnterState,
 * which also notifies the game.
 */
#include "xmp_app.h"

#include <orvane/core/cvar.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/platform/thread.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <mutex>

// Read after the new client is stored, so turning it off silences the notification but not the
// change.
ORVANE_CVAR(bool, xmp_broadcast_controller_changed, true, "Kernel",
            "Broadcast XMP playback-controller notifications")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, xmp_set_playback_controller_fail, false, "Kernel/Debug",
            "Return failure from XMPSetPlaybackController for title-flow diagnostics")
    .debug_only();

namespace orvane::kernel::xam::apps {
namespace {

// The first word of every block names the client, which is of no interest.
enum MessageId : uint32_t {
  kPlayTitlePlaylist = 0x00070002,
  kContinue = 0x00070003,
  kStop = 0x00070004,
  kPause = 0x00070005,
  kNext = 0x00070006,
  kPrevious = 0x00070007,
  kSetPlaybackBehavior = 0x00070008,
  kGetStatus = 0x00070009,
  kGetVolume = 0x0007000B,
  kSetVolume = 0x0007000C,
  kCreateTitlePlaylist = 0x0007000D,
  kGetInfo = 0x0007000E,
  kDeleteTitlePlaylist = 0x00070013,
  kSetPlaybackController = 0x0007001A,
  kGetPlaybackController = 0x0007001B,
  kGetPlaybackBehavior = 0x00070029,
  kGetPlaylistStorageSize = 0x0007002E,
  kCaptureOutput = 0x0007003D,
};

// The guest's layout, read in one piece by ReadSong: 4 + 5 * 4 + 3 * 4 = 36 bytes, which is also
// the step from one song to the next in the game's array.
struct SongRecord {
  be_u32 file_path, tags[5];  // addresses of texts
  be_u32 track_number, duration, format;
};
static_assert(sizeof(SongRecord) == 36);

// The guest's layout: 4 + 572 + 5 * 20 * 2 + 12 = 788 bytes. XMPGetInfo reads the whole record,
// changes its own fields and writes it back, so the 572 bytes keep what the game had there.
struct SongInfoRecord {
  be_u32 handle;
  uint8_t untouched[572];
  be<char16_t> tags[5][20];  // without a zero after them
  be_u32 track_number, duration, format;
};
static_assert(sizeof(SongInfoRecord) == 788);

constexpr uint32_t kStorageForEachSong = 128;
constexpr uint64_t kStatusPauseMicroseconds = 1'000;
constexpr uint64_t kControllerPauseMicroseconds = 10'000;

// Games poll these queries from threads that do nothing else.
void PauseUnlessMainThread(uint64_t microseconds) {
  const system::XThread* const caller = system::XThread::GetCurrentThread();
  // A caller that is no XThread gives null here, and sleeps as well.
  if (!caller || !caller->main_thread()) thread::Sleep(microseconds);
}

// The game knows a playlist by the address of its storage, whose first word is our handle.
uint32_t PlaylistHandleOf(const Message& message) {
  return message.guest.Read<be_u32>(message.Word(1));
}

X_RESULT XMPGetPlaybackController(const Message& message) {
  const uint32_t out_controller = message.Word(1), out_locked = message.Word(2);
  log::Debug(log::krnl_category(), "XMPGetPlaybackController({:08X}, {:08X}, {:08X})",
             message.Word(0), out_controller, out_locked);
  message.guest.WriteWord(out_controller, 0);
  message.guest.WriteWord(out_locked, 0);
  return X_ERROR_SUCCESS;
}

X_RESULT GetPlaylistStorageSize(const Message& message) {
  const uint32_t song_count = message.Word(1), out_size = message.Word(2);
  // One word for the handle, then the room for the songs: 10 songs need 4 + 128 * 10 = 1284 bytes.
  message.guest.WriteWord(out_size, 4 + kStorageForEachSong * song_count);
  return X_ERROR_SUCCESS;
}

}  // namespace

// Both pauses lie outside the region, so that a sleeping caller holds up no other thread that
// needs it. For kGetStatus the pause comes first, so that the state is read after the sleep and is
// not already old when the game gets it.
X_RESULT XmpApp::DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) {
  if (message_id == kGetStatus) PauseUnlessMainThread(kStatusPauseMicroseconds);
  std::unique_lock region(runtime::GetGlobalCriticalMutex());
  const X_RESULT result = Answer({GuestView(memory_), message_id, buffer, length});
  region.unlock();
  if (message_id == kGetPlaybackController) PauseUnlessMainThread(kControllerPauseMicroseconds);
  return result;
}

// Runs with the region held, so the methods called here take no lock of their own. For playing and
// deleting, the handle is fetched from the playlist's storage here, and those methods deal in
// handles, not guest addresses.
X_RESULT XmpApp::Answer(const Message& message) {
  // clang-format off
  switch (message.id) {
    case kPlayTitlePlaylist: return XMPPlayTitlePlaylist(PlaylistHandleOf(message), message.Word(2));
    case kContinue: return XMPContinue();
    case kStop: return XMPStop(message.Word(1));
    case kPause: return XMPPause();
    case kNext: return XMPNext();
    case kPrevious: return XMPPrevious();
    case kSetPlaybackBehavior: return XMPSetPlaybackBehavior(message);
    case kGetStatus: return XMPGetStatus(message);
    case kGetVolume: return XMPGetVolume(message);
    case kSetVolume: return XMPSetVolume(message);
    case kCreateTitlePlaylist: return XMPCreateTitlePlaylist(message);
    case kGetInfo: return XMPGetInfo(message);
    case kDeleteTitlePlaylist: return XMPDeleteTitlePlaylist(PlaylistHandleOf(message));
    case kSetPlaybackController: return XMPSetPlaybackController(message);
    case kGetPlaybackController: return XMPGetPlaybackController(message);
    case kGetPlaybackBehavior: return XMPGetPlaybackBehavior(message);
    case kGetPlaylistStorageSize: return GetPlaylistStorageSize(message);
    case kCaptureOutput:
      log::Debug(log::krnl_category(), "XMPCaptureOutput(...)");
      return kFailure;
    default: return AnswerUnimplemented("XMP", kId, message);
  }
  // clang-format on
}

// Sends the notification even when the state is the one already held. The state is stored first,
// so that whoever acts on the notification finds the new one.
X_RESULT XmpApp::EnterState(State state) {
  state_ = state;
  kernel_state_->BroadcastNotification(XN_XMP_STATE, static_cast<uint32_t>(state));
  return X_ERROR_SUCCESS;
}

// The pointer leads into playlists_. An unordered_map leaves its elements in place when it grows,
// so the pointer stays good until that playlist is erased. This is what lets active_playlist_ be
// kept from one message to the next.
XmpApp::Playlist* XmpApp::FindPlaylist(uint32_t handle) {
  const auto found = playlists_.find(handle);
  if (found != playlists_.end()) return &found->second;
  log::Error(log::krnl_category(), "Playlist {:08X} not found", handle);
  return nullptr;
}

// Copies the texts, so the game's records are not needed once the playlist is made. The handle
// counter belongs to the app, not to a playlist, so songs of different playlists do not share
// handles. It starts at 1 and is raised before use: the first song gets 2.
XmpApp::Song XmpApp::ReadSong(const GuestView& guest, uint32_t address) {
  const auto record = guest.Read<SongRecord>(address);
  Song song = {.handle = ++last_song_handle_,
               .file_path = guest.ReadText(record.file_path),
               .track_number = record.track_number,
               .duration = record.duration,
               .format = record.format};
  for (size_t i = 0; i < song.tags.size(); ++i) song.tags[i] = guest.ReadText(record.tags[i]);
  return song;
}

X_RESULT XmpApp::XMPCreateTitlePlaylist(const Message& message) {
  // Nine big-endian words in the guest's order, so the fields must not be moved.
  struct Block {
    be_u32 client, storage, storage_size, songs, song_count, name, flags, out_song_handles,
        out_playlist;
  };
  const GuestView& guest = message.guest;
  const auto block = message.As<Block>();
  // The game gets the address of its storage back, not our handle. PlaylistHandleOf later goes
  // from that address to the handle.
  guest.WriteWord(block.out_playlist, block.storage);
  Playlist playlist = {
      .handle = ++last_playlist_handle_, .name = guest.ReadText(block.name), .flags = block.flags};
  log::Debug(log::krnl_category(),
             "XMPCreateTitlePlaylist({:08X}, {:08X}, {:08X}({}), {:08X}, {:08X}, {:08X})",
             block.songs, block.song_count, block.name, string::ToUtf8Lossy(playlist.name),
             block.flags, block.out_song_handles, block.storage);
  std::vector<be_u32> song_handles;
  // The whole array is checked before a song is read. If the check fails, the playlist is still
  // made, but empty, and XMPNext, XMPPrevious and XMPGetInfo then fail because has_song is false.
  if (guest.Holds(block.songs, sizeof(SongRecord) * block.song_count)) {
    for (uint32_t i = 0; i < block.song_count; ++i) {
      playlist.songs.push_back(ReadSong(guest, block.songs + i * uint32_t{sizeof(SongRecord)}));
      song_handles.push_back(playlist.songs.back().handle);
    }
  }
  // The handles go out in the order of the game's records, so that the game can match them by
  // index.
  guest.WriteArray(block.out_song_handles, song_handles);
  guest.WriteWord(block.storage, playlist.handle);
  playlists_.emplace(last_playlist_handle_, std::move(playlist));
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPDeleteTitlePlaylist(uint32_t handle) {
  log::Debug(log::krnl_category(), "XMPDeleteTitlePlaylist({:08X})", handle);
  const Playlist* const playlist = FindPlaylist(handle);
  if (!playlist) return kNotFound;
  // Must come before the erase, or active_playlist_ would point to a playlist that is gone. The
  // game also hears that the player is idle.
  if (playlist == active_playlist_) XMPStop(0);
  playlists_.erase(handle);
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPPlayTitlePlaylist(uint32_t playlist_handle, uint32_t song_handle) {
  log::Debug(log::krnl_category(), "XMPPlayTitlePlaylist({:08X}, {:08X})", playlist_handle,
             song_handle);
  const Playlist* const playlist = FindPlaylist(playlist_handle);
  if (!playlist) return kNotFound;
  // While the system has the player, the request counts as done but changes nothing: neither
  // playlist nor state is set, and no notification goes out.
  if (playback_client_ == kSystemClient) {
    log::Warn(log::krnl_category(), "XMPPlayTitlePlaylist: System playback is enabled!");
    return X_ERROR_SUCCESS;
  }
  log::Warn(log::krnl_category(), "Playlist playback not supported");
  active_playlist_ = playlist;
  active_song_index_ = 0;
  // Playlist and index are set before this, so that XMPGetInfo can already answer when the game
  // hears of the new state.
  EnterState(State::kPlaying);
  kernel_state_->BroadcastNotification(XN_XMP_BEHAVIOR, 1);
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPContinue() {
  log::Debug(log::krnl_category(), "XMPContinue()");
  // Only a paused player starts again. An idle one stays idle, yet the game is still notified, as
  // EnterState sends the state either way.
  return EnterState(state_ == State::kPaused ? State::kPlaying : state_);
}

X_RESULT XmpApp::XMPPause() {
  log::Debug(log::krnl_category(), "XMPPause()");
  return EnterState(state_ == State::kPlaying ? State::kPaused : state_);
}

X_RESULT XmpApp::XMPStop(uint32_t flags) {
  log::Debug(log::krnl_category(), "XMPStop({:08X})", flags);
  // The playlist itself stays in playlists_ and can be played again. Until one is, has_song is
  // false.
  active_playlist_ = nullptr;
  active_song_index_ = 0;
  return EnterState(State::kIdle);
}

X_RESULT XmpApp::XMPNext() {
  log::Debug(log::krnl_category(), "XMPNext()");
  // Also keeps the remainder below from being taken by zero when the playlist is empty.
  if (!has_song()) return kNotFound;
  // Wraps at the end: with 3 songs, index 2 goes to 3 % 3 = 0.
  active_song_index_ = (active_song_index_ + 1) % active_playlist_->songs.size();
  return EnterState(State::kPlaying);
}

X_RESULT XmpApp::XMPPrevious() {
  log::Debug(log::krnl_category(), "XMPPrevious()");
  if (!has_song()) return kNotFound;
  const size_t count = active_playlist_->songs.size();
  // The count is added before 1 is taken away, since size_t cannot go below zero. With 3 songs,
  // index 0 goes to (0 + 3 - 1) % 3 = 2.
  active_song_index_ = (active_song_index_ + count - 1) % count;
  return EnterState(State::kPlaying);
}

X_RESULT XmpApp::XMPGetStatus(const Message& message) {
  const uint32_t out_state = message.Word(1);
  log::Trace(log::krnl_category(), "XMPGetStatus({:08X})", out_state);
  message.guest.WriteWord(out_state, static_cast<uint32_t>(state_));
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPGetInfo(const Message& message) {
  const uint32_t out_info = message.Word(2);
  log::Error(log::krnl_category(), "XMPGetInfo?({:08X}, {:08X})", message.Word(1), out_info);
  if (!has_song()) return kFailure;
  const Song& song = active_playlist_->songs[active_song_index_];
  auto info = message.guest.Read<SongInfoRecord>(out_info);
  info.handle = song.handle;
  for (size_t i = 0; i < song.tags.size(); ++i) {
    // Cuts the text to its field, which would otherwise run into the next one: of 25 units, the
    // first 20 are copied.
    std::ranges::copy(song.tags[i].substr(0, std::size(info.tags[i])), info.tags[i]);
  }
  info.track_number = song.track_number;
  info.duration = song.duration;
  info.format = song.format;
  message.guest.Write(out_info, info);
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPSetVolume(const Message& message) {
  // The word holds the bits of a float, so they are taken over and not converted: 0x3F800000
  // becomes 1.0, where a conversion would give 1065353216.
  volume_ = std::bit_cast<float>(message.Word(1));
  log::Debug(log::krnl_category(), "XMPSetVolume({:g})", volume_);
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPGetVolume(const Message& message) {
  const uint32_t out_volume = message.Word(1);
  log::Debug(log::krnl_category(), "XMPGetVolume({:08X})", out_volume);
  message.guest.Write(out_volume, be_f32(volume_));
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPSetPlaybackBehavior(const Message& message) {
  playback_mode_ = message.Word(1);
  repeat_mode_ = message.Word(2);
  playback_flags_ = message.Word(3);
  log::Debug(log::krnl_category(), "XMPSetPlaybackBehavior({:08X}, {:08X}, {:08X})", playback_mode_,
             repeat_mode_, playback_flags_);
  kernel_state_->BroadcastNotification(XN_XMP_BEHAVIOR, 0);
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPGetPlaybackBehavior(const Message& message) {
  const uint32_t out_mode = message.Word(1), out_repeat = message.Word(2),
                 out_flags = message.Word(3);
  log::Debug(log::krnl_category(), "XMPGetPlaybackBehavior({:08X}, {:08X}, {:08X})", out_mode,
             out_repeat, out_flags);
  message.guest.WriteWord(out_mode, playback_mode_);
  message.guest.WriteWord(out_repeat, repeat_mode_);
  message.guest.WriteWord(out_flags, playback_flags_);
  return X_ERROR_SUCCESS;
}

X_RESULT XmpApp::XMPSetPlaybackController(const Message& message) {
  const uint32_t client = message.Word(2);
  log::Debug(log::krnl_category(), "XMPSetPlaybackController({:08X}, {:08X})", message.Word(1),
             client);
  // Leaves before the client is stored, so the earlier one stays in force and no notification is
  // sent.
  if (cvars::xmp_set_playback_controller_fail()) {
    log::Info(log::krnl_category(), "XMPSetPlaybackController: diagnostic failure override active");
    return kFailure;
  }
  playback_client_ = client;
  if (cvars::xmp_broadcast_controller_changed()) {
    // The value is a truth value, not the client's number: 1 when the client is kSystemClient, 0
    // for another.
    kernel_state_->BroadcastNotification(XN_XMP_CONTROLLER, client == kSystemClient);
  } else {
    log::Info(log::krnl_category(),
              "XMPSetPlaybackController: suppressed controller-changed notification");
  }
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::kernel::xam::apps
