/*
 * Checks that an address goes straight to the browser when its scheme can be opened, and otherwise
 * is offered in an alert for copying.
 */
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Browser/OpenInBrowser.h"

TEST(OpenInBrowser, OffersTheAddressOnlyWhereNothingOpensIt) {
    const QUrl page("https://portal.example/top-up?lang=en");
    ScriptedDesktop desktop;
    openInBrowser(desktop, page);
    EXPECT_EQ(desktop.opened, QList{page});
    EXPECT_TRUE(desktop.alerts.isEmpty());

    desktop.unhandledSchemes = {"https"};
    desktop.buttons = {"Copy Address"};
    openInBrowser(desktop, page);
    EXPECT_EQ(desktop.clipboard, page.toString());
}
