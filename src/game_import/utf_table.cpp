#include "game_import/utf_table.h"

#include <orvane/core/byte_reader.h>

#include <algorithm>
#include <array>

namespace veyra {
namespace {

using orvane::be;
using orvane::ByteReader;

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

enum class Storage : uint8_t { kZero = 1, kConstant = 3, kPerRow = 5 };  // any other: in no row
enum class Type : uint8_t {
  kU8,
  kS8,
  kU16,
  kS16,
  kU32,
  kS32,
  kU64,
  kS64,
  kFloat,
  kString = 10,
  kData
};

struct ColumnDescriptor {
  uint8_t flags;
  be<uint32_t> name;
};
struct DataReference {
  be<uint32_t> offset;
  be<uint32_t> length;
};

struct UtfColumn {
  Storage storage;
  Type type;
  std::string_view name;
  UtfValue constant = uint64_t{0};
};

void Unmask(std::span<uint8_t> bytes) {
  constexpr uint8_t kFirstKey = 0x5F, kKeyFactor = 0x15;
  uint8_t key = kFirstKey;
  for (uint8_t& byte : bytes) {
    byte ^= key;
    key *= kKeyFactor;
  }
}

class TableDecoder {
 public:
  TableDecoder(ByteReader reader, const Header& header) : reader_(reader), header_(header) {}

  bool IsHeaderSound() const {
    const uint64_t farthest = std::max<uint32_t>(
        {header_.size, header_.rows_offset, header_.strings_offset, header_.data_offset});
    const uint64_t rows = header_.row_count;
    // Cells that take no room would let a small table ask for any amount of memory.
    const uint64_t cells = rows * std::max<uint16_t>(header_.column_count, 1);
    return header_.magic == kMagic && reader_.Holds(kOrigin, farthest) &&
           reader_.Holds(kOrigin + header_.rows_offset, rows * header_.row_width) &&
           cells <= reader_.size();
  }

  std::optional<std::string_view> ReadUtfCString(uint32_t offset) const {
    return reader_.Text(kOrigin + header_.strings_offset + offset);
  }

  bool ReadColumns() {
    cursor_ = sizeof(Header);
    while (columns_.size() < header_.column_count) {
      const auto descriptor = Take<ColumnDescriptor>();
      const auto name = descriptor ? ReadUtfCString(descriptor->name) : std::nullopt;
      if (!name || !CountText(*name)) return false;
      UtfColumn& column =
          columns_.emplace_back(UtfColumn{static_cast<Storage>(descriptor->flags >> 4),
                                          static_cast<Type>(descriptor->flags & 0xF), *name});
      if (column.storage != Storage::kConstant) continue;
      const std::optional<UtfValue> constant = ReadUtfValue(column.type);
      if (!constant || !CountText(*constant)) return false;
      column.constant = *constant;
    }
    return true;
  }

  // Of two columns with one name the first counts.
  std::optional<UtfRow> ReadRow(uint64_t index) {
    cursor_ = kOrigin + header_.rows_offset + index * header_.row_width;
    UtfRow row;
    for (const UtfColumn& column : columns_) {
      const bool is_per_row = column.storage == Storage::kPerRow;
      if (!is_per_row && column.storage != Storage::kConstant && column.storage != Storage::kZero) {
        continue;
      }
      const std::optional<UtfValue> value =
          is_per_row ? ReadUtfValue(column.type) : column.constant;
      if (!value || !CountText(column.name) || !CountText(*value)) return std::nullopt;
      row.emplace(column.name, *value);
    }
    return row;
  }

 private:
  // Each use of a text costs its length, here and in whoever reads the rows. False once the uses
  // are out of all proportion to the table.
  bool CountText(const UtfValue& value) {
    // A row of a few bytes may well name a folder of a few hundred.
    constexpr uint64_t kMostTextPerByte = 64;
    if (const auto* text = std::get_if<std::string_view>(&value)) text_used_ += text->size();
    return text_used_ <= kMostTextPerByte * reader_.size();
  }

  template <typename T>
  std::optional<T> Take() {
    const std::optional<T> value = reader_.Read<T>(cursor_);
    cursor_ += sizeof(T);
    return value;
  }

  template <typename Stored, typename Decoded>
  std::optional<UtfValue> TakeNumber() {
    const auto stored = Take<be<Stored>>();
    if (!stored) return std::nullopt;
    return Decoded{stored->get()};
  }

  std::optional<UtfValue> TakeString() {
    const auto offset = Take<be<uint32_t>>();
    if (!offset) return std::nullopt;
    return ReadUtfCString(*offset);
  }

  std::optional<UtfValue> TakeData() {
    const auto data = Take<DataReference>();
    if (!data) return std::nullopt;
    return reader_.Slice(kOrigin + header_.data_offset + data->offset, data->length);
  }

  std::optional<UtfValue> ReadUtfValue(Type type) {
    switch (type) {
      case Type::kU8:
        return TakeNumber<uint8_t, uint64_t>();
      case Type::kS8:
        return TakeNumber<int8_t, int64_t>();
      case Type::kU16:
        return TakeNumber<uint16_t, uint64_t>();
      case Type::kS16:
        return TakeNumber<int16_t, int64_t>();
      case Type::kU32:
        return TakeNumber<uint32_t, uint64_t>();
      case Type::kS32:
        return TakeNumber<int32_t, int64_t>();
      case Type::kU64:
        return TakeNumber<uint64_t, uint64_t>();
      case Type::kS64:
        return TakeNumber<int64_t, int64_t>();
      case Type::kFloat:
        return TakeNumber<float, double>();
      case Type::kString:
        return TakeString();
      case Type::kData:
        return TakeData();
    }
    return std::nullopt;
  }

  const ByteReader reader_;
  const Header header_;
  std::vector<UtfColumn> columns_;
  uint64_t cursor_ = 0;
  uint64_t text_used_ = 0;
};

template <typename T>
std::optional<T> Get(const UtfRow& row, std::string_view column) {
  const auto found = row.find(column);
  if (found == row.end() || !std::holds_alternative<T>(found->second)) return std::nullopt;
  return std::get<T>(found->second);
}

}  // namespace

std::optional<UtfTable> DecodeUtfTable(std::vector<uint8_t> bytes) {
  if (ByteReader(bytes).Read<Magic>(0) != kMagic) Unmask(bytes);
  UtfTable table{.bytes = std::make_unique<const std::vector<uint8_t>>(std::move(bytes))};
  const ByteReader reader(*table.bytes);
  const std::optional<Header> header = reader.Read<Header>(0);
  if (!header) return std::nullopt;
  TableDecoder decoder(reader, *header);
  if (!decoder.IsHeaderSound() || !decoder.ReadColumns()) return std::nullopt;
  table.name = decoder.ReadUtfCString(header->name).value_or("");
  while (table.rows.size() < header->row_count) {
    std::optional<UtfRow> row = decoder.ReadRow(table.rows.size());
    if (!row) return std::nullopt;
    table.rows.push_back(std::move(*row));
  }
  return table;
}

std::optional<uint64_t> GetUtfUnsigned(const UtfRow& row, std::string_view column) {
  const std::optional<int64_t> value = Get<int64_t>(row, column);
  if (value && *value >= 0) return *value;
  return Get<uint64_t>(row, column);
}

std::optional<std::string_view> GetUtfString(const UtfRow& row, std::string_view column) {
  return Get<std::string_view>(row, column);
}

}  // namespace veyra
