/*
 * Checks the wildcard matcher for file names against a table of known answers, against a recursive
 * matcher on random input, and on an input that is hard for backtracking. The random names and
 * patterns are short, because the recursive matcher can take exponential time. Each test sets a
 * rule on an engine before it asks for a match.
 */
#include <gtest/gtest.h>
#include <orvane/filesystem/wildcard_engine.h>

#include <random>
#include <string>

#include "testing/long_tests.h"

namespace orvane::filesystem {
namespace {

bool Matches(std::string_view pattern, std::string_view name) {
  WildcardEngine engine;
  engine.SetRule(pattern);
  return engine.Match(name);
}

TEST(WildcardEngine, FindsWhatThePatternMeans) {
  struct Case {
    int line;
    const char* pattern;
    const char* name;
    bool expected;
  };
  // Only the exact pattern *.* is turned into a lone star, so it matches no_dot, while *.*t goes
  // through the ordinary matching and needs a dot.
  const Case cases[] = {
      {__LINE__, "", "anything", true},           {__LINE__, "*", "", true},
      {__LINE__, "*.*", "no_dot", true},          {__LINE__, "save.dat", "SAVE.DAT", true},
      {__LINE__, "save.dat", "save.data", false}, {__LINE__, "save.dat", "save.da", false},
      {__LINE__, "*.dat", "slot1.DAT", true},     {__LINE__, "*.dat", "slot1.dat.bak", false},
      {__LINE__, "*.*t", "a.txt", true},          {__LINE__, "slot?.dat", "slot1.dat", true},
      {__LINE__, "slot?.dat", "slot.dat", false}, {__LINE__, "slot?.dat", "slot10.dat", false},
      {__LINE__, "a*b*c", "a-b-b-c", true},       {__LINE__, "a*b*c", "a-b-b", false},
      {__LINE__, "?", "\xC3\xA9", true},  // one character of two bytes
      {__LINE__, "??", "\xC3\xA9", false},        {__LINE__, "*\xC3\xA9", "caf\xC3\xA9", true},
      {__LINE__, "\xFF*", "\xFE", false},  // not text, but no reason to fail
  };
  for (const Case& c : cases)
    EXPECT_EQ(Matches(c.pattern, c.name), c.expected) << "line " << c.line;
}

TEST(WildcardEngine, ReplacesTheRule) {
  WildcardEngine engine;
  engine.SetRule("a*");
  engine.SetRule("b*");
  EXPECT_FALSE(engine.Match("a"));
  EXPECT_TRUE(engine.Match("b"));
}

// Tries both choices for a star: it takes nothing, or one more byte. Case and characters of
// several bytes get no special treatment.
bool MatchesByDefinition(std::string_view pattern, std::string_view name) {
  if (pattern.empty()) return name.empty();
  if (pattern[0] == '*') {
    return MatchesByDefinition(pattern.substr(1), name) ||
           (!name.empty() && MatchesByDefinition(pattern, name.substr(1)));
  }
  return !name.empty() && (pattern[0] == '?' || pattern[0] == name[0]) &&
         MatchesByDefinition(pattern.substr(1), name.substr(1));
}

TEST(WildcardEngine, AgreesWithTheDefinition) {
  std::mt19937 random(1);
  const auto make = [&](std::string_view letters) {
    std::string text(random() % 8, ' ');
    for (char& c : text) c = letters[random() % letters.size()];
    return text;
  };
  for (int i = 0; i < testing::Rounds(20'000, 5'000'000); ++i) {
    // The leading letter keeps the pattern from being empty, where the engine accepts every name
    // but the definition only an empty one.
    const std::string pattern = "a" + make("ab*?"), name = "a" + make("ab");
    ASSERT_EQ(Matches(pattern, name), MatchesByDefinition(pattern, name)) << pattern << " " << name;
  }
}

TEST(WildcardEngine, TakesNoTimeForManyStars) {
  // The engine goes back only to its last star, so the work stays within about name length times
  // pattern length.
  std::string pattern;
  for (int i = 0; i < 100; ++i) pattern += "*a";
  EXPECT_FALSE(Matches(pattern + "b", std::string(10'000, 'a')));
}

}  // namespace
}  // namespace orvane::filesystem
