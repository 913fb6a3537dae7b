#include <orvane/platform/string_buffer.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

namespace orvane {
namespace {

constexpr size_t kGranularity = 16 * 1024;

constexpr size_t RoundDown(size_t size) {
  return size / kGranularity * kGranularity;
}

}  // namespace

StringBuffer::StringBuffer(size_t initial_capacity) {
  Reallocate(std::max(initial_capacity, kGranularity));
  Reset();
}

StringBuffer::~StringBuffer() {
  std::free(buffer_);
}

void StringBuffer::Reset() {
  length_ = 0;
  buffer_[0] = 0;
}

void StringBuffer::Reallocate(size_t capacity) {
  auto* const buffer = static_cast<char*>(std::realloc(buffer_, capacity));
  if (!buffer) throw std::bad_alloc();
  buffer_ = buffer;
  capacity_ = capacity;
}

void StringBuffer::Reserve(size_t additional) {
  const size_t needed = length_ + additional;
  if (capacity_ < needed) {
    Reallocate(std::max(capacity_ * 2, RoundDown(needed + kGranularity - 1)));
  }
}

char* StringBuffer::Grow(size_t additional) {
  const size_t needed = length_ + additional;
  if (capacity_ < needed + 1) Reallocate(std::max(capacity_ * 2, RoundDown(needed + kGranularity)));
  return buffer_ + length_;
}

void StringBuffer::Append(const char* text, size_t length) {
  if (length == 0) return;
  std::memcpy(Grow(length), text, length);
  length_ += length;
  buffer_[length_] = 0;
}

void StringBuffer::AppendRepeated(char character, size_t count) {
  std::memset(Grow(count), character, count);
  length_ += count;
  buffer_[length_] = 0;
}

void StringBuffer::AppendVarargs(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, again);
  va_end(again);
  if (length <= 0) return;
  const auto size = static_cast<size_t>(length);
  std::vsnprintf(Grow(size), size + 1, format, arguments);
  length_ += size;
}

}  // namespace orvane
