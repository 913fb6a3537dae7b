// The user's country and locale, and the codes of countries and languages. Of an id only the low
// byte counts.
#include <kernel/export_stubs.h>
#include <orvane/core/cvar.h>
#include <orvane/core/x_status.h>
#include <orvane/kernel/export.h>
#include <orvane/kernel/xam/xam_locale.h>

#include <string>

#include "locale_tables.h"

ORVANE_CVAR(uint32_t, user_country, 103, "Kernel", "User's country ID");

namespace orvane::kernel::xam {
namespace {

// Zero or empty past the table's end.
template <typename T, size_t kSize>
T Find(const std::array<T, kSize>& table, uint8_t id) {
  // Ids run up to 255 while a table may be shorter, so this check is what keeps the index within
  // it.
  return id < kSize ? table[id] : T();
}

uint8_t UserCountry() {
  // The setting has 32 bits, so a value of 359 acts as 103.
  return static_cast<uint8_t>(cvars::user_country());
}

// Serves when the user's country gives no usable locale. The region's second byte is its family:
// 0x0101 gives Japan's locale, 0x0102 Korea's, 0x02FE Britain's, and 0x00FF, whose family is 0,
// that of the United States.
u32 RegionDefaultLocale() {
  constexpr u32 kJapan = 20, kKorea = 21, kBritain = 35, kUnitedStates = 36;
  constexpr u32 kAsianRegions = 1, kEuropeanRegions = 2, kJapaneseRegion = 0x0101;
  const u32 region = brXGetGameRegion();
  const u32 family = region >> 8 & 0xFF;
  if (family == kAsianRegions) return region == kJapaneseRegion ? kJapan : kKorea;
  return family == kEuropeanRegions ? kBritain : kUnitedStates;
}

// As in "en-US".
std::u16string Combine(std::u16string_view language, std::u16string_view country) {
  // One missing half empties the whole, so that WriteCode reports it as not found instead of
  // writing something like "-US".
  if (language.empty() || country.empty()) return {};
  return std::u16string(language).append(u"-").append(country);
}

// The length counts characters and includes the terminator. The order of the checks decides which
// error the game sees when several apply, and a failure leaves the buffer untouched.
X_RESULT WriteCode(std::u16string_view code, int32_t length, mapped_wstring buffer) {
  // Comes before the cast below, which would turn -1 into a huge size that any code fits.
  if (length < 0) return HResultOf(X_ERROR_INVALID_PARAMETER);
  if (code.empty()) return HResultOf(X_ERROR_NOT_FOUND);
  // Equality is too short as well: "US" needs a length of 3.
  if (static_cast<size_t>(length) <= code.size()) return HResultOf(X_ERROR_INSUFFICIENT_BUFFER);
  // Checked last, so a null buffer with too small a length is reported as too small.
  if (!buffer) return HResultOf(X_ERROR_INVALID_PARAMETER);
  *std::ranges::copy(code, buffer.get()).out = u'\0';
  return X_ERROR_SUCCESS;
}

}  // namespace

u32 XamGetLocale_entry() {
  const uint8_t country = UserCountry();
  // The comparison guards the plain index into the table. Countries beyond kOtherCountry get the
  // region's default instead of the zero that Find would give.
  return country <= kOtherCountry ? kCountryToLocale[country] : RegionDefaultLocale();
}
ORVANE_EXPORT(XamGetLocale);

// The limits are the highest ids that the game knows.
u32 XamGetLocaleEx_entry(uint8_t country_limit, uint8_t locale_limit) {
  const uint8_t country = UserCountry();
  // Past the table's end this is zero, which no locale limit excludes. Country 120 under a country
  // limit of 200 therefore gives 0, not the region's default.
  const uint8_t locale = Find(kCountryToLocale, country);
  // Both ids must be within their limits, and an id equal to its limit still counts as known.
  return country > country_limit || locale > locale_limit ? RegionDefaultLocale() : locale;
}
ORVANE_EXPORT(XamGetLocaleEx);

// As in the other lookups from id to id below, an id past the table's end gives zero and there is
// no error to report.
u32 XamGetOnlineCountryFromLocale_entry(uint8_t locale) {
  return Find(kLocaleToOnlineCountry, locale);
}
ORVANE_EXPORT(XamGetOnlineCountryFromLocale);

u32 XamGetLocaleFromOnlineCountry_entry(uint8_t country) {
  return Find(kOnlineCountryToLocale, country);
}
ORVANE_EXPORT(XamGetLocaleFromOnlineCountry);

u32 XamGetCountryFromOnlineCountry_entry(uint8_t country) {
  return Find(kOnlineCountryToCountry, country);
}
ORVANE_EXPORT(XamGetCountryFromOnlineCountry);

u32 XamGetLanguageFromOnlineLanguage_entry(uint8_t language) {
  return Find(kOnlineLanguageToLanguage, language);
}
ORVANE_EXPORT(XamGetLanguageFromOnlineLanguage);

// An id without a code is an empty entry or lies past the table's end, and WriteCode answers both
// with not found.
u32 XamGetOnlineCountryString_entry(uint8_t country, int32_t length, mapped_wstring buffer) {
  return WriteCode(Find(kOnlineCountryCodes, country), length, buffer);
}
ORVANE_EXPORT(XamGetOnlineCountryString);

u32 XamGetCountryString_entry(uint8_t country, int32_t length, mapped_wstring buffer) {
  return WriteCode(Find(kCountryCodes, country), length, buffer);
}
ORVANE_EXPORT(XamGetCountryString);

u32 XamGetLanguageString_entry(uint8_t language, int32_t length, mapped_wstring buffer) {
  return WriteCode(Find(kLanguageCodes, language), length, buffer);
}
ORVANE_EXPORT(XamGetLanguageString);

// A locale's string is the code of its country, which is why the combined form below looks up the
// same table.
u32 XamGetLocaleString_entry(uint8_t locale, int32_t length, mapped_wstring buffer) {
  return WriteCode(Find(kLocaleCountryCodes, locale), length, buffer);
}
ORVANE_EXPORT(XamGetLocaleString);

u32 XamGetOnlineLanguageString_entry(uint8_t language, int32_t length, mapped_wstring buffer) {
  return WriteCode(Find(kOnlineLanguageCodes, language), length, buffer);
}
ORVANE_EXPORT(XamGetOnlineLanguageString);

// The length must cover both codes, the hyphen and the terminator: "en-US" needs 6.
u32 XamGetLanguageLocaleString_entry(uint8_t language, uint8_t locale, int32_t length,
                                     mapped_wstring buffer) {
  return WriteCode(Combine(Find(kLanguageCodes, language), Find(kLocaleCountryCodes, locale)),
                   length, buffer);
}
ORVANE_EXPORT(XamGetLanguageLocaleString);

// Both halves come from the online tables, whose ids are not those of the plain country and
// language tables.
u32 XamGetOnlineLanguageAndCountryString_entry(uint8_t language, uint8_t country, int32_t length,
                                               mapped_wstring buffer) {
  return WriteCode(
      Combine(Find(kOnlineLanguageCodes, language), Find(kOnlineCountryCodes, country)), length,
      buffer);
}
ORVANE_EXPORT(XamGetOnlineLanguageAndCountryString);

}  // namespace orvane::kernel::xam

XAM_LOCALE_STUBS;
