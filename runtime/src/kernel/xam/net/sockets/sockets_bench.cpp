// What the exports add to a datagram's way out and back in.
#include <benchmark/benchmark.h>
#include <orvane/system/xsocket.h>

#include <cmath>

#include "kernel/xam/net/testing/net_caller.h"

namespace orvane::kernel::xam {
namespace {

constexpr int kSize = 64;

// Both ways take turns on one socket, so that the machine's load weighs on them alike.
void DatagramRoundTrip(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  testing::TestKernel kernel;
  // The caller is made and used inside this one guest thread, and the timing happens there too.
  testing::OnThread(&kernel.state(), [&] {
    NetCaller game;
    const NetCaller::Bound own = game.OpenBound(SOCK_DGRAM);
    // The last word tells recvfrom that the address buffer has 16 bytes.
    const uint32_t data = game.Reserve(kSize), from = game.Reserve(16), length = game.PutWords(16);
    // The socket sends to itself, so each receive finds the datagram just sent and the queue is
    // empty again afterwards.
    const auto through_exports = [&] {
      game(__imp__NetDll_sendto, {kTitle, own.socket, data, kSize, 0, own.address, 16});
      game(__imp__NetDll_recvfrom, {kTitle, own.socket, data, kSize, 0, from, length});
    };
    const auto object = kernel.state().object_table()->LookupObject<system::XSocket>(own.socket);
    if (!object) return state.SkipWithError("no socket");
    const SOCKET native = object->native_socket();
    sockaddr_in address = {AF_INET, htons(own.port), {htonl(INADDR_LOOPBACK)}};
    char bytes[kSize] = {};
    const auto directly = [&] {
      // The size is set anew on each trip, because recvfrom overwrites it. It also overwrites the
      // address, but with the sender's, which is the same one.
      int size = sizeof address;
      sendto(native, bytes, kSize, 0, reinterpret_cast<sockaddr*>(&address), size);
      recvfrom(native, bytes, kSize, 0, reinterpret_cast<sockaddr*>(&address), &size);
    };
    // Gives the mean of 100 trips in nanoseconds, so that reading the clock hardly counts.
    const auto time = [](const auto& round_trip) {
      const Clock::time_point start = Clock::now();
      for (int i = 0; i < 100; ++i) round_trip();
      return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / 100;
    };
    // The lowest mean is kept, since interruptions only ever add time.
    double exports = HUGE_VAL, direct = HUGE_VAL;  // the best of each
    for (auto _ : state) {
      exports = std::min(exports, time(through_exports));
      direct = std::min(direct, time(directly));
    }
    state.counters = {{"exports_ns", exports}, {"direct_ns", direct}, {"ratio", exports / direct}};
  });
}
// That makes 100,000 trips each way. The benchmark's own time covers both ways together, so only
// the counters tell them apart.
BENCHMARK(DatagramRoundTrip)->Iterations(1000);

}  // namespace
}  // namespace orvane::kernel::xam
