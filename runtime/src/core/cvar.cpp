/*
 * Keeps the program's flags in one registry: the entries in a vector, and an index from each name
 * to its position there. SetFlagByName is the full way to change a flag, through lifecycle,
 * constraints, parsing, restart list and callbacks. Resets and SetForThisRun go straight to the
 * entry's `parse`. The lock is recursive because functions here call each other while they hold
 * it, as RegisterFlag does when it reaches SetFlagByName for a flag that a loaded file already
 * named.
 */
#include "cvar_registry.h"
#include "cvar_text.h"

#include <orvane/core/log.h>

#include <algorithm>
#include <utility>

namespace orvane::cvar {
namespace {

using Guard = std::lock_guard<std::recursive_mutex>;

// What the range of the variable is compared with; nothing when the text is not of its type.
std::optional<double> NumberForRange(FlagType type, std::string_view text) {
  switch (type) {
    case FlagType::Double:
      return ParseDouble(text);
    case FlagType::Int32:
    case FlagType::Int64:
    case FlagType::UInt32:
    case FlagType::UInt64:
      if (const auto number = ParseInteger<int64_t>(text)) return static_cast<double>(*number);
      return std::nullopt;
    default:
      // Other types count as 0 if they are given a range.
      return 0.0;
  }
}

bool ValidateConstraints(const FlagEntry& entry, std::string_view value) {
  const FlagConstraints& constraints = entry.constraints;
  if (constraints.min || constraints.max) {
    // Text that is not a number fails here without a message of its own, unlike the other
    // refusals.
    const std::optional<double> number = NumberForRange(entry.type, value);
    if (!number) return false;
    // Written so that what is not a number fails.
    if (constraints.min && !(*number >= *constraints.min)) {
      log::Warn(log::core_category(), "Flag '{}': value {} below min ({})", entry.name, value,
                *constraints.min);
      return false;
    }
    if (constraints.max && !(*number <= *constraints.max)) {
      log::Warn(log::core_category(), "Flag '{}': value {} exceeds max ({})", entry.name, value,
                *constraints.max);
      return false;
    }
  }
  const auto& allowed = constraints.allowed_values;
  if (!allowed.empty() && std::find(allowed.begin(), allowed.end(), value) == allowed.end()) {
    log::Warn(log::core_category(), "Flag '{}': '{}' not in allowed values", entry.name, value);
    return false;
  }
  if (constraints.validator && !constraints.validator(value)) {
    log::Warn(log::core_category(), "Flag '{}': custom validation failed for '{}'", entry.name,
              value);
    return false;
  }
  return true;
}

template <typename Predicate>
std::vector<std::string> SortedNames(Predicate wanted) {
  Registry& all = registry();
  Guard guard(all.lock);
  std::vector<std::string> names;
  // Goes by the index and not the entries, so the names come in its order and not in that of
  // registration.
  for (const auto& [name, position] : all.index) {
    if (wanted(all.entries[position])) names.push_back(name);
  }
  return names;
}

}  // namespace

Registry& registry() {
  // Made on first use, so flags can register while static objects are still being set up. It is
  // never destroyed, so code that runs at exit can still reach it.
  static Registry& instance = *new Registry;
  return instance;
}

// Takes no lock, so the caller should hold it. The pointer leads into the vector of entries and
// may dangle once a flag is added or removed.
FlagEntry* Registry::Find(std::string_view name) {
  const auto found = index.find(name);
  return found == index.end() ? nullptr : &entries[found->second];
}

// Skips constraints, lifecycle and callbacks. The name stays on the `for_this_run` list until the
// flag is set by name, reset or unregistered.
bool SetForThisRun(const FlagEntry& variable, std::string_view text) {
  if (!variable.parse(text)) return false;
  registry().for_this_run.push_back(variable.name);
  return true;
}

// Gives a flag that registers late what came before it: arguments nobody knew, the environment,
// and a key from the file. The entry must already be in the index, since SetFlagByName looks it up
// there.
void ApplySourcesToLate(const FlagEntry& variable) {
  Registry& all = registry();
  if (!all.unknown_arguments.empty()) ApplyArguments(all.unknown_arguments, {&variable, 1});
  if (all.reads_environment) ApplyEnvironmentTo(variable);
  std::optional<std::string> in_file;
  if (const auto found = all.unknown_keys.find(variable.name); found != all.unknown_keys.end()) {
    in_file = found->second;
    SetFlagByName(variable.name, *in_file);
  }
  const bool has_loaded_file = !all.known_values.empty();
  // Taken after the steps above, so it pairs the file's text, or none, with the value that the
  // flag ended up with.
  if (has_loaded_file) all.known_values[variable.name] = {in_file, variable.get()};
}

Registration RegisterFlag(FlagEntry entry) {
  Registry& all = registry();
  Guard guard(all.lock);
  const size_t position = all.entries.size();
  // Looks for the name and claims it in one step. The index refers to the slot that `push_back`
  // fills below, so nothing may add an entry in between.
  if (!all.index.try_emplace(entry.name, position).second) {
    log::Error(log::core_category(),
               "cvar: duplicate registration of '{}'; second registration ignored", entry.name);
    return {0, false};
  }
  all.entries.push_back(std::move(entry));
  ApplySourcesToLate(all.entries.back());
  return {position, true};
}

void UnregisterFlag(std::string_view name) {
  Registry& all = registry();
  Guard guard(all.lock);
  const auto found = all.index.find(name);
  if (found == all.index.end()) return;
  const size_t removed = found->second;
  // The name may be a view of the entry's own.
  const std::string key = found->first;
  all.index.erase(found);
  all.entries.erase(all.entries.begin() + static_cast<ptrdiff_t>(removed));
  // The entries behind the gap have moved down by one: when position 2 goes, 3 becomes 2 and 4
  // becomes 3. Without this, the index would lead to the wrong flags.
  for (auto& [other, position] : all.index) {
    if (position > removed) --position;
  }
  all.callbacks.erase(key);
  std::erase(all.pending_restart, key);
  std::erase(all.for_this_run, key);
}

// False when the flag is unknown, locked after initialization, or given text that its constraints
// or its type refuse. In those cases neither the lists nor the callbacks are touched.
bool SetFlagByName(std::string_view name, std::string_view value) {
  Registry& all = registry();
  Guard guard(all.lock);
  const FlagEntry* entry = all.Find(name);
  if (!entry) return false;
  if (entry->lifecycle == Lifecycle::InitOnly && all.finalized && !all.init_override) {
    log::Warn(log::core_category(), "Cannot modify init-only flag '{}' after initialization", name);
    return false;
  }
  // `parse` stores the value, so the constraints have to be checked before it.
  if (!ValidateConstraints(*entry, value) || !entry->parse(value)) return false;

  std::erase(all.for_this_run, name);
  // The name goes on the list once, however often the flag is set.
  if (entry->lifecycle == Lifecycle::RequiresRestart &&
      std::find(all.pending_restart.begin(), all.pending_restart.end(), name) ==
          all.pending_restart.end()) {
    all.pending_restart.emplace_back(name);
  }
  if (const auto found = all.callbacks.find(name); found != all.callbacks.end()) {
    // A copy: a callback may add or remove callbacks.
    for (const ChangeCallback& callback : std::vector(found->second)) callback(name, value);
  }
  return true;
}

std::string GetFlagValue(std::string_view name) {
  Registry& all = registry();
  Guard guard(all.lock);
  const FlagEntry* entry = all.Find(name);
  // An unknown flag gives the same empty text as a flag whose value is empty. FindFlag tells them
  // apart.
  return entry ? entry->get() : std::string();
}

bool GetFlagBool(std::string_view name) {
  return ParseBool(GetFlagValue(name));
}
// The getters for numbers go through the text of the value, whatever type the flag has, and give 0
// for text that does not parse.
int32_t GetFlagInt32(std::string_view name) {
  return ParseInteger<int32_t>(GetFlagValue(name)).value_or(0);
}
int64_t GetFlagInt64(std::string_view name) {
  return ParseInteger<int64_t>(GetFlagValue(name)).value_or(0);
}
uint32_t GetFlagUInt32(std::string_view name) {
  return ParseInteger<uint32_t>(GetFlagValue(name)).value_or(0);
}
uint64_t GetFlagUInt64(std::string_view name) {
  return ParseInteger<uint64_t>(GetFlagValue(name)).value_or(0);
}
double GetFlagDouble(std::string_view name) {
  return ParseDouble(GetFlagValue(name)).value_or(0);
}
std::string GetFlagString(std::string_view name) {
  return GetFlagValue(name);
}

// The lock is released on return, but the pointer still leads into the vector: use it before
// another flag is registered or removed.
const FlagEntry* FindFlag(std::string_view name) {
  Registry& all = registry();
  Guard guard(all.lock);
  return all.Find(name);
}

const std::vector<FlagEntry>& GetFlagEntries() {
  return registry().entries;
}

std::vector<std::string> ListFlags() {
  return SortedNames([](const FlagEntry&) { return true; });
}
std::vector<std::string> ListFlagsInCategory(std::string_view category) {
  return SortedNames([=](const FlagEntry& entry) { return entry.category == category; });
}
std::vector<std::string> ListFlagsWithLifecycle(Lifecycle lifecycle) {
  return SortedNames([=](const FlagEntry& entry) { return entry.lifecycle == lifecycle; });
}

bool IsFlagModified(std::string_view name) {
  Registry& all = registry();
  Guard guard(all.lock);
  const FlagEntry* entry = all.Find(name);
  return entry && IsModified(*entry);
}

std::vector<std::string> GetModifiedFlags() {
  Registry& all = registry();
  Guard guard(all.lock);
  std::vector<std::string> names;
  for (const FlagEntry& entry : all.entries) {
    if (IsModified(entry)) names.push_back(entry.name);
  }
  return names;
}

// Puts back the default without a look at the lifecycle, so it also works on init-only flags after
// initialization. Callbacks are not told, and a pending restart stays on its list.
void ResetFlag(std::string_view name) {
  Registry& all = registry();
  Guard guard(all.lock);
  if (const FlagEntry* entry = all.Find(name)) entry->parse(entry->default_value);
  std::erase(all.for_this_run, name);
}

void ResetAllFlags() {
  Registry& all = registry();
  Guard guard(all.lock);
  for (const FlagEntry& entry : all.entries) entry.parse(entry.default_value);
  all.for_this_run.clear();
}

void AddChangeCallback(std::string_view name, ChangeCallback callback) {
  Registry& all = registry();
  Guard guard(all.lock);
  // The flag need not exist yet: callbacks are kept by name and wait for it.
  all.callbacks[std::string(name)].push_back(std::move(callback));
}

void RemoveChangeCallbacks(std::string_view name) {
  Registry& all = registry();
  Guard guard(all.lock);
  const auto found = all.callbacks.find(name);
  if (found != all.callbacks.end()) all.callbacks.erase(found);
}

std::vector<std::string> GetPendingRestartFlags() {
  Registry& all = registry();
  Guard guard(all.lock);
  return all.pending_restart;
}

void ClearPendingRestartFlags() {
  Registry& all = registry();
  Guard guard(all.lock);
  all.pending_restart.clear();
}

void FinalizeInit() {
  // From here on SetFlagByName refuses init-only flags, except within an InitOverrideScope.
  registry().finalized = true;
  log::Debug(log::core_category(), "cvar: initialization finalized");
}
bool IsInitFinalized() {
  return registry().finalized;
}

InitOverrideScope::InitOverrideScope() {
  // One switch serves all scopes, so the first to end turns it off.
  registry().init_override = true;
}
InitOverrideScope::~InitOverrideScope() {
  registry().init_override = false;
}

void ResetToInitialState() {
  Registry& all = registry();
  Guard guard(all.lock);
  // Takes the lock a second time on this thread, which a plain mutex would not allow.
  ResetAllFlags();
  ClearPendingRestartFlags();
  // An empty map also means that no file is loaded, so flags that register later are not recorded
  // in it. The flags themselves and their callbacks stay registered.
  all.known_values.clear();
  all.finalized = false;
}

}  // namespace orvane::cvar
