/*
 * Keeps the tree of entries that a device shows to the guest. Each entry owns its children, and
 * the global critical region guards names, parents and child lists. A lookup tries the known
 * children first and lists the folder again only when that fails. Creating and renaming check
 * names through the same lookup, then call a host step, which in this class refuses. The tree
 * follows the host: it changes only after the host step has succeeded.
 */
#include <orvane/filesystem/device.h>
#include <orvane/filesystem/entry.h>
#include <orvane/filesystem/wildcard_engine.h>
#include <orvane/platform/path.h>
#include <orvane/ppc/global_region.h>

#include <algorithm>
#include <mutex>

#include "filesystem/guest_path.h"
#include "platform/name_case.h"

namespace orvane::filesystem {
namespace {

[[nodiscard]] std::unique_lock<runtime::GlobalCriticalMutex> LockTree() {
  return std::unique_lock(runtime::GetGlobalCriticalMutex());
}

}  // namespace

Entry::Entry(Device* device, Entry* parent, std::string_view name, const EntryInfo& info)
    : device_(device), parent_(parent), name_(name), info_(info) {}

Entry::~Entry() = default;

std::string Entry::name() {
  const auto lock = LockTree();
  return name_;
}

std::string Entry::absolute_path() {
  // The recursion takes the region again at every level up to the root, so the mutex must let one
  // thread lock it repeatedly. The root gives its mount path unchanged, even with a backslash at
  // the end.
  const auto lock = LockTree();
  return parent_ ? string::JoinPaths(parent_->absolute_path(), name_, U'\\')
                 : device_->mount_path();
}

EntryInfo Entry::info() {
  const auto lock = LockTree();
  Refresh();
  return info_;
}

std::unique_ptr<memory::MappedMemory> Entry::OpenMapped(memory::MappedMemory::Mode, uint64_t,
                                                        uint64_t) {
  return nullptr;
}

// Callers hold the region. An exact spelling beats an earlier child that differs only in case:
// with "File" and "FILE" in the list, "FILE" finds the second and "file" the first.
Entry* Entry::FindChild(std::string_view name) {
  Entry* similar = nullptr;
  for (const std::unique_ptr<Entry>& child : children_) {
    if (child->name_ == name) return child.get();
    if (!similar && system::IsSameName(child->name_, name)) similar = child.get();
  }
  return similar;
}

void Entry::AddChild(std::unique_ptr<Entry> child) {
  // Places only grow and are not reused, so appending keeps children_ sorted by place_, which the
  // binary search in IterateChildren needs.
  child->place_ = next_place_++;
  children_.push_back(std::move(child));
}

Entry* Entry::GetChild(std::string_view name) {
  {
    const auto lock = LockTree();
    Entry* const child = FindChild(name);
    if (child && child->Refresh()) return child;
  }
  // The region is released before the listing, so that other threads need not wait for it. A
  // caller that holds the region itself would defeat this, which is why Rename unlocks first.
  RefreshChildren();
  const auto lock = LockTree();
  return FindChild(name);
}

Entry* Entry::IterateChildren(const WildcardEngine& engine, uint64_t* in_out_index) {
  if (*in_out_index == 0) RefreshChildren();
  const auto lock = LockTree();
  // The index is a place, not a position in the list. After the child at place 0 the index is 1;
  // if the child at place 1 then goes away, the search lands on place 2 and skips nothing.
  auto next = std::ranges::lower_bound(children_, *in_out_index, {}, &Entry::place_);
  for (; next != children_.end(); ++next) {
    *in_out_index = (*next)->place_ + 1;
    if (engine.Match((*next)->name_)) return next->get();
  }
  return nullptr;
}

X_STATUS Entry::CreateChild(std::string_view name, bool is_directory, Entry** out_child) {
  *out_child = nullptr;
  if (!IsValidName(name)) return X_STATUS_OBJECT_NAME_INVALID;
  if (!this->is_directory()) return X_STATUS_NOT_A_DIRECTORY;
  if (GetChild(name)) return X_STATUS_OBJECT_NAME_COLLISION;
  {
    const auto lock = LockTree();
    const X_STATUS status = CreateOnHost(name, is_directory);
    if (XFailed(status)) return status;
  }
  *out_child = GetChild(name);
  // The host step gives no entry back, so the new one is looked up. It may already be gone again,
  // hence the second status.
  return *out_child ? X_STATUS_SUCCESS : X_STATUS_NO_SUCH_FILE;
}

X_STATUS Entry::CreateOnHost(std::string_view, bool) {
  return X_STATUS_ACCESS_DENIED;
}

X_STATUS Entry::Rename(std::string_view new_path) {
  const std::optional<std::string> path = CanonicalGuestPath(new_path);
  const std::string name = path ? string::FindNameFromPath(*path, U'\\') : "";
  // A path that is not text has left the name empty, which is refused here, so *path can be read
  // from here on.
  if (!IsValidName(name)) return X_STATUS_OBJECT_NAME_INVALID;

  std::unique_lock lock = LockTree();
  const bool is_root = !parent_;
  Entry* new_parent = parent_;
  lock.unlock();  // looking for names may list folders
  // A bare name keeps the parent. With the mount path "\Device\Content\1\", the path
  // "\Device\Content\1\sub\new" leaves "sub\new" below it, and "sub\" is looked up as the new
  // parent.
  if (name != *path) {
    const auto below = PathBelow(*path, device_->mount_path());
    if (!below) return X_STATUS_NOT_SAME_DEVICE;
    if (below->empty()) return X_STATUS_OBJECT_NAME_COLLISION;
    new_parent = device_->ResolvePath(below->substr(0, below->size() - name.size()));
  }
  if (is_root) return X_STATUS_ACCESS_DENIED;
  if (!new_parent || !new_parent->is_directory()) return X_STATUS_OBJECT_PATH_NOT_FOUND;
  const Entry* const taken = new_parent->GetChild(name);
  // Finding this entry itself is fine: that is a rename which changes only the case of the name.
  if (taken && taken != this) return X_STATUS_OBJECT_NAME_COLLISION;

  lock.lock();
  const X_STATUS status = MoveOnHost(new_parent, name);
  if (XFailed(status)) return status;

  auto& siblings = parent_->children_;
  const auto self = std::ranges::find(siblings, this, &std::unique_ptr<Entry>::get);
  if (new_parent != parent_ && self != siblings.end()) {
    // The pointer is moved out before its slot is erased; erasing first would destroy this entry
    // in the middle of its own method.
    std::unique_ptr<Entry> owned = std::move(*self);
    siblings.erase(self);
    new_parent->AddChild(std::move(owned));
  }
  parent_ = new_parent;
  name_ = name;
  return X_STATUS_SUCCESS;
}

X_STATUS Entry::MoveOnHost(Entry*, std::string_view) {
  return X_STATUS_ACCESS_DENIED;
}

}  // namespace orvane::filesystem
