// Declares a configuration variable that another file defines (see cvar.h), for its readers:
//
//   ORVANE_CVAR_DECLARE(int32_t, log_max_files);
//
// Types: bool, int32_t, int64_t, uint32_t, uint64_t, double and std::string, of which readers get a
// copy.
#pragma once

#include <orvane/core/cvar_scalar.h>

#include <cstdint>
#include <string>
#include <type_traits>

namespace orvane::cvar {

template <typename T>
using Accessed = std::conditional_t<std::is_same_v<T, std::string>, std::string, Scalar<T>&>;

}  // namespace orvane::cvar

#define ORVANE_CVAR_DECLARE(Type, name)  \
  namespace cvars {                      \
  ::orvane::cvar::Accessed<Type> name(); \
  }                                      \
  static_assert(true, "takes a semicolon")
