// The drawers of a presenter, from the bottom to the top; of equals, the earliest first. Drawers
// may add, move and remove drawers while they draw: each still draws at most once in a pass, and in
// this pass if its place has not been passed. UI thread only.
#pragma once

#include <orvane/ui/ui_drawer.h>

#include <cstddef>
#include <cstdint>
#include <map>

namespace orvane::ui {

class UIDrawerSet {
 public:
  bool empty() const { return entries_.empty(); }

  // Both tell whether anything has changed.
  bool Add(UIDrawer* drawer, size_t z_order);
  bool Remove(UIDrawer* drawer);

  void Draw(UIDrawContext& context);

 private:
  // Never used twice, so a pass keeps its place by the last one that it has drawn.
  struct Place {
    size_t z_order;
    uint64_t serial;
    auto operator<=>(const Place&) const = default;
  };
  using Entries = std::map<Place, UIDrawer*>;

  Entries::iterator Find(const UIDrawer* drawer);

  Entries entries_;
  uint64_t last_serial_ = 0;
};

}  // namespace orvane::ui
