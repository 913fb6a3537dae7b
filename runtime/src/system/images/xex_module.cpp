// The first step of loading: header and image.
#include <orvane/core/log.h>
#include <orvane/system/lzx.h>
#include <orvane/system/memory.h>
#include <orvane/system/xex_module.h>

#include <algorithm>

#include "system/images/xex_image.h"

namespace orvane::runtime {
namespace {

// Results of reading an image. Those of the three storage forms overlap.
constexpr int kNoFileFormat = 1;
constexpr int kUnknownCompression = 2;
constexpr int kNoPeImage = 3;
constexpr int kEncrypted = 1;
constexpr int kRawNoMemory = 2;
constexpr int kBasicFailed = 1;
constexpr int kLzxDamagedBlock = 2;
constexpr int kLzxNoMemory = 3;

}  // namespace

XexModule::XexModule(FunctionDispatcher* function_dispatcher)
    : Module(function_dispatcher), image_memory_(memory()) {}

uint32_t XexModule::module_flags() const {
  const auto header = DecodeXexHeader(ByteReader(header_));
  return header ? header->module_flags : 0;
}

uint32_t XexModule::page_size() const {
  const memory::BaseHeap* heap = memory() ? memory()->HeapForAddress(base_address_) : nullptr;
  return heap ? heap->page_size() : 0;
}

uint32_t XexModule::entry_point() const {
  XexOptionalHeader entry_point;
  return GetOptionalHeader(kXexEntryPoint, &entry_point) ? entry_point.value : 0;
}

bool XexModule::GetOptionalHeader(uint32_t key, XexOptionalHeader* out) const {
  return GetOptionalHeader(ByteReader(header_), key, out);
}

bool XexModule::GetOptionalHeader(const ByteReader& header, uint32_t key, XexOptionalHeader* out) {
  const auto found = FindXexOptionalHeader(header, key);
  if (found) *out = *found;
  return found.has_value();
}

bool XexModule::ReadSecurityInfo() {
  auto info = DecodeXexSecurityInfo(ByteReader(header_));
  if (!info) return false;
  security_info_ = std::move(*info);
  return true;
}

bool XexModule::Load(std::string_view name, std::string_view path, std::span<const uint8_t> bytes) {
  const ByteReader file(bytes);
  const auto file_header = DecodeXexHeader(file);
  if (!file_header) return false;
  is_loaded_ = true;
  is_patch_ = file_header->module_flags & kXexPatchModule;
  name_ = name;
  path_ = path;
  const auto header = file.Slice(0, file_header->header_size);
  if (header) header_.assign(header->begin(), header->end());
  if (!header || !ReadSecurityInfo()) {
    log::Error(log::core_category(), "The header of {} reaches past its end", path);
    return false;
  }

  base_address_ = security_info_.load_address;
  XexOptionalHeader image_base;
  if (GetOptionalHeader(kXexImageBase, &image_base)) base_address_ = image_base.value;

  if (const int error = ReadImage(file)) {
    log::Error(log::core_category(), "Reading the image of {} failed with code {}", path, error);
    image_memory_.Release();
    placed_size_ = 0;
    return false;
  }
  return true;
}

bool XexModule::Unload() {
  if (!is_loaded_) return true;
  is_loaded_ = false;
  image_memory_.Release();
  placed_size_ = 0;
  header_.clear();
  return true;
}

int XexModule::ReadImage(const ByteReader& file) {
  const auto format = DecodeXexFileFormat(ByteReader(header_));
  if (!format) return kNoFileFormat;
  const ByteReader data(file.bytes().subspan(header_.size()));
  if (is_patch()) {
    patch_data_.assign(data.bytes().begin(), data.bytes().end());
    return 0;
  }

  int error = kUnknownCompression;
  switch (format->compression) {
    case XexFileFormat::kNone:
      error = ReadImageUncompressed(data, *format);
      break;
    case XexFileFormat::kBasic:
      error = ReadImageBasicCompressed(data, *format);
      break;
    case XexFileFormat::kLzx:
      error = ReadImageCompressed(data, *format);
      break;
  }
  if (error) return error;
  constexpr uint32_t kPeMagic = 0x4D5A9000;
  return ByteReader(image()).Big<uint32_t>(0) == kPeMagic ? 0 : kNoPeImage;
}

bool XexModule::PlaceImage(uint64_t size) {
  const uint64_t page = std::max(page_size(), 1u);
  size = (size + page - 1) / page * page;
  if (!image_memory_.Allocate(base_address_, size)) {
    log::Error(log::core_category(), "Unable to allocate XEX memory at {:08X}-{:08X}.",
               base_address_, size);
    return false;
  }
  placed_size_ = static_cast<uint32_t>(size);
  return true;
}

int XexModule::ReadImageUncompressed(const ByteReader& data, const XexFileFormat& format) {
  if (format.encryption != 0) return kEncrypted;
  // The file may leave out the zeros at the image's end.
  if (!PlaceImage(std::max<uint64_t>(data.size(), claimed_image_size()))) return kRawNoMemory;
  std::ranges::copy(data.bytes(), image().begin());
  return 0;
}

int XexModule::ReadImageBasicCompressed(const ByteReader& data, const XexFileFormat& format) {
  if (format.encryption != 0 || !PlaceImage(claimed_image_size())) return kBasicFailed;
  return PlaceBasicBlocks(data, format.basic_blocks, image()) ? 0 : kBasicFailed;
}

int XexModule::ReadImageCompressed(const ByteReader& data, const XexFileFormat& format) {
  if (format.encryption != 0) return kEncrypted;
  const auto stream = JoinXexBlocks(data, format.first_block);
  if (!stream) return kLzxDamagedBlock;
  if (!PlaceImage(claimed_image_size())) return kLzxNoMemory;
  return DecompressLzx(*stream, image(), format.window_size);
}

}  // namespace orvane::runtime
