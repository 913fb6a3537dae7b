// An owning reference to a kernel object.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

namespace orvane::system {

// Takes over a reference that the caller holds; copying adds one, destroying gives one back.
template <typename T>
class object_ref {
 public:
  object_ref() = default;
  object_ref(std::nullptr_t) {}  // NOLINT
  explicit object_ref(T* adopted) : object_(adopted) {}
  object_ref(const object_ref& other) : object_(other.object_) {
    if (object_) object_->Retain();
  }
  object_ref(object_ref&& other) noexcept : object_(other.release()) {}
  template <typename U, typename = std::enable_if_t<std::is_convertible_v<U*, T*>>>
  object_ref(object_ref<U> other) : object_(other.release()) {}  // NOLINT
  ~object_ref() { reset(); }

  object_ref& operator=(object_ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  friend bool operator==(const object_ref& a, const object_ref& b) {
    return a.object_ == b.object_;
  }

  // Gives the reference to the caller.
  T* release() { return std::exchange(object_, nullptr); }
  void reset() {
    if (T* object = release()) object->Release();
  }

 private:
  T* object_ = nullptr;
};

// A further reference to an object that somebody else keeps alive.
template <typename T>
object_ref<T> retain_object(T* object) {
  if (object) object->Retain();
  return object_ref<T>(object);
}

// The way to make a kernel object: from here on others find it through its handle.
template <typename T, typename... Args>
object_ref<T> make_object(Args&&... args) {
  object_ref<T> object(new T(std::forward<Args>(args)...));
  object->set_ready();
  return object;
}

}  // namespace orvane::system
