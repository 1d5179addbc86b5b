#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Virtualization/GuestGround.h"
#include <QJsonObject>
#include <QTemporaryDir>
#include <map>
#include <stop_token>
#include <sys/stat.h>

// A disk image from elsewhere. It can name other files as parts of itself, and converting it copies what they hold
// into the guest; so it is read here before qemu-img sees it, and may name only regular files that lie beside it. All
// are held open: qemu-img finds them by links of ours, whatever a guest puts in their places.
class ForeignImage {
public:
    // What qemu-img calls the format that the file begins like; none for a raw image.
    static std::optional<QString> formatOf(const QString& path);

    // Throws VMDiskError.
    ForeignImage(const Platform::GuestGround::Found& image, const QString& format, std::stop_token stop = {});

    // In the words of QEMU's block layer: the image and its parts. It looks for no others.
    const QJsonObject& description() const { return m_description; }
    static QString address(const QJsonObject& description);
    QString explained(QString complaint) const; // by the names that a person knows

    // A guest can still rewrite them so that they name other parts. What was read of them counts if this doesn't throw;
    // it does for files that were written to within `timeStep` before they were opened here.
    void mustBeUnchanged() const;
    bool isFresh() const;                                    // somebody may still be writing to them
    static constexpr std::chrono::milliseconds timeStep{20}; // more than file systems take

private:
    struct Part {
        Platform::Descriptor file;
        timespec changed; // none where that was just now
    };

    timespec timeOfChange(const Platform::Descriptor& file) const;
    QString hold(const QString& name, Platform::Descriptor file);
    QString beside(const QByteArray& reference);
    QByteArray withoutOwnFolder(const QByteArray& reference) const;
    [[nodiscard]] auto enter(const QString& path); // what is entered while this lives is read within it
    QJsonObject describe(const QString& path, const QString& format);
    QJsonValue backing(const QByteArray& reference, const QString& format);
    void describeQcow2(const QString& path, QJsonObject& image);
    void describeVmdk(const QString& path, QJsonObject& image);
    void checkExtents(const QString& vmdk);

    const bool m_isGuests; // or one can change it
    const Platform::Descriptor m_folder;
    const QTemporaryDir m_links;
    const std::stop_token m_stop;
    std::map<QString, Part> m_parts; // by the paths of their links
    QSet<QString> m_entered;
    int m_depth = 0;
    QJsonObject m_description;
};

// qemu-img while it reads one. A few small files can name tables of any size, which it would load: it has to do with
// 2 GB, which is more than the largest disks need.
struct ImageReader : Platform::ChildProcess {
    explicit ImageReader(const Options& options);
};
