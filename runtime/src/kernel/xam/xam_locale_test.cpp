/*
 * Checks the locale exports by calling them as a game would, with buffers in guest memory. One
 * test walks every id from 0 to 255 and compares the tables with each other, so an entry that was
 * changed in one table alone is noticed. The other takes single cases for the limits and the order
 * of errors. Both set the user's country, which the fixture resets after each test.
 */
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/kernel/xam/xam_locale.h>

#include <algorithm>

#include "testing/guest_caller.h"
#include "testing/kernel_test.h"

namespace orvane::kernel::xam {
namespace {

class LocaleTest : public testing::KernelTest {
 protected:
  void TearDown() override { cvar::ResetFlag("user_country"); }

  // Empty for an id without one.
  std::string Code(PPCFunc* function, auto... ids) {
    // The filler shows whether a failing call left the buffer alone.
    buffer_.fill(u'#');
    // Six characters are just enough for the longest text, such as "en-US" with its terminator.
    const uint64_t result = call_(function, {uint64_t(ids)..., 6, address_});
    // The one failure allowed is not found, 1168 or 0x490, as an HRESULT.
    EXPECT_TRUE(result == 0 || (result == 0x80070490 && buffer_.front() == u'#'));
    std::string code;
    for (size_t i = 0; result == 0 && buffer_[i] != 0; ++i) code += char(buffer_[i]);
    return code;
  }

  using Buffer = std::array<be<char16_t>, 8>;
  // The order of these members matters: the address is reserved through call_, and the buffer is
  // then bound to that address.
  testing::GuestCaller call_;
  const uint32_t address_ = call_.Reserve(sizeof(Buffer));
  Buffer& buffer_ = call_.At<Buffer>(address_);
};

TEST_F(LocaleTest, TablesAgreeWithEachOtherForEveryId) {
  const auto is_among = [](uint32_t id, std::initializer_list<uint32_t> ids) {
    return std::ranges::count(ids, id) != 0;
  };
  // The inverse of the locale table, built from its own answers. Locale 0 is left out because it
  // merely falls back to country 2.
  std::array<uint32_t, 256> locale_of_country{};
  for (uint32_t locale = 1; locale < 44; ++locale) {
    locale_of_country[call_(__imp__XamGetOnlineCountryFromLocale, {locale})] = locale;
  }
  for (uint32_t id = 0; id < 256; ++id) {
    SCOPED_TRACE(id);
    // The added 0x100 must make no difference, since the low byte alone counts.
    const std::string online = Code(__imp__XamGetOnlineCountryString, id + 0x100);
    EXPECT_EQ(online.empty(), id > 236 || is_among(id, {17, 94, 112, 116, 145, 160, 195, 231}));
    // Both kinds of country id share their codes below 111. At 111 the plain one has "ZZ", and
    // beyond that it has none.
    EXPECT_EQ(Code(__imp__XamGetCountryString, id), id < 111 ? online : id == 111 ? "ZZ" : "");
    // The product is the id itself, or zero for a gap: 16 gives 16 and 17 gives 0. Online country
    // 236 is the one that maps to a different id.
    EXPECT_EQ(call_(__imp__XamGetCountryFromOnlineCountry, {id}),
              id == 236 ? 111 : (id < 111 && !online.empty()) * id);
    EXPECT_EQ(call_(__imp__XamGetLocaleFromOnlineCountry, {id}), locale_of_country[id]);

    const std::string locale = Code(__imp__XamGetLocaleString, id);
    const uint32_t country = call_(__imp__XamGetOnlineCountryFromLocale, {id});
    EXPECT_EQ(locale.empty(), id > 43);
    // Locale 0 has a code but answers country 2, so the round trip through the country holds for 1
    // to 43.
    if (id == 0 || id > 43) {
      EXPECT_EQ(country, id == 0 ? 2u : 0u);
    } else {
      EXPECT_EQ(Code(__imp__XamGetOnlineCountryString, country), locale);
    }

    const std::string language = Code(__imp__XamGetLanguageString, id);
    const std::string online_language = Code(__imp__XamGetOnlineLanguageString, id);
    EXPECT_EQ(language.empty(), id > 17 || id == 10);
    EXPECT_EQ(online_language.empty(), id > 60);
    const uint32_t spoken = call_(__imp__XamGetLanguageFromOnlineLanguage, {id});
    if (spoken != 1) {  // English stands in for what the console lacks
      // Past the table's end the language is 0, whose own code is "zz".
      EXPECT_EQ(Code(__imp__XamGetLanguageString, spoken), id > 60 ? "zz" : online_language);
    }
    EXPECT_EQ(Code(__imp__XamGetLanguageLocaleString, id, 36),
              language.empty() ? "" : language + "-US");
    EXPECT_EQ(Code(__imp__XamGetOnlineLanguageAndCountryString, 3, id),
              online.empty() ? "" : "de-" + online);

    cvars::user_country() = id + 0x100;
    // Country 111 has locale 38, and those above it fall to the region's default, 36 in this
    // setup.
    EXPECT_EQ(call_(__imp__XamGetLocale), id < 111 ? locale_of_country[id] : id == 111 ? 38 : 36);
  }
}

TEST_F(LocaleTest, HeedsLimitsAndLengths) {
  // Country 50 has locale 19. It falls back to 36 when either limit is one too low and passes when
  // both are met exactly. Country 120 has no locale and gives 0, unless the country limit already
  // rules it out.
  const struct {
    uint32_t country, country_limit, locale_limit, locale;
  } kCases[] = {
      {50, 49, 255, 36}, {50, 50, 18, 36}, {50, 50, 19, 19}, {120, 200, 0, 0}, {120, 100, 255, 36}};
  for (const auto& c : kCases) {
    cvars::user_country() = c.country;
    EXPECT_EQ(call_(__imp__XamGetLocaleEx, {c.country_limit, c.locale_limit}), c.locale)
        << "country " << c.country << " up to " << c.country_limit;
  }
  EXPECT_EQ(call_(__imp__XamGetCountryString, {103, 2, address_}), 0x8007007Au);
  // Country 17 has no code, yet the negative length is reported first.
  EXPECT_EQ(call_(__imp__XamGetCountryString, {17, 0xFFFFFFFF, address_}), 0x80070057u);
  EXPECT_EQ(call_(__imp__XamGetCountryString, {103, 3, 0}), 0x80070057u);
  EXPECT_EQ(call_(__imp__XamGetCountryString, {103, 3, address_}), 0u);
}

}  // namespace
}  // namespace orvane::kernel::xam
