#include <fmt/format.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/toml_file.h>

#include <algorithm>
#include <functional>
#include <sstream>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

namespace orvane {
namespace {

// Both for the parts of a key and for open brackets. Their product bounds the library's recursion.
constexpr int kDeepest = 32;

// Where the string ends that starts here. For a string without an end the answer does not matter:
// the library stops there.
size_t SkipString(std::string_view text, size_t start) {
  const char quote = text[start];
  const std::string_view three = quote == '"' ? R"(""")" : "'''";
  const std::string_view fence = text.substr(start).starts_with(three) ? three : three.substr(2);
  for (size_t at = start + fence.size(); at < text.size(); ++at) {
    if (quote == '"' && text[at] == '\\') {
      ++at;
    } else if (text.substr(at).starts_with(fence)) {
      if (fence != three) return at + 1;
      // Up to two quotes of the content may come right before the closing three.
      const std::string_view quotes = text.substr(at, 5);
      return at + std::min(quotes.find_first_not_of(quote), quotes.size());
    }
  }
  return text.size();
}

// The offset at which the document gets too deep, or npos.
size_t FindExcessiveDepth(std::string_view text) {
  int dots = 0;
  int brackets = 0;
  for (size_t at = 0; at < text.size();) {
    const char c = text[at];
    if (c == '.') ++dots;
    if (c == '=' || c == ',' || c == '\n') dots = 0;
    if (c == '[' || c == '{') ++brackets;
    if (c == ']' || c == '}') --brackets;
    if (dots >= kDeepest || brackets > kDeepest) return at;
    at = c == '"' || c == '\'' ? SkipString(text, at) : c == '#' ? text.find('\n', at) : at + 1;
  }
  return std::string_view::npos;
}

std::string Print(const toml::table& table) {
  constexpr toml::format_flags kFlags =
      toml::toml_formatter::default_flags &
      ~(toml::format_flags::allow_literal_strings | toml::format_flags::allow_multi_line_strings);
  std::ostringstream text;
  text << toml::toml_formatter(table, kFlags) << '\n';
  return std::move(text).str();
}

// Adds the mark to every key in which the library overlooks a character that needs quotes.
void MarkOverlookedKeys(toml::node& node, std::string_view mark) {
  if (toml::array* const array = node.as_array()) {
    for (toml::node& element : *array) MarkOverlookedKeys(element, mark);
  }
  toml::table* const table = node.as_table();
  if (!table) return;
  std::vector<std::string> overlooked;
  for (auto&& [key, value] : *table) {
    MarkOverlookedKeys(value, mark);
    if (key.str().find_first_of("'\t\n") != std::string_view::npos) overlooked.emplace_back(key);
  }
  for (const std::string& key : overlooked) {
    table->insert(key + std::string(mark), std::move(*table->get(key)));
    table->erase(key);
  }
}

}  // namespace

TomlDocument ParseToml(std::string_view text) {
  if (const size_t at = FindExcessiveDepth(text); at != std::string_view::npos) {
    return {.state = TomlDocument::State::kInvalid,
            .error = "The document is nested too deeply",
            .error_line = 1 + static_cast<uint32_t>(std::ranges::count(text.substr(0, at), '\n'))};
  }
  try {
    return {.state = TomlDocument::State::kRead, .table = toml::parse(text)};
  } catch (const toml::parse_error& error) {
    return {.state = TomlDocument::State::kInvalid,
            .error = std::string(error.description()),
            .error_line = error.source().begin.line};
  }
}

TomlDocument ReadTomlFile(const std::filesystem::path& path) {
  std::error_code unreachable;  // which reading the file will report
  if (!std::filesystem::exists(path, unreachable) && !unreachable) return {};
  std::string error;
  const std::optional<std::string> text = ReadWholeFile(path, &error);
  if (!text) return {.state = TomlDocument::State::kUnreadable, .error = error};
  return ParseToml(*text);
}

std::optional<std::string> ToText(const toml::node& value) {
  if (const auto* boolean = value.as_boolean()) return boolean->get() ? "true" : "false";
  if (const auto* integer = value.as_integer()) return std::to_string(integer->get());
  if (const auto* number = value.as_floating_point()) return std::to_string(number->get());
  if (const auto* text = value.as_string()) return text->get();
  return std::nullopt;
}

std::string FormatToml(const toml::table& table) {
  // The library writes the key "it's" without its quotes. It quotes whatever holds a blank, so such
  // keys get a mark that has one and is nowhere else, and lose it again.
  const std::string text = Print(table);
  std::string mark;
  do {
    mark = fmt::format(" {:x}", std::hash<std::string>()(text + mark));
  } while (text.find(mark) != text.npos);
  toml::table marked = table;
  MarkOverlookedKeys(marked, mark);
  const std::string marked_text = Print(marked);
  std::string result;
  size_t at = 0;
  for (size_t end; (end = marked_text.find(mark, at)) != mark.npos; at = end + mark.size()) {
    result.append(marked_text, at, end - at);
  }
  return result.append(marked_text, at);
}

std::string SaveTomlFile(const std::filesystem::path& path, const toml::table& table,
                         const TomlSaveOptions& options) {
  std::string text(options.first_line);
  if (!text.empty()) text += '\n';
  text += FormatToml(table);
  if (const TomlDocument check = ParseToml(text); check.is_damaged()) return check.error;

  FileReplacement file(path);
  file.Write(text);
  if (options.keep_old_file) file.KeepOldFile(options.kept_suffix);
  return file.Commit() ? std::string() : file.error();
}

}  // namespace orvane
