/*
 * Runs a local HTTP gateway that puts the machines' web servers under host names of their own, and
 * opens their pages in the browser. Studio events drive it: launch, changed settings, polls and
 * quitting start, restart or stop the engine, and the outcome is kept in a listening flag and a
 * bind failure from which problem() makes its text. An observation set up at launch hands the
 * engine one route per machine. The operations build an address from slug, port and optional guest
 * port and pass it to browse(), which throws when nothing could be opened.
 */
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/TypedPort.h"
#include "VexoVMCore/Guests/VMSSHConfigSyncEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace Qt::StringLiterals;

VMStudioGateway::VMStudioGateway(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    on(studio.events.launched, [this] {
        m_routing.emplace([this] { refreshLocalGatewayRoutes(); });
        configureLocalDomainGateway();
    });
    on(studio.events.settingsChanged, [this](const VexoVMSettings& before) {
        const VexoVMSettings& now = *this->studio.settings;
        // Only these two settings concern the engine. A restart for any other change would
        // interrupt pages being served for nothing.
        if (now.enableLocalDomainGateway != before.enableLocalDomainGateway ||
            now.localDomainGatewayPort != before.localDomainGatewayPort)
            configureLocalDomainGateway();
    });
    on(studio.events.polled, [this] { // its port may have become free
        if (this->studio.settings->enableLocalDomainGateway && !*isLocalGatewayListening) configureLocalDomainGateway();
    });
    on(studio.events.quitting, [this] {
        m_localGateway.stop();
        isLocalGatewayListening = false;
    });
}

void VMStudioGateway::configureLocalDomainGateway() {
    // Stopping first lets this one method switch off, change the port and retry. When the gateway
    // is switched off nothing starts, the failure stays empty, and an earlier one is cleared
    // below.
    m_localGateway.stop();
    std::optional<BindFailure> failure;
    const quint16 wanted = studio.settings->localDomainGatewayPort;
    try {
        if (studio.settings->enableLocalDomainGateway) m_localGateway.start(wanted);
    } catch (const Platform::Error& error) {
        failure = {QString::number(wanted), error.text()};
        // Polls retry a taken port again and again, so the same port and reason are logged once. A
        // different port or reason is logged anew, and so is the same one after a successful
        // start.
        if (failure != *m_bindFailure)
            studio.logger.error("Local .vexovm.localhost gateway could not bind port " + failure->port + ": " +
                                    failure->reason,
                                "network");
    }
    // Has to come after the comparison above, which needs the failure of the previous attempt.
    m_bindFailure = failure;
    isLocalGatewayListening = m_localGateway.isListening();
}

std::optional<QString> VMStudioGateway::problem() const {
    const auto& failure = *m_bindFailure;
    if (!failure) return {};
    return vexoText("Local .vexovm.localhost gateway could not bind port {0}: {1}",
                    "Yerel .vexovm.localhost ağ geçidi {0} portunu açamadı: {1}", {failure->port, failure->reason});
}

// The first of the usual ports of web servers that is forwarded.
static quint16 defaultWebPort(const VMMachineSpec& machine) {
    static const QList<quint16> usual{80, 3000, 8000, 8080};
    // The order of the machine's rules decides, not that of the list: enabled forwards to 22, 8080
    // and 80 give 8080.
    for (const VMPortForwardRule& rule : machine.portForwards)
        if (rule.enabled && usual.contains(rule.guestPort)) return rule.guestPort;
    return 80;
}

// No other machine has the same.
static QString slugIn(const QString& sshAlias) { return sshAlias.section(u'.', 0, 0); }

void VMStudioGateway::refreshLocalGatewayRoutes() {
    const auto aliases = VMSSHConfigSyncEngine::sshAliases(*studio.machines);
    QList<VMGatewayRoute> routes;
    // A machine without a reported address still gets a route, with an empty address in it.
    for (const VMMachineSpec& machine : *studio.machines)
        routes.append({machine.id, machine.name, slugIn(aliases.value(machine.id)),
                       studio.runStates.reported(machine.id).guestIPAddress.value_or(QString()),
                       defaultWebPort(machine)});
    m_localGateway.updateRoutes(routes);
}

// Must give the same slug as the route table, or addresses built from it would match no route.
// Both cut the SSH alias at its first dot.
QString VMStudioGateway::slug(const QUuid& id) const { return slugIn(studio.guests().sshAlias(id)); }

QString VMStudioGateway::hostName(const QUuid& id) const { return LocalDomainGatewayEngine::hostName(slug(id)); }

quint16 VMStudioGateway::port() const {
    const quint16 wanted = studio.settings->localDomainGatewayPort;
    return *isLocalGatewayListening ? m_localGateway.activePort() : wanted;
}

QString VMStudioGateway::address(const VMMachineSpec& machine, std::optional<quint16> guestPort) const {
    return LocalDomainGatewayEngine::gatewayURL(slug(machine.id), port(), guestPort);
}

Outcome VMStudioGateway::browse(const QString& address) {
    if (studio.desktop.open(QUrl(address))) return {};
    throw Platform::Error(vexoText("No browser could be opened for {0}", "{0} için tarayıcı açılamadı", {address}));
}

Operation VMStudioGateway::setPort(QString typed) {
    const quint16 port = typedPort(typed);
    // The check below counts on the settingsChanged handler having rebound the port by then. A
    // port that can't be bound stays in the settings, and polls go on trying it. With the gateway
    // switched off, the port is stored without being tried.
    studio.updateSettings([&](VexoVMSettings& settings) { settings.localDomainGatewayPort = port; });
    if (problem()) throw Platform::Error(*problem());
    co_return {};
}

Operation VMStudioGateway::openIndex() {
    // Switching on goes through the settings, whose handler starts the gateway. If it is already
    // on but not listening, no setting changes, so the retry is made directly.
    if (!studio.settings->enableLocalDomainGateway)
        studio.updateSettings([](VexoVMSettings& settings) { settings.enableLocalDomainGateway = true; });
    else if (!*isLocalGatewayListening)
        configureLocalDomainGateway();
    if (problem()) throw Platform::Error(*problem()); // the browser would show another program's page
    co_return browse(u"http://localhost:%1/"_s.arg(port()));
}

Operation VMStudioGateway::openLocalGatewayURL(QUuid id, std::optional<quint16> guestPort) {
    co_return browse(address(studio.requireMachine(id), guestPort));
}

// A plug-in knows what it serves.
QString VMStudioGateway::webScheme(const VMPortForwardRule& rule) const {
    for (const VMInstalledPlugin& plugin : *studio.plugins().installedPlugins) {
        // The first plug-in that owns the rule decides, even if the answer is an empty scheme,
        // which leadsToWebServer() takes as no web page.
        if (!plugin.state.portForwardRuleIDs.contains(rule.id)) continue;
        const QUrl page(plugin.manifest.webUIURL.value_or(QString()));
        const auto leadsThere = [&](const VMPluginPortSpec& port) {
            // The host port is compared with the manifest's own, not with the rule's, so a rule
            // moved to another host port still matches. QUrl gives -1 for a page without an
            // explicit port, and such a page matches none.
            return port.guestPort == rule.guestPort && port.hostPort == page.port();
        };
        return std::ranges::any_of(plugin.manifest.forwardedPorts(), leadsThere) ? page.scheme() : QString();
    }
    return rule.webScheme();
}

Operation VMStudioGateway::openForwardedPort(VMPortForwardRule rule) {
    // Needs a rule for which leadsToWebServer() holds, since the scheme goes into the URL as it
    // is.
    co_return browse(u"%1://127.0.0.1:%2"_s.arg(webScheme(rule)).arg(rule.hostPort));
}

Operation VMStudioGateway::openLocalGatewayOrGuide(QUuid id, std::optional<quint16> guestPort) {
    const VMRuntimeStatus status = studio.status(id);
    // A known address is enough to open the page. Without one, an active machine only needs
    // patience, and one at rest is offered a boot.
    if (status.guestIPAddress) co_return co_await openLocalGatewayURL(id, guestPort);
    const QString name = studio.requireMachine(id).name;
    if (facts(status.state).isActive)
        throw Declined(vexoText("Waiting for '{0}' to receive its DHCP IP address — try again in a few seconds.",
                                "'{0}' için DHCP IP adresi bekleniyor — birkaç saniye sonra yeniden deneyin.", {name}));
    const Platform::AlertAnswer answer = co_await studio.ask(
        {.message = vexoText("Start '{0}' to Open Local Domain", "Yerel Alan Adı İçin '{0}' Başlatılsın", {name}),
         .information = vexoText(
             "The local web domain routes HTTP traffic directly to the running VM's IP address. Boot '{0}' now?",
             "Yerel web alan adı, HTTP trafiğini doğrudan çalışan VM'in IP adresine yönlendirir. '{0}' şimdi "
             "başlatılsın mı?",
             {name}),
         .buttons = {{.title = vexoText("Boot VM", "VM'i Başlat")},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}}},
        {.machine = id});
    if (answer.button != 0) throw Declined();
    // Ends with the boot. The page isn't opened afterwards, because the guest has no address yet;
    // it has to be asked for again.
    co_return co_await studio.startAndShow(id, {});
}
