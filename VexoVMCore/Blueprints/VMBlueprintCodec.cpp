#include "VexoVMCore/Blueprints/VMBlueprintCodec.h"
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include <QStringDecoder>
#include <yaml-cpp/yaml.h>

namespace VMBlueprintCodec {
namespace {

[[noreturn]] void refuse(const YAML::Mark& place, const QString& problem) {
    throw Platform::Error(
        vexoText("Blueprint, line {0}: {1}", "YAML şablonu, satır {0}: {1}", {place.line + 1, problem}));
}

[[noreturn]] void refuseSize() {
    throw Platform::Error(vexoText("A blueprint has 1 MB at most.", "Bir YAML şablonu en fazla 1 MB olabilir."));
}

template<class E> QString word(E value) { return Platform::rawValue(value); }
QString word(VMArchitecture value) { return value == VMArchitecture::x86_64QEMU ? "x86_64" : "arm64"; }
QString word(VMStorageBusType value) {
    return value == VMStorageBusType::virtioBlock ? "virtio" : Platform::rawValue(value);
}

bool isGiven(const YAML::Node& node) { return node && !node.IsNull(); }
QString textOf(const YAML::Node& node) { return QString::fromStdString(node.Scalar()).trimmed(); }

QString startOf(const YAML::Node& node) { return textOf(node).left(40); }

// Each leaves the value as it is where the text has none.
void read(const YAML::Node& node, QString& value) {
    if (!isGiven(node)) return;
    if (!node.IsScalar()) refuse(node.Mark(), vexoText("expected a text", "bir metin bekleniyordu"));
    if (!textOf(node).isEmpty()) value = textOf(node);
}
void read(const YAML::Node& node, qint64& value) {
    if (!isGiven(node)) return;
    bool isNumber = false;
    value = textOf(node).toLongLong(&isNumber);
    if (isNumber) return;
    const QString given = startOf(node);
    refuse(node.Mark(), vexoText("a whole number is expected, not '{0}'", "'{0}' yerine tam sayı bekleniyor", {given}));
}
void read(const YAML::Node& node, bool& value) {
    if (!isGiven(node) || YAML::convert<bool>::decode(node, value)) return;
    const QString given = startOf(node);
    refuse(node.Mark(),
           vexoText("true or false is expected, not '{0}'", "'{0}' yerine true ya da false bekleniyor", {given}));
}
// A misspelt "isolated" must not give a machine the network.
template<class E>
requires std::is_enum_v<E>
void read(const YAML::Node& node, E& value) {
    if (!isGiven(node)) return;
    QStringList known;
    for (const E candidate : Platform::allCases<E>()) {
        known << word(candidate);
        if (textOf(node).compare(known.last(), Qt::CaseInsensitive) != 0) continue;
        value = candidate;
        return;
    }
    const QString given = startOf(node), words = known.join(", ");
    refuse(node.Mark(), vexoText("expected one of {0}, not '{1}'", "'{1}' şunlardan biri değil: {0}", {words, given}));
}

YAML::Node listOf(const YAML::Node& node) {
    if (!isGiven(node)) return YAML::Node(YAML::NodeType::Sequence);
    if (!node.IsSequence() || node.size() > mostMachines) {
        refuse(node.Mark(), vexoText("a list of at most {0} entries is expected",
                                     "en fazla {0} ögeli bir liste bekleniyor", {mostMachines}));
    }
    return node;
}

VMPortForwardRule portRule(const YAML::Node& node) {
    const QStringList pair = textOf(node).split(u':');
    const auto host = VMPortForwardRule::parsePort(pair.first()), guest = VMPortForwardRule::parsePort(pair.last());
    if (pair.size() != 2 || !host || !guest || !*host || !*guest)
        refuse(node.Mark(), vexoText("ports are written as \"2222:22\"", "portlar \"2222:22\" biçiminde yazılır"));
    return {
        .id = QUuid::createUuid(), .label = "Port " + QString::number(*guest), .hostPort = *host, .guestPort = *guest};
}

void checkKeys(const YAML::Node& map, const QStringList& known, QStringList& unknown) {
    constexpr qsizetype mostNamed = 20;
    QSet<QString> given;
    for (const auto& entry : map) {
        const QString key = startOf(entry.first);
        if (given.contains(key)) // the parser would drop the second
            refuse(entry.first.Mark(), vexoText("'{0}' is given twice", "'{0}' iki kez verilmiş", {key}));
        given << key;
        if (unknown.size() < mostNamed && !known.contains(key) && !unknown.contains(key)) unknown << key;
    }
}

// The keys of a machine beside its system and ports, for reading and for writing.
void machineKeys(auto& machine, auto visit) {
    visit("arch", machine.architecture);
    visit("cpu", machine.cpuCount);
    visit("memory_gb", machine.memoryGB);
    visit("disk_gb", machine.diskSizeGB);
    visit("storage_bus", machine.storageBus);
    visit("disk_io", machine.diskIOProfile);
    visit("network", machine.networkMode);
    visit("rosetta", machine.enableRosettaForLinux);
    visit("nested_virt", machine.enableNestedVirtualization);
    visit("headless", machine.headlessByDefault);
    visit("ssh_user", machine.sshUsername);
}

VMMachineSpec machineOf(const YAML::Node& node, VMArchitecture ownArchitecture, QStringList& unknownKeys) {
    if (!node.IsMap())
        refuse(node.Mark(), vexoText("a machine begins with \"- name:\"", "bir makine \"- name:\" ile başlar"));
    VMGuestOS system = VMGuestOS::linux;
    read(node["os"], system);
    VMMachineSpec machine = VMMachineSpec::forGuest(system);
    machine.sshUsername.clear(); // no image's own
    machine.architecture = ownArchitecture;
    read(node["arch"], machine.architecture);
    machine.storageBus = VMHostFit::usualStorageBus(system, machine.architecture);
    read(node["name"], machine.name);
    QStringList known{"name", "os", "ports"};
    machineKeys(machine, [&](const char* key, auto& value) {
        known << key;
        read(node[key], value);
    });
    checkKeys(node, known, unknownKeys);
    for (const YAML::Node& port : listOf(node["ports"])) machine.portForwards << portRule(port);
    return machine;
}

// Texts are always quoted: other readers take a bare "no" for false, and 2222:22 for a number.
template<class T> void write(YAML::Emitter& out, const T& value) {
    if constexpr (std::is_enum_v<T>)
        out << word(value).toStdString();
    else if constexpr (std::same_as<T, QString>)
        out << YAML::DoubleQuoted << value.toStdString();
    else
        out << value;
}

} // namespace

BlueprintDocument decodeYAML(const QByteArray& text, VMArchitecture ownArchitecture) {
    if (text.size() > largestFile) refuseSize();
    QStringDecoder decoder(QStringDecoder::Utf8);
    if (const QString decoded = decoder(text); decoder.hasError())
        throw Platform::Error(vexoText("The blueprint isn't UTF-8 text.", "YAML şablonu UTF-8 metni değil."));
    BlueprintDocument document;
    try {
        const std::vector<YAML::Node> documents = YAML::LoadAll(text.toStdString());
        if (documents.empty() || !documents[0].IsMap()) return document;
        if (documents.size() > 1 && isGiven(documents[1]))
            refuse(documents[1].Mark(), vexoText("a file holds one stack", "bir dosyada tek yığın olur"));
        const YAML::Node& root = documents[0];
        read(root["stack"], document.stackName);
        if (const YAML::Node stagger = root["stagger_seconds"]; isGiven(stagger)) {
            bool isNumber = false;
            const qint64 seconds = textOf(stagger).toLongLong(&isNumber);
            if (isNumber)
                document.staggerSeconds = seconds;
            else // the usual pause does
                document.unknownKeys << "stagger_seconds: " + startOf(stagger);
        }
        checkKeys(root, {"stack", "stagger_seconds", "vms"}, document.unknownKeys);
        qint64 size = 0; // as written out: an alias repeats for each machine what the file holds once
        for (const YAML::Node& node : listOf(root["vms"])) {
            const VMMachineSpec machine = machineOf(node, ownArchitecture, document.unknownKeys);
            size += machine.name.size() + machine.sshUsername.size() + machine.portForwards.size() * 7;
            if (size > largestFile) refuseSize();
            document.vms << machine;
        }
    } catch (const YAML::Exception& error) {
        refuse(error.mark, QString::fromStdString(error.msg));
    }
    return document;
}

QByteArray encodeYAML(const QString& stackName, qint64 staggerSeconds, const QList<VMMachineSpec>& machines) {
    YAML::Emitter out;
    const auto entry = [&](const char* key, const auto& value) {
        write(out << YAML::Key << key << YAML::Value, value);
    };
    out << YAML::BeginMap;
    entry("stack", stackName);
    entry("stagger_seconds", staggerSeconds);
    out << YAML::Key << "vms" << YAML::Value << YAML::BeginSeq;
    for (const VMMachineSpec& machine : machines) {
        out << YAML::BeginMap;
        entry("name", machine.name);
        entry("os", machine.guestOS);
        machineKeys(machine, entry);
        out << YAML::Key << "ports" << YAML::Value << YAML::Flow << YAML::BeginSeq;
        for (const VMPortForwardRule& rule : machine.portForwards) // an import would switch on what is off
            if (rule.enabled && rule.hostPort && rule.guestPort)
                write(out, QStringLiteral("%1:%2").arg(rule.hostPort).arg(rule.guestPort));
        out << YAML::EndSeq << YAML::EndMap;
    }
    out << YAML::EndSeq << YAML::EndMap;
    return QByteArray(out.c_str()) + '\n';
}

} // namespace VMBlueprintCodec
