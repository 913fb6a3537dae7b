// Where the program starts: configuration first, then the UI thread's context, then the title's
// application, all of it torn down again in the opposite order.
#include <objbase.h>
#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>
#include <orvane/core/log.h>
#include <orvane/core/log_config.h>
#include <orvane/ui/message_box.h>
#include <orvane/ui/win32_windowed_app_context.h>
#include <orvane/ui/windowed_app.h>
#include <shellapi.h>
#include <windows.h>

#include <exception>
#include <string>
#include <vector>

namespace orvane::ui {
namespace {

std::string ToUtf8(const WCHAR* text) {
  const int size = WideCharToMultiByte(CP_UTF8, 0, text, -1, nullptr, 0, nullptr, nullptr);
  std::string result(static_cast<size_t>(size), '\0');
  WideCharToMultiByte(CP_UTF8, 0, text, -1, result.data(), size, nullptr, nullptr);
  result.pop_back();  // the NUL
  return result;
}

// Sets the variables and returns the arguments that name none.
std::vector<std::string> ApplyCommandLine() {
  int count = 0;
  WCHAR** const wide = CommandLineToArgvW(GetCommandLineW(), &count);
  if (!wide) return {};
  std::vector<std::string> arguments;
  for (int i = 0; i < count; ++i) arguments.push_back(ToUtf8(wide[i]));
  LocalFree(wide);

  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  return cvar::Init(count, pointers.data());
}

class ComApartment {
 public:
  ComApartment() = default;
  ~ComApartment() {
    if (is_entered_) CoUninitialize();
  }
  ComApartment(const ComApartment&) = delete;
  ComApartment& operator=(const ComApartment&) = delete;

  bool Enter() {
    is_entered_ = SUCCEEDED(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED));
    return is_entered_;
  }

 private:
  bool is_entered_ = false;
};

void Report(const std::exception& error) {
  log::Critical(log::core_category(), "The program ends: {}", error.what());
  ShowSimpleMessageBox(SimpleMessageBoxType::kError, error.what());
}

int Run(HINSTANCE instance, int show_command) {
  const std::vector<std::string> positional_arguments = ApplyCommandLine();
  cvar::ApplyEnvironment();
  InitBootstrapLogging();

  ComApartment apartment;  // left when everything else is gone
  Win32WindowedAppContext context(instance, show_command);
  if (!context.Initialize()) return 1;
  const std::unique_ptr<WindowedApp> app = GetTitleAppCreator()(context);
  app->SetPositionalArguments(positional_arguments);
  if (!apartment.Enter()) return 1;

  int exit_code = 1;
  try {
    // An application may also have quit in there, and said how.
    if (app->OnInitialize() || context.HasQuitFromUIThread())
      exit_code = context.RunMainMessageLoop();
    context.ExecutePendingFunctionsFromUIThread(false);
  } catch (const std::exception& error) {
    Report(error);
    exit_code = 1;
  }
  app->OnDestroy();
  return exit_code;
}

}  // namespace
}  // namespace orvane::ui

int WINAPI wWinMain(HINSTANCE instance, HINSTANCE, LPWSTR, int show_command) {
  using namespace orvane;
  try {
    return ui::Run(instance, show_command);
  } catch (const std::exception& error) {
    ui::Report(error);
    return 1;
  }
}
