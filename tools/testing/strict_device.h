// While one lives, the Direct3D 12 devices that are created are strict and have the given faults;
// see compat/device.h. Declare it before the device, so that it outlives it: at its end the test
// fails on every report that it has not taken with compat::TakeDeviceReports.
//
//   testing::StrictDevices strict({.no_tiled_resources = true});
#pragma once

#include <compat/device.h>
#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

namespace orvane::testing {

class StrictDevices {
 public:
  // Tests that compare both modes pass false, and still fail on reports.
  explicit StrictDevices(const compat::DeviceFaults& faults = {}, bool is_strict = true) {
    compat::TakeDeviceReports();
    compat::SetStrictDevices(is_strict);
    compat::SetDeviceFaults(faults);
  }
  StrictDevices(const StrictDevices&) = delete;
  StrictDevices& operator=(const StrictDevices&) = delete;

  ~StrictDevices() {
    compat::SetStrictDevices(false);
    compat::SetDeviceFaults({});
    compat::FailDeviceCreation(0);
    const std::vector<std::string> reports = compat::TakeDeviceReports();
    for (const std::string& report : std::set(reports.begin(), reports.end())) {
      ADD_FAILURE() << "The device reported: " << report;
    }
  }
};

}  // namespace orvane::testing
