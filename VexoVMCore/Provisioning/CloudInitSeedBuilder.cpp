#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Folded.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Provisioning/DiscImage.h"
#include "VexoVMCore/Provisioning/FirstBoot.h"
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>
#include <crypt.h>

using namespace Qt::StringLiterals;

namespace {

// Installs the first of its arguments that the distribution has. cloud-init's own list is all or nothing, and hardly
// any list fits every distribution. What Arch has stays as it is: newer, it would want newer libraries too.
constexpr auto installOneOf = R"sh(for name; do
    if command -v apt-get >/dev/null; then DEBIAN_FRONTEND=noninteractive apt-get install -y -o DPkg::Lock::Timeout=300 -- "$name"
    elif command -v dnf >/dev/null; then dnf install -y -- "$name"
    elif command -v zypper >/dev/null; then zypper --non-interactive install -- "$name"
    elif command -v pacman >/dev/null; then pacman -Q -- "$name" || pacman -S --noconfirm -- "$name"
    else apk add -- "$name"
    fi && exit
done
exit 1)sh";

constexpr auto startOneOf = R"sh(for name; do
    systemctl enable --now "$name" || { rc-update add "$name" && rc-service "$name" start; } && exit
done
exit 1)sh";

// cloud-init's own list of mounts leaves out what is no device.
constexpr auto mountSharedFolders = R"sh(mkdir -p /mnt/VexoShare
grep -q '^VexoShare ' /etc/fstab || echo 'VexoShare /mnt/VexoShare virtiofs defaults,nofail 0 0' >>/etc/fstab
mountpoint -q /mnt/VexoShare || mount /mnt/VexoShare)sh";

// The serial console of ARM64 machines. An image offers no login there if its driver loads after systemd has looked.
constexpr auto offerSerialLogin = "[ ! -e /dev/hvc0 ] || systemctl --no-block start serial-getty@hvc0 || :";

// A clone, a branch or an import has no seed, and another MAC.
QJsonArray filesForCopies() {
    const auto file = [](const char* path, const char* content) {
        return QJsonObject{{u"path"_s, path}, {u"content"_s, content}};
    };
    return {
        // On ARM64 cloud-init would search for a cloud for minutes, then start anew and lock the user's password.
        file("/etc/cloud/ds-identify.cfg", "policy: search,found=all,maybe=none,notfound=disabled\n"),
        // It has tied the network to the first MAC. This rule comes last, so it takes only a card that is left over.
        // Without the identifier a router would take the copy for the original, and give both one address.
        file("/etc/systemd/network/zz-vexovm.network", "[Match]\nDriver=virtio_net e1000\n\n[Network]\nDHCP=ipv4\n\n"
                                                       "[DHCPv4]\nClientIdentifier=mac\n"),
        file("/etc/udev/rules.d/99-vexovm.rules", R"(KERNEL=="hvc0", ENV{SYSTEMD_WANTS}+="serial-getty@hvc0.service")"
                                                  "\n")};
}

// What the user typed stays an argument, and never becomes part of the script.
QJsonValue guestScript(const char* script, const QStringList& arguments = {}) {
    return QJsonArray::fromStringList(QStringList{u"sh"_s, u"-c"_s, QString::fromLatin1(script), u"sh"_s} + arguments);
}

QJsonArray firstBootCommands(const VMCloudInitConfig& config) {
    QJsonArray commands;
    if (config.autoMountVirtioFS) commands << guestScript(mountSharedFolders);
    if (config.installOpenSSH)
        commands << guestScript(installOneOf, {u"openssh-server"_s, u"openssh"_s})
                 << guestScript(startOneOf, {u"ssh"_s, u"sshd"_s});
    if (config.installSpiceAgent) commands << guestScript(installOneOf, {u"spice-vdagent"_s});
    if (config.installDocker)
        commands << guestScript(installOneOf, {u"docker.io"_s, u"moby-engine"_s, u"docker"_s})
                 << guestScript(startOneOf, {u"docker"_s})
                 << guestScript(R"(usermod -aG docker "$1" || addgroup "$1" docker)", {config.username});
    for (const QString& package : config.extraPackages) commands << guestScript(installOneOf, {package});
    for (const QString& command : config.customRunCommands) commands << command;
    return commands;
}

QString passwordHash(const QString& password) {
    char salt[CRYPT_GENSALT_OUTPUT_SIZE];
    const auto work = std::make_unique<crypt_data>();
    const char* hash = ::crypt_gensalt_rn("$6$", 0, nullptr, 0, salt, sizeof salt) // SHA-512: every distribution has it
                           ? ::crypt_rn(password.toUtf8().constData(), salt, work.get(), sizeof *work)
                           : nullptr;
    if (!hash)
        throw Platform::Error(vexoText("The password can't be used: ", "Parola kullanılamıyor: ") +
                              Platform::systemError());
    return QString::fromLatin1(hash);
}

// Laid over the image's own user, whose shell and groups fit its distribution.
QJsonObject guestUser(const VMCloudInitConfig& config) {
    const QStringList keys = config.sshAuthorizedKey.trimmed().split(u'\n', Qt::SkipEmptyParts);
    QJsonObject user{{u"name"_s, config.username},
                     {u"primary_group"_s, config.username}, // or a name like "admin" clashes with a group of the image
                     {u"sudo"_s, u"ALL=(ALL) NOPASSWD:ALL"_s},
                     {u"lock_passwd"_s, config.password.isEmpty()}};
    if (!config.password.isEmpty()) user.insert("hashed_passwd"_L1, passwordHash(config.password));
    if (!keys.isEmpty()) user.insert("ssh_authorized_keys"_L1, QJsonArray::fromStringList(keys));
    return user;
}

// Linux refuses one that is longer than 63 characters, or has a hyphen at either end.
QString hostNameFor(const QString& machineName) {
    static const QRegularExpression foreign(u"[^a-z0-9-]"_s), longest(u"[a-z0-9](.{0,61}[a-z0-9])?"_s);
    const QString name = longest.match(Platform::lowered(machineName).replace(foreign, u"-"_s)).captured();
    return name.isEmpty() ? u"vexovm-linux"_s : name;
}

} // namespace

QString CloudInitSeedBuilder::discoverHostDefaultSSHPublicKey() {
    for (const auto kind : {"ed25519"_L1, "rsa"_L1, "ecdsa"_L1}) {
        OwnFiles::File file(Platform::Files::home() + u"/.ssh/id_%1.pub"_s.arg(kind));
        if (file.open(QIODevice::ReadOnly)) return QString::fromUtf8(file.readAll()).trimmed();
    }
    return {};
}

VMCloudInitConfig CloudInitSeedBuilder::firstBootConfig(const VMMachineSpec& machine, const QString& password,
                                                        const QString& sshPublicKey) {
    return {.hostname = hostNameFor(machine.name),
            .username = FirstBoot::user(machine),
            .password = password,
            .sshAuthorizedKey = sshPublicKey,
            .autoMountVirtioFS = !machine.sharedFolders.isEmpty(),
            .autoConfigureRosettaBinfmt = machine.enableRosettaForLinux,
            .installOpenSSH = true,
            .installSpiceAgent = machine.enableClipboardSync,
            .extraPackages = {u"git"_s, u"curl"_s, u"htop"_s}};
}

void CloudInitSeedBuilder::check(const VMCloudInitConfig& config) {
    static const QRegularExpression validName(uR"(\A[A-Za-z_][A-Za-z0-9_.-]{0,31}\z)"_s);
    if (!validName.match(config.username).hasMatch())
        throw Platform::Error(vexoText("'{0}' isn't a user name that Linux accepts.",
                                       "'{0}', Linux'un kabul ettiği bir kullanıcı adı değil.", {config.username}));
    if (config.sshAuthorizedKey.contains("PRIVATE KEY"_L1))
        throw Platform::Error(
            vexoText("This is a private key. The guest needs the public one, from the file ending in .pub.",
                     "Bu özel anahtar. Misafire, .pub ile biten dosyadaki açık anahtar gerekir."));
    if (config.sshAuthorizedKey.trimmed().isEmpty() && config.password.isEmpty())
        throw Platform::Error(vexoText("Nobody could log in to the guest: give a password or an SSH public key.",
                                       "Misafirde kimse oturum açamaz: bir parola veya açık SSH anahtarı girin."));
}

QByteArray CloudInitSeedBuilder::userData(const VMCloudInitConfig& config) {
    check(config);
    const QJsonObject user = guestUser(config);
    QJsonObject data{{u"user"_s, user},
                     {u"manage_etc_hosts"_s, u"localhost"_s}, // or sudo complains of the new name, every time
                     {u"bootcmd"_s, QJsonArray{guestScript(offerSerialLogin)}},
                     {u"write_files"_s, filesForCopies()},
                     {u"disable_root"_s, config.username != "root"_L1},
                     // A short password is for the console, unless nothing else opens the guest.
                     {u"ssh_pwauth"_s, !user.contains("ssh_authorized_keys"_L1)}};
    if (!config.hostname.isEmpty()) data.insert("hostname"_L1, config.hostname);
    if (config.installOpenSSH || config.installSpiceAgent || config.installDocker || !config.extraPackages.isEmpty())
        data.insert("package_update"_L1, true);
    if (const QJsonArray commands = firstBootCommands(config); !commands.isEmpty()) data.insert("runcmd"_L1, commands);
    return "#cloud-config\n" + QJsonDocument(data).toJson(); // JSON is YAML
}

QString CloudInitSeedBuilder::buildSeedISO(const QUuid& machineID, const VMCloudInitConfig& config,
                                           const QString& outputPath) {
    // A guest ignores a seed whose instance it has set up before.
    const QString instance = u"vexovm-%1-%2"_s.arg(machineID.toString(QUuid::Id128).left(8),
                                                   QUuid::createUuid().toString(QUuid::Id128).left(12));
    QJsonObject metaData{{u"instance-id"_s, instance}};
    if (!config.hostname.isEmpty()) metaData.insert("local-hostname"_L1, config.hostname);
    writeDiscImage(outputPath, u"cidata"_s,
                   {{u"user-data"_s, userData(config)}, {u"meta-data"_s, QJsonDocument(metaData).toJson()}});
    return outputPath;
}
