/*
 * Runs ShellExecuteW against a script in place of xdg-open that records its arguments, folder and
 * process id, then checks the return codes, what was passed on and that the killed child is
 * reaped.
 */
#include <gtest/gtest.h>
#include <shellapi.h>
#include <signal.h>

#include <chrono>
#include <thread>

#include "testing/stand_in_program.h"

namespace compat {
namespace {

using namespace orvane::testing;

// Waits up to 6000 times 5 ms, about 30 seconds; the condition is then asked once more for the
// result.
bool Eventually(const auto& condition) {
  for (int tries = 0; tries < 6000 && !condition(); ++tries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return condition();
}

TEST(ShellExecute, PassesOneAbsolutePathAndLeavesNoZombie) {
  // The exec keeps the shell's process id, so the recorded id is also that of the sleep.
  const StandInProgram opener("xdg-open", R"(printf '%s|' "$#" "$1" "$PWD" >"$HERE/arguments"
    echo $$ >"$HERE/id"; exec sleep 60)");
  const TempFolder folder;
  const auto open = [&](LPCWSTR verb, LPCWSTR file) {
    return reinterpret_cast<ULONG_PTR>(
        ShellExecuteW(nullptr, verb, file, nullptr, folder.path().u16string().c_str(), 1));
  };
  const std::string name = "-a $(b); 'c'";
  std::filesystem::create_directory(folder / name);
  EXPECT_EQ(open(u"open", u"missing"), 2u);
  EXPECT_EQ(open(u"print", u"."), 31u);
  ASSERT_GT(open(u"open", u"-a $(b); 'c'"), 32u);

  // The id is written after the arguments, so its newline means that both files are complete.
  ASSERT_TRUE(Eventually([&] { return ReadText(opener / "id").ends_with('\n'); }));
  EXPECT_EQ(ReadText(opener / "arguments"),
            "1|" + (folder / name).string() + '|' + folder.path().string() + '|');
  const pid_t child = std::stoi(ReadText(opener / "id"));
  ASSERT_EQ(kill(child, SIGKILL), 0);
  EXPECT_TRUE(Eventually([&] { return kill(child, 0) != 0; }));  // a zombie takes signals
}

}  // namespace
}  // namespace compat
