#include "Platform/Virtualization/SecureBoot.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include "Platform/Virtualization/Firmware.h"
#include <QFile>
#include <QMap>
#include <QSet>
#include <QtEndian>

namespace Platform::SecureBoot {

using namespace Qt::StringLiterals;

namespace {

template<class T> QByteArray little(T number) {
    number = qToLittleEndian(number);
    return QByteArray(reinterpret_cast<const char*>(&number), sizeof number);
}
QByteArray text(const QString& text) { return {reinterpret_cast<const char*>(text.utf16()), (text.size() + 1) * 2}; }

// The firmware's flash memory: a volume with a log of variables, and nothing behind it. Changing a variable appends it
// anew and marks the old one.
class VariableStore {
public:
    struct Variable {
        QString name;
        QByteArray record; // as it stands in the log
        QByteArray value;
    };

    // One without a volume is blank: the firmware lays it out at its first start.
    explicit VariableStore(const QString& path) {
        QFile file(path);
        if (!file.open(QFile::ReadOnly)) throw Error(path + u": "_s + systemError(file.errorString()));
        m_size = file.size();
        m_volume = file.read(volumeHeader);
        if (m_volume.mid(40, 4) != "_FVH") {
            m_volume.clear();
            return;
        }
        m_volume += file.read(qMin(qint64(number<quint64>(32)), m_size) - volumeHeader);
        m_start = number<quint16>(48);
        m_end = m_start + number<quint32>(m_start + 16);
        if (m_end > m_volume.size() || m_end < m_start + logHeader)
            throw Error(path + u": "_s + translated("no UEFI variables"));
        readVariables();
    }

    bool isBlank() const { return m_volume.isEmpty(); }
    QMap<QByteArray, Variable> variables; // by whose they are, and their name

    void set(const QString& name, const QByteArray& value) { // one that UEFI itself defines
        const QByteArray letters = text(name), valid = QByteArray::fromHex("aa553f0007000000");
        const QByteArray sizes = little(quint32(letters.size())) + little(quint32(value.size()));
        const QByteArray uefi = QByteArray::fromHex("61dfe48bca93d211aa0d00e098032b8c");
        add({name, valid + QByteArray(28, 0) + sizes + uefi + letters + value, value});
    }

    void write(const QString& path) {
        QByteArray log;
        for (const Variable& variable : variables)
            log += variable.record + QByteArray(-variable.record.size() & 3, erased);
        const qsizetype start = m_start + logHeader, room = m_end - start;
        if (log.size() > room) throw Error(path + u": "_s + translated("the UEFI variables don't fit"));
        m_volume.replace(start, room, log.leftJustified(room, erased));

        NewFile file(path);
        file.append(m_volume.constData(), m_volume.size());
        if (::ftruncate(file.descriptor(), m_size) != 0) throw Files::Error(path, systemError());
        file.sync();
        file.commit();
    }

private:
    static constexpr qsizetype volumeHeader = 72, logHeader = 28, recordHeader = 60;
    static constexpr char erased = '\xff';

    template<class T> T number(qsizetype position) const {
        return position + qsizetype(sizeof(T)) <= m_volume.size() ? qFromLittleEndian<T>(m_volume.data() + position)
                                                                  : 0;
    }

    void readVariables() {
        for (qsizetype at = m_start + logHeader; number<quint16>(at) == 0x55aa;) {
            const qsizetype nameSize = number<quint32>(at + 36), valueSize = number<quint32>(at + 40);
            const qsizetype size = recordHeader + nameSize + valueSize;
            if (at + size > m_end) break;
            Variable variable;
            variable.record = m_volume.mid(at, size);
            variable.value = variable.record.last(valueSize);
            for (qsizetype i = 0; i + 2 < nameSize; i += 2)
                variable.name += QChar(number<quint16>(at + recordHeader + i));
            // Valid, or valid until its successor is complete.
            const quint8 state = number<quint8>(at + 2);
            if (state == 0x3f || state == 0x3e) add(variable);
            at += (size + 3) & ~3;
        }
    }
    void add(const Variable& variable) {
        variables.insert(variable.record.chopped(variable.value.size()).sliced(44), variable);
    }

    QByteArray m_volume;
    qint64 m_size = 0;
    qsizetype m_start = 0, m_end = 0;
};

const QSet<QString> keys{u"PK"_s,         u"KEK"_s,         u"db"_s, u"dbx"_s, u"SecureBootEnable"_s,
                         u"CustomMode"_s, u"VendorKeysNv"_s};

} // namespace

void enroll(const QString& path, GuestArchitecture architecture) {
    VariableStore store(Firmware::signedVariables(architecture, path));
    if (hasFile(path)) {
        const VariableStore present(path);
        if (!present.isBlank()) {
            store.variables.removeIf([](auto variable) { return !keys.contains(variable->name); });
            for (const auto& [name, variable] : present.variables.asKeyValueRange())
                if (!keys.contains(variable.name)) store.variables.insert(name, variable);
        }
    }
    store.write(path);
}

void disable(const QString& path) {
    if (!hasFile(path)) return;
    VariableStore store(path);
    if (store.isBlank()) return;
    // Without its first key the firmware asks for no signature.
    store.variables.removeIf(
        [](auto variable) { return variable->name == "PK"_L1 || variable->name == "SecureBootEnable"_L1; });
    store.write(path);
}

bool isEnabled(const QString& path) {
    if (!hasFile(path)) return false;
    const VariableStore store(path);
    const auto isOn = [&](const QString& name, bool otherwise) {
        const auto found = std::ranges::find(store.variables, name, &VariableStore::Variable::name);
        return found == store.variables.end() ? otherwise : found->value.count('\0') < found->value.size();
    };
    return isOn(u"PK"_s, false) && isOn(u"SecureBootEnable"_s, true); // the firmware adds that at its first start
}

void addBootEntry(const QString& path, const QString& loader, GuestArchitecture architecture, bool enrollsNewStore) {
    if (enrollsNewStore && !hasFile(path)) enroll(path, architecture);
    Firmware::makeVariables(path, architecture);
    if (VariableStore(path).isBlank()) {
        enroll(path, architecture); // only these are laid out before the first start
        disable(path);
    }
    VariableStore store(path);
    const QByteArray file = text(loader), number = little(quint16(0x1000)); // firmwares and guests count from 0
    const QByteArray device = "\x04\x04" + little(quint16(4 + file.size())) + file + QByteArray::fromHex("7fff0400");
    store.set(u"Boot1000"_s, little(quint32(1)) + little(quint16(device.size())) + file + device);
    QByteArray order = number;
    for (const auto& variable : store.variables)
        for (qsizetype at = 0; variable.name == "BootOrder"_L1 && at < variable.value.size(); at += 2)
            if (variable.value.mid(at, 2) != number) order += variable.value.mid(at, 2);
    store.set(u"BootOrder"_s, order);
    store.write(path);
}

} // namespace Platform::SecureBoot
