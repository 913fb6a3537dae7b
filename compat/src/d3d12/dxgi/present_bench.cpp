// What the desktop adds to Present, against the least that a picture costs to show.
#include <benchmark/benchmark.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

#include "d3d12/dxgi/testing/presenting_window.h"
#include "user/rectangles.h"
#include "user/x11/connection.h"
#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

constexpr SIZE kSize{1280, 720};
constexpr size_t kBytes = size_t{4} * kSize.cx * kSize.cy;

// Of the best batch: the others have also waited for whatever else the machine does.
double MillisecondsOf(const auto& action) {
  constexpr int kBatches = 50, kRepeats = 20;
  std::chrono::duration<double, std::milli> best = std::chrono::hours(1);
  for (int batch = 0; batch < kBatches; ++batch) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kRepeats; ++i) action();
    // The clock counts in another unit than `best`, so the type is named for both to convert to.
    best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
  }
  return best.count() / kRepeats;
}

// Without a desktop this is the cost of Present alone. With one, the window has to be on it first,
// or the early batches would time a window not yet shown.
double TimePresent(const TestDesktop* desktop) {
  const HWND window = testing::OpenWindow(u"Bench", kSize);
  if (desktop) desktop->AwaitWindow("Bench");
  testing::Presentation presentation;
  presentation.Connect(window, kSize);
  const double time = MillisecondsOf([&] { presentation.Present(); });
  DestroyWindow(window);
  return time;
}

// Until the server has read the pixels. Old ones lie in its caches, as no real picture's do.
enum class Pixels { kNew, kOld };
double TimeBarePut(const TestDesktop& desktop, Pixels pixels) {
  const auto connection = x11::Connection::Open();
  xcb_connection_t* const xcb = connection->xcb();
  const xcb_window_t window = connection->MakeWindow(RectAt({100, 100}, kSize), 0);
  connection->SetText(window, "_NET_WM_NAME", "UTF8_STRING", "Bare");
  xcb_map_window(xcb, window);
  connection->Flush();
  desktop.AwaitWindow("Bare");

  const int file = memfd_create("bench", MFD_CLOEXEC);
  const std::vector<char> picture(kBytes, 1);
  // Writing also gives the file its size; a mapping beyond the end of a file cannot be touched.
  if (write(file, picture.data(), kBytes) != kBytes) return 0;
  void* const memory = mmap(nullptr, kBytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  const xcb_shm_seg_t segment = xcb_generate_id(xcb);
  xcb_shm_attach_fd(xcb, segment, file, /*read_only=*/true);
  const xcb_gcontext_t context = xcb_generate_id(xcb);
  xcb_create_gc(xcb, context, window, 0, nullptr);
  const double time = MillisecondsOf([&] {
    // New pixels are written by this process just before, so the server has to fetch them; the
    // copy counts in the time.
    if (pixels == Pixels::kNew) std::memcpy(memory, picture.data(), kBytes);
    xcb_shm_put_image(xcb, window, context, kSize.cx, kSize.cy, 0, 0, kSize.cx, kSize.cy, 0, 0,
                      connection->depth(), XCB_IMAGE_FORMAT_Z_PIXMAP, false, segment, 0);
    // The server takes a connection's requests in order, so the answer to this small one means
    // that the picture has been read.
    connection->Await(xcb_get_input_focus_reply, xcb_get_input_focus(xcb));
  });
  munmap(memory, kBytes);
  return time;
}

// The ratio should stay below 1.5.
void PresentToDesktop(benchmark::State& state) {
  for (auto _ : state) {
    // Comes first, while there is no test desktop yet.
    const double headless = TimePresent(nullptr);
    const TestDesktop desktop;
    const double real = TimePresent(&desktop), put = TimeBarePut(desktop, Pixels::kNew);
    state.counters["headless_ms"] = headless;
    state.counters["put_ms"] = put;
    state.counters["put_again_ms"] = TimeBarePut(desktop, Pixels::kOld);
    state.counters["desktop_ms"] = real;
    // What Present does anyway and the bare put together are the least possible: 1 ms headless, 1
    // ms for the put and 2.6 ms on the desktop make 1.3.
    state.counters["ratio"] = real / (headless + put);
  }
}
// One iteration is enough, as each time in it is the best of 50 batches of 20 calls; the
// repetitions show how much the ratio varies.
BENCHMARK(PresentToDesktop)->Iterations(1)->Repetitions(5);

}  // namespace
}  // namespace compat
