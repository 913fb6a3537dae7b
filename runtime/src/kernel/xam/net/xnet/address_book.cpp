/*
 * Keeps two maps under one lock, from session to key and from address to session. Neither depends
 * on the other: an address may name a session that has no key. The lock is not recursive, so a
 * method that holds it must not call another that takes it.
 */
#include "kernel/xam/net/xnet/address_book.h"

#include <utility>

namespace orvane::kernel::xam {

AddressBook& AddressBook::Get() {
  static AddressBook& book = *new AddressBook;  // outlives the guest's threads
  return book;
}

uint64_t AddressBook::TakeKeyNumber() {
  std::lock_guard guard(xnet_address_mutex_);
  return ++keys_created_;
}

bool AddressBook::RegisterKey(const XnKid& session_id, const XnKey& key) {
  std::lock_guard guard(xnet_address_mutex_);
  XnKey& registered = keys_.try_emplace(session_id, key).first->second;
  // A new session was just given this key, so it compares equal and yields false. If it held A and
  // gets B, A comes back, B stays, and the result is true.
  return std::exchange(registered, key) != key;
}

size_t AddressBook::UnregisterKey(const XnKid& session_id) {
  std::lock_guard guard(xnet_address_mutex_);
  keys_.erase(session_id);
  // The map is ordered by address, so finding a session's entries takes a walk through it all.
  return std::erase_if(addresses_, [&](const auto& entry) { return entry.second == session_id; });
}

void AddressBook::AddAddress(uint32_t address, const XnKid& session_id) {
  std::lock_guard guard(xnet_address_mutex_);
  addresses_[address] = session_id;
}

void AddressBook::RemoveAddress(uint32_t address) {
  std::lock_guard guard(xnet_address_mutex_);
  addresses_.erase(address);
}

std::optional<XnKid> AddressBook::FindSession(uint32_t address) {
  std::lock_guard guard(xnet_address_mutex_);
  const auto found = addresses_.find(address);
  // An address translated without a session is found too, with a zero id; nullopt means it was
  // never added or has been removed.
  return found != addresses_.end() ? std::optional(found->second) : std::nullopt;
}

void AddressBook::Clear() {
  std::lock_guard guard(xnet_address_mutex_);
  keys_created_ = 0;
  keys_.clear();
  addresses_.clear();
}

}  // namespace orvane::kernel::xam
