// How the settings overlay arranges and finds configuration variables, apart from how it looks.
#pragma once

#include <orvane/core/cvar.h>

#include <map>
#include <span>
#include <string>
#include <string_view>

namespace orvane::ui {

// One segment of the categories' paths.
struct CatNode {
  std::string path;          // from the root
  bool has_entries = false;  // of exactly this category
  std::map<std::string, CatNode> children;
};
CatNode BuildCategoryTree(std::span<const cvar::FlagEntry> entries);

// It is that category, or lies below it.
bool IsWithinCategory(std::string_view category, std::string_view ancestor);
// A search goes through all categories. Without one, no category means all.
bool PassesFilter(const cvar::FlagEntry& entry, std::string_view search, std::string_view category);

bool IsKeyBinding(const cvar::FlagEntry& entry);
// How many other bindings have the same key.
int CountRivalBindings(const cvar::FlagEntry& binding, std::span<const cvar::FlagEntry> entries);

}  // namespace orvane::ui
