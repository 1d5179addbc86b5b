/*
 * Exercises plugins from manifest to running process: checking and importing packages, trusting
 * their programs, starting daemons on the host, running scripts in guests, forwarding ports and
 * keeping secrets. Most tests save or import a manifest through the studio's plugins(), with
 * answers to alerts queued in studio.desktop, then look at errors, statuses and files that the
 * started programs write. Machine states and guest addresses are mostly reported by hand, so that
 * daemons start and stop without a guest. The last test boots a real one. The plugins folder is
 * shared by all tests and is emptied around each.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/Keyring.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Phones/MobileBridgeHandlers.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVMCore/Plugins/VMPluginPackage.h"
#include "VexoVMCore/Plugins/VMPluginPlaceholders.h"
#include <QTcpServer>
#include <csignal>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
namespace Files = Platform::Files;

class Plugins : public testing::Test {
protected:
    // Engine and studio both work in this folder, so whatever an earlier run left there would
    // count as installed.
    Plugins() { QDir(root).removeRecursively(); }
    ~Plugins() override { QDir(root).removeRecursively(); }

    // The arguments follow the script of sh -c, so the first of them is $0 inside the script.
    // Several tests read a filled-in placeholder that way.
    static VMPluginManifest daemon(const QString& script, const QStringList& arguments = {}) {
        return {.id = "mine",
                .name = "Mine",
                .hostCommand = VMPluginHostCommand{"sh", QStringList{"-c", script} + arguments}};
    }
    // Each call overwrites the same plugin.json, so a package has to be imported before the next
    // one is made. The folder around it can be imported as well as the file.
    QString package(const VMPluginManifest& manifest) const {
        Files::replace(outside.filePath("plugin.json"), Json::write(manifest));
        return outside.filePath("plugin.json");
    }

    const QString root = VMPluginManagerEngine::defaultPluginsRootURL();
    QTemporaryDir outside;
};

TEST_F(Plugins, TheCatalogIsSoundAndItsScriptsParse) {
    // Collected over the whole catalogue, so that two plugins asking for the same host port fail,
    // not just two forwards of one plugin.
    QSet<quint16> ports;
    for (const VMPluginManifest& manifest : VMPluginCatalog::curatedPlugins()) {
        SCOPED_TRACE(qPrintable(manifest.id));
        EXPECT_NO_THROW(manifest.check());
        for (const VMPluginPortSpec& port : manifest.portForwards) {
            EXPECT_FALSE(ports.contains(port.hostPort));
            ports << port.hostPort;
        }
        for (const VMPluginGuestAction& action : manifest.guestActions) {
            // With -n the shell parses the script without running it. No values are given, so this
            // covers the script's form and not what a value does to it.
            EXPECT_EQ(QProcess::execute("sh", {"-nc", QString::fromUtf8(VMPluginPlaceholders::script(action, {}))}), 0);
            EXPECT_FALSE(action.commands.join(u'\n').contains("is-active")); // which doesn't tell whether it works
        }
    }
    for (const VMPluginStarterPack& pack : VMPluginCatalog::starterPacks())
        for (const QString& id : pack.pluginIDs) EXPECT_TRUE(VMPluginCatalog::find(id));
}

TEST_F(Plugins, APlaceholderIsOneWordBareOrBetweenDoubleQuotes) {
    // Each part would come out changed if the shell treated it as code: the double space by word
    // splitting, the star by file names, the quotes by removal, $(echo ran) by running, and the
    // backslash by escaping what follows.
    const QString value = "a  * 'b' \"$(echo ran)\" \\";
    // The @ marks where the placeholder goes, and each command must print the value between < and
    // >, whatever surrounds it. Apostrophes in remarks and here-documents must not count as
    // opening quotes. After <<- the end word may be indented by a tab, so the placeholder behind
    // that END is ordinary code again.
    const char* const commands[] = {
        "printf %s \\<@\\>",
        R"(printf %s "<@>" # it's a remark)",
        R"(value='@'; printf '<%s>' "$value")",
        R"(printf '<%s%s>' '@' '')",
        "# it's a remark\nprintf %s \\<@\\>",
        R"(: "it's" it\'s a#'b'; printf %s '<'@'>')",
        R"-(printf %s "$(printf '<%s>' @)")-",
        R"-(printf %s "$(case a in a) printf %s "<@>";; esac)")-",
        R"-(printf %s "'<@>'" | sed "s/^'//; s/'$//")-",
        "cat <<END | tr -d '\\n'\n<@>\nEND",
        ": <<-'END'\nit's\n\tEND\nprintf %s \"<@>\"",
    };
    const auto script = [&](QString command) {
        return VMPluginPlaceholders::script({.commands = {command.replace(u'@', "{{vm.name}}")}}, {{"vm.name", value}});
    };
    for (const char* shell : {"dash", "bash"})
        for (const char* command : commands)
            EXPECT_EQ(runCommand(shell, {"-c", QString::fromUtf8(script(command))}).output, u'<' + value + u'>')
                << command;
    // Here the placeholder shares single quotes with other text, sits in single quotes inside a
    // quoted substitution, or is in a here-document with a quoted end word. These are refused when
    // the script is made, so no shell gets to see them.
    for (const char* command : {"sh -c 'echo @'", "echo a'b @ c'", "echo 'a\nb @'", R"-(echo "$(echo '@')")-",
                                "cat <<'END'\n@\nEND", "cat <<\\END\nit's\n@\nEND"})
        EXPECT_THROW(script(command), Platform::Error) << command;
}

TEST_F(Plugins, AnInstallOutlivesAMachinesFirstMinutesAndEndsWhenTheServiceWorks) {
    const QString seen = outside.filePath("seen");
    const std::pair<const char*, const char*> programs[] = {{"dpkg-query", "echo not-installed"},
                                                            {"flock", R"([ "$1" = -n ] || { shift; exec "$@"; })"},
                                                            {"sleep", "echo waited >>${0%/*}/seen"},
                                                            {"date", "echo $(($(wc -l <${0%/*}/seen) * 30))"},
                                                            {"apt-get", R"sh(echo $1 >>${0%/*}/seen
[ $1 = update ] || exit 0
[ $(grep -c update ${0%/*}/seen) -gt 1 ] || echo 'E: Could not get lock /var/lib/apt/lists/lock.'
exit 100 # as when a source is gone)sh"}};
    for (const auto& [name, body] : programs) {
        Files::replace(outside.filePath(name), "#!/bin/sh\n" + QByteArray(body) + "\n");
        QFile::setPermissions(outside.filePath(name), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    const auto install = [&](const QString& check) {
        const QByteArray script = VMPluginPlaceholders::script({.aptPackages = {"web"}, .commands = {check}}, {});
        return runCommand("env", {"PATH=" + outside.path() + ":/usr/bin:/bin", "sh", "-c", QString::fromUtf8(script)});
    };
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    // The port is read while the server still listens, since a closed one reports 0. Closing it
    // afterwards leaves a port where nothing answers.
    const QString check = "vexo_await vexo_answers " + QString::number(server.serverPort());
    server.close();
    EXPECT_THAT(qPrintable(install(check).error), HasSubstr("Nothing answers at the guest's port"));
    // The lock message leads to a wait and a second try. That one fails without a lock, and the
    // installation goes on regardless. The last wait belongs to the check of the port.
    EXPECT_TRUE(Files::read(seen).startsWith("update\nwaited\nupdate\ninstall\nwaited\n")) << Files::read(seen).data();
    // The log isn't empty by now, so this check holds and the installation succeeds.
    EXPECT_TRUE(install("vexo_await test -s " + seen).ok);
}

TEST_F(Plugins, UnfitPackagesAreRefused) {
    // Each package is paired with a part of the message it must cause. The blanks alone are
    // 1048576 bytes, so that manifest is over the limit as it arrives. The list of 150000 empty
    // strings arrives with 3 bytes for each, about 450000 in all, and passes the limit only when
    // written out in its stored form.
    const std::pair<QByteArray, const char*> cases[] = {
        {R"({"id": "../up", "name": "N"})", "plain folder name"},
        {R"({"id": "plugins-state.json", "name": "N"})", "plain folder name"},
        {R"({"id": "a", "name": "N", "hostCommand": {"program": "{{vm.name}}"}})", "without placeholders"},
        {R"({"id": "a", "name": "N", "hostCommand": {"program": "x", "arguments": ["{{config.k}}"]}})", "Unknown"},
        {R"({"id": "a", "name": "N", "hostCommand": {"program": "x", "arguments": ["{{config.k}}"]},
             "configFields": [{"key": "k", "kind": "secret"}]})",
         "in its environment"},
        {R"({"id": "a", "name": "N"})" + QByteArray(1 << 20, ' '), "1 MiB"},
        {R"({"id": "a", "name": "N", "hostCommand": {"program": "x", "arguments": [)" + // longer once it is stored
             QByteArray(R"("",)").repeated(150'000) + R"("end"]}})",
         "1 MiB"},
        {"PK nothing", "no readable plugin.json"}};
    TestStudio studio;
    for (const auto& [bytes, problem] : cases) {
        Files::replace(outside.filePath("plugin.json"), bytes);
        EXPECT_FALSE(studio.request(studio->plugins().importExternalPluginPanel(outside.path())));
        EXPECT_THAT(qPrintable(studio.error()), HasSubstr(problem));
    }
    // A refusal has to come before anything is written, for all the cases together.
    EXPECT_TRUE(QDir(root).isEmpty());
}

TEST_F(Plugins, APackageBringsTheFilesThatItsProgramNeeds) {
    const QString zip = outside.filePath("a.vexovmplugin"), trace = outside.filePath("ran");
    // Python's arguments are the archive, the manifest, the name of the script inside and the
    // trace file. The Unix mode belongs in the upper 16 bits of external_attr; without it the
    // script would not be marked executable. When run, the script logs the path it was called by.
    const auto pack = [&](const VMPluginManifest& manifest, const QString& other) {
        runCommand("python3", {"-c",
                               "import sys, zipfile\nwith zipfile.ZipFile(sys.argv[1], 'w', 8) as z:\n"
                               " script = zipfile.ZipInfo(sys.argv[3]); script.external_attr = 0o100755 << 16\n"
                               " z.writestr(script, '#!/bin/sh\\necho $0 >>' + sys.argv[4])\n"
                               " z.write(sys.argv[2], 'a/plugin.json')",
                               zip, package(manifest), other, trace});
    };
    VMPluginManifest manifest = daemon("true");
    manifest.hostCommand = {.program = "./bin/run.sh"};
    TestStudio studio;
    VMStudioPlugins& plugins = studio->plugins();
    // The second round replaces the plugin of the first. In both, the import itself earns no
    // trust, so the start that follows must ask exactly one question, although the manifest is the
    // same.
    for (const char* asked : {"Trust and Run", "Replace"}) { // also when only the program has changed
        pack(manifest, "a/bin/run.sh");
        studio.desktop.buttons = {asked, "Trust and Run"};
        ASSERT_TRUE(studio.request(plugins.importExternalPluginPanel(zip))) << qPrintable(studio.error());
        studio.desktop.buttons = {"Trust and Run"};
        const auto questions = studio.desktop.alerts.size();
        studio.request(plugins.startHostPluginDaemon("mine", {}));
        EXPECT_EQ(studio.desktop.alerts.size(), questions + 1);
    }
    // The relative path works because the daemon starts in the plugin's own folder.
    EXPECT_EQ(Files::read(trace), "./bin/run.sh\n./bin/run.sh\n");

    // This entry points out of the package's folder. The manifest is still taken, but no file
    // beside it, and the count of entries shows that nothing landed in the plugins folder either.
    pack(manifest, "../evil");
    studio.desktop.buttons = {"Replace"};
    studio.request(plugins.importExternalPluginPanel(zip));
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("Only the plugin.json of 'Mine' (mine) was taken"));
    EXPECT_EQ(QDir(root).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 2); // with the settings
}

TEST_F(Plugins, AProgramThatCameInPartOfAPackageIsNotTrustedForTheOneBefore) {
    VMPluginManifest manifest = daemon("true");
    manifest.hostCommand = {.program = "./run.sh"};
    TestStudio studio;
    VMStudioPlugins& plugins = studio->plugins();
    // Saving from the editor counts as trusting the program, which is the state that the import
    // has to take away.
    ASSERT_TRUE(studio.request(plugins.saveEditedPlugin(manifest)));
    ASSERT_TRUE(plugins.find("mine")->isTrusted());
    // A folder with something in it stands where the package brings a plain file of the same name,
    // so the import fails at data.
    ASSERT_TRUE(QDir(root).mkpath("mine/data/own"));
    package(manifest);
    for (const char* name : {"run.sh", "data"}) Files::replace(outside.filePath(name), "somebody's");
    studio.request(plugins.importExternalPluginPanel(outside.path()));
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("data"));
    // After a failed import the program in the folder may be the new one, while the manifest is as
    // it was. The trust must not carry over on the strength of the manifest alone.
    EXPECT_FALSE(plugins.find("mine")->isTrusted());
}

TEST_F(Plugins, AFolderMayHaveAnyNameUnlessTwoClaimItsIdentifier) {
    const auto unpack = [&](const char* folder) {
        QDir(root).mkpath(folder);
        Files::replace(root + u'/' + folder + "/plugin.json",
                       R"({"id": "mine", "name": "N", "webUIURL": "http://{{vm.ip}}:3000"})");
    };
    VMPluginManagerEngine engine(root);
    // The only folder with this identifier is used, although it is named differently.
    unpack("mine-main");
    ASSERT_EQ(engine.loadInstalledPlugins().size(), 1);
    EXPECT_EQ(engine.folderOf("mine"), root + "/mine-main");
    // Two folders now claim the identifier and neither is named after it, so neither is loaded. A
    // third one called mine settles it, and the other two are ignored.
    unpack("other");
    EXPECT_TRUE(engine.loadInstalledPlugins().isEmpty());
    unpack("mine");
    ASSERT_EQ(engine.loadInstalledPlugins().size(), 1);
    EXPECT_EQ(engine.folderOf("mine"), root + "/mine");
}

TEST_F(Plugins, NothingRunsBeforeItIsTrustedAndAChangedManifestAsksAgain) {
    TestStudio studio({"Box"});
    VMStudioPlugins& plugins = studio->plugins();
    const QString trace = outside.filePath("ran");
    VMPluginManifest manifest = daemon("echo one >>" + trace);
    manifest.id = "ollama"; // the catalogue's identifier earns nothing
    ASSERT_TRUE(studio.request(plugins.importExternalPluginPanel(package(manifest))));
    ASSERT_TRUE(studio.request(plugins.attach("ollama", studio.id())) &&
                studio.request(plugins.setAutoStart("ollama", true)));
    // A guest's address sets off the automatic start. Neither that nor a phone may open an alert:
    // both are refused, and the list of alerts stays empty until somebody starts the daemon at the
    // desktop.
    studio->events.guestHasAddress.post(studio.id(), "10.0.2.15");
    EXPECT_EQ(studio.error(), "'Mine' didn't start with 'Box': it is not trusted yet.");
    EXPECT_FALSE(await(makeMobileBridgeHandlers(*studio.studio).performPluginAction("ollama", {"start"})).ok);
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
    EXPECT_FALSE(studio.request(plugins.startHostPluginDaemon("ollama", {})));
    // The alert has to show the command itself. No button is queued, so the question is declined
    // and the program must not have run.
    EXPECT_THAT(qPrintable(studio.desktop.alerts.value(0).information), HasSubstr("echo one"));
    EXPECT_FALSE(QFile::exists(trace));

    studio.desktop.buttons = {"Trust and Run"};
    EXPECT_TRUE(studio.request(plugins.startHostPluginDaemon("ollama", {})));
    // The trust lasts, and the identifier is found in capitals too. The first process has ended by
    // itself, so this start runs the program a second time.
    EXPECT_TRUE(studio.request(plugins.startHostPluginDaemon("OLLAMA", {})));
    EXPECT_EQ(Files::read(trace), "one\none\n");

    // The script is the last argument here, since daemon was given no further ones.
    manifest.hostCommand->arguments.last() = "echo two >>" + trace;
    EXPECT_FALSE(studio.request(plugins.importExternalPluginPanel(package(manifest)))); // replacing is cancelled
    EXPECT_TRUE(plugins.find("ollama")->isTrusted());
    // Changes the installed manifest behind the studio's back, which has to be noticed without an
    // import. The trust belongs to the former content, so the start is refused and the trace stays
    // as it was.
    Files::replace(root + "/ollama/plugin.json", Json::write(manifest));
    EXPECT_TRUE(eventually([&] { return !plugins.find("ollama")->isTrusted(); }));
    EXPECT_FALSE(studio.request(plugins.startHostPluginDaemon("ollama", {})));
    EXPECT_EQ(Files::read(trace), "one\none\n");
}

TEST_F(Plugins, AGuestThatRestartsItselfGetsItsConnectedDaemonsAnew) {
    TestStudio studio({"Box"});
    VMStudioPlugins& plugins = studio->plugins();
    const auto starts = [&](const QString& id) { return Files::read(outside.filePath(id)).count('\n'); };
    // One daemon uses the guest's address and so depends on the connection; the other uses just
    // its name. Every start appends one line to a file named after the plugin, which starts
    // counts, and exec sleep keeps the process alive.
    for (const auto& [id, argument] : {std::pair("connected", "{{vm.ip}}"), std::pair("own", "{{vm.name}}")}) {
        VMPluginManifest manifest = daemon("echo >>" + outside.filePath(id) + "; exec sleep 900", {argument});
        manifest.id = id;
        ASSERT_TRUE(studio.request(plugins.saveEditedPlugin(manifest)) &&
                    studio.request(plugins.attach(id, studio.id())) && studio.request(plugins.setAutoStart(id, true)));
    }
    studio.report(VMRunState::running);
    studio->runtimeController.onGuestAddress(studio.id(), "10.0.2.15");
    // A daemon can be listed as running while its start isn't finished, so both are asked before
    // going on.
    const auto run = [&] { return plugins.runningPlugins().size() == 2 && !plugins.isStarting("connected"); };
    ASSERT_TRUE(eventually(run));
    // After the automatic start this is the second for each, so both files hold two lines before
    // the reset.
    for (const char* id : {"connected", "own"}) // a person starts them no differently
        ASSERT_TRUE(studio.request(plugins.stopHostPluginDaemon(id)) &&
                    studio.request(plugins.startHostPluginDaemon(id, studio.id())));

    // The restarted guest has lost its connections: the connected daemon gets its third start,
    // while the other runs on with two.
    studio->runtimeController.onGuestReset(studio.id());
    EXPECT_TRUE(eventually([&] { return starts("connected") == 3 && run(); }));
    EXPECT_EQ(starts("own"), 2);
    studio.report(VMRunState::stopped);
    EXPECT_TRUE(eventually([&] { return plugins.runningPlugins().isEmpty(); }));
}

TEST_F(Plugins, ADaemonGoesOnForTheMachineThatIsStillUpAndItsOwnEndIsTold) {
    TestStudio studio({"A", "B"});
    VMStudioPlugins& plugins = studio->plugins();
    // The daemon logs the machine's name, which arrives as $0, and runs until the file end
    // appears. It then exits with a code of its own.
    const QString served = outside.filePath("served"), end = outside.filePath("end");
    ASSERT_TRUE(
        studio.request(plugins.saveEditedPlugin(daemon(
            "echo $0 >>" + served + "; until [ -e " + end + " ]; do sleep 0.1; done; exit 7", {"{{vm.name}}"}))) &&
        studio.request(plugins.setAutoStart("mine", true)));
    // The daemon is started for A. When B comes up too, it goes on for A, so B's name must not be
    // logged yet.
    for (const int i : {0, 1}) {
        ASSERT_TRUE(studio.request(plugins.attach("mine", studio.id(i))));
        studio.report(VMRunState::running, i);
        studio->runtimeController.onGuestAddress(studio.id(i), "10.0.2.15");
        ASSERT_TRUE(eventually([&] { return !plugins.isStarting("mine"); }));
    }
    // Stops A, the first machine. B is still up, so the daemon is started again with B's name.
    studio.report(VMRunState::stopped);
    ASSERT_TRUE(eventually([&] { return QFile::exists(served) && Files::read(served) == "A\nB\n"; }));
    // The start has to be over before end is written, so that the exit counts as the end of a
    // running daemon.
    ASSERT_TRUE(eventually([&] { return !plugins.isStarting("mine"); }));
    Files::replace(end, {});
    EXPECT_TRUE(eventually([&] { return studio.error().startsWith("Mine: The daemon ended with code 7"); }));
}

TEST_F(Plugins, ACopyThatNobodyEditedFollowsTheCatalogTrustIncluded) {
    const auto current = [](const char* id) { return VMPluginCatalog::find(id).value(); };
    VMPluginManagerEngine engine(root);
    // Reads the folder afresh on every call. An identifier that isn't found gives an empty plugin,
    // which matches no catalogue entry.
    const auto installed = [&](const char* id) {
        for (const VMInstalledPlugin& plugin : engine.loadInstalledPlugins())
            if (plugin.manifest.id == id) return plugin;
        return VMInstalledPlugin();
    };
    // Three outdated copies: the first has no digest recorded, the second has the digest of its
    // own content, and the third has one that doesn't fit. The first two must be brought up to
    // date and the third left as it is.
    VMPluginManifest unmarked = current("ssh-socks"), marked = current("nginx"), edited = current("caddy");
    unmarked.hostCommand->arguments =
        QString("-N -D 127.0.0.1:11080 -o BatchMode=yes -o ExitOnForwardFailure=yes -o NoHostAuthenticationForLocalhost"
                "=yes -l {{vm.sshUser}} -p {{vm.sshPort}} -- {{vm.sshHost}}")
            .split(' ');
    marked.guestActions[0].commands = edited.guestActions[0].commands = {"what the catalogue had once"};
    for (const VMPluginManifest& manifest : {unmarked, marked, edited}) engine.install(manifest);
    engine.updateState("nginx", [&](VMInstalledPluginState& state) { state.catalogDigest = marked.digest(); });
    // This is the digest of the nginx manifest, on purpose: it differs from what caddy contains,
    // so the copy counts as edited.
    engine.updateState("caddy", [&](VMInstalledPluginState& state) { state.catalogDigest = marked.digest(); });

    // Creating the studio is what updates the copies, so everything has to be installed before
    // this.
    TestStudio studio;
    EXPECT_EQ(installed("ssh-socks").manifest, current("ssh-socks"));
    EXPECT_EQ(installed("nginx").manifest, current("nginx"));
    EXPECT_EQ(installed("nginx").state.catalogDigest, current("nginx").digest());
    EXPECT_EQ(installed("caddy").manifest, edited);
    EXPECT_FALSE(installed("caddy").isTrusted());
}

TEST_F(Plugins, AGuestChoosesNeitherWhatIsSentNorWhatRunsHere) {
    TestStudio studio({"Box"});
    VMStudioPlugins& plugins = studio->plugins();
    const QString script = outside.filePath("share/run.sh"), tunnel = outside.filePath("share/wg0.conf");
    Files::makeFolder(outside.filePath("share"));
    Files::replace(script, "touch " + outside.filePath("ran").toUtf8());
    Files::replace(outside.filePath("secret"), "secret");
    // The chosen file is a link that leads out of the folder to be shared. Whoever can write in
    // that folder could point it at another file of the host.
    QFile::link("../secret", tunnel);
    const auto choose = [&](const char* id, const QString& file) {
        return studio.request(plugins.configure(id, plugins.find(id)->manifest.configFields.first(), file));
    };
    const auto start = [&] { return studio.request(plugins.startHostPluginDaemon("own-script", studio.id())); };
    for (const char* id : {"own-script", "wireguard"}) ASSERT_TRUE(studio.request(plugins.installCatalogPlugin(id)));
    // Nothing is shared yet, so both files are accepted and the script runs. The file it makes is
    // removed at once, so that finding it again would prove a later run.
    ASSERT_TRUE(choose("own-script", script) && choose("wireguard", tunnel) && start());
    ASSERT_TRUE(eventually([&] { return QFile::remove(outside.filePath("ran")); }));

    studio->updateMachine(studio.id(), [&](VMMachineSpec& machine) {
        machine.sharedFolders = {{.id = QUuid::createUuid(), .hostPath = outside.filePath("share")}};
    });
    // The knowledge of what guests can change follows the record with a delay.
    ASSERT_TRUE(eventually([&] { return Platform::GuestGround::guestsCanChange(script); }));
    EXPECT_FALSE(start());
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("Guests can change " + script.toStdString()));
    // A path where nothing exists yet is refused as well, since a guest could create the file
    // there later.
    for (const QString& file : {script, script + ".to-come"}) EXPECT_FALSE(choose("own-script", file));
    // The script is a mere argument of another program here, and that is refused too.
    EXPECT_FALSE(studio.request(plugins.saveEditedPlugin(
        {.id = "mine", .name = "Mine", .hostCommand = VMPluginHostCommand{"python3", {script}}})));
    EXPECT_FALSE(QFile::exists(outside.filePath("ran")));
    const VMPluginGuestAction install = plugins.find("wireguard")->manifest.guestActions.first();
    auto drop = *VMURLCommand::parse(QUrl("vexovm://drop/Box?path=" + tunnel));
    // Marks the command as confirmed, so that the refusal below can't come from a missing
    // confirmation.
    drop.isConfirmed = true;
    // Two ways of sending a file into a guest, by a plugin's action and by a URL, must both refuse
    // the file in the shared folder.
    for (const auto& send : {std::function([&] { return plugins.runGuestAction("wireguard", install, studio.id()); }),
                             std::function([&] { return studio->handleURLCommand(drop); })}) {
        EXPECT_FALSE(studio.request(send()));
        EXPECT_THAT(qPrintable(studio.error()), HasSubstr("out of a folder that guests can change"));
    }
}

TEST_F(Plugins, NoAlertAsksForTrustInWhatItCannotShow) {
    TestStudio studio;
    // One script is too long, one has too many lines, and one contains U+202E, which makes the
    // text after it display from right to left.
    for (const QString& script : {QString(1500, u'W'), QString(40, u'\n'), QString("true \u202e eslaf")}) {
        // Installed through the engine directly, because saving from the editor would already
        // trust it.
        studio->plugins().pluginEngine.install(daemon(script));
        EXPECT_FALSE(studio.request(studio->plugins().startHostPluginDaemon("mine", {})));
        EXPECT_THAT(qPrintable(studio.error()), HasSubstr("in the editor"));
    }
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
}

TEST_F(Plugins, StartAndStopSayWhatHappenedAndSecretsStayInTheKeyring) {
    Keyring keyring;
    keyring.start();
    TestStudio studio;
    VMStudioPlugins& plugins = studio->plugins();
    VMPluginManifest manifest = daemon("echo bad token $TOKEN >&2; exit 7");
    // The secret reaches the program through its environment, as a secret among the arguments
    // would be refused.
    manifest.hostCommand->environment = {{"TOKEN", "{{config.token}}"}};
    manifest.configFields = {{.key = "token", .kind = VMPluginConfigField::Kind::secret}};
    ASSERT_TRUE(studio.request(plugins.saveEditedPlugin(manifest)));
    // Gives an empty text on success and the studio's error otherwise, so that both can be
    // compared in one line.
    const auto problem = [&](Operation operation) {
        return studio.request(std::move(operation)) ? QString() : studio.error();
    };
    EXPECT_EQ(problem(plugins.startHostPluginDaemon("mine", {})), "Set 'token' first.");
    EXPECT_EQ(problem(plugins.configure("mine", manifest.configFields[0], "hunter22")), "");
    studio.request(plugins.startHostPluginDaemon("mine", {}));
    ASSERT_TRUE(eventually([&] { return plugins.runningPlugins().isEmpty(); }));
    // The daemon printed the secret on its error output. The message keeps that last line but
    // hides the value.
    EXPECT_EQ(plugins.pluginRuntimeStatuses.value("mine").problem, "The daemon ended with code 7. bad token ••••••••");
    EXPECT_FALSE(Files::read(root + "/plugins-state.json").contains("hunter22"));
    // The daemon has already ended, so there is nothing to stop, and this is reported as a
    // failure.
    EXPECT_FALSE(studio.request(plugins.stopHostPluginDaemon("mine")));
    EXPECT_EQ(problem(plugins.stopHostPluginDaemon("other")), "Plugin 'other' is not installed yet.");

    studio.desktop.buttons = {"Remove"};
    // Removing the plugin also forgets its secret: the same manifest, saved again, has to ask for
    // it anew.
    ASSERT_TRUE(studio.request(plugins.removePlugin("mine")) && studio.request(plugins.saveEditedPlugin(manifest)));
    EXPECT_EQ(problem(plugins.startHostPluginDaemon("mine", {})), "Set 'token' first.");
}

TEST_F(Plugins, AServiceHereHasStartedWhenItsPortAnswersUnlessItDidBefore) {
    QTcpServer service;
    ASSERT_TRUE(service.listen(QHostAddress::LocalHost));
    const quint16 port = service.serverPort();
    TestStudio studio;
    VMStudioPlugins& plugins = studio->plugins();
    const auto start = [&](const QString& script) {
        // The port is passed as $0. The second of sleep keeps the program from answering or
        // failing at once, so the start has to wait for one or the other.
        VMPluginManifest manifest = daemon("sleep 1; " + script, {QString::number(port)});
        manifest.portForwards = {{"Mine", port}};
        studio.desktop.buttons = {"Replace"};
        return studio.request(plugins.saveEditedPlugin(manifest)) &&
               studio.request(plugins.startHostPluginDaemon("mine", {}));
    };
    // The test's own server answers at the port already, so an answer there says nothing about the
    // new program.
    EXPECT_FALSE(start("exec sleep 900"));
    EXPECT_TRUE(studio.status().contains("'Mine' seems to be running")) << studio.status().toStdString();
    service.close();
    // The program ends before the port answers, so the start fails with the last words of the
    // program.
    EXPECT_FALSE(start("echo No such key >&2; exit 255"));
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("No such key"));
    // The start is done when the port answers, which is why the port can be asked right afterwards
    // without waiting.
    EXPECT_TRUE(start("exec python3 -m http.server -b 127.0.0.1 $0"));
    EXPECT_TRUE(VMPluginManagerEngine::isPortOnline(port));
}

TEST_F(Plugins, EveryMachineGetsAPortOfItsOwnAndDetachingRemovesOnlyThat) {
    TestStudio studio({"A", "B"});
    VMStudioPlugins& plugins = studio->plugins();
    QTcpServer squatter;
    // Keeps the wanted host port occupied, so that neither machine can get it.
    ASSERT_TRUE(squatter.listen(QHostAddress::LocalHost));
    const quint16 port = squatter.serverPort();
    ASSERT_TRUE(
        studio.request(plugins.saveEditedPlugin({.id = "web",
                                                 .name = "Web",
                                                 .webUIURL = "http://127.0.0.1:" + QString::number(port) + "/admin",
                                                 .portForwards = {{"Web", port, 80}}})));
    // A forward of the machine's own with the same label and ports. It must still be there after
    // detaching, so the plugin's forward can't be recognised by these alone.
    studio->addPortForward({.label = "Web", .hostPort = port, .guestPort = 80, .enabled = false}, studio.id());
    const auto before = studio.machine().portForwards;
    ASSERT_TRUE(studio.request(plugins.attach("web", studio.id())));
    ASSERT_TRUE(studio.request(plugins.attach("web", studio.id(1))));
    ASSERT_EQ(studio.machine().portForwards.size(), before.size() + 1);
    const quint16 first = studio.machine().portForwards.last().hostPort;
    const quint16 second = studio.machine(1).portForwards.last().hostPort;
    EXPECT_GT(first, port);
    // The search goes upwards from the wanted port, and what the first machine was given is taken
    // for the second.
    EXPECT_GT(second, first);
    EXPECT_TRUE(studio.status().contains("127.0.0.1:" + QString::number(second))) << studio.status().toStdString();
    ASSERT_TRUE(studio.request(plugins.openWebUI("web")));
    // The address gets the port that the first machine was really given, while its path stays.
    EXPECT_EQ(studio.desktop.opened.last(), QUrl("http://127.0.0.1:" + QString::number(first) + "/admin"));
    ASSERT_TRUE(studio.request(plugins.detach("web", studio.id())));
    // The record has to be as before attaching, the disabled forward included.
    EXPECT_EQ(studio.machine().portForwards, before);
}

TEST_F(Plugins, ForwardsFollowAChangedManifest) {
    TestStudio studio({"A"});
    VMStudioPlugins& plugins = studio->plugins();
    QTcpServer squatter;
    ASSERT_TRUE(squatter.listen(QHostAddress::LocalHost));
    VMPluginManifest manifest{.id = "web", .name = "Web", .portForwards = {{"Web", freePort(), 80}}};
    const auto before = studio.machine().portForwards;
    ASSERT_TRUE(studio.request(plugins.saveEditedPlugin(manifest)) &&
                studio.request(plugins.attach("web", studio.id())));

    // The forward has to be changed in place: one more than before attaching, not two.
    manifest.portForwards[0].guestPort = 81;
    studio.desktop.buttons = {"Replace"};
    ASSERT_TRUE(studio.request(plugins.importExternalPluginPanel(package(manifest))));
    ASSERT_EQ(studio.machine().portForwards.size(), before.size() + 1);
    EXPECT_EQ(studio.machine().portForwards.last().guestPort, 81);

    // This time the manifest is changed on disk and asks for a port that is in use, so the forward
    // has to move to a higher one, again without a second entry.
    manifest.portForwards[0].hostPort = squatter.serverPort();
    Files::replace(root + "/web/plugin.json", Json::write(manifest));
    EXPECT_TRUE(eventually([&] { return studio.machine().portForwards.last().hostPort > squatter.serverPort(); }));
    EXPECT_EQ(studio.machine().portForwards.size(), before.size() + 1);
}

TEST_F(Plugins, ALockedKeyringIsNoReasonForANewPassword) {
    Keyring keyring;
    keyring.start();
    TestStudio studio;
    VMStudioPlugins& plugins = studio->plugins();
    ASSERT_TRUE(studio.request(plugins.installCatalogPlugin("redis")));
    // The plugin's first field is its password. Copying it for the first time creates it, so the
    // keyring holds one before it is locked.
    const VMPluginConfigField password = plugins.find("redis")->manifest.configFields.first();
    ASSERT_TRUE(studio.request(plugins.copySecret("redis", password)));
    // Locks the keyring's login collection over the session bus, as the desktop would.
    runCommand("dbus-send",
               {"--session", "--print-reply", "--dest=org.freedesktop.secrets", "/org/freedesktop/secrets",
                "org.freedesktop.Secret.Service.Lock", "array:objpath:/org/freedesktop/secrets/collection/login"});
    // A locked keyring must not be taken for an empty one: a new password would differ from the
    // one in use.
    EXPECT_FALSE(studio.request(plugins.copySecret("redis", password)));
    EXPECT_EQ(studio.error(), "The desktop's keyring is locked, or doesn't answer.");
}

// Only an installation gives it to the guest, which has the one of before.
TEST_F(Plugins, APasswordThatIsMadeAnewIsNotPassedOffAsTheGuests) {
    TestStudio studio({"Box"});
    VMStudioPlugins& plugins = studio->plugins();
    ASSERT_TRUE(studio.request(plugins.installCatalogPlugin("redis")));
    const VMPluginConfigField password = plugins.find("redis")->manifest.configFields.first();
    const auto copied = [&] { return studio.request(plugins.copySecret("redis", password)).value_or(Outcome()).text; };
    // Each round has a keyring of its own that starts empty. In the first, the password is made
    // before a machine is attached and nothing is said about it. In the second, the machine is
    // attached but the password is gone, so the copied one is made anew and announced as new,
    // once.
    for (const bool stayedBehind : {false, true}) {
        Keyring keyring;
        keyring.start();
        EXPECT_EQ(copied().contains("new"), stayedBehind) << qPrintable(studio.error());
        if (!stayedBehind) ASSERT_TRUE(studio.request(plugins.attach("redis", studio.id())));
        EXPECT_FALSE(copied().contains("new"));
    }
}

TEST_F(Plugins, APhoneStartsAndStopsADaemonAndIsToldTheTruth) {
    TestStudio studio;
    const VMMobileBridgeHandlers phone = makeMobileBridgeHandlers(*studio.studio);
    ASSERT_TRUE(studio.request(studio->plugins().saveEditedPlugin(daemon("exec sleep 900"))));
    // The steps build on each other and must stay in this order: the second start is refused
    // because the first one's daemon still runs. Actions are taken literally, so Start with a
    // capital is refused.
    const std::tuple<const char*, const char*, bool, bool> steps[] = {
        // identifier, action, is carried out, runs afterwards
        {"mine", "stop", false, false}, {"other", "start", false, false}, {"mine", "Start", false, false},
        {"mine", "start", true, true},  {"mine", "start", false, true},   {"mine", "stop", true, false}};
    for (const auto& [id, action, ok, runs] : steps) {
        EXPECT_EQ(await(phone.performPluginAction(id, {action})).ok, ok) << id << ' ' << action;
        EXPECT_EQ(phone.listPlugins().value(0).isRunning, runs) << id << ' ' << action;
    }
}

TEST_F(Plugins, WhatADaemonStartedEndsWhenTheStudioIsKilled) {
    TestStudio studio;
    VMStudioPlugins& plugins = studio->plugins();
    // The shell starts a process of its own and waits for it. The number is written to one file
    // and then renamed, so that the test never reads a half-written child.
    ASSERT_TRUE(studio.request(plugins.saveEditedPlugin(daemon("sleep 900 & echo $! >new; mv new child; wait"))) &&
                studio.request(plugins.startHostPluginDaemon("mine", {})));
    ASSERT_TRUE(eventually([&] { return QFile::exists(root + "/mine/child"); }));
    const pid_t child = Files::read(root + "/mine/child").toInt();
    ::kill(::getsid(child), SIGTERM); // all that a killed studio leaves: this signal to its own child
    // The cwd link also stops resolving for a process that has ended but wasn't collected yet,
    // while its folder in /proc would still be there.
    EXPECT_TRUE(eventually([&] { return !QFile::exists(QStringLiteral("/proc/%1/cwd").arg(child)); }));
}

TEST_F(Plugins, ADamagedStateFileIsSetAside) {
    Files::makeFolder(root);
    // This isn't valid JSON, so the studio must report the file and keep its bytes under another
    // name.
    Files::replace(root + "/plugins-state.json", "{ torn");
    TestStudio studio;
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("damaged"));
    EXPECT_EQ(Files::read(QDir(root).entryInfoList({"*.damaged-*"}).value(0).filePath()), "{ torn");
}

TEST_F(Plugins, WithARealGuestOfAHostileName) {
    Keyring keyring;
    keyring.start();
    // The name ends one command and starts others, has an open quote and contains a placeholder of
    // its own. It must arrive letter by letter, with nothing run and nothing filled in a second
    // time.
    const QString name = "; touch pwned $(touch pwned) '{{vm.sshUser}}";
    TestStudio studio({"Box"}, [&](auto& state) {
        SshGuest::arm64().installLight(state.machines[0]);
        state.machines[0].name = name;
        state.machines[0].headlessByDefault = true;
    });
    VMStudioPlugins& plugins = studio->plugins();
    const quint16 port = freePort();
    VMPluginManifest manifest = daemon("printf %s \"$0\" >name; exec sleep 900", {"{{vm.name}}"});
    manifest.portForwards = {{"Web", port, 8000}};
    // run picks these by position, so their order matters. The cat in Echo ends only if its input
    // does, and it would swallow the commands after it if they came that way. Upload notes where
    // the file was put, and Look checks that it is gone afterwards. Serve leaves a server running
    // after the action has ended.
    manifest.guestActions = {
        {.titleEN = "Echo", .commands = {"cat", "printf '%s|' {{vm.name}} \"<{{vm.name}}>\"", "[ ! -e pwned ]"}},
        {.titleEN = "Serve", .commands = {"setsid -f python3 -m http.server 8000 >/dev/null 2>&1"}},
        {.titleEN = "Stop", .commands = {"pkill -f http.server"}},
        {.titleEN = "Upload", .commands = {"od -An -tx1 {{config.file}}", "echo {{config.file}} >where"}},
        {.titleEN = "Look", .commands = {"[ ! -e $(cat where) ]", "echo the key is hunter22"}},
        {.titleEN = "Wait", .commands = {"echo hunter22; printf half; until [ -e go ]; do sleep 0.2; done"}}};
    manifest.configFields = {{.key = "file", .kind = VMPluginConfigField::Kind::file},
                             {.key = "key", .kind = VMPluginConfigField::Kind::secret}};
    // The length is given because the zero byte would otherwise end the text. These four bytes are
    // what the upload must print: 27 00 ff 0a.
    Files::replace(outside.filePath("profile"), QByteArray("'\0\xff\n", 4));
    ASSERT_TRUE(
        studio.request(plugins.saveEditedPlugin(manifest)) && studio.request(plugins.attach("mine", studio.id())) &&
        studio.request(plugins.setAutoStart("mine", true)) && studio.request(studio->startMachine(studio.id())));
    // Waits for the action to end and returns what the newest log, at the front of the list, has
    // as output.
    const auto run = [&](int action) {
        await(plugins.runGuestAction("mine", manifest.guestActions[action], studio.id()), 400s);
        return studio->guests().guestExecLogs.value(studio.id()).value(0).standardOutput;
    };
    // Asks for a new probe only when none is under way, and repeats until the port is seen in the
    // wanted state.
    const auto becomes = [&](bool online) {
        return eventually(
            [&] {
                if (!*plugins.isProbingPluginPorts) plugins.refreshPluginPortHealth();
                return plugins.pluginOnlinePorts.contains(port) == online;
            },
            120000);
    };

    // printf repeats its pattern for each argument, so the bare name and the one in quotes both
    // end with a bar.
    EXPECT_EQ(run(0), name + "|<" + name + ">|");
    ASSERT_TRUE(studio.request(plugins.configure("mine", manifest.configFields[0], outside.filePath("profile"))) &&
                studio.request(plugins.configure("mine", manifest.configFields[1], "hunter22")));
    EXPECT_EQ(run(3), " 27 00 ff 0a\n");
    EXPECT_EQ(run(4), "the key is ••••••••\n");
    // Not awaited, since the script waits for the file go. The word half has no line break yet, so
    // the line before it is still the latest, with its secret hidden.
    studio->request(plugins.runGuestAction("mine", manifest.guestActions.last(), studio.id()));
    EXPECT_TRUE(eventually([&] { return plugins.latestLine("mine", studio.id()) == "••••••••"; }));
    SshGuest::arm64().run(studio.id(), "touch go");
    EXPECT_TRUE(eventually([&] { return plugins.latestLine("mine", studio.id()).isEmpty(); }));
    EXPECT_EQ(plugins.runningPlugins().size(), 1);
    // The daemon on the host got the same name unharmed, and neither side ran the touch inside it.
    EXPECT_EQ(QString::fromUtf8(Files::read(root + "/mine/name")), name);
    EXPECT_FALSE(QFile::exists(root + "/mine/pwned"));
    run(1);
    EXPECT_TRUE(becomes(true));
    // A paused guest has to count as offline although its server wasn't stopped, and resuming
    // brings it back without another action.
    ASSERT_TRUE(studio.request(studio->togglePause(studio.id())));
    EXPECT_TRUE(becomes(false));
    ASSERT_TRUE(studio.request(studio->togglePause(studio.id())));
    EXPECT_TRUE(becomes(true));
    run(2);
    EXPECT_TRUE(becomes(false));
    ASSERT_TRUE(studio.request(studio->forceStop(studio.id())));
    EXPECT_TRUE(eventually([&] { return plugins.runningPlugins().isEmpty(); }));
}

} // namespace
