/*
 * Answers GetAdaptersAddresses from the host's list of network devices. SizeOf counts the bytes
 * and Write lays out the records in the caller's buffer, so the two must agree on the layout.
 * Since records point at each other and at their own names, a filled buffer holds good only where
 * it lies.
 */
#include <iphlpapi.h>

#include <algorithm>
#include <string>
#include <vector>

#include "devices.h"
#include "kernel/text.h"

namespace compat {
namespace {

// Records lie one after the other, names last.
struct AdapterRecord {
  // Must stay first, as the caller reads the start of the buffer as an IP_ADAPTER_ADDRESSES.
  IP_ADAPTER_ADDRESSES adapter;
  WCHAR name[32];
  WCHAR kind[32];
};
struct AddressRecord {
  IP_ADAPTER_UNICAST_ADDRESS unicast;
  sockaddr_in address;
};
// Either record may follow the other without padding, which needs equal alignment.
static_assert(alignof(AdapterRecord) == alignof(AddressRecord));

size_t SizeOf(const std::vector<NetworkDevice>& devices) {
  size_t size = 0;
  for (const NetworkDevice& device : devices) {
    size += sizeof(AdapterRecord) + device.addresses.size() * sizeof(AddressRecord);
  }
  return size;
}

void Describe(const NetworkDevice& device, AdapterRecord& record) {
  // Clears the caller's memory, so that links not set later are null and end their lists. It also
  // supplies the terminator that copy() does not write, after at most 31 units of a name.
  record = {};
  ToUtf16(device.name).copy(record.name, std::size(record.name) - 1);
  ToUtf16(KindOf(device)).copy(record.kind, std::size(record.kind) - 1);
  IP_ADAPTER_ADDRESSES& adapter = record.adapter;
  adapter.FriendlyName = record.name;
  adapter.Description = record.kind;
  std::ranges::copy(device.hardware_address, adapter.PhysicalAddress);
  adapter.PhysicalAddressLength = device.hardware_address_length;
  adapter.OperStatus = device.is_up ? IfOperStatusUp : IfOperStatusDown;
}

void Describe(const DeviceAddress& address, AddressRecord& record) {
  record = {};
  record.address.sin_family = AF_INET;
  record.address.sin_addr.s_addr = address.address;
  record.unicast.Address = {reinterpret_cast<sockaddr*>(&record.address), sizeof record.address};
  record.unicast.OnLinkPrefixLength = address.prefix_length;
}

void Write(const std::vector<NetworkDevice>& devices, void* buffer) {
  auto* next = static_cast<AdapterRecord*>(buffer);
  AdapterRecord* last = nullptr;
  for (const NetworkDevice& device : devices) {
    AdapterRecord& record = *next;
    Describe(device, record);
    if (last) last->adapter.Next = &record.adapter;
    last = &record;
    auto* next_address = reinterpret_cast<AddressRecord*>(next + 1);
    // The link to fill next: first the adapter's own, then the Next of the address just written.
    IP_ADAPTER_UNICAST_ADDRESS** link = &record.adapter.FirstUnicastAddress;
    for (const DeviceAddress& address : device.addresses) {
      Describe(address, *next_address);
      *link = &next_address->unicast;
      link = &next_address->unicast.Next;
      ++next_address;
    }
    next = reinterpret_cast<AdapterRecord*>(next_address);
  }
}

}  // namespace
}  // namespace compat

ULONG GetAdaptersAddresses(ULONG family, ULONG, void*, IP_ADAPTER_ADDRESSES* adapters,
                           ULONG* size) {
  using namespace compat;
  if (!size || (family != AF_INET && family != AF_UNSPEC)) return ERROR_INVALID_PARAMETER;
  const std::vector<NetworkDevice> devices = NetworkDevices();
  if (devices.empty()) return ERROR_NO_DATA;
  // Read before *size is overwritten. Without a buffer the room is 0, less than even one device
  // needs, so Write does not see null.
  const ULONG room = adapters ? *size : 0;
  *size = static_cast<ULONG>(SizeOf(devices));
  if (room < *size) return ERROR_BUFFER_OVERFLOW;
  Write(devices, adapters);
  return ERROR_SUCCESS;
}
