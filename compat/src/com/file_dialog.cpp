/*
 * Shows a file dialog by running yad as a child process and reading the path that it prints.
 * CoCreateInstance hands out the dialog object, whose setters only store their values, as UTF-8.
 * Show turns them into arguments, keeps the caller's windows painted until the child ends, and
 * stores the path if it is acceptable. GetResult then wraps that path in an item that converts it
 * to UTF-16 on request, so settings belong before Show and GetResult after it.
 */
#include <fcntl.h>
#include <poll.h>
#include <shobjidl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>
#include <winuser.h>

#include <cctype>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "com/object.h"
#include "kernel/process/child_process.h"
#include "kernel/text.h"
#include "user/apartment.h"
#include "user/display.h"

namespace compat {
namespace {

constexpr int kPaintIntervalMilliseconds = 15;

// What the child has printed, if it ends well. Its end counts and not the pipe's, which services
// that it has started may keep open.
std::optional<std::string> AwaitAnswer(pid_t child, int output) {
  // A blocking read would stop the painting, and might never return while a service holds the pipe
  // open.
  fcntl(output, F_SETFL, O_NONBLOCK);
  std::string answer;
  int status = 0;
  pid_t ended = 0;
  while (ended == 0) {
    poll(nullptr, 0, kPaintIntervalMilliseconds);
    // WM_QUIT comes through whatever the filter says, so it is posted again for the caller's own
    // loop.
    if (MSG paint; PeekMessageW(&paint, nullptr, WM_PAINT, WM_PAINT, PM_REMOVE)) {
      if (paint.message == WM_QUIT) PostQuitMessage(static_cast<int>(paint.wParam));
      DispatchMessageW(&paint);
    }
    // The child is checked before the pipe is read. Once it has ended, all its output is in the
    // pipe, and the read below collects the rest before the loop stops.
    ended = waitpid(child, &status, WNOHANG);
    char block[4096];
    for (ssize_t size; (size = read(output, block, sizeof block)) > 0;) answer.append(block, size);
  }
  // A failed waitpid gives -1, which also ends the loop. A signal or a nonzero exit code leaves a
  // nonzero status.
  if (ended != child || status != 0) return std::nullopt;
  // Only one newline goes, since blanks at the end may belong to the file's name.
  if (answer.ends_with('\n')) answer.pop_back();
  return answer;
}

// yad's patterns are case-sensitive, separated by blanks, and need the dot where there is one.
std::string TranslatePatterns(std::string_view patterns) {
  // On Windows this also matches names without a dot.
  if (patterns == "*.*") return "*";
  std::string translated;
  // Bytes of UTF-8 above 127 would be negative as plain char, which std::isalpha does not allow.
  for (const unsigned char character : patterns) {
    if (std::isalpha(character)) {
      // Both cases of a letter go into a set: "*.Txt;*.c" becomes "*.[tT][xX][tT] *.[cC]".
      translated += {'[', static_cast<char>(std::tolower(character)),
                     static_cast<char>(std::toupper(character)), ']'};
    } else {
      translated += static_cast<char>(character == ';' ? ' ' : character);
    }
  }
  return translated;
}

class ShellItem final : public ComObject<IShellItem> {
 public:
  explicit ShellItem(std::string host_path) : host_path_(std::move(host_path)) {}

  HRESULT GetDisplayName(SIGDN form, LPWSTR* name) override {
    if (!name) return E_POINTER;
    *name = nullptr;
    const std::u16string text = ToUtf16(host_path_);
    // Bytes that are not valid UTF-8 would not survive the way to UTF-16 and back, and a backslash
    // in a Linux name would read as a separator. Such paths are refused, and the name stays null.
    if (form != SIGDN_FILESYSPATH || ToUtf8(text) != host_path_ || text.find(u'\\') != text.npos) {
      return E_INVALIDARG;
    }
    // In bytes, with the terminator: "/ab" takes (3 + 1) * 2 = 8. The caller frees it with
    // CoTaskMemFree.
    const size_t size = (text.size() + 1) * sizeof(WCHAR);
    *name = static_cast<LPWSTR>(CoTaskMemAlloc(size));
    if (!*name) return E_OUTOFMEMORY;
    std::memcpy(*name, text.c_str(), size);
    return S_OK;
  }

 private:
  const std::string host_path_;
};

class FileOpenDialog final : public ComObject<IFileOpenDialog> {
 public:
  HRESULT SetFileTypes(UINT count, const COMDLG_FILTERSPEC* types) override {
    if (!types) return E_INVALIDARG;
    filters_.clear();
    for (const COMDLG_FILTERSPEC& type : std::span(types, count)) {
      filters_.push_back(ToUtf8(type.pszName) + " | " + TranslatePatterns(ToUtf8(type.pszSpec)));
    }
    return S_OK;
  }
  HRESULT SetOptions(FILEOPENDIALOGOPTIONS options) override {
    options_ = options;
    return S_OK;
  }
  HRESULT GetOptions(FILEOPENDIALOGOPTIONS* options) override {
    if (!options) return E_POINTER;
    *options = options_;
    return S_OK;
  }
  HRESULT SetFileName(LPCWSTR name) override { return Store(file_name_, name); }
  HRESULT SetTitle(LPCWSTR title) override { return Store(title_, title); }

  HRESULT Show(HWND) override {
    // A failed or cancelled call must not leave the choice of an earlier one for GetResult.
    chosen_.clear();
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return E_FAIL;
    const std::optional<pid_t> child = StartChild(Arguments(), {.output = ends[1]});
    close(ends[1]);
    // A dialog that ended badly gives an empty answer, which IsAcceptable refuses, so it counts as
    // cancelled.
    const std::string answer = child ? AwaitAnswer(*child, ends[0]).value_or("") : "";
    close(ends[0]);
    if (!child) return E_FAIL;
    if (!IsAcceptable(answer)) return HRESULT_FROM_WIN32(ERROR_CANCELLED);
    chosen_ = answer;
    return S_OK;
  }

  HRESULT GetResult(IShellItem** item) override {
    if (!item) return E_POINTER;
    *item = chosen_.empty() ? nullptr : new ShellItem(chosen_);
    return *item ? S_OK : E_UNEXPECTED;
  }

 private:
  static HRESULT Store(std::string& field, LPCWSTR text) {
    if (!text) return E_INVALIDARG;
    field = ToUtf8(text);
    return S_OK;
  }

  // yad gives its dialog no default button, so that Enter alone does nothing.
  std::vector<std::string> Arguments() const {
    // Each value shares one argument with its option, so a file name such as "--help" is not taken
    // for an option itself.
    std::vector<std::string> arguments = {"yad",
                                          "--file",
                                          "--center",
                                          "--width=900",
                                          "--height=600",
                                          "--text=Ctrl + Enter confirms a typed path.",
                                          "--title=" + title_};
    if (options_ & FOS_PICKFOLDERS) arguments.push_back("--directory");
    if (!file_name_.empty()) arguments.push_back("--filename=" + file_name_);
    for (const std::string& filter : filters_) arguments.push_back("--file-filter=" + filter);
    return arguments;
  }

  // yad passes on whatever was typed.
  bool IsAcceptable(const std::string& path) const {
    // Either flag asks for the whole path to exist. With both cleared, "/tmp/new" passes without
    // such a file.
    const bool must_exist = options_ & (FOS_PATHMUSTEXIST | FOS_FILEMUSTEXIST);
    return path.starts_with('/') && (!must_exist || access(path.c_str(), F_OK) == 0);
  }

  FILEOPENDIALOGOPTIONS options_ = FOS_PATHMUSTEXIST | FOS_FILEMUSTEXIST;
  std::vector<std::string> filters_;
  std::string file_name_;
  std::string title_ = "Open";
  std::string chosen_;
};

}  // namespace
}  // namespace compat

// The dialog is the only class there is.
HRESULT CoCreateInstance(const GUID& class_id, IUnknown* outer, DWORD, REFIID id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  // These checks run in order, so a thread that has not entered COM hears of that first, even
  // without a display.
  if (!compat::HasEnteredCom()) return CO_E_NOTINITIALIZED;
  if (outer) return CLASS_E_NOAGGREGATION;
  if (class_id != CLSID_FileOpenDialog || !compat::display().HasUser()) return REGDB_E_CLASSNOTREG;
  return compat::HandOut(new compat::FileOpenDialog, id, object);
}
