/*
 * Reads and writes a bounded buffer; an access that would pass its end copies nothing and ends the
 * stream.
 */
#include <orvane/platform/byte_stream.h>

#include <cstring>

namespace orvane::stream {

// Subtracts instead of adding, so a huge length cannot wrap. Once ok_ is false it stays false.
bool ByteStream::Allows(size_t length) {
  ok_ = ok_ && offset_ <= data_length_ && length <= data_length_ - offset_;
  return ok_;
}

size_t ByteStream::Read(void* to, size_t length) {
  if (length == 0 || !Allows(length)) return 0;
  std::memcpy(to, data_ + offset_, length);
  offset_ += length;
  return length;
}

size_t ByteStream::Write(const void* from, size_t length) {
  if (length == 0 || !Allows(length)) return 0;
  std::memcpy(data_ + offset_, from, length);
  offset_ += length;
  return length;
}

}  // namespace orvane::stream
