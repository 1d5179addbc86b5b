/*
 * Reads and writes records whose static fields() names their members for Json. Json::read is
 * strict and throws an error that names the place, whereas a StoredDocument skips what it can't
 * read, lists it in problems() and puts it back on writing. For that, the same StoredDocument has
 * to do both the reading and the writing, with the record changed in between.
 */
#include "Platform/Foundation/Json.h"
#include <gtest/gtest.h>

namespace {

// The underscore is there because default is a keyword. In JSON the value is "default".
enum class Colour { red, green, default_ };

// Without id or made a leaf can't be read. A missing size leaves the 8 that the member starts
// with.
struct Leaf {
    QUuid id;
    QDateTime made;
    int size = 8;
    bool operator==(const Leaf&) const = default;
    static void fields(auto& f) {
        f.required("id", &Leaf::id);
        f.required("made", &Leaf::made);
        f.field("size", &Leaf::size);
    }
};

// Has a member, lost, that fields() doesn't name, so that listsEveryMember() has something to
// notice.
struct Forgetful {
    std::optional<QStringList> kept;
    Leaf leaf;
    QMap<QString, int> lost;
    static void fields(auto& f) {
        f.field("kept", &Forgetful::kept);
        f.required("leaf", &Forgetful::leaf);
    }
};

struct Tree {
    QString name;
    Colour colour = Colour::green;
    std::optional<QString> note;
    QList<Leaf> leaves;
    QMap<QString, double> weights;
    qint64 height = 0;
    bool operator==(const Tree&) const = default;
    static void fields(auto& f) {
        f.required("name", &Tree::name);
        f.field("colour", &Tree::colour);
        f.field("note", &Tree::note);
        f.field("leaves", &Tree::leaves);
        f.field("weights", &Tree::weights);
        // The default is computed from the record: one leaf and no height give 1, not the 0 of the
        // initializer.
        f.field("height", &Tree::height, [](const Tree& t) { return qint64(t.leaves.size()); });
    }
};

// Gives the text of the error, or an empty one if the tree could be read.
QString problem(const QByteArray& json) {
    try {
        Json::read<Tree>(json);
        return {};
    } catch (const Json::Error& error) {
        return error.text();
    }
}

TEST(Json, RecordsSurviveTheRoundTrip) {
    Tree tree{.name = QStringLiteral("a/b \"ü\""), .colour = Colour::default_, .height = 1ll << 60};
    tree.leaves.append({QUuid::createUuid(), QDateTime::fromSecsSinceEpoch(1'700'000'000, Qt::UTC), 3});
    tree.weights.insert(QStringLiteral("x"), 0.5);
    const QByteArray json = Json::write(tree);
    EXPECT_EQ(Json::read<Tree>(json), tree);
    // A slash is written with a backslash before it, which JSON allows and reading undoes.
    EXPECT_TRUE(json.contains("a\\/b"));
    EXPECT_TRUE(json.contains("\"default\""));
    EXPECT_TRUE(json.contains("\"2023-11-14T22:13:20Z\""));
    // An optional without a value is left out, not written as null.
    EXPECT_FALSE(json.contains("note"));
    // Ids are written in upper case and without braces.
    EXPECT_TRUE(json.contains(tree.leaves[0].id.toString(QUuid::WithoutBraces).toUpper().toLatin1()));
}

TEST(Json, AbsentAndNullTakeTheDefaults) {
    // The null colour counts as absent, and the unknown key is passed over without an error. The
    // date has an offset of two hours, so 11:30 is 09:30 in UTC.
    const auto tree = Json::read<Tree>(R"({"name":"t","colour":null,"unknown":[1],"leaves":[
        {"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","made":"2026-01-31T11:30:00+02:00"}]})");
    EXPECT_EQ(tree.colour, Colour::green);
    EXPECT_EQ(tree.leaves[0].size, 8);
    EXPECT_EQ(tree.height, 1);
    EXPECT_EQ(Json::dateText(tree.leaves[0].made), QStringLiteral("2026-01-31T09:30:00Z"));
}

TEST(Json, ErrorsNameThePlace) {
    // The places are paths with indexes from 0. The size 4294967296 is 2^32, which would silently
    // become 0 if it were cut down to an int, so it has to be refused.
    const struct {
        const char *json, *text;
    } cases[] = {
        {"{}", "name: is missing"},
        {R"({"name":null})", "name: is missing"},
        {R"({"name":1})", "name: expected a text"},
        {R"({"name":"t","colour":"blue"})", "colour: \"blue\" isn't a known value"},
        {R"({"name":"t","height":1.5})", "height: expected a whole number in range"},
        {R"({"name":"t","leaves":[{"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","made":"2026-01-31T11:30:00.5Z"}]})",
         "leaves[0].made: expected a date"},
        {R"({"name":"t","leaves":[{"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","made":"2026-01-31T11:30:00Z","size":4294967296}]})",
         "leaves[0].size: expected a whole number in range"},
        {"[]", "expected an object"},
    };
    for (const auto& c : cases) EXPECT_EQ(problem(c.json), QString::fromUtf8(c.text)) << c.json;
    EXPECT_TRUE(problem("{\"name\":").startsWith(QStringLiteral("not valid JSON")));
}

TEST(Json, AMemberThatIsNotListedIsNoticed) {
    EXPECT_TRUE(Json::Detail::listsEveryMember<Leaf>());
    EXPECT_TRUE(Json::Detail::listsEveryMember<Tree>());
    // Here lost is the member that isn't listed.
    EXPECT_FALSE(Json::Detail::listsEveryMember<Forgetful>());
}

// As a newer version writes it: a colour, a kind of note, a size and a whole leaf that this one doesn't know.
TEST(StoredDocument, WhatCannotBeReadCostsItselfAloneAndIsWrittenAgain) {
    const QByteArray stored = R"({"name":"t","colour":"blue","note":{"text":"new"},"height":3,"leaves":[
        {"id":"6F9619FF-8B86-D011-B42D-00C04FC964FF","made":"2026-01-31T11:30:00Z","size":"XL"},
        {"id":"7F9619FF-8B86-D011-B42D-00C04FC964FF","made":"tomorrow"}]})";
    Json::StoredDocument document;
    auto tree = document.read<Tree>(stored);
    EXPECT_EQ(tree.colour, Colour::green);
    // The second leaf is dropped because its required date can't be read. The first stays, since a
    // bad size can fall back to 8.
    ASSERT_EQ(tree.leaves.size(), 1);
    EXPECT_EQ(tree.leaves[0].size, 8);
    EXPECT_EQ(document.problems().join(u'|'), "colour: \"blue\" isn't a known value|note: expected a text|"
                                              "leaves[0].size: expected a whole number in range|"
                                              "leaves[1].made: expected a date");

    // Takes the tree by reference, so every call writes it as it is at that moment.
    const auto written = [&] { return Json::parse(document.write(tree)); };
    tree.name = "renamed";
    // Moves the leaf with the size "XL" from index 0 to 1. What couldn't be read has to follow its
    // leaf and not stay at the index, or the new leaf would get it.
    tree.leaves.prepend({.id = QUuid::createUuid()});
    QJsonValue json = written();
    EXPECT_EQ(json["name"], "renamed");
    EXPECT_EQ(json["colour"], "blue");
    EXPECT_EQ(json["note"]["text"], "new");
    EXPECT_EQ(json["leaves"][1]["size"], "XL");
    // The leaf that never made it into the tree comes after those that did.
    EXPECT_EQ(json["leaves"][2]["made"], "tomorrow");

    // What a person has changed stays changed, also when it is what it was at first.
    tree.colour = Colour::red;
    EXPECT_EQ(written()["colour"], "red");
    // Green is also what the tree got in place of "blue". As red was written in between, "blue"
    // must not return.
    tree.colour = Colour::green;
    // Removes the leaf with the size "XL", and that size goes with it. The leaf with the date
    // "tomorrow" was never in the tree, so it isn't taken for removed and moves up to index 1.
    tree.leaves.removeLast();
    json = written();
    EXPECT_EQ(json["colour"], "green");
    EXPECT_EQ(json["leaves"].toArray().size(), 2);
    EXPECT_EQ(json["leaves"][1]["made"], "tomorrow");
}

// Each takes a thousand times the memory that it has in a stranger's record.
TEST(StoredDocument, GivesUpOnHundredsOfThousandsThatCannotBeRead) {
    // With the last one these are 300001 leaves, and none has an id. Noting a problem for every
    // one is what has to end in an error instead.
    const QByteArray leaves = QByteArray("{},").repeated(300'000);
    EXPECT_THROW(Json::StoredDocument().read<Tree>(R"({"name":"t","leaves":[)" + leaves + "{}]}"), Json::Error);
}

TEST(StoredDocument, KeysOfANewerVersionOutlastAnOlderOne) {
    Json::StoredDocument document;
    auto tree = document.read<Tree>(R"({"name":"t","note":"mine","weights":{"a":1,"b":2},"roots":{"deep":[true]},
        "leaves":[{"id":"6F9619FF-8B86-D011-B42D-00C04FC964FF","made":"2026-01-31T11:30:00Z","veins":3},
                  {"id":"7F9619FF-8B86-D011-B42D-00C04FC964FF","made":"2026-01-31T11:30:00Z","veins":4}]})");
    // Unknown keys such as roots and veins aren't problems, though they are kept.
    EXPECT_EQ(document.problems(), QStringList());
    tree.leaves.prepend({.id = QUuid::createUuid()});
    // Index 1 is now the first stored leaf, with veins 3. What remains is the new leaf and the one
    // with veins 4.
    tree.leaves.remove(1);
    tree.note.reset();
    tree.weights.remove("a");
    const QJsonValue json = Json::parse(document.write(tree));
    EXPECT_TRUE(json["roots"]["deep"][0].toBool());
    EXPECT_EQ(json["leaves"].toArray().size(), 2);
    // The new leaf stands where the removed one was read, and must not inherit its veins.
    EXPECT_TRUE(json["leaves"][0]["veins"].isUndefined());
    EXPECT_EQ(json["leaves"][1]["veins"], 4);
    // The note is a key that this version knows, so its absence means that it was removed. The
    // same goes for the key "a" among the weights, which must not come back from the stored text.
    EXPECT_TRUE(json["note"].isUndefined());
    EXPECT_EQ(json["weights"].toObject().keys(), QStringList("b"));
}

} // namespace
