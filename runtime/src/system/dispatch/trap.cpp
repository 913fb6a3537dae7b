// What remains of the guest's trap instructions: lines in the log.
#include <compat/thread_control.h>
#include <orvane/core/log.h>
#include <orvane/core/log_config.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/runtime_calls.h>
#include <spdlog/logger.h>

#include <string_view>

namespace orvane::runtime {
namespace {

enum TrapType : uint16_t {
  kFailedCheck = 0,
  kPrint = 20,
  kBreak = 22,
  kIgnored = 25,
  kPrintToo = 26,
};

bool IsReadable(const uint8_t* address, size_t size) {
  while (size > 0) {
    size_t run = 0;
    memory::PageAccess access{};
    if (!memory::QueryProtect(address, &run, &access) ||
        !(static_cast<uint32_t>(access) & static_cast<uint32_t>(memory::PageAccess::kReadOnly))) {
      return false;
    }
    // The run counts from the start of the address's page.
    run -= reinterpret_cast<uintptr_t>(address) % memory::PageSize();
    if (run >= size) return true;
    address += run;
    size -= run;
  }
  return true;
}

// The guest passes whatever it has at hand, so its memory is touched only for a line that will be
// written, and only where it can be read.
void LogGuestString(const PPCContext& ctx, uint8_t* base) {
  const spdlog::logger* const logger = GetCategoryLogger(log::cpu_category());
  if (!logger || !logger->should_log(spdlog::level::debug)) return;
  const auto address = static_cast<uint32_t>(ctx.r3);
  const auto length = static_cast<uint16_t>(ctx.r4);
  const uint8_t* const text = ppc::HostAddress(base, address);
  if (IsReadable(text, length)) {
    log::Debug(log::cpu_category(), "(service trap) {}",
               std::string_view(reinterpret_cast<const char*>(text), length));
  } else {
    log::Debug(log::cpu_category(), "(service trap) unreadable string at {:08X}", address);
  }
}

void Trap(const PPCContext& ctx, uint8_t* base, uint16_t type) {
  switch (type) {
    case kFailedCheck:
    case kBreak:
      log::Warn(log::cpu_category(), "tw/td trap hit (type {})", type);
      break;
    case kPrint:
    case kPrintToo:
      LogGuestString(ctx, base);
      break;
    case kIgnored:
      break;
    default:
      log::Warn(log::cpu_category(), "Unknown trap type {}", type);
  }
}

}  // namespace
}  // namespace orvane::runtime

void ppc_trap(PPCContext& ctx, uint8_t* base, uint16_t type) {
  orvane::runtime::Trap(ctx, base, type);
  compat::StopPoint(__builtin_return_address(0));
}
