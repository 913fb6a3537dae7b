// Writes CPK archives, for the sample title and for tests. Shares no code with the reader, so that
// each checks the other.
//
//   const Bytes archive = BuildCpk({.files = {{.folder = "ui", .name = "a.bin", .content = a},
//                                             {.name = "b.bin", .content = b, .compress = true}}});
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "image_builder/byte_writer.h"

namespace orvane::cpk_builder {

using image_builder::Bytes;

struct File {
  std::string folder;  // names are stored byte for byte
  std::string name;
  Bytes content;
  bool compress = false;  // a content of less than 256 bytes cannot be, and is stored
};

// What the files' offsets count from: all three are in use.
enum class OffsetBase { kContent, kToc, kStart };

struct Archive {
  std::vector<File> files;
  OffsetBase offset_base = OffsetBase::kContent;
  bool masked = false;
  bool big_endian_lengths = false;
  // A column whose rows are all alike is stored once, or not at all when they are 0.
  bool fold_columns = true;
};

Bytes BuildCpk(const Archive& archive);

// Of at least 256 bytes.
Bytes CompressCrilayla(std::span<const uint8_t> content);

// The parts, for archives of other shapes.

enum class Storage : uint8_t { kAbsent = 0, kZero = 0x10, kConstant = 0x30, kPerRow = 0x50 };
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
  kText = 10,
  kData
};
// A number is the bits to store.
using Value = std::variant<uint64_t, std::string, Bytes>;

struct Column {
  std::string name;
  Type type = Type::kU32;
  Storage storage = Storage::kPerRow;
  std::vector<Value> values;  // one for each row; of a constant the first counts
};

struct Table {
  std::string name;
  uint32_t row_count = 0;
  std::vector<Column> columns;
};

Bytes BuildUtfTable(const Table& table);
Bytes Mask(Bytes table);
Bytes BuildChunk(std::string_view magic, const Bytes& table, bool big_endian_length = false);
// Offsets in the table count from the content.
Bytes BuildCpk(const Table& toc, const Bytes& content);

}  // namespace orvane::cpk_builder
