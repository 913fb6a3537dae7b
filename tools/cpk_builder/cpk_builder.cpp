/*
 * Puts a CPK archive together in memory. The files are stored one after another while a table
 * notes their sizes and places; that table is then measured, its offsets are moved to the wanted
 * base, and the header's table, the table of contents and the content are joined. The measuring
 * comes first because the content begins behind the table. A ready table and content can enter at
 * the joining step.
 */
#include "cpk_builder/cpk_builder.h"

#include <orvane/platform/bits.h>

#include <algorithm>
#include <functional>

namespace orvane::cpk_builder {
namespace {

using image_builder::ByteWriter;

constexpr size_t kSectorSize = 2048;
constexpr size_t kFileAlignment = 16;
constexpr size_t kSmallestCompressible = 256;

// The texts and the data that a table's values point into.
struct Pools {
  // Returns where the text begins, counted from the first text. Each is closed by a zero, and a
  // text added twice is stored twice.
  uint32_t AddText(const std::string& text) {
    const uint32_t offset = texts.size();
    texts.Text(text, text.size() + 1);
    return offset;
  }

  ByteWriter texts;
  ByteWriter data;
};

void WriteValue(ByteWriter& out, Pools& pools, Type type, const Value& value) {
  if (const auto* text = std::get_if<std::string>(&value)) {
    out.Big<uint32_t>(pools.AddText(*text));
  } else if (const auto* data = std::get_if<Bytes>(&value)) {
    out.Big<uint32_t>(pools.data.size()).Big<uint32_t>(static_cast<uint32_t>(data->size()));
    pools.data.Append(*data);
  } else {
    // The integer types come in pairs, unsigned and signed, of 1, 2, 4 and 8 bytes: kU64 is 6, 6 /
    // 2 % 4 is 3, and 1 << 3 is 8. The formula would give a float 1 byte, hence its own case.
    const int size = type == Type::kFloat ? 4 : 1 << (static_cast<int>(type) / 2 % 4);
    for (int byte = size - 1; byte >= 0; --byte) {
      out.Big<uint8_t>(static_cast<uint8_t>(std::get<uint64_t>(value) >> 8 * byte));
    }
  }
}

void Fold(Column& column) {
  const std::vector<Value>& values = column.values;
  // No pair of unequal neighbours means that all rows are alike. A single row counts as that too;
  // a column without values is left as it is.
  if (values.empty() || std::ranges::adjacent_find(values, std::not_equal_to()) != values.end()) {
    return;
  }
  column.storage = values[0] == Value(uint64_t{0}) ? Storage::kZero : Storage::kConstant;
}

// Stores the files, and returns the table that says where.
Table WriteContent(const Archive& archive, ByteWriter& content) {
  Column folders{"DirName", Type::kText}, names{"FileName", Type::kText};
  Column stored_sizes{"FileSize"}, sizes{"ExtractSize"}, offsets{"FileOffset", Type::kU64};
  Column ids{"ID"};
  for (const File& file : archive.files) {
    const bool compress = file.compress && file.content.size() >= kSmallestCompressible;
    const Bytes stored = compress ? CompressCrilayla(file.content) : file.content;
    folders.values.emplace_back(file.folder);
    names.values.emplace_back(file.name);
    stored_sizes.values.emplace_back(stored.size());
    sizes.values.emplace_back(file.content.size());
    // Taken before the file is appended, so it is where the file begins. After 20 stored bytes the
    // next file begins at 32, while the stored size stays 20.
    offsets.values.emplace_back(uint64_t{content.size()});
    ids.values.emplace_back(ids.values.size());
    content.Append(stored).AlignTo(kFileAlignment);
  }
  return {"CpkTocInfo",
          static_cast<uint32_t>(archive.files.size()),
          {folders, names, stored_sizes, sizes, offsets, ids}};
}

// The chunk with the header's table, and all else after it.
Bytes Assemble(const Archive& archive, Table toc, const Bytes& content) {
  const auto chunk = [&](std::string_view magic, const Table& table) {
    const Bytes plain = BuildUtfTable(table);
    return BuildChunk(magic, archive.masked ? Mask(plain) : plain, archive.big_endian_lengths);
  };
  const auto number = [](const char* name, uint64_t value) {
    return Column{name, Type::kU64, Storage::kPerRow, {value}};
  };
  // Folding makes the table no longer.
  const size_t toc_room = AlignUp(chunk("TOC ", toc).size(), kSectorSize);
  const uint64_t content_offset = kSectorSize + toc_room;
  for (Column& column : toc.columns) {
    if (column.name != "FileOffset") continue;
    for (Value& offset : column.values) {
      std::get<uint64_t>(offset) += archive.offset_base == OffsetBase::kContent ? 0
                                    : archive.offset_base == OffsetBase::kToc   ? toc_room
                                                                                : content_offset;
    }
  }
  // Has to follow the change of offsets: a lone file's offset of 0 would otherwise be folded away
  // as zero, and the base added to it would be lost.
  if (archive.fold_columns) std::ranges::for_each(toc.columns, Fold);

  const Table header{"CpkHeader",
                     1,
                     {number("ContentOffset", content_offset),
                      number("ContentSize", content.size()),
                      number("TocOffset", kSectorSize),
                      number("Files", toc.row_count),
                      {"ItocOffset", Type::kU64, Storage::kZero}}};
  ByteWriter out;
  out.Append(chunk("CPK ", header)).AlignTo(kSectorSize).Append(chunk("TOC ", toc));
  return out.Zeros(content_offset - out.size()).Append(content).Take();
}

}  // namespace

// The columns and rows are written first, since they fill the pools and their lengths give the
// offsets in the header. Throws when a column has fewer values than it must store.
Bytes BuildUtfTable(const Table& table) {
  Pools pools;
  // Takes offset 0, so the table's own name begins at 7.
  pools.AddText("<NULL>");
  const uint32_t name = pools.AddText(table.name);
  ByteWriter columns, rows;
  for (const Column& column : table.columns) {
    columns.Big<uint8_t>(static_cast<uint8_t>(column.storage) | static_cast<uint8_t>(column.type));
    columns.Big<uint32_t>(pools.AddText(column.name));
    if (column.storage == Storage::kConstant) {
      WriteValue(columns, pools, column.type, column.values.at(0));
    }
  }
  for (uint32_t row = 0; row < table.row_count; ++row) {
    for (const Column& column : table.columns) {
      if (column.storage != Storage::kPerRow) continue;
      WriteValue(rows, pools, column.type, column.values.at(row));
    }
  }

  // Offsets count from the end of the magic and the size.
  constexpr uint32_t kColumnsOffset = 24;
  const uint32_t rows_offset = kColumnsOffset + columns.size();
  const uint32_t texts_offset = rows_offset + rows.size();
  const uint32_t data_offset = texts_offset + pools.texts.size();
  ByteWriter out;
  out.Text("@UTF", 4).Big<uint32_t>(data_offset + pools.data.size());
  out.Big<uint32_t>(rows_offset).Big<uint32_t>(texts_offset).Big<uint32_t>(data_offset);
  out.Big<uint32_t>(name).Big<uint16_t>(static_cast<uint16_t>(table.columns.size()));
  // Rows are equally long, as a value's width depends on its type alone. Without rows there is
  // nothing to divide by.
  out.Big<uint16_t>(static_cast<uint16_t>(table.row_count ? rows.size() / table.row_count : 0));
  out.Big<uint32_t>(table.row_count);
  out.Append(columns.Take()).Append(rows.Take());
  return out.Append(pools.texts.Take()).Append(pools.data.Take()).Take();
}

Bytes Mask(Bytes table) {
  // The key runs 95, 203, 167 and on, each 21 times the last, modulo 256. As the bytes are only
  // XORed with it, masking twice gives the table back.
  uint32_t key = 95;
  for (uint8_t& byte : table) {
    byte ^= static_cast<uint8_t>(key);
    key = key * 21 % 256;
  }
  return table;
}

Bytes BuildChunk(std::string_view magic, const Bytes& table, bool big_endian_length) {
  const uint64_t length = table.size();
  ByteWriter out;
  // Swapping first makes the little-endian write come out big-endian. The length counts the table
  // without these 16 bytes.
  out.Text(magic, 4).Zeros(4).Little<uint64_t>(big_endian_length ? ByteSwap(length) : length);
  return out.Append(table).Take();
}

Bytes BuildCpk(const Archive& archive) {
  ByteWriter content;
  Table toc = WriteContent(archive, content);
  return Assemble(archive, std::move(toc), content.Take());
}

Bytes BuildCpk(const Table& toc, const Bytes& content) {
  return Assemble({.fold_columns = false}, toc, content);
}

}  // namespace orvane::cpk_builder
