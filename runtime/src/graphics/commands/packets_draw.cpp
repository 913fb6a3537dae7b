// Packets that draw, ask what was drawn, and show it.
#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/graphics_system.h>

#include <cstring>

#include "packet_executor.h"

namespace orvane::graphics {

using namespace pm4;

namespace {

// For VGT_EVENT_INITIATOR.
constexpr uint32_t kVisibilityQueryStart = 7;
constexpr uint32_t kVisibilityQueryEnd = 8;

// The number of indices to draw comes from the initiator, but the buffer's length from the DMA
// size, so the two may differ. The mask rounds the base down to a whole index and needs a size
// that is a power of two: with 4 bytes an index, 0x1003 becomes 0x1000. The length is multiplied
// in 64 bits, so a large count can't overflow.
DrawIndexBuffer DescribeIndexBuffer(reg::DrawInitiator draw, uint32_t base, reg::DmaSize size) {
  const uint32_t index_size = xenos::GetIndexSize(draw.index_format);
  return {.format = draw.index_format,
          .endianness = size.endian(),
          .count = draw.index_count,
          .guest_base = base & ~(index_size - 1),
          .length = uint64_t{size.index_count} * index_size};
}

// A negative setting leaves the guest's record as it is. Otherwise the start of a query gets zeros
// and its end the fake count, so a guest that subtracts the two gets that count: 1000 - 0 = 1000.
// The request has to be copied out first, because the answer overwrites the whole record.
void WriteFakeSampleCounts(uint8_t* record) {
  const int32_t fake_count = cvars::query_occlusion_fake_sample_count();
  if (fake_count < 0) return;
  GuestSampleCounts request, answer{};
  std::memcpy(&request, record, sizeof request);
  if (request.is_query_end()) answer.total_a = answer.zpass_a = static_cast<uint32_t>(fake_count);
  std::memcpy(record, &answer, sizeof answer);
}

}  // namespace

// Passes over the token, the one word that PM4_DRAW_INDX has ahead of the layout shared with
// PM4_DRAW_INDX_2. The count is at least 1, so the subtraction can't wrap.
bool CommandProcessor::PacketExecutor::DrawWithQueryToken(const Packet& packet) {
  packet.Skip(1);
  return ExecutePacketType3Draw(packet, packet.count - 1);
}

bool CommandProcessor::PacketExecutor::Draw(const Packet& packet) {
  return ExecutePacketType3Draw(packet, packet.count);
}

bool CommandProcessor::PacketExecutor::ExecutePacketType3Draw(const Packet& packet,
                                                              uint32_t remaining_count) {
  // Counts the payload down, so that a short packet fails here instead of reading the header of
  // the next. Each word also goes into its register, as if the guest had written it there. A
  // PM4_DRAW_INDX with a count of 4 has 3 words left after the token, enough for the initiator,
  // base and size.
  const auto read_register = [&](uint32_t index, uint32_t& value) {
    if (remaining_count == 0) {
      log::Error(log::gpu_category(), "{}: Packet too small, can't read {}", packet.name,
                 RegisterFile::GetRegisterInfo(index)->name);
      return false;
    }
    --remaining_count;
    value = packet.Read();
    processor_.WriteRegister(index, value);
    return true;
  };

  uint32_t initiator, base = 0, size = 0;
  if (!read_register(reg::VGT_DRAW_INITIATOR, initiator)) return false;
  const auto draw = reg::FromWord<reg::DrawInitiator>(initiator);
  // Only indexed draws carry these two words. The && keeps them in the order of the packet and
  // stops at the first that is missing.
  if (draw.source_select == xenos::SourceSelect::kIndexBuffer &&
      !(read_register(reg::VGT_DMA_BASE, base) && read_register(reg::VGT_DMA_SIZE, size))) {
    return false;
  }
  // Whatever is left has to be passed over before the draw, so that the reader is at the next
  // header on every path below.
  packet.Skip(remaining_count);

  switch (draw.source_select) {
    case xenos::SourceSelect::kIndexBuffer: {
      const DrawIndexBuffer indices =
          DescribeIndexBuffer(draw, base, reg::FromWord<reg::DmaSize>(size));
      IssueDraw(packet.name, draw, &indices);
      break;
    }
    case xenos::SourceSelect::kAutoIndex:
      IssueDraw(packet.name, draw, nullptr);
      break;
    case xenos::SourceSelect::kImmediate:
      log::Error(log::gpu_category(),
                 "{}: Using immediate vertex indices, which are not supported yet. Report the game "
                 "to Brindle developers!",
                 packet.name);
      break;
  }
  // Also true after an unsupported or failed draw: those are logged, and the rest of the buffer
  // still runs.
  return true;
}

void CommandProcessor::PacketExecutor::IssueDraw(const char* name, const reg::DrawInitiator draw,
                                                 const DrawIndexBuffer* index_buffer) {
  const RegisterFile& registers = processor_.register_file_;
  // Such a draw is only there for its query, and every query reads as visible.
  const auto query = registers.Get<reg::VisibilityQuery>();
  if (query.enable && query.kill_pixels) return;

  const bool is_explicit = draw.is_major_mode_explicit();
  if (processor_.IssueDraw(draw.primitive_type, draw.index_count, index_buffer, is_explicit))
    return;
  const auto number = [](auto field) { return static_cast<uint32_t>(field); };
  log::Error(log::gpu_category(),
             "{}({}, {}, {}): Failed in backend (major_mode={}, explicit_major={}, path_select={}, "
             "tess_mode={}, edram_mode={})",
             name, number(draw.index_count), number(draw.primitive_type),
             number(draw.source_select), number(draw.major_mode), is_explicit,
             number(registers.Get<reg::OutputPathControl>().path),
             number(registers.Get<reg::TessellationControl>().mode),
             number(registers.Get<reg::ModeControl>().edram_mode));
}

bool CommandProcessor::PacketExecutor::QueryVisibility(const Packet& packet) {
  const auto query = packet.Read<VisibilityQuery>();
  const uint32_t id = query.id;
  if (!query.is_end) {
    processor_.WriteRegister(reg::VGT_EVENT_INITIATOR, kVisibilityQueryStart);
    log::Info(log::gpu_category(), "Begin viz query ID {:02X}", id);
    return true;
  }
  processor_.WriteRegister(reg::VGT_EVENT_INITIATOR, kVisibilityQueryEnd);
  log::Info(log::gpu_category(), "End viz query ID {:02X}", id);
  RegisterFile& registers = processor_.register_file_;
  // Each status register holds 32 queries, one bit each: ID 37 is bit 5 of the second register.
  // The bit is set whatever was drawn, so the query reads as visible, and the OR keeps the results
  // of the others.
  const uint32_t status = reg::PA_SC_VIZ_QUERY_STATUS_0 + id / 32;
  registers.Set(status, registers[status] | 1u << id % 32);
  return true;
}

bool CommandProcessor::PacketExecutor::CountSamples(const Packet& packet) {
  const uint32_t address = processor_.register_file_[reg::RB_SAMPLE_COUNT_ADDR];
  // The range is checked first, so that a bad address is logged and ends the buffer. The
  // processor's function reads the payload itself, so the reader must still be at its first word.
  return CheckedRange(packet, address, sizeof(GuestSampleCounts)) &&
         processor_.ExecutePacketType3_EVENT_WRITE_ZPD(
             packet.reader, std::bit_cast<uint32_t>(packet.header), packet.count);
}

// Looks the address up in its register on each call and gives null if the record would pass the
// end of physical memory.
uint8_t* CommandProcessor::sample_counts() const {
  return PhysicalRange(register_file_[reg::RB_SAMPLE_COUNT_ADDR], sizeof(GuestSampleCounts));
}

bool CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(RingBuffer* reader, uint32_t, uint32_t) {
  const auto initiator = std::bit_cast<EventInitiator>(reader->ReadBigEndian<uint32_t>());
  WriteRegister(reg::VGT_EVENT_INITIATOR, initiator.event);
  // Without a valid record nothing is written, but the event has been raised and the packet still
  // succeeds.
  if (uint8_t* const record = sample_counts()) WriteFakeSampleCounts(record);
  return true;
}

bool CommandProcessor::PacketExecutor::Swap(const Packet& packet) {
  constexpr uint32_t kWordCount = sizeof(SwapPayload) / kWordSize;
  // A longer packet is fine, its extra words being skipped below. A shorter one fails, which also
  // keeps ExecutePacketType3 from tracing a swap.
  if (packet.count < kWordCount) {
    log::Error(log::gpu_category(), "{}: Packet too small, can't read the front buffer",
               packet.name);
    return false;
  }
  const auto swap = packet.Read<SwapPayload>();
  packet.Skip(packet.count - kWordCount);
  processor_.IssueSwap(swap.front_buffer_address, swap.width, swap.height);
  processor_.graphics_system_.RecordGuestSwap();
  // Goes up only after the swap has been issued.
  processor_.IncrementSwapCounter();
  return true;
}

}  // namespace orvane::graphics
