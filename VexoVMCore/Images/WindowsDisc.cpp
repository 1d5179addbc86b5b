/*
 * Reads the name of the first Windows system out of a disc image. windowsOnDisc opens the image as
 * a DVD, whose constructor goes from the anchor by way of the volume's descriptors to the root
 * folder. From there find walks down to install.wim or install.esd in the folder sources, and
 * bytes fetches the header and the list of systems. A missing folder or file is an empty File,
 * which place sends behind the end, so the test for the signature is what rejects it.
 */
#include "VexoVMCore/Images/WindowsDisc.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoVMCore/Disks/Foreign/ImageFile.h"
#include <QFileInfo>
#include <QRegularExpression>
#include <QStringDecoder>

using namespace Qt::StringLiterals;

namespace {

// The file system of DVDs (UDF, which is ECMA-167), as far as it takes to find a file. Everything in it is untrusted.
class DVD {
public:
    // One unbroken run of a file's contents. The position counts from the start of the image, not
    // from that of the partition.
    struct Part {
        quint64 position, size;
    };
    using File = QList<Part>;

    explicit DVD(const QString& path) : m_image(path) {
        constexpr quint64 anchor = 256 * block;
        // Without an anchor m_root stays empty, and each search then ends with nothing.
        if (number<quint16>(anchor) != 2) return;
        const quint64 volume = number<quint32>(anchor + 20) * block;
        quint64 files = 0;
        for (quint64 at = volume; at < volume + 16 * block; at += block) {
            const auto kind = number<quint16>(at);
            if (kind == 5) m_start = number<quint32>(at + 188) * block;
            if (kind == 6) files = number<quint32>(at + 252) * block;
        }
        // fileAt counts its blocks from m_start, so the partition must be known before this.
        m_root = fileAt(number<quint32>(m_start + files + 404));
    }

    template<class T> T number(quint64 position) const { return m_image.littleEndian<T>(position); }
    QByteArray bytes(const File& file, quint64 position, qsizetype count) const {
        return m_image.bytes(place(file, position), count);
    }

    File find(const QStringList& path) const {
        File file = m_root;
        for (const QString& name : path) file = find(file, name);
        return file;
    }

private:
    static constexpr quint64 block = 2048;

    static quint64 place(const File& file, quint64 position) {
        // With parts of 4096 and 2048 bytes, position 5000 lies 904 bytes into the second.
        for (const Part& part : file) {
            if (position < part.size) return part.position + position;
            position -= part.size;
        }
        return ~0ull >> 1; // behind the end, where zeros lie
    }
    File fileAt(quint32 number_) const {
        const quint64 entry = m_start + number_ * block;
        const quint64 header = number<quint16>(entry) == 266 ? 216 : 176;
        const quint64 parts = entry + header + number<quint32>(entry + header - 8);
        // At most one block, so that a wrong length can't keep the loop below going.
        const quint64 size = qMin<quint64>(number<quint32>(entry + header - 4), block);
        const int kind = number<quint16>(entry + 34) & 7;
        if (kind == 3) return {{parts, size}}; // its contents themselves
        File file;
        // Long descriptors take 16 bytes and short ones 8, but both begin with the length and the
        // block. The upper two bits of the length tell its type and are masked off.
        for (quint64 at = parts; at < parts + size; at += kind == 1 ? 16 : 8)
            file += Part{m_start + number<quint32>(at + 4) * block, number<quint32>(at) & 0x3fffffff};
        return file;
    }
    File find(const File& folder, const QString& name) const {
        quint64 position = 0;
        for (int i = 0; i < 10000; ++i) {
            const quint64 entry = place(folder, position);
            if (number<quint16>(entry) != 257) break;
            const quint64 nameSize = number<quint8>(entry + 19), beforeName = 38 + number<quint16>(entry + 36);
            // In one byte or two for each letter, behind one that tells which.
            const QByteArray found = m_image.bytes(entry + beforeName, qsizetype(nameSize)).mid(1).replace('\0', "");
            // The zeros dropped above are the upper halves of two-byte letters, so a plain Latin
            // name matches in either width.
            if (name.compare(QLatin1StringView(found), Qt::CaseInsensitive) == 0)
                return fileAt(number<quint32>(entry + 24));
            // Entries are padded to four bytes: 38 and a name of 8 make 46, so the next one starts
            // at 48.
            position += (beforeName + nameSize + 3) / 4 * 4;
        }
        return {};
    }

    const ImageFile m_image;
    quint64 m_start = 0;
    File m_root;
};

} // namespace

QString windowsOnDisc(const QString& disc) {
    try {
        const Platform::GuestGround::Found found(disc);
        if (!QFileInfo(found.path()).isFile()) return {};
        const DVD dvd(found.path());
        for (const QString& name : {u"install.wim"_s, u"install.esd"_s}) {
            const DVD::File systems = dvd.find({u"sources"_s, name});
            const QByteArray header = dvd.bytes(systems, 0, 208);
            if (!header.startsWith("MSWIM")) continue;
            const auto listSize = qFromLittleEndian<quint32>(header.constData() + 72);
            const QByteArray list = dvd.bytes(systems, qFromLittleEndian<quint64>(header.constData() + 80),
                                              qMin<qsizetype>(listSize, 1 << 20));
            static const QRegularExpression firstName(u"<NAME>([^<]+)"_s);
            // Of several systems the first one counts; without a match this is empty.
            return firstName.match(QStringDecoder(QStringDecoder::Utf16LE)(list)).captured(1);
        }
    } catch (const Platform::Error&) { // whoever reads all of it will tell
    }
    return {};
}
