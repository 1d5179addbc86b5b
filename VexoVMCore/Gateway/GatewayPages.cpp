/*
 * Builds whole HTTP/1.1 responses as bytes, ready to be written to a connection. index fills the
 * HTML templates with one card for each machine that has an address; the other functions name a
 * status and a reason, and refusal makes plain text of them. Each response announces that the
 * connection closes after it.
 */
#include "VexoVMCore/Gateway/GatewayPages.h"
#include <QStringList>

namespace GatewayPages {

using namespace Qt::StringLiterals;

// %1 is the gateway's port, filled in at both places, and %2 the cards or the text that stands in
// for them.
static constexpr QStringView page =
    uR"(<!doctype html><html><head><meta charset='utf-8'><title>VexoVM Local Web Gateway</title>
<style>
body{font-family:-apple-system,system-ui,sans-serif;background:#081224;color:#eaf2ff;padding:36px;max-width:780px;margin:auto}
h1{color:#4DA3FF;margin-bottom:4px} .sub{color:#8fa6c9;margin-bottom:24px;font-size:14px}
.card{background:#10203d;border:1px solid #243b67;border-radius:12px;padding:16px;margin-bottom:12px}
.ip{font-family:ui-monospace,monospace;color:#5ce0a8;font-size:13px;margin-left:8px}
.links{margin-top:10px;display:flex;gap:10px;flex-wrap:wrap}
a{color:#79baff;text-decoration:none;font-family:ui-monospace,monospace;font-size:13px;background:#182e57;padding:5px 10px;border-radius:7px}
a:hover{background:#22427a}
</style></head><body>
<h1>VexoVM Local Web Gateway</h1>
<div class='sub'>Zero-root RFC 6761 <code>*.vexovm.localhost:%1</code> proxy · Prefix any port like <code>8000.&lt;vm&gt;.vexovm.localhost:%1</code></div>
%2
</body></html>)";

static constexpr QStringView card = uR"(<div class='card'>
  <div><strong>%1</strong> <span class='ip'>%2</span></div>
  <div class='links'>
    <a href='http://%3.vexovm.localhost:%4/'>%3.vexovm.localhost:%4</a>
    <a href='http://3000.%3.vexovm.localhost:%4/'>3000.%3.vexovm.localhost:%4</a>
  </div>
</div>)";

static constexpr QStringView noRoutes =
    u"<p style='color:#93A8C8'>No running VMs with discovered IPs yet. Boot a VM in "
    u"VexoVM to activate instant <code>*.vexovm.localhost</code> routing.</p>";

// The templates put attributes in single quotes, which toHtmlEscaped leaves alone. Without the
// second step a quote in a value would end its attribute.
static QString escaped(const QString& text) { return text.toHtmlEscaped().replace(u'\'', u"&#39;"_s); }

QByteArray index(const QByteArray& status, QList<VMGatewayRoute> routes, quint16 gatewayPort) {
    routes.removeIf([](const VMGatewayRoute& route) { return route.guestIP.isEmpty(); });
    // Compares code points, since QString's own order goes by UTF-16 units and would put an emoji
    // before U+FF21. Normalizing first makes an é sort alike whether it is stored as one character
    // or two.
    std::stable_sort(routes.begin(), routes.end(), [](const VMGatewayRoute& a, const VMGatewayRoute& b) {
        return a.name.normalized(QString::NormalizationForm_C).toUcs4() <
               b.name.normalized(QString::NormalizationForm_C).toUcs4();
    });
    const QString port = QString::number(gatewayPort);
    QStringList cards;
    // One call with all values fills the places in a single pass. With chained calls, a machine
    // named "%2" would have its name replaced by the address.
    for (const VMGatewayRoute& route : routes)
        cards += card.arg(escaped(route.name), escaped(route.guestIP), escaped(route.slug), port);
    const QByteArray body = page.arg(port, cards.isEmpty() ? noRoutes.toString() : cards.join(u'\n')).toUtf8();
    // Content-Length counts bytes, so the size is taken after the conversion to UTF-8, where an é
    // counts as 2.
    return "HTTP/1.1 " + status +
           "\r\nContent-Type: text/html; charset=utf-8\r\nContent-Length: " + QByteArray::number(body.size()) +
           "\r\nConnection: close\r\n\r\n" + body;
}

// Sends no Content-Length: the end of the connection marks the end of the text.
static QByteArray refusal(const QByteArray& status, const QByteArray& reason) {
    return "HTTP/1.1 " + status + "\r\nContent-Type: text/plain\r\nConnection: close\r\n\r\nVexoVM Gateway: " + reason +
           '\n';
}

QByteArray malformedRequest() { return refusal("400 Bad Request", "The request's head is cut off or too long"); }

QByteArray foreignHost() { return refusal("403 Forbidden", "Only names under localhost are served"); }

// The name goes in without HTML escaping because a refusal is sent as text/plain.
QByteArray unreachable(const VMGatewayRoute& route, quint16 guestPort) {
    return refusal("502 Bad Gateway", "Could not reach " + route.name.toUtf8() + " at " + route.guestIP.toUtf8() + ':' +
                                          QByteArray::number(guestPort));
}

} // namespace GatewayPages
