/*
 * Compares the folded forms of texts typed in different ways, as a search would, and checks that
 * lowered() changes the case but keeps the marks.
 */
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

TEST(Folded, LongNotesDontHoldASearchUp) { // which took half an hour
    // Compared inside EXPECT_TRUE, since EXPECT_EQ would print both texts of four million
    // characters on a failure.
    EXPECT_TRUE(folded(QString(4'000'000, u'É')) == QString(4'000'000, u'e'));
}

TEST(Folded, LongNotesAreTheSameHoweverTheyAreTyped) {
    // The same two Hebrew points on one letter in opposite order. Unicode holds both orders to be
    // equivalent.
    const QString one = "ש\u05b7\u05bc", other = "ש\u05bc\u05b7";
    EXPECT_EQ(folded(one.repeated(99)), folded(other.repeated(99)));
}

TEST(Folded, LowerCaseHasNoStrayDot) {
    EXPECT_EQ(lowered("İSTANBUL"), "istanbul");
    EXPECT_EQ(lowered("ŞĞÜ ı"), "şğü ı");
}
