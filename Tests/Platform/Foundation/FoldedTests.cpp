#include "Platform/Foundation/Folded.h"
#include <gtest/gtest.h>

using namespace Platform;

TEST(Folded, NamesAreTheSameHoweverTheyAreTyped) {
    const struct {
        const char *name, *typed;
    } same[] = {{"İstanbul", "istanbul"},   {"ISPARTA", "ısparta"}, {"Işık", "isik"},      {"Çöp", "COP"},
                {"I\u0307zmir", "izmir"},   {"Łódź", "lodz"},       {"Straße", "STRASSE"}, {"Ёлка", "елка"},
                {"Ｕｂｕｎｔｕ", "ubuntu"}, {"Μηχανή", "ΜΗΧΑΝΗ"}};
    for (const auto& [name, typed] : same)
        EXPECT_EQ(folded(QString::fromUtf8(name)), folded(QString::fromUtf8(typed))) << name;
    EXPECT_NE(folded("が"), folded("か")); // another sound, not an accent
    EXPECT_NE(folded("कि"), folded("का"));
}

TEST(Folded, LowerCaseHasNoStrayDot) {
    EXPECT_EQ(lowered("İSTANBUL"), "istanbul");
    EXPECT_EQ(lowered("ŞĞÜ ı"), "şğü ı");
}
