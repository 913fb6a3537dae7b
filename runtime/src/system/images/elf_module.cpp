/*
 * Loads a big-endian PowerPC ELF executable from a byte buffer into guest memory. Load checks the
 * header, turns the loadable and dynamic program headers into Segments and refuses a bad one
 * before any memory is taken. PlaceSegments then allocates the pages of all segments, and only
 * after that zeroes and fills them, because several segments may lie in one page. The entry point
 * is stored before the segments are looked at, base address and image size only once placement has
 * succeeded.
 */
#include <orvane/core/byte_reader.h>
#include <orvane/core/endian.h>
#include <orvane/core/log.h>
#include <orvane/system/elf_module.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <vector>

namespace orvane::runtime {
namespace {

struct ElfHeader {
  static constexpr uint16_t kExecutable = 2;
  static constexpr uint16_t kPowerPc = 20;

  be_u32 magic;
  uint8_t unused_1[12];
  be_u16 type;
  be_u16 machine;
  be_u32 version;
  be_u32 entry_point;
  be_u32 program_headers;
  be_u32 section_headers;
  be_u32 flags;
  be_u16 header_size;
  be_u16 program_header_size;
  be_u16 program_header_count;
  uint8_t unused_2[6];
};
static_assert(sizeof(ElfHeader) == 52);

struct ProgramHeader {
  static constexpr uint32_t kLoadable = 1;
  static constexpr uint32_t kDynamic = 2;

  be_u32 type;
  be_u32 file_offset;
  be_u32 address;
  be_u32 physical_address;
  be_u32 file_size;
  be_u32 memory_size;
  be_u32 flags;
  be_u32 alignment;
};
// The struct is read as it lies in the file, so padding or a field of another width would shift
// everything after it.
static_assert(sizeof(ProgramHeader) == 32);

// Whether the file is one that can be loaded; says why not, except for other kinds of file.
bool IsLoadable(const ElfHeader& header) {
  if (header.magic != ElfModule::kMagic) return false;
  if (header.type != ElfHeader::kExecutable) {
    log::Error(log::core_category(), "ELF: Could not load ELF because it isn't executable!");
    return false;
  }
  if (header.machine != ElfHeader::kPowerPc) {
    log::Error(log::core_category(),
               "ELF: Could not load ELF because target machine is not PPC! (target: {})",
               header.machine.get());
    return false;
  }
  if (header.program_headers == 0) {
    log::Error(log::core_category(), "ELF: File doesn't have a program header!");
    return false;
  }
  if (header.entry_point == 0) {
    log::Error(log::core_category(), "ELF: Executable has no entry point!");
    return false;
  }
  return true;
}

struct Range {
  uint64_t start;
  uint64_t end;
};

// Segments may share pages or lie in each other, so their pages are taken together.
std::vector<Range> Merge(std::vector<Range> ranges) {
  std::ranges::sort(ranges, {}, &Range::start);
  std::vector<Range> merged;
  for (const Range& range : ranges) {
    // Sorted by start, a range can overlap only the last merged one. The end needs the maximum
    // because a range may lie wholly inside: 0x1000-0x3000 and 0x2000-0x2800 stay 0x1000-0x3000.
    // Ranges that merely touch are kept apart and allocated one by one.
    if (!merged.empty() && range.start < merged.back().end) {
      merged.back().end = std::max(merged.back().end, range.end);
    } else {
      merged.push_back(range);
    }
  }
  return merged;
}

}  // namespace

struct ElfModule::Segment {
  uint32_t address;
  uint32_t memory_size;
  uint32_t alignment;
  std::span<const uint8_t> data;

  uint64_t end() const { return uint64_t{address} + memory_size; }
  // Widens the segment to its own alignment, then to whole pages. Bytes 0x82001004 to 0x82001044
  // with alignment 0x1000 become 0x82001000 to 0x82002000, and with pages of 0x10000 then
  // 0x82000000 to 0x82010000. An alignment of 0 counts as 1, or the division would fail. The sums
  // are 64 bits wide so that a large size or alignment can't wrap round to a low address.
  Range Pages(uint64_t page_size) const {
    const uint64_t unit = std::max<uint64_t>(alignment, 1);
    const uint64_t first = address / unit * unit;
    const uint64_t last = (end() + unit - 1) / unit * unit;
    return {first / page_size * page_size, (last + page_size - 1) / page_size * page_size};
  }
};

ElfModule::ElfModule(FunctionDispatcher* function_dispatcher)
    : Module(function_dispatcher), image_memory_(memory()) {}

bool ElfModule::Load(std::string_view name, std::string_view path, std::span<const uint8_t> bytes) {
  name_ = name;
  path_ = path;
  const ByteReader file(bytes);
  const auto header = file.Read<ElfHeader>(0);
  if (!header || !IsLoadable(*header)) return false;
  entry_point_ = header->entry_point;

  std::vector<Segment> segments;
  for (uint32_t i = 0; i < header->program_header_count; ++i) {
    const uint64_t position = uint64_t{header->program_headers} + i * sizeof(ProgramHeader);
    const auto raw = file.Read<ProgramHeader>(position);
    if (!raw) {
      log::Error(log::core_category(), "ELF: The program headers reach past the file's end!");
      return false;
    }
    if (raw->type != ProgramHeader::kLoadable && raw->type != ProgramHeader::kDynamic) continue;
    const uint32_t address = raw->address;
    // Only the start is checked here; a segment that runs over the end of its heap is left for the
    // allocation to refuse.
    if (address < 0x80000000 || address > 0x9FFFFFFF) {
      log::Error(log::core_category(),
                 "ELF: Could not allocate memory for section @ address 0x{:08X}", address);
      return false;
    }
    const auto data = file.Slice(raw->file_offset, raw->file_size);
    // Data longer than the segment's memory would be copied past its target in PlaceSegments.
    // Shorter data is normal, the rest stays zero.
    if (!data || raw->file_size > raw->memory_size) {
      log::Error(log::core_category(), "ELF: The section @ address 0x{:08X} has no such data!",
                 address);
      return false;
    }
    // The segment only views the file's bytes, so it must not outlive this call.
    segments.push_back({address, raw->memory_size, raw->alignment, *data});
  }
  is_loaded_ = PlaceSegments(segments);
  return is_loaded_;
}

bool ElfModule::PlaceSegments(std::span<const Segment> segments) {
  if (segments.empty()) return true;
  std::vector<Range> pages;
  for (const Segment& segment : segments) {
    const memory::BaseHeap* const heap =
        memory() ? memory()->HeapForAddress(segment.address) : nullptr;
    // A page size of 1 keeps Pages from dividing by zero when there is no heap to ask.
    pages.push_back(segment.Pages(heap ? heap->page_size() : 1));
  }
  for (const Range& range : Merge(std::move(pages))) {
    if (!image_memory_.Allocate(static_cast<uint32_t>(range.start), range.end - range.start)) {
      log::Error(log::core_category(), "ELF: Could not allocate memory!");
      // Gives back the ranges that earlier rounds of the loop took.
      image_memory_.Release();
      return false;
    }
  }

  uint64_t low = ~uint64_t{0};
  uint64_t high = 0;
  for (const Segment& segment : segments) {
    const auto target = image_memory_.Bytes(segment.address, segment.memory_size);
    // Segments are written in file order, so a later one that lies in an earlier one wins, with
    // its zeros too.
    std::ranges::fill(target, 0);
    std::ranges::copy(segment.data, target.begin());
    low = std::min<uint64_t>(low, segment.address);
    high = std::max(high, segment.end());
  }
  base_address_ = static_cast<uint32_t>(low);
  // The span from the lowest start to the highest end, gaps included and not rounded to pages:
  // 0x1000 bytes at 0x82000000 and 0x40000 at 0x82001000 give 0x41000.
  image_size_ = static_cast<uint32_t>(high - low);
  return true;
}

}  // namespace orvane::runtime
