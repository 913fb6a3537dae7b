/*
 * Writes a GPU trace as a header followed by packed records, each of which starts with its command
 * word. Fixed records go through Write, and those with a block of data through WriteWithData,
 * which stores it raw or compressed with Snappy and fills in the encoded length. Open has to
 * succeed first: without a file the writing methods do nothing. Guest addresses are offsets from
 * membase_, used unless the caller passes host data instead.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/platform/filesystem.h>
#include <snappy-sinksource.h>
#include <snappy.h>

#include <algorithm>
#include <array>
#include <system_error>

namespace orvane::graphics {

// These values are stored in the file, so renumbering them makes existing traces unreadable.
enum class TraceCommandType : uint32_t {
  kPrimaryBufferStart = 0,
  kPrimaryBufferEnd = 1,
  kIndirectBufferStart = 2,
  kIndirectBufferEnd = 3,
  kPacketStart = 4,
  kPacketEnd = 5,
  kMemoryRead = 6,
  kMemoryWrite = 7,
  kEdramSnapshot = 8,
  kEvent = 9,
  kRegisters = 10,
  kGammaRamp = 11,
};

namespace {

// Smaller blocks of memory are not worth the compressor's time.
constexpr size_t kLargestRawBlock = 1024;

// Written as it lies in memory. The rest of build is filled with zeros.
struct FileHeader {
  uint32_t version = 1;
  char build[40] = "orvanekit-dev";
  uint32_t title_id;
};
static_assert(sizeof(FileHeader) == 48);

enum class MemoryEncodingFormat : uint32_t { kRaw = 0, kSnappy = 1 };

// The start of a buffer or a packet. Only for a packet do count words follow.
struct BufferRecord {
  uint32_t command;
  uint32_t base_ptr;
  uint32_t count;
};

// Like the other records with an encoding, it is followed directly by encoded_length bytes. This
// one also stores the length after decompression, which is the same for raw data.
struct MemoryRecord {
  uint32_t command;
  uint32_t base_ptr;
  MemoryEncodingFormat encoding;
  uint32_t encoded_length;
  uint32_t decoded_length;
};

struct EdramRecord {
  uint32_t command;
  MemoryEncodingFormat encoding;
  uint32_t encoded_length;
};

struct EventRecord {
  uint32_t command;
  TraceWriter::Event event;
};

// The values of register_count consecutive registers follow, from first_register up.
struct RegistersRecord {
  uint32_t command;
  uint32_t first_register;
  uint32_t register_count;
  uint32_t execute_callbacks;
  MemoryEncodingFormat encoding;
  uint32_t encoded_length;
};

struct GammaRampRecord {
  uint32_t command;
  uint32_t rw_component;
  MemoryEncodingFormat encoding;
  uint32_t encoded_length;
};

// Lets the compressor write straight to the file, so that the compressed data need not be held in
// memory as a whole.
class SnappySink : public snappy::Sink {
 public:
  explicit SnappySink(FILE* file) : file_(file) {}
  void Append(const char* bytes, size_t size) override { std::fwrite(bytes, 1, size, file_); }

 private:
  FILE* const file_;
};

std::span<const uint8_t> AsBytes(const void* data, size_t size) {
  return {static_cast<const uint8_t*>(data), size};
}

}  // namespace

// Ends a trace that is still open, then creates missing parent folders. The filesystem calls
// report through error instead of throwing. After any failure file_ is still null from Close, so a
// single check covers them all.
bool TraceWriter::Open(const std::filesystem::path& path, uint32_t title_id) {
  Close();
  std::error_code error;
  const std::filesystem::path absolute = std::filesystem::absolute(path, error);
  if (!error && absolute.has_parent_path()) {
    std::filesystem::create_directories(absolute.parent_path(), error);
  }
  if (!error) file_ = filesystem::OpenFile(absolute, "wb");
  if (!file_) {
    log::Error(log::gpu_category(), "TraceWriter: Failed to open trace file: {}",
               filesystem::PathToUtf8(path));
    return false;
  }
  log::Info(log::gpu_category(), "TraceWriter: Opened trace file: {}",
            filesystem::PathToUtf8(absolute));
  Write(FileHeader{.title_id = title_id});
  return true;
}

// Clearing file_ is what makes later writes do nothing and a second Close harmless.
void TraceWriter::Close() {
  if (!file_) return;
  std::fclose(file_);
  file_ = nullptr;
  log::Info(log::gpu_category(), "TraceWriter: Closed trace file");
}

void TraceWriter::Flush() {
  if (file_) std::fflush(file_);
}

template <typename Record>
void TraceWriter::Write(const Record& record) {
  if (file_) std::fwrite(&record, sizeof(record), 1, file_);
}

// Record needs the members encoding and encoded_length. It is taken by value because both may be
// changed here, while the caller's other fields go out as they are.
template <typename Record>
void TraceWriter::WriteWithData(Record record, std::span<const uint8_t> data, bool is_compressed) {
  if (!file_) return;
  // Final for raw data. For compressed data it only holds the place until the real length is
  // known.
  record.encoded_length = static_cast<uint32_t>(data.size());
  if (!is_compressed) {
    Write(record);
    std::fwrite(data.data(), 1, data.size(), file_);
    return;
  }
  // How long the data has become is known only once it is written.
  const int64_t start = filesystem::Tell(file_);
  record.encoding = MemoryEncodingFormat::kSnappy;
  Write(record);
  snappy::ByteArraySource source(reinterpret_cast<const char*>(data.data()), data.size());
  SnappySink sink(file_);
  record.encoded_length = static_cast<uint32_t>(snappy::Compress(&source, &sink));
  // Goes back to overwrite the record, then on to the end of the data, where the next record
  // belongs. A 20-byte MemoryRecord at 48 with 300 compressed bytes is rewritten at 48 to 67, and
  // writing resumes at 368.
  filesystem::Seek(file_, start, SEEK_SET);
  Write(record);
  filesystem::Seek(file_, start + static_cast<int64_t>(sizeof(record)) + record.encoded_length,
                   SEEK_SET);
}

// For the records that end something: they are the command word and nothing else.
void TraceWriter::WriteCommand(TraceCommandType command) {
  Write(command);
}

// The count passed in is dropped and 0 stored, as no words follow this record. They come with the
// packets.
void TraceWriter::WritePrimaryBufferStart(uint32_t base_ptr, uint32_t) {
  Write(BufferRecord{static_cast<uint32_t>(TraceCommandType::kPrimaryBufferStart), base_ptr, 0});
}

void TraceWriter::WritePrimaryBufferEnd() {
  WriteCommand(TraceCommandType::kPrimaryBufferEnd);
}

void TraceWriter::WriteIndirectBufferStart(uint32_t base_ptr, uint32_t) {
  Write(BufferRecord{static_cast<uint32_t>(TraceCommandType::kIndirectBufferStart), base_ptr, 0});
}

void TraceWriter::WriteIndirectBufferEnd() {
  WriteCommand(TraceCommandType::kIndirectBufferEnd);
}

// Stores the packet's words uncompressed and in the byte order they have in memory. A count of 3
// gives a 12-byte record and 12 bytes of words. The check for a file comes first because fwrite is
// called here directly.
void TraceWriter::WritePacketStart(uint32_t base_ptr, uint32_t count, const void* host_data) {
  if (!file_) return;
  Write(BufferRecord{static_cast<uint32_t>(TraceCommandType::kPacketStart), base_ptr, count});
  std::fwrite(host_data ? host_data : membase_ + base_ptr, sizeof(uint32_t), count, file_);
}

void TraceWriter::WritePacketEnd() {
  WriteCommand(TraceCommandType::kPacketEnd);
}

// Encoding is not named in the initializer and so is kRaw, which WriteWithData changes if it
// compresses: 1024 bytes stay raw, 1025 are compressed.
void TraceWriter::WriteMemory(TraceCommandType command, uint32_t base_ptr, size_t length,
                              const void* host_data) {
  const MemoryRecord record = {.command = static_cast<uint32_t>(command),
                               .base_ptr = base_ptr,
                               .decoded_length = static_cast<uint32_t>(length)};
  WriteWithData(record, AsBytes(host_data ? host_data : membase_ + base_ptr, length),
                length > kLargestRawBlock);
}

void TraceWriter::WriteMemoryRead(uint32_t base_ptr, size_t length, const void* host_data) {
  WriteMemory(TraceCommandType::kMemoryRead, base_ptr, length, host_data);
}

void TraceWriter::WriteMemoryWrite(uint32_t base_ptr, size_t length, const void* host_data) {
  WriteMemory(TraceCommandType::kMemoryWrite, base_ptr, length, host_data);
}

// The snapshot must have kEdramSize bytes, as there is no length to pass.
void TraceWriter::WriteEdramSnapshot(const void* snapshot) {
  WriteWithData(EdramRecord{.command = static_cast<uint32_t>(TraceCommandType::kEdramSnapshot)},
                AsBytes(snapshot, kEdramSize));
}

void TraceWriter::WriteEvent(Event event) {
  Write(EventRecord{static_cast<uint32_t>(TraceCommandType::kEvent), event});
}

// The count is in registers, and the data four times that in bytes: 5 registers give 20.
void TraceWriter::WriteRegisters(uint32_t first_register, const uint32_t* register_values,
                                 uint32_t register_count, bool execute_callbacks) {
  WriteWithData(RegistersRecord{.command = static_cast<uint32_t>(TraceCommandType::kRegisters),
                                .first_register = first_register,
                                .register_count = register_count,
                                .execute_callbacks = execute_callbacks},
                AsBytes(register_values, register_count * sizeof(uint32_t)));
}

void TraceWriter::WriteGammaRamp(const uint32_t* gamma_ramp_256_entry_table,
                                 const uint32_t* gamma_ramp_pwl_rgb,
                                 uint32_t gamma_ramp_rw_component) {
  // WriteWithData takes one block, so both tables are joined: 256 words, then 384, in all 2560
  // bytes. A reader has to split them at word 256.
  std::array<uint32_t, 256 + 128 * 3> tables;
  std::copy_n(gamma_ramp_256_entry_table, 256, tables.begin());
  std::copy_n(gamma_ramp_pwl_rgb, 128 * 3, tables.begin() + 256);
  WriteWithData(GammaRampRecord{.command = static_cast<uint32_t>(TraceCommandType::kGammaRamp),
                                .rw_component = gamma_ramp_rw_component & 0xFF},
                AsBytes(tables.data(), sizeof(tables)));
}

}  // namespace orvane::graphics
