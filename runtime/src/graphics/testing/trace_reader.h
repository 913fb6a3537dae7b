// Reads the GPU's trace files, without any of the writer's code.
#pragma once

#include <filesystem>
#include <vector>

#include "graphics/testing/command_stream.h"

namespace orvane::graphics::cmd {

struct TraceRecord {
  enum Type : uint32_t {
    kRunStart,
    kRunEnd,
    kIndirectStart,
    kIndirectEnd,
    kPacketStart,
    kPacketEnd,
    kRead,
    kWrite,
    kEdram,
    kEvent,
    kRegisters,
    kGamma,
  };
  bool operator==(const TraceRecord&) const = default;

  Type type;
  uint32_t address = 0;
  Words words;  // as the guest would read them; registers, ramps and EDRAM as they are
};

// Throws unless the file is whole.
std::vector<TraceRecord> ReadTraceFile(const std::filesystem::path& path);

}  // namespace orvane::graphics::cmd
