#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVM/Console/VZDisplayRepresentable.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QLineEdit>

using namespace UI;

static QString dropText(const VMConsole& console) {
    const VMMachineSpec& machine = console.session.spec.get();
    if (machine.guestOS != VMGuestOS::windows)
        return vexoText("Drop files to send into '{0}' (VexoShare/VexoVM-Inbox or ~/Downloads)",
                        "Dosyaları '{0}' içine göndermek için bırakın (VexoShare/VexoVM-Inbox veya ~/Downloads)",
                        {machine.name});
    if (console.session.isGuestToolsConnected())
        return vexoText("Drop files to send directly to '{0}' Windows Desktop (VexoTools)",
                        "Dosyaları doğrudan '{0}' Windows Masaüstüne göndermek için bırakın (VexoTools)",
                        {machine.name});
    return vexoText("Drop files to mount instant VEXODROP USB drive in Windows (zero drivers!)",
                    "Windows'ta anında VEXODROP USB sürücüsü takmak için dosyaları bırakın (sürücü gerekmez!)");
}

static View dropOverlay(const VMConsole& console) {
    const QColor accent = VMVisualStyle::accent();
    return Column(8, {Symbol("tray.and.arrow.down.fill").font(38).foreground(accent),
                      Text(dropText(console)).font(TextStyle::Headline).foreground(Qt::white).lineLimit(1)})
        .fillBoth()
        .background(Canvas([accent](QPainter& painter, QSizeF size) {
            QPen dashes(accent, 3);
            dashes.setDashPattern({8 / 3.0, 6 / 3.0}); // in widths of the pen
            const QPainterPath outline = Rounded(12).path(QRectF({0, 0}, size).adjusted(1.5, 1.5, -1.5, -1.5));
            painter.fillPath(outline, QColor(11, 24, 48, 191));
            painter.strokePath(outline, dashes);
        }))
        .padding(14);
}

// In front of the guest's screen: where dropped files go, what went wrong, and what is long.
static View overlay(const VMConsole& console) {
    const auto notice = console.ui.notice.get();
    return Layers(Top,
                  {
                      when(console.ui.isDropTargeted.get(), [&] { return dropOverlay(console); }),
                      when(notice && notice->isInFront(),
                           [&] {
                               return VexoToastBanner(notice->text, notice->tone != notice->success)
                                   .frame({.maxWidth = 720})
                                   .padding(16);
                           }),
                  })
        .fillBoth(Top);
}

static void sendFiles(VMConsole& console, const QStringList& files) {
    const QString name = console.session.spec->name;
    console.runAndTell(console.actions.guests().transferDroppedFilesToGuest(console.session.vmID, files),
                       vexoText("Sending files to '{0}'…", "Dosyalar '{0}' makinesine gönderiliyor…", {name}));
}

// Whoever typed in the drawer goes on in the guest. A button that was reached by keyboard keeps it.
static void leaveDrawer(VMConsole& console) {
    QWidget* screen = console.bridge.view;
    const QWidget* typed = screen ? screen->window()->focusWidget() : nullptr;
    if (screen && (!typed || qobject_cast<const QLineEdit*>(typed))) screen->setFocus();
}

View VMConsoleWindowView(VMConsole& console) {
    const auto isOverlaid = [&console] {
        const auto notice = console.ui.notice.get();
        return console.ui.isDropTargeted.get() || (notice && notice->isInFront());
    };
    return Column(0, {
                         VMConsoleToolbarView(console),
                         VZDisplayRepresentable(console, isOverlaid, [&console] { return overlay(console); })
                             .fillBoth()
                             .onDrop([&console](const QStringList& files) { sendFiles(console, files); },
                                     [&console](bool over) { console.ui.isDropTargeted = over; }),
                         Component([&console] {
                             return when(console.ui.isSerialDrawerOpen.get(), [&] {
                                 return VMConsoleSerialDrawerView(console).onDisappear(
                                     [&console] { leaveDrawer(console); });
                             });
                         }),
                     });
}
