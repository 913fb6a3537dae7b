#include <iphlpapi.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <orvane/platform/thread.h>

#include <algorithm>
#include <atomic>

namespace orvane::kernel::xam {
namespace {

class RealHost final : public SystemLinkHost {};

constinit RealHost real_host;
constinit std::atomic<SystemLinkHost*> current_host{&real_host};

HostAdapter Describe(const IP_ADAPTER_ADDRESSES& from) {
  HostAdapter adapter;
  if (from.FriendlyName) adapter.name = from.FriendlyName;
  if (from.Description) adapter.description = from.Description;
  adapter.is_up = from.OperStatus == IfOperStatusUp;
  if (from.PhysicalAddressLength >= adapter.mac_address.size()) {
    std::copy_n(from.PhysicalAddress, adapter.mac_address.size(), adapter.mac_address.begin());
  }
  for (const auto* unicast = from.FirstUnicastAddress; unicast; unicast = unicast->Next) {
    const auto* address = reinterpret_cast<const sockaddr_in*>(unicast->Address.lpSockaddr);
    if (address && address->sin_family == AF_INET) {
      adapter.addresses.push_back({address->sin_addr.s_addr, unicast->OnLinkPrefixLength});
    }
  }
  return adapter;
}

}  // namespace

SystemLinkHost& SystemLinkHost::Current() {
  return *current_host;
}

void SystemLinkHost::Replace(SystemLinkHost* host) {
  current_host = host ? host : &real_host;
}

std::vector<HostAdapter> SystemLinkHost::ListAdapters() {
  ULONG size = 0;
  const auto list_into = [&](IP_ADAPTER_ADDRESSES* first) {
    return GetAdaptersAddresses(AF_INET, GAA_FLAG_INCLUDE_PREFIX, nullptr, first, &size);
  };
  if (list_into(nullptr) != ERROR_BUFFER_OVERFLOW || size == 0) return {};
  std::vector<uint8_t> buffer(size);
  auto* next = reinterpret_cast<IP_ADAPTER_ADDRESSES*>(buffer.data());
  if (list_into(next) != ERROR_SUCCESS) return {};

  std::vector<HostAdapter> adapters;
  for (; next; next = next->Next) adapters.push_back(Describe(*next));
  return adapters;
}

std::chrono::nanoseconds SystemLinkHost::Now() {
  return std::chrono::steady_clock::now().time_since_epoch();
}

void SystemLinkHost::Sleep(std::chrono::milliseconds duration) {
  thread::Sleep(static_cast<uint64_t>(std::chrono::microseconds(duration).count()));
}

}  // namespace orvane::kernel::xam
