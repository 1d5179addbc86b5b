/*
 * Shows the selected machine with its power controls, or a welcome when there is none.
 * VMDetailAndConsoleCardView asks for the selected machine and gives it to headerCard, which reads
 * the machine's status once and hands that one reading to the badges, the buttons and the install
 * progress, so that they agree with each other. isLive() then picks one of two sets of buttons.
 * Those buttons run what viewModel.action(kind, id) returns, so they hold on to the machine's id
 * and not to the machine itself.
 */
#include "VexoVM/Studio/VMDetailAndConsoleCardView.h"
#include "Platform/Foundation/Enum.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Controls/Progress.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Studio/NotAvailableYetView.h"

using namespace UI;
using namespace VexoGlassTokens;

// Both buttons lead to a machine: one opens the creation wizard, the other switches
// selectedSection to the templates. Their lambdas run on a later click and still refer to
// viewModel then, so it has to outlive this view.
static View emptyWelcomeView(VMStudioViewModel& viewModel) {
    const View create = Button(vexoText("Create Virtual Machine", "Yeni Sanal Makine Oluştur"),
                               QStringLiteral("plus.circle.fill"), [&] { viewModel.presentCreationWizard(); })
                            .with(VexoPrimaryButtonStyle());
    const View templates = Button(vexoText("OS Templates & IPSW Downloader", "OS Şablonları & IPSW İndirici"),
                                  QStringLiteral("arrow.down.circle.fill"),
                                  [&] { viewModel.selectedSection = VMStudioSection::templates; })
                               .with(VexoGlassButtonStyle());
    // The long description is held to a width of 560, so that it doesn't run across the whole of a
    // broad pane. fillBoth comes last and lets the padded column take up all the room it is given.
    return Column(
               16,
               {VexoBrandMark(56, VexoBrandMarkStyle::app(VexoAppIdentity::vexoVM)),
                Text(vexoText("VexoVM Pro — Apple Silicon Virtualization Studio",
                              "VexoVM Pro — Apple Silicon Sanallaştırma Stüdyosu"))
                    .font(TextStyle::Title2, QFont::Bold)
                    .foreground(Qt::white),
                Text(vexoText("Native macOS, Linux (+ Rosetta 2, Cloud-Init, Nested KVM) & Windows 11 ARM64 with <2s "
                              "RAM Hibernation, Zero-Copy APFS Snapshots, TCP Port Forwarding, Serial TTY & Burner "
                              "Sandboxes.",
                              "<2sn RAM Hazırda Bekletme, Sıfır-Kopya APFS Snapshot, TCP Port Yönlendirme, Seri TTY, "
                              "Zero-Touch Cloud-Init ve Burner İzole Ortamlarıyla yerel macOS, Linux & Windows 11 "
                              "ARM64."))
                    .font(TextStyle::Callout)
                    .foreground(textSecondary)
                    .frame({.maxWidth = 560}),
                Row(12, {create, templates})})
        .textAlign(Center)
        .padding(32)
        .fillBoth();
}

// ------------------------------------------------------------------------------------------------ who it is
static View badge(const View& content, const QColor& color) {
    // One colour does two jobs: as it is for the text, and faded to 0.16 for the capsule behind
    // it. A caller thus picks a single colour and the two match.
    return content.font(9.5, QFont::Bold)
        .monospaced()
        .lineLimit(1)
        .foreground(color)
        .padding(7, 3)
        .background(Capsule().fill(faded(color, 0.16)));
}

// The badges for the guest system and the run state are there for each machine. The other two
// appear only when there is something to tell: the machine is locked, or its network profile is
// other than unlimited.
static View identity(const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    const auto profile = machine.networkConditionProfile;
    const View name = Text(machine.name).font(TextStyle::Title3, QFont::Bold).foreground(Qt::white).lineLimit(1);
    const Views badges{
        VMGuestOSBadge(machine.guestOS), VMRunStatePill(status),
        when(machine.isLocked,
             [] { return badge(Label(vexoText("Locked", "Kilitli"), QStringLiteral("lock.fill")), warning); }),
        when(profile != VMNetworkConditionProfile::unlimited,
             [&] { return badge(Text(facts(profile).shortBadge), colorFromHex(0xB894FF, 1)); })};
    // Each arg() fills the lowest numbered marker still left, so the calls below have to keep this
    // order. With 4 processors, 8 GB of memory and a 64 GB disk the middle part reads "4c / 8 GB /
    // 64 GB".
    const QString stats = QStringLiteral("%1  ·  %2c / %3 GB / %4 GB  ·  MAC %5");
    // The candidates go from wide to narrow: name and badges in one row, or the name above badges
    // that flow onto further lines. Both are made of the same name and badges, so a badge added to
    // the list above turns up in either layout.
    return Column(4, Leading,
                  {FirstThatFits(
                       {Row(8, {name, Group(badges)}), Column(5, Leading, {name, VexoFlowLayout(8, 4, badges)})}),
                   Text(stats.arg(machine.distroLabel)
                            .arg(machine.cpuCount)
                            .arg(machine.memoryGB)
                            .arg(machine.diskSizeGB)
                            .arg(machine.macAddress))
                       .font(11.5)
                       .monospaced()
                       .foreground(textSecondary)
                       .lineLimit(1)})
        .fillWidth(Leading);
}

// ------------------------------------------------------------------------------------------------ power
static View symbolButton(const char* symbol, const QString& help, std::function<void()> action) {
    // A symbol has no words of its own, so help is used twice, as the button's name and as its
    // tooltip. It should say what a click does.
    return Button(Symbol(QString::fromLatin1(symbol)), std::move(action), {.name = help})
        .with(VexoGlassButtonStyle())
        .tooltip(help);
}

// For a machine whose status is live. Display and Hibernate are shown only while their actions are
// available; the pause and power buttons are put in without asking.
static View liveButtons(VMStudioViewModel& viewModel, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    const QUuid id = machine.id;
    // togglePause is one action for both directions, so the state has to choose symbol and words:
    // a paused machine gets play and "Resume", one in another live state gets pause and "Pause".
    const bool isPaused = status.state == VMRunState::paused;
    const auto display = [&] {
        return Button(vexoText("Display", "Ekran"), QStringLiteral("macwindow"),
                      viewModel.action(VMMachineAction::openConsole, id))
            .with(VexoPrimaryButtonStyle());
    };
    const auto hibernate = [&] {
        return Button(vexoText("Hibernate", "Hazırda Beklet"), QStringLiteral("moon.zzz.fill"),
                      viewModel.action(VMMachineAction::hibernate, id))
            .with(VexoGlassButtonStyle());
    };
    // Each test asks for the same kind and id as the button it guards. If one of the two is
    // changed, the other has to follow, or a button would show by the availability of some other
    // action.
    return Row(7, {when(viewModel.action(VMMachineAction::openConsole, id).isAvailable(), display),
                   when(viewModel.action(VMMachineAction::hibernate, id).isAvailable(), hibernate),
                   symbolButton(isPaused ? "play.fill" : "pause.fill",
                                isPaused ? vexoText("Resume", "Sürdür") : vexoText("Pause", "Duraklat"),
                                viewModel.action(VMMachineAction::togglePause, id)),
                   symbolButton("power", vexoText("Close / Hibernate VM", "VM'i Kapat / Hazırda Beklet"),
                                viewModel.action(VMMachineAction::close, id))});
}

// For a machine that isn't live. The state serves only to tell a hibernated machine from the rest:
// the same start action is then called "Instant Resume" instead of "Boot VM", and a button to
// discard the saved memory is added.
static View idleButtons(VMStudioViewModel& viewModel, const QUuid& id, VMRunState state) {
    const bool isHibernated = state == VMRunState::hibernated;
    const auto discard = [&] {
        return symbolButton("trash.slash", vexoText("Discard saved RAM hibernation state", "Kayıtlı RAM durumunu sil"),
                            viewModel.action(VMMachineAction::discardMemory, id));
    };
    // The button that comes and goes stands last, so the others keep their order and their places
    // in the row whether or not there is saved memory.
    return Row(
        7, {Button(isHibernated ? vexoText("Instant Resume", "Anında Devam") : vexoText("Boot VM", "VM Başlat"),
                   QStringLiteral("play.fill"), viewModel.action(VMMachineAction::start, id))
                .with(VexoPrimaryButtonStyle()),
            Button(vexoText("Headless", "Headless"), QStringLiteral("terminal.fill"),
                   viewModel.action(VMMachineAction::startHeadless, id))
                .with(VexoGlassButtonStyle())
                .tooltip(vexoText("Boot background server VM without GUI window", "Penceresiz arka plan sunucu modu")),
            Button(QStringLiteral("Burner"), QStringLiteral("flame.fill"),
                   viewModel.action(VMMachineAction::startBurner, id))
                .with(VexoGlassButtonStyle()),
            symbolButton("camera.on.rectangle.fill", vexoText("Quick APFS Snapshot", "Hızlı APFS Snapshot"),
                         viewModel.action(VMMachineAction::quickSnapshot, id)),
            when(isHibernated, discard)});
}

// ------------------------------------------------------------------------------------------------ all of it
static View installProgress(const VMRuntimeStatus& status) {
    // installProgress is dereferenced here, so the caller has to have tested it, as headerCard
    // does. The message may be missing; a fixed text then stands in for it.
    return Column(
        4, Leading,
        {ProgressBar(*status.installProgress), Text(status.consoleStatusMessage.value_or(QStringLiteral("Installing…")))
                                                   .font(TextStyle::Caption)
                                                   .monospaced()
                                                   .foreground(textSecondary)});
}

static View headerCard(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    const auto status = viewModel.status(machine.id);
    // Symbol and colour both follow from guestOS, so machines with the same guest system have the
    // same icon.
    const View icon = Symbol(facts(machine.guestOS).symbolName)
                          .font(26)
                          .foreground(VMVisualStyle::color(machine.guestOS))
                          .size(48, 48)
                          .background(Rounded(12).fill(faded(Qt::white, 0.10)));
    const View buttons =
        status.isLive() ? liveButtons(viewModel, machine, status) : idleButtons(viewModel, machine.id, status.state);
    // The buttons keep their own width by fixedSize(), so in a narrow pane it is identity() that
    // gives way, with its second layout. The progress needs both the installing state and a value:
    // a figure left from an earlier state isn't shown, and an install that has reported none yet
    // gets no bar.
    return VexoGlassCard(16, 14,
                         Column(12, Leading,
                                {Row(14, {icon, identity(machine, status), buttons.fixedSize()}),
                                 when(status.state == VMRunState::installing && status.installProgress,
                                      [&] { return installProgress(status); })}));
}

static View inspectorTabs(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        // Gathered from the enum, so a new case gets its tab without a change here, as long as
        // title() knows it. The titles are in the language current at the time of building.
        QList<Choice<VMInspectorTab>> tabs;
        for (const auto tab : Platform::allCases<VMInspectorTab>())
            tabs.append({tab, title(tab, VexoLanguage::current())});
        return Column(
            0,
            {Segments(vexoText("Inspector", "Denetçi"), viewModel.selectedInspectorTab, tabs).padding({16, 0, 16, 10}),
             Divider(borderSubtle),
             NotAvailableYetView(title(*viewModel.selectedInspectorTab, VexoLanguage::current()),
                                 QStringLiteral("slider.horizontal.3"))});
    });
}

View VMDetailAndConsoleCardView(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const auto machine = viewModel.selectedMachine();
        // machine is optional and is dereferenced on the next line, so this return has to come
        // first.
        if (!machine) return emptyWelcomeView(viewModel);
        return Column(0, {headerCard(viewModel, *machine).padding({16, 16, 16, 10}), inspectorTabs(viewModel)});
    });
}
