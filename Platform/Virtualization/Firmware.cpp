#include "Platform/Virtualization/Firmware.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/LenientJson.h"
#include "Platform/Foundation/NewFile.h"
#include <QDir>
#include <QJsonArray>
#include <QStandardPaths>

namespace Platform::Firmware {

using namespace Qt::StringLiterals;

namespace {
enum class Kind { plain, secure, withSignatures };
struct Build {
    QString code, variables;
};
} // namespace

// Every distribution describes its firmware in such files. By QEMU's rules the first name is preferred, and a file of
// the computer's owner or of the user replaces the distribution's of the same name, also if it is empty.
static QStringList descriptions() {
    QMap<QString, QString> files;
    for (const QString& folder : {u"/usr/share"_s, u"/usr/local/share"_s, u"/etc"_s,
                                  QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation)})
        for (const QFileInfo& file : QDir(folder + u"/qemu/firmware"_s).entryInfoList({u"*.json"_s}, QDir::Files))
            files[file.fileName()] = file.filePath();
    return files.values();
}

static bool isFor(const QJsonObject& description, GuestArchitecture architecture, Kind kind) {
    const bool isPC = architecture == GuestArchitecture::x86_64;
    const auto targets = LenientJson::objects(description["targets"_L1]);
    const bool runs = std::ranges::any_of(targets, [=](const QJsonObject& target) {
        return target["architecture"_L1] == (isPC ? "x86_64"_L1 : "aarch64"_L1) &&
               QDir::match(target["machines"_L1].toVariant().toStringList(), isPC ? u"pc-q35-7.2"_s : u"virt-7.2"_s);
    });
    const QJsonArray features = description["features"_L1].toArray();
    const bool isSecure = features.contains("secure-boot"_L1);
    if (!runs || isSecure != (kind != Kind::plain)) return false;
    if (isSecure && isPC && !features.contains("requires-smm"_L1)) return false; // the guest could write its own keys
    return kind != Kind::withSignatures || features.contains("enrolled-keys"_L1);
}

static std::optional<Build> find(GuestArchitecture architecture, Kind kind, const QString& variables = {}) {
    const QFileInfo own(variables);
    for (const QString& path : descriptions()) {
        QFile file(path);
        if (!file.open(QFile::ReadOnly)) continue;
        const QJsonObject description = LenientJson::object(file.readAll());
        if (!isFor(description, architecture, kind)) continue;
        const QJsonValue code = description["mapping"_L1]["executable"_L1];
        const QJsonValue settings = description["mapping"_L1]["nvram-template"_L1];
        const QFileInfo factory(settings["filename"_L1].toString());
        const Build build{code["filename"_L1].toString(), factory.filePath()};
        if (code["format"_L1] == "raw"_L1 && settings["format"_L1] == "raw"_L1 && QFile::exists(build.code) &&
            factory.exists() && (!own.exists() || own.size() == factory.size()))
            return build;
    }
    return {};
}

static Build require(GuestArchitecture architecture, Kind kind, const QString& variables) {
    if (const auto build = find(architecture, kind, variables)) return *build;
    throw Error(translated("None of the UEFI firmware on this computer suits the machine."), variables);
}

bool isInstalled(GuestArchitecture architecture) { return find(architecture, Kind::plain).has_value(); }

bool reads(GuestArchitecture architecture, const QString& variables) {
    return find(architecture, Kind::plain, variables) || find(architecture, Kind::secure, variables);
}

bool hasSignatures() {
    return find(GuestArchitecture::x86_64, Kind::withSignatures) ||
           find(GuestArchitecture::aarch64, Kind::withSignatures);
}

QString code(GuestArchitecture architecture, bool secureBoot, const QString& variables) {
    return require(architecture, secureBoot ? Kind::secure : Kind::plain, variables).code;
}

QString signedVariables(GuestArchitecture architecture, const QString& variables) {
    return require(architecture, Kind::withSignatures, variables).variables;
}

void makeVariables(const QString& path, GuestArchitecture architecture) {
    if (hasFile(path)) return;
    QFile source(require(architecture, Kind::plain, path).variables);
    if (!source.open(QFile::ReadOnly)) throw Files::Error(source);
    NewFile made(path); // cut short by a power cut, it would keep the machine from ever starting
    // Nearly all of it is zero: holes, not blocks.
    while (!source.atEnd()) {
        const QByteArray block = source.read(64 * 1024);
        if (block.count('\0') < block.size())
            made.append(block.constData(), block.size());
        else
            ::lseek(made.descriptor(), block.size(), SEEK_CUR);
    }
    if (::ftruncate(made.descriptor(), source.size()) != 0) throw Files::Error(path, systemError());
    made.sync();
    made.commit();
}

} // namespace Platform::Firmware
