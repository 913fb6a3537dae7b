/*
 * Pairs positional arguments with option names by index; earlier values are cleared, and arguments
 * beyond the last name are ignored.
 */
#include <orvane/ui/windowed_app.h>

#include <algorithm>

namespace orvane::ui {

void WindowedApp::SetPositionalArguments(const std::vector<std::string>& arguments) {
  positional_values_.clear();
  const size_t count = std::min(arguments.size(), positional_options_.size());
  for (size_t i = 0; i < count; ++i) positional_values_[positional_options_[i]] = arguments[i];
}

}  // namespace orvane::ui
