// Configuration variables: named, typed settings with a category, a description and a default.
//
// A variable is defined at file scope, outside every namespace, in the source that uses it:
//
//   ORVANE_CVAR(int32_t, log_max_files, 20, "Log", "Max number of rotated log files to keep")
//       .range(1, 100)
//       .lifecycle(orvane::cvar::Lifecycle::InitOnly);
//
// and read through its accessor, from any thread: cvars::log_max_files(). Another file declares
// it with the macro of cvar_declare.h.
//
// Variables register themselves before main. Everything else sets them by name, as text, through
// the functions below; all of them may be called from any thread.
#pragma once

#include <orvane/core/cvar_declare.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace orvane::cvar {

enum class FlagType : int32_t {
  Bool,
  Int32,
  Int64,
  UInt32,
  UInt64,
  Double,
  String,
  Button,  // holds no value: the settings overlay shows a button that runs `reset`
};

enum class Lifecycle : int32_t {
  InitOnly,         // refused once FinalizeInit has run
  Live,             // takes effect at once
  RequiresRestart,  // accepted, and listed by GetPendingRestartFlags
};

struct FlagConstraints {
  std::optional<double> min;
  std::optional<double> max;
  std::vector<std::string> allowed_values;  // empty: any
  std::function<bool(std::string_view value)> validator;
};

struct FlagEntry {
  std::string name;
  FlagType type{};
  std::string category;
  std::string description;
  std::function<bool(std::string_view text)> parse;  // stores the value, or refuses the text
  std::function<std::string()> get;
  std::function<void()> reset;
  Lifecycle lifecycle = Lifecycle::Live;
  FlagConstraints constraints;
  std::string default_value;  // as `get` writes it
  bool debug_only = false;
};

// Keeps a variable registered as long as it lives.
class FlagRegistrar {
 public:
  explicit FlagRegistrar(FlagEntry entry);
  FlagRegistrar(FlagRegistrar&& other) noexcept;
  FlagRegistrar& operator=(FlagRegistrar&&) = delete;
  ~FlagRegistrar();

  FlagRegistrar range(double min, double max) &&;
  FlagRegistrar allowed(std::initializer_list<std::string> values) &&;
  FlagRegistrar debug_only() &&;
  FlagRegistrar lifecycle(Lifecycle lifecycle) &&;

  // Changes the entry under the registry's lock; does nothing when registration was refused.
  void apply(const std::function<void(FlagEntry&)>& change);

 private:
  std::string name_;  // empty when registration was refused or the registrar was moved from
};

struct Registration {
  size_t position;
  bool registered;
};
Registration RegisterFlag(FlagEntry entry);
void UnregisterFlag(std::string_view name);

// Checks the text against lifecycle and constraints, stores it and runs the change callbacks.
bool SetFlagByName(std::string_view name, std::string_view value);

// The value as text, or read as a number; empty, false or 0 for an unknown name.
std::string GetFlagValue(std::string_view name);
bool GetFlagBool(std::string_view name);
int32_t GetFlagInt32(std::string_view name);
int64_t GetFlagInt64(std::string_view name);
uint32_t GetFlagUInt32(std::string_view name);
uint64_t GetFlagUInt64(std::string_view name);
double GetFlagDouble(std::string_view name);
std::string GetFlagString(std::string_view name);

// Valid until the next registration or removal, so for good once main runs.
const FlagEntry* FindFlag(std::string_view name);
const std::vector<FlagEntry>& GetFlagEntries();

// Sorted by name.
std::vector<std::string> ListFlags();
std::vector<std::string> ListFlagsInCategory(std::string_view category);
std::vector<std::string> ListFlagsWithLifecycle(Lifecycle lifecycle);

bool IsFlagModified(std::string_view name);
std::vector<std::string> GetModifiedFlags();

// Back to the default, without constraints, callbacks or a note in the pending-restart list.
void ResetFlag(std::string_view name);
void ResetAllFlags();

// Called with the registry locked, on the thread that set the variable; may use the registry.
using ChangeCallback = std::function<void(std::string_view name, std::string_view value)>;
void AddChangeCallback(std::string_view name, ChangeCallback callback);
void RemoveChangeCallbacks(std::string_view name);

std::vector<std::string> GetPendingRestartFlags();
void ClearPendingRestartFlags();

// From here on init-only variables are refused, except while an InitOverrideScope lives.
void FinalizeInit();
bool IsInitFinalized();

class InitOverrideScope {
 public:
  InitOverrideScope();
  ~InitOverrideScope();
  InitOverrideScope(const InitOverrideScope&) = delete;
  InitOverrideScope& operator=(const InitOverrideScope&) = delete;
};

void ResetToInitialState();

// The value of a text variable, which may be replaced while others read it.
class Text {
 public:
  constexpr explicit Text(const char* initial) : initial_(initial) {}
  std::string get();
  void set(std::string_view value);

 private:
  std::string& value();
  const char* initial_;
  std::string* value_ = nullptr;  // lives until the process ends, like the threads that read it
};

template <typename T>
using Storage = std::conditional_t<std::is_same_v<T, std::string>, Text, Scalar<T>>;

template <typename T>
Scalar<T>& Access(Scalar<T>& value) {
  return value;
}
inline std::string Access(Text& text) {
  return text.get();
}

template <typename T>
FlagRegistrar Define(const char* name, const char* category, const char* about, Scalar<T>& value);
FlagRegistrar Define(const char* name, const char* category, const char* about, Text& value);

}  // namespace orvane::cvar

#define ORVANE_CVAR(Type, name, initial, category, description)         \
  namespace cvars {                                                     \
  static constinit ::orvane::cvar::Storage<Type> name##_value{initial}; \
  ::orvane::cvar::Accessed<Type> name() {                               \
    return ::orvane::cvar::Access(name##_value);                        \
  }                                                                     \
  }                                                                     \
  static const ::orvane::cvar::FlagRegistrar name##_registrar =         \
      ::orvane::cvar::Define(#name, category, description, ::cvars::name##_value)
