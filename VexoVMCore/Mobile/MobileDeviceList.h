#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Mobile/MobilePairedDevice.h"

// The phones that are let in, and their file. A change holds at once; only save() makes it outlast the program.
class MobileDeviceList {
public:
    explicit MobileDeviceList(QString file); // while it can't be read, nobody is let in

    const QList<MobilePairedDevice>& all() const { return m_devices; } // newest first
    struct Admission {
        MobilePairedDevice device;
        QString token;
    };
    Admission add(const QString& name, const QString& platform); // throws without random bytes
    void remove(const QUuid& id);
    void clear();
    std::optional<MobilePairedDevice> authenticate(const QByteArray& token); // which has then been seen

    // What somebody has written into the file since it was read or saved, if anything. Whoever lost a phone empties it.
    Platform::BackgroundWork<std::optional<QByteArray>> foreignContents();
    void takeOver(const QByteArray& contents);

    QCoro::Task<> save();
    void saveSightings(); // when each was last seen, unless the file has other news

private:
    struct FileState;
    const QString m_file;
    const std::shared_ptr<FileState> m_left; // as the file was left; only the queue touches it
    Json::StoredDocument m_document;
    QList<MobilePairedDevice> m_devices;
    bool m_hasSightings = false;
    Platform::SerialQueue m_saves{QStringLiteral("mobilebridge")}; // an older list must never overwrite a newer one
};
