// Where a program written for Windows starts here.
#include <libloaderapi.h>
#include <pwd.h>
#include <unistd.h>
#include <winbase.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "kernel/process/command_line.h"
#include "user/display.h"

namespace {

// The configured one. What gethostname gives may come from the network, and change with it.
std::string HostName() {
  std::ifstream file("/etc/hostname");
  for (std::string word, comment; file >> word; std::getline(file, comment)) {
    if (!word.starts_with('#')) return word;
  }
  return {};
}

std::string AccountName() {
  const passwd* const account = getpwuid(getuid());
  return account ? account->pw_name : "";
}

// Programs tell PCs and users apart by variables that Windows always sets.
void SetUnlessSet(const char* variable, std::string (*find_value)()) {
  if (const char* const given = std::getenv(variable); given && *given) return;
  if (const std::string value = find_value(); !value.empty()) setenv(variable, value.c_str(), true);
}

}  // namespace

int main() {
  constexpr int kShowDefault = 10;
  SetUnlessSet("COMPUTERNAME", HostName);
  SetUnlessSet("USERNAME", AccountName);
  LPWSTR const arguments = compat::SkipProgram(GetCommandLineW());
  const int exit_code = wWinMain(GetModuleHandleW(nullptr), nullptr, arguments, kShowDefault);
  if (!compat::display().IsLost()) return exit_code;
  // To the program that looked as if its user had closed the window.
  std::fputs("The program has lost its connection to the X server, and ended\n", stderr);
  return EXIT_FAILURE;
}
