/*
 * Draws the version as a small badge, and as a button that opens the page with history and log.
 * The button's own published flag controls the sheet: a click sets it, and the page's `onClose`
 * resets it. Passing `onClose` also makes the page draw its header and ground. An optional compact
 * feedback button stands beside the badge as a button of its own.
 */
#include "VexoKit/Views/VexoVersionBadge.h"
#include "Platform/UI/SheetContent.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Views/VexoFeedbackButton.h"
#include "VexoKit/Views/VexoVersionAndLogsView.h"

using namespace UI;

View VexoVersionBadge(const VexoAppVersion& version, bool showBuild) {
    return VexoBadge(showBuild ? version.detailedDisplay() : version.tag(), VexoGlassTokens::textSecondary,
                     {.size = 10});
}

View VexoVersionBadgeButton(const VexoVersionBadgeButtonOptions& options) {
    // Settled before the component is made, so that its lambda captures a plain pointer. The
    // logger behind it has to live as long as the view.
    auto* logger = options.logger ? options.logger : &VexoAppLogger::shared(options.appName);
    return Component([=](Published<bool>& isPresented) {
        const QString version = options.version.detailedDisplay();
        // The tooltip names the detailed version even where the pill shows just the tag.
        const QString help =
            vexoText("Version {0} — Click to view Release History & Logs",
                     "Sürüm {0} — Sürüm Geçmişi ve Logları görmek için tıklayın", {version}, options.language);
        const View badge = Button(VexoVersionBadge(options.version, options.showBuild), [&] { isPresented = true; },
                                  {.focusable = false})
                               .with(plainButton(Capsule()))
                               .tooltip(help);
        const auto feedback = [&] {
            return VexoFeedbackButton({.appName = options.appName,
                                       .version = options.version,
                                       .language = options.language,
                                       .style = VexoFeedbackButtonStyle::compactIcon,
                                       .desktop = options.desktop});
        };
        // The sheet gets its own copy of the options but a reference to the flag, since closing
        // has to change the very flag that `sheet` was given.
        return Row(5, {badge, when(options.showFeedbackButton, feedback)}).sheet(isPresented, [=, &isPresented] {
            const View history = VexoVersionAndLogsView({.appName = options.appName,
                                                         .version = options.version,
                                                         .logger = *logger,
                                                         .palette = options.palette,
                                                         .language = options.language,
                                                         .onClose = [&] { isPresented = false; },
                                                         .desktop = options.desktop});
            return SheetContent(
                vexoText("Version & Logs", "Sürüm & Loglar", {}, options.language),
                history.frame({.minWidth = 720, .idealWidth = 800, .minHeight = 560, .idealHeight = 600}));
        });
    });
}
