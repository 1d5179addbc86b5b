/*
 * Finds which of three suite applications are there, keeps a view up to date with that, and runs a
 * view's command with feedback. The search runs in the background, once when its holder is made
 * and again whenever the news text changes.
 */
#include "VexoKit/SuiteViews/SuiteTools.h"
#include "VexoKit/Suite/VexoSuiteCommandBus.h"
#include "VexoKit/Texts/VexoText.h"

using namespace UI;

static SuiteTools findSuiteTools() {
    SuiteTools tools;
    for (const VexoSuiteApp app : {VexoSuiteApp::vexoMemory, VexoSuiteApp::vexoProcesses, VexoSuiteApp::vexoMonitor}) {
        const bool isInstalled = app.isInstalled();
        if (isInstalled) tools.installed << app;
        // A command-line tool alone is enough to be present, so whatever is installed is also
        // present.
        if (isInstalled || app.isCLIAvailable()) tools.present << app;
    }
    return tools;
}

namespace {
struct ToolSearch : Platform::TaskOwner {
    ToolSearch() { Platform::spawn(look()); }
    QCoro::Task<> look() { tools = co_await Platform::inBackground(findSuiteTools); }
    Published<SuiteTools> tools;
};
} // namespace

View withSuiteTools(const QString& news, std::function<View(const SuiteTools&)> build) {
    return Component([news, build](ToolSearch& search) {
        // Until the first search ends, the view is built with empty lists.
        return build(*search.tools).onChange(news, [&search](const QString&) { Platform::spawn(search.look()); });
    });
}

QCoro::Task<> fire(SuiteCommand command) {
    const VexoSuiteApp to = target(command.kind);
    const bool isHeadless = isHeadlessFeature(command.kind);
    const auto result = co_await VexoSuiteCommandBus::shared().execute(
        command.kind, command.from, to,
        {.launchIfNeeded = !isHeadless,
         .bringToFront = executionStyle(command.kind) == VexoSuiteCommandExecutionStyle::openUI});
    if (!command.onFeedback) co_return;
    const QString app = to.rawValue();
    // For a headless command the summary comes first, whether it succeeded or failed. Other
    // commands show the caller's confirmation on success, and the fixed texts below cover the
    // failures that are left.
    if (isHeadless && !result.summary.isEmpty())
        command.onFeedback(result.summary);
    else if (result.succeeded)
        command.onFeedback(command.confirmation);
    else if (isHeadless)
        command.onFeedback(vexoText("{0} CLI is unavailable", "{0} CLI bulunamadı", {app}, command.language));
    else
        command.onFeedback(vexoText("{0} is not installed", "{0} kurulu değil", {app}, command.language));
}
