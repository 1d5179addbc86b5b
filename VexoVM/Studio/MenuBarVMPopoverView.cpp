/*
 * Builds the narrow popover for quick control without the studio window: a header with travel
 * mode, the first few machines, the running plug-in daemons and a footer. Each section reads the
 * view model inside its own Component. For most buttons on a machine the view model is asked for
 * an action, which tells whether it is available, brings its symbol and title, and is itself what
 * the click calls. Opening the studio and quitting are callbacks from the caller, as neither can
 * be done from here. The view model is held by reference and has to outlive the popover.
 */
#include "VexoVM/Studio/MenuBarVMPopoverView.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVM/Look/VMStateMark.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

// Among the symbol buttons, Prominent is given to starting and resuming a machine; the others stay
// Plain.
enum class Weight { Plain, Prominent };

// Such a button has no words on it, so the help text serves twice: as the name for accessibility
// and as the tooltip.
static View symbolButton(const QString& symbol, const QString& help, std::function<void()> action,
                         Weight weight = Weight::Plain, ControlSize size = ControlSize::Mini) {
    const View button = Button(Symbol(symbol), std::move(action), {.name = help}).tooltip(help);
    return button.with(weight == Weight::Prominent ? prominentButton(size) : borderedButton(size)).with(size);
}

// ------------------------------------------------------------------------------------------------ header
static View travelModeButton(VMStudioViewModel& viewModel) {
    const bool isOn = viewModel.settings->travelModeEnabled;
    const auto battery = [&] {
        // Only "%1" is replaced; the last percent sign has no digit after it and stays, so 80
        // becomes "80%". It is a function because the figure is wanted only on a host with a
        // battery.
        return Text(QStringLiteral("%1%").arg(viewModel.hostPower->batteryPercent)).monospaced();
    };
    const QString help = vexoText("Toggle Travel Mode (Battery Saver)", "Seyahat Modu (Pil Tasarrufu) Aç/Kapat");
    const View label =
        Row(3, {Symbol(isOn ? "leaf.fill" : "bolt.fill"), when(viewModel.hostPower->hasBattery, battery)})
            .font(9.5, QFont::Bold)
            .foreground(isOn ? success : textSecondary);
    // isOn is captured by value: a click asks for the opposite of what the button showed when it
    // was drawn.
    return Button(label, [&viewModel, isOn] { viewModel.request(viewModel.setTravelMode(!isOn)); }, {.name = help})
        .with(borderedButton(ControlSize::Mini))
        .tooltip(help);
}

static View header(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        return Row(8, {VexoBrandMark(18, VexoBrandMarkStyle::app(VexoAppIdentity::vexoVM)),
                       Text("VexoVM").font(13.5, QFont::Bold), Spacer(), travelModeButton(viewModel),
                       Text(vexoText("{0} active", "{0} aktif", {viewModel.runningCount()}))
                           .font(11, QFont::DemiBold)
                           .monospaced()
                           .foreground(VMVisualStyle::accent())});
    });
}

// ------------------------------------------------------------------------------------------------ machines
static View machineButtons(VMStudioViewModel& viewModel, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    using enum VMMachineAction::Kind;
    // By its own title where there is no other here.
    const auto button = [&](VMMachineAction::Kind kind, const QString& help = {}, Weight weight = Weight::Plain) {
        // A button appears only if its action is available now. The action is copied into the
        // button as its click function, so it remains usable after this function has returned.
        const VMMachineAction action = viewModel.action(kind, machine.id);
        return when(action.isAvailable(), [&] {
            return symbolButton(action.symbol(), help.isEmpty() ? action.title() : help, action, weight);
        });
    };
    // A hibernated machine gets this one button and none of those below. It runs the ordinary
    // start action, under a symbol and a text that say the saved memory is used.
    if (status.state == VMRunState::hibernated)
        return symbolButton("bolt.fill", vexoText("Instant Resume from Saved RAM", "Kayıtlı RAM'den Anında Devam Et"),
                            viewModel.action(start, machine.id), Weight::Prominent);
    const View display = button(openConsole, vexoText("Open Console", "Konsolu Aç"));
    // Tested before the general cases, so that the display stays within reach while a guest is
    // shutting down.
    if (status.state == VMRunState::stopping) return Group({display, button(giveUpShutdown)});
    // Has to stand before the next test: a machine that is active but not yet live would otherwise
    // fall through to the buttons for starting.
    if (!status.isLive() && facts(status.state).isActive) return {}; // it starts, or is being saved
    if (!status.isLive())
        return Group({button(start, {}, Weight::Prominent),
                      button(startBurner, "Burner Sandbox").tooltip(burnerHelp(viewModel, machine.id))});
    // What gets here is live.
    return Group({display, button(sendFiles, vexoText("Send Files to VM…", "VM İçine Dosya Gönder…")),
                  button(hibernate), button(close, vexoText("Close / Hibernate VM", "VM'i Kapat / Hazırda Beklet"))});
}

static View machineRow(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    // The machine is copied, since the reference points into a list that may change before the
    // closure runs again. Its status is fetched by id on each run.
    return Component([&viewModel, machine] {
        const auto status = viewModel.status(machine.id);
        const auto memoryBadge = [] {
            return VexoBadge("RAM", VMVisualStyle::color(VMRunState::hibernated), {.size = 8.5});
        };
        // Until the guest has an address, the short badge of its system stands in front. Four CPUs
        // and 8 GB then end the line with "4c · 8 GB".
        const QString details = QStringLiteral("%1 · %2c · %3 GB")
                                    .arg(status.guestIPAddress.value_or(facts(machine.guestOS).shortBadge))
                                    .arg(machine.cpuCount)
                                    .arg(machine.memoryGB);
        // A long name is cut in the middle, so that names which differ only at the end can still
        // be told apart.
        const View name = Row(4, {Text(machine.name).font(12, QFont::DemiBold).lineLimit(1).truncation(Qt::ElideMiddle),
                                  when(status.state == VMRunState::hibernated, memoryBadge)});
        // The details go below the buttons, which would cut them.
        return Column(
            1, Leading,
            {Row(8, {VMStateMark(status.state), name.fillWidth(Leading),
                     Row(6, {machineButtons(viewModel, machine, status)}).fixedSize()}),
             Text(details).font(10).monospaced().lineLimit(1).foreground(textSecondary).padding({.leading = 20})});
    });
}

static View machines(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        if (viewModel.machines->isEmpty())
            return Text(vexoText("No virtual machines yet.", "Henüz sanal makine yok."))
                .font(TextStyle::Caption)
                .foreground(textSecondary)
                .padding(0, 8);
        // At most seven rows, to keep the popover short. qMin is needed because first() must not
        // be asked for more than the list holds: three machines give 3, twenty give 7.
        return Column(10, Leading,
                      each(viewModel.machines->first(qMin(7, viewModel.machines->size())), &VMMachineSpec::id,
                           [&](const auto& machine) { return machineRow(viewModel, machine); }));
    });
}

// ------------------------------------------------------------------------------------------------ plug-ins
static View pluginDaemons(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const QList<VMInstalledPlugin> running = viewModel.plugins().runningPlugins();
        if (running.isEmpty()) return View();
        // The number is that of all running daemons, though the rows stop at four: with six, the
        // heading says 6 above four rows. mid() simply gives fewer if there are fewer.
        Views rows{Text(vexoText("Active Plugin Daemons ({0})", "Çalışan Eklenti Servisleri ({0})", {running.size()}))
                       .font(10, QFont::Bold)
                       .foreground(textSecondary)};
        for (const VMInstalledPlugin& plugin : running.mid(0, 4)) {
            // Copies the plug-in's id, because the list it comes from is local and gone by the
            // time of the click.
            const auto stop = [&viewModel, id = plugin.manifest.id] {
                viewModel.request(viewModel.plugins().stopHostPluginDaemon(id));
            };
            rows.push_back(
                Row(6, {VexoDot(success, 6), Text(plugin.manifest.name).font(11, QFont::Medium).lineLimit(1), Spacer(),
                        symbolButton("stop.fill", vexoText("Stop Plugin Daemon", "Eklenti Servisini Durdur"), stop,
                                     Weight::Plain, ControlSize::Mini)})
                    .key(plugin.manifest.id));
        }
        // The divider belongs to this group so that it disappears along with the rows when no
        // daemon runs. That is why MenuBarVMPopoverView puts none between this section and the
        // footer.
        return Group({Column(5, Leading, rows), Divider(borderSubtle)});
    });
}

// ------------------------------------------------------------------------------------------------ footer
static View footer(VMStudioViewModel& viewModel, const MenuBarVMPopoverActions& actions) {
    // The callbacks are copied into the closure, which can run again after the caller's own are
    // gone.
    return Component([&viewModel, actions] {
        const auto size = ControlSize::Small;
        // The wizard is a sheet on the studio window, so that window is opened first.
        const auto create = [&viewModel, actions] {
            actions.openStudio();
            viewModel.presentCreationWizard();
        };
        // Asks for the same action as the button in a machine's row, so the two agree on what can
        // be hibernated.
        const auto canHibernate = [&](const VMMachineSpec& machine) {
            return viewModel.action(VMMachineAction::hibernate, machine.id).isAvailable();
        };
        const auto hibernateAll = [&] {
            return symbolButton(
                "moon.zzz.fill", vexoText("Hibernate All Active VMs", "Tüm Aktif VM'leri Hazırda Beklet"),
                [&viewModel] { viewModel.request(viewModel.hibernateAllRunningMachines()); }, Weight::Plain, size);
        };
        const Views worded{
            Button(vexoText("Open Studio", "Stüdyoyu Aç"), actions.openStudio).with(prominentButton(size)),
            Button(vexoText("New VM", "Yeni VM"), create).with(borderedButton(size))};
        // One active machine that can be hibernated is enough to show the button for all of them;
        // with no active machine any_of is false and it is left out. The worded buttons can wrap
        // onto a second line, while the symbols keep their place at the end of the row.
        return Row(6, {Flow(6, 6, worded).fillWidth(Leading),
                       when(std::ranges::any_of(viewModel.activeRunningMachines(), canHibernate), hibernateAll),
                       symbolButton("power",
                                    vexoText("Quit VexoVM (asks to hibernate running VMs)",
                                             "VexoVM'den Çık (çalışan VM varsa hazırda bekletmeyi sorar)"),
                                    actions.quit, Weight::Plain, size)});
    });
}

View MenuBarVMPopoverView(VMStudioViewModel& viewModel, const MenuBarVMPopoverActions& actions) {
    return Column(10, Leading,
                  {header(viewModel), Divider(borderSubtle), machines(viewModel), Divider(borderSubtle),
                   pluginDaemons(viewModel), footer(viewModel, actions)})
        .padding(12)
        .width(310);
}
