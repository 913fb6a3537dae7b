/*
 * Keeps lists that the guest reads in batches: items are appended one at a time to a flat byte
 * buffer, and WriteItems copies the next few out and moves a cursor on until none are left.
 */
#include <orvane/ppc/global_region.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>
#include <cstring>
#include <mutex>

namespace orvane::system {

X_STATUS XEnumerator::Initialize(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                                 uint32_t close_message, uint32_t flags, uint32_t extra_size,
                                 void** out_extra_buffer) {
  // The extra bytes lie directly behind the record in one allocation, so record + 1 is where they
  // begin.
  auto* const record =
      static_cast<X_KENUMERATOR*>(AllocateGuestObject(sizeof(X_KENUMERATOR) + extra_size));
  if (!record) return X_STATUS_NO_MEMORY;
  *record = {.app_id = app_id,
             .open_message = open_message,
             .close_message = close_message,
             .user_index = user_index,
             .items_per_enumerate = static_cast<uint32_t>(items_per_enumerate_),
             .flags = flags};
  if (out_extra_buffer) *out_extra_buffer = record + 1;
  return X_STATUS_SUCCESS;
}

uint8_t* XStaticUntypedEnumerator::AppendItem() {
  // Growing may move the buffer, so a returned pointer holds only until the next append.
  buffer_.resize(buffer_.size() + item_size());
  return &buffer_[item_count_++ * item_size()];
}

X_RESULT XStaticUntypedEnumerator::WriteItems(uint32_t, uint8_t* buffer, uint32_t* out_item_count) {
  const std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // Five items at two per call come out as 2, 2 and 1, then X_ERROR_NO_MORE_FILES.
  const size_t count = std::min(items_per_enumerate(), item_count_ - current_item_);
  if (count == 0) return X_ERROR_NO_MORE_FILES;
  std::memcpy(buffer, &buffer_[current_item_ * item_size()], count * item_size());
  current_item_ += count;
  if (out_item_count) *out_item_count = static_cast<uint32_t>(count);
  return 0;
}

}  // namespace orvane::system
