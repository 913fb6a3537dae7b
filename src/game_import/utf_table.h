// The @UTF tables in which a CPK archive describes itself: typed columns, rows, and pools of texts
// and data. A cell is decoded when it is asked for, so a table takes no more memory than its bytes.
// Any thread.
#pragma once

#include <orvane/core/byte_reader.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

namespace veyra {

// Texts and data are views into the table.
using UtfValue =
    std::variant<uint64_t, int64_t, double, std::string_view, std::span<const uint8_t>>;

struct UtfColumn {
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

  Storage storage;
  Type type;
  std::string_view name;
  uint32_t offset = 0;  // in a row
  UtfValue constant = uint64_t{0};
};

class UtfTable {
 public:
  UtfTable(UtfTable&&) = default;
  UtfTable& operator=(UtfTable&&) = default;

  std::string_view name() const { return name_; }  // empty when it cannot be read
  uint32_t row_count() const { return row_count_; }
  // Nothing for a column that the rows do not have. Of two columns with one name the first counts.
  std::optional<UtfValue> Find(uint32_t row, std::string_view column) const;

 private:
  friend std::optional<UtfTable> DecodeUtfTable(std::vector<uint8_t> bytes);

  explicit UtfTable(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)), reader_(bytes_) {}

  bool ReadHeader();
  bool ReadColumns();
  bool HasSoundRows() const;
  std::optional<std::string_view> ReadUtfCString(uint32_t offset) const;
  std::optional<UtfValue> ReadUtfValue(UtfColumn::Type type, uint64_t position) const;
  std::optional<UtfValue> ReadCell(uint32_t row, const UtfColumn& column) const;

  std::vector<uint8_t> bytes_;
  orvane::ByteReader reader_;
  std::string_view name_;
  std::vector<UtfColumn> columns_;
  uint32_t row_count_ = 0;
  uint16_t row_width_ = 0;
  // In the bytes.
  uint64_t rows_base_ = 0;
  uint64_t strings_base_ = 0;
  uint64_t data_base_ = 0;
};

// Plain or masked. Nothing for what is damaged.
std::optional<UtfTable> DecodeUtfTable(std::vector<uint8_t> bytes);

struct UtfRow {
  const UtfTable& table;
  uint32_t index;
};
// Nothing for a missing column or another kind of value. Signed ones will do unless negative.
std::optional<uint64_t> GetUtfUnsigned(const UtfRow& row, std::string_view column);
std::optional<std::string_view> GetUtfString(const UtfRow& row, std::string_view column);

}  // namespace veyra
