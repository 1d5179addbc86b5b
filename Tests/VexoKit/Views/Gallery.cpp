#include "Tests/VexoKit/Views/Gallery.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Disclosure.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Controls/Progress.h"
#include "Platform/UI/Controls/Stepper.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Controls/Toggle.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Scroll.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Views/VexoLanguagePicker.h"
#include "VexoKit/Views/VexoVersionBadge.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

struct State {
    Published<bool> retina{true}, sound{false}, locked{true}, open{true};
    Published<int> memory{12}, cores{6};
    Published<double> disk{96};
    Published<QString> name{"debian-12"}, notes{"ssh vexo@192.168.64.3"}, secret{"hunter22"}, search;
    Published<QString> system{"linux"}, tab{"compute"};
};

View card(const QString& title, const QString& symbol, const Views& rows) {
    return VexoGlassCard(
        16, 14,
        Column(12, Leading,
               {Label(title, symbol).font(TextStyle::Headline).foreground(accentColor(VexoProductPalette::deepCobalt)),
                Group(rows)})
            .fillWidth(Leading));
}

MenuItems machineMenu() {
    return {{.title = vexoText("Start", "Başlat"), .action = [] {}, .symbol = "play.fill", .shortcut = "Ctrl+R"},
            {.title = vexoText("Pause", "Duraklat"), .action = [] {}, .symbol = "pause.fill", .enabled = false},
            MenuDivider(),
            {.title = vexoText("Snapshots", "Anlık görüntüler"),
             .symbol = "clock.arrow.circlepath",
             .items = {{.title = vexoText("Before the update", "Güncellemeden önce"), .checked = true},
                       {.title = vexoText("Fresh installation", "Yeni kurulum")}}},
            MenuDivider(),
            {.title = vexoText("Delete…", "Sil…"), .action = [] {}, .symbol = "trash", .role = Role::Destructive}};
}

View buttons() {
    const QString start = vexoText("Start", "Başlat"), remove = vexoText("Delete", "Sil"),
                  more = vexoText("More", "Diğer");
    const auto nothing = [] {};
    const auto set = [=](ControlSize size) {
        return Row(6, {Button(start, "play.fill", nothing), Button(remove, nothing, {.role = Role::Destructive}),
                       Button(start, nothing).with(prominentButton(size)),
                       Button(remove, nothing, {.role = Role::Destructive}).with(prominentButton(size)),
                       Button(more, nothing).with(borderlessButton()),
                       MenuButton(vexoText("Options", "Seçenekler"), "ellipsis", machineMenu)})
            .with(size);
    };
    return Group(
        {Flow(8, 8,
              {Button(start, "play.fill", nothing).with(VexoPrimaryButtonStyle()),
               Button(vexoText("Snapshot", "Anlık görüntü"), "camera.fill", nothing).with(VexoGlassButtonStyle()),
               Button(vexoText("Tor", "Tor"), "lock.shield.fill", nothing).with(VexoGlassButtonStyle(true)),
               Button(Symbol("trash"), nothing, {.role = Role::Destructive, .name = remove})
                   .with(VexoGlassButtonStyle()),
               Button(start, nothing).with(VexoGlassButtonStyle()).disabled()}),
         set(ControlSize::Regular), set(ControlSize::Small), set(ControlSize::Mini)});
}

View choices(State& s) {
    const QList<Choice<QString>> systems{
        {"macos", "macOS", "apple.logo"}, {"linux", "Linux", "terminal.fill"}, {}, {"windows", "Windows", "macwindow"}};
    const QList<Choice<QString>> tabs{{"compute", vexoText("Compute", "Donanım"), "cpu.fill"},
                                      {"disks", vexoText("Disks", "Diskler"), "internaldrive.fill"},
                                      {"network", vexoText("Network", "Ağ"), "network"}};
    const QString retina = vexoText("Retina display", "Retina ekran"), sound = vexoText("Sound", "Ses");
    return Group(
        {Segments(vexoText("Section", "Bölüm"), s.tab, tabs),
         Flow(16, 10,
              {PopUp(vexoText("System", "Sistem"), s.system, systems),
               PopUp(vexoText("System", "Sistem"), s.system, systems).with(ControlSize::Small),
               Segments(vexoText("Section", "Bölüm"), s.tab, tabs).with(ControlSize::Small).width(230)}),
         Flow(16, 10,
              {Toggle(retina, s.retina), Toggle(sound, s.sound), Toggle(sound, s.sound).with(ControlSize::Small),
               Toggle(retina, s.retina).with(ToggleStyle::CheckBox), Toggle(sound, s.sound).with(ToggleStyle::CheckBox),
               Toggle(vexoText("Locked", "Kilitli"), s.locked).with(ToggleStyle::CheckBox).disabled()})});
}

View numbers(State& s) {
    const QString memory = vexoText("Memory", "Bellek"), disk = vexoText("Disk", "Disk");
    return Group({Row(10, {Text(memory), Spacer(), Text(QString("%1 GB").arg(s.memory.get())).monospacedDigits().bold(),
                           Stepper(memory, s.memory, {4, 64, 4})}),
                  Slider(memory, s.memory, {4, 64, 4}),
                  Row(10, {Text(disk).font(TextStyle::Caption), Slider(disk, s.disk, {8, 512}).with(ControlSize::Small),
                           Text(QString("%1 GB").arg(int(s.disk.get()))).font(TextStyle::Caption).monospacedDigits(),
                           Stepper(disk, s.disk, {8, 512, 8}).with(ControlSize::Small)}),
                  Row(10, {Spinner(), Spinner().with(ControlSize::Small), Spinner().with(ControlSize::Mini),
                           ProgressBar(s.disk.get() / 512)}),
                  ProgressBar(0.62).tint(warning)});
}

View fields(State& s) {
    return Group({TextField(vexoText("Name", "Ad"), s.name),
                  TextField(vexoText("Password", "Parola"), s.secret, {.masked = true}),
                  vexoGlassInputField(TextField(vexoText("Search machines…", "Makine ara…"), s.search), 8, 10, 6),
                  TextArea(vexoText("Add notes for this VM…", "Bu VM için not ekleyin…"), s.notes, {2, 5}),
                  TextEditor(vexoText("Bridge lines", "Köprü satırları"), s.search).font(11).monospaced().height(56)});
}

View marks(State& s) {
    Views emblems{VexoBrandMark(28, VexoBrandMarkStyle::pellandSuite())};
    for (const auto app : {VexoAppIdentity::vexoVM, VexoAppIdentity::vexoTerminal, VexoAppIdentity::vexoContainers,
                           VexoAppIdentity::vexoMemory, VexoAppIdentity::vexoMonitor, VexoAppIdentity::vexoMusic})
        emblems.push_back(VexoBrandMark(28, VexoBrandMarkStyle::app(app)));
    return Group({Flow(12, 8, emblems),
                  Flow(12, 8,
                       {VexoToastBanner(vexoText("Snapshot saved", "Anlık görüntü kaydedildi"), false),
                        VexoToastBanner(vexoText("The disk is full", "Disk dolu"), true)}),
                  Disclosure(Text(vexoText("Advanced", "Gelişmiş")).font(TextStyle::Headline), s.open, [] {
                      return Text(vexoText("What is below a header is built while it is open.",
                                           "Başlığın altındakiler yalnızca açıkken oluşturulur."))
                          .font(TextStyle::Caption)
                          .foreground(textSecondary);
                  })});
}

View suite(Platform::Desktop& desktop) {
    const Binding<VexoLanguage> language{VexoLanguage::current(), [](VexoLanguage) {}};
    const VexoAppVersion version = VexoAppVersion::current();
    return Group(
        {Row(10, {VexoLanguagePicker(language, {.showTitle = false}), VexoLanguageMenuButton(language)}),
         Row(10, {VexoVersionBadge(version, true),
                  VexoVersionBadgeButton(
                      {.appName = "VexoVM", .version = version, .showFeedbackButton = true, .desktop = desktop})})});
}

} // namespace

View gallery(Platform::Desktop& desktop) {
    return Component([&desktop](State& s) {
        const Views left{card(vexoText("Buttons", "Düğmeler"), "command", {buttons()}),
                         card(vexoText("Numbers", "Sayılar"), "gauge.with.needle.fill", {numbers(s)}),
                         card(vexoText("Marks and messages", "Simgeler ve iletiler"), "sparkles", {marks(s)})};
        const Views right{card(vexoText("Choices", "Seçimler"), "switch.2", {choices(s)}),
                          card(vexoText("Texts", "Metinler"), "keyboard", {fields(s)}),
                          card(vexoText("Language and version", "Dil ve sürüm"), "globe", {suite(desktop)})};
        const View page = Sized([=](QSizeF room) {
            const View first = Column(14, left), second = Column(14, right);
            return Scroll(
                (room.width() > 800 ? Row(14, Top, {first, second}) : Column(14, {first, second})).padding(18));
        });
        return ContextMenu(page, machineMenu).background(VexoGroundBackground(VexoProductPalette::deepCobalt));
    });
}
