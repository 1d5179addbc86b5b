/*
 * Compares the command that VMURLCommand::parse makes of a link with an expected one, row by row
 * from a table. Links of the scheme that can't be carried out come back as a plain open, and links
 * of another scheme as no command. Since open alone doesn't tell a wish from a misunderstanding,
 * isUnderstood is checked on links of its own.
 */
#include "VexoVMCore/Machines/VMURLCommand.h"
#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

namespace {

using enum VMURLCommand::Action;

TEST(URLCommand, LinksGiveTheirCommands) {
    // An id goes before a name: "id=a&name=b" gives a, while an empty id gives way to the name.
    // Blanks are trimmed, so "%20" counts as missing. A tor action may go without a machine, hence
    // one that is named but empty, or given under an unknown key, yields open and doesn't act
    // without it. QUrl cuts a link at "#", so "C#" and "Build #2" have to be put together again.
    const struct {
        const char* link;
        // Without field names the second value is nameOrID, which also holds the plugin of an
        // installation and the stack of a boot. Fields left out are expected at their defaults.
        VMURLCommand command;
    } cases[] = {
        {"vexovm:", {open}},
        {"vexovm://dashboard", {open}},
        {"vexovm://reboot/x", {open}},
        {"vexovm://new", {openTemplates}},
        {"vexovm://hardware", {openHostInspector}},
        {"vexovm://store", {openPlugins}},
        {"vexovm://sshsync", {syncSSHConfig}},
        {"vexovm://plugin-install?id=docker", {installPlugin, u"docker"_s}},
        {"vexovm://plugin-start", {openPlugins}},
        {"VEXOVM://Start?ID=&name=My%20VM", {start, u"My VM"_s}},
        {"vexovm://start/My%20VM/?headless=yes", {start, u"My VM"_s}},
        {"vexovm://boot?id=a&name=b&headless=TRUE", {startHeadless, u"a"_s}},
        {"vexovm://start///", {open}},
        {"vexovm://suspend/a", {hibernate, u"a"_s}},
        {"vexovm://shutdown/a", {stop, u"a"_s}},
        {"vexovm://sandbox/a", {launchBurner, u"a"_s}},
        {"vexovm://snapshot/a", {createSnapshot, u"a"_s}},
        {"vexovm://snapshot/a?label=L", {.action = createSnapshot, .nameOrID = u"a"_s, .label = u"L"_s}},
        {"vexovm://fork/a?new=b", {open}},
        {"vexovm://fork/a?snapshot=s&new=b",
         {.action = branchSnapshot, .nameOrID = u"a"_s, .snapshot = u"s"_s, .newName = u"b"_s}},
        {"vexovm://stack/s", {bootStack, u"s"_s}},
        {"vexovm://reclaim/a", {compactDisk, u"a"_s}},
        {"vexovm://tune/a", {optimizeMachine, u"a"_s}},
        {"vexovm://pull/a", {openTemplates}},
        {"vexovm://pull?image=r&name=n", {.action = pullOCI, .reference = u"r"_s, .newName = u"n"_s}},
        {"vexovm://import/a", {open}},
        {"vexovm://iso?path=/a/b.iso", {.action = importImage, .path = u"/a/b.iso"_s}},
        {"vexovm://drop?path=/f", {open}},
        {"vexovm://send/a?path=/f", {.action = dropFile, .nameOrID = u"a"_s, .path = u"/f"_s}},
        {"vexovm://guest-tools/a", {installGuestTools, u"a"_s}},
        {"vexovm://rename/a?to=%20&new=b", {open}},
        {"vexovm://rename/a?new=%20b%0A", {.action = renameMachine, .nameOrID = u"a"_s, .newName = u"b"_s}},
        {"vexovm://tor", {.action = torAction, .torAction = u"start"_s}},
        {"vexovm://tor/Stop?id=x&name=a", {.action = torAction, .nameOrID = u"a"_s, .torAction = u"stop"_s}},
        {"vexovm://tor/route/My%20VM", {.action = torAction, .nameOrID = u"My VM"_s, .torAction = u"route"_s}},
        {"vexovm://tor/a/?action=route", {.action = torAction, .nameOrID = u"a"_s, .torAction = u"route"_s}},
        {"vexovm://tor/rout/a", {open}},
        {"vexovm://tor/route?mv=a", {open}},
        {"vexovm://tor/route?id=a", {.action = torAction, .nameOrID = u"a"_s, .torAction = u"route"_s}},
        {"vexovm://tor/route", {.action = torAction, .torAction = u"route"_s}},
        {"vexovm://tor/route/", {open}},
        {"vexovm://tor?action=route&vm=", {open}},
        {"vexovm://start/a?source=launcher&headless=1",
         {.action = startHeadless, .nameOrID = u"a"_s, .passedOver = {u"source"_s}}},
        {"vexovm://import?name=a&path=/a.iso",
         {.action = importImage, .path = u"/a.iso"_s, .passedOver = {u"name"_s}}}, // another word's
        {"vexovm://stop/%20", {open}},
        {"vexovm://stop/C#", {stop, u"C#"_s}},
        {"vexovm://snapshot/Build #2?label=Before #3",
         {.action = createSnapshot, .nameOrID = u"Build #2"_s, .label = u"Before #3"_s}},
    };
    for (const auto& c : cases) EXPECT_EQ(VMURLCommand::parse(QUrl(QString::fromLatin1(c.link))), c.command) << c.link;
    // No command at all, not even open: neither another scheme nor a missing one is this parser's
    // business.
    EXPECT_EQ(VMURLCommand::parse(QUrl(u"https://start/a"_s)), std::nullopt);
    EXPECT_EQ(VMURLCommand::parse(QUrl(u"start/a"_s)), std::nullopt);
    // These parse to open as well. In "vexovm:stop/a" the slashes are missing, so QUrl finds no
    // host to take the word from, and open has no use for a path.
    for (const char* link :
         {"vexovm://tor/rout/a", "vexovm://tor/route?mv=a", "vexovm://reboot/a", "vexovm:stop/a", "vexovm://open/a"})
        EXPECT_FALSE(VMURLCommand::isUnderstood(QUrl(link))) << link;
    // A surplus query key alone doesn't make a link misunderstood, as long as the word and what it
    // needs are there.
    for (const char* link : {"vexovm://stop/a?headless=1", "vexovm://open?tab=1"})
        EXPECT_TRUE(VMURLCommand::isUnderstood(QUrl(link))) << link;
}

} // namespace
