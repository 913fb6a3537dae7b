/*
 * Measures datagram calls on the loopback device: a receive that finds nothing, a send and receive
 * on one thread, and a round trip between two threads. Each benchmark builds its own Peer sockets,
 * which know their address and so can be sent to.
 */
#include <benchmark/benchmark.h>
#include <winsock2.h>

#include <thread>

namespace {

struct Peer {
  Peer() {
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    int length = sizeof address;
    bind(handle, reinterpret_cast<sockaddr*>(&address), length);
    // Binding to port 0 let the system choose, so the real port has to be read back before anybody
    // can send here.
    getsockname(handle, reinterpret_cast<sockaddr*>(&address), &length);
  }
  ~Peer() { closesocket(handle); }

  int SendTo(const Peer& other) {
    return sendto(handle, data, sizeof data, 0, reinterpret_cast<const sockaddr*>(&other.address),
                  sizeof other.address);
  }
  int Receive() { return recv(handle, data, sizeof data, 0); }

  SOCKET handle = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address = {};
  char data[512] = {};
};

// What games do in every frame.
void LookForNothing(benchmark::State& state) {
  Peer peer;
  ULONG non_blocking = 1;
  ioctlsocket(peer.handle, FIONBIO, &non_blocking);
  for (auto _ : state) benchmark::DoNotOptimize(peer.Receive());
}
BENCHMARK(LookForNothing);

void SendAndReceive(benchmark::State& state) {
  Peer peer;
  for (auto _ : state) {
    peer.SendTo(peer);
    benchmark::DoNotOptimize(peer.Receive());
  }
}
BENCHMARK(SendAndReceive);

// There and back between two threads that wait for each other.
void WaitForAnAnswer(benchmark::State& state) {
  Peer peer, other;
  std::thread echo([&] {
    while (other.Receive() > 0) other.SendTo(peer);
  });
  for (auto _ : state) {
    peer.SendTo(other);
    benchmark::DoNotOptimize(peer.Receive());
  }
  // An empty datagram makes the echo's Receive return 0, which ends its loop. Without it the join
  // would wait forever.
  sendto(peer.handle, nullptr, 0, 0, reinterpret_cast<sockaddr*>(&other.address),
         sizeof other.address);
  echo.join();
}
BENCHMARK(WaitForAnAnswer)->UseRealTime();

}  // namespace
