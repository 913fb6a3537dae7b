/*
 * Runs the WinSock text and lookup functions against tables of inputs and expected results. Each
 * text goes through the strict and the loose parser, and what the strict one accepts must format
 * back to the same text. Lookups expect a list of exactly one IPv4 stream address or an error with
 * no list.
 */
#include <gtest/gtest.h>
#include <ws2tcpip.h>

#include <string>

#include "testing/own_network.h"

namespace {

TEST(Names, AddressesAsText) {
  const struct {
    int line;
    const char* text;
    int result;
    ULONG address;  // as dotted numbers are read
    ULONG loose;    // by the older function
  } cases[] = {
      {__LINE__, "192.168.0.1", 1, 0xC0A80001, 0xC0A80001},
      {__LINE__, "255.255.255.255", 1, 0xFFFFFFFF, 0xFFFFFFFF},
      {__LINE__, "10.1", 0, 0, 0x0A000001},
      {__LINE__, "0x7F.1", 0, 0, 0x7F000001},
      {__LINE__, "1.2.3.256", 0, 0, INADDR_NONE},
      {__LINE__, "bad", 0, 0, INADDR_NONE},
  };
  for (const auto& c : cases) {
    // Stays zero when parsing fails, as the table expects.
    in_addr address = {};
    EXPECT_EQ(inet_pton(AF_INET, c.text, &address), c.result) << "line " << c.line;
    EXPECT_EQ(ntohl(address.s_addr), c.address) << "line " << c.line;
    EXPECT_EQ(ntohl(inet_addr(c.text)), c.loose) << "line " << c.line;
    char text[16];
    if (c.result) {
      EXPECT_STREQ(inet_ntop(AF_INET, &address, text, sizeof text), c.text);
    }
  }
  char text[16];
  const in_addr address = {inet_addr("10.20.30.40")};
  // The text has 11 characters and needs a twelfth byte for its end.
  EXPECT_EQ(inet_ntop(AF_INET, &address, text, 11), nullptr);
  EXPECT_EQ(WSAGetLastError(), WSAEINVAL);
  EXPECT_EQ(inet_ntop(23, &address, text, sizeof text), nullptr);
  EXPECT_EQ(WSAGetLastError(), WSAEAFNOSUPPORT);
}

TEST(Names, LookUp) {
  const addrinfo hints = {.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
  const struct {
    int line;
    const char* name;
    int error;
    ULONG address;
  } cases[] = {
      {__LINE__, "localhost", 0, INADDR_LOOPBACK},
      {__LINE__, "10.20.30.40", 0, 0x0A141E28},
      {__LINE__, nullptr, WSAHOST_NOT_FOUND, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    addrinfo* results = nullptr;
    ASSERT_EQ(getaddrinfo(c.name, nullptr, &hints, &results), c.error);
    // A list comes exactly with success, so the null name leaves none to free.
    ASSERT_EQ(results != nullptr, c.error == 0);
    if (!results) continue;
    EXPECT_EQ(results->ai_family, AF_INET);
    EXPECT_EQ(results->ai_socktype, SOCK_STREAM);
    EXPECT_EQ(results->ai_addrlen, 16u);
    const auto& address = *reinterpret_cast<const sockaddr_in*>(results->ai_addr);
    EXPECT_EQ(ntohl(address.sin_addr.s_addr), c.address);
    EXPECT_EQ(results->ai_next, nullptr);
    freeaddrinfo(results);
  }
}

// Some resolvers ask their server even for this.
TEST(Names, WhatIsNoNameIsNotFound) {
  if (!orvane::testing::IsInOwnNetwork()) return;
  addrinfo* results = nullptr;
  EXPECT_EQ(getaddrinfo("not a name", nullptr, nullptr, &results), WSAHOST_NOT_FOUND);
  EXPECT_EQ(results, nullptr);
}

}  // namespace
