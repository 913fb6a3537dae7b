// The @UTF tables in which a CPK archive describes itself: typed columns, rows, and pools of texts
// and data. Any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

namespace veyra {

// Names, texts and data are views into the table: many rows may name one long text.
using UtfValue =
    std::variant<uint64_t, int64_t, double, std::string_view, std::span<const uint8_t>>;
using UtfRow = std::unordered_map<std::string_view, UtfValue>;

struct UtfTable {
  std::unique_ptr<const std::vector<uint8_t>> bytes;
  std::string_view name;  // empty when it cannot be read
  std::vector<UtfRow> rows;
};

// Plain or masked. Nothing for what is damaged.
std::optional<UtfTable> DecodeUtfTable(std::vector<uint8_t> bytes);

// Nothing for a missing column or another kind of value. A signed one serves unless it is negative.
std::optional<uint64_t> GetUtfUnsigned(const UtfRow& row, std::string_view column);
std::optional<std::string_view> GetUtfString(const UtfRow& row, std::string_view column);

}  // namespace veyra
