#pragma once
#include <QStringList>
#include <QUuid>

// A folder of the host that the guest sees.
struct VMSharedFolder {
    QUuid id;
    QString hostPath;
    QString mountTag = QStringLiteral("VexoShare"); // of the one mount below which the guest has them all
    bool readOnly = false;
    bool operator==(const VMSharedFolder&) const = default;

    QString folderName() const;

    static void fields(auto& f) {
        f.required("id", &VMSharedFolder::id);
        f.required("hostPath", &VMSharedFolder::hostPath);
        f.required("mountTag", &VMSharedFolder::mountTag);
        f.required("readOnly", &VMSharedFolder::readOnly);
    }
};

// The names under which a guest sees a machine's folders, in their order. No two are alike.
QStringList namesInGuest(const QList<VMSharedFolder>& folders);
