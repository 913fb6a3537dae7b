// What ORVANE_CVAR makes: storage, registration and the text form of each type.
#include "cvar_registry.h"
#include "cvar_text.h"

#include <mutex>
#include <utility>

namespace orvane::cvar {
namespace {

// Guards the text of every variable, and is held only to copy one.
constinit std::mutex text_lock;

// Takes every text: unlike its siblings it has no way to refuse, so a word that is no switch still
// overwrites the value with what ParseBool returns.
bool ParseInto(Scalar<bool>& value, std::string_view text) {
  value = ParseBool(text);
  return true;
}
// Text that is not a number returns false and leaves the old value in place.
bool ParseInto(Scalar<double>& value, std::string_view text) {
  const std::optional<double> parsed = ParseDouble(text);
  if (parsed) value = *parsed;
  return parsed.has_value();
}
template <typename Integer>
bool ParseInto(Scalar<Integer>& value, std::string_view text) {
  const std::optional<Integer> parsed = ParseInteger<Integer>(text);
  if (parsed) value = *parsed;
  return parsed.has_value();
}
bool ParseInto(Text& value, std::string_view text) {
  value.set(text);
  return true;
}

std::string ToText(const Scalar<bool>& value) {
  return value ? "true" : "false";
}
// Not const, because get() may have to allocate the string first.
std::string ToText(Text& value) {
  return value.get();
}
template <typename Number>
std::string ToText(const Scalar<Number>& value) {
  // Doubles come out with six decimals: 60 gives "60.000000" and 1e-7 gives "0.000000", so a
  // smaller difference from the default does not show in the text.
  return std::to_string(Number{value});
}

FlagType TypeOf(const Scalar<bool>&) {
  return FlagType::Bool;
}
FlagType TypeOf(const Scalar<int32_t>&) {
  return FlagType::Int32;
}
FlagType TypeOf(const Scalar<int64_t>&) {
  return FlagType::Int64;
}
FlagType TypeOf(const Scalar<uint32_t>&) {
  return FlagType::UInt32;
}
FlagType TypeOf(const Scalar<uint64_t>&) {
  return FlagType::UInt64;
}
FlagType TypeOf(const Scalar<double>&) {
  return FlagType::Double;
}
FlagType TypeOf(const Text&) {
  return FlagType::String;
}

// The closures keep a reference to the value, so it must outlive the registrar that is returned.
template <typename Value>
FlagRegistrar DefineValue(const char* name, const char* category, const char* about, Value& value) {
  FlagEntry entry;
  entry.name = name;
  entry.type = TypeOf(value);
  entry.category = category;
  entry.description = about;
  entry.parse = [&value](std::string_view text) { return ParseInto(value, text); };
  entry.get = [&value] { return ToText(value); };
  entry.reset = [] {};
  // Read before registration, which may already store what a source says; after that it would no
  // longer be the default.
  entry.default_value = entry.get();
  return FlagRegistrar(std::move(entry));
}

// A variable that comes late has taken its value before it had its constraints.
void ApplySourcesAgain(const FlagEntry& entry) {
  if (entry.get() == entry.default_value) return;
  // parse looks at no constraints, so this puts the default back whatever they are. With range(1,
  // 100), a default of 7 and 500 in the file, 500 is replaced by 7 and then refused.
  entry.parse(entry.default_value);
  ApplySourcesToLate(entry);
}

}  // namespace

template <typename T>
FlagRegistrar Define(const char* name, const char* category, const char* about, Scalar<T>& value) {
  return DefineValue(name, category, about, value);
}
// The template's body is visible only here, so a type that is missing from this list fails to
// link.
template FlagRegistrar Define(const char*, const char*, const char*, Scalar<bool>&);
template FlagRegistrar Define(const char*, const char*, const char*, Scalar<int32_t>&);
template FlagRegistrar Define(const char*, const char*, const char*, Scalar<int64_t>&);
template FlagRegistrar Define(const char*, const char*, const char*, Scalar<uint32_t>&);
template FlagRegistrar Define(const char*, const char*, const char*, Scalar<uint64_t>&);
template FlagRegistrar Define(const char*, const char*, const char*, Scalar<double>&);
FlagRegistrar Define(const char* name, const char* category, const char* about, Text& value) {
  return DefineValue(name, category, about, value);
}

// Call it with text_lock held, as get and set do, or two threads could both find no string and
// allocate one each.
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

// The name is copied before the entry is moved away. If registration is refused name_ stays empty,
// and then neither the destructor nor a constraint touches an entry of that name.
FlagRegistrar::FlagRegistrar(FlagEntry entry) {
  std::string name = entry.name;
  if (RegisterFlag(std::move(entry)).registered) name_ = std::move(name);
}
// Leaves the other name empty, so that only one of the two unregisters the variable.
FlagRegistrar::FlagRegistrar(FlagRegistrar&& other) noexcept
    : name_(std::exchange(other.name_, {})) {}
FlagRegistrar::~FlagRegistrar() {
  if (!name_.empty()) UnregisterFlag(name_);
}

// Runs the change under the registry's lock, since the entry lies in a vector that may move it.
// The lock is recursive, so the change may use the registry too.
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
    // Comes after the limits are stored, for the sources are to be judged by them.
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
// Only marks the entry: a value it took while registering stays.
FlagRegistrar FlagRegistrar::debug_only() && {
  apply([](FlagEntry& entry) { entry.debug_only = true; });
  return std::move(*this);
}
FlagRegistrar FlagRegistrar::lifecycle(Lifecycle lifecycle) && {
  apply([=](FlagEntry& entry) { entry.lifecycle = lifecycle; });
  return std::move(*this);
}

}  // namespace orvane::cvar
