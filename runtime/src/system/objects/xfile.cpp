/*
 * Carries out guest file calls on an open file: reads, scattered reads, writes, renames, directory
 * listings, and saving and restoring the state. A transfer goes from the public method, which
 * takes file_mutex_, through StartOf to ReadAt, ReadPages or WriteAt, where FindBuffer checks the
 * guest memory and turns its address into a host pointer. The result then goes through Complete to
 * the completion ports and the file's own event. file_mutex_ guards the position and the directory
 * search, completion_port_mutex_ the list of ports; where both are needed, file_mutex_ is taken
 * first.
 */
#include <orvane/core/log.h>
#include <orvane/filesystem/entry.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xfile.h>

#include <algorithm>
#include <array>

namespace orvane::system {
namespace {

constexpr uint32_t kSegmentSize = 0x1000;

}  // namespace

XFile::XFile(KernelState* kernel_state, filesystem::File* file, bool synchronous)
    : XObject(kernel_state, kObjectType),
      file_(file),
      is_synchronous_(synchronous),
      completion_event_(thread::Event::CreateAutoResetEvent(false)) {}

XFile::~XFile() {
  completion_event_->Set();
  if (file_) file_->Destroy();
}

uint64_t XFile::position() {
  std::lock_guard lock(file_mutex_);
  return position_;
}
void XFile::set_position(uint64_t position) {
  std::lock_guard lock(file_mutex_);
  position_ = position;
}

// Turns a guest range into a host pointer if the whole range allows the access, and otherwise
// returns nothing. For physical memory the heap comes along, because ReadAt must tell it what has
// changed.
std::optional<XFile::HostBuffer> XFile::FindBuffer(uint32_t address, uint32_t length,
                                                   memory::PageAccess access) const {
  memory::Memory& memory = *this->memory();
  if (!memory.IsGuestRange(address, length)) return std::nullopt;
  // Has to come before last is computed, where length - 1 would wrap for 0.
  if (length == 0) return HostBuffer{memory.TranslateVirtual(address), nullptr};
  // The last byte, not the end, so a range up to the top of the address space doesn't wrap to 0.
  const uint32_t last = address + (length - 1);
  // A range spans two heaps at most.
  const std::array heaps = {memory.HeapForAddress(address), memory.HeapForAddress(last)};
  const auto is_physical = [](const memory::BaseHeap* heap) {
    return heap->heap_type() == memory::HeapType::kPhysical;
  };
  // One pointer can't serve two physical windows, whose addresses needn't go on in physical memory
  // where the first one stops.
  if (heaps[0] != heaps[1] && std::ranges::any_of(heaps, is_physical)) return std::nullopt;
  // Both entries may be the same heap, which is then asked twice. With two heaps the clamping
  // gives each its own part of the range.
  for (memory::BaseHeap* heap : heaps) {
    const uint32_t heap_last = heap->heap_base() + (heap->heap_size() - 1);
    const memory::PageAccess allowed =
        heap->QueryGuestAccess(std::max(address, heap->heap_base()), std::min(last, heap_last));
    // Relies on PageAccess being ordered from less to more.
    if (allowed < access) return std::nullopt;
  }
  if (!is_physical(heaps[0])) return HostBuffer{memory.TranslateVirtual(address), nullptr};
  // The host may not touch pages that are watched, except where physical memory itself is mapped.
  return HostBuffer{memory.TranslatePhysical(heaps[0]->PhysicalAddressOf(address)),
                    static_cast<memory::PhysicalHeap*>(heaps[0])};
}

// Callers hold file_mutex_, as position_ is read without a lock of its own.
uint64_t XFile::StartOf(uint64_t byte_offset) const {
  // The console has two values for this.
  return byte_offset >= kAtPosition - 1 ? position_ : byte_offset;
}

// Needs file_mutex_. The position moves only on success, to the end of what arrived: 10 bytes from
// 50 leave it at 60. A zero-length read succeeds before the buffer is looked at and leaves the
// position alone.
X_STATUS XFile::ReadAt(uint64_t start, uint32_t buffer, uint32_t length, uint32_t* out_bytes_read) {
  *out_bytes_read = 0;
  if (!file_) return X_STATUS_INVALID_HANDLE;
  if (length == 0) return X_STATUS_SUCCESS;
  // The file's data is written into this memory, so read access isn't enough.
  const auto target = FindBuffer(buffer, length, memory::PageAccess::kReadWrite);
  if (!target) return X_STATUS_ACCESS_VIOLATION;

  size_t count = 0;
  const X_STATUS status = file_->ReadSync(target->data, length, start, &count);
  if (XFailed(status)) return status;
  // Runs after the data is in place, so a watcher that looks at the memory finds the new bytes.
  if (target->physical_heap) {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    target->physical_heap->TriggerWatchCallbacks(buffer, length, true, true, true);
  }
  position_ = start + count;
  *out_bytes_read = static_cast<uint32_t>(count);
  return status;
}

X_STATUS XFile::ReadPages(uint64_t start, uint32_t segments, uint32_t length,
                          uint32_t* out_bytes_read) {
  *out_bytes_read = 0;
  if (!file_) return X_STATUS_INVALID_HANDLE;
  // Rounds up: 10,000 bytes need 3 segments of 4,096. The sum is made in 64 bits, since a length
  // near the top of 32 bits would wrap.
  const uint32_t count = (uint64_t{length} + kSegmentSize - 1) / kSegmentSize;
  if (!FindBuffer(segments, count * sizeof(be_u32), memory::PageAccess::kReadOnly)) {
    return X_STATUS_ACCESS_VIOLATION;
  }
  const auto* const addresses = memory()->TranslateVirtual<be_u32>(segments);
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t chunk = std::min(length - *out_bytes_read, kSegmentSize);
    uint32_t chunk_read;
    const X_STATUS status = ReadAt(start + *out_bytes_read, addresses[i], chunk, &chunk_read);
    // The file may end in the middle of what is asked for, as in any read.
    if (status == X_STATUS_END_OF_FILE && *out_bytes_read != 0) break;
    // Segments before this one are already filled and stay counted.
    if (status != X_STATUS_SUCCESS) return status;
    *out_bytes_read += chunk_read;
    // A short piece means the file ended, so later segments stay untouched.
    if (chunk_read < chunk) break;
  }
  return X_STATUS_SUCCESS;
}

X_STATUS XFile::WriteAt(uint64_t start, uint32_t buffer, uint32_t length,
                        uint32_t* out_bytes_written) {
  *out_bytes_written = 0;
  if (!file_) return X_STATUS_INVALID_HANDLE;
  // With no length the address doesn't matter, and 0 stands in for it.
  const auto source = FindBuffer(length ? buffer : 0, length, memory::PageAccess::kReadOnly);
  if (!source) return X_STATUS_ACCESS_VIOLATION;
  size_t count = 0;
  const X_STATUS status = file_->WriteSync(source->data, length, start, &count);
  if (XFailed(status)) return status;
  // A write of no bytes still moves the position to start, unlike a read.
  position_ = start + count;
  *out_bytes_written = static_cast<uint32_t>(count);
  return status;
}

// Called with file_mutex_ held, so notices are queued in the order of the transfers. Failed
// transfers are announced too. The event comes last, so whoever it wakes finds the notices queued.
void XFile::Complete(uint32_t apc_context, X_STATUS status, uint32_t transferred) {
  NotifyCompletionPorts({0, apc_context, status, transferred});
  completion_event_->Set();
}

X_STATUS XFile::Read(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                     uint32_t* out_bytes_read, uint32_t apc_context, bool notify) {
  std::lock_guard lock(file_mutex_);
  uint32_t bytes_read;
  const X_STATUS status = ReadAt(StartOf(byte_offset), buffer, length, &bytes_read);
  if (out_bytes_read) *out_bytes_read = bytes_read;
  if (notify) Complete(apc_context, status, bytes_read);
  return status;
}

X_STATUS XFile::ReadScatter(uint32_t segments, uint32_t length, uint64_t byte_offset,
                            uint32_t* out_bytes_read, uint32_t apc_context) {
  std::lock_guard lock(file_mutex_);
  uint32_t bytes_read;
  const X_STATUS status = ReadPages(StartOf(byte_offset), segments, length, &bytes_read);
  if (out_bytes_read) *out_bytes_read = bytes_read;
  Complete(apc_context, status, bytes_read);
  return status;
}

X_STATUS XFile::Write(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                      uint32_t* out_bytes_written, uint32_t apc_context) {
  std::lock_guard lock(file_mutex_);
  uint32_t bytes_written;
  const X_STATUS status = WriteAt(StartOf(byte_offset), buffer, length, &bytes_written);
  if (out_bytes_written) *out_bytes_written = bytes_written;
  Complete(apc_context, status, bytes_written);
  return status;
}

X_STATUS XFile::SetLength(uint64_t length) {
  std::lock_guard lock(file_mutex_);
  return file_ ? file_->SetLength(length) : X_STATUS_INVALID_HANDLE;
}

X_STATUS XFile::Rename(std::string_view new_path) {
  std::lock_guard lock(file_mutex_);
  if (!file_) return X_STATUS_INVALID_HANDLE;
  return file_->entry()->Rename(kernel_state()->file_system()->ResolveLinks(new_path));
}

X_STATUS XFile::QueryDirectory(X_FILE_DIRECTORY_INFORMATION* out_info, uint32_t length,
                               std::string_view pattern, bool restart) {
  std::lock_guard lock(file_mutex_);
  if (!file_) return X_STATUS_INVALID_HANDLE;
  if (!pattern.empty()) search_rule_.SetRule(pattern);
  // A pattern starts a new search even if it is the same as before; an empty one goes on with the
  // last.
  if (!pattern.empty() || restart) search_index_ = 0;
  filesystem::Entry* const entry = file_->entry()->IterateChildren(search_rule_, &search_index_);
  if (!entry) return pattern.empty() ? X_STATUS_NO_MORE_FILES : X_STATUS_NO_SUCH_FILE;

  const std::string name = entry->name();
  // The index has already moved on, so an entry that doesn't fit is passed over by the next call.
  // The name gets no terminator: five letters need five bytes behind the record.
  if (length < sizeof *out_info + name.size()) return X_STATUS_NO_SUCH_FILE;
  const filesystem::EntryInfo info = entry->info();
  *out_info = {
      .next_entry_offset = 0,
      .file_index = static_cast<uint32_t>(search_index_),
      .creation_time = info.create_timestamp,
      .last_access_time = info.access_timestamp,
      .last_write_time = info.write_timestamp,
      .change_time = info.write_timestamp,
      .end_of_file = info.size,
      .allocation_size = info.allocation_size,
      .attributes = info.attributes,
      .file_name_length = static_cast<uint32_t>(name.size()),
  };
  std::ranges::copy(name, reinterpret_cast<char*>(out_info + 1));
  return X_STATUS_SUCCESS;
}

void XFile::RegisterIOCompletionPort(uint32_t key, object_ref<XIOCompletion> port) {
  std::lock_guard lock(completion_port_mutex_);
  completion_ports_.push_back({key, std::move(port)});
}

void XFile::RemoveIOCompletionPort(uint32_t key) {
  object_ref<XIOCompletion> port;  // released when the mutex is free again
  std::lock_guard lock(completion_port_mutex_);
  // Takes out the first port with this key; an unknown key changes nothing.
  const auto found = std::ranges::find(completion_ports_, key, &CompletionPort::key);
  if (found == completion_ports_.end()) return;
  port = std::move(found->port);
  completion_ports_.erase(found);
}

void XFile::NotifyCompletionPorts(XIOCompletion::IONotification notification) {
  std::lock_guard lock(completion_port_mutex_);
  for (const CompletionPort& entry : completion_ports_) {
    notification.key = entry.key;
    entry.port->QueueNotification(notification);
  }
}

bool XFile::Save(stream::ByteStream* stream) {
  const uint64_t position = this->position();
  const std::string path = file_ ? file_->entry()->absolute_path() : "";
  log::Debug(log::sys_category(), "XFile {:08X} ({})", handle(), path);
  if (!SaveObjectState(stream)) return false;
  // Restore reads these fields in the same order. Without a file they are written all the same,
  // with an empty path.
  stream->Write(std::string_view(path));
  stream->Write(position);
  stream->Write(file_ ? file_->desired_access() : 0);
  stream->Write(uint8_t{file_ && file_->entry()->is_directory()});
  stream->Write(uint8_t{is_synchronous_});
  return stream->ok();
}

object_ref<XFile> XFile::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto file = RestoreBase<XFile>(kernel_state, stream);
  if (!file) return {};
  // Everything is read before the file is opened, so the stream stands behind this object even
  // when the open fails.
  const auto path = stream->Read<std::string>();
  const auto position = stream->Read<uint64_t>();
  const auto access = stream->Read<uint32_t>();
  const bool is_directory = stream->Read<uint8_t>() != 0;
  const bool is_synchronous = stream->Read<uint8_t>() != 0;
  log::Debug(log::sys_category(), "XFile {:08X} ({})", file->handle(), path);

  filesystem::FileAction action;
  const X_STATUS status =
      kernel_state->file_system()->OpenFile(nullptr, path, filesystem::FileDisposition::kOpen,
                                            access, is_directory, false, &file->file_, &action);
  if (XFailed(status)) {
    log::Error(log::sys_category(), "Failed to open XFile: error {:08X}", status);
    // The object is still returned, without a file, so its handle stays valid and file calls on it
    // answer X_STATUS_INVALID_HANDLE.
    return file;
  }
  file->position_ = position;
  file->is_synchronous_ = is_synchronous;
  return file;
}

}  // namespace orvane::system
