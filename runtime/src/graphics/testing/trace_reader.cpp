/*
 * Turns a trace into a list of records by consuming rest_, a view that shrinks from the front of
 * the file's text. ReadRecord picks the layout by the type word, and whatever it takes has to
 * match the writer's records field by field, since nothing marks where a record begins.
 */
#include "graphics/testing/trace_reader.h"

#include <snappy.h>

#include <algorithm>
#include <stdexcept>

#include "testing/temp_folder.h"

namespace orvane::graphics::cmd {
namespace {

class TraceReader {
 public:
  explicit TraceReader(const std::filesystem::path& path)
      : file_(orvane::testing::ReadText(path)) {}

  std::vector<TraceRecord> ReadAll() {
    // The file header: a version, 40 bytes of build name and the title, none of which is kept.
    Take(48);
    std::vector<TraceRecord> records;
    while (!rest_.empty()) records.push_back(ReadRecord());
    return records;
  }

 private:
  TraceRecord ReadRecord() {
    const TraceRecord::Type type{Word()};
    switch (type) {
      case TraceRecord::kRunStart:
      case TraceRecord::kIndirectStart:
        // Takes the address and the count, and keeps the address.
        return {type, ToWords<uint32_t>(Take(8))[0]};
      case TraceRecord::kPacketStart:
        // A braced list is evaluated from left to right, so the address is read before the count.
        return {type, Word(), ToWords<be_u32>(Take(4 * Word()))};
      case TraceRecord::kRead:
      case TraceRecord::kWrite:
        return {type, Word(), ToWords<be_u32>(Data(/*has_decoded_length=*/true))};
      case TraceRecord::kRegisters:
      case TraceRecord::kGamma:
        // Passes over the fields ahead of the encoding: one word for a ramp, three for registers.
        Take(type == TraceRecord::kGamma ? 4 : 12);
        return {type, 0, ToWords<uint32_t>(Data(false))};
      case TraceRecord::kEdram:
        return {type, 0, ToWords<uint32_t>(Data(false))};
      case TraceRecord::kEvent:
        return {type, Word()};
      case TraceRecord::kRunEnd:
      case TraceRecord::kIndirectEnd:
      case TraceRecord::kPacketEnd:
        return {type};
      default:
        throw std::runtime_error("Unknown record");
    }
  }
  std::string Data(bool has_decoded_length) {
    const uint32_t is_compressed = Word(), length = Word();
    if (has_decoded_length) Word();
    std::string data(Take(length));
    // Decompresses from a copy, because the output replaces data itself.
    if (is_compressed && !snappy::Uncompress(std::string(data).data(), length, &data))
      throw std::runtime_error("Damaged data");
    return data;
  }
  std::string_view Take(size_t size) {
    const std::string_view bytes = rest_.substr(0, size);
    // Throws std::out_of_range if fewer than size bytes are left, which is how a truncated file is
    // noticed.
    rest_ = rest_.substr(size);
    return bytes;
  }
  uint32_t Word() { return ToWords<uint32_t>(Take(4))[0]; }
  template <typename T>
  static Words ToWords(std::string_view bytes) {
    std::vector<T> words(bytes.size() / 4);
    std::ranges::copy(bytes, reinterpret_cast<char*>(words.data()));
    return {words.begin(), words.end()};
  }

  std::string file_;
  // Views file_, so it must be declared after it.
  std::string_view rest_ = file_;
};

}  // namespace

std::vector<TraceRecord> ReadTraceFile(const std::filesystem::path& path) {
  return TraceReader(path).ReadAll();
}

}  // namespace orvane::graphics::cmd
