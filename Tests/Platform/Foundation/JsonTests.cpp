#include "Platform/Foundation/Json.h"
#include <gtest/gtest.h>

namespace {

enum class Colour { red, green, default_ };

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
        f.field("height", &Tree::height, [](const Tree& t) { return qint64(t.leaves.size()); });
    }
};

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
    EXPECT_TRUE(json.contains("a\\/b"));
    EXPECT_TRUE(json.contains("\"default\""));
    EXPECT_TRUE(json.contains("\"2023-11-14T22:13:20Z\""));
    EXPECT_FALSE(json.contains("note"));
    EXPECT_TRUE(json.contains(tree.leaves[0].id.toString(QUuid::WithoutBraces).toUpper().toLatin1()));
}

TEST(Json, AbsentAndNullTakeTheDefaults) {
    const auto tree = Json::read<Tree>(R"({"name":"t","colour":null,"unknown":[1],"leaves":[
        {"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","made":"2026-01-31T11:30:00+02:00"}]})");
    EXPECT_EQ(tree.colour, Colour::green);
    EXPECT_EQ(tree.leaves[0].size, 8);
    EXPECT_EQ(tree.height, 1);
    EXPECT_EQ(Json::dateText(tree.leaves[0].made), QStringLiteral("2026-01-31T09:30:00Z"));
}

TEST(Json, ErrorsNameThePlace) {
    const struct {
        const char *json, *text;
    } cases[] = {
        {"{}", "name: is missing"},
        {R"({"name":null})", "name: is missing"},
        {R"({"name":1})", "name: expected a text"},
        {R"({"name":"t","colour":"blue"})", "colour: \"blue\" is no known value"},
        {R"({"name":"t","height":1.5})", "height: expected a whole number in range"},
        {R"({"name":"t","leaves":[{"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","made":"2026-01-31T11:30:00.5Z"}]})",
         "leaves[0].made: expected a date"},
        {R"({"name":"t","leaves":[{"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","made":"2026-01-31T11:30:00Z","size":4294967296}]})",
         "leaves[0].size: expected a whole number in range"},
        {"[]", "expected an object"},
    };
    for (const auto& c : cases) EXPECT_EQ(problem(c.json), QString::fromUtf8(c.text)) << c.json;
    EXPECT_TRUE(problem("{\"name\":").startsWith(QStringLiteral("no JSON")));
}

} // namespace
