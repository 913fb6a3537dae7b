// The kernel in a save stream.
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xthread.h>

#include <algorithm>

namespace orvane::system {
namespace {

// Written first by Save and checked first by Restore, before anything in the kernel is changed.
constexpr uint32_t kSignature = 0x4B524E4C;

// Their number comes before the records, and is known only after them.
class CountedRecords {
 public:
  // The zero written here only keeps the place for the number.
  explicit CountedRecords(stream::ByteStream* stream) : stream_(stream), start_(stream->offset()) {
    stream_->Write(count_);
  }
  // Goes back to fill in the number, then returns to the end of the records. This has to happen
  // before anything else is written to the stream, so each use is in a block of its own.
  ~CountedRecords() {
    const size_t end = stream_->offset();
    stream_->set_offset(start_);
    stream_->Write(count_);
    stream_->set_offset(end);
  }
  CountedRecords(const CountedRecords&) = delete;
  CountedRecords& operator=(const CountedRecords&) = delete;

  // A record that cannot be written leaves nothing behind.
  template <typename Write>
  bool Add(Write&& write) {
    const size_t start = stream_->offset();
    const bool is_written = write();
    if (is_written) {
      ++count_;
    } else {
      // The next record overwrites the part that was written, and the count does not include it.
      stream_->set_offset(start);
    }
    return is_written;
  }

 private:
  stream::ByteStream* const stream_;
  const size_t start_;
  uint32_t count_ = 0;
};

bool IsThread(const object_ref<XObject>& object) {
  return object->type() == XObject::Type::kThread;
}

}  // namespace

// The order is the signature, the handle table, a count of reserved entries, the threads, and then
// the other objects. A record that fails is left out and logged, and does not make the save fail.
// The return value tells only whether the stream itself is in order.
bool KernelState::Save(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "Serializing the kernel...");
  stream->Write(kSignature);
  object_table_.Save(stream);
  // The count of reserved entries, of which none are written. Restore reads it and skips 8 bytes
  // for each.
  stream->Write(uint32_t{0});

  const auto objects = object_table_.GetAllObjects();
  log::Debug(log::sys_category(), "Serializing {} threads...",
             std::ranges::count_if(objects, IsThread));
  {
    CountedRecords records(stream);
    for (const object_ref<XObject>& object : objects) {
      if (object->is_host_object() || !IsThread(object)) continue;
      if (!records.Add([&] { return object->Save(stream); })) {
        log::Debug(log::sys_category(), "Failed to save thread \"{}\"",
                   static_cast<XThread&>(*object).thread_name());
      }
    }
  }
  log::Debug(log::sys_category(), "Serializing {} objects...", objects.size());
  {
    CountedRecords records(stream);
    for (const object_ref<XObject>& object : objects) {
      if (object->is_host_object() || IsThread(object)) continue;
      // The type goes in the same record as the object, so a failed save takes it back as well.
      // Threads need no type, having a list to themselves.
      const auto write = [&] {
        stream->Write(object->type());
        return object->Save(stream);
      };
      if (!records.Add(write)) {
        log::Debug(log::sys_category(), "Did not save object of type {}",
                   static_cast<uint32_t>(object->type()));
      }
    }
  }
  return stream->ok();
}

// Reads in the order in which Save writes. The records carry no lengths, so after one that fails
// the start of the next is unknown and reading stops. What was restored before then stays in the
// kernel.
bool KernelState::Restore(stream::ByteStream* stream) {
  if (stream->Read<uint32_t>() != kSignature || !object_table_.Restore(stream)) return false;
  constexpr size_t kReservedEntrySize = 8;
  stream->Advance(stream->Read<uint32_t>() * kReservedEntrySize);

  const auto thread_count = stream->Read<uint32_t>();
  log::Debug(log::sys_category(), "Loading {} threads...", thread_count);
  for (uint32_t i = 0; i < thread_count; ++i) {
    if (!XObject::Restore(this, XObject::Type::kThread, stream)) return false;
  }
  const auto object_count = stream->Read<uint32_t>();
  log::Debug(log::sys_category(), "Loading {} objects...", object_count);
  for (uint32_t i = 0; i < object_count; ++i) {
    const auto type = stream->Read<XObject::Type>();
    if (!XObject::Restore(this, type, stream)) return false;
  }
  return stream->ok();
}

}  // namespace orvane::system
