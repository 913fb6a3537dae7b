// What all apps need to answer a message: its parts, its usual results, and guest memory in a form
// that a wrong address from the game cannot crash.
#pragma once

#include <orvane/core/endian_format.h>
#include <orvane/core/log.h>
#include <orvane/core/x_status.h>
#include <orvane/system/memory.h>

#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::kernel::xam::apps {

inline constexpr X_RESULT kFailure = 0x80004005;
inline constexpr X_RESULT kInvalidArgument = HResultOf(X_ERROR_INVALID_PARAMETER);
inline constexpr X_RESULT kNotFound = HResultOf(X_ERROR_NOT_FOUND);

// Where the guest has no memory, as at address 0, records read as zero, arrays and texts as empty,
// and nothing is written.
class GuestView {
 public:
  explicit GuestView(memory::Memory* memory) : memory_(memory) {}

  bool Holds(uint32_t address, uint64_t size) const {
    return address != 0 && size != 0 && memory_->IsReadable(address, size);
  }

  template <typename T>
  T Read(uint32_t address) const {
    T value{};
    if (Holds(address, sizeof value)) std::memcpy(&value, Bytes(address), sizeof value);
    return value;
  }
  template <typename T>
  std::vector<T> ReadArray(uint32_t address, uint32_t count) const {
    if (!Holds(address, uint64_t{count} * sizeof(T))) return {};
    std::vector<T> values(count);
    std::memcpy(values.data(), Bytes(address), count * sizeof(T));
    return values;
  }
  std::u16string ReadText(uint32_t address) const;

  template <typename T>
  void WriteArray(uint32_t address, const std::vector<T>& values) const {
    WriteBytes(address, values.data(), values.size() * sizeof(T));
  }
  template <typename T>
  void Write(uint32_t address, const T& record) const {
    static_assert(alignof(T) == 1, "guest records are made of big-endian fields");
    WriteBytes(address, &record, sizeof record);
  }
  void WriteWord(uint32_t address, uint32_t value) const { Write(address, be_u32(value)); }
  void Zero(uint32_t address, uint32_t size) const;

 private:
  uint8_t* Bytes(uint32_t address) const { return memory_->TranslateVirtual(address); }
  void WriteBytes(uint32_t address, const void* bytes, size_t size) const;

  memory::Memory* const memory_;
};

struct Message {
  // The buffer as a parameter block.
  template <typename Block>
  Block As() const {
    return guest.Read<Block>(buffer);
  }
  uint32_t Word(uint32_t index) const { return guest.Read<be_u32>(buffer + 4 * index); }

  GuestView guest;
  uint32_t id;
  uint32_t buffer;
  uint32_t length;
};

X_RESULT AnswerUnimplemented(std::string_view app_name, uint32_t app_id, const Message& message);

// Two upper-case digits for each byte.
std::string FormatHexBytes(std::span<const uint8_t> bytes);

}  // namespace orvane::kernel::xam::apps
