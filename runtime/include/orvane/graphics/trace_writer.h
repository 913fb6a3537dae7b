// Writes what the GPU does into a trace file: the packets it executes, the guest memory that it
// reads and writes, its registers. The command processor owns it and decides when a file is open;
// otherwise every call does nothing. Used on the GPU's own thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <span>

namespace orvane::graphics {

enum class TraceCommandType : uint32_t;

class TraceWriter {
 public:
  enum class Event : uint32_t { kSwap = 0 };

  static constexpr size_t kEdramSize = 10 << 20;

  // Guest addresses are physical ones, and start at membase.
  explicit TraceWriter(const uint8_t* membase) : membase_(membase) {}
  ~TraceWriter() { Close(); }
  TraceWriter(const TraceWriter&) = delete;
  TraceWriter& operator=(const TraceWriter&) = delete;

  bool Open(const std::filesystem::path& path, uint32_t title_id);
  void Close();
  void Flush();
  bool is_open() const { return file_ != nullptr; }

  void WritePrimaryBufferStart(uint32_t base_ptr, uint32_t count);
  void WritePrimaryBufferEnd();
  void WriteIndirectBufferStart(uint32_t base_ptr, uint32_t count);
  void WriteIndirectBufferEnd();
  // With the words of the packet, which the host may have joined elsewhere.
  void WritePacketStart(uint32_t base_ptr, uint32_t count, const void* host_data = nullptr);
  void WritePacketEnd();
  // What the memory holds now, unless the host has it elsewhere.
  void WriteMemoryRead(uint32_t base_ptr, size_t length, const void* host_data = nullptr);
  void WriteMemoryWrite(uint32_t base_ptr, size_t length, const void* host_data = nullptr);
  void WriteEdramSnapshot(const void* snapshot);
  void WriteEvent(Event event);
  void WriteRegisters(uint32_t first_register, const uint32_t* register_values,
                      uint32_t register_count, bool execute_callbacks);
  void WriteGammaRamp(const uint32_t* gamma_ramp_256_entry_table,
                      const uint32_t* gamma_ramp_pwl_rgb, uint32_t gamma_ramp_rw_component);

 private:
  void WriteCommand(TraceCommandType command);
  void WriteMemory(TraceCommandType command, uint32_t base_ptr, size_t length,
                   const void* host_data);
  template <typename Record>
  void Write(const Record& record);
  // The record says how the data after it is encoded.
  template <typename Record>
  void WriteWithData(Record record, std::span<const uint8_t> data, bool is_compressed = true);

  const uint8_t* const membase_;
  FILE* file_ = nullptr;
};

}  // namespace orvane::graphics
