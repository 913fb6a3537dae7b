// What the guest's file system adds to the host's own calls.
#include <benchmark/benchmark.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ppc/global_region.h>

#include <chrono>
#include <string>
#include <thread>

#include "testing/temp_folder.h"

namespace orvane::filesystem {
namespace {

constexpr size_t kSectorSize = 2048;

// A folder of a thousand files, of which the last one is used.
struct Disc {
  explicit Disc(bool is_read_only) {
    create_directory(folder / "data");
    // Counting from 1000 gives all the names the same length.
    for (int i = 1000; i < 2000; ++i) {
      testing::WriteText(folder / ("data/file" + std::to_string(i)), std::string(kSectorSize, 'x'));
    }
    auto device = std::make_unique<HostPathDevice>("\\Device\\Disc", folder.path(), is_read_only);
    device->Initialize();
    file_system.RegisterDevice(std::move(device));
    // The benchmarks reach files through this link, so replacing it is part of the cost.
    file_system.RegisterSymbolicLink("game:", "\\Device\\Disc");
  }

  // Declared before the file system and therefore destroyed after it, so the folder is still there
  // while the devices go.
  testing::TempFolder folder;
  VirtualFileSystem file_system;
};
// Spelled in another case than on the host, so no child matches exactly and the search runs
// through the whole folder before it settles for the similar name.
constexpr const char* kGuestPath = "GAME:\\DATA\\FILE1999";
constexpr const char* kHostPath = "data/file1999";

void ResolvePath(benchmark::State& state) {
  Disc disc(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(disc.file_system.ResolvePath(kGuestPath));
}
BENCHMARK(ResolvePath)->ArgName("read_only")->Arg(0)->Arg(1);

// A name that a writable folder of 5,000 files lacks, and how long others wait for the region.
void Miss(benchmark::State& state) {
  const testing::TempFolder game, mods;
  for (int i = 0; i < 5000; ++i) {
    // The argument decides which of the two host folders holds the files; the other one stays
    // empty.
    testing::WriteText((state.range(0) ? mods : game) / std::to_string(i), "");
  }
  HostPathDevice device("\\Device\\Disc", game.path(), false, mods.path());
  device.Initialize();
  std::chrono::duration<double, std::milli> waited{};
  // Takes the region about every 50 microseconds and adds up how long it had to wait. A lookup
  // that holds the region while it lists a folder shows up here.
  std::jthread other([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      const auto start = std::chrono::steady_clock::now();
      std::lock_guard region(runtime::GetGlobalCriticalMutex());
      waited += std::chrono::steady_clock::now() - start;
    }
  });
  for (auto _ : state) benchmark::DoNotOptimize(device.ResolvePath("missing"));
  // Assigning an empty jthread asks the old one to stop and joins it, so the total can be read
  // below without a race.
  other = {};
  // Divided by the number of iterations, this is the waiting time per lookup in milliseconds.
  state.counters["region_ms"] = {waited.count(), benchmark::Counter::kAvgIterations};
}
BENCHMARK(Miss)->ArgName("mods")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void OpenAndClose(benchmark::State& state) {
  Disc disc(state.range(0));
  for (auto _ : state) {
    File* file;
    // The path is resolved again in each round, so this includes what ResolvePath measures.
    disc.file_system.ResolvePath(kGuestPath)->Open(kAccessGenericRead, &file);
    file->Destroy();
  }
}
BENCHMARK(OpenAndClose)->ArgName("read_only")->Arg(0)->Arg(1);

// The baseline for OpenAndClose: the same file opened by its host path, without links, devices or
// entries. The handle is a temporary, so it is released within the round.
void OpenAndCloseOnHost(benchmark::State& state) {
  Disc disc(true);
  for (auto _ : state) {
    benchmark::DoNotOptimize(FileHandle::OpenExisting(disc.folder / kHostPath, kAccessGenericRead));
  }
}
BENCHMARK(OpenAndCloseOnHost);

void ReadSector(benchmark::State& state) {
  Disc disc(true);
  File* file;
  // Opened once outside the loop, so that only reading is timed.
  disc.file_system.ResolvePath(kGuestPath)->Open(kAccessGenericRead, &file);
  char sector[kSectorSize];
  size_t count;
  for (auto _ : state) file->ReadSync(sector, kSectorSize, 0, &count);
  file->Destroy();
}
BENCHMARK(ReadSector);

// The baseline for ReadSector: the same bytes at the same offset, read directly through a host
// handle.
void ReadSectorOnHost(benchmark::State& state) {
  Disc disc(true);
  const auto file = FileHandle::OpenExisting(disc.folder / kHostPath, kAccessGenericRead);
  char sector[kSectorSize];
  uint64_t count;
  for (auto _ : state) file->Read(0, sector, kSectorSize, &count);
}
BENCHMARK(ReadSectorOnHost);

}  // namespace
}  // namespace orvane::filesystem
