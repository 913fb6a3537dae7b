// What stands behind ORVANE_CVAR: storage, registration and the text form of each type.
#include "cvar_registry.h"
#include "cvar_text.h"

#include <cstring>
#include <mutex>
#include <utility>

namespace orvane::cvar {
namespace {

// Guards the text of every variable, and is held only to copy one.
constinit std::mutex text_lock;

// Threads read numbers without a lock, so one that stays as it is is not written.
template <typename Number>
void Change(Number& value, Number parsed) {
  if (std::memcmp(&value, &parsed, sizeof value) != 0) value = parsed;
}

bool ParseInto(bool& value, std::string_view text) {
  Change(value, ParseBool(text));
  return true;
}
bool ParseInto(double& value, std::string_view text) {
  const std::optional<double> parsed = ParseDouble(text);
  if (parsed) Change(value, *parsed);
  return parsed.has_value();
}
template <typename Integer>
bool ParseInto(Integer& value, std::string_view text) {
  const std::optional<Integer> parsed = ParseInteger<Integer>(text);
  if (parsed) Change(value, *parsed);
  return parsed.has_value();
}
bool ParseInto(Text& value, std::string_view text) {
  value.set(text);
  return true;
}

std::string ToText(const bool& value) {
  return value ? "true" : "false";
}
std::string ToText(Text& value) {
  return value.get();
}
template <typename Number>
std::string ToText(const Number& value) {
  return std::to_string(value);
}

template <typename T>
FlagRegistrar DefineAs(FlagType type, const char* name, const char* category, const char* about,
                       T& value) {
  FlagEntry entry;
  entry.name = name;
  entry.type = type;
  entry.category = category;
  entry.description = about;
  entry.parse = [&value](std::string_view text) { return ParseInto(value, text); };
  entry.get = [&value] { return ToText(value); };
  entry.reset = [] {};
  entry.default_value = entry.get();
  return FlagRegistrar(std::move(entry));
}

// A variable that comes late has taken its value before it had its constraints.
void ApplySourcesAgain(const FlagEntry& entry) {
  if (entry.get() == entry.default_value) return;
  entry.parse(entry.default_value);
  ApplySourcesToLate(entry);
}

}  // namespace

FlagRegistrar Define(const char* name, const char* category, const char* about, bool& value) {
  return DefineAs(FlagType::Bool, name, category, about, value);
}
FlagRegistrar Define(const char* name, const char* category, const char* about, int32_t& value) {
  return DefineAs(FlagType::Int32, name, category, about, value);
}
FlagRegistrar Define(const char* name, const char* category, const char* about, int64_t& value) {
  return DefineAs(FlagType::Int64, name, category, about, value);
}
FlagRegistrar Define(const char* name, const char* category, const char* about, uint32_t& value) {
  return DefineAs(FlagType::UInt32, name, category, about, value);
}
FlagRegistrar Define(const char* name, const char* category, const char* about, uint64_t& value) {
  return DefineAs(FlagType::UInt64, name, category, about, value);
}
FlagRegistrar Define(const char* name, const char* category, const char* about, double& value) {
  return DefineAs(FlagType::Double, name, category, about, value);
}
FlagRegistrar Define(const char* name, const char* category, const char* about, Text& value) {
  return DefineAs(FlagType::String, name, category, about, value);
}

std::string& Text::value() {
  if (!value_) value_ = new std::string(initial_);
  return *value_;
}
std::string Text::get() {
  std::lock_guard guard(text_lock);
  return value();
}
void Text::set(std::string_view text) {
  std::lock_guard guard(text_lock);
  value() = text;
}

FlagRegistrar::FlagRegistrar(FlagEntry entry) {
  std::string name = entry.name;
  if (RegisterFlag(std::move(entry)).registered) name_ = std::move(name);
}
FlagRegistrar::FlagRegistrar(FlagRegistrar&& other) noexcept
    : name_(std::exchange(other.name_, {})) {}
FlagRegistrar::~FlagRegistrar() {
  if (!name_.empty()) UnregisterFlag(name_);
}

void FlagRegistrar::apply(const std::function<void(FlagEntry&)>& change) {
  if (name_.empty()) return;
  Registry& all = registry();
  std::lock_guard guard(all.lock);
  if (FlagEntry* entry = all.Find(name_)) change(*entry);
}
FlagRegistrar FlagRegistrar::range(double min, double max) && {
  apply([=](FlagEntry& entry) {
    entry.constraints.min = min;
    entry.constraints.max = max;
    ApplySourcesAgain(entry);
  });
  return std::move(*this);
}
FlagRegistrar FlagRegistrar::allowed(std::initializer_list<std::string> values) && {
  apply([=](FlagEntry& entry) {
    entry.constraints.allowed_values = values;
    ApplySourcesAgain(entry);
  });
  return std::move(*this);
}
FlagRegistrar FlagRegistrar::debug_only() && {
  apply([](FlagEntry& entry) { entry.debug_only = true; });
  return std::move(*this);
}
FlagRegistrar FlagRegistrar::lifecycle(Lifecycle lifecycle) && {
  apply([=](FlagEntry& entry) { entry.lifecycle = lifecycle; });
  return std::move(*this);
}

}  // namespace orvane::cvar
