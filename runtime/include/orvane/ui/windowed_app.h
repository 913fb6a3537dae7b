// An application with windows. The program's entry makes it through the title's factory and calls
// its hooks, all on the UI thread.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::ui {

class WindowedAppContext;

class WindowedApp {
 public:
  virtual ~WindowedApp() = default;
  WindowedApp(const WindowedApp&) = delete;
  WindowedApp& operator=(const WindowedApp&) = delete;

  // False when the application cannot start; the program then ends with exit code 1.
  virtual bool OnInitialize() = 0;
  // Always called when OnInitialize was.
  virtual void OnDestroy() {}

  WindowedAppContext& app_context() const { return app_context_; }
  const std::string& name() const { return name_; }
  const std::string& usage() const { return usage_; }

  // Gives the declared positional options their values, in order. What is left over on either side
  // is ignored.
  void SetPositionalArguments(const std::vector<std::string>& arguments);
  const std::map<std::string, std::string>& positional_values() const { return positional_values_; }

 protected:
  WindowedApp(WindowedAppContext& app_context, std::string_view name, std::string_view usage)
      : app_context_(app_context), name_(name), usage_(usage) {}

  void AddPositionalOption(std::string_view name) { positional_options_.emplace_back(name); }

 private:
  WindowedAppContext& app_context_;
  std::string name_;
  std::string usage_;
  std::vector<std::string> positional_options_;
  std::map<std::string, std::string> positional_values_;
};

using AppCreator = std::unique_ptr<WindowedApp> (*)(WindowedAppContext& app_context);
// The title defines this.
AppCreator GetTitleAppCreator();

}  // namespace orvane::ui
