/*
 * Draws the card on a test screen and checks that its warning about the missing tool goes away
 * once an executable stands in the home directory and the host's capabilities are read again.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Studio/VMCommandLineCard.h"

TEST(CommandLineCard, SaysThatTheToolIsMissingUntilItIsThere) {
    TestStudio studio;
    installVexoLook(VexoProductPalette::deepCobalt);
    Screen screen([&] { return VMCommandLineCard(*studio.studio); });
    const auto warns = [&] { return screen.text().contains("isn't installed"); };
    EXPECT_TRUE(warns());

    QFile tool(QDir::home().filePath(".local/bin/vexovm"));
    ASSERT_TRUE(QDir::home().mkpath(".local/bin") && tool.open(QFile::WriteOnly));
    tool.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    studio->refreshHostCapabilities();
    EXPECT_TRUE(screen.waitFor([&] { return !warns(); }));
    // Left behind, the file would hide the warning at the start of the next run.
    tool.remove();
}
