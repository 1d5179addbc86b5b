#pragma once
#include <QString>
#include <QUuid>

// A folder of the host that the guest sees.
struct VMSharedFolder {
    QUuid id;
    QString hostPath, mountTag;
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
