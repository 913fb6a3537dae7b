/*
 * Tests the console at two levels. ConsoleTest runs commands and log entries through a Console of
 * its own and compares the texts that pass the filters, while the later cases open a real
 * ConsoleDialog on the same sink and drive it with keys and the wheel. Shown() refreshes before it
 * reads, so each check sees all that was logged or answered up to then.
 */
#include "ui/overlays/console.h"

#include <orvane/core/cvar.h>
#include <orvane/ui/overlays/console_dialog.h>
#include <spdlog/logger.h>

#include "ui/testing/dialog_test.h"

ORVANE_CVAR(std::string, console_test_text, "", "Test", "Some text");

namespace orvane::ui {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;

class ConsoleTest : public orvane::testing::DialogTest {
 protected:
  void Log(const char* category, spdlog::level::level_enum level, const char* text) {
    // A new spdlog logger passes info and above, so a lower level would not get to the sink from
    // here.
    spdlog::logger logger(category, sink_);
    // The bare message, without time or level, so that the tests can compare whole texts.
    logger.set_pattern("%v");
    logger.log(level, text);
  }
  std::vector<std::string> Shown() {
    console_.Refresh();
    std::vector<std::string> texts;
    for (const Console::Line& line : console_.lines()) {
      if (console_.IsShown(line)) texts.push_back(line.text);
    }
    return texts;
  }

  const std::shared_ptr<LogCaptureSink> sink_ = std::make_shared<LogCaptureSink>();
  Console console_{sink_};
};

TEST_F(ConsoleTest, AnswersAtOnceThoughTheLogIsQuiet) {
  // The cases build on each other. The blank command gives no answer, so the one before it is
  // still the last; 101 is refused, and the case after it reads 90.
  const std::pair<const char*, const char*> cases[] = {
      {"console_test_text", "[console] console_test_text = "},
      {"  console_test_text   two  words ", "[console] console_test_text = two  words"},
      {"   ", "[console] console_test_text = two  words"},
      {"nothing", "[console] unknown cvar: nothing"},
      {"present_safe_area_x 101", "[console] unknown cvar: present_safe_area_x"},
      {"present_safe_area_x", "[console] present_safe_area_x = 90"},
  };
  for (const auto& [command, answer] : cases) {
    console_.ExecuteCommand(command);
    EXPECT_EQ(Shown().back(), answer) << command;
  }
  console_.ExecuteCommand("help");
  EXPECT_THAT(Shown(), Contains("  console_test_text = two  words  (Some text)"));
}

TEST_F(ConsoleTest, FiltersByLevelAndCategory) {
  console_.ExecuteCommand("x");
  Log("gpu", spdlog::level::info, "gpu 1");
  Log("", spdlog::level::err, "nameless");
  // The answer is older than both entries but comes last, since answers follow the log. The
  // nameless entry is hidden in spite of its level.
  EXPECT_THAT(Shown(), ElementsAre("gpu 1", "[console] unknown cvar: x"));
  // at() throws for an unknown category; the Shown() above has made this one known.
  console_.shown_categories.at("gpu") = false;
  Log("gpu", spdlog::level::err, "gpu 2");
  Log("apu", spdlog::level::err, "apu 1");
  EXPECT_THAT(Shown(), ElementsAre("apu 1", "[console] unknown cvar: x"));
  // Only "gpu" and "apu": neither the nameless entry nor the console's own answers add a category.
  EXPECT_EQ(console_.shown_categories.size(), 2u);
  console_.minimum_level = static_cast<int>(LogLevel::kError);
  EXPECT_THAT(Shown(), ElementsAre("apu 1"));
}

TEST(CommandHistory, IsBrowsedBothWaysAndForgetsTheOldest) {
  CommandHistory history;
  EXPECT_EQ(history.Older(), std::nullopt);
  for (const char* const command : {"A", "B", "B"}) history.Add(command);
  // Braces evaluate from left to right, so this is a sequence of keys. The repeated "B" was stored
  // once, and the third Older moves nothing, so the next Newer gives "B" at once.
  EXPECT_THAT((std::vector{history.Newer(), history.Older(), history.Older(), history.Older(),
                           history.Newer(), history.Newer()}),
              ElementsAre(std::nullopt, "B", "A", std::nullopt, "B", ""));
  // With "A" and "B" that makes 33 commands, one more than fit, so "A" drops out.
  for (int i = 0; i < 31; ++i) history.Add(std::to_string(i));
  std::string oldest;
  while (const auto command = history.Older()) oldest = *command;
  EXPECT_EQ(oldest, "B");
}

TEST_F(ConsoleTest, CommandLineHasTheKeysAndKeepsThem) {
  const ConsoleDialog dialog(&drawer_, sink_);
  Settle();
  Type(u"console_test_text one");
  Press(kEnter);
  EXPECT_EQ(cvars::console_test_text(), "one");
  // Enter on the cleared line adds nothing to the history, so Up still finds the first command.
  Press(kEnter);
  Press(kUp);
  Type(u" more");
  Press(kEnter);
  EXPECT_EQ(cvars::console_test_text(), "one more");
}

TEST_F(ConsoleTest, OpensWithAnEmptyCommandLine) {
  // The first dialog goes away with its text not entered. Were it kept, the second command would
  // begin with "left over" and set nothing.
  for (const char16_t* const typed : {u"left over", u"console_test_text new"}) {
    const ConsoleDialog dialog(&drawer_, sink_);
    Settle();
    Type(typed);
    if (typed[0] == 'c') Press(kEnter);
  }
  EXPECT_EQ(cvars::console_test_text(), "new");
}

TEST_F(ConsoleTest, FollowsTheLogUnlessScrolledAway) {
  const ConsoleDialog dialog(&drawer_, sink_);
  const auto log_and_measure = [&] {
    for (int i = 0; i < 100; ++i) Log("gpu", spdlog::level::info, "line");
    Settle();
    return WindowWith("##log").ScrollMax.y - WindowWith("##log").Scroll.y;
  };
  EXPECT_LE(log_and_measure(), 2);
  EXPECT_LE(log_and_measure(), 2);
  MouseEvent wheel{.x = 600, .y = 600, .scroll_y = MouseEvent::kScrollPerNotch};
  drawer_.OnMouseWheel(wheel);
  Settle();
  // A hundred more lines have come in below, and the view has not gone after them.
  EXPECT_GT(log_and_measure(), 1000);
  // Setting a variable brings the view back to the bottom, and from there it follows again.
  Type(u"console_test_text x");
  Press(kEnter);
  EXPECT_LE(log_and_measure(), 2);
}

}  // namespace
}  // namespace orvane::ui
