// What the desktop adds to Present, against the least that a picture costs to show.
#include <benchmark/benchmark.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>

#include <chrono>
#include <vector>

#include "d3d12/dxgi/testing/presenting_window.h"
#include "user/rectangles.h"
#include "user/x11/connection.h"
#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

constexpr SIZE kSize{1280, 720};
constexpr size_t kBytes = size_t{4} * kSize.cx * kSize.cy;

double MillisecondsOf(const auto& action) {
  constexpr int kRepeats = 300;
  action();
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kRepeats; ++i) action();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  return time.count() / kRepeats;
}

double TimePresent(const TestDesktop* desktop) {
  const HWND window = testing::OpenWindow(u"Bench", kSize);
  if (desktop) desktop->AwaitWindow("Bench");
  testing::Presentation presentation;
  presentation.Connect(window, kSize);
  const double time = MillisecondsOf([&] { presentation.Present(); });
  DestroyWindow(window);
  return time;
}

// The pixels are in the shared memory already; the server's reading of them is awaited.
double TimeBarePut(const TestDesktop& desktop) {
  const auto connection = x11::Connection::Open();
  xcb_connection_t* const xcb = connection->xcb();
  const xcb_window_t window = connection->MakeWindow(RectAt({100, 100}, kSize), 0);
  connection->SetText(window, "_NET_WM_NAME", "UTF8_STRING", "Bare");
  xcb_map_window(xcb, window);
  connection->Flush();
  desktop.AwaitWindow("Bare");

  const int file = memfd_create("bench", MFD_CLOEXEC);
  if (write(file, std::vector<char>(kBytes, 1).data(), kBytes) != kBytes) return 0;
  const xcb_shm_seg_t segment = xcb_generate_id(xcb);
  xcb_shm_attach_fd(xcb, segment, file, /*read_only=*/true);
  const xcb_gcontext_t context = xcb_generate_id(xcb);
  xcb_create_gc(xcb, context, window, 0, nullptr);
  return MillisecondsOf([&] {
    xcb_shm_put_image(xcb, window, context, kSize.cx, kSize.cy, 0, 0, kSize.cx, kSize.cy, 0, 0,
                      x11::Connection::kDepth, XCB_IMAGE_FORMAT_Z_PIXMAP, false, segment, 0);
    connection->Await(xcb_get_input_focus_reply, xcb_get_input_focus(xcb));
  });
}

// The ratio should stay below 1.5.
void PresentToDesktop(benchmark::State& state) {
  for (auto _ : state) {
    const double headless = TimePresent(nullptr);
    const TestDesktop desktop;
    const double real = TimePresent(&desktop), put = TimeBarePut(desktop);
    state.counters["headless_ms"] = headless;
    state.counters["put_ms"] = put;
    state.counters["desktop_ms"] = real;
    state.counters["ratio"] = real / (headless + put);
  }
}
BENCHMARK(PresentToDesktop)->Iterations(1)->Repetitions(5);

}  // namespace
}  // namespace compat
