/*
 * Holds the drawers in a map sorted by height and then by a rising serial, and draws them from the
 * bottom up. Draw() keeps no iterator across a drawer's call, since that call may erase the entry.
 */
#include "ui/presenter/ui_drawer_set.h"

#include <algorithm>
#include <vector>

namespace orvane::ui {

bool UIDrawerSet::Add(UIDrawer* drawer, size_t z_order) {
  if (const auto found = Find(drawer); found != entries_.end()) {
    if (found->first.z_order == z_order) return false;
    entries_.erase(found);
  }
  // A moved drawer gets a new serial too and goes behind its equals.
  entries_.emplace(Place{z_order, ++last_serial_}, drawer);
  return true;
}

bool UIDrawerSet::Remove(UIDrawer* drawer) {
  const auto found = Find(drawer);
  if (found == entries_.end()) return false;
  entries_.erase(found);
  return true;
}

void UIDrawerSet::Draw(UIDrawContext& context) {
  std::vector<UIDrawer*> drawn;  // among them those that have left, and may come back
  for (auto next = entries_.begin(); next != entries_.end();) {
    const auto [place, drawer] = *next;
    if (std::ranges::find(drawn, drawer) == drawn.end()) {
      drawn.push_back(drawer);
      drawer->Draw(context);
    }
    // Searches by place, which works even if that entry is gone.
    next = entries_.upper_bound(place);
  }
}

UIDrawerSet::Entries::iterator UIDrawerSet::Find(const UIDrawer* drawer) {
  return std::ranges::find(entries_, drawer, &Entries::value_type::second);
}

}  // namespace orvane::ui
