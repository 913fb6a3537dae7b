/*
 * Holds a menu item's children in order and runs its callback; a deleter in each child pointer
 * lets owned and borrowed children share one list.
 */
#include <orvane/ui/menu_item.h>

#include <algorithm>

namespace orvane::ui {

// The deleter does nothing: the caller keeps ownership, and the child must stay alive while it is
// listed.
void MenuItem::AddChild(MenuItem* borrowed_child) {
  AddChild(ChildPointer(borrowed_child, [](MenuItem*) {}));
}

void MenuItem::AddChild(std::unique_ptr<MenuItem> child) {
  AddChild(ChildPointer(child.release(), [](MenuItem* item) { delete item; }));
}

void MenuItem::AddChild(ChildPointer child) {
  OnChildAdded(children_.emplace_back(std::move(child)).get());
}

void MenuItem::RemoveChild(MenuItem* child) {
  const auto found = std::ranges::find(children_, child, &ChildPointer::get);
  if (found == children_.end()) return;
  // Taken out before the erase, so that OnChildRemoved gets a live item; an owned child is deleted
  // on return.
  const ChildPointer removed = std::move(*found);
  children_.erase(found);
  OnChildRemoved(removed.get());
}

MenuItem* MenuItem::GetChild(size_t index) const {
  return index < children_.size() ? children_[index].get() : nullptr;
}

void MenuItem::Invoke() {
  // The copy keeps the callable alive if it replaces callback_ or deletes this item.
  if (const Callback copy = callback_) copy();
}

}  // namespace orvane::ui
