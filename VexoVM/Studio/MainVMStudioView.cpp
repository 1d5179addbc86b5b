/*
 * Builds the content of the main window: a bar on top, the sidebar, the page of the selected
 * section with the news below it, and over these the overlays for dropping files and for quitting.
 * Small functions take the view model and return views; what changes is read inside Component
 * closures, so it is fetched when a closure runs and not when the view is first put together.
 * Clicks write back to the view model, whose flags in turn open the sheets. The closures hold the
 * view model by reference, so it has to outlive the window's content.
 */
#include "VexoVM/Studio/MainVMStudioView.h"
#include "Platform/UI/SheetContent.h"
#include "VexoKit/AccountViews/VexoCreditsHeaderPill.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Look/VexoUnifiedHeaderBar.h"
#include "VexoKit/Views/VexoVersionBadge.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Dashboard/VMDashboardOverviewView.h"
#include "VexoVM/Dashboard/VMHostInspectorView.h"
#include "VexoVM/Images/VMCloudInitAndISOLabView.h"
#include "VexoVM/Images/VMTemplatesCatalogView.h"
#include "VexoVM/Inspector/VMDetailAndConsoleCardView.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMActionButton.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Network/VMPortForwardStudioView.h"
#include "VexoVM/Phones/VMMobileCompanionView.h"
#include "VexoVM/Plugins/VMPluginEditorSheet.h"
#include "VexoVM/Plugins/VMPluginsStudioView.h"
#include "VexoVM/Snapshots/VMSnapshotsAndBurnerView.h"
#include "VexoVM/Stacks/VMStacksAndBlueprintsView.h"
#include "VexoVM/Studio/VMCommandPaletteSheet.h"
#include "VexoVM/Studio/VMSettingsView.h"
#include "VexoVM/Studio/VMSidebarView.h"
#include "VexoVM/Wizard/VMCreationSheetView.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>

using namespace UI;
using namespace VexoGlassTokens;
using VMVisualStyle::accent;

// ------------------------------------------------------------------------------------------------ top bar
static View telemetryChip(const QString& icon, const QString& text, const QColor& tint) {
    // Symbol and text set their own colours inside the badge, so the tint reaches the symbol alone
    // and the text looks the same on each chip.
    return VexoBadge(Group({Symbol(icon).foreground(tint), Text(text).foreground(textPrimary)}), textSecondary,
                     {.size = 11})
        .fixedSize();
}

static View telemetry(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const auto& host = *viewModel.hostCapabilities;
        // Both figures are in GB: 8 allocated on a host with 32 reads "8 / 32 GB RAM".
        const QString memory =
            QStringLiteral("%1 / %2 GB RAM").arg(viewModel.allocatedRunningRAMGB()).arg(host.hostMemoryGB());
        const QString cores = host.coreTopologyLabel() + (host.isAppleSilicon ? " arm64" : " x86_64");
        return Row(8, {telemetryChip("cpu.fill", cores, accent()), telemetryChip("memorychip.fill", memory, accent()),
                       when(host.rosettaLinuxAvailable,
                            [] { return telemetryChip("bolt.fill", "Rosetta 2 Ready", success); })});
    });
}

static View topBar(VMStudioViewModel& viewModel) {
    const View brand = Row(8, {VexoBrandMark(24, VexoBrandMarkStyle::app(VexoAppIdentity::vexoVM)),
                               Text("VexoVM").font(15, QFont::Bold).foreground(Qt::white).fixedSize(),
                               VexoVersionBadgeButton({.appName = "VexoVM",
                                                       .version = VexoAppVersion::current(),
                                                       .logger = &viewModel.logger,
                                                       .showFeedbackButton = true,
                                                       .desktop = viewModel.desktop})
                                   .fixedSize()});
    // Qt writes the shortcut the way the platform does: Qt::CTRL stands for the Command key on
    // macOS, and elsewhere the text is "Ctrl+K". It is used for the label and the tooltip and
    // binds no key here; the click sets the flag on which the palette's sheet hangs.
    const QString key = QKeySequence(Qt::CTRL | Qt::Key_K).toString(QKeySequence::NativeText);
    const View palette =
        Button(Row(4, {Symbol("magnifyingglass").font(11), Text(key).font(10.5, QFont::Bold).monospaced()}),
               [&viewModel] { viewModel.isCommandPalettePresented = true; })
            .with(VexoGlassButtonStyle())
            .fixedSize()
            .tooltip(vexoText("Quick Command Palette ({0})", "Hızlı Komut Paleti ({0})", {key}));
    const View create =
        Button(vexoText("New VM", "Yeni VM"), "plus", [&viewModel] { viewModel.presentCreationWizard(); })
            .with(VexoPrimaryButtonStyle())
            .fixedSize();
    const View credits = VexoCreditsHeaderPill({VexoCreditsAccountStore::shared(), viewModel.desktop, accent()});
    return vexoUnifiedHeaderBar(Row(10, {brand, Spacer(8), telemetry(viewModel), credits, palette, create}),
                                {.backgroundColor = faded(Qt::black, 0.24)});
}

// ------------------------------------------------------------------------------------------------ sections
static View sectionView(VMStudioViewModel& viewModel, VMStudioSection section) {
    // There is no default case, so a compiler can warn when a new section is left out. Settings
    // breaks out to the return below the switch, which gives the function a result for any other
    // value too.
    switch (section) {
    case VMStudioSection::dashboard: return VMDashboardOverviewView(viewModel);
    case VMStudioSection::hostHardware: return VMHostInspectorView(viewModel);
    case VMStudioSection::machines: return VMDetailAndConsoleCardView(viewModel);
    case VMStudioSection::stacks: return VMStacksAndBlueprintsView(viewModel);
    case VMStudioSection::snapshots: return VMSnapshotsAndBurnerView(viewModel);
    case VMStudioSection::cloudInitAndDiskLab: return VMCloudInitAndISOLabView(viewModel);
    case VMStudioSection::mobileCompanion: return VMMobileCompanionView(viewModel);
    case VMStudioSection::templates: return VMTemplatesCatalogView(viewModel);
    case VMStudioSection::portForwards: return VMPortForwardStudioView(viewModel);
    case VMStudioSection::plugins: return VMPluginsStudioView(viewModel);
    case VMStudioSection::settings: break;
    }
    return VMSettingsView(viewModel);
}

// By its key: two sections of the same outline don't share a scroll position.
static View activeSection(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        // Read here and not captured, so that each run of the closure shows the section selected
        // by then.
        const VMStudioSection section = *viewModel.selectedSection;
        return sectionView(viewModel, section).key(keyText(section));
    });
}

// ------------------------------------------------------------------------------------------------ news
static View symbolOf(VMNews::Kind kind) {
    // Whatever is neither a problem nor a success gets the info mark, work in progress included.
    if (kind == VMNews::problem) return Symbol("exclamationmark.triangle.fill").foreground(danger);
    if (kind == VMNews::success) return Symbol("checkmark.circle.fill").foreground(success);
    return Symbol("info.circle.fill").foreground(accent());
}

// The look shared by the news lines and by the small count of the others, which keeps them one
// stack to the eye.
static View onCard(const View& line) {
    return line.padding(14, 9)
        .background(Rounded(17).fill(colorFromHex(0x141C33, 0.94)).border(borderSubtle, 1))
        .shadow({.color = faded(Qt::black, 0.35), .radius = 12, .y = 6});
}

// A long one is opened by a click.
static View newsText(const VMNews& news) {
    // The news is copied into the closure, since the reference points into a list that is gone
    // once the caller returns. Whether it is open belongs to this text alone: closed it shows
    // three lines, and a limit of 0 lifts the bound.
    return Component([news](Published<bool>& isOpen) {
        return Text(news.text)
            .font(12.5, QFont::Medium)
            .foreground(Qt::white)
            .lineLimit(isOpen.get() ? 0 : 3)
            .accessible({}, {}, QAccessible::Notification)
            .onPress([&isOpen] { isOpen = !isOpen.get(); });
    });
}

// The text comes in from the caller because the two places lay it out differently: on a card it
// keeps its own width, in the full list it fills the row.
static View newsLine(VMStudioViewModel& viewModel, const VMNews& news, const View& text) {
    // Handed to when() as a function and not as a finished view: it dereferences the optional, so
    // it may run only if there is a percentage. The button for the action below relies on the
    // same.
    const auto percent = [&] {
        return Text(vexoText("{0}%", "%{0}", {*news.percent})).font(12.5, QFont::Medium).monospaced().fixedSize();
    };
    const auto close = [&] {
        // Keeps the id and not the news, because the click comes long after the reference has
        // ended.
        return Button(Symbol("xmark").font(TextStyle::Caption),
                      [&viewModel, id = news.id] { viewModel.news.close(id); }, {.name = vexoText("Close", "Kapat")})
            .with(plainButton())
            .foreground(faded(Qt::white, 0.75));
    };
    return Row(10, {symbolOf(news.kind), text, when(news.percent.has_value(), percent),
                    when(news.action.has_value(), [&] { return VexoButton(news.action->title, {}, news.action->run); }),
                    when(news.kind != VMNews::work, close)}); // its end takes that away
}

// The content of the popover that the count opens. It lists all news, the latest included, and
// scrolls once they need more than 520 in height.
static View allNews(VMStudioViewModel& viewModel) {
    const auto line = [&](const VMNews& news) { return newsLine(viewModel, news, newsText(news).fillWidth(Leading)); };
    const View lines = Column(14, each(viewModel.news.all(), &VMNews::id, line)).padding(14);
    return Scroll({.followsEnd = true}, lines).frame({.width = 720, .maxHeight = 520});
}

// Each keeps its place, from the bottom up: none moves under a hand when another comes or goes.
static void giveRoom(QList<quint64>& places, const QList<VMNews>& latest) {
    // An index in the list is a place on the screen, 0 being the lowest, and the value 0 marks a
    // place as empty, so no news may have that id. What is no longer among the latest is blanked
    // and not removed, as removing it would shift those above. This comes before the newcomers are
    // seated, so that they can use the places just freed.
    for (quint64& id : places)
        if (std::ranges::find(latest, id, &VMNews::id) == latest.end()) id = 0;
    // A newcomer takes the lowest empty place, and the list grows only when there is none. With
    // places {7, 0, 9} and the latest 7, 9 and 12, the result is {7, 12, 9}. If 9 then goes, {7,
    // 12, 0} loses its empty end and becomes {7, 12}; if 7 goes after that, {0, 12} stays as it
    // is, because 12 must not drop.
    for (const VMNews& news : latest) {
        if (places.contains(news.id)) continue;
        if (!places.contains(0)) places.append(0);
        places[places.indexOf(0)] = news.id;
    }
    while (!places.isEmpty() && places.last() == 0) places.removeLast();
}

// Below the page, where they cover nothing. Older ones come back when the latest are gone.
static View news(VMStudioViewModel& viewModel) {
    // The places are state that the Component hands in by reference. giveRoom needs those of the
    // run before to leave a line where it was, so they can't be a local list.
    return Component([&viewModel](QList<quint64>& places) {
        const QList<VMNews> latest = viewModel.news.latest();
        // What the full list holds beyond the latest: five in all with three shown gives "and 2
        // more".
        const qsizetype others = viewModel.news.all().size() - latest.size();
        const View count = Component([&viewModel, others](Published<bool>& isOpen) {
            return onCard(Text(vexoText("and {0} more", "ve {0} tane daha", {others}))
                              .font(11, QFont::Medium)
                              .foreground(textSecondary))
                .onPress([&isOpen] { isOpen = true; })
                .popover(isOpen, [&viewModel] { return allNews(viewModel); });
        });
        // The places are brought up to date before they are looked at. If none is taken, the
        // result is an empty view, without even the padding.
        giveRoom(places, latest);
        if (places.isEmpty()) return View();
        // The count goes in first and so stands above the cards.
        Views lines{when(others > 0, [&] { return count; })};
        // Runs backwards because the Column fills from the top while place 0 belongs at the
        // bottom: {7, 12, 9} is laid out as 9, 12, 7.
        for (qsizetype i = places.size() - 1; i >= 0; --i) {
            const auto news = std::ranges::find(latest, places[i], &VMNews::id);
            // An empty place matches no news and becomes a blank text. The minimum height given
            // below keeps its room, so that the cards above it don't sink.
            const View line = news == latest.end() ? Text({}) : onCard(newsLine(viewModel, *news, newsText(*news)));
            // The key joins place and id, such as "1 12". The id alone wouldn't do, since two
            // empty places would both have 0; the place alone would be the same for one news and
            // for the next that takes its place.
            lines.push_back(line.frame({.minHeight = 38}).key(keyText(i) + u' ' + keyText(places[i])));
        }
        return Column(6, lines).padding(16, 8).fillWidth();
    });
}

// ------------------------------------------------------------------------------------------------ dropped files
static void take(VMStudioViewModel& viewModel, const QString& path) {
    // In lower case, so that the endings match however the file is written.
    const QString name = QFileInfo(path).fileName().toLower();
    // The longer ending has to be excepted because it also ends in ".tar.gz": "web.vexovm.tar.gz"
    // is passed on, "sources.tar.gz" is ignored without a message. Files with other endings go to
    // openFiles, which decides about them.
    const bool isForeignArchive = name.endsWith(".tar.gz") && !name.endsWith(".vexovm.tar.gz");
    if (!isForeignArchive) viewModel.openFiles({path});
}

// The order of the modifiers makes two layers: the background before fillBoth is the dark plate
// close around the text, the one after it the dashed frame around the whole area. It lets the
// pointer through because it covers the window while a file is still being dragged over it.
static View dropOverlay() {
    return Column(8, {Symbol("opticaldisc.fill").font(38).foreground(accent()),
                      Text(vexoText("Drop .iso / .ipsw / .qcow2 / .yaml / .vexovmplugin / .vexovm.enc",
                                    "İçe aktarmak için .iso / .ipsw / .qcow2 / .yaml / .vexovmplugin / .vexovm.enc "
                                    "bırakın"))
                          .font(TextStyle::Headline)
                          .foreground(Qt::white)})
        .padding(28, 20)
        .background(Rounded(16).fill(colorFromHex(0x141C33, 0.9))) // whatever stands below, it can be read
        .fillBoth()
        .background(Rounded(16).fill(faded(accent(), 0.12)).border(accent(), Line{.width = 2.5, .dashes = {8, 6}}))
        .padding(10)
        .passThrough();
}

// ------------------------------------------------------------------------------------------------ quitting
// A guest may ask something before it shuts down: the way to its screen stays open.
static View endingMachine(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    const VMRunStateFacts& state = facts(viewModel.status(machine.id).state);
    // Asks the view model whether the action is available for this machine at the moment; if not,
    // the row goes without that button. Force Off has to pass this test and isUp as well.
    const auto button = [&](VMMachineAction::Kind kind, const QString& title = {}) {
        const auto action = viewModel.action(kind, machine.id);
        return when(action.isAvailable(), [&] { return VMActionButton(action, title); });
    };
    return Row(10, {Text(machine.name).font(13, QFont::DemiBold).lineLimit(1).truncation(Qt::ElideMiddle),
                    VexoCaption(vexoText(state.labelEN, state.labelTR)), Spacer(),
                    button(VMMachineAction::openConsole, vexoText("Display", "Ekran")),
                    when(state.isUp, [&] { // it may also stand still, as when its drive is full
                        return button(VMMachineAction::forceStop, vexoText("Force Off…", "Zorla Kapat…"));
                    })});
}

// Shows the wait and doesn't end anything by itself. The rows come from activeMachines(), so a
// machine leaves the card once it is no longer counted there.
static View endingOverlay(VMStudioViewModel& viewModel) {
    return VexoTitledCard(
               {.title = vexoText("VexoVM quits once these have ended", "Bunlar bitince VexoVM'den çıkılacak"),
                .symbol = "power"},
               each(viewModel.activeMachines(), &VMMachineSpec::id,
                    [&](const VMMachineSpec& machine) { return endingMachine(viewModel, machine); }))
        .background(Rounded(17).fill(colorFromHex(0x141C33, 0.94)))
        .width(560)
        .fillBoth();
}

View MainVMStudioView(VMStudioViewModel& viewModel) {
    // Both are state of this Component: the drop handler writes isDropTargeted and the overlay
    // depends on it, while drafts is lent by pointer to the views inside.
    return Component([&viewModel](Published<bool>& isDropTargeted, Drafts& drafts) {
        const bool isEnding = *viewModel.isEnding;
        // Dims and blocks a part while the program is ending. It is put around the top bar, the
        // sidebar and the page, but not around the news, which stay enabled and at full strength,
        // so a problem during shutdown can still be read and acted on.
        const auto used = [isEnding](const View& part) { return part.disabled(isEnding).opacity(isEnding ? 0.35 : 1); };
        const View main =
            Column(0, {used(topBar(viewModel)), Divider(borderSubtle),
                       Row(0, {used(VMSidebarView(viewModel)), Divider(borderSubtle),
                               Column(0, {used(activeSection(viewModel).fillBoth()), news(viewModel)})})});
        // The layers are listed from back to front, so the two overlays have to come after the
        // main content. Of several files dropped at once, the first alone is taken.
        return Layers({VexoGroundBackground(VexoProductPalette::deepCobalt), main,
                       when(isEnding, [&] { return endingOverlay(viewModel); }),
                       when(isDropTargeted.get(), dropOverlay)})
            .onDrop([&viewModel](const QStringList& files) { take(viewModel, files.first()); },
                    [&isDropTargeted](bool over) { isDropTargeted = over; })
            .sheet(viewModel.isCreationSheetPresented,
                   [&viewModel] {
                       // Like the two sheets below, this one hangs on a flag of the view model, so
                       // whatever can reach the view model can open it without knowing this
                       // window.
                       return SheetContent(vexoText("New Virtual Machine", "Yeni Sanal Makine"),
                                           VMCreationSheetView(viewModel));
                   })
            .sheet(viewModel.plugins().isPluginEditorPresented,
                   [&viewModel] {
                       return SheetContent(vexoText("Plugin Builder", "Eklenti Oluşturucu"),
                                           VMPluginEditorSheet(viewModel));
                   })
            .sheet(viewModel.isCommandPalettePresented,
                   [&viewModel] {
                       return SheetContent(vexoText("Quick Command Palette", "Hızlı Komut Paleti"),
                                           VMCommandPaletteSheet(viewModel));
                   })
            .with(&drafts);
    });
}
