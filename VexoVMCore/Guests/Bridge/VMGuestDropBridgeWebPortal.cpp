#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeWebPortal.h"
#include "VexoVMCore/Guests/GuestFiles.h"

namespace VMGuestDropBridgeWebPortal {

using namespace Qt::StringLiterals;

static QString escaped(const QString& text) { return text.toHtmlEscaped().replace(u'\'', u"&#39;"_s); }

static QString row(const VMDroppedItemRecord& item, const QString& token) {
    return renderGuestFile(u"portal-row.html"_s, {{"id", escaped(item.id)},
                                                  {"name", escaped(item.name)},
                                                  {"kilobytes", QString::number(qMax(item.sizeBytes / 1024, 1))},
                                                  {"token", escaped(token)}});
}

QString renderHTML(const QString& vmName, const QString& folder, const QString& token,
                   const QList<VMDroppedItemRecord>& pendingItems) {
    QString rows;
    for (const VMDroppedItemRecord& item : pendingItems) rows += row(item, token);
    if (rows.isEmpty())
        rows =
            u"<p class=\"muted\">No files waiting from the host yet. Drag &amp; drop files onto the VexoVM window on "
            u"the host to see them here.</p>"_s;
    return renderGuestFile(u"portal.html"_s, {{"name", escaped(vmName)},
                                              {"folder", escaped(folder)},
                                              {"token", escaped(token)},
                                              {"count", QString::number(pendingItems.size())},
                                              {"rows", rows}});
}

} // namespace VMGuestDropBridgeWebPortal
