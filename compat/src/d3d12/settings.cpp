/*
 * Holds what tests request for devices in one global state, written by the setters in compat and
 * read through the functions in compat::d3d12. One lock guards all of it but the pass count, which
 * is atomic. Readers get copies, so a later setter does not change settings already taken.
 */
#include "settings.h"

#include <DXProgrammableCapture.h>

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <utility>

#include "com/object.h"

namespace compat {
namespace d3d12 {
namespace {

struct Requests {
  std::mutex lock;
  Settings settings;
  int creations_until_failure = 0;
  bool has_creation_failed = false;
  CaptureCounts captures;
  std::atomic<int> pass_count = 0;
};

constinit Requests requests;

// Counts into the shared state rather than into itself, so the counts outlive the object.
class GraphicsAnalysis final : public ComObject<IDXGraphicsAnalysis> {
 public:
  void BeginCapture() override {
    std::lock_guard guard(requests.lock);
    ++requests.captures.begun;
  }
  void EndCapture() override {
    std::lock_guard guard(requests.lock);
    ++requests.captures.ended;
  }
};

}  // namespace

bool IsProgramStrict() {
  const char* const value = std::getenv("VEYRA_D3D12_STRICT");
  // Unset, empty and "0" mean no; other text, even "false", means yes.
  return value && *value && std::string_view(value) != "0";
}

Settings CurrentSettings() {
  std::lock_guard guard(requests.lock);
  Settings settings = requests.settings;
  // The environment can turn strictness on but not off.
  settings.is_strict |= IsProgramStrict();
  return settings;
}

bool IsCreationToFail() {
  std::lock_guard guard(requests.lock);
  // With 3, the first two calls count down and return false, the third returns true, and later
  // ones return false, as 0 means that no failure is asked for.
  if (requests.creations_until_failure == 0 || --requests.creations_until_failure) return false;
  requests.has_creation_failed = true;
  return true;
}

void CountPass() {
  ++requests.pass_count;
}

HRESULT GetGraphicsAnalysis(REFIID id, void** analysis) {
  if (analysis) *analysis = nullptr;
  if (!CurrentSettings().faults.has_graphics_analysis) return E_NOINTERFACE;
  return HandOut(new GraphicsAnalysis, id, analysis);
}

}  // namespace d3d12

using d3d12::requests;

void SetDeviceWorkerCount(int count) {
  std::lock_guard guard(requests.lock);
  requests.settings.worker_count = count;
}

void SetStrictDevices(bool is_strict) {
  std::lock_guard guard(requests.lock);
  requests.settings.is_strict = is_strict;
}

void SetDevicePasses(bool are_used) {
  std::lock_guard guard(requests.lock);
  requests.settings.has_passes = are_used;
}

int TakeDevicePassCount() {
  return requests.pass_count.exchange(0);
}

void SetDeviceFaults(const DeviceFaults& faults) {
  std::lock_guard guard(requests.lock);
  requests.settings.faults = faults;
  // New faults restart the capture counts.
  requests.captures = {};
}

bool FailDeviceCreation(int n) {
  std::lock_guard guard(requests.lock);
  requests.creations_until_failure = n;
  // Tells whether a failure has happened since the last call, and forgets it.
  return std::exchange(requests.has_creation_failed, false);
}

CaptureCounts GraphicsAnalysisCaptures() {
  std::lock_guard guard(requests.lock);
  return requests.captures;
}

}  // namespace compat
