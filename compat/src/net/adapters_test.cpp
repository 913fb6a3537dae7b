/*
 * Asks for the adapters of the machine and checks them against what is known of the loopback
 * device. KindOf is then tried on a made-up device folder, and the host's own devices are compared
 * with sysfs. One more test looks up a description in a prepared network, where the adapter's name
 * is known.
 */
#include <gtest/gtest.h>
#include <iphlpapi.h>

#include <string>
#include <vector>

#include "net/devices.h"
#include "testing/own_network.h"
#include "testing/temp_folder.h"

namespace {

// Walks the list and returns null at its end, so callers assert before they look inside.
const IP_ADAPTER_ADDRESSES* Find(const IP_ADAPTER_ADDRESSES* adapter, std::u16string_view name) {
  while (adapter && adapter->FriendlyName != name) adapter = adapter->Next;
  return adapter;
}

TEST(Adapters, TellWhatTheyAre) {
  ULONG size = 0;
  ASSERT_EQ(GetAdaptersAddresses(AF_INET, GAA_FLAG_INCLUDE_PREFIX, nullptr, nullptr, &size),
            ERROR_BUFFER_OVERFLOW);
  ASSERT_GT(size, 0u);
  std::vector<char> buffer(size);
  auto* const adapters = reinterpret_cast<IP_ADAPTER_ADDRESSES*>(buffer.data());
  // One byte less than needed must be refused, with the full size written back.
  ULONG too_small = size - 1;
  EXPECT_EQ(GetAdaptersAddresses(AF_INET, 0, nullptr, adapters, &too_small), ERROR_BUFFER_OVERFLOW);
  EXPECT_EQ(too_small, size);
  ASSERT_EQ(GetAdaptersAddresses(AF_INET, 0, nullptr, adapters, &size), ERROR_SUCCESS);

  // The loopback device is everywhere and the same.
  const IP_ADAPTER_ADDRESSES* const adapter = Find(adapters, u"lo");
  ASSERT_TRUE(adapter);
  EXPECT_EQ(std::u16string_view(adapter->Description), u"lo");
  EXPECT_EQ(adapter->OperStatus, IfOperStatusUp);
  EXPECT_EQ(adapter->PhysicalAddressLength, 6u);
  const IP_ADAPTER_UNICAST_ADDRESS* const unicast = adapter->FirstUnicastAddress;
  ASSERT_TRUE(unicast);
  EXPECT_EQ(unicast->OnLinkPrefixLength, 8);
  EXPECT_EQ(unicast->Address.iSockaddrLength, 16);
  const auto& address = *reinterpret_cast<const sockaddr_in*>(unicast->Address.lpSockaddr);
  EXPECT_EQ(address.sin_family, AF_INET);
  EXPECT_EQ(ntohl(address.sin_addr.s_addr), INADDR_LOOPBACK);
}

TEST(Adapters, AreDescribedByTheWordThatPlayersChoose) {
  const orvane::testing::TempFolder devices;
  // Only these two devices get a folder. So enp2s0, ztabcdefgh and ham0 differ in nothing but
  // their names, which alone must tell ZeroTier and Hamachi from Ethernet.
  create_directories(devices / "wlp3s0/wireless");
  create_directories(devices / "docker0/bridge");
  const struct {
    const char* name;
    bool is_ethernet;
    const char* kind;
  } kCases[] = {{"enp2s0", true, "Ethernet"},     {"wlp3s0", true, "Wi-Fi"},
                {"ztabcdefgh", true, "ZeroTier"}, {"ham0", true, "Hamachi"},
                {"docker0", true, "docker0"},     {"tun0", false, "tun0"}};
  for (const auto& c : kCases) {
    EXPECT_EQ(compat::KindOf({.name = c.name, .is_ethernet = c.is_ethernet}, devices.path()),
              c.kind);
  }
  for (const compat::NetworkDevice& device : compat::NetworkDevices()) {
    const std::filesystem::path type = "/sys/class/net/" + device.name + "/type";
    if (!exists(type)) continue;  // in a network of our own, whose devices are not there
    // In sysfs type 1 stands for Ethernet; loopback has 772.
    EXPECT_EQ(device.is_ethernet, orvane::testing::ReadText(type) == "1\n") << device.name;
  }
}

TEST(Adapters, HaveThatWordAsTheirDescription) {
  if (!orvane::testing::IsInOwnNetwork(orvane::testing::kOneAdapter)) return;
  std::vector<char> buffer(100'000);
  auto* const adapters = reinterpret_cast<IP_ADAPTER_ADDRESSES*>(buffer.data());
  // Goes in as the room and comes back as the size used, so it must be set before the call.
  auto size = static_cast<ULONG>(buffer.size());
  ASSERT_EQ(GetAdaptersAddresses(AF_INET, 0, nullptr, adapters, &size), ERROR_SUCCESS);
  const IP_ADAPTER_ADDRESSES* const adapter = Find(adapters, u"va");
  ASSERT_TRUE(adapter);
  EXPECT_EQ(std::u16string_view(adapter->Description), u"Ethernet");
}

TEST(Adapters, RefusesOtherFamilies) {
  ULONG size = 0;
  // The size pointer is valid, which leaves the family as the only ground for refusal.
  EXPECT_EQ(GetAdaptersAddresses(23, 0, nullptr, nullptr, &size), ERROR_INVALID_PARAMETER);
}

}  // namespace
