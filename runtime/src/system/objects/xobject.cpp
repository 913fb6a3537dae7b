/*
 * Gives kernel objects a shared lifetime, handles in the object table and a link to a record in
 * guest memory. A new object enters the table at once, and it is deleted when its reference count
 * drops to zero, which also frees guest memory that it allocated. A record is bound by writing
 * kBoundSignature and a handle into its wait list fields, and FromGuestObject follows them back to
 * the object. The global critical mutex guards binding, naming, saving and restoring.
 */
#include <orvane/platform/byte_stream.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xfile.h>
#include <orvane/system/xmodule.h>
#include <orvane/system/xmutant.h>
#include <orvane/system/xnotify_listener.h>
#include <orvane/system/xobject.h>
#include <orvane/system/xsemaphore.h>
#include <orvane/system/xsymbolic_link.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <array>
#include <mutex>

namespace orvane::system {
namespace {

constexpr uint32_t kGuestObjectAlignment = 32;
constexpr uint32_t kLargestGuestObject = 0x10000000;  // all that the system has

template <typename T, typename GuestRecord>
object_ref<XObject> MakeFromGuest(KernelState* kernel_state, const X_DISPATCHER_HEADER* header) {
  auto object = make_object<T>(kernel_state);
  object->InitializeFromGuest(reinterpret_cast<const GuestRecord*>(header));
  return object;
}

}  // namespace

// The names stand in the order of Type's values. A value past the end, such as 14, falls back to
// slot 0, "Undefined".
const char* XObject::NameOf(Type type) {
  static constexpr std::array kNames = {
      "Undefined",      "Enumerator", "Event",   "File",   "IOCompletion", "Module", "Mutant",
      "NotifyListener", "Semaphore",  "Session", "Socket", "SymbolicLink", "Thread", "Timer"};
  const auto index = static_cast<size_t>(type);
  return kNames[index < kNames.size() ? index : 0];
}

XObject::XObject(KernelState* kernel_state, Type type) : kernel_state_(kernel_state), type_(type) {
  if (kernel_state) kernel_state->object_table()->AddHandle(this);
}

// Only memory marked as the object's own allocation is freed here, not a record that the guest
// owns. The type block goes first, because its address is kept in the header.
XObject::~XObject() {
  if (!is_guest_object_allocated_) return;
  const uint32_t header = guest_object_ - sizeof(X_OBJECT_HEADER);
  memory()->SystemFree(memory()->TranslateVirtual<X_OBJECT_HEADER>(header)->object_type);
  memory()->SystemFree(header);
}

Runtime* XObject::runtime() const {
  return kernel_state_->runtime();
}
memory::Memory* XObject::memory() const {
  return kernel_state_->memory();
}

// Never raises a count from 0, since the object is then being deleted. A failed exchange reloads
// count, so the loop tests the new value before it tries again.
bool XObject::RetainIfAlive() {
  int32_t count = reference_count_.load(std::memory_order_relaxed);
  while (count > 0) {
    if (reference_count_.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) {
      return true;
    }
  }
  return false;
}

void XObject::Release() {
  if (reference_count_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

X_STATUS XObject::RetainHandle() {
  return kernel_state_->object_table()->RetainHandle(handle());
}

bool XObject::ReleaseHandle() {
  return kernel_state_->object_table()->ReleaseHandle(handle()) == X_STATUS_SUCCESS;
}

X_STATUS XObject::RemoveFromTable() {
  return kernel_state_ ? kernel_state_->object_table()->RemoveHandle(handle()) : X_STATUS_SUCCESS;
}

void XObject::AddHandle(X_HANDLE handle) {
  handles_.push_back(handle);
  first_handle_.store(handles_.front(), std::memory_order_relaxed);
}

// Removing the first of two handles makes the second one first; removing the last stores 0 and
// tells the object through OnLastHandleClosed.
void XObject::RemoveHandle(X_HANDLE handle) {
  const auto found = std::ranges::find(handles_, handle);
  if (found != handles_.end()) handles_.erase(found);
  first_handle_.store(handles_.empty() ? 0 : handles_.front(), std::memory_order_relaxed);
  if (handles_.empty()) OnLastHandleClosed();
}

// An object with guest memory is known by that address, and one made by FromGuestObject by the
// record in origin_.
bool XObject::Mirrors(const X_DISPATCHER_HEADER* record) const {
  return record ==
         (guest_object_ ? memory()->TranslateVirtual<X_DISPATCHER_HEADER>(guest_object_) : origin_);
}

void XObject::ApplyObjectAttributes(uint32_t attributes_address) {
  const memory::Memory& memory = *this->memory();
  if (attributes_address == 0 ||
      !memory.IsGuestRange(attributes_address, sizeof(X_OBJECT_ATTRIBUTES))) {
    return;
  }
  const uint32_t name_address =
      memory.TranslateVirtual<X_OBJECT_ATTRIBUTES>(attributes_address)->name;
  if (name_address == 0 || !memory.IsGuestRange(name_address, sizeof(X_ANSI_STRING))) return;
  const auto& name = *memory.TranslateVirtual<X_ANSI_STRING>(name_address);
  // length and characters are copied once, so the range that is checked is the range that is read.
  const uint16_t length = name.length;
  const uint32_t characters = name.characters;
  if (length == 0 || !memory.IsGuestRange(characters, length)) return;

  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  name_.assign(memory.TranslateVirtual<char>(characters), length);
  // An older object keeps a name that it already has.
  kernel_state_->object_table()->AddNameMapping(name_, handle());
}

// as_type overrides the type in the record, and -1 means to use the record's own. For a record
// that is already bound, neither is looked at.
object_ref<XObject> XObject::FromGuestObject(KernelState* kernel_state, X_DISPATCHER_HEADER* header,
                                             int32_t as_type) {
  // Two threads may meet the same record at once.
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  if (header->wait_list_flink == kBoundSignature) {
    util::ObjectTable& table = *kernel_state->object_table();
    object_ref<XObject> named = table.LookupObject(header->wait_list_blink);
    // A restored object has no origin_, which SaveObjectState does not write, so with no
    // guest_object_ either its handle alone has to do.
    if (named && (named->Mirrors(header) || (named->is_restored_ && !named->guest_object_)))
      return named;
    // The record's handle was closed, and may be another object's by now.
    for (const object_ref<XObject>& object : table.GetAllObjects()) {
      if (!object->Mirrors(header)) continue;
      // Stores a handle that is still open, so that the next lookup finds the object without the
      // scan.
      header->wait_list_blink = object->handle();
      return object;
    }
    return {};
  }
  object_ref<XObject> object;
  switch (as_type == -1 ? header->type : as_type) {
    case X_DISPATCHER_HEADER::kNotificationEvent:
    case X_DISPATCHER_HEADER::kSynchronizationEvent:
      object = MakeFromGuest<XEvent, X_KEVENT>(kernel_state, header);
      break;
    case X_DISPATCHER_HEADER::kMutant:
      object = MakeFromGuest<XMutant, X_DISPATCHER_HEADER>(kernel_state, header);
      break;
    case X_DISPATCHER_HEADER::kSemaphore:
      object = MakeFromGuest<XSemaphore, X_KSEMAPHORE>(kernel_state, header);
      break;
    default:
      return {};
  }
  // The record belongs to the guest; the object lives on through its handle.
  object->origin_ = header;
  // Written after InitializeFromGuest, which gets the record while its fields are as the guest
  // left them.
  header->wait_list_flink = kBoundSignature;
  header->wait_list_blink = object->handle();
  return object;
}

// Lays out an X_OBJECT_HEADER followed by the object, and guest_object_ points past the header,
// which is why the destructor subtracts its size. Checking the size first keeps the sum below from
// growing past 32 bits.
void* XObject::AllocateGuestObject(uint64_t size) {
  if (size > kLargestGuestObject) return nullptr;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  memory::Memory* const memory = this->memory();
  const uint32_t header =
      memory->SystemAlloc(sizeof(X_OBJECT_HEADER) + size, kGuestObjectAlignment);
  if (header == 0) return nullptr;
  is_guest_object_allocated_ = true;
  BindGuestObject(header + sizeof(X_OBJECT_HEADER));
  memory->TranslateVirtual<X_OBJECT_HEADER>(header)->object_type =
      memory->SystemAlloc(sizeof(X_OBJECT_TYPE), kGuestObjectAlignment);
  return memory->TranslateVirtual(guest_object_);
}

void XObject::BindGuestObject(uint32_t guest_address) {
  // AllocateGuestObject comes here with the mutex already held, so it has to be one that a thread
  // may lock again.
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  auto* const header = memory()->TranslateVirtual<X_DISPATCHER_HEADER>(guest_address);
  header->wait_list_flink = kBoundSignature;
  header->wait_list_blink = handle();
  guest_object_ = guest_address;
}

bool XObject::Save(stream::ByteStream*) {
  return false;
}

bool XObject::SaveObjectState(stream::ByteStream* stream) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  stream->Write(uint32_t{is_guest_object_allocated_});
  stream->Write(guest_object_);
  stream->Write(static_cast<uint32_t>(handles_.size()));
  for (const X_HANDLE handle : handles_) stream->Write(handle);
  return stream->ok();
}

// Reads the fields in the order in which SaveObjectState writes them. The address is checked
// before any member changes.
bool XObject::RestoreObjectState(stream::ByteStream* stream) {
  const bool is_allocated = stream->Read<uint32_t>() != 0;
  const uint32_t guest_object = stream->Read<uint32_t>();
  const uint32_t handle_count = stream->Read<uint32_t>();
  // Address 0 goes only with memory that was not allocated. Any other has to leave room for the
  // X_OBJECT_HEADER in front of it, since the destructor steps back by that much.
  const bool is_possible =
      guest_object == 0 ? !is_allocated
                        : guest_object > sizeof(X_OBJECT_HEADER) &&
                              memory()->IsGuestRange(guest_object, sizeof(X_DISPATCHER_HEADER));
  if (!is_possible) return false;

  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (uint32_t i = 0; i < handle_count; ++i) {
    const auto handle = stream->Read<X_HANDLE>();
    if (!stream->ok() || XFailed(kernel_state_->object_table()->RestoreHandle(handle, this))) {
      while (!handles_.empty()) RemoveFromTable();
      return false;
    }
  }
  // Set only once each handle is back, so that an object dropped after a failed handle does not
  // free guest memory in its destructor.
  is_restored_ = true;
  is_guest_object_allocated_ = is_allocated;
  guest_object_ = guest_object;
  return stream->ok();
}

object_ref<XObject> XObject::Restore(KernelState* kernel_state, Type type,
                                     stream::ByteStream* stream) {
  switch (type) {
    case Type::kEvent:
      return XEvent::Restore(kernel_state, stream);
    case Type::kFile:
      return XFile::Restore(kernel_state, stream);
    case Type::kModule:
      return XModule::Restore(kernel_state, stream);
    case Type::kMutant:
      return XMutant::Restore(kernel_state, stream);
    case Type::kNotifyListener:
      return XNotifyListener::Restore(kernel_state, stream);
    case Type::kSemaphore:
      return XSemaphore::Restore(kernel_state, stream);
    case Type::kSymbolicLink:
      return XSymbolicLink::Restore(kernel_state, stream);
    case Type::kThread:
      return XThread::Restore(kernel_state, stream);
    // Kinds without a case, such as timers and I/O completions, give an empty reference.
    default:
      return {};
  }
}

}  // namespace orvane::system
