/*
 * Turns a plug-in's manifest into editable texts, shows them as one form and builds a manifest
 * again on save. PluginDraft converts both ways: its constructor reads a manifest and manifest()
 * writes one, so the two must agree on each separator. The card functions bind their fields to the
 * draft through PluginForm, while PluginEditor holds the edits. Save hands the converted draft to
 * VMStudioPlugins and keeps an error as text for the sheet to show; Cancel drops the edits before
 * it hides the sheet.
 */
#include "VexoVM/Plugins/VMPluginEditorSheet.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/TypedPort.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Plugins/PluginCards.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// The constructor fills the field with this text, and manifest() makes it again from the opened
// command to see whether the field was touched. Both must use the same function.
QString environmentLines(const VMPluginHostCommand& command) {
    QStringList lines;
    for (const auto& [key, value] : command.environment.asKeyValueRange()) lines << key + u'=' + value;
    return lines.join(u'\n');
}

// Rows may read the same, and a bin's second click must not meet the next row: each keeps its number.
template<class Item> struct Numbered : Item {
    // Of rows 0, 1 and 2, removing the middle one leaves 0 and 2, and the next added row gets 3.
    // The number is the row's key in PluginForm::list and doesn't reach the manifest.
    qsizetype number = 0;
    bool operator==(const Numbered&) const = default;
};

// The manifest as it is typed: numbers and lists are texts until it is saved.
struct PluginDraft {
    struct Port {
        QString label, host, guest;
        bool operator==(const Port&) const = default;
    };
    struct GuestAction {
        QString titleEN, titleTR, packages, commands;
        bool asRoot = false;
        bool operator==(const GuestAction&) const = default;
    };
    QString id, name, symbolName, summaryEN, summaryTR, webUIURL, program, arguments, environment;
    VMPluginCategory category;
    // The host command as it was when the draft was made. No card edits it; manifest() takes
    // untouched arguments and environment from it.
    std::optional<VMPluginHostCommand> openedCommand;
    QList<Numbered<Port>> ports;
    QList<Numbered<GuestAction>> actions;
    QList<Numbered<VMPluginConfigField>> settings;
    bool operator==(const PluginDraft&) const = default;

    explicit PluginDraft(const VMPluginManifest& m)
        : id(m.id)
        , name(m.name)
        , symbolName(m.symbolName)
        , summaryEN(m.summaryEN)
        , summaryTR(m.summaryTR)
        , webUIURL(m.webUIURL.value_or(QString()))
        , category(m.category)
        , openedCommand(m.hostCommand) {
        // Without a host command the three texts stay empty, which manifest() reads back as no
        // command.
        if (m.hostCommand) {
            program = m.hostCommand->program;
            arguments = m.hostCommand->arguments.join(u'\n');
            environment = environmentLines(*m.hostCommand);
        }
        // A guest port of 0 is shown as an empty field, and manifest() turns the empty field back
        // into 0. The size is read before the append, so the numbers run from 0.
        for (const VMPluginPortSpec& port : m.portForwards)
            ports.append({{port.label, QString::number(port.hostPort),
                           port.guestPort ? QString::number(port.guestPort) : QString()},
                          ports.size()});
        for (const VMPluginGuestAction& action : m.guestActions)
            actions.append({{action.titleEN, action.titleTR, action.aptPackages.join(u' '), action.commands.join(u'\n'),
                             action.asRoot},
                            actions.size()});
        for (const VMPluginConfigField& field : m.configFields) settings.append({field, settings.size()});
    }

    // Leaves the draft as it is, so a failed save can be corrected and tried again. ID, name, web
    // address and program lose their outer spaces; symbol, summaries, titles and labels go in as
    // typed.
    VMPluginManifest manifest() const {
        using enum VMPluginExecutionMode;
        VMPluginManifest m{.id = id.trimmed(),
                           .name = name.trimmed(),
                           .symbolName = symbolName,
                           .category = category,
                           .summaryEN = summaryEN,
                           .summaryTR = summaryTR,
                           .configFields = {settings.begin(), settings.end()}};
        if (!webUIURL.trimmed().isEmpty()) m.webUIURL = webUIURL.trimmed();
        // One text that isn't blank is enough to make a host command: arguments alone give one
        // with an empty program.
        if (!(program + arguments + environment).trimmed().isEmpty()) {
            // Empty lines are dropped. If the opened arguments were "x" and an empty one, the
            // split gives only "x"; the comparison below restores both as long as the text is the
            // same.
            m.hostCommand = {program.trimmed(), arguments.split(u'\n', Qt::SkipEmptyParts)};
            // The first = ends the key: A=b=c gives the key A and the value b=c, and a line
            // without = gives an empty value. Keys are trimmed, values are not.
            for (const QString& line : environment.split(u'\n', Qt::SkipEmptyParts))
                m.hostCommand->environment.insert(line.section(u'=', 0, 0).trimmed(), line.section(u'=', 1));
            // Lines can't spell an empty argument or one of several lines: what wasn't touched stays as it was.
            if (openedCommand && arguments == openedCommand->arguments.join(u'\n'))
                m.hostCommand->arguments = openedCommand->arguments;
            // Compared apart from the arguments, so editing those doesn't cost the environment a
            // value that has a line break in it.
            if (openedCommand && environment == environmentLines(*openedCommand))
                m.hostCommand->environment = openedCommand->environment;
        }
        for (const Port& port : ports)
            m.portForwards.append(
                {port.label, typedPort(port.host), port.guest.isEmpty() ? quint16(0) : typedPort(port.guest)});
        // Extra spaces between packages are skipped, while blank lines between commands are kept.
        // An empty text is caught first because split() would make it a list with one empty
        // command.
        for (const GuestAction& action : actions)
            m.guestActions.append({action.titleEN, action.titleTR, action.asRoot,
                                   action.packages.split(u' ', Qt::SkipEmptyParts),
                                   action.commands.isEmpty() ? QStringList() : action.commands.split(u'\n')});
        // Derived last, as it needs both the command and the actions. No command gives guestSSH,
        // even without actions; a command alone gives hostDaemon, and a command with at least one
        // action gives hybrid.
        m.executionMode = !m.hostCommand ? guestSSH : m.guestActions.isEmpty() ? hostDaemon : hybrid;
        return m;
    }
};

struct PluginEditor : Edits<PluginDraft> {
    Published<QString> problem;

    // Drops the edits and the error text together, so that neither is left over after Cancel.
    void forget() {
        changed.set({});
        problem = QString();
    }
    // The draft is taken by value because the coroutine can outlast the click handler's temporary.
    // The studio and this editor are not copied and must outlive the save. manifest() runs inside
    // the try, so a Platform::Error from the conversion is shown like one from saving.
    QCoro::Task<> save(VMStudioViewModel& studio, PluginDraft draft) {
        try {
            studio.tell((co_await savedBy(studio.plugins().saveEditedPlugin(draft.manifest()))).text);
            // Cleared only after success: an earlier error stays visible while a new attempt runs.
            problem = QString();
        } catch (const Platform::Error& error) {
            problem = error.text();
        }
    }
};

struct PluginForm : EditedForm<PluginDraft> {
    // Edits a copy of the current list and sets it back whole. The list is read at the call,
    // because handlers run after the view was built and must not write back an older list.
    template<class Item> void change(QList<Item> PluginDraft::*items, auto edit) const {
        QList<Item> list = now().*items;
        edit(list);
        field(items).set(list);
    }
    // A card with a well for each item of a list. `row` gets a function that binds a member of its item.
    template<class Item, class F>
    View list(const VexoTitle& heading, const QString& add, QList<Item> PluginDraft::*items, F row) const {
        const QList<Item> shown = now().*items;
        Views rows;
        for (qsizetype i = 0; i < shown.size(); ++i) {
            // Owner is deduced apart from Item because &PluginDraft::Port::label belongs to the
            // base of Numbered<Port>. This lambda refers to locals, so `row` must call it while
            // building; the setter it returns holds copies and can run later.
            const auto bind = [&]<class T, class Owner>(T Owner::*member) {
                return Binding<T>(shown[i].*member, [*this, items, i, member](T value) {
                    change(items, [&](QList<Item>& now) {
                        // The list may have become shorter since the field was built; an edit past
                        // its end is dropped.
                        if (i < now.size()) now[i].*member = value;
                    });
                });
            };
            const auto remove = [*this, items, i] {
                change(items, [&](QList<Item>& now) {
                    if (i < now.size()) now.removeAt(i);
                });
            };
            // Keyed by number, not index: when the second of three rows goes, the third moves up
            // to its index but keeps key 2, so the two aren't taken for the same row.
            rows.push_back(
                VexoWell(Row(8, {row(bind), VexoSymbolButton("trash", vexoText("Remove", "Kaldır"), danger, remove)}))
                    .key(keyText(shown[i].number)));
        }
        VexoTitle titled = heading;
        // A new row counts on from the last one, or starts at 0 in an empty list.
        titled.trailing = VexoButton(add, "plus", [*this, items] {
            change(items, [](QList<Item>& now) { now.append({{}, now.isEmpty() ? 0 : now.last().number + 1}); });
        });
        return VexoTitledCard(titled, rows);
    }
};

// For the texts that manifest() splits at line breaks: arguments, environment and commands.
View linesField(const QString& caption, const QString& placeholder, const Binding<QString>& text) {
    return VexoField(caption, TextArea(placeholder, text, {2, 40}, {.name = caption}).monospaced());
}

View identityCard(const PluginForm& form, bool isInstalled) {
    QList<Choice<VMPluginCategory>> categories;
    for (const VMPluginCategory category : Platform::allCases<VMPluginCategory>())
        categories.append({category, title(category)});
    return VexoCard(
        {Row(10, {VexoField(vexoText("Name", "Ad"), vexoText("My Service", "Servisim"), form.field(&PluginDraft::name)),
                  VexoField(vexoText("ID", "Kimlik"), "my-service", form.field(&PluginDraft::id))
                      .disabled(isInstalled)}), // its settings, passwords and machines go by it
         Row(10, {VexoField(vexoText("Summary in English", "İngilizce özet"), {}, form.field(&PluginDraft::summaryEN)),
                  VexoField(vexoText("Summary in Turkish", "Türkçe özet"), {}, form.field(&PluginDraft::summaryTR))}),
         Row(10, {VexoField(vexoText("Web address", "Web adresi"), "http://127.0.0.1:8080",
                            form.field(&PluginDraft::webUIURL)),
                  VexoField(vexoText("Symbol", "Simge"), {}, form.field(&PluginDraft::symbolName))}),
         VexoPickerRow(vexoText("Category", "Kategori"), form.field(&PluginDraft::category), categories)});
}

// The subtitle wraps the placeholder names by joining them: names a and b would read {{a}} {{b}},
// followed by {{config.key}}.
View daemonCard(const PluginForm& form) {
    return VexoTitledCard(
        {.title = vexoText("Host Daemon", "Ana Makine Servisi"),
         .symbol = "desktopcomputer",
         .subtitle = vexoText("Started without a shell. Placeholders: ", "Kabuk olmadan başlatılır. Yer tutucular: ") +
                     "{{" + VMPluginPlaceholders::ofMachines.join("}} {{") + "}} {{config.key}}"},
        {VexoField(vexoText("Program", "Program"), vexoText("Optional", "Opsiyonel"),
                   form.field(&PluginDraft::program)),
         linesField(vexoText("Arguments, one on each line", "Argümanlar, her satırda bir tane"), {},
                    form.field(&PluginDraft::arguments)),
         linesField(vexoText("Environment", "Ortam"), "TOKEN={{config.token}}",
                    form.field(&PluginDraft::environment))});
}

// Supplies only the fields of one row; adding, removing and keys come from PluginForm::list.
View actionsCard(const PluginForm& form) {
    using A = PluginDraft::GuestAction;
    return form.list(
        {vexoText("Guest Actions", "Misafir Eylemleri"), "terminal.fill"}, vexoText("Add Action", "Eylem Ekle"),
        &PluginDraft::actions, [](auto bind) {
            return Column(
                8, Leading,
                {Row(10, {VexoField(vexoText("Title in English", "İngilizce başlık"), "Install", bind(&A::titleEN)),
                          VexoField(vexoText("Title in Turkish", "Türkçe başlık"), "Kur", bind(&A::titleTR))}),
                 VexoField(vexoText("Packages that apt installs first", "Önce apt ile kurulacak paketler"), {},
                           bind(&A::packages)),
                 linesField(vexoText("Commands. A placeholder acts as a quoted variable.",
                                     "Komutlar. Yer tutucu, tırnaklı bir değişken gibi davranır."),
                            "echo {{vm.name}}", bind(&A::commands)),
                 VexoSwitchRow(vexoText("Run as root", "root olarak çalıştır"), bind(&A::asRoot))});
        });
}

// Both ports are bound as texts, so a half-typed number can stand in the field; they are converted
// when manifest() runs.
View portsCard(const PluginForm& form) {
    using P = PluginDraft::Port;
    return form.list({vexoText("Ports", "Portlar"), "arrow.left.arrow.right"}, vexoText("Add Port", "Port Ekle"),
                     &PluginDraft::ports, [](auto bind) {
                         return Row(10, {VexoField(vexoText("Label", "Etiket"), {}, bind(&P::label)),
                                         VexoField(vexoText("Host port", "Ana makine portu"), "8080", bind(&P::host)),
                                         VexoField(vexoText("Guest port", "Misafir portu"),
                                                   vexoText("None for a daemon", "Servis için boş"), bind(&P::guest))});
                     });
}

// Settings have no text form of their own: the rows edit VMPluginConfigField directly.
View pluginSettingsCard(const PluginForm& form) {
    using F = VMPluginConfigField;
    return form.list(
        {vexoText("Settings", "Ayarlar"), "slider.horizontal.3"}, vexoText("Add Setting", "Ayar Ekle"),
        &PluginDraft::settings, [](auto bind) {
            const QList<Choice<F::Kind>> kinds{{F::Kind::text, vexoText("Text", "Metin")},
                                               {F::Kind::secret, vexoText("Secret", "Gizli")},
                                               {F::Kind::file, vexoText("File", "Dosya")}};
            // Changing the kind only swaps the control. The hidden member keeps its value, which
            // shows again when the kind is changed back.
            const View last =
                bind(&F::kind).value == F::Kind::secret
                    ? VexoSwitchRow(vexoText("Generate one if none is given", "Verilmezse üret"), bind(&F::isGenerated))
                    : VexoField(vexoText("Default", "Varsayılan"), {}, bind(&F::defaultValue));
            return Column(8, Leading,
                          {Row(10, {VexoField(vexoText("Key", "Anahtar"), "token", bind(&F::key)),
                                    VexoField(vexoText("Label in English", "İngilizce etiket"), {}, bind(&F::labelEN)),
                                    VexoField(vexoText("Label in Turkish", "Türkçe etiket"), {}, bind(&F::labelTR))}),
                           VexoPickerRow(vexoText("Kind", "Tür"), bind(&F::kind), kinds), last});
        });
}

} // namespace

View VMPluginEditorSheet(VMStudioViewModel& studio) {
    // Copied, so the form keeps its starting point whatever happens to editingPluginManifest. With
    // none set, it starts from a blank manifest.
    const VMPluginManifest opened = studio.plugins().editingPluginManifest->value_or(VMPluginManifest());
    return Drafting<PluginEditor>(opened.id, [&studio, opened](PluginEditor& editor) {
        VMStudioPlugins& plugins = studio.plugins();
        const PluginForm form{{editor, PluginDraft(opened)}};
        // Looked up by the opened ID, not the typed one, so typing an installed plug-in's ID
        // doesn't lock the field.
        const bool isInstalled = plugins.find(opened.id).has_value();
        const View heading =
            VexoHeading({.title = vexoText("Visual Plugin Builder", "Görsel Eklenti Oluşturucu"),
                         .symbol = "wand.and.stars",
                         .subtitle = vexoText("What you save here is trusted to run.",
                                              "Burada kaydettiğiniz, çalışması için güvenilir sayılır.")});
        // Save calls form.now() at the click, so it takes the edits made since this view was
        // built.
        const View buttons =
            Row(8, {Spacer(),
                    VexoButton(vexoText("Cancel", "Vazgeç"), {},
                               [&plugins, &editor] {
                                   editor.forget();
                                   plugins.isPluginEditorPresented = false;
                               }),
                    VexoPrimaryButton(vexoText("Save Plugin", "Eklentiyi Kaydet"), "checkmark",
                                      [&studio, &editor, form] { return editor.save(studio, form.now()); })});
        const View problem = when(!editor.problem->isEmpty(), [&] { return VexoNotice(*editor.problem, danger); });
        return Column(0, {heading.fillWidth(Leading).padding(18, 12), Divider(borderSubtle),
                          VexoPage({identityCard(form, isInstalled), daemonCard(form), actionsCard(form),
                                    portsCard(form), pluginSettingsCard(form)})
                              .fillBoth(),
                          Divider(borderSubtle), Column(8, {problem, buttons}).padding(18, 12)})
            .width(720)
            .height(580);
    });
}
