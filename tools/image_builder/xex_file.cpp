#include <image_builder/block_chain.h>
#include <image_builder/lzx_encoder.h>
#include <image_builder/xex_file.h>

#include <algorithm>
#include <stdexcept>

namespace orvane::image_builder {
namespace {

constexpr uint32_t kFirstEntry = 24;
constexpr uint32_t kEntrySize = 8;

struct PackedImage {
  Bytes file_format;  // the file-format info that describes the data
  Bytes data;
};

constexpr bool IsNotZero(uint8_t byte) {
  return byte != 0;
}

// The end of the image that is zero is not stored.
PackedImage PackRaw(const Bytes& image) {
  const auto last = std::find_if(image.rbegin(), image.rend(), IsNotZero);
  ByteWriter info;
  info.Big<uint32_t>(8).Big<uint16_t>(0).Big<uint16_t>(0);
  return {info.Take(), Bytes(image.begin(), last.base())};
}

// Longer runs of zeros are only counted.
PackedImage PackBasic(const Bytes& image) {
  constexpr int kLongRun = 256;
  ByteWriter blocks;
  Bytes data;
  for (auto block = image.begin(); block != image.end();) {
    const auto zeros = std::search_n(block, image.end(), kLongRun, 0);
    const auto next = std::find_if(zeros, image.end(), IsNotZero);
    blocks.Big<uint32_t>(static_cast<uint32_t>(zeros - block));
    blocks.Big<uint32_t>(static_cast<uint32_t>(next - zeros));
    data.insert(data.end(), block, zeros);
    block = next;
  }
  ByteWriter info;
  info.Big<uint32_t>(8 + blocks.size()).Big<uint16_t>(0).Big<uint16_t>(1).Append(blocks.Take());
  return {info.Take(), std::move(data)};
}

PackedImage PackLzx(const Bytes& image, const Packing& packing) {
  constexpr size_t kChunkSize = 0x3000;
  const Bytes stream = CompressLzx(image, packing.window_size);
  const std::span<const uint8_t> all(stream);
  std::vector<Bytes> blocks;
  for (size_t block = 0; block < all.size(); block += packing.block_size) {
    const auto part = all.subspan(block, std::min<size_t>(packing.block_size, all.size() - block));
    ByteWriter chunks;
    for (size_t chunk = 0; chunk < part.size(); chunk += kChunkSize) {
      const size_t size = std::min(kChunkSize, part.size() - chunk);
      chunks.Big<uint16_t>(static_cast<uint16_t>(size)).Append(part.subspan(chunk, size));
    }
    blocks.push_back(chunks.Big<uint16_t>(0).Take());
  }
  BlockChain chain = ChainBlocks(blocks);
  ByteWriter info;
  info.Big<uint32_t>(36).Big<uint16_t>(0).Big<uint16_t>(2).Big<uint32_t>(packing.window_size);
  chain.first.PutTo(info);
  return {info.Take(), std::move(chain.data)};
}

PackedImage Pack(const Bytes& image, const Packing& packing) {
  switch (packing.compression) {
    case Compression::kNone:
      return PackRaw(image);
    case Compression::kBasic:
      return PackBasic(image);
    case Compression::kLzx:
      return PackLzx(image, packing);
  }
  throw std::invalid_argument("no such compression");
}

Bytes SecurityInfo(const Image& image, const MemoryImage& memory, int format_version) {
  struct Layout {
    uint32_t image_flags, load_address, export_table, page_count, pages;
  };
  const Layout at =
      format_version == 1 ? Layout{344, 304, 348, 356, 360} : Layout{268, 272, 352, 384, 388};
  ByteWriter runs;
  uint32_t run_count = 0;
  for (auto page = memory.pages.begin(); page != memory.pages.end(); ++run_count) {
    const auto end =
        std::find_if(page, memory.pages.end(), [&](auto kind) { return kind != *page; });
    runs.Big<uint32_t>(static_cast<uint32_t>(end - page) << 4 | static_cast<uint32_t>(*page));
    runs.Zeros(20);  // a digest that loaders do not look at
    page = end;
  }

  Bytes info(at.pages);
  const auto put = [&](uint32_t offset, uint32_t value) {
    StoreBigEndian<uint32_t>(&info[offset], value);
  };
  put(0, at.pages + runs.size());
  put(4, static_cast<uint32_t>(memory.bytes.size()));
  put(at.image_flags, image.page_size() == 0x1000 ? 0x10000000 : 0);
  put(at.load_address, image.base);
  put(at.export_table, memory.export_table);
  put(at.page_count, run_count);
  // Nobody can sign here; the image's digest at least tells signatures of different images apart.
  std::ranges::copy(sha1::SHA1::Of(memory.bytes), info.begin() + 8);
  const Bytes run_bytes = runs.Take();
  info.insert(info.end(), run_bytes.begin(), run_bytes.end());
  return info;
}

Bytes ImportLibraries(const std::vector<ImportLibrary>& libraries) {
  ByteWriter names;
  ByteWriter records;
  for (uint16_t index = 0; const ImportLibrary& library : libraries) {
    names.Text(library.name, library.name.size() + 1).AlignTo(4);
    ByteWriter addresses;
    for (const Import& import : library.imports) {
      if (import.variable) addresses.Big<uint32_t>(import.variable);
      if (import.thunk) addresses.Big<uint32_t>(import.thunk);
    }
    records.Big<uint32_t>(40 + addresses.size()).Zeros(20);
    records.Big<uint32_t>(0x45DC17E0).Big<uint32_t>(0x20000000).Big<uint32_t>(0x20000000);
    records.Big<uint16_t>(index++).Big<uint16_t>(static_cast<uint16_t>(addresses.size() / 4));
    records.Append(addresses.Take());
  }
  ByteWriter header;
  header.Big<uint32_t>(12 + names.size() + records.size()).Big<uint32_t>(names.size());
  header.Big<uint32_t>(static_cast<uint32_t>(libraries.size()));
  return header.Append(names.Take()).Append(records.Take()).Take();
}

Bytes ResourceInfo(const std::vector<Resource>& resources) {
  ByteWriter info;
  info.Big<uint32_t>(4 + 16 * static_cast<uint32_t>(resources.size()));
  for (const Resource& resource : resources) {
    info.Text(resource.name, 8).Big<uint32_t>(resource.address).Big<uint32_t>(resource.size);
  }
  return info.Take();
}

XexHeader OptionalHeaders(const Image& image, const MemoryImage& memory) {
  XexHeader header;
  if (!image.resources.empty()) header.AddDatum(kResourceInfo, ResourceInfo(image.resources));
  if (image.entry_point) header.AddValue(kEntryPoint, image.entry_point);
  header.AddValue(kImageBase, image.base);
  if (!image.imports.empty()) header.AddDatum(kImportLibraries, ImportLibraries(image.imports));
  if (const auto& tls = image.tls) {
    ByteWriter info;
    info.Big<uint32_t>(tls->slot_count).Big<uint32_t>(tls->raw_data_address);
    info.Big<uint32_t>(tls->data_size).Big<uint32_t>(tls->raw_data_size);
    header.AddDatum(kTlsInfo, info.Take());
  }
  header.AddValue(kDefaultStackSize, image.stack_size);
  header.AddDatum(kExecutionInfo,
                  ByteWriter().Zeros(12).Big<uint32_t>(image.title_id).Zeros(8).Take());
  if (!image.alternate_title_ids.empty()) {
    ByteWriter ids;
    ids.Big<uint32_t>(4 + 4 * static_cast<uint32_t>(image.alternate_title_ids.size()));
    for (uint32_t id : image.alternate_title_ids) ids.Big<uint32_t>(id);
    header.AddDatum(kAlternateTitleIds, ids.Take());
  }
  if (const Range& directory = memory.export_directory; directory.size) {
    ByteWriter range;
    range.Big<uint32_t>(directory.address - image.base).Big<uint32_t>(directory.size);
    header.AddDatum(kExportsByName, range.Take());
  }
  return header;
}

}  // namespace

Bytes XexHeader::Make(int format_version, uint32_t module_flags, const Bytes& security_info) const {
  std::vector<Entry> entries = entries_;
  std::ranges::sort(entries, {}, &Entry::key);

  ByteWriter data;
  const auto entry_count = static_cast<uint32_t>(entries.size());
  const uint32_t data_start = kFirstEntry + kEntrySize * entry_count;
  for (Entry& entry : entries) {
    if (entry.datum.empty()) continue;
    entry.value = data_start + data.size();
    data.Append(entry.datum).AlignTo(4);
  }

  const uint32_t security_start = data_start + data.size();
  ByteWriter header;
  header.Text(format_version == 1 ? "XEX1" : "XEX2", 4).Big<uint32_t>(module_flags);
  header.Big<uint32_t>(security_start + static_cast<uint32_t>(security_info.size()));
  header.Big<uint32_t>(0).Big<uint32_t>(security_start).Big<uint32_t>(entry_count);
  for (const Entry& entry : entries) header.Big<uint32_t>(entry.key).Big<uint32_t>(entry.value);
  return header.Append(data.Take()).Append(security_info).Take();
}

uint32_t XexFile::BigAt(uint32_t offset) const {
  if (uint64_t{offset} + 4 > bytes.size()) throw std::out_of_range("Past the end of the file");
  return LoadBigEndian<uint32_t>(&bytes[offset]);
}

uint32_t XexFile::EntryOf(uint32_t key) const {
  const uint32_t end = kFirstEntry + kEntrySize * BigAt(20);
  for (uint32_t entry = kFirstEntry; entry < end; entry += kEntrySize) {
    if (BigAt(entry) == key) return entry;
  }
  throw std::out_of_range("the file has no such optional header");
}

uint32_t XexFile::DatumOf(uint32_t key) const {
  const uint32_t value = EntryOf(key) + 4;
  return (key & 0xFF) <= 1 ? value : BigAt(value);
}

void XexFile::RenewDigests() {
  image_builder::RenewDigests(bytes, DatumOf(kFileFormatInfo) + 12, header_size());
}

XexFile BuildXex(const Image& image, const Packing& packing) {
  return BuildXex(image, LayOut(image), packing);
}

XexFile BuildXex(const Image& image, const MemoryImage& memory, const Packing& packing) {
  PackedImage packed = Pack(memory.bytes, packing);
  XexHeader header = OptionalHeaders(image, memory);
  header.AddDatum(kFileFormatInfo, std::move(packed.file_format));

  XexFile file;
  file.bytes = header.Make(packing.format_version, image.module_flags,
                           SecurityInfo(image, memory, packing.format_version));
  file.bytes.insert(file.bytes.end(), packed.data.begin(), packed.data.end());
  file.image = memory.bytes;
  return file;
}

}  // namespace orvane::image_builder
