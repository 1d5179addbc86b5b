#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoVM/Console/ConsoleViews.h"

using namespace UI;

static View notice(VMConsole& console) {
    return Component([&console] {
        const auto notice = console.ui.notice.get();
        return when(notice && !notice->isInFront(), [&] {
            const bool isSuccess = notice->tone == VMConsoleUIState::Notice::success;
            return Text(notice->text)
                .font(TextStyle::Caption2)
                .monospaced()
                .foreground(isSuccess ? VexoGlassTokens::success : VexoGlassTokens::textPrimary)
                .lineLimit(2)
                .frame({.maxWidth = 480, .align = Trailing})
                .tooltip(notice->text)
                .accessible({}, {}, QAccessible::Notification);
        });
    });
}

View VMConsoleToolbarView(VMConsole& console) {
    return Row(8,
               {
                   VMConsoleIdentityStrip(console)
                       .frame({.minWidth = 0, .maxWidth = Infinity, .maxHeight = Infinity, .align = Leading})
                       .clip(), // with room for the mark of what has the focus
                   notice(console),
                   VMConsoleActionCluster(console).fixedSize(),
               })
        .padding(12, 0)
        .height(40)
        .background(Rectangle().fill(QColor("#0B1830")));
}
