// Makes a build of the program that has a virtual pad: veyra_with_pad. The pad does what the lines
// of the file that VEYRA_PAD_SCRIPT names say, with SDL's numbers for buttons and axes:
//
//   press 0
//   release 0
//   move 1 -32768
//
// The line "look" saves what the window has presented last, as presented.png.
//
// What the file holds at the start is done before the program begins; lines added later follow.
// Every request to the motors goes to the output as "motors 4000 8000".
#include <compat/device.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>

#include "virtual_pad.h"

namespace orvane::testing {
namespace {

struct Script {
  void Follow() {
    std::string text;
    for (auto start = file.tellg(); std::getline(file, text); start = file.tellg()) {
      if (file.eof()) {  // the rest of the line is still to come
        file.clear();
        file.seekg(start);
        return;
      }
      if (text == "look") {
        compat::SaveImage(compat::LastPresentedImage(), "presented.new");
        std::rename("presented.new", "presented.png");
        continue;
      }
      std::string verb;
      int control = 0;
      int16_t value = 0;
      std::istringstream(text) >> verb >> control >> value;
      verb == "move" ? pad.Move(control, value) : pad.Press(control, verb == "press");
    }
    file.clear();
  }

  std::ifstream file;
  VirtualPad pad{[](uint16_t left, uint16_t right) {
    std::printf("motors %04X %04X\n", left, right);
    std::fflush(stdout);
  }};
};

[[maybe_unused]] const bool has_pad = [] {
  const char* const path = std::getenv("VEYRA_PAD_SCRIPT");
  if (!path) return false;
  auto* const script = new Script{std::ifstream(path)};  // as long as the program lives
  script->Follow();
  std::thread([script] {
    for (;; std::this_thread::sleep_for(std::chrono::milliseconds(5))) script->Follow();
  }).detach();
  return true;
}();

}  // namespace
}  // namespace orvane::testing
