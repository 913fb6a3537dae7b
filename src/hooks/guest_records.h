// The game's own records in guest memory, as far as the hooks know them. Each field is addressed by
// itself, since a record may lie across the place where the host's view of memory is shifted.
#pragma once

#include <orvane/ppc/guest_memory.h>

#include <cstdint>
#include <type_traits>

namespace veyra {

template <typename T>
struct GuestField {
  uint32_t offset;
};

class GuestRecord {
 public:
  GuestRecord(uint8_t* base, uint32_t address) : base_(base), address_(address) {}

  uint32_t address() const { return address_; }
  explicit operator bool() const { return address_ != 0; }

  template <typename T>
  T operator[](GuestField<T> field) const {
    return orvane::ppc::Load<T>(base_, address_ + field.offset);
  }
  template <typename T>
  void Set(GuestField<T> field, std::type_identity_t<T> value) const {
    orvane::ppc::Store<T>(base_, address_ + field.offset, value);
  }
  // The record whose address the field holds.
  GuestRecord Follow(GuestField<uint32_t> field) const { return {base_, (*this)[field]}; }
  // One that lies inside this.
  GuestRecord At(uint32_t offset) const { return {base_, address_ + offset}; }

 private:
  uint8_t* base_;
  uint32_t address_;
};

using GuestWord = GuestField<uint32_t>;

struct GuestTitleFlow {
  enum State : uint32_t { kAwaitingTransport = 1, kHandshaking = 2, kHandshakeDone = 3 };
  static constexpr GuestWord state{0x30}, flags_object{0x100}, transport{0x110};
};

struct GuestHandshakeFlags {
  static constexpr GuestWord flags{0x10};
};

struct GuestTransport {
  static constexpr uint32_t kClosing = 4;  // after idle, accepting, connecting and connected
  static constexpr GuestWord listen{0x04}, socket{0x0C}, state{0x10}, phase{0x14}, peer{0x28},
      error{0x2C};
};

struct GuestNetworkConfig {
  static constexpr uint32_t kPointerAddress = 0x82A1F948;  // where the game keeps its address
  static constexpr GuestWord confirm_mask{0x1C4};
};

struct GuestConnection {
  static constexpr uint32_t kBufferSize = 1024;
  static constexpr GuestWord socket{0x04};
  static constexpr GuestField<uint8_t> buffer(uint32_t index) { return {0x18 + index}; }
  static constexpr GuestField<uint16_t> buffered{0x418};
};

struct GuestPacketHeader {
  static constexpr GuestWord raw{4};  // the channel, then the type
  static constexpr GuestWord word2{8}, word3{12};
  static constexpr GuestField<uint64_t> identity{16};
};

struct GuestLobby {
  static constexpr uint32_t kSlotCount = 8;
  static constexpr GuestWord controller{0x16C4}, mode{0x16CC}, operation{0x16D0}, join{0x16D4},
      disconnect_first{0x16DC}, disconnect_second{0x16E0}, remove{0x16E8}, result_first{0x16F0},
      result_second{0x16F4}, active{0x1714}, response{0x1718}, players{0x174C};
  static constexpr uint32_t slot(uint32_t index) { return 0x1808 + 0x100 * index; }
  static constexpr GuestWord host_player{0x2008}, local_player{0x200C}, network{0x2010},
      session{0x2014};
};

struct GuestLobbyMember {
  static constexpr GuestField<uint64_t> identity{0x78};  // 0 in a free slot
  static constexpr GuestWord heartbeat{0xF0};            // in the game's ticks
};

// A member on the way into a slot
struct GuestMemberRecord {
  static constexpr GuestField<uint64_t> identity{0x00};
  static constexpr GuestWord tick{0x54};
};

}  // namespace veyra
