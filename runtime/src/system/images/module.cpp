/*
 * Finds a module's sections and symbols by name or address. Each search goes through the list in
 * its stored order and gives the first match or null, so where records overlap the earlier one
 * decides.
 */
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/module.h>

#include <algorithm>

namespace orvane::runtime {
namespace {

template <typename Records, typename Predicate>
auto FindFirst(const Records& records, Predicate predicate) {
  const auto found = std::ranges::find_if(records, predicate);
  // Points into the list itself, so it is valid only while the record stays in place.
  return found == records.end() ? nullptr : &*found;
}

template <typename Record>
auto Holds(uint32_t address) {
  // One unsigned comparison checks both ends. For 0x100 bytes at 0x1000, address 0x0FFF wraps to
  // 0xFFFFFFFF and is outside, 0x10FF gives 0xFF and is inside. A record of size 0 holds no
  // address.
  return [address](const Record& record) { return address - record.address < record.size; };
}

}  // namespace

Module::Module(FunctionDispatcher* function_dispatcher)
    : function_dispatcher_(function_dispatcher),
      memory_(function_dispatcher ? function_dispatcher->memory() : nullptr) {}

const Section* Module::FindSectionByName(std::string_view name) const {
  return FindFirst(sections_, [&](const Section& section) { return section.name == name; });
}

const Section* Module::FindSectionByAddress(uint32_t address) const {
  return FindFirst(sections_, Holds<Section>(address));
}

bool Module::IsExecutableAddress(uint32_t address) const {
  const Section* section = FindSectionByAddress(address);
  return section && section->is_executable;
}

const Symbol* Module::FindSymbolByName(std::string_view name) const {
  return FindFirst(symbols_, [&](const Symbol& symbol) { return symbol.name == name; });
}

const Symbol* Module::FindSymbolByStartAddress(uint32_t address) const {
  return FindFirst(symbols_, [&](const Symbol& symbol) { return symbol.address == address; });
}

const Symbol* Module::FindSymbolByAddress(uint32_t address) const {
  return FindFirst(symbols_, Holds<Symbol>(address));
}

}  // namespace orvane::runtime
