// The configuration file: a TOML document whose keys are variables.
#include "cvar_registry.h"
#include "cvar_text.h"

#include <compat/folder_lock.h>
#include <fmt/format.h>
#include <orvane/core/cvar_sources.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/log.h>
#include <orvane/core/toml_file.h>

#include <algorithm>
#include <cstdio>
#include <exception>
#include <functional>
#include <map>
#include <optional>
#include <set>

namespace orvane::cvar {
namespace {

std::string FullKey(const std::string& prefix, const toml::key& key) {
  return prefix.empty() ? std::string(key.str()) : prefix + "_" + std::string(key.str());
}

// Calls function(full_key, value) for every value in the table and in the tables inside it.
template <typename Function>
void ForEachValue(const toml::table& table, const std::string& prefix, Function function) {
  for (const auto& [key, value] : table) {
    const std::string full_key = FullKey(prefix, key);
    if (const toml::table* inner = value.as_table()) {
      ForEachValue(*inner, full_key, function);
    } else {
      function(full_key, value);
    }
  }
}

// Values that belong in the file though no variable takes them: the levels of log categories, and
// what the launcher says to presenters that sharpen.
bool IsForOthers(std::string_view full_key, std::string_view text) {
  return full_key.starts_with("log_levels_") || full_key == "present_cas_additional_sharpness" ||
         (full_key == "present_effect" && text == "cas");
}

// Variables that register only once there is a window: the keys of its overlays.
bool ComesLate(std::string_view full_key) {
  return full_key.starts_with("bind_");
}

void Apply(const std::string& full_key, const toml::node& value) {
  const std::optional<std::string> text = ToText(value);
  if (!text) {
    log::Warn(log::core_category(), "Config: unsupported type for key '{}'", full_key);
    return;
  }
  if (IsForOthers(full_key, *text)) return;
  if (SetFlagByName(full_key, *text)) {
    log::Debug(log::core_category(), "Config: {} = {}", full_key, *text);
    return;
  }
  Registry& all = registry();
  std::lock_guard guard(all.lock);
  if (all.Find(full_key)) {
    log::Warn(log::core_category(), "Config: {} cannot be '{}'", full_key, *text);
    return;
  }
  all.unknown_keys.insert_or_assign(full_key, *text);
  if (!ComesLate(full_key)) log::Warn(log::core_category(), "Config: unknown cvar '{}'", full_key);
}

std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (c == '"' || c == '\\') {
      quoted += '\\';
      quoted += c;
    } else if (byte < 0x20 || byte == 0x7F) {
      quoted += fmt::format("\\u{:04X}", byte);
    } else {
      quoted += c;
    }
  }
  return quoted + '"';
}

template <typename Predicate>
std::string Serialize(Predicate wanted) {
  Registry& all = registry();
  std::lock_guard guard(all.lock);
  std::string lines;
  for (const FlagEntry& entry : all.entries) {
    if (!wanted(entry)) continue;
    const std::string value = entry.get();
    const std::string line = fmt::format("{} = {}\n", entry.name,
                                         entry.type == FlagType::String ? Quoted(value) : value);
    // One such line, say a folder's name that is not UTF-8, would make the whole file unreadable.
    if (!ParseToml(line).is_damaged()) {
      lines += line;
    } else {
      log::Warn(log::core_category(), "'{}' cannot be saved: its value is not valid text",
                entry.name);
    }
  }
  return lines;
}

using FileValues = std::map<std::string, std::string, std::less<>>;

// By the names of variables.
FileValues ValuesOf(const toml::table& table) {
  FileValues values;
  ForEachValue(table, "", [&](const std::string& full_key, const toml::node& value) {
    if (const auto text = ToText(value)) values.insert_or_assign(full_key, *text);
  });
  return values;
}

std::optional<std::string> Find(const FileValues& values, const std::string& name) {
  const auto found = values.find(name);
  return found == values.end() ? std::nullopt : std::optional(found->second);
}

using Names = std::set<std::string, std::less<>>;

// The variables that have changed in the file since this program last used it, but not here.
// Another copy of the program has saved them, or the user, and its next start is to find them so.
Names ChangedByOthers(const FileValues& values) {
  Names names;
  for (const auto& [name, known] : registry().known_values) {
    const FlagEntry* const entry = registry().Find(name);
    if (entry && entry->get() == known.here && Find(values, name) != known.in_file) {
      names.insert(name);
    }
  }
  return names;
}

void RememberValues(const FileValues& values, const Names& changed_by_others) {
  for (const FlagEntry& entry : registry().entries) {
    if (changed_by_others.contains(entry.name)) continue;
    registry().known_values[entry.name] = {Find(values, entry.name), entry.get()};
  }
}

// What the table holds beside variables, and those that are others'.
toml::table WithoutVariables(const toml::table& table, const std::string& prefix,
                             const Names& others) {
  toml::table rest;
  for (const auto& [key, value] : table) {
    const std::string full_key = FullKey(prefix, key);
    if (const toml::table* inner = value.as_table()) {
      toml::table inner_rest = WithoutVariables(*inner, full_key, others);
      if (!inner_rest.empty()) rest.insert(key, std::move(inner_rest));
    } else if (!registry().Find(full_key) || others.contains(full_key)) {
      rest.insert(key, value);
    }
  }
  return rest;
}

bool Holds(const FlagEntry& entry, const std::string& text) {
  const std::string value = entry.get();
  if (text == value) return true;
  return entry.type == FlagType::Double && ParseDouble(text) == ParseDouble(value);  // 60 for 60.0
}

// Whether loading the file would lead to the present values, so that there is nothing to save.
template <typename Predicate>
bool SaysAll(const FileValues& values, const Names& others, Predicate is_saved) {
  return std::ranges::all_of(registry().entries, [&](const FlagEntry& entry) {
    const auto text = Find(values, entry.name);
    return others.contains(entry.name) || (text ? Holds(entry, *text) : !is_saved(entry));
  });
}

bool Save(const std::filesystem::path& path, std::span<const std::string_view> also) {
  const compat::FolderLock other_copies(path.parent_path());
  Registry& all = registry();
  std::lock_guard guard(all.lock);
  const TomlDocument old = ReadTomlFile(path);
  if (old.state == TomlDocument::State::kUnreadable) {
    throw std::runtime_error("cannot read " + path.string());
  }
  const FileValues old_values = ValuesOf(old.table);
  const bool has_old = old.state == TomlDocument::State::kRead;
  const Names others = has_old ? ChangedByOthers(old_values) : Names();
  const auto is_saved = [&](const FlagEntry& entry) {
    return !others.contains(entry.name) && std::ranges::count(all.for_this_run, entry.name) == 0 &&
           (IsModified(entry) || std::ranges::count(also, entry.name) != 0);
  };
  if (SaysAll(old_values, others, is_saved)) {  // and a new file would lack the comments
    log::Debug(log::core_category(), "SaveConfig: no modified flags to save");
    RememberValues(old_values, others);
    return true;
  }

  toml::table rest = WithoutVariables(old.table, "", others);
  // A key cannot be both a value and a table.
  for (const FlagEntry& entry : all.entries) {
    if (is_saved(entry)) rest.erase(entry.name);
  }

  FileReplacement file(path);
  if (!file.is_open()) {
    log::Error(log::core_category(), "SaveConfig: failed to open {}", path.string());
    return false;
  }
  std::string text = Serialize(is_saved);
  if (!rest.empty()) text += FormatToml(rest);
  file.Write("# Auto-generated cvar configuration\n" + text);
  if (old.is_damaged()) file.KeepOldFile(".unreadable");
  if (!file.Commit()) throw std::runtime_error("cannot write " + path.string());
  RememberValues(ValuesOf(ParseToml(text).table), others);
  log::Info(log::core_category(), "Saved config to {}", path.string());
  return true;
}

// The log file is not open yet, and the user should know why all settings are at default.
std::string PrintProblem(const std::filesystem::path& path, const TomlDocument& document) {
  const std::string problem = document.error_line == 0
                                  ? document.error
                                  : fmt::format("line {}: {}", document.error_line, document.error);
  fmt::print(stderr, "The configuration {} is not used: {}\n", path.string(), problem);
  return problem;
}

}  // namespace

std::string ReportConfigError(const std::filesystem::path& path) {
  const TomlDocument document = ReadTomlFile(path);
  return document.is_damaged() ? PrintProblem(path, document) : "";
}

bool LoadConfig(const std::filesystem::path& path) {
  const TomlDocument document = ReadTomlFile(path);
  ForEachValue(document.table, "", Apply);
  {
    std::lock_guard guard(registry().lock);
    RememberValues(ValuesOf(document.table), {});  // also that there were none
  }
  if (document.state == TomlDocument::State::kMissing) {
    log::Debug(log::core_category(), "Config file not found: {}", path.string());
    return false;
  }
  if (document.is_damaged()) {
    log::Error(log::core_category(), "Failed to parse config {}: {}", path.string(),
               document.error);
    PrintProblem(path, document);
    return false;
  }
  log::Info(log::core_category(), "Loaded config from {}", path.string());
  return true;
}

std::string SerializeModifiedFlags() {
  return Serialize(IsModified);
}
std::string SerializeModifiedFlagsInCategory(std::string_view category) {
  return Serialize(
      [=](const FlagEntry& entry) { return entry.category == category && IsModified(entry); });
}

bool SaveConfig(const std::filesystem::path& path, std::span<const std::string_view> also) {
  try {
    return Save(path, also);
  } catch (const std::exception& error) {
    log::Error(log::core_category(), "SaveConfig: {}", error.what());
    return false;
  }
}

}  // namespace orvane::cvar
