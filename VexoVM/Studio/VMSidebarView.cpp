/*
 * Builds the sidebar: the sections, a filter, the machines, and buttons that start sibling
 * applications. VMSidebarView measures its room, derives one SidebarDensity from it and passes
 * that to the section rows. The parts meet only in the view model: the field edits searchQuery,
 * the list asks for filteredMachines(), and rows compare themselves with the selected section or
 * machine. Which siblings are installed is looked up in the background, so their buttons are first
 * drawn without knowing it.
 */
#include "VexoVM/Studio/VMSidebarView.h"
#include "Platform/Foundation/Enum.h"
#include "Platform/UI/Controls/FieldGround.h"
#include "Platform/UI/KeyList.h"
#include "Platform/UI/TextScale.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Suite/VexoSuiteApp.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Studio/VMMachineRow.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;
using VMVisualStyle::accent;

// An empty text means no badge, which sectionRow tests for. What goes through count() vanishes at
// zero, while the number of machines is shown even when it is 0.
static QString sidebarBadge(const VMStudioViewModel& viewModel, VMStudioSection section) {
    const auto count = [](qint64 n) { return n > 0 ? QString::number(n) : QString(); };
    switch (section) {
    case VMStudioSection::dashboard: {
        const int running = viewModel.runningCount();
        return running > 0 ? QStringLiteral("%1 ON").arg(running) : QString();
    }
    case VMStudioSection::machines: return QString::number(viewModel.machines->size());
    case VMStudioSection::stacks: return count(viewModel.stacks->size());
    // Running plugins go before installed ones: with 5 installed and 2 running it reads "2 ON",
    // with none running "5", and with none installed there is no badge.
    case VMStudioSection::plugins: {
        const qsizetype running = viewModel.plugins().runningPlugins().size();
        return running > 0 ? QStringLiteral("%1 ON").arg(running) : count(viewModel.plugins().installedPlugins->size());
    }
    case VMStudioSection::snapshots: return count(viewModel.totalSnapshotsCount());
    case VMStudioSection::portForwards:
        // The result is dropped on purpose: the read is what ties the badge to changes, and
        // without it the count below could go stale.
        viewModel.portForwardMetrics.all(); // they tell when forwards come and go
        return count(viewModel.runtimeController.portForwardEngine.totalActiveForwardCount());
    case VMStudioSection::mobileCompanion: return viewModel.phones().mobileBridgeStatus->isListening ? "ON" : "";
    default: return {};
    }
}

// In a low window the rows stand closer, or the sections would leave the machines hardly any room.
struct SidebarDensity {
    bool isLow = false;
    // Applied above and below the label, so in a low window each row is 6 less in height, and each
    // gap between rows 3 less.
    double rowPadding() const { return isLow ? 3 : 6; }
    double sectionSpacing() const { return isLow ? 1 : 4; }
};

// density is taken and captured by value, as the one in VMSidebarView is a local that is gone when
// its lambda returns.
static View sectionRow(VMStudioViewModel& viewModel, VMStudioSection section, SidebarDensity density) {
    return Component([&viewModel, section, density] {
        const bool isSelected = *viewModel.selectedSection == section;
        const QString badge = sidebarBadge(viewModel, section);
        const auto chip = [&] {
            const QColor& color = isSelected ? accent() : textSecondary;
            const View count = isSelected ? Text(badge).foreground(textPrimary) : Text(badge); // on a lighter ground
            return VexoBadge(count, color, {.size = 10}).fixedSize().height(16); // rows are as high with one as without
        };
        // A long title may shrink to 0.8 of its size, since the badge next to it has a fixed size
        // and won't give way. The symbols share one width of 18, so the titles start at the same
        // place.
        const View label =
            Row(9, {Symbol(symbolName(section)).font(13).foreground(isSelected ? accent() : textSecondary).width(18),
                    Text(title(section, VexoLanguage::current()))
                        .font(12.5, isSelected ? QFont::DemiBold : QFont::Medium)
                        .foreground(isSelected ? QColor(Qt::white) : textSecondary)
                        .lineLimit(1)
                        .shrinking(0.8),
                    Spacer(), when(!badge.isEmpty(), chip)});
        const Shape shape = Rounded(8);
        const ButtonStyle style{
            .look =
                [=](const ButtonState& state) {
                    // A selected row keeps its accent ground whatever the pointer does. Any other
                    // has none at rest and a faint white one when hovered.
                    const QColor fill = isSelected ? faded(accent(), 0.18) : faded(Qt::white, state.hovered ? 0.06 : 0);
                    return state.label.padding(10, density.rowPadding()).background(shape.fill(fill));
                },
            .shape = shape};
        const View row = Button(label, [&viewModel, section] { viewModel.showSection(section); }).with(style);
        return heardAsSelected(row, isSelected);
    });
}

static View filterField(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        // The field is plain because its ground is drawn here, around the magnifying glass and the
        // field together.
        return FieldGround(Row(6, {Symbol("magnifyingglass").font(11).foreground(textSecondary),
                                   TextField(vexoText("Filter VMs…", "VM Ara…"), viewModel.searchQuery)
                                       .with(TextFieldStyle::Plain)
                                       .font(12)})
                               .padding(9, 6)
                               .background(Rounded(8).fill(faded(Qt::black, 0.24))));
    });
}

// For an empty list only. If there are machines at all, the filter has hidden them; if not, the
// text tells how to make one.
static QString whyNoMachineIsListed(const VMStudioViewModel& viewModel) {
    if (!viewModel.machines->isEmpty()) return vexoText("No VM matches the filter.", "Filtreye uyan VM yok.");
    return vexoText("No VMs created yet.\nClick '+ New VM' or pick an OS template.",
                    "Henüz VM oluşturulmadı.\n'+ Yeni VM' veya OS Şablonları'ndan başlayın.");
}

static View machineList(VMStudioViewModel& viewModel) {
    return Component([&viewModel](Scroller& scroller) {
        const auto machines = viewModel.filteredMachines();
        if (machines.isEmpty())
            return Scroll(Text(whyNoMachineIsListed(viewModel))
                              .font(TextStyle::Caption)
                              .foreground(textSecondary)
                              .textAlign(Center)
                              .padding(0, 24)
                              .fillWidth());
        // The scroll bar stands beside the rows, in the margin; the focus ring has room around them.
        constexpr double ring = 3, margin = 12;
        // Gives the key of the selected row, made from the same id by which LazyColumn tells its
        // rows apart. It is passed on as a function for KeyList to ask, and called below to notice
        // a change.
        const auto chosen = [&viewModel] {
            const auto machine = viewModel.selectedMachine();
            return machine ? keyText(machine->id) : QString();
        };
        const View rows = LazyColumn(6, machines, &VMMachineSpec::id,
                                     [&viewModel](const auto& machine) { return VMMachineRow(viewModel, machine); });
        // The two paddings cancel out: the rows are moved in by 3, and by 12 on the right, and the
        // scroll area is moved out by as much. The rows so line up with the rest of the sidebar,
        // whose own padding is 12. Change both together. When the selection changes, from
        // wherever, the list scrolls to its row.
        return Scroll({.scroller = &scroller}, KeyList(chosen, rows.padding({ring, ring, margin, ring})))
            .padding({-ring, -ring, -margin, -ring})
            .onChange(chosen(), [&scroller](const QString& id) { scroller.toRow(id, Qt::Alignment()); });
    });
}

// Starting an application may take a while, so it is done in the background. A false from launch()
// becomes a Declined whose text names the application. app is taken by value, because the
// coroutine outlasts the click that began it.
static Operation launchSibling(VexoSuiteApp app) {
    if (co_await Platform::inBackground([app] { return app.launch(); })) co_return {};
    throw Declined(vexoText("{0} can't be started. It is an application of its own, installed separately.",
                            "{0} başlatılamıyor. Ayrıca kurulan, kendi başına bir uygulamadır.", {app.rawValue()}));
}

static View suiteMiniButton(VMStudioViewModel& viewModel, VexoSuiteApp app, const QString& label, bool isInstalled) {
    const Shape shape = Rounded(7);
    const ButtonStyle style{.look =
                                [=](const ButtonState& state) {
                                    const double fill = state.pressed ? 0.16 : state.hovered ? 0.12 : 0.08;
                                    return state.label.padding(3, 6).fillWidth().background(
                                        shape.fill(faded(Qt::white, fill)));
                                },
                            .shape = shape};
    const Views words{Symbol(app.symbolName()).font(10),
                      Text(label).font(10.5, QFont::DemiBold).lineLimit(1).shrinking(0.75)};
    // At a text scale of 1 the symbol stands beside the label, at 1.2 above it.
    const bool isLarge = textScale() > 1.1; // a third of the sidebar is too narrow for both
    // An application that isn't installed only looks dimmed. A click still tries to start it, and
    // launchSibling says so if that fails.
    return Button((isLarge ? Column(2, words) : Row(4, words)).foreground(faded(Qt::white, 0.85)),
                  [&viewModel, app] { viewModel.request(launchSibling(app)); })
        .with(style)
        .opacity(isInstalled ? 1 : 0.45);
}

// The order counts: the labels in suiteButtons and the results of findSiblings are matched to this
// list by index. A new sibling needs a label at the same place.
static const QList<VexoSuiteApp> siblings{VexoSuiteApp::vexoContainers, VexoSuiteApp::vexoTerminal,
                                          VexoSuiteApp::vexoMemory};

// Looks through the siblings in one background job and stores the answers together, so installed
// holds either nothing or one entry for each of them.
static QCoro::Task<> findSiblings(Published<QList<bool>>& installed, std::stop_token stop) {
    const auto look = [] {
        QList<bool> found;
        for (const VexoSuiteApp app : siblings) found << app.isInstalled();
        return found;
    };
    const auto found = co_await Platform::inBackground(look);
    // Tested after the wait, since a stop may be requested while the job runs; installed is then
    // left untouched.
    if (!stop.stop_requested()) installed = found;
}

static View suiteButtons(VMStudioViewModel& viewModel) {
    return Component([&viewModel](Published<QList<bool>>& installed) {
        const QStringList labels{vexoText("Container", "Konteyner"), vexoText("Terminal", "Terminal"),
                                 vexoText("Memory", "Bellek")};
        Views buttons;
        // value(i) gives false past the end of a list. Until findSiblings is done the list is
        // empty, so the buttons start out dimmed.
        for (int i = 0; i < siblings.size(); ++i)
            buttons.push_back(suiteMiniButton(viewModel, siblings[i], labels[i], installed->value(i)));
        return Row(6, buttons).task([&](std::stop_token stop) { return findSiblings(installed, stop); });
    });
}

View VMSidebarView(VMStudioViewModel& viewModel) {
    return Sized([&viewModel](QSizeF room) {
               // The limit grows with the text, as the rows do: 720 at a scale of 1, 900 at 1.25.
               const SidebarDensity density{.isLow = room.height() < 720 * textScale()};
               const auto row = [&](VMStudioSection section) { return sectionRow(viewModel, section, density); };
               // Only the list of machines fills the height left over; the parts above and below
               // it keep theirs. The sections come from the enum, so a new case appears here once
               // symbolName() and title() know it.
               return Column(density.isLow ? 8 : 12, Leading,
                             {KeyList([&viewModel] { return keyText(*viewModel.selectedSection); },
                                      Column(density.sectionSpacing(),
                                             each(Platform::allCases<VMStudioSection>(), std::identity(), row))),
                              Divider(borderSubtle), filterField(viewModel), machineList(viewModel).fillHeight(),
                              Divider(borderSubtle), suiteButtons(viewModel)})
                   .padding(12);
           })
        .width(256)
        .background(Rectangle().fill(faded(Qt::black, 0.16)));
}
