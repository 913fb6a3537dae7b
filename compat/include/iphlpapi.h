// The host's network adapters.
#pragma once

#include "winsock2.h"

inline constexpr ULONG GAA_FLAG_INCLUDE_PREFIX = 0x10;

enum IF_OPER_STATUS { IfOperStatusUp = 1, IfOperStatusDown = 2 };

struct SOCKET_ADDRESS {
  sockaddr* lpSockaddr;
  INT iSockaddrLength;
};

struct IP_ADAPTER_UNICAST_ADDRESS {
  IP_ADAPTER_UNICAST_ADDRESS* Next;
  SOCKET_ADDRESS Address;
  UINT8 OnLinkPrefixLength;
};

struct IP_ADAPTER_ADDRESSES {
  IP_ADAPTER_ADDRESSES* Next;
  IP_ADAPTER_UNICAST_ADDRESS* FirstUnicastAddress;
  WCHAR* Description;
  WCHAR* FriendlyName;
  BYTE PhysicalAddress[8];
  ULONG PhysicalAddressLength;
  IF_OPER_STATUS OperStatus;
};

// Of AF_INET only. Without room for all it fails and says how much they need.
ULONG GetAdaptersAddresses(ULONG family, ULONG flags, void* reserved,
                           IP_ADAPTER_ADDRESSES* adapters, ULONG* size);
