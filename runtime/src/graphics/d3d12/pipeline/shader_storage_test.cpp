// The storage as the cache uses it: over runs that end well, that are killed, and that find files
// from anybody.
#include <gmock/gmock.h>
#include <xxhash.h>

#include <chrono>
#include <csignal>
#include <random>
#include <set>
#include <thread>

#include "testing/cache_fixture.h"
#include "testing/captured_log.h"
#include "testing/hardships.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using ::testing::ElementsAre;
using testing::ReadText;
using ::testing::StartsWith;
using testing::WriteText;

// PathOf spells this number out as the file name, so the two have to change together.
constexpr uint32_t kTitle = 0x0BADC0DE;
// Eight bytes here and twelve in the pipeline header, which is where the offsets 8 and 12 in the
// tests come from.
const std::string kShaderHeader = "BRSH\x20\x20\x12\x19"s;
const std::string kPipelineHeader = "BRPSDXRT\x20\x26\x02\x26"s;

// Gives the bytes as they lie in memory, so it matches the files only on a little-endian host.
template <typename T>
std::string Bytes(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Copies because the offset need not be aligned: the first description starts at 12 + 8 = 20. The
// caller makes sure that the value lies within the string.
template <typename T>
T ValueAt(const std::string& bytes, size_t offset) {
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

// The hash covers the microcode alone, not the word after it, whose top bit marks a pixel shader
// and whose other 31 bits count words. Three words of a pixel shader give 0x80000003 and a record
// of 12 + 12 = 24 bytes.
std::string ShaderRecord(const Microcode& code, bool is_pixel) {
  const std::string words(reinterpret_cast<const char*>(code.data()), code.size() * 4);
  return Bytes(XXH3_64bits(words.data(), words.size())) +
         Bytes(static_cast<uint32_t>(code.size() | uint32_t{is_pixel} << 31)) + words;
}

// A record has a fixed size of 72 bytes: 8 of hash and the 64 of the description that it covers.
std::string PipelineRecord(const PipelineDescription& description) {
  return Bytes(XXH3_64bits(&description, 64)) + Bytes(description);
}

struct Files {
  bool operator==(const Files&) const = default;

  std::string shaders;
  std::string pipelines;
};

struct Counts {
  bool operator==(const Counts&) const = default;
  friend void PrintTo(const Counts& counts, std::ostream* out) {
    *out << counts.shaders << " shaders, " << counts.pipelines << " pipelines";
  }

  int shaders = 0;
  int pipelines = 0;
};

// What is left of files that may end anywhere, and what of it can be loaded.
std::pair<Files, Counts> WholeRecordsOf(const Files& files) {
  // Starting from full headers gives the right answer for a file cut within its header too, as
  // that one is begun again. Neither headers nor hashes are checked, so this is for files that
  // were cut short, not for damaged ones.
  Files whole = {kShaderHeader, kPipelineHeader};
  std::set<uint64_t> hashes;
  // The copy grows by exactly the records that were taken over, so its size is also the offset of
  // the next one.
  for (size_t at = 8; at + 12 <= files.shaders.size(); at = whole.shaders.size()) {
    // Widened before the multiplication, since a count of up to 31 bits times four does not fit 32
    // bits.
    const size_t size = 12 + 4 * size_t{ValueAt<uint32_t>(files.shaders, at + 8) & INT32_MAX};
    if (at + size > files.shaders.size()) break;
    // A set, because two runs may each store the same shader, which loads only once.
    hashes.insert(ValueAt<uint64_t>(files.shaders, at));
    whole.shaders += files.shaders.substr(at, size);
  }
  Counts counts = {static_cast<int>(hashes.size())};
  for (size_t at = 12; at + 72 <= files.pipelines.size(); at += 72) {
    whole.pipelines += files.pipelines.substr(at, 72);
    // The vertex shader's hash is at the start of the description and the pixel shader's 16 bytes
    // in. A pipeline whose shader was lost stays in the file but is not counted, so every pipeline
    // here is taken to have a pixel shader.
    counts.pipelines += hashes.contains(ValueAt<uint64_t>(files.pipelines, at + 8)) &&
                        hashes.contains(ValueAt<uint64_t>(files.pipelines, at + 24));
  }
  return {whole, counts};
}

class Title : public CacheFixture {
 public:
  explicit Title(const std::filesystem::path& root) : root_(root) {}

  // Returns what the log says was loaded.
  Counts Start(int creation_threads = 0) {
    StartCache(creation_threads);
    return Load();
  }
  Counts Load() {
    const testing::CapturedLog log(log::gpu_category(), LogLevel::kInfo);
    cache->InitializeShaderStorage(root_, kTitle, true);
    // A count stays 0 when the log has no line for it, as with new files.
    Counts counts;
    for (const std::string& line : log.lines()) {
      std::sscanf(line.c_str(), "info: Translated %d shaders from the storage", &counts.shaders);
      std::sscanf(line.c_str(), "info: Created %d graphics pipelines", &counts.pipelines);
    }
    return counts;
  }
  // Destroying the cache closes its storage, which writes what is still queued. Tests read the
  // files after this when they need all the records.
  void Stop() { cache.reset(); }

  // Each has a pixel shader of its own; all have the same vertex shader.
  const Pipeline* Configure(uint32_t number) {
    return cache->ConfigurePipeline(Request(
        TestVertexShader(), TestPixelShader(number),
        number % 2 ? xenos::PrimitiveType::kPointList : xenos::PrimitiveType::kTriangleList));
  }

  std::filesystem::path PathOf(const char* extension) const {
    return root_ / "shaders" / "shareable" / ("0BADC0DE"s + extension);
  }
  Files Read() const { return {ReadText(PathOf(".xsh")), ReadText(PathOf(".rtv.d3d12.xpso"))}; }
  void Write(const Files& files) const {
    WriteText(PathOf(".xsh"), files.shaders);
    WriteText(PathOf(".rtv.d3d12.xpso"), files.pipelines);
  }

  // A whole run.
  Files Play(uint32_t pipeline_count, int creation_threads = 0) {
    Start(creation_threads);
    for (uint32_t i = 0; i < pipeline_count; ++i) Configure(i);
    while (cache->IsCreatingPipelines()) std::this_thread::yield();
    Stop();
    return Read();
  }

 private:
  const std::filesystem::path root_;
};

class ShaderStorageTest : public ::testing::Test {
 protected:
  // Declared before the title, so that it is destroyed after it and the cache has closed its files
  // when the folder goes.
  const testing::TempFolder folder_;
  Title title_{folder_.path()};
};

TEST_F(ShaderStorageTest, TheFilesHaveTheirFormatAndShutDownLosesNothing) {
  EXPECT_EQ(title_.Play(0), (Files{kShaderHeader, kPipelineHeader}));
  title_.Start();
  // Copied, because the pipeline does not outlive the cache that Stop destroys.
  const PipelineDescription description = title_.Configure(0)->description;
  title_.Stop();
  const Files expected = {kShaderHeader + ShaderRecord(TestVertexShader(), false) +
                              ShaderRecord(TestPixelShader(), true),
                          kPipelineHeader + PipelineRecord(description)};
  EXPECT_EQ(title_.Read(), expected);

  // The other path has its own pipelines, and shares the shaders.
  title_.host.uses_interlock = true;
  // Play returns the file of the path without interlock, which this run must have left as it was.
  EXPECT_EQ(title_.Play(1), expected);
  const std::string interlock = ReadText(title_.PathOf(".rov.d3d12.xpso"));
  EXPECT_THAT(interlock, StartsWith("BRPSDXRO"));
  EXPECT_EQ(interlock.size(), 12u + 72);
}

TEST_F(ShaderStorageTest, LaterRunsHaveEveryPipelineAtOnceAndAddNothing) {
  const Files first = title_.Play(5, 2);
  for (int run = 0; run < 10; ++run) {
    // Slow enough that the creation threads are still at it when the queue is empty.
    title_.host.root_signature = [this](const DxbcShader&, const DxbcShader*, bool) {
      std::this_thread::sleep_for(2ms);
      return title_.signature.Get();
    };
    // Runs 0 to 9 use each number of creation threads from 0 to 4 twice. Six shaders are five
    // pixel shaders and the shared vertex shader.
    EXPECT_EQ(title_.Start(run % 5), (Counts{6, 5}));
    // The state is checked without waiting, so Start may return only when the stored pipelines are
    // finished, not merely queued.
    for (uint32_t i = 0; i < 5; ++i) EXPECT_TRUE(title_.Configure(i)->state);
    // What is known already is read again and left alone.
    const Pipeline* known = title_.Configure(0);
    // A second load reports the shaders again but creates no pipeline. The pointer compared below
    // shows that the existing entry was not replaced either.
    EXPECT_EQ(title_.Load(), (Counts{6, 0}));
    EXPECT_EQ(title_.Configure(0), known);
    title_.Stop();
    EXPECT_EQ(title_.Read(), first);
  }
}

TEST_F(ShaderStorageTest, APipelineThatNeverWorksIsStoredOnce) {
  for (int run = 0; run < 3; ++run) {
    title_.Start(1);
    title_.cache->ConfigurePipeline(title_.Request(TestVertexShader(), TestPixelShader(),
                                                   xenos::PrimitiveType::kLinePatch,
                                                   HostVertexShaderType::kLineDomainCPIndexed));
    title_.Stop();
    // The header and one record make 84 bytes. The first run stores the description although
    // creation fails, and the later runs must recognise it instead of adding it again.
    EXPECT_EQ(title_.Read().pipelines.size(), 12u + 72);
  }
}

TEST_F(ShaderStorageTest, TwoRunsAtOnceTearNoRecordOfEachOther) {
  // The two runs take the numbers 0 to 149 and 150 to 299, so they share only the vertex shader.
  // Both may store that one, yet it counts once: 301 shaders and 300 pipelines.
  constexpr uint32_t kEach = 150;
  Title other(folder_.path());
  title_.Start();
  other.Start();
  for (uint32_t i = 0; i < kEach; ++i) {
    title_.Configure(i);
    other.Configure(kEach + i);
    // Submissions end after the 60th and the 120th pipeline, so that records can be written in the
    // middle of the other run's work and not just at the end.
    if (i % 60 == 59) title_.cache->EndSubmission();
  }
  title_.Stop();
  other.Stop();
  EXPECT_EQ(title_.Start(), (Counts{2 * kEach + 1, 2 * kEach}));
}

TEST_F(ShaderStorageTest, RunsThatBeginMeanwhileCutNothingOff) {
  constexpr uint32_t kCount = 600;
  title_.Start();
  std::atomic<bool> is_done = false;
  // Every opening looks for a torn record to cut off. Without the lock it could take a record that
  // the first title is just writing for one, and shorten the file under it.
  std::jthread others([&] {
    while (!is_done) Title(folder_.path()).Play(0);
  });
  for (uint32_t i = 0; i < kCount; ++i) {
    title_.Configure(i);
    // Ending a submission after each pipeline spreads the writing over many small pieces, with an
    // opening possible between any two.
    title_.cache->EndSubmission();
  }
  title_.Stop();
  // Has to come before the join, or the other thread never leaves its loop.
  is_done = true;
  others.join();
  EXPECT_EQ(title_.Start(), (Counts{kCount + 1, kCount}));
}

TEST_F(ShaderStorageTest, WhatComesAfterAFullDiskIsKept) {
  for (const size_t room : {0, 5, 500}) {  // for nothing, for half a header, for a few records
    SCOPED_TRACE(room);
    // The previous round ended with Stop, so no cache has these files open when they are removed.
    std::filesystem::remove_all(folder_ / "shaders");
    {
      const testing::FullDisk disk(room);
      title_.Start();
      for (uint32_t i = 0; i < 10; ++i) title_.Configure(i);
      title_.cache->EndSubmission();
      // Time for the writer to run into the full disk. If it is slower than that, the test still
      // passes but shows less.
      std::this_thread::sleep_for(50ms);
    }
    for (uint32_t i = 10; i < 13; ++i) title_.Configure(i);
    title_.Stop();
    // Thirteen pipelines, so the ten that were added while there was no room must have been kept
    // back and written later, along with the three that follow.
    EXPECT_EQ(title_.Start(), (Counts{14, 13}));
    title_.Stop();
  }
}

TEST_F(ShaderStorageTest, WithoutItsFilesTheCacheGoesOn) {
  // Expects exactly one error, so neither the new pipeline nor the end of the submission may
  // report the lost storage again. Removing the folder clears the obstacle for the next case.
  const auto expect_error = [&](const std::string& start) {
    const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
    title_.cache->InitializeShaderStorage(folder_.path(), kTitle, true);
    EXPECT_TRUE(title_.Configure(0)->state);
    title_.cache->EndSubmission();
    EXPECT_THAT(log.lines(),
                ElementsAre(StartsWith("error: " + start +
                                       ", persistent shader storage will be disabled: ")));
    std::filesystem::remove_all(folder_ / "shaders");
  };
  // A file where the folder should be keeps the folder from being created. In the two cases after
  // it, a folder with the name of a file keeps that file from being opened.
  WriteText(folder_ / "shaders", "");
  expect_error("Failed to create the shareable shader storage directory");
  std::filesystem::create_directories(title_.PathOf(".rtv.d3d12.xpso"));
  expect_error("Failed to open the Direct3D 12 pipeline description storage file for writing");
  std::filesystem::create_directories(title_.PathOf(".xsh"));
  expect_error("Failed to open the guest shader storage file for writing");
}

TEST_F(ShaderStorageTest, FilesCutAtEveryLengthKeepTheirWholeRecordsAndGoOnFromThere) {
  const Files full = title_.Play(2);
  for (std::string Files::*file : {&Files::shaders, &Files::pipelines}) {
    // One file is cut while the other stays full. The pipeline file has 156 bytes here; cut to
    // 100, it keeps 84 and loads one pipeline, with all three shaders.
    for (size_t length = 0; length < (full.*file).size(); ++length) {
      SCOPED_TRACE(length);
      Files cut = full;
      (cut.*file).resize(length);
      title_.Write(cut);
      const auto [whole, counts] = WholeRecordsOf(cut);
      ASSERT_EQ(title_.Start(), counts);
      // Read while the cache is running: the torn end has to be gone once Start returns, before
      // anything is appended.
      ASSERT_EQ(title_.Read(), whole);
      for (uint32_t i = 0; i < 2; ++i) title_.Configure(i);
      title_.Stop();
      // Only the lost records may be added, and in the old order, for the bytes to be the same
      // again. A pipeline whose record survived must not be stored twice because its shader was
      // missing.
      ASSERT_EQ(title_.Read(), full);
    }
  }
}

TEST_F(ShaderStorageTest, DamageEndsAFile) {
  const Files full = title_.Play(2);
  // The offset of the first pixel shader, which another one follows. Damage here costs both, as
  // nothing after a bad record is kept. Byte 11 of a record is the top of its count, where 0x40
  // adds 2^30 words; byte 20 is in the microcode, where only the hash can tell.
  const size_t second_shader = 8 + ShaderRecord(TestVertexShader(), false).size();
  const struct {
    int line;
    std::string Files::*file;
    size_t offset;
    size_t length_left;
  } kCases[] = {
      {__LINE__, &Files::shaders, 0, 8},
      {__LINE__, &Files::shaders, 4, 8},
      {__LINE__, &Files::shaders, second_shader + 11, second_shader},  // asks for 4 GiB
      {__LINE__, &Files::shaders, second_shader + 20, second_shader},
      {__LINE__, &Files::pipelines, 7, 12},
      {__LINE__, &Files::pipelines, 8, 12},
      {__LINE__, &Files::pipelines, 12 + 40, 12},
      {__LINE__, &Files::pipelines, 12 + 72, 12 + 72},
  };
  for (const auto& test : kCases) {
    Files damaged = full, expected = full;
    (damaged.*test.file)[test.offset] ^= 0x40;
    (expected.*test.file).resize(test.length_left);
    title_.Write(damaged);
    // A run without draws adds nothing, so this sees just what opening left. The file that was not
    // damaged must stay whole, even if its pipelines have lost their shaders.
    EXPECT_EQ(title_.Play(0), expected) << test.line;
  }
}

TEST_F(ShaderStorageTest, WhatNoDrawCanProduceIsSkippedAndKept) {
  Files files = title_.Play(1);
  // Skips the header and the record's hash.
  const auto sound = ValueAt<PipelineDescription>(files.pipelines, 12 + 8);
  using Change = void (*)(PipelineDescription&);
  for (const Change change : std::initializer_list<Change>{
           [](auto& d) { d.vertex_modification |= 7 << 16; },
           [](auto& d) { d.vertex_modification |= uint64_t{7} << 32; },
           [](auto& d) {
             d.vertex_modification |= uint64_t{4} << 32;
             d.geometry_shader = GeometryShaderType::kQuadList;
           },
           [](auto& d) { d.render_targets[0].alpha_dest = HostBlendFactor{15}; },
           [](auto& d) { d.vertex_hash = d.pixel_hash; },
           [](auto& d) { d.pixel_hash = d.vertex_hash; },
           [](auto& d) { d.pixel_hash = 1; },
       }) {
    // Each change starts from the sound description, and its record gets a matching hash. Opening
    // thus has no reason to cut it off, and loading has to judge the values.
    PipelineDescription description = sound;
    change(description);
    files.pipelines += PipelineRecord(description);
  }
  // A repeated record, which must not create a second pipeline.
  files.pipelines += PipelineRecord(sound);
  // The first has the vertex shader's hash but the other type, and the second has no words at all.
  // Four shader records with three different hashes give the three shaders expected below.
  files.shaders += ShaderRecord(TestVertexShader(), true) + ShaderRecord({}, false);
  title_.Write(files);
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  EXPECT_EQ(title_.Start(), (Counts{3, 1}));
  EXPECT_THAT(log.lines(), ::testing::Each(StartsWith("info: ")));
  title_.Stop();
  // Skipping must not cut: the sound record after the odd ones is still there, and so are they.
  EXPECT_EQ(title_.Read(), files);
}

TEST_F(ShaderStorageTest, AShaderStoredForTheWrongStageIsStoredAgain) {
  Files files = title_.Play(1);
  // Flips the type bit in the first record, turning the vertex shader into a pixel shader.
  files.shaders[kShaderHeader.size() + 11] ^= '\x80';  // No hash covers it.
  title_.Write(files);
  // The file now holds the mislabelled record, the pixel shader and the vertex shader once more.
  // The last run must find that third record and add no fourth.
  const Files mended = title_.Play(1);
  EXPECT_EQ(title_.Start(), (Counts{2, 1}));
  title_.Stop();
  EXPECT_EQ(title_.Play(1), mended);
}

TEST_F(ShaderStorageTest, MutatedFilesWithRightHashesAreSurvived) {
  const auto sound = ValueAt<PipelineDescription>(title_.Play(1).pipelines, 12 + 8);
  // The fixed seed makes a failing round repeatable.
  std::mt19937 random(1);
  // Flips between none and `most` bits. One bit may be hit twice, which restores it. The span must
  // not be empty.
  const auto mutate = [&](std::span<uint32_t> words, uint32_t most) {
    for (auto count = random() % (most + 1); count; --count) {
      words[random() % words.size()] ^= 1u << random() % 32;
    }
  };
  int created = 0;
  for (int round = 0; round < testing::Rounds(20, 1000); ++round) {
    Files files = {kShaderHeader, kPipelineHeader};
    for (uint32_t i = 0; i < 32; ++i) {
      Microcode vertex = TestVertexShader(i), pixel = TestPixelShader(i);
      mutate(vertex, 6);
      mutate(pixel, 6);
      auto words = std::bit_cast<std::array<uint32_t, 16>>(sound);
      mutate(words, 24);
      auto description = std::bit_cast<PipelineDescription>(words);
      // The hashes are set after the mutation, so that the pipeline still finds its shaders and
      // gets past the lookup. About one in eight goes without a pixel shader.
      description.vertex_hash = XXH3_64bits(vertex.data(), vertex.size() * 4);
      description.pixel_hash = random() % 8 ? XXH3_64bits(pixel.data(), pixel.size() * 4) : 0;
      // About one vertex shader in sixteen is stored for the wrong stage, so its pipeline has to
      // be passed over.
      files.shaders += ShaderRecord(vertex, random() % 16 == 0) + ShaderRecord(pixel, true);
      files.pipelines += PipelineRecord(description);
    }
    title_.Write(files);
    // The same records for the interlock path. Only the first eight bytes differ, and the version
    // after them is kept.
    WriteText(title_.PathOf(".rov.d3d12.xpso"), "BRPSDXRO" + files.pipelines.substr(8));
    // The periods 4, 5, 7 and 3 share no factor, so the settings and thread counts meet in ever
    // new combinations over the rounds.
    title_.host.uses_interlock = round % 4 == 1;
    title_.host.targets.depth_float24_convert_in_pixel_shader = round % 4 == 2;
    title_.host.bindless_resources_used = round % 5 == 1;
    title_.host.targets.edram.scale_x = round % 7 == 1 ? 3 : 1;
    created += title_.Start(round % 3).pipelines;
    title_.Stop();
    ASSERT_EQ(title_.Read(), files);
    // The device may refuse any of them.
    compat::TakeDeviceReports();
  }
  // Guards against a test that passes because everything was skipped. Twenty rounds hold 640
  // descriptions.
  EXPECT_GT(created, 100);
}

// The killed runs are forked, so this process has no device, and no thread, at those times.
TEST(ShaderStorageDeathTest, AKilledRunLeavesRecordsThatTheNextLoads) {
  std::mt19937 random(1);
  for (int round = 0; round < testing::Rounds(10, 200); ++round) {
    const testing::TempFolder folder;
    // Drawn before the fork, as a draw in the child would not advance the generator here and each
    // round would get the same delay.
    const std::chrono::microseconds delay(random() % 40'000);
    const auto play_until_killed = [&] {
      Title title(folder.path());
      title.Start(round % 3);
      std::jthread killer([&] {
        std::this_thread::sleep_for(delay);
        // Ends the whole process at once: no destructor runs, so the storage is not closed and the
        // queue is lost.
        std::raise(SIGKILL);
      });
      for (uint32_t i = 0;; ++i) {
        title.Configure(i);
        // Few records in a call, or many, which the end may find half written.
        if (round % 2 || i % 32 == 0) title.cache->EndSubmission();
        while (i % 8 == 0 && title.cache->IsCreatingPipelines()) std::this_thread::yield();
      }
    };
    EXPECT_EXIT(play_until_killed(), ::testing::KilledBySignal(SIGKILL), "");
    Title title(folder.path());
    // Worked out before Start, which cuts the torn ends off.
    const auto [whole, counts] = WholeRecordsOf(title.Read());
    ASSERT_EQ(title.Start(), counts);
    ASSERT_EQ(title.Read(), whole);
  }
}

TEST(ShaderStorageDeathTest, FramesBringTheLastPipelinesIntoTheFiles) {
  const testing::TempFolder folder;
  const auto play_until_killed = [&] {
    Title title(folder.path());
    title.Start(2);
    for (uint32_t i = 0; i < 5; ++i) title.Configure(i);
    // A few frames do, unless the machine is short of breath.
    for (int frame = 0; frame < 3000; ++frame) {
      title.cache->EndSubmission();
      std::this_thread::sleep_for(10ms);
      // Leaves as soon as the files have all five. Otherwise the loop gives up after about 30
      // seconds, and the check in the parent fails.
      if (WholeRecordsOf(title.Read()).second.pipelines == 5) break;
    }
    // Dying here keeps Close from writing the rest, so whatever the parent finds was written
    // because of the frames.
    std::raise(SIGKILL);
  };
  EXPECT_EXIT(play_until_killed(), ::testing::KilledBySignal(SIGKILL), "");
  EXPECT_EQ(Title(folder.path()).Start(), (Counts{6, 5}));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
