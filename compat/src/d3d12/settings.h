// What tests have asked of the devices to come; see compat/device.h. For any thread.
#pragma once

#include <compat/device.h>
#include <guiddef.h>

namespace compat::d3d12 {

struct Settings {
  int worker_count = 0;
  bool is_strict = false;
  bool has_passes = true;
  DeviceFaults faults;
};

Settings CurrentSettings();

// By the environment, rather than by a test.
bool IsProgramStrict();

// To be asked once for each object that a device is about to create.
bool IsCreationToFail();

// For TakeDevicePassCount.
void CountPass();

// The interface that counts captures, if one was asked for.
HRESULT GetGraphicsAnalysis(REFIID id, void** analysis);

}  // namespace compat::d3d12
