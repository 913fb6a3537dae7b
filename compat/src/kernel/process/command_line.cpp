/*
 * Converts between a list of arguments and the single line of text that Windows programs expect.
 * GetCommandLineW reads the host's list and joins it once; CommandLineToArgvW splits such a line
 * again. Quote and TakeArgument are each other's inverse and must change together. The program's
 * name follows simpler rules of its own, in JoinArguments and TakeProgram.
 */
#include "command_line.h"

#include <errhandlingapi.h>
#include <libloaderapi.h>
#include <shellapi.h>
#include <stdio.h>
#include <winbase.h>
#include <winerror.h>

#include <cstring>

#include "kernel/text.h"

namespace compat {
namespace {

bool IsBlank(WCHAR unit) {
  return unit == u' ' || unit == u'\t';
}

// Backslashes count only in front of a quote: there each pair stands for one, and an odd one
// makes the quote an ordinary character.
std::u16string Quote(const std::u16string& argument) {
  if (!argument.empty() && argument.find_first_of(u" \t\"") == std::u16string::npos) {
    return argument;
  }
  std::u16string quoted = u"\"";
  size_t backslashes = 0;
  for (const WCHAR unit : argument) {
    // The backslashes before the quote are already written, so this doubles them and adds one for
    // the quote: \" becomes \\\".
    if (unit == u'"') quoted.append(backslashes + 1, u'\\');
    backslashes = unit == u'\\' ? backslashes + 1 : 0;
    quoted += unit;
  }
  // The closing quote comes next, so backslashes at the end are doubled too, or they would escape
  // it.
  quoted.append(backslashes, u'\\');
  return quoted + u'"';
}

// The program's own name knows no escapes: it ends at its closing quote or the first blank.
std::u16string TakeProgram(const WCHAR*& text) {
  std::u16string program;
  const bool quoted = *text == u'"';
  if (quoted) ++text;
  while (*text && (quoted ? *text != u'"' : !IsBlank(*text))) program += *text++;
  // Steps over the closing quote or the blank, but never past the terminating zero.
  if (*text) ++text;
  return program;
}

// Takes text up to the next blank outside quotes and leaves the pointer there. A quote that is
// never closed runs to the end of the line.
std::u16string TakeArgument(const WCHAR*& text) {
  std::u16string argument;
  bool quoted = false;
  while (*text && (quoted || !IsBlank(*text))) {
    size_t backslashes = 0;
    while (text[backslashes] == u'\\') ++backslashes;
    text += backslashes;
    const bool before_quote = *text == u'"';
    // Three backslashes and a quote give one backslash and a plain quote; four give two
    // backslashes, and the quote opens or closes a quoted part.
    argument.append(before_quote ? backslashes / 2 : backslashes, u'\\');
    if (before_quote && backslashes % 2 == 0) {
      quoted = !quoted;
      ++text;
    } else if (before_quote) {
      argument += *text++;
    } else if (backslashes == 0) {
      // After backslashes without a quote, the next unit is left to the loop's condition, as it
      // may be a blank that ends the argument.
      argument += *text++;
    }
  }
  return argument;
}

std::vector<std::u16string> OwnArguments() {
  std::vector<std::u16string> arguments;
  FILE* file = fopen("/proc/self/cmdline", "re");
  if (!file) return arguments;
  std::string argument;
  for (int c; (c = getc(file)) != EOF;) {
    if (c != 0) {
      argument += static_cast<char>(c);
      continue;
    }
    // The host ends each argument with a zero byte, so an empty argument is kept as an empty text.
    arguments.push_back(ToUtf16(argument));
    argument.clear();
  }
  fclose(file);
  return arguments;
}

}  // namespace

std::u16string JoinArguments(const std::vector<std::u16string>& arguments) {
  std::u16string line;
  for (const std::u16string& argument : arguments) {
    // An empty line marks the first argument. The program's name is always put in quotes, so the
    // line is not empty after it, even if the name is.
    if (!line.empty()) {
      line += u' ' + Quote(argument);
    } else {
      std::u16string program = argument;
      std::erase(program, u'"');  // there is no escape that would keep it from ending the name
      line = u'"' + program + u'"';
    }
  }
  return line;
}

LPWSTR SkipProgram(LPWSTR line) {
  const WCHAR* rest = line;
  TakeProgram(rest);
  while (IsBlank(*rest)) ++rest;
  return line + (rest - line);
}

}  // namespace compat

LPWSTR GetCommandLineW() {
  // Never freed, because callers keep the pointer.
  static std::u16string& line = *new std::u16string(compat::JoinArguments(compat::OwnArguments()));
  return line.data();
}

LPWSTR* CommandLineToArgvW(LPCWSTR text, int* count) {
  std::vector<std::u16string> arguments;
  if (*text) {
    arguments.push_back(compat::TakeProgram(text));
  } else {
    WCHAR path[32'768];
    arguments.emplace_back(path, GetModuleFileNameW(nullptr, path, 32'768));
  }
  while (true) {
    while (compat::IsBlank(*text)) ++text;
    if (!*text) break;
    arguments.push_back(compat::TakeArgument(text));
  }

  // One block: the pointers, then the texts.
  size_t size = (arguments.size() + 1) * sizeof(LPWSTR);
  for (const auto& argument : arguments) size += (argument.size() + 1) * sizeof(WCHAR);
  // The zeroed memory supplies the null pointer after the list and the zero after each text. The
  // caller frees everything with one call.
  auto* const list = static_cast<LPWSTR*>(GlobalAlloc(GMEM_ZEROINIT, size));
  if (!list) return nullptr;
  auto* next = reinterpret_cast<LPWSTR>(list + arguments.size() + 1);
  for (size_t i = 0; i < arguments.size(); ++i) {
    list[i] = next;
    next += arguments[i].copy(next, arguments[i].size()) + 1;
  }
  *count = static_cast<int>(arguments.size());
  return list;
}
