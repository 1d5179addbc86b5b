#pragma once
#include <QStringList>
#include <QUuid>

// A folder of the host that the guest sees.
struct VMSharedFolder {
    QUuid id;
    QString hostPath;
    QString mountTag = QStringLiteral("VexoShare"); // of the one mount below which the guest has them all
    bool readOnly = false;
    QString keptName; // in the guest, once others have gone
    bool operator==(const VMSharedFolder&) const = default;

    QString folderName() const;

    static void fields(auto& f) {
        f.required("id", &VMSharedFolder::id);
        f.required("hostPath", &VMSharedFolder::hostPath);
        f.required("mountTag", &VMSharedFolder::mountTag);
        f.required("readOnly", &VMSharedFolder::readOnly);
        f.field("nameInGuest", &VMSharedFolder::keptName);
    }
};

// The names under which a guest sees a machine's folders, in their order. No two are alike.
QStringList namesInGuest(const QList<VMSharedFolder>& folders);

// The others keep their names: what a guest's job writes to the one that has gone mustn't get into them.
void stopSharing(QList<VMSharedFolder>& folders, const QUuid& id);
