// Where a program written for Windows starts here.
#include <libloaderapi.h>
#include <winbase.h>

#include "kernel/process/command_line.h"

int main() {
  constexpr int kShowDefault = 10;
  LPWSTR const arguments = compat::SkipProgram(GetCommandLineW());
  return wWinMain(GetModuleHandleW(nullptr), nullptr, arguments, kShowDefault);
}
