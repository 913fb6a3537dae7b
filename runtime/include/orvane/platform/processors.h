// The processors the process may use.
#pragma once

namespace orvane::thread {

// Lets the process run on every processor, whatever it inherited.
void EnableAllProcessorsAffinity();

}  // namespace orvane::thread
