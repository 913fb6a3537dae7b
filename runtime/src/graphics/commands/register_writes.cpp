// What happens when a packet writes a register.
#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>

namespace orvane::graphics {
namespace {

constexpr uint32_t kChannelBits = 10;
// Ten bits, 0x3FF.
constexpr uint32_t kChannelMask = (1 << kChannelBits) - 1;
// Of a base and of a delta only the upper ten bits are kept.
constexpr uint32_t kPwlMask = 0xFFC0FFC0;

// Components come red first, but lie blue first: in the table and in the write mask.
constexpr uint32_t ChannelOf(uint32_t component) {
  // Component 0, red, is channel 2 and lies in bits 20 to 29.
  return GammaRamps::kComponentCount - 1 - component;
}

// Clears the channel before filling it and cuts the value to ten bits, so the neighbours stay as
// they are. Channel 1 with 0x3FF sets 0x000FFC00.
void SetChannel(uint32_t& entry, uint32_t channel, uint32_t value) {
  const uint32_t shift = channel * kChannelBits;
  entry = (entry & ~(kChannelMask << shift)) | (value & kChannelMask) << shift;
}

const char* GetActionName(reg::CoherencyStatus status) {
  if (status.vertex_cache) return status.texture_cache ? "VC | TC" : "VC";
  return status.texture_cache ? "TC" : "N/A";
}

}  // namespace

GammaRamps GammaRamps::Linear() {
  GammaRamps ramps;
  for (uint32_t i = 0; i < kTableSize; ++i) {
    for (uint32_t channel = 0; channel < kComponentCount; ++channel) {
      // Scales 0 to 255 onto 0 to 1023, rounding down: entry 128 becomes 513, and the last one
      // exactly 1023.
      SetChannel(ramps.table[i], channel, i * kChannelMask / (kTableSize - 1));
    }
  }
  for (uint32_t i = 0; i < ramps.pwl.size(); ++i) {
    const uint32_t row = i / kComponentCount;
    // Three elements in a row share a base and a delta. Row 1 of 128 has the base 65535 / 127 =
    // 516, of which the mask leaves 0x200.
    const uint32_t base = row * 0xFFFF / (kPwlRowCount - 1);
    // The last row has no successor to rise to, so its delta is 0. The others get 0x10000 / 128 =
    // 0x200.
    const uint32_t delta = row + 1 < kPwlRowCount ? 0x10000 / kPwlRowCount : 0;
    ramps.pwl[i] = (delta << 16 | base) & kPwlMask;
  }
  return ramps;
}

// An extended register that was never written reads as 0. The lookup adds no entry, so the first
// write to it still counts as new and warns.
uint32_t CommandProcessor::ReadRegister(uint32_t index) const {
  if (index < RegisterFile::kRegisterCount) return register_file_[index];
  const auto found = extended_registers_.find(index);
  return found == extended_registers_.end() ? 0 : found->second;
}

// Stores first and acts afterwards, so the side effects below find the new value in the register
// file. Unknown registers are stored as well.
void CommandProcessor::WriteRegister(uint32_t index, uint32_t value) {
  if (index >= RegisterFile::kRegisterCount) [[unlikely]]
    return WriteExtendedRegister(index, value);
  register_file_.Set(index, value);
  if (!RegisterFile::GetRegisterInfo(index)) [[unlikely]] {
    log::Debug(log::gpu_category(), "GPU: Write to unknown register ({:04X} = {:08X})", index,
               value);
  }
  // The state of draws, which is most of what is written, has no side effects.
  if (index >= reg::RB_SURFACE_INFO) [[likely]]
    return;

  if (index >= reg::SCRATCH_REG0 && index <= reg::SCRATCH_REG7) {
    const uint32_t number = index - reg::SCRATCH_REG0;
    // Bit n of the mask enables the write-back of scratch register n: register 2 goes to
    // SCRATCH_ADDR + 8.
    if (register_file_[reg::SCRATCH_UMSK] >> number & 1) {
      WriteBack(register_file_[reg::SCRATCH_ADDR] + number * 4, value);
    }
  } else if (index == reg::COHER_STATUS_HOST) {
    // The pending bit is set whatever the packet wrote, and stays until MakeCoherent clears the
    // status.
    auto status = reg::FromWord<reg::CoherencyStatus>(value);
    status.is_pending = true;
    register_file_.Set(status);
  } else if (index == reg::DC_LUT_RW_INDEX) {
    // Writing the index starts again at red. AdvanceGammaIndex relies on this.
    gamma_ramps_.component = 0;
  } else if (index == reg::DC_LUT_SEQ_COLOR || index == reg::DC_LUT_PWL_DATA) {
    WriteGammaComponent(index, value);
  } else if (index == reg::DC_LUT_30_COLOR) {
    WriteGammaColor(value);
  }
}

void CommandProcessor::WriteExtendedRegister(uint32_t index, uint32_t value) {
  // The second member is true only for a new key, so each index warns once however often it is
  // written.
  if (extended_registers_.insert_or_assign(index, value).second) {
    log::Warn(
        log::gpu_category(),
        "CommandProcessor::WriteRegister index out of bounds: {} (stored as extended register)",
        index);
  }
}

void CommandProcessor::WriteRegistersFromMem(uint32_t first_index, const be_u32* values,
                                             uint32_t count) {
  // Each value takes the way of a single write, side effects included, in rising order of the
  // registers.
  for (uint32_t i = 0; i < count; ++i) WriteRegister(first_index + i, values[i]);
}

// The values may run past the end of the ring and then come in two parts. Of five values with two
// before the end, the first part fills first_index and the next register, and the second part the
// three after them.
void CommandProcessor::WriteRegisterRangeFromRing(RingBuffer* reader, uint32_t first_index,
                                                  uint32_t count) {
  const auto write = [&](const uint8_t* values, uint32_t length) {
    const uint32_t word_count = length / sizeof(be_u32);
    // The second part is empty unless the range wraps.
    if (word_count)
      WriteRegistersFromMem(first_index, reinterpret_cast<const be_u32*>(values), word_count);
    first_index += word_count;
  };
  const RingBuffer::ReadRange range = reader->BeginRead(count * sizeof(be_u32));
  write(range.first, range.first_length);
  write(range.second, range.second_length);
  // Ends the read only after both parts were used, as the pointers lead straight into the ring.
  reader->EndRead(range);
}

void CommandProcessor::WriteGammaComponent(uint32_t index, uint32_t value) {
  const bool is_pwl = index == reg::DC_LUT_PWL_DATA;
  const uint32_t entry_count = is_pwl ? GammaRamps::kPwlRowCount : GammaRamps::kTableSize;
  // Entry and component are fetched before the advance below, which moves the index and sets the
  // component back to 0.
  const uint32_t entry = register_file_[reg::DC_LUT_RW_INDEX] % entry_count;
  const uint32_t component = gamma_ramps_.component;
  if (++gamma_ramps_.component == GammaRamps::kComponentCount) AdvanceGammaIndex(entry_count);

  // The place moves on even if the mask keeps this component from being written.
  if (!(register_file_[reg::DC_LUT_WRITE_EN_MASK] >> ChannelOf(component) & 1)) return;
  if (is_pwl) {
    gamma_ramps_.pwl[entry * GammaRamps::kComponentCount + component] = value & kPwlMask;
    OnGammaRampPwlWritten();
  } else {
    // Of a 16-bit component the table keeps the upper ten bits: 0xFFC0 becomes 0x3FF.
    SetChannel(gamma_ramps_.table[entry], ChannelOf(component), value >> (16 - kChannelBits));
    OnGammaRampTableWritten();
  }
}

// Takes a whole color in one word, with the channels placed as in the table. The index advances in
// any case, but the backend hears of it only if the mask let a channel through.
void CommandProcessor::WriteGammaColor(uint32_t value) {
  uint32_t& entry =
      gamma_ramps_.table[register_file_[reg::DC_LUT_RW_INDEX] % GammaRamps::kTableSize];
  bool has_written = false;
  for (uint32_t channel = 0; channel < GammaRamps::kComponentCount; ++channel) {
    if (!(register_file_[reg::DC_LUT_WRITE_EN_MASK] >> channel & 1)) continue;
    SetChannel(entry, channel, value >> channel * kChannelBits);
    has_written = true;
  }
  AdvanceGammaIndex(GammaRamps::kTableSize);
  if (has_written) OnGammaRampTableWritten();
}

void CommandProcessor::AdvanceGammaIndex(uint32_t entry_count) {
  const uint32_t index = register_file_[reg::DC_LUT_RW_INDEX];
  // Wraps within the table and keeps the part of the index above it: with 256 entries, 0x1FF is
  // followed by 0x100. It goes through WriteRegister so that the component returns to red.
  WriteRegister(reg::DC_LUT_RW_INDEX, index - index % entry_count + (index + 1) % entry_count);
}

// Memory is watched for writes, so there is nothing to flush.
void CommandProcessor::MakeCoherent() {
  const auto status = register_file_.Get<reg::CoherencyStatus>();
  if (!status.is_pending) return;
  const uint32_t base = register_file_[reg::COHER_BASE_HOST];
  const uint32_t size = register_file_[reg::COHER_SIZE_HOST];
  log::Trace(log::gpu_category(), "Make {:08X} -> {:08X} ({}b) coherent, action = {}", base,
             base + size, size, GetActionName(status));
  // Set directly, because WriteRegister would mark the status as pending again and a wait for it
  // would never end.
  register_file_.Set(reg::COHER_STATUS_HOST, 0);
}

}  // namespace orvane::graphics
