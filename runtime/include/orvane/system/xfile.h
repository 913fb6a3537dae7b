// An open file or folder of the virtual file system, as the guest holds it: with a position, and
// with ports at which finished transfers are announced. Any thread may call any operation.
#pragma once

#include <orvane/filesystem/wildcard_engine.h>
#include <orvane/platform/event.h>
#include <orvane/system/xiocompletion.h>
#include <orvane/system/xobject.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

namespace orvane::filesystem {
class File;
}
namespace orvane::memory {
class PhysicalHeap;
enum class PageAccess : uint32_t;
}  // namespace orvane::memory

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

  // Takes the file. Without one every operation answers an error.
  explicit XFile(KernelState* kernel_state, filesystem::File* file = nullptr,
                 bool synchronous = false);
  ~XFile() override;

  // Null when the file was gone by the time the object was restored.
  filesystem::File* file() const { return file_; }
  bool is_synchronous() const { return is_synchronous_; }
  uint64_t position();
  void set_position(uint64_t position);

  // Transfers leave the position after the last byte that they moved, wherever they began.
  X_STATUS Read(uint32_t buffer, uint32_t length, uint64_t byte_offset, uint32_t* out_bytes_read,
                uint32_t apc_context, bool notify = true);
  // The segments are addresses of pages of 4 KiB, as big-endian words.
  X_STATUS ReadScatter(uint32_t segments, uint32_t length, uint64_t byte_offset,
                       uint32_t* out_bytes_read, uint32_t apc_context);
  X_STATUS Write(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                 uint32_t* out_bytes_written, uint32_t apc_context);
  X_STATUS SetLength(uint64_t length);
  // Symbolic links in the path are followed. Replaces nothing.
  X_STATUS Rename(std::string_view new_path);
  // One entry for each call. A pattern begins a new search. An entry that does not fit into the
  // length is lost to this search.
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
  // Guest memory as the file system reaches it.
  struct HostBuffer {
    uint8_t* data;
    memory::PhysicalHeap* physical_heap;  // null for memory that nobody can watch
  };

  // Nothing when the guest itself may not use all of the memory so.
  std::optional<HostBuffer> FindBuffer(uint32_t address, uint32_t length,
                                       memory::PageAccess access) const;
  // These need the file's mutex held.
  uint64_t StartOf(uint64_t byte_offset) const;
  X_STATUS ReadAt(uint64_t start, uint32_t buffer, uint32_t length, uint32_t* out_bytes_read);
  X_STATUS ReadPages(uint64_t start, uint32_t segments, uint32_t length, uint32_t* out_bytes_read);
  X_STATUS WriteAt(uint64_t start, uint32_t buffer, uint32_t length, uint32_t* out_bytes_written);
  void Complete(uint32_t apc_context, X_STATUS status, uint32_t transferred);

  filesystem::File* file_;
  bool is_synchronous_;
  std::unique_ptr<thread::Event> completion_event_;
  std::mutex file_mutex_;  // before the ports' and before the global critical region
  uint64_t position_ = 0;
  filesystem::WildcardEngine search_rule_;
  uint64_t search_index_ = 0;
  std::mutex completion_port_mutex_;
  std::vector<CompletionPort> completion_ports_;
};

}  // namespace orvane::system
