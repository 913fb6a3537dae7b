// The console's five ways to number countries, locales and languages: their two-letter codes, ten
// ids to a line and empty where an id has none, and the conversions between them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace orvane::kernel::xam {

// clang-format off
inline constexpr std::array<std::u16string_view, 237> kOnlineCountryCodes = {
    u"ZZ", u"AE", u"AL", u"AM", u"AR", u"AT", u"AU", u"AZ", u"BE", u"BG",
    u"BH", u"BN", u"BO", u"BR", u"BY", u"BZ", u"CA", u"",   u"CH", u"CL",
    u"CN", u"CO", u"CR", u"CZ", u"DE", u"DK", u"DO", u"DZ", u"EC", u"EE",
    u"EG", u"ES", u"FI", u"FO", u"FR", u"GB", u"GE", u"GR", u"GT", u"HK",
    u"HN", u"HR", u"HU", u"ID", u"IE", u"IL", u"IN", u"IQ", u"IR", u"IS",
    u"IT", u"JM", u"JO", u"JP", u"KE", u"KG", u"KR", u"KW", u"KZ", u"LB",
    u"LI", u"LT", u"LU", u"LV", u"LY", u"MA", u"MC", u"MK", u"MN", u"MO",
    u"MV", u"MX", u"MY", u"NI", u"NL", u"NO", u"NZ", u"OM", u"PA", u"PE",
    u"PH", u"PK", u"PL", u"PR", u"PT", u"PY", u"QA", u"RO", u"RU", u"SA",
    u"SE", u"SG", u"SI", u"SK", u"",   u"SV", u"SY", u"TH", u"TN", u"TR",
    u"TT", u"TW", u"UA", u"US", u"UY", u"UZ", u"VE", u"VN", u"YE", u"ZA",
    u"ZW", u"AF", u"",   u"AD", u"AO", u"AI", u"",   u"AG", u"AW", u"BS",
    u"BD", u"BB", u"BJ", u"BM", u"BT", u"BA", u"BW", u"BF", u"BI", u"KH",
    u"CM", u"CV", u"KY", u"CF", u"TD", u"CX", u"CC", u"KM", u"CG", u"CD",
    u"CK", u"CI", u"CY", u"DJ", u"DM", u"",   u"GQ", u"ER", u"ET", u"FK",
    u"FJ", u"GF", u"PF", u"GA", u"GM", u"GH", u"GI", u"GL", u"GD", u"GP",
    u"",   u"GG", u"GN", u"GW", u"GY", u"HT", u"JE", u"KI", u"LA", u"LS",
    u"LR", u"MG", u"MW", u"ML", u"MT", u"MH", u"MQ", u"MR", u"MU", u"YT",
    u"FM", u"MD", u"ME", u"MS", u"MZ", u"MM", u"NA", u"NR", u"NP", u"AN",
    u"NC", u"NE", u"NG", u"NU", u"NF", u"",   u"PW", u"PS", u"PG", u"PN",
    u"RE", u"RW", u"WS", u"SM", u"ST", u"SN", u"RS", u"SC", u"SL", u"SB",
    u"SO", u"LK", u"SH", u"KN", u"LC", u"PM", u"VC", u"SR", u"SZ", u"TJ",
    u"TZ", u"TL", u"TG", u"TK", u"TO", u"TM", u"TC", u"TV", u"UG", u"VU",
    u"VA", u"",   u"VG", u"WF", u"EH", u"ZM", u"ZZ",
};
// By locale id. Ids 0 and 38 both have the code ZZ, so a code does not always lead back to one id.
inline constexpr std::array<std::u16string_view, 44> kLocaleCountryCodes = {
    u"ZZ", u"AU", u"AT", u"BE", u"BR", u"CA", u"CL", u"CN", u"CO", u"CZ",
    u"DK", u"FI", u"FR", u"DE", u"GR", u"HK", u"HU", u"IN", u"IE", u"IT",
    u"JP", u"KR", u"MX", u"NL", u"NZ", u"NO", u"PL", u"PT", u"SG", u"SK",
    u"ZA", u"ES", u"SE", u"CH", u"TW", u"GB", u"US", u"RU", u"ZZ", u"TR",
    u"AR", u"SA", u"IL", u"AE",
};
// By locale id, in step with the table above: locale 36 is US and gives 103, where the online
// countries have US as well. Locale 38 gives 236, the one for all the rest.
inline constexpr std::array<uint8_t, 44> kLocaleToOnlineCountry = {
      2,   6,   5,   8,  13,  16,  19,  20,  21,  23,
     25,  32,  34,  24,  37,  39,  42,  46,  44,  50,
     53,  56,  71,  74,  76,  75,  82,  84,  91,  93,
    109,  31,  90,  18, 101,  35, 103,  88, 236,  99,
      4,  89,  45,   1,
};
// Ids 8 and 17 share the code zh, so only the id tells them apart.
inline constexpr std::array<std::u16string_view, 18> kLanguageCodes = {
    u"zz", u"en", u"ja", u"de", u"fr", u"es", u"it", u"ko", u"zh", u"pt",
    u"",   u"pl", u"ru", u"sv", u"tr", u"nb", u"nl", u"zh",
};
// The numbering agrees with that of the languages up to 9 and then parts in places: the second zh
// is 10 here and 17 there, and sv is 17 here and 13 there.
inline constexpr std::array<std::u16string_view, 61> kOnlineLanguageCodes = {
    u"zz", u"en", u"ja", u"de", u"fr", u"es", u"it", u"ko", u"zh", u"pt",
    u"zh", u"pl", u"ru", u"da", u"fi", u"nb", u"nl", u"sv", u"cs", u"el",
    u"hu", u"sk", u"id", u"ms", u"ar", u"bg", u"et", u"hr", u"he", u"is",
    u"kk", u"lt", u"lv", u"ro", u"sl", u"th", u"tr", u"uk", u"vi", u"ps",
    u"sq", u"hy", u"bn", u"be", u"km", u"am", u"fo", u"ka", u"kl", u"sw",
    u"ky", u"lb", u"mk", u"mt", u"mn", u"ne", u"ur", u"rw", u"wo", u"si",
    u"tk",
};
// By online language id. One without a counterpart becomes 1, which is English: 13, da, gives 1,
// whereas 36, tr, gives 14.
inline constexpr std::array<uint8_t, 61> kOnlineLanguageToLanguage = {
      0,   1,   2,   3,   4,   5,   6,   7,   8,   9,
     17,  11,  12,   1,   1,  15,  16,  13,   1,   1,
      1,   1,   1,   1,   1,   1,   1,   1,   1,   1,
      1,   1,   1,   1,   1,   1,  14,   1,   1,   1,
      1,   1,   1,   1,   1,   1,   1,   1,   1,   1,
      1,   1,   1,   1,   1,   1,   1,   1,   1,   1,
      1,
};
// clang-format on

// Countries are the first online countries, and then the one for all the rest.
inline constexpr uint8_t kOtherCountry = 111;
// The last online id. The two constants belong to different numberings: online country 111 is AF,
// while country 111 stands for the rest.
inline constexpr uint8_t kOtherOnlineCountry = 236;

// Turns a table by online country into one by country. Entries 0 to 110 keep their places and
// entry 236 moves to 111, which makes 112 in all; the online countries between them are dropped.
template <typename T>
constexpr auto ByCountry(const std::array<T, 237>& by_online_country) {
  std::array<T, kOtherCountry + 1> table{};
  std::copy_n(by_online_country.begin(), kOtherCountry, table.begin());
  table[kOtherCountry] = by_online_country[kOtherOnlineCountry];
  return table;
}

// The inverse of kLocaleToOnlineCountry: locale 36 gives 103, so entry 103 becomes 36. From locale
// 1 on no online country occurs twice, so no entry is overwritten, and a country without a locale
// keeps 0.
inline constexpr auto kOnlineCountryToLocale = [] {
  std::array<uint8_t, kOnlineCountryCodes.size()> table{};
  for (uint8_t locale = 1; locale < kLocaleToOnlineCountry.size(); ++locale) {
    table[kLocaleToOnlineCountry[locale]] = locale;
  }
  return table;
}();
// Ids below 111 map to themselves, except 17 and 94, which have no code and stay 0. Those from 111
// to 235 are 0 too, and 236 becomes 111.
inline constexpr auto kOnlineCountryToCountry = [] {
  std::array<uint8_t, kOnlineCountryCodes.size()> table{};
  for (uint8_t country = 0; country < kOtherCountry; ++country) {
    if (!kOnlineCountryCodes[country].empty()) table[country] = country;
  }
  table[kOtherOnlineCountry] = kOtherCountry;
  return table;
}();
// Entry 111 is ZZ, taken from the end of the online table.
inline constexpr auto kCountryCodes = ByCountry(kOnlineCountryCodes);
// Entry 103 is 36 as in the online table, and entry 111 is 38, the locale of online country 236.
inline constexpr auto kCountryToLocale = ByCountry(kOnlineCountryToLocale);

}  // namespace orvane::kernel::xam
