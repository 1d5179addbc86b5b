#include "VexoVM/Studio/VMMachineRow.h"
#include "Platform/UI/TextScale.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMStateMark.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;
using VMVisualStyle::accent;

static View sizeLine(const VMMachineSpec& machine) {
    return Text(QStringLiteral("%1c · %2 GB · %3 GB")
                    .arg(machine.cpuCount)
                    .arg(machine.memoryGB)
                    .arg(machine.diskSizeGB))
        .font(10)
        .monospaced()
        .lineLimit(1)
        .foreground(VexoGlassTokens::textSecondary)
        .priority(1);
}

static ButtonStyle rowStyle(bool isSelected) {
    const Shape shape = Rounded(9);
    return {.look =
                [=](const ButtonState& state) {
                    const double fill = isSelected ? 0.12 : state.pressed ? 0.11 : state.hovered ? 0.08 : 0.04;
                    const QColor border = isSelected ? faded(accent(), 0.6) : Qt::transparent;
                    return state.label.padding(9, 8).background(shape.fill(faded(Qt::white, fill)).border(border, 1));
                },
            .shape = shape};
}

View VMMachineRow(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    return Component([&viewModel, machine] {
        const auto selected = viewModel.selectedMachine();
        const VMRunState state = viewModel.status(machine.id).state;
        View sizes = sizeLine(machine);
        if (!machine.tags.isEmpty()) { // cut where need be, but not down to nothing
            const View tag = VexoBadge(u'#' + machine.tags.first(), accent(), {.size = 8.5})
                                 .frame({.idealWidth = 40 * textScale(), .maxWidth = Infinity, .align = Leading});
            sizes = FirstThatFits({Row(4, {sizes, tag}), sizes});
        }
        const View label =
            Row(9, {VexoTile(facts(machine.guestOS).symbolName, VMVisualStyle::color(machine.guestOS), 28),
                    Column(2, Leading,
                           {Text(machine.name)
                                .font(12.5, QFont::DemiBold)
                                .foreground(Qt::white)
                                .lineLimit(1)
                                .truncation(Qt::ElideMiddle),
                            sizes})
                        .fillWidth(Leading),
                    VMStateMark(state)});
        const auto choose = [&viewModel, id = machine.id] {
            viewModel.selectedMachineID = id;
            const auto section = *viewModel.selectedSection;
            if (section != VMStudioSection::machines && section != VMStudioSection::snapshots)
                viewModel.selectedSection = VMStudioSection::machines;
        };
        const bool isSelected = selected && selected->id == machine.id;
        const View row = Button(label, choose).with(rowStyle(isSelected));
        return ContextMenu(heardAsSelected(row, isSelected),
                           [&viewModel, id = machine.id] { return machineMenu(viewModel, id); });
    });
}

static MenuItems toTheDisplay(VMStudioViewModel& viewModel, const QUuid& id) {
    MenuItems items;
    if (viewModel.action(VMMachineAction::openConsole, id).isAvailable())
        items << MenuItem{.title = vexoText("Open Console Display", "Ekranı Aç"),
                          .action = viewModel.action(VMMachineAction::openConsole, id),
                          .symbol = "macwindow"};
    return items;
}

static MenuItems whileStopping(VMStudioViewModel& viewModel, const QUuid& id) {
    return toTheDisplay(viewModel, id) << MenuItem{.title = vexoText("Force Off…", "Zorla Kapat…"),
                                                   .action = viewModel.action(VMMachineAction::giveUpShutdown, id),
                                                   .symbol = "stop.fill"};
}

static MenuItems whileLive(VMStudioViewModel& viewModel, const QUuid& id) {
    MenuItems items = toTheDisplay(viewModel, id);
    items << MenuItem{.title = vexoText("Send Files or Folders…", "Dosya veya Klasör Gönder…"),
                      .action = viewModel.action(VMMachineAction::sendFiles, id),
                      .symbol = "tray.and.arrow.down.fill"}
          << MenuItem{.title = vexoText("Copy Browser Drop Portal URL", "Tarayıcı Bırakma Portalı URL'sini Kopyala"),
                      .action = viewModel.action(VMMachineAction::copyDropPortal, id),
                      .symbol = "globe"}
          << MenuItem{.title = vexoText("Open Received Files Folder", "Alınan Dosyalar Klasörünü Aç"),
                      .action = viewModel.action(VMMachineAction::openReceivedFiles, id),
                      .symbol = "folder"}
          << MenuItem{.title = vexoText("Install / Mount VexoTools", "VexoTools Kur / Tak"),
                      .action = viewModel.action(VMMachineAction::installGuestTools, id),
                      .symbol = "wrench.and.screwdriver.fill"};
    if (const auto remoteDesktop = viewModel.action(VMMachineAction::openRemoteDesktop, id);
        remoteDesktop.isAvailable())
        items << MenuItem{.title = vexoText("Open Windows RDP", "Windows RDP Bağlan"),
                          .action = remoteDesktop,
                          .symbol = "rectangle.inset.filled.and.person.filled"};
    items << MenuDivider();
    if (viewModel.action(VMMachineAction::hibernate, id).isAvailable())
        items << MenuItem{.title = vexoText("Hibernate (Save RAM)", "Hazırda Beklet (RAM Kaydet)"),
                          .action = viewModel.action(VMMachineAction::hibernate, id),
                          .symbol = "moon.zzz.fill"};
    return items << MenuItem{.title = vexoText("Shut Down VM…", "VM'i Kapat…"),
                             .action = viewModel.action(VMMachineAction::close, id),
                             .symbol = "power"};
}

static MenuItems whileAtRest(VMStudioViewModel& viewModel, const QUuid& id, VMRunState state) {
    return {{.title = state == VMRunState::hibernated ? vexoText("Instant Resume", "Anında Devam")
                                                      : vexoText("Boot VM", "VM Başlat"),
             .action = viewModel.action(VMMachineAction::start, id),
             .symbol = "play.fill"},
            {.title = vexoText("Launch Burner Sandbox", "Burner İzole Başlat"),
             .action = viewModel.action(VMMachineAction::startBurner, id),
             .symbol = "flame.fill"}};
}

MenuItems machineMenu(VMStudioViewModel& viewModel, const QUuid& id) {
    if (!viewModel.machine(id)) return {};
    const auto status = viewModel.status(id);
    MenuItems items = status.isLive()                        ? whileLive(viewModel, id)
                      : status.state == VMRunState::stopping ? whileStopping(viewModel, id)
                      : facts(status.state).isActive         ? MenuItems()
                                                             : whileAtRest(viewModel, id, status.state);
    if (!items.isEmpty()) items << MenuDivider();
    return items << MenuItem{.title = vexoText("Rename VM…", "VM'i Yeniden Adlandır…"),
                             .action = viewModel.action(VMMachineAction::rename, id),
                             .symbol = "pencil"}
                 << MenuItem{.title = vexoText("Clone", "Klonla"),
                             .action = viewModel.action(VMMachineAction::clone, id),
                             .symbol = "doc.on.doc"}
                 << MenuItem{.title =
                                 vexoText("Reveal VM Bundle in File Manager", "VM Klasörünü Dosya Yöneticisinde Aç"),
                             .action = viewModel.action(VMMachineAction::revealBundle, id),
                             .symbol = "folder"}
                 << MenuDivider()
                 << MenuItem{.title = vexoText("Delete VM", "VM'i Sil"),
                             .action = viewModel.action(VMMachineAction::remove, id),
                             .symbol = "trash",
                             .role = Role::Destructive};
}
