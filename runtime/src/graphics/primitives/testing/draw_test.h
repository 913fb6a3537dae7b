// For tests: guest draws, put into registers and memory. It has its own idea of bits and bytes.
#pragma once

#include <orvane/graphics/registers/register_file.h>
#include <orvane/graphics/trace_writer.h>

#include <optional>
#include <vector>

#include "graphics/shared_memory/testing/physical_block_test.h"

namespace orvane::graphics {

class DrawTest : public PhysicalBlockTest {
 protected:
  // An optional left empty means that the matching feature is off or that SetRegisters derives the
  // value from the indices.
  struct Draw {
    xenos::PrimitiveType type = xenos::PrimitiveType::kTriangleStrip;
    std::vector<uint32_t> indices = {};  // As the guest means them. Without any, they are counted.
    uint32_t index_size = 2;
    uint32_t endian = 1;
    std::optional<uint32_t> reset_index = {};
    uint32_t base = kBlock;
    std::optional<uint32_t> count = {};
    std::optional<uint32_t> source = {};
    std::optional<uint32_t> tessellation_mode = {};
  };

  // To or from memory.
  static uint32_t Swap(uint32_t value, uint32_t size, uint32_t endian) {
    // Each swap mode moves byte i to i ^ flip, which makes the swap its own inverse. For 4 bytes,
    // 0x11223344 becomes 0x44332211 in mode 2 and 0x33441122 in mode 3. The remainder keeps 2-byte
    // values in range, where mode 2 acts like mode 1.
    constexpr uint32_t kFlips[] = {0, 1, 3, 2};
    uint32_t swapped = 0;
    for (uint32_t i = 0; i < size; ++i) {
      swapped |= (value >> 8 * i & 0xFF) << 8 * ((i ^ kFlips[endian]) % size);
    }
    return swapped;
  }

  void SetRegisters(const Draw& draw) {
    const auto size = static_cast<uint32_t>(draw.indices.size());
    // Without indices the source defaults to 2 and the count to 0, so a counted draw must set its
    // count.
    registers_.Set(reg::VGT_DRAW_INITIATOR,
                   static_cast<uint32_t>(draw.type) | draw.source.value_or(size ? 0 : 2) << 6 |
                       draw.tessellation_mode.has_value() << 8 | (draw.index_size == 4) << 11 |
                       draw.count.value_or(size) << 16);
    registers_.Set(reg::VGT_DMA_BASE, draw.base);
    registers_.Set(reg::VGT_DMA_SIZE, size | draw.endian << 30);
    registers_.Set(reg::VGT_OUTPUT_PATH_CNTL, draw.tessellation_mode.has_value());
    registers_.Set(reg::VGT_HOS_CNTL, draw.tessellation_mode.value_or(0));
    registers_.Set(reg::PA_SU_SC_MODE_CNTL, draw.reset_index.has_value() << 21);
    // With the reset off the register still holds 1, an index that many draws use, so applying it
    // regardless of the enable bit would show.
    registers_.Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, draw.reset_index.value_or(1));
  }

  // Indices outside the block are left out.
  void Set(const Draw& draw) {
    SetRegisters(draw);
    // The subtraction is unsigned, so a base below the block wraps to a large value and is left
    // out as well.
    if (draw.base - kBlock >= kBlockSize) return;
    // Rounds down to a whole index: with 4-byte indices a base ending in 6 starts at 4.
    uint32_t address = draw.base / draw.index_size * draw.index_size;
    for (const uint32_t index : draw.indices) {
      const uint32_t stored = Swap(index, draw.index_size, draw.endian);
      for (uint32_t i = 0; i < draw.index_size; ++i) {
        Write(address++, static_cast<uint8_t>(stored >> 8 * i));
      }
    }
  }

  RegisterFile registers_;
  TraceWriter trace_{memory_->physical_membase()};
};

}  // namespace orvane::graphics
