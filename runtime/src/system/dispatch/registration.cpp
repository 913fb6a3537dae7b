/*
 * Enters translated functions into the dispatcher and leaves out those that a text file names.
 * ApplyRegistrationSkipList edits a mapping table in place by clearing host functions, and
 * RegisterImage later passes over the cleared entries, so it has to run first to have an effect.
 * RegistrationFilter does the same for code that registers through an IModuleRegistrar. The file's
 * path and the exceptions to it come from environment variables.
 */
#include <orvane/core/log.h>
#include <orvane/system/registration.h>

#include <charconv>
#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>
#include <system_error>

namespace orvane::runtime {
namespace {

using AddressSet = std::unordered_set<uint32_t>;

// The first quoted address of each line.
AddressSet ReadSkipList() {
  AddressSet addresses;
  const char* const path = std::getenv("ORV_SKIP_REGISTRATION_TOML");
  if (!path || !*path) return addresses;
  constexpr std::string_view kOpening = "\"0x";
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    const size_t opening = line.find(kOpening);
    if (opening == std::string::npos) continue;
    // substr cuts off at the end of the line, so a short line gives fewer than eight characters
    // and is refused below.
    const std::string_view digits = std::string_view(line).substr(opening + kOpening.size(), 8);
    const char* const end = digits.data() + digits.size();
    uint32_t address = 0;
    // All eight characters must be hexadecimal digits. In "0x8218007" the eighth is the closing
    // quote, where parsing stops early, and the line is ignored. Eight digits cannot overflow 32
    // bits.
    if (digits.size() == 8 && std::from_chars(digits.data(), end, address, 16).ptr == end) {
      addresses.insert(address);
    }
  }
  return addresses;
}

// Up to the first entry that is not an address.
AddressSet ReadAllowList() {
  AddressSet addresses;
  const char* const variable = std::getenv("ORV_ALLOW_REGISTRATION_ADDRESSES");
  std::string_view rest = variable ? variable : "";
  for (;;) {
    // Without a further entry the search returns npos, which is clamped to the length. The rest is
    // then empty, from_chars fails and the loop ends.
    rest.remove_prefix(std::min(rest.find_first_not_of(" ,;"), rest.size()));
    if (rest.starts_with("0x") || rest.starts_with("0X")) rest.remove_prefix(2);
    uint32_t address = 0;
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), address, 16);
    // Ends at text that is no number and also at one beyond 32 bits. Addresses read so far are
    // kept; everything behind is ignored.
    if (error != std::errc{}) return addresses;
    addresses.insert(address);
    rest.remove_prefix(static_cast<size_t>(end - rest.data()));
  }
}

}  // namespace

// The table must end with an entry whose guest address is 0. Skipped entries keep their address,
// since a zero there would cut the table short.
void ApplyRegistrationSkipList(FuncMapping* func_mappings) {
  const AddressSet skipped = ReadSkipList();
  if (skipped.empty()) return;
  const AddressSet allowed = ReadAllowList();
  for (FuncMapping* mapping = func_mappings; mapping->guest_address != 0; ++mapping) {
    const auto address = static_cast<uint32_t>(mapping->guest_address);
    if (skipped.contains(address) && !allowed.contains(address)) mapping->host_function = nullptr;
  }
}

// Reads the file once, here, and does not consult the list of exceptions. The registrar is kept as
// a pointer and must outlive the filter.
RegistrationFilter::RegistrationFilter(IModuleRegistrar* registrar)
    : registrar_(registrar), skipped_(ReadSkipList()) {}

bool RegistrationFilter::SetFunction(uint32_t guest_address, PPCFunc* function) {
  // A skipped address counts as success, so the library being registered does not take it for a
  // refusal.
  return skipped_.contains(guest_address) || registrar_->SetFunction(guest_address, function);
}

// When entries are rejected, the function table and the functions accepted before stay in place; a
// caller that gives up has to destroy the table itself.
bool RegisterImage(FunctionDispatcher& dispatcher, const PPCImageInfo& image_info) {
  const uint32_t code_end = image_info.code_base + image_info.code_size;
  const uint32_t image_end = image_info.image_base + image_info.image_size;
  if (!dispatcher.InitializeFunctionTable(image_info.code_base, image_info.code_size,
                                          image_info.image_base, image_info.image_size,
                                          /*is_entrypoint=*/true)) {
    log::Error(log::sys_category(), "Failed to initialize function table");
    return false;
  }
  if (const FuncMapping* mapping = image_info.func_mappings) {
    uint32_t registered = 0, duplicates = 0, rejected = 0;
    for (; mapping->guest_address != 0; ++mapping) {
      if (!mapping->host_function) continue;
      const auto address = static_cast<uint32_t>(mapping->guest_address);
      // A duplicate is not refused: the later entry replaces the earlier one and still counts as
      // registered. Two entries for one address give 2 registered and 1 duplicate.
      if (dispatcher.LookupFunction(address)) {
        log::Warn(log::sys_category(), "func_mappings: duplicate guest address {:08X}", address);
        ++duplicates;
      }
      ++(dispatcher.SetFunction(address, mapping->host_function) ? registered : rejected);
    }
    log::Debug(log::sys_category(),
               "Registered {} recompiled functions ({} duplicates, {} rejected)", registered,
               duplicates, rejected);
    if (rejected > 0) {
      log::Error(log::sys_category(),
                 "PPCImageInfo registration: {} func_mappings entries rejected", rejected);
      return false;
    }
  }
  log::Debug(log::sys_category(),
             "Runtime setup complete (code: {:08X}-{:08X}, image: {:08X}-{:08X})",
             image_info.code_base, code_end, image_info.image_base, image_end);
  return true;
}

}  // namespace orvane::runtime
