// Links, files and the suite's commands, which become operations here.
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/FindNamed.h"
#include "VexoVM/Controller/Shared/Patience.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Disks/DiskImport.h"

// Gives a copy, so later changes to the machine don't show in it. Look it up again after a wait
// where that matters.
std::optional<VMMachineSpec> VMStudioViewModel::findMachine(const QString& nameOrID) const {
    return findNamed(*machines, nameOrID);
}

void VMStudioViewModel::showSection(VMStudioSection section) {
    selectedSection = section;
    if (section == VMStudioSection::hostHardware) refreshHostCapabilities();
    if (section == VMStudioSection::plugins) {
        plugins().reloadInstalledPlugins();
        plugins().refreshPluginPortHealth();
    }
}

// Returns who stands behind the request from here on. A link that was confirmed beforehand passes
// unchanged, a plain one becomes the person's own wish after a yes, and anything else ends in
// Declined.
QCoro::Task<Asker> VMStudioViewModel::Private::confirmLink(Link link, QString question, QString subject,
                                                           QString action) {
    if (link.by != Asker::link) co_return link.by;
    if (!studio.desktop.isSeen())
        throw Declined(vexoText("Without a display nobody can be asked whether to do this. Add --yes to do it.",
                                "Ekran olmadan bunun yapılıp yapılmayacağı sorulamaz. Yapmak için --yes ekleyin."));
    // Invisible signs could make it look like something else.
    subject.removeIf([](QChar c) {
        return c.category() == QChar::Other_Control || c.category() == QChar::Other_Format ||
               c.category() == QChar::Separator_Line || c.category() == QChar::Separator_Paragraph;
    });
    // Questions are put one after another. Say three links arrive together, each with a count of
    // 0: a no to the first makes the count 1, and the other two are dropped unasked when their
    // turn comes. A link that arrives later carries 1 and is asked about again.
    const auto turn = co_await linkQuestions.next();
    if (linksTurnedDown != link.turnedDownBefore || link.left.stop_requested()) {
        studio.logger.warn("A link was dropped, since one before it was turned down: " + subject.left(200), "links");
        throw Declined();
    }
    // Starts only now, so the time spent waiting behind other questions does not shorten the time
    // for this one.
    const Patience patience(link.left);
    try {
        co_await studio.confirmLoss(question, subject + "\n\n" + linkAsks(), action, {.holds = patience.lasts()});
    } catch (const Declined&) {
        // A question that ran out of time counts as turned down too, so the links queued behind it
        // are dropped as well.
        ++linksTurnedDown;
        // Someone who said no needs no explanation, so that refusal goes on as it is. Only when
        // the time ran out is there a text, which tells a script how to go on.
        if (!patience.isOver() || link.left.stop_requested()) throw;
        throw Declined(vexoText("Nobody has said whether to do this. Add --yes to do it.",
                                "Bunun yapılıp yapılmayacağını kimse söylemedi. Yapmak için --yes ekleyin."));
    }
    co_return Asker::person;
}

// Nobody is asked about a file that isn't there.
static QCoro::Task<> requireFile(QString path) {
    // Looking at a path can block, on a network mount for instance, so it is done in the
    // background.
    if (!co_await Platform::inBackground([path] { return Platform::isThere(path); }))
        throw Platform::Files::Error(path, Platform::systemError(ENOENT));
}

// A link may lead elsewhere than its name says.
static QString destinationOf(const QString& path) {
    return Platform::isThere(path) ? Platform::GuestGround::Found(path).realPath() : path;
}

// Works in two stages. The first switch finishes what needs no machine of the list; the remaining
// actions break out of it, and the second switch runs them on the machine that the command names.
// A name that finds nothing ends in Declined.
Operation VMStudioViewModel::handleURLCommand(VMURLCommand command, std::stop_token left) {
    using enum VMURLCommand::Action;
    // Changes to the person once a question was answered with yes, and is handed on so that later
    // steps know who asks. The link below keeps the first value.
    Asker by = command.isConfirmed ? Asker::confirmedLink : Asker::link;
    // The count is read before the first wait, so that a refusal given while this link waits for
    // its turn applies to it.
    const Private::Link link{by, left, m->linksTurnedDown};
    const auto show = [this](VMStudioSection section) {
        showSection(section);
        return Outcome();
    };
    // Read once for the whole command. A link does not move a window that someone is working in,
    // neither its section nor its selection. The four actions that only open a section do so
    // regardless, since that is all they ask for.
    const bool isInUse = isWindowInUse(*this);
    const auto lead = [&](VMStudioSection section) {
        if (!isInUse) showSection(section);
    };
    switch (command.action) {
    case open: co_return show(VMStudioSection::machines);
    case openTemplates: co_return show(VMStudioSection::templates);
    case openHostInspector: co_return show(VMStudioSection::hostHardware);
    case openPlugins: co_return show(VMStudioSection::plugins);
    case importImage:
        co_return co_await (command.isConfirmed ? openFile(command.path, by) : m->importByLink(command.path, link));

    case installPlugin:
        lead(VMStudioSection::plugins);
        co_return co_await plugins().installCatalogPlugin(command.nameOrID, by);
    case startPlugin: {
        lead(VMStudioSection::plugins);
        // The question needs the name and summary from the manifest, so it is put only when the
        // plugin is found. An unknown name goes on as it is, with the asker unchanged.
        if (const auto plugin = plugins().find(command.nameOrID))
            by = co_await m->confirmLink(link,
                                         vexoText("Start '{0}' on this computer?",
                                                  "'{0}' bu bilgisayarda başlatılsın mı?", {plugin->manifest.name}),
                                         plugin->manifest.summary(), vexoText("Start", "Başlat"));
        // Read after the question, so it is the machine selected when the answer came, not when
        // the link arrived.
        const auto target = selectedMachine();
        co_return co_await plugins().startHostPluginDaemon(command.nameOrID,
                                                           target ? std::optional(target->id) : std::nullopt, by);
    }
    case stopPlugin:
        lead(VMStudioSection::plugins);
        co_return co_await plugins().stopHostPluginDaemon(command.nameOrID);

    case syncSSHConfig: co_return co_await guests().syncSSHConfig();

    case bootStack: {
        // The name is resolved once, and the start goes by ID.
        const auto stack = stackManager().findStack(command.nameOrID);
        if (!stack) throw Declined();
        lead(VMStudioSection::stacks);
        co_return co_await stackManager().startStack(stack->id, {.by = by});
    }

    case pullOCI:
        lead(VMStudioSection::templates);
        by = co_await m->confirmLink(
            link,
            vexoText("Download this image and make a machine of it?", "Bu imaj indirilip bir makine oluşturulsun mu?"),
            command.reference, vexoText("Download", "İndir"));
        co_return co_await images().pullTartOCIImage(command.reference, command.newName, !command.isConfirmed, by);

    case torAction:
        // Asked only when the action ends the routing of a machine that exists. Other Tor actions
        // go straight to followLink, which is told that a link asks.
        if (const auto machine = command.nameOrID.isEmpty() ? std::nullopt : findMachine(command.nameOrID);
            machine && VMStudioTor::endsRouting(command.torAction))
            by = co_await m->confirmLink(
                link,
                vexoText("Let '{0}' go online without Tor?", "'{0}' Tor olmadan internete çıksın mı?", {machine->name}),
                vexoText("Websites would see your own address.", "Web siteleri kendi adresinizi görür."),
                vexoText("Leave Tor", "Tor'dan Çık"));
        co_return co_await tor().followLink(command.torAction, command.nameOrID, by);
    // Listed one by one instead of under a default, so that a compiler can warn when a new action
    // has no place here.
    case start:
    case startHeadless:
    case launchBurner:
    case hibernate:
    case stop:
    case createSnapshot:
    case branchSnapshot:
    case compactDisk:
    case optimizeMachine:
    case dropFile:
    case installGuestTools:
    case renameMachine: break; // for one machine
    }

    const auto machine = command.nameOrID.isEmpty() ? std::nullopt : findMachine(command.nameOrID);
    if (!machine) throw Declined(); // what is meant for a machine that isn't there does nothing
    // The spec is a copy from before the questions below, so the work is done by ID and the copy
    // serves for names and snapshots.
    const QUuid id = machine->id;
    const auto select = [&] {
        if (!isInUse) selectedMachineID = id;
    };
    const auto selectAndStart = [&](StartOptions options) {
        select();
        // Set here for all three kinds of start, so none of them can go out without its asker.
        options.by = by;
        return startAndShow(id, options);
    };
    const auto inspect = [&] {
        select();
        lead(VMStudioSection::machines);
    };
    const QString name = machine->name;
    switch (command.action) {
    case start: co_return co_await selectAndStart({});
    case startHeadless: co_return co_await selectAndStart({.headless = true});
    case launchBurner: co_return co_await selectAndStart({.burner = true});
    case hibernate: select(); co_return co_await hibernateMachine(id, by);
    case stop: // a script wants it off, whoever was quicker
        // Comes before the state check, which returns early for a machine that isn't active and
        // would leave the promised boot standing.
        giveUpPromisedBoot(id);
        // A machine that is already off is an outcome with a text, not an error, so a script can
        // send stop twice.
        if (!facts(status(id).state).isActive) co_return {isNotRunning(name)};
        co_return co_await gracefulShutdown(id);
    case createSnapshot:
        co_return co_await snapshots().createSnapshot(id, command.label.value_or("Quick Snapshot"), {});
    case compactDisk: inspect(); co_return co_await disks().compactPrimaryDisk(id, by);

    case renameMachine: {
        inspect();
        // Cleaned before the question, so the name that is shown is the very name that is set.
        const QString newName = plainName(command.newName.value_or(QString()));
        // Two names swapped would lead its owner, and ssh, into another machine.
        co_await m->confirmLink(link,
                                vexoText("Rename '{0}' to this?", "'{0}' bu adla yeniden adlandırılsın mı?", {name}),
                                newName, vexoText("Rename", "Yeniden Adlandır"));
        // The `this->` is needed: `using enum` brings in an enumerator of the same name, which
        // hides the method.
        co_return co_await this->renameMachine(id, newName);
    }

    case branchSnapshot: {
        // Searched only among this machine's own snapshots, so a name that another machine also
        // uses can't pick the wrong one.
        const auto point = findNamed(machine->snapshots, command.snapshot);
        if (!point) throw Declined();
        co_return co_await snapshots().branchNewVMFromSnapshot(point->id, id, command.newName.value_or(QString()), by);
    }

    case optimizeMachine: inspect(); co_return co_await optimizeMachineForAppleSilicon(id, by);

    case dropFile: {
        select();
        // Comes before the question, and also before the path is resolved, since destinationOf
        // gives back a missing path unchanged.
        co_await requireFile(command.path);
        // If notes.txt is a symbolic link to keys.txt, the question names keys.txt, and that path
        // is what gets sent.
        const QString path = co_await Platform::inBackground(destinationOf, command.path); // what is asked about goes
        co_await m->confirmLink(link, vexoText("Send this to '{0}'?", "Bu, '{0}' makinesine gönderilsin mi?", {name}),
                                path, vexoText("Send", "Gönder"));
        co_return co_await guests().transferDroppedFilesToGuest(id, {path});
    }
    case installGuestTools:
        // They open the clipboard and a folder to the guest.
        co_await m->confirmLink(link,
                                vexoText("Install VexoTools in '{0}'?", "VexoTools '{0}' içine kurulsun mu?", {name}),
                                vexoText("The guest can then exchange files and clipboard text with this computer.",
                                         "Misafir böylece bu bilgisayarla dosya ve pano metni alışverişi yapabilir."),
                                vexoText("Install", "Kur"));
        // Selected only after the yes, so a refused link leaves the selection as it was.
        select();
        co_return co_await guests().mountWindowsGuestToolsISO(id);
    default: throw Declined();
    }
}

// Puts no question of its own. Starts are marked as coming from a link, so that startMachine knows
// no person asked here.
Operation VMStudioViewModel::handleSuiteCommand(VexoSuiteCommandEnvelope command) {
    using enum VexoSuiteCommandKind;
    if (command.kind == vmRefresh) {
        refreshHostCapabilities();
        co_return {};
    }
    const bool isSnapshot = command.kind == vmCreateSnapshot; // its payload is the snapshot's name
    // Without a target name the payload names the machine: a stop with the payload "web" stops
    // "web". For a snapshot the payload is already the label, so one without a target finds no
    // machine and is declined.
    const auto name = command.targetName || isSnapshot ? command.targetName : command.payload;
    const auto machine = name ? findMachine(*name) : std::nullopt;
    if (!machine) throw Declined();
    switch (command.kind) {
    case vmLaunchBurner: co_return co_await startMachine(machine->id, {.burner = true, .by = Asker::link});
    case vmStartMachine: co_return co_await startMachine(machine->id, {.by = Asker::link});
    case vmStopMachine: co_return co_await gracefulShutdown(machine->id);
    case vmCreateSnapshot:
        co_return co_await snapshots().createSnapshot(machine->id, command.payload.value_or("Suite Snapshot"), {});
    default: throw Declined();
    }
}

namespace {
enum class OpenedFile { none, plugin, vault, archive, blueprint, image };
}

// Judges by the name first. imageKind looks at the path itself and is called only when the suffix
// is not in the list. The name is lowered beforehand, so "Disk.QCOW2" counts as an image.
static OpenedFile kindOf(const QString& path) { // blocks
    static const QStringList images{"iso", "img", "dmg", "ipsw", "qcow2", "vhdx", "vmdk", "vdi", "raw"};
    const QString name = QFileInfo(path).fileName().toLower();
    const auto ends = [&](const char* ending) { return name.endsWith(QLatin1StringView(ending)); };
    if (ends(".vexovmplugin") || name == "plugin.json") return OpenedFile::plugin;
    if (ends(".enc")) return OpenedFile::vault;
    // Compared as whole endings, because suffix() would give just "gz" for "a.tar.gz".
    if (ends(".tar.gz") || ends(".tgz")) return OpenedFile::archive;
    if (ends(".yaml") || ends(".yml")) return OpenedFile::blueprint;
    const bool isImage = images.contains(QFileInfo(name).suffix()) ||
                         DiskAndAPFSSnapshotEngine::imageKind(path) != DiskAndAPFSSnapshotEngine::ImageKind::none;
    return isImage ? OpenedFile::image : OpenedFile::none;
}

// A web page may have sent it: nothing is made of it unasked.
Operation VMStudioViewModel::Private::importByLink(QString path, Link link) {
    // Decides whether a question is needed before openFile gets the path. Only unconfirmed links
    // come this way.
    co_await requireFile(path);
    const OpenedFile kind = co_await Platform::inBackground(kindOf, path);
    if (kind == OpenedFile::vault) co_return co_await studio.openFile(path, Asker::link, true); // asks for its password
    // The wizard does nothing until a person goes on with it, so it needs no question first. The
    // exception is a wizard already on screen, whose choices would be replaced. Plugins, archives
    // and blueprints have no such step and are always asked about.
    const bool opensWizard = kind == OpenedFile::image || kind == OpenedFile::none; // where a person decides
    if (!opensWizard || *studio.isCreationSheetPresented) {                         // with choices of theirs in it
        const QString destination = co_await Platform::inBackground(destinationOf, path);
        co_await confirmLink(link, vexoText("Import this file?", "Bu dosya içe aktarılsın mı?"), destination,
                             vexoText("Import", "İçe Aktar"));
    }
    // Passed on as the person's wish: either they have just said yes, or the wizard leaves the
    // decision to them.
    co_return co_await studio.openFile(path, Asker::person, true);
}

// Finds the kind of the file and hands it to the part that imports it. What breaks out of the
// switch goes to the creation wizard: images, and unknown files that came by a link.
Operation VMStudioViewModel::openFile(QString path, Asker by, bool cameByLink) {
    co_await requireFile(path);
    switch (co_await Platform::inBackground(kindOf, path)) {
    case OpenedFile::plugin: co_return co_await plugins().importExternalPluginPanel(path, by);
    case OpenedFile::vault: co_return co_await disks().importEncryptedVaultArchive(path, cameByLink, by);
    case OpenedFile::archive: co_return co_await disks().importPortableArchive(path, cameByLink);
    case OpenedFile::blueprint: co_return co_await stackManager().importBlueprintYAML(path, cameByLink);
    case OpenedFile::none:
        if (cameByLink) break; // which says that it is an image
        // Advice on unpacking is more use than a plain refusal, so it is tried first; an empty
        // text means there is none.
        if (const QString advice = DiskAndAPFSSnapshotEngine::askToUnpack(path); !advice.isEmpty())
            throw Platform::Error(advice);
        throw Platform::Error(vexoText("VexoVM can't open {0}", "VexoVM şunu açamaz: {0}", {path}));
    case OpenedFile::image: break;
    }
    presentCreationWizard({}, path);
    co_return {};
}

// Differs from openFile in that a file of unknown kind is passed over silently. The check for
// unlisted files comes first, so its error is still told for such a file.
Operation VMStudioViewModel::Private::openIfKnown(QString path) {
    if (const QString unlisted = co_await whatIsUnlisted(path); !unlisted.isEmpty()) throw Platform::Error(unlisted);
    if (co_await Platform::inBackground(kindOf, path) == OpenedFile::none) co_return {};
    co_return co_await studio.openFile(path);
}

void VMStudioViewModel::openFiles(const QStringList& paths) {
    // Each path is an operation of its own, so one that fails doesn't keep the others from
    // opening.
    for (const QString& path : paths) request(m->openIfKnown(path));
}
