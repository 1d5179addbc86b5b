#include "Platform/Virtualization/Firmware.h"
#include <QFile>
#include <QtEndian>

namespace Platform::Firmware {

using namespace Qt::StringLiterals;

static const QString armVariables = u"/usr/share/AAVMF/AAVMF_VARS.fd"_s;
static const QString armVariablesWithKeys = u"/usr/share/AAVMF/AAVMF_VARS.ms.fd"_s;

QString code(GuestArchitecture architecture) {
    return architecture == GuestArchitecture::aarch64 ? u"/usr/share/AAVMF/AAVMF_CODE.fd"_s
                                                      : u"/usr/share/OVMF/OVMF_CODE_4M.fd"_s;
}

static QByteArray read(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) throw Error(path + u": "_s + file.errorString());
    return file.readAll();
}

// A store is nearly all zero: holes, not blocks. The old one stays until the new one is complete.
static void write(const QString& path, const QByteArray& store) {
    QFile file(path + u".partial"_s);
    const auto check = [&](bool done) {
        if (!done) throw Error(file.fileName() + u": "_s + file.errorString());
    };
    check(file.open(QFile::WriteOnly | QFile::Truncate));
    constexpr qsizetype blockSize = 64 * 1024;
    for (qsizetype at = 0; at < store.size(); at += blockSize) {
        const QByteArrayView block = QByteArrayView(store).sliced(at, std::min(blockSize, store.size() - at));
        const bool isEmpty = std::all_of(block.begin(), block.end(), [](char byte) { return byte == 0; });
        check(isEmpty || (file.seek(at) && file.write(block.data(), block.size()) == block.size()));
    }
    check(file.resize(store.size()) && file.flush());
    if (::rename(QFile::encodeName(file.fileName()).constData(), QFile::encodeName(path).constData()) != 0)
        throw Error(path + u": "_s + qt_error_string(errno));
}

void makeVariables(const QString& file, GuestArchitecture architecture) {
    if (QFile::exists(file)) return;
    write(file, read(architecture == GuestArchitecture::aarch64 ? armVariables : u"/usr/share/OVMF/OVMF_VARS_4M.fd"_s));
}

namespace {

// The variables in a store, as the UEFI firmware lays them out: a volume's header, a header of their own, and then one
// after the other. Deleted ones stay in between until the firmware tidies up.
class Store {
public:
    struct Variable {
        QString name;
        qsizetype start = 0, end = 0, data = 0;
    };

    explicit Store(QByteArray bytes) : bytes(std::move(bytes)) {
        const qsizetype header = number<quint16>(48);
        if (number<quint32>(40) != 0x4856465f) return; // "_FVH"; a fresh store is empty
        m_first = header + 28;
        m_end = std::min<qsizetype>(header + number<quint32>(header + 16), this->bytes.size());
        for (qsizetype at = m_first; at + 60 <= m_end && number<quint16>(at) == 0x55aa;) {
            const qsizetype nameSize = number<quint32>(at + 36), dataSize = number<quint32>(at + 40);
            const qsizetype data = at + 60 + nameSize, end = (data + dataSize + 3) & ~3;
            if (end > m_end) break;
            const auto* name = reinterpret_cast<const char16_t*>(this->bytes.constData() + at + 60);
            constexpr char isLive = 0x3f;
            if (this->bytes[at + 2] == isLive && nameSize >= 2)
                variables.append({QString::fromUtf16(name, nameSize / 2 - 1), at, end, data});
            at = end;
        }
    }

    bool isEmpty() const { return m_first == 0; }
    const Variable* find(const QString& name) const {
        for (const Variable& variable : variables)
            if (variable.name == name) return &variable;
        return nullptr;
    }
    void replaceVariables(const QByteArray& all) {
        if (all.size() > m_end - m_first) throw Error(u"The machine's firmware settings are full."_s);
        bytes.replace(m_first, m_end - m_first, all + QByteArray(m_end - m_first - all.size(), char(0xff)));
    }

    QByteArray bytes;
    QList<Variable> variables;

private:
    template<class T> T number(qsizetype at) const {
        return at + qsizetype(sizeof(T)) <= bytes.size() ? qFromLittleEndian<T>(bytes.constData() + at) : T(0);
    }
    qsizetype m_first = 0, m_end = 0;
};

const QString switchName = u"SecureBootEnable"_s;

} // namespace

bool supportsSecureBoot() { return QFile::exists(armVariablesWithKeys); }

void enrollSecureBoot(const QString& file) {
    Store made(read(armVariablesWithKeys));
    const Store own(QFile::exists(file) ? read(file) : QByteArray());
    if (!own.isEmpty()) {
        const QStringList keys{u"PK"_s, u"KEK"_s, u"db"_s, u"dbx"_s, u"CustomMode"_s, u"VendorKeysNv"_s, switchName};
        QByteArray all;
        for (const Store* store : {&own, static_cast<const Store*>(&made)})
            for (const auto& variable : store->variables)
                if (keys.contains(variable.name) == (store == &made))
                    all += store->bytes.mid(variable.start, variable.end - variable.start);
        made.replaceVariables(all);
    }
    write(file, made.bytes);
}

void disableSecureBoot(const QString& file) {
    if (!QFile::exists(file)) return;
    Store store(read(file));
    const auto* enabled = store.find(switchName);
    if (!enabled) return;
    store.bytes[enabled->data] = 0;
    write(file, store.bytes);
}

bool isSecureBootEnabled(const QString& file) {
    if (!QFile::exists(file)) return false;
    const Store store(read(file));
    const auto* enabled = store.find(switchName);
    return enabled && store.find(u"PK"_s) && store.bytes[enabled->data] == 1;
}

} // namespace Platform::Firmware
