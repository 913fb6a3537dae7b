// An object with interfaces, which lives as long as somebody holds it.
//
//   class Fence final : public ComObject<ID3D12Fence, ID3D12Pageable, ID3D12Object> { ... };
//
// The first is what it implements, the others are those among its bases that it answers to.
#pragma once

#include <unknwn.h>

#include <atomic>

namespace compat {

template <typename Interface, typename... Bases>
class ComObject : public Interface {
 public:
  ComObject() = default;
  ComObject(const ComObject&) = delete;

  HRESULT QueryInterface(REFIID id, void** object) override {
    if (!object) return E_POINTER;
    const bool is_known = id == IID_IUnknown ||
                          id == CompatIdOf(static_cast<Interface**>(nullptr)) ||
                          ((id == CompatIdOf(static_cast<Bases**>(nullptr))) || ...);
    *object = is_known ? static_cast<Interface*>(this) : nullptr;
    if (!is_known) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  ULONG AddRef() override { return references_.fetch_add(1, std::memory_order_relaxed) + 1; }
  ULONG Release() override {
    const ULONG left = references_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~ComObject() = default;

 private:
  std::atomic<ULONG> references_{1};
};

// Gives a new object to whoever asked for it, or destroys it when they want another interface.
// Asking with a null pointer only shows whether it could be made.
template <typename T>
HRESULT HandOut(T* created, REFIID id, void** object) {
  const HRESULT result = object ? created->QueryInterface(id, object) : S_FALSE;
  created->Release();
  return result;
}

}  // namespace compat
