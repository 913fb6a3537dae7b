/*
 * Reports a message twice, as a logged warning and as a line on stderr.
 */
#include <orvane/core/log.h>
#include <orvane/core/tell_player.h>

#include <cstdio>

namespace orvane {

void TellPlayer(const std::string& message) {
  log::Warn(log::core_category(), "{}", message);
  std::fputs((message + '\n').c_str(), stderr);
}

}  // namespace orvane
