// An open file or folder of the virtual file system, as the guest holds it: with a position, and
// with ports at which finished transfers are announced. Any thread may call any operation.
#pragma once

#include <orvane/platform/event.h>
#include <orvane/system/xiocompletion.h>
#include <orvane/system/xobject.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

namespace orvane::filesystem {
class File;
class WildcardEngine;
}  // namespace orvane::filesystem

namespace orvane::system {

struct X_FILE_DIRECTORY_INFORMATION {
  be_u32 next_entry_offset;
  be_u32 file_index;
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u64 end_of_file;
  be_u64 allocation_size;
  be_u32 attributes;
  be_u32 file_name_length;  // the name follows, not NUL-terminated
};
static_assert(sizeof(X_FILE_DIRECTORY_INFORMATION) == 64);

class XFile final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kFile;
  static constexpr uint64_t kAtPosition = UINT64_MAX;  // a transfer's byte offset

  // Takes the file.
  XFile(KernelState* kernel_state, filesystem::File* file, bool synchronous);
  ~XFile() override;

  filesystem::File* file() const { return file_; }
  bool is_synchronous() const { return is_synchronous_; }
  uint64_t position();
  void set_position(uint64_t position);

  X_STATUS Read(uint32_t buffer, uint32_t length, uint64_t byte_offset, uint32_t* out_bytes_read,
                uint32_t apc_context, bool notify = true);
  // The segments are addresses of pages of 4 KiB, as big-endian words.
  X_STATUS ReadScatter(uint32_t segments, uint32_t length, uint64_t byte_offset,
                       uint32_t* out_bytes_read, uint32_t apc_context);
  X_STATUS Write(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                 uint32_t* out_bytes_written, uint32_t apc_context);
  X_STATUS SetLength(uint64_t length);
  X_STATUS Rename(std::string_view new_path);
  // One entry for each call. A pattern begins a new search.
  X_STATUS QueryDirectory(X_FILE_DIRECTORY_INFORMATION* out_info, uint32_t length,
                          std::string_view pattern, bool restart);

  void RegisterIOCompletionPort(uint32_t key, object_ref<XIOCompletion> port);
  void RemoveIOCompletionPort(uint32_t key);
  void NotifyCompletionPorts(XIOCompletion::IONotification notification);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XFile> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  thread::WaitHandle* GetWaitHandle() override { return completion_event_.get(); }

 private:
  struct CompletionPort {
    uint32_t key;
    object_ref<XIOCompletion> port;
  };

  filesystem::File* file_;
  bool is_synchronous_;
  std::unique_ptr<thread::Event> completion_event_;
  std::mutex file_mutex_;  // before the ports' and before the global critical region
  uint64_t position_ = 0;
  std::unique_ptr<filesystem::WildcardEngine> search_rule_;
  uint64_t search_index_ = 0;
  std::mutex completion_port_mutex_;
  std::vector<CompletionPort> completion_ports_;
};

}  // namespace orvane::system
