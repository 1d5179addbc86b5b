#include "VexoVMCore/Gateway/LocalDomainGatewayEngine.h"
#include "Platform/Foundation/Folded.h"
#include "Platform/Network/Http.h"
#include "VexoVMCore/Gateway/GatewayPages.h"
#include <QDeadlineTimer>
#include <QUrl>
#include <mutex>

using namespace Platform;
using namespace Qt::StringLiterals;

static constexpr QStringView hostSuffix = u".vexovm.localhost";

// What stands before the suffix; empty in a name that is no machine's.
static QString labelIn(const QString& hostHeader) {
    const QString host = Platform::lowered(hostHeader.trimmed()).section(u':', 0, 0, QString::SectionSkipEmpty);
    return host.endsWith(hostSuffix) ? host.chopped(hostSuffix.size()) : QString();
}

// A stranger's page can make its own name lead to this computer, and then read what is answered. With a long address it
// can also push that name out of the part of the head that we read.
static std::optional<QByteArray> refusalOfIndex(QByteArrayView head, const QString& hostHeader) {
    if (!head.endsWith("\n\r\n") && !head.endsWith("\n\n")) return GatewayPages::malformedRequest();
    const QString host = QUrl(u"//"_s + hostHeader).host();
    if (hostHeader.isEmpty() || host.endsWith(u".localhost") || Http::isThisComputer(host)) return {};
    return GatewayPages::foreignHost();
}

// What the relay's threads ask, and the main thread keeps up to date.
struct LocalDomainGatewayEngine::Router : std::enable_shared_from_this<Router> {
    explicit Router(GuestReach reach) : reach(std::move(reach)) {}

    // The way to a guest's port is kept for a moment, so that a page's many connections don't each wait for the main
    // thread.
    struct KnownTarget {
        TcpRelay::Target target;
        QDeadlineTimer life{std::chrono::seconds(1)};
    };

    const GuestReach reach;
    std::atomic<quint16> port = 0;
    std::mutex lock;
    Routes routes;
    std::map<std::pair<QUuid, quint16>, KnownTarget> knownTargets;

    TcpRelay::Route route(QByteArrayView head) {
        const QString host = extractHostHeader(head).value_or(QString());
        const std::lock_guard guard(lock);
        const auto target = resolveTarget(host, routes);
        if (!target || target->route.guestIP.isEmpty()) {
            if (const auto refusal = refusalOfIndex(head, host)) return {.reply = *refusal};
            const char* status = target                    ? "503 Service Unavailable"
                                 : labelIn(host).isEmpty() ? "200 OK"
                                                           : "404 Not Found";
            return {.reply = GatewayPages::index(status, routes.values(), port)};
        }
        const QByteArray unreachable = GatewayPages::unreachable(target->route, target->port);
        const auto known = knownTargets.find({target->route.vmID, target->port});
        if (known != knownTargets.end() && !known->second.life.hasExpired()) return {known->second.target, unreachable};
        return {[self = shared_from_this(), target] { return find(self, *target); }, unreachable};
    }

    static QCoro::Task<TcpRelay::Target> find(std::shared_ptr<Router> self, ResolvedTarget wanted) {
        const auto& [route, guestPort] = wanted;
        const TcpRelay::Target target = co_await findGuestTarget(self->reach, route.vmID, route.guestIP, guestPort);
        const std::lock_guard guard(self->lock);
        std::erase_if(self->knownTargets, [](const auto& known) { return known.second.life.hasExpired(); });
        self->knownTargets[{route.vmID, guestPort}] = {target};
        co_return target;
    }
};

LocalDomainGatewayEngine::LocalDomainGatewayEngine(GuestReach reach)
    : m_router(std::make_shared<Router>(std::move(reach))) {}

void LocalDomainGatewayEngine::start(quint16 port) {
    stop();
    m_router->port = port;
    m_relay = std::make_unique<TcpRelay>(port, Accept::thisHost,
                                         [router = m_router](QByteArrayView head) { return router->route(head); });
    m_router->port = m_relay->port();
}

void LocalDomainGatewayEngine::stop() { m_relay.reset(); }

quint16 LocalDomainGatewayEngine::activePort() const { return m_router->port; }

void LocalDomainGatewayEngine::updateRoutes(const QList<VMGatewayRoute>& routes) {
    Routes table;
    for (const VMGatewayRoute& route : routes) table.insert(route.slug.toLower(), route);
    const std::lock_guard guard(m_router->lock);
    m_router->routes = table;
    m_router->knownTargets.clear();
}

QString LocalDomainGatewayEngine::hostName(const QString& slug) { return QString(slug).append(hostSuffix); }

QString LocalDomainGatewayEngine::gatewayURL(const QString& slug, quint16 gatewayPort,
                                             std::optional<quint16> guestPort) {
    const QString prefix = guestPort.value_or(80) == 80 ? QString() : QString::number(*guestPort) + u'.';
    return u"http://%1%2:%3"_s.arg(prefix, hostName(slug), QString::number(gatewayPort));
}

std::optional<QString> LocalDomainGatewayEngine::extractHostHeader(QByteArrayView request) {
    constexpr QLatin1StringView name("host:");
    for (const QLatin1StringView line : QLatin1StringView(request).tokenize("\r\n"_L1))
        if (line.startsWith(name, Qt::CaseInsensitive))
            return QString::fromUtf8(line.data() + name.size(), line.size() - name.size()).trimmed();
    return {};
}

// Browsers spell a label with letters beyond ASCII in Punycode.
static const VMGatewayRoute* routeNamed(const QString& label, const LocalDomainGatewayEngine::Routes& routes) {
    if (const auto route = routes.find(label); route != routes.end()) return &*route;
    if (!label.startsWith(u"xn--")) return nullptr;
    for (const VMGatewayRoute& route : routes)
        if (QUrl::toAce(route.slug) == label.toLatin1()) return &route;
    return nullptr;
}

std::optional<LocalDomainGatewayEngine::ResolvedTarget>
LocalDomainGatewayEngine::resolveTarget(const QString& hostHeader, const Routes& routes) {
    const QString label = labelIn(hostHeader);
    if (const VMGatewayRoute* route = routeNamed(label, routes)) return {{*route, route->defaultWebPort}};
    const quint16 port = label.section(u'.', 0, 0).toUShort();
    const VMGatewayRoute* route = routeNamed(label.section(u'.', 1), routes);
    if (port == 0 || !route) return {};
    return {{*route, port}};
}
