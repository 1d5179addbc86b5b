/*
 * Checks how credits, byte counts and caps are turned into text, and how typed caps are read back.
 */
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include <gtest/gtest.h>

using namespace VexoCreditsUIFormatter;

TEST(CreditsFormatter, WritesAmountsAsTheLanguageDoes) {
    // Up to two decimals are kept below 100 and none from there on. Halves go to the even digit,
    // so 0.125 gives 0.12 and 100.5 gives 100.
    for (const auto& [value, text] : {std::pair{5.0, "5"},
                                      {5.5, "5.5"},
                                      {5.25, "5.25"},
                                      {5.004, "5"},
                                      {0.125, "0.12"},
                                      {99.999, "100"},
                                      {100.5, "100"},
                                      {1234.56, "1,235"},
                                      {-3, "0"},
                                      {qInf(), "0"},
                                      {qQNaN(), "0"}})
        EXPECT_EQ(formatCredits(value, VexoLanguage::en), text) << value;
    EXPECT_EQ(creditsText(1234.56, VexoLanguage::tr), "1.235 kr");
    EXPECT_EQ(creditsText(0.3, VexoLanguage::tr), "0,3 kr");
    for (const auto& [bytes, text] : {std::pair{-1, ""}, {1, "0 MB"}, {512 << 20, "512 MB"}, {3 << 29, "1.5 GB"}})
        EXPECT_EQ(formatBytes(bytes), text);
}

TEST(CreditsFormatter, ReadsAndWritesCaps) {
    for (const char* none : {"", "  ", "0"}) EXPECT_EQ(parseLimitInput(none), LimitInput{.valid = true}) << none;
    for (const char* bad : {"-5", "abc", "1.000.5", "1e999", "inf", "nan"})
        EXPECT_FALSE(parseLimitInput(bad).valid) << bad;
    // A lone comma is a decimal sign, so "1,000" is 1, while blanks may group thousands. Digits of
    // other scripts are read as well.
    for (const auto& [text, value] : {std::pair{"12,5", 12.5}, {" 1 000,5 ", 1000.5}, {"1,000", 1}, {"٦٠٫٥", 60.5}})
        EXPECT_EQ(parseLimitInput(text).value, value) << text;
    // 0 becomes an empty field, matching the reading of blank input as no limit.
    for (const auto& [value, text] :
         {std::pair{0.0, ""}, {25.004, "25"}, {12.5, "12.50"}, {1e19, "10000000000000000000"}})
        EXPECT_EQ(editableNumberText(value), text);
}
