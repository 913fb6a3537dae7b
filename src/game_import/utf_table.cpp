#include "game_import/utf_table.h"

#include <algorithm>
#include <array>
#include <utility>

namespace veyra {
namespace {

using orvane::be;
using orvane::ByteReader;
using Storage = UtfColumn::Storage;
using Type = UtfColumn::Type;

using Magic = std::array<char, 4>;
constexpr Magic kMagic = {'@', 'U', 'T', 'F'};

struct Header {
  Magic magic;
  be<uint32_t> size;
  be<uint32_t> rows_offset;
  be<uint32_t> strings_offset;
  be<uint32_t> data_offset;
  be<uint32_t> name;
  be<uint16_t> column_count;
  be<uint16_t> row_width;
  be<uint32_t> row_count;
};
static_assert(sizeof(Header) == 32);
// The size and the three offsets count from here.
constexpr uint64_t kOrigin = offsetof(Header, rows_offset);

struct ColumnDescriptor {
  uint8_t flags;
  be<uint32_t> name;
};
struct DataReference {
  be<uint32_t> offset;
  be<uint32_t> length;
};

// In bytes. There is no type 9, nor any after the last.
uint32_t WidthOf(Type type) {
  constexpr uint8_t kWidths[16] = {1, 1, 2, 2, 4, 4, 8, 8, 4, 0, 4, 8};
  return kWidths[static_cast<size_t>(type)];
}

void Unmask(std::span<uint8_t> bytes) {
  constexpr uint8_t kFirstKey = 0x5F, kKeyFactor = 0x15;
  uint8_t key = kFirstKey;
  for (uint8_t& byte : bytes) {
    byte ^= key;
    key *= kKeyFactor;
  }
}

template <typename Stored, typename Decoded>
std::optional<UtfValue> ReadNumber(const ByteReader& reader, uint64_t position) {
  const auto stored = reader.Read<be<Stored>>(position);
  if (!stored) return std::nullopt;
  return Decoded{stored->get()};
}

// Counts the uses of texts. Many rows may name one long text, and each use costs its length in
// whoever reads them.
class TextMeter {
 public:
  explicit TextMeter(size_t table_size) : room_(kMostTextPerByte * table_size) {}

  // False once the uses are out of all proportion to the table.
  bool Count(const UtfColumn& column, const UtfValue& value) {
    const auto* const text = std::get_if<std::string_view>(&value);
    used_ += column.name.size() + (text ? text->size() : 0);
    return used_ <= room_;
  }

 private:
  // A row of a few bytes may well name a folder of a few hundred.
  static constexpr uint64_t kMostTextPerByte = 64;
  const uint64_t room_;
  uint64_t used_ = 0;
};

}  // namespace

std::optional<UtfTable> DecodeUtfTable(std::vector<uint8_t> bytes) {
  if (ByteReader(bytes).Read<Magic>(0) != kMagic) Unmask(bytes);
  UtfTable table(std::move(bytes));
  if (!table.ReadHeader() || !table.ReadColumns() || !table.HasSoundRows()) return std::nullopt;
  return table;
}

bool UtfTable::ReadHeader() {
  const std::optional<Header> header = reader_.Read<Header>(0);
  if (!header || header->magic != kMagic) return false;
  rows_base_ = kOrigin + header->rows_offset;
  strings_base_ = kOrigin + header->strings_offset;
  data_base_ = kOrigin + header->data_offset;
  row_width_ = header->row_width;
  row_count_ = header->row_count;
  columns_.resize(header->column_count);
  name_ = ReadUtfCString(header->name).value_or("");

  const uint64_t end = kOrigin + header->size;
  // Cells that take no room would let a small table ask for any amount of time.
  const uint64_t cells = uint64_t{row_count_} * std::max<size_t>(columns_.size(), 1);
  return std::max({end, rows_base_, strings_base_, data_base_}) <= reader_.size() &&
         reader_.Holds(rows_base_, uint64_t{row_count_} * row_width_) && cells <= reader_.size();
}

bool UtfTable::ReadColumns() {
  TextMeter meter(reader_.size());
  uint64_t cursor = sizeof(Header);
  uint32_t offset = 0;
  for (UtfColumn& column : columns_) {
    const auto descriptor = reader_.Read<ColumnDescriptor>(cursor);
    const auto name = descriptor ? ReadUtfCString(descriptor->name) : std::nullopt;
    if (!name) return false;
    cursor += sizeof *descriptor;
    column = {.storage = static_cast<Storage>(descriptor->flags >> 4),
              .type = static_cast<Type>(descriptor->flags & 0xF),
              .name = *name,
              .offset = offset};
    const uint32_t width = WidthOf(column.type);
    if (column.storage == Storage::kPerRow) offset += width;
    if (column.storage == Storage::kConstant) {
      const std::optional<UtfValue> constant = ReadUtfValue(column.type, cursor);
      if (!constant) return false;
      column.constant = *constant;
      cursor += width;
    }
    if (!meter.Count(column, column.constant)) return false;
  }
  return true;
}

bool UtfTable::HasSoundRows() const {
  TextMeter meter(reader_.size());
  for (uint32_t row = 0; row < row_count_; ++row) {
    for (const UtfColumn& column : columns_) {
      const std::optional<UtfValue> value = ReadCell(row, column);
      if (value ? !meter.Count(column, *value) : column.storage == Storage::kPerRow) return false;
    }
  }
  return true;
}

std::optional<std::string_view> UtfTable::ReadUtfCString(uint32_t offset) const {
  return reader_.Text(strings_base_ + offset);
}

std::optional<UtfValue> UtfTable::ReadUtfValue(Type type, uint64_t position) const {
  switch (type) {
    case Type::kU8:
      return ReadNumber<uint8_t, uint64_t>(reader_, position);
    case Type::kS8:
      return ReadNumber<int8_t, int64_t>(reader_, position);
    case Type::kU16:
      return ReadNumber<uint16_t, uint64_t>(reader_, position);
    case Type::kS16:
      return ReadNumber<int16_t, int64_t>(reader_, position);
    case Type::kU32:
      return ReadNumber<uint32_t, uint64_t>(reader_, position);
    case Type::kS32:
      return ReadNumber<int32_t, int64_t>(reader_, position);
    case Type::kU64:
      return ReadNumber<uint64_t, uint64_t>(reader_, position);
    case Type::kS64:
      return ReadNumber<int64_t, int64_t>(reader_, position);
    case Type::kFloat:
      return ReadNumber<float, double>(reader_, position);
    case Type::kString: {
      const auto offset = reader_.Read<be<uint32_t>>(position);
      return offset ? ReadUtfCString(*offset) : std::nullopt;
    }
    case Type::kData: {
      const auto data = reader_.Read<DataReference>(position);
      return data ? reader_.Slice(data_base_ + data->offset, data->length) : std::nullopt;
    }
  }
  return std::nullopt;
}

std::optional<UtfValue> UtfTable::ReadCell(uint32_t row, const UtfColumn& column) const {
  switch (column.storage) {
    case Storage::kZero:
    case Storage::kConstant:
      return column.constant;
    case Storage::kPerRow:
      return ReadUtfValue(column.type, rows_base_ + uint64_t{row} * row_width_ + column.offset);
  }
  return std::nullopt;
}

std::optional<UtfValue> UtfTable::Find(uint32_t row, std::string_view column) const {
  for (const UtfColumn& candidate : columns_) {
    if (candidate.name != column) continue;
    if (const std::optional<UtfValue> value = ReadCell(row, candidate)) return value;
  }
  return std::nullopt;
}

std::optional<uint64_t> GetUtfUnsigned(const UtfRow& row, std::string_view column) {
  const UtfValue value = row.table.Find(row.index, column).value_or(int64_t{-1});
  if (const auto* number = std::get_if<uint64_t>(&value)) return *number;
  const auto* number = std::get_if<int64_t>(&value);
  return number && *number >= 0 ? std::optional<uint64_t>(*number) : std::nullopt;
}

std::optional<std::string_view> GetUtfString(const UtfRow& row, std::string_view column) {
  const UtfValue value = row.table.Find(row.index, column).value_or(int64_t{-1});
  const auto* text = std::get_if<std::string_view>(&value);
  return text ? std::optional(*text) : std::nullopt;
}

}  // namespace veyra
