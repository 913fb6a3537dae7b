// A pointer that counts itself among the users of its object.
#pragma once

#include "../unknwn.h"

#include <cstddef>
#include <utility>

namespace Microsoft::WRL {

template <typename T>
class ComPtr {
 public:
  ComPtr() = default;
  ComPtr(std::nullptr_t) {}              // NOLINT
  ComPtr(T* object) : object_(object) {  // NOLINT
    if (object_) object_->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
  ComPtr(ComPtr&& other) noexcept : object_(other.Detach()) {}
  ~ComPtr() { Reset(); }

  ComPtr& operator=(ComPtr other) noexcept {
    Swap(other);
    return *this;
  }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const ComPtr&) const = default;

  // For functions that return an object through a pointer.
  T* const* GetAddressOf() const { return &object_; }
  T** GetAddressOf() { return &object_; }
  T** ReleaseAndGetAddressOf() {
    Reset();
    return &object_;
  }
  T** operator&() { return ReleaseAndGetAddressOf(); }

  // The new count of the object that it let go.
  ULONG Reset() {
    T* const object = Detach();
    return object ? object->Release() : 0;
  }
  // Takes over a reference, or gives its own one away.
  void Attach(T* object) {
    Reset();
    object_ = object;
  }
  T* Detach() { return std::exchange(object_, nullptr); }
  void Swap(ComPtr& other) noexcept { std::swap(object_, other.object_); }

  template <typename U>
  HRESULT As(U** other) const {
    return object_->QueryInterface(IID_PPV_ARGS(other));
  }

 private:
  T* object_ = nullptr;
};

}  // namespace Microsoft::WRL
