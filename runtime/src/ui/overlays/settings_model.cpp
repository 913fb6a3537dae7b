/*
 * Holds the rules behind the settings window as functions without state or ImGui: how categories
 * form a tree, which entries a filter lets through and which bindings clash.
 */
#include "ui/overlays/settings_model.h"

#include <orvane/core/cvar.h>
#include <orvane/platform/string.h>

#include <algorithm>

namespace orvane::ui {

CatNode BuildCategoryTree(std::span<const cvar::FlagEntry> entries) {
  CatNode root;
  for (const cvar::FlagEntry& entry : entries) {
    const std::string& category = entry.category;
    CatNode* node = &root;
    for (size_t start = 0; start < category.size();) {
      // "UI/Window" gives "UI" with end 2, then "Window" with end 9. Without min, npos + 1 would
      // wrap to 0 and the loop would start over.
      const size_t end = std::min(category.find('/', start), category.size());
      node = &node->children[category.substr(start, end - start)];
      node->path.assign(category, 0, end);
      start = end + 1;
    }
    // An entry without a category skips the loop and marks the root.
    node->has_entries = true;
  }
  return root;
}

bool IsWithinCategory(std::string_view category, std::string_view ancestor) {
  // The slash keeps "UIX" out of "UI"; it is looked at only when category is the longer one.
  return category.starts_with(ancestor) &&
         (category.size() == ancestor.size() || category[ancestor.size()] == '/');
}

bool PassesFilter(const cvar::FlagEntry& entry, std::string_view search,
                  std::string_view category) {
  if (search.empty()) return category.empty() || IsWithinCategory(entry.category, category);
  const std::string wanted = string::LowerAscii(search);
  return string::LowerAscii(entry.name).find(wanted) != std::string::npos ||
         entry.description.find(wanted) != std::string::npos;
}

bool IsKeyBinding(const cvar::FlagEntry& entry) {
  return IsWithinCategory(entry.category, "Input/Keybinds");
}

int CountRivalBindings(const cvar::FlagEntry& binding, std::span<const cvar::FlagEntry> entries) {
  const std::string key = binding.get();
  if (key.empty()) return 0;
  return static_cast<int>(std::ranges::count_if(entries, [&](const cvar::FlagEntry& other) {
    return IsKeyBinding(other) && other.name != binding.name && other.get() == key;
  }));
}

}  // namespace orvane::ui
