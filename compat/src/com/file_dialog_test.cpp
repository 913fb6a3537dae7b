/*
 * Tests the file dialog through its COM interface, with scripted answers in place of a user's
 * choice. The tests cover when a dialog can be created, which arguments its settings become, which
 * paths come back, and how the owner's messages fare during the wait. The fixture enters COM and
 * creates a fresh dialog for each test that uses it.
 */
#include <gmock/gmock.h>
#include <objbase.h>
#include <shobjidl.h>
#include <winuser.h>
#include <wrl/client.h>

#include "testing/scripted_dialogs.h"
#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

using Microsoft::WRL::ComPtr;
using namespace orvane::testing;

HRESULT Create(ComPtr<IFileOpenDialog>& dialog) {
  return CoCreateInstance(CLSID_FileOpenDialog, nullptr, CLSCTX_INPROC_SERVER,
                          IID_PPV_ARGS(dialog.ReleaseAndGetAddressOf()));
}

// Empty when there is none.
std::filesystem::path ResultOf(const ComPtr<IFileOpenDialog>& dialog) {
  ComPtr<IShellItem> item;
  LPWSTR text;
  // The item is used only if GetResult succeeded, as it is null otherwise.
  if (FAILED(dialog->GetResult(&item)) || FAILED(item->GetDisplayName(SIGDN_FILESYSPATH, &text)))
    return {};
  const std::filesystem::path path(text);
  CoTaskMemFree(text);
  return path;
}

// There is no test desktop here, so entering COM only moves the failure on to the next check.
TEST(FileDialogCreation, NeedsComAndADisplay) {
  ComPtr<IFileOpenDialog> dialog;
  EXPECT_EQ(Create(dialog), CO_E_NOTINITIALIZED);
  CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
  EXPECT_EQ(Create(dialog), REGDB_E_CLASSNOTREG);
  CoUninitialize();
}

class FileDialog : public testing::Test {
 protected:
  void SetUp() override {
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    ASSERT_EQ(Create(dialog_), S_OK);
  }
  void TearDown() override { CoUninitialize(); }

  // Constructed before SetUp runs, which needs a display to create the dialog.
  TestDesktop desktop_{{.size = {320, 200}, .has_window_manager = false}};
  ScriptedDialogs script_;
  TempFolder folder_;
  ComPtr<IFileOpenDialog> dialog_;
};

TEST_F(FileDialog, PassesItsSettingsUnchangedAndGivesOnlyPathsThatCanBeOpened) {
  const COMDLG_FILTERSPEC types[] = {{u"Images", u"*.xex;*.B2"}, {u"All", u"*.*"}};
  dialog_->SetFileTypes(2, types);
  dialog_->SetTitle(u"$(true) 'ä'");
  dialog_->SetFileName(u"--help");
  const struct {
    const char* name;
    bool exists;
    // Show and GetDisplayName judge separately. The last two files exist, so Show succeeds, but a
    // backslash or a byte that is not UTF-8 has no usable UTF-16 path.
    bool is_given;
  } cases[] = {{"a ä|b ", true, true},
               {"missing", false, false},
               {"..\\x", true, false},
               {"\xFF", true, false}};
  for (const auto& row : cases) {
    if (row.exists) WriteText(folder_ / row.name, "");
    script_.Answer({folder_ / row.name});
    EXPECT_EQ(SUCCEEDED(dialog_->Show(nullptr)), row.exists) << row.name;
    EXPECT_EQ(ResultOf(dialog_), row.is_given ? folder_ / row.name : "");
  }
  EXPECT_THAT(
      script_.LastArguments(),
      testing::EndsWith("--title=$(true) 'ä'\n--filename=--help\n"
                        "--file-filter=Images | *.[xX][eE][xX] *.[bB]2\n--file-filter=All | *\n"));
  // No new answer was set, and the path chosen before must not count again.
  EXPECT_EQ(dialog_->Show(nullptr), HRESULT_FROM_WIN32(ERROR_CANCELLED));
}

TEST_F(FileDialog, PaintsWhileItWaitsAndLeavesOtherMessages) {
  static const ScriptedDialogs* script;
  // A lambda without captures is needed for a WNDPROC, so it reaches the script through a static.
  // Assigning it separately renews the pointer on each run.
  script = &script_;
  const WNDPROC procedure = [](HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    // The held dialog is let go only by a paint, so Show depends on painting while it waits.
    if (message == WM_PAINT) script->LetGo();
    return DefWindowProcW(window, message, wparam, lparam);
  };
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = procedure, .lpszClassName = u"Owner"};
  RegisterClassExW(&description);
  const HWND owner =
      CreateWindowExW(0, u"Owner", u"", WS_POPUP, 0, 0, 50, 50, nullptr, nullptr, nullptr, nullptr);
  script_.Hold();
  PostMessageW(owner, WM_APP, 0, 0);
  // The window is never shown, but hidden windows get WM_PAINT too.
  InvalidateRect(owner, nullptr, FALSE);
  dialog_->Show(owner);
  MSG message;
  // Show takes out only WM_PAINT, so the message posted before it must still be waiting.
  EXPECT_TRUE(PeekMessageW(&message, owner, WM_APP, WM_APP, PM_REMOVE));
  DestroyWindow(owner);
}

}  // namespace
}  // namespace compat
