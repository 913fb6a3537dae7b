// How the functions of a translated game become known to the dispatcher. To find out which
// translation misbehaves, developers keep functions from being registered:
//   ORV_SKIP_REGISTRATION_TOML         a file that lists them, one "0x82180078" on a line
//   ORV_ALLOW_REGISTRATION_ADDRESSES   those to keep all the same: "82180078, 0x82180090"
#pragma once

#include <orvane/ppc/image_info.h>
#include <orvane/system/function_dispatcher.h>

#include <cstdint>
#include <unordered_set>

namespace orvane::runtime {

// Takes the listed functions out of the table. The unit that holds it calls this before main.
void ApplyRegistrationSkipList(FuncMapping* func_mappings);

// The same for translated libraries, which register their functions themselves: passes on all but
// the listed ones.
class RegistrationFilter final : public IModuleRegistrar {
 public:
  explicit RegistrationFilter(IModuleRegistrar* registrar);
  bool SetFunction(uint32_t guest_address, PPCFunc* function) override;

 private:
  IModuleRegistrar* registrar_;
  std::unordered_set<uint32_t> skipped_;
};

// Makes the game's function table and registers its functions. A game with any function outside its
// code is refused.
bool RegisterImage(FunctionDispatcher& dispatcher, const PPCImageInfo& image_info);

}  // namespace orvane::runtime
