// An entry of a window's menu bar, or the bar itself. For the UI thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace orvane::ui {

class MenuItem {
 public:
  enum class Type : int32_t { kPopup, kSeparator, kMenuBar, kString };
  using Callback = std::function<void()>;
  using ChildPointer = std::unique_ptr<MenuItem, void (*)(MenuItem*)>;

  // The hotkey text is only shown.
  static std::unique_ptr<MenuItem> Create(Type type, std::string text, std::string hotkey,
                                          Callback callback);
  static std::unique_ptr<MenuItem> Create(Type type, std::string text = {},
                                          Callback callback = {}) {
    return Create(type, std::move(text), {}, std::move(callback));
  }

  virtual ~MenuItem() = default;
  MenuItem(const MenuItem&) = delete;
  MenuItem& operator=(const MenuItem&) = delete;

  Type type() const { return type_; }
  const std::string& text() const { return text_; }
  const std::string& hotkey() const { return hotkey_; }

  void AddChild(MenuItem* borrowed_child);
  void AddChild(std::unique_ptr<MenuItem> child);
  void AddChild(ChildPointer child);
  void RemoveChild(MenuItem* child);
  MenuItem* GetChild(size_t index) const;  // null when there is none

  virtual void EnableItems(bool /*enabled*/) {}
  // The callback may destroy the item.
  void Invoke();

 protected:
  MenuItem(Type type, std::string text, std::string hotkey, Callback callback)
      : type_(type),
        text_(std::move(text)),
        hotkey_(std::move(hotkey)),
        callback_(std::move(callback)) {}

  virtual void OnChildAdded(MenuItem* /*child*/) {}
  // The child still exists.
  virtual void OnChildRemoved(MenuItem* /*child*/) {}

 private:
  Type type_;
  std::string text_;
  std::string hotkey_;
  Callback callback_;
  std::vector<ChildPointer> children_;
};

}  // namespace orvane::ui
