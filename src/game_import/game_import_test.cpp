/*
 * Runs the import on real folders in a temporary place and compares the stage, the flags, the
 * recorded path and the installed files. Most tests call the worker's body directly through
 * RunWorker, which also checks that these outcomes agree with each other. The last two go through
 * GameImport, first with scripted answers and then with real dialogs on a test desktop.
 */
#include "game_import/game_import.h"

#include <gmock/gmock.h>
#include <objbase.h>
#include <sys/stat.h>

#include <functional>
#include <future>

#include "game_import/testing/file_tree.h"
#include "game_import/testing/real_dialogs.h"
#include "launcher/data/settings_files.h"
#include "testing/hardships.h"
#include "testing/scripted_dialogs.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using namespace orvane::testing;

class Import : public testing::Test {
 protected:
  Import() {
    // Everyone gets full access, so that a test which changes its user is not shut out.
    fs::permissions(folder_.path(), fs::perms::all);
    // Start needs a thread that has entered COM. The destructor leaves it again.
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
  }
  ~Import() override { CoUninitialize(); }

  // The last stage. It reports a completion just when the flags do and the path is recorded.
  std::u16string RunWorker() {
    // Tests call this repeatedly, and a path recorded by the run before must not pass for this
    // one's. The error is ignored, for there may be no such file.
    fs::remove(program_ / "launcher.toml", ignored_);
    // Begins as Start would leave it, so that the clearing can be seen.
    ImportState state{.importing = true};
    RunGameImport({&state, record_, source_, installation_});
    const bool is_complete = state.import_stage.starts_with(u"Game import completed");
    EXPECT_TRUE(!state.importing && state.import_completed == is_complete &&
                state.import_failed != is_complete);
    EXPECT_EQ(ReadImportedGamePath(program_), is_complete ? installation_ : "");
    return state.import_stage;
  }

  // The copy keeps the archive itself, and its entries appear under "extracted" in a folder named
  // without the extension.
  FileTree Installed() const {
    FileTree tree = game_;
    tree["extracted/DATA/CPK/Movie/a/b"] = std::string(1 << 20, 'm');
    tree["extracted/DATA/CPK/Movie/c"] = "c";
    return tree;
  }

  const TempFolder folder_;
  const fs::path program_ = folder_ / "program";
  // Binds the folder of the settings, so only the installation's path is left to pass. It copies
  // program_, which must therefore be declared before it.
  const RecordInstallation record_ = std::bind_front(RecordImportedGamePath, program_);
  const fs::path source_ = folder_ / "Game";
  // Begins with the source's name, has spaces and goes beyond ASCII. Compared as text it would
  // seem to lie inside "Game"; compared by elements it does not.
  const fs::path destination_ = folder_ / "Game 2 für Jörg";
  const fs::path installation_ = destination_ / "Tavric Veyra Recomp Game";
  // The names are in capitals although the import looks for "data/cpk". The big file takes more
  // than one block of the copy, and the entries add up to one byte over 1 MiB, which is reported
  // as 1.
  const FileTree game_ = {
      {"DEFAULT.XEX", "image"},
      {"DEFAULT.XEX.tmp", ""},
      {"DATA/big", std::string(2 << 20, 'b')},
      {"DATA/CPK/Movie.CPK", Pack({{"a/b", std::string(1 << 20, 'm')}, {"c", "c"}})}};
  const std::u16string completed_ = u"Game import completed: 2 files extracted (1 MiB)";
  std::error_code ignored_;
};

TEST_F(Import, GoesOverAnEarlierOneFromAReadOnlySource) {
  const OrdinaryUser user;
  WriteTree(source_, game_);
  // The files may be read but not written, and the second run still has to replace their copies.
  for (const auto& [name, content] : game_) fs::permissions(source_ / name, fs::perms::owner_read);
  // A folder that may not be listed, a dangling link and a pipe are passed over without failing
  // the import.
  fs::create_directory(source_ / "private");
  fs::permissions(source_ / "private", fs::perms::none);
  fs::create_symlink("nowhere", source_ / "dangling");
  mkfifo((source_ / "pipe").c_str(), 0600);
  EXPECT_EQ(RunWorker(), completed_);
  // Old contents under the same names must give way, both in the copy and among the extracted
  // files.
  WriteTree(installation_, {{"DEFAULT.XEX", "old"}, {"extracted/DATA/CPK/Movie/c", "old"}});
  EXPECT_EQ(RunWorker(), completed_);
  EXPECT_TRUE(ReadTree(installation_) == Installed());
  // Empty, it can be removed directly, whereas clearing it as a tree would mean opening it.
  fs::remove(source_ / "private");
}

TEST_F(Import, NamesInTheSourceLeadNowhereElse) {
  const std::string archive = Pack({{"x", "1"}});
  // Backslashes, a drive and a share are ordinary characters in names on this host, but lead
  // elsewhere in the system's file calls. The fourth is refused at its folder, before "z" is
  // looked at. The last has the stem "..", so its entries go to a folder with the full name
  // instead.
  const std::pair<const char*, std::u16string> cases[] = {
      {"..\\..\\x", u"Copy failed: ..\\..\\x"},
      {"C:\\x", u"Copy failed: C:\\x"},
      {"\\\\h\\x", u"Copy failed: \\\\h\\x"},
      {"..\\..\\y/z", u"Copy failed: ..\\..\\y"},
      {"\xFF.cpk", u"Copy failed: \uFFFD.cpk"},
      {"...cpk", u"Game import completed: 1 files extracted (0 MiB)"}};
  for (const auto& [name, stage] : cases) {
    WriteTree(source_, {{name, archive}});
    EXPECT_EQ(RunWorker(), stage);
    fs::remove_all(source_);
  }
  // A refused name fails the listing, which comes before the first folder is created, so only the
  // last row has left anything.
  EXPECT_EQ(ReadTree(installation_), (FileTree{{"...cpk", archive}, {"extracted/...cpk/x", "1"}}));
  // With the expected places gone, whatever remains would have been written somewhere else.
  for (const fs::path& known : {program_, installation_}) fs::remove_all(known);
  EXPECT_EQ(ReadTree(folder_.path()), FileTree());
}

TEST_F(Import, TakesWhatLiesBehindLinksUnlessTheyLeadInACircle) {
  WriteTree(source_, game_);
  fs::rename(source_ / "DATA/CPK", folder_ / "game");  // not "Game" to this disk
  // Relative to DATA, this leads to the folder just moved out of the source.
  fs::create_directory_symlink("../../game", source_ / "DATA/CPK");
  EXPECT_EQ(RunWorker(), completed_);
  EXPECT_TRUE(ReadTree(installation_) == Installed());

  // These lead to the folder that holds the link, to one further up the walk, and to one that
  // contains them all.
  for (const char* const target : {".", "../Game/DATA", "/"}) {
    fs::create_directory_symlink(target, folder_ / "game/back");
    EXPECT_EQ(RunWorker(), u"Copy failed: DATA/CPK/back") << target;
    fs::remove(folder_ / "game/back");
  }
}

TEST_F(Import, AFailureIsNamedAndNothingIsRecorded) {
  // A file stands where a folder is due, or two names differ only in case, or an archive is
  // damaged, or the settings have no folder. A blocked DATA shows at Movie.CPK because "CPK" sorts
  // before "big", and "BIG" sorts before "big", so the latter is the one refused.
  const struct {
    FileTree obstacle;
    std::u16string stage;
  } cases[] = {
      {{{installation_, ""}}, u"Could not create the selected installation folder"},
      {{{installation_ / "DATA", ""}}, u"Copy failed: DATA/CPK/Movie.CPK"},
      {{{source_ / "DATA/BIG", ""}}, u"Copy failed: DATA/big"},
      {{{source_ / "z.cpk", "short"}},
       u"CPK extraction failed: z.cpk\nThe CPK archive is too small"},
      {{{source_ / "z.cpk", Pack({{"a", "1"}, {"b", "2"}}).substr(0, 4097)}},
       u"CPK extraction failed: z.cpk\nThe CPK archive is cut off"},
      {{{program_, ""}}, u"Files extracted, but the installation path could not be saved"},
  };
  for (const auto& row : cases) {
    WriteTree(source_, game_);
    WriteTree(folder_.path(), row.obstacle);
    EXPECT_EQ(RunWorker(), row.stage);
    // An obstacle must not reach the next row.
    for (const fs::path& used : {source_, program_, destination_}) fs::remove_all(used);
  }
}

TEST_F(Import, HalfAWalkIsNoSuccess) {
  // Where the source's name is long enough, one of its files has too long a path.
  const fs::path padded = source_.string() + std::string(4000 - source_.string().size(), '/');
  WriteTree(source_, {{"a", "1"}, {std::string(200, 'b'), "2"}});
  ImportState state;
  RunGameImport({&state, record_, padded, installation_});
  // The listing fails as a whole, so "a" is not installed alone and called a success.
  EXPECT_TRUE(state.import_failed && !state.import_completed);
  EXPECT_EQ(state.import_stage, u"Copy failed: " + std::u16string(200, u'b'));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(Import, MemoryThatRunsOutFailsOnlyTheImport) {
  // The header claims 8 MiB * 255 = 2040 MiB, just what the decoder still accepts, so the refusal
  // has to come from the allocation.
  constexpr uint32_t kStreamSize = 8 << 20;
  orvane::image_builder::ByteWriter huge;
  huge.Text("CRILAYLA", 8).Little<uint32_t>(kStreamSize * 255).Little<uint32_t>(kStreamSize);
  const orvane::cpk_builder::File file{"", "huge", huge.Zeros(kStreamSize + 256).Take()};
  WriteTree(source_, {{"a.cpk", TextOf(orvane::cpk_builder::BuildCpk({{file}}))}});
  const auto run_with_little_memory = [&] {
    // An exit test runs in a child process, so the limit of 1 GiB does not touch the other tests.
    const rlimit limit{1 << 30, 1 << 30};
    setrlimit(RLIMIT_AS, &limit);
    // The exit code carries the result to the parent.
    _exit(RunWorker() == u"Not enough memory to import the game" ? 0 : 1);
  };
  EXPECT_EXIT(run_with_little_memory(), testing::ExitedWithCode(0), "");
}
#endif

TEST_F(Import, ChecksTheAnswersBeforeItStarts) {
  GameImport import(record_);
  // The dialog cannot be shown, which reads like a cancel.
  EXPECT_EQ(import.Start(nullptr), u"GAME IMPORT CANCELLED") << "without a display";

  const compat::TestDesktop desktop({.size = {320, 200}, .has_window_manager = false});
  const ScriptedDialogs dialogs;
  WriteTree(source_, game_);
  // Here "data/cpk" is a file, not a folder. GAME differs from the source only in case.
  WriteTree(folder_.path(), {{"bare/default.xex", ""}, {"bare/data/cpk", ""}, {"GAME/x", ""}});
  fs::create_directory_symlink(source_ / "DATA", folder_ / "link");
  // Has the name of the install folder, so choosing "bare" would install into the source through
  // this link.
  fs::create_directory_symlink(source_, folder_ / "bare/Tavric Veyra Recomp Game");
  const auto start = [&](std::initializer_list<fs::path> answers) {
    dialogs.Answer(answers);
    return import.Start(nullptr).value_or(u"");
  };
  const fs::path executable = source_ / "DEFAULT.XEX";
  // No answer cancels the first dialog, and a single one cancels the second.
  EXPECT_EQ(start({}), u"GAME IMPORT CANCELLED");
  EXPECT_EQ(start({executable}), u"GAME IMPORT CANCELLED");
  EXPECT_EQ(start({source_ / "DEFAULT.XEX.tmp"}), u"SELECT DEFAULT.XEX FROM THE ORIGINAL GAME");
  EXPECT_EQ(start({folder_ / "bare/default.xex"}),
            u"THE SELECTED FOLDER DOES NOT CONTAIN DATA\\CPK");
  for (const char* inside : {"Game", "GAME", "link", "bare"}) {
    EXPECT_EQ(start({executable, folder_ / inside}),
              u"DESTINATION CANNOT BE INSIDE THE ORIGINAL GAME FOLDER")
        << inside;
  }
  // Refused starts leave no outcome behind.
  EXPECT_EQ(import.TakeReport().kind, ImportReport::Kind::kIdle);

  // A file in place of the settings' folder makes the recording fail, after all else has worked.
  // The failure is reported once.
  WriteText(program_, "");
  EXPECT_EQ(start({executable, folder_.path()}), u"IMPORTING GAME FILES...");
  import.Wait();
  EXPECT_EQ(import.TakeReport().kind, ImportReport::Kind::kFailed);
  EXPECT_EQ(import.TakeReport().kind, ImportReport::Kind::kIdle);
}

TEST_F(Import, WorksThroughTheRealDialogsWhileSettingsAreSaved) {
  WriteTree(source_, game_);
  fs::create_directories(destination_);
  const compat::TestDesktop desktop;
  const RealDialogs dialogs(desktop);
  // Start does not return while its dialogs are open, so another thread has to answer them.
  auto player = std::async(std::launch::async, [&] {
    dialogs.Choose("Select the legally owned default.xex", source_ / "DEFAULT.XEX");
    dialogs.Choose("Choose where the extracted game will be installed", destination_);
  });
  GameImport import(record_);
  const std::optional<std::u16string> status = import.Start(nullptr);
  player.get();
  ASSERT_EQ(status, u"IMPORTING GAME FILES...");
  ImportReport report;
  do {
    // Saves the settings over and over while the worker records its path among them; neither may
    // undo the other.
    EXPECT_TRUE(CollectLauncherSettings(program_, {}));
    report = import.TakeReport();
  } while (report.kind == ImportReport::Kind::kRunning);
  EXPECT_TRUE(report.kind == ImportReport::Kind::kCompleted && report.progress == 1);
  EXPECT_EQ(report.stage, completed_);
  EXPECT_EQ(ReadImportedGamePath(program_), installation_);
  EXPECT_TRUE(ReadTree(installation_) == Installed());
}

}  // namespace
}  // namespace veyra
