/*
 * Hands dropped files to the program. ReportDrop puts the list on the heap and posts its address
 * with WM_DROPFILES; DragQueryFileW reads it through that handle and DragFinish frees it, after
 * which the handle must not be used.
 */
#include <shellapi.h>

#include <algorithm>

#include "desktop.h"
#include "input.h"
#include "message_queue.h"

namespace {

// What a drop's handle stands for, until DragFinish.
using Files = std::vector<std::u16string>;

Files& FilesOf(HDROP drop) {
  return *reinterpret_cast<Files*>(drop);
}

}  // namespace

namespace compat {

void ReportDrop(HWND handle, std::vector<std::u16string> files) {
  std::shared_ptr<MessageQueue> queue;
  {
    LockedWindow window(handle);
    if (!window || !window->accepts_files) return;
    queue = window->queue;
  }
  auto drop = std::make_unique<Files>(std::move(files));
  const auto wparam = reinterpret_cast<WPARAM>(drop.get());
  // Once posted, the list belongs to whoever takes the message; otherwise drop still owns and
  // frees it.
  if (queue->Post(handle, WM_DROPFILES, wparam, 0, From::kUser)) drop.release();
}

}  // namespace compat

void DragAcceptFiles(HWND handle, BOOL accept) {
  {
    compat::LockedWindow window(handle);
    if (!window) return;
    window->accepts_files = accept;
  }
  compat::ShowOnDisplay(handle);
}

UINT DragQueryFileW(HDROP drop, UINT file, LPWSTR name, UINT size) {
  constexpr UINT kCount = 0xFFFFFFFF;
  const Files& files = FilesOf(drop);
  if (file == kCount) return static_cast<UINT>(files.size());
  if (file >= files.size()) return 0;
  // The length leaves out the final null, so a buffer needs one more.
  if (!name || size == 0) return static_cast<UINT>(files[file].size());
  // Keeps room for the null: with a size of 4, "a.txt" becomes "a.t" and 3 is returned.
  const size_t length = files[file].copy(name, size - 1);
  name[length] = 0;
  return static_cast<UINT>(length);
}

void DragFinish(HDROP drop) {
  delete &FilesOf(drop);
}
