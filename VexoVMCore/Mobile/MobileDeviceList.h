#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Mobile/MobilePairedDevice.h"

// The phones that are let in, and their file. A change holds at once; only save() makes it outlast the program.
class MobileDeviceList {
public:
    explicit MobileDeviceList(QString file); // one that can't be read holds no device

    const QList<MobilePairedDevice>& all() const { return m_devices; } // newest first
    struct Admission {
        MobilePairedDevice device;
        QString token;
    };
    Admission add(const QString& name, const QString& platform); // throws without random bytes
    void remove(const QUuid& id);
    void clear();
    std::optional<MobilePairedDevice> authenticate(const QByteArray& token); // which has then been seen

    QCoro::Task<> save();

private:
    const QString m_file;
    Json::StoredDocument m_document;
    QList<MobilePairedDevice> m_devices;
    Platform::SerialQueue m_saves{QStringLiteral("mobilebridge")}; // an older list must never overwrite a newer one
};
