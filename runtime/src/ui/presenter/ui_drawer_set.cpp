#include "ui/presenter/ui_drawer_set.h"

#include <algorithm>

namespace orvane::ui {

bool UIDrawerSet::Add(UIDrawer* drawer, size_t z_order) {
  Entry entry{drawer};
  if (const auto found = Find(drawer); found != entries_.end()) {
    if (found->first.z_order == z_order) return false;
    entry = found->second;
    entries_.erase(found);
  }
  entries_.emplace(Place{z_order, ++last_serial_}, entry);
  return true;
}

bool UIDrawerSet::Remove(UIDrawer* drawer) {
  const auto found = Find(drawer);
  if (found == entries_.end()) return false;
  entries_.erase(found);
  return true;
}

void UIDrawerSet::Draw(UIDrawContext& context) {
  ++pass_;
  for (auto next = entries_.begin(); next != entries_.end();) {
    const Place place = next->first;
    if (Entry& entry = next->second; entry.last_pass != pass_) {
      entry.last_pass = pass_;
      entry.drawer->Draw(context);
    }
    next = entries_.upper_bound(place);
  }
}

UIDrawerSet::Entries::iterator UIDrawerSet::Find(const UIDrawer* drawer) {
  return std::ranges::find(entries_, drawer, [](const auto& entry) { return entry.second.drawer; });
}

}  // namespace orvane::ui
