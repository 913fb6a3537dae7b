// For what players have to know, such as why their progress seems lost: a warning in the log, and
// the same line on the terminal, since nobody reads the log while the game runs. Any thread.
#pragma once

#include <string>

namespace orvane {

void TellPlayer(const std::string& message);

}  // namespace orvane
