// A doubly linked list through its elements. It never allocates, so it can change under the
// dispatcher's lock. An element is in one list at most and is not owned by it.
#pragma once

namespace compat {

struct ListLink {
  ListLink* previous = nullptr;
  ListLink* next = nullptr;

  bool is_linked() const { return next != nullptr; }
  void Unlink() {
    previous->next = next;
    next->previous = previous;
    previous = next = nullptr;
  }
};

// T derives from ListLink.
template <typename T>
class List {
 public:
  constexpr List() : head_{&head_, &head_} {}
  List(const List&) = delete;
  List& operator=(const List&) = delete;

  bool empty() const { return head_.next == &head_; }
  T* front() { return ElementAt(head_.next); }
  T* Next(T& element) { return ElementAt(static_cast<ListLink&>(element).next); }

  void PushBack(T& element) { Insert(nullptr, element); }
  // Before the given element, or at the end.
  void Insert(T* before, T& element) {
    ListLink& link = element;
    ListLink& successor = before ? static_cast<ListLink&>(*before) : head_;
    link.previous = successor.previous;
    link.next = &successor;
    successor.previous->next = &link;
    successor.previous = &link;
  }
  T* PopFront() {
    T* first = front();
    if (first) static_cast<ListLink*>(first)->Unlink();
    return first;
  }

 private:
  T* ElementAt(ListLink* link) { return link == &head_ ? nullptr : static_cast<T*>(link); }

  ListLink head_;
};

}  // namespace compat
