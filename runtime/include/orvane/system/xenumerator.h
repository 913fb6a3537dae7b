// What the system library's enumeration calls hand out piece by piece: content, devices,
// achievements. The export that makes one fills it before the game learns its handle; from then on
// any thread may ask, and each item goes to one of them.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/system/xobject.h>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace orvane::system {

struct X_KENUMERATOR {
  be_u32 app_id;
  be_u32 open_message;
  be_u32 close_message;
  be_u32 user_index;
  be_u32 items_per_enumerate;
  be_u32 flags;
};
static_assert(sizeof(X_KENUMERATOR) == 24);

class XEnumerator : public XObject {
 public:
  static constexpr Type kObjectType = Type::kEnumerator;

  XEnumerator(KernelState* kernel_state, size_t items_per_enumerate, size_t item_size)
      : XObject(kernel_state, kObjectType),
        items_per_enumerate_(items_per_enumerate),
        item_size_(item_size) {}

  X_STATUS Initialize(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                      uint32_t close_message, uint32_t flags) {
    return Initialize(user_index, app_id, open_message, close_message, flags, 0, nullptr);
  }
  // With room for the caller's own data after the guest record.
  X_STATUS Initialize(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                      uint32_t close_message, uint32_t flags, uint32_t extra_size,
                      void** out_extra_buffer);

  size_t items_per_enumerate() const { return items_per_enumerate_; }
  size_t item_size() const { return item_size_; }

  // The next items, at most items_per_enumerate() of them, for which the buffer must have room.
  virtual X_RESULT WriteItems(uint32_t guest_buffer, uint8_t* buffer, uint32_t* out_item_count) = 0;

 private:
  const size_t items_per_enumerate_;
  const size_t item_size_;
};

// Items as plain bytes.
class XStaticUntypedEnumerator : public XEnumerator {
 public:
  using XEnumerator::XEnumerator;

  size_t item_count() const { return item_count_; }

  // Zeroed; valid until the next one is appended.
  uint8_t* AppendItem();
  X_RESULT WriteItems(uint32_t guest_buffer, uint8_t* buffer, uint32_t* out_item_count) override;

 private:
  size_t item_count_ = 0;
  size_t current_item_ = 0;
  std::vector<uint8_t> buffer_;
};

template <typename T>
class XStaticEnumerator final : public XStaticUntypedEnumerator {
 public:
  XStaticEnumerator(KernelState* kernel_state, size_t items_per_enumerate)
      : XStaticUntypedEnumerator(kernel_state, items_per_enumerate, sizeof(T)) {}

  T* AppendItem() { return reinterpret_cast<T*>(XStaticUntypedEnumerator::AppendItem()); }
};

}  // namespace orvane::system
