/*
 * Checks a plug-in's manifest before it is installed, and derives from it the digest that trust is
 * compared by and the text that shows what it can run. check() goes through the fields in order
 * and throws at the first that doesn't hold. The placeholder check works on commandsText(), so the
 * text that a person reads is also the text that gets checked.
 */
#include "VexoVMCore/Plugins/VMPluginManifest.h"
#include "Platform/Security/Hash.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Plugins/VMPluginPlaceholders.h"

QString pluginText(const QString& en, const QString& tr) {
    return VexoLocalizationStore::shared().resolveForeign(en, tr, VexoLanguage::current());
}

QString VMPluginConfigField::label() const { return labelEN.isEmpty() ? key : pluginText(labelEN, labelTR); }

static void demand(bool holds, const QString& en, const QString& tr, const VexoTextValues& values = {}) {
    if (!holds) throw Platform::Error(vexoText(en, tr, values));
}

static void checkPlaceholders(const VMPluginManifest& manifest) {
    // Grows with each setting, so a key that is used twice is found as already known.
    QStringList known = VMPluginPlaceholders::ofMachines, secret;
    for (const VMPluginConfigField& field : manifest.configFields) {
        // \z rather than $, which would let a newline at the end through.
        static const QRegularExpression word(QStringLiteral(R"(\A\w+\z)"));
        const QString name = "config." + field.key;
        demand(word.match(field.key).hasMatch() && !known.contains(name),
               "The setting '{0}' needs a key of its own, of letters, digits and underscores.",
               "'{0}' ayarının harf, rakam ve alt çizgiden oluşan kendi anahtarı olmalı.", {field.key});
        known << name;
        if (field.kind == VMPluginConfigField::Kind::secret) secret << name;
    }
    for (const QString& name : VMPluginPlaceholders::namesIn(manifest.commandsText()))
        demand(known.contains(name), "Unknown placeholder {{{0}}}.", "Bilinmeyen yer tutucu {{{0}}}.", {name});
    if (!manifest.hostCommand) return;
    demand(!manifest.hostCommand->program.isEmpty() &&
               VMPluginPlaceholders::namesIn(manifest.hostCommand->program).isEmpty(),
           "The host command needs a program, named without placeholders.",
           "Ana makine komutu, yer tutucusuz bir program adı gerektirir.");
    // The arguments are visible to other users in the process list, so only the environment may
    // name a secret.
    for (const QString& name : VMPluginPlaceholders::namesIn(manifest.hostCommand->arguments.join(u'\n')))
        demand(!secret.contains(name),
               "Everyone on this computer can read a program's arguments: pass {{{0}}} in its environment.",
               "Bu bilgisayardaki herkes program argümanlarını okuyabilir: {{{0}}} değerini ortamda verin.", {name});
}

void VMPluginManifest::check() const {
    // The first character must be a letter or digit, which rules out "..", hidden folders and
    // names that look like options. Names that begin like the state file are refused in any letter
    // case, because that file and its damaged copies lie in the same folder.
    static const QRegularExpression plain(QStringLiteral(R"(\A[A-Za-z0-9][A-Za-z0-9._-]{0,63}\z)"));
    demand(plain.match(id).hasMatch() && !id.startsWith(QStringLiteral("plugins-state.json"), Qt::CaseInsensitive),
           "A plugin ID is a plain folder name: up to 64 letters, digits, dots, dashes and underscores.",
           "Eklenti kimliği düz bir klasör adıdır: en çok 64 harf, rakam, nokta, tire ve alt çizgi.");
    demand(!name.trimmed().isEmpty() && name.size() <= 100 && !name.contains(u'\n'),
           "A plugin needs a name of one short line.", "Eklentinin tek satırlık kısa bir adı olmalı.");
    QSet<quint16> ports;
    for (const VMPluginPortSpec& port : portForwards) {
        // A guest port of 0 is allowed, a host port of 0 is not.
        demand(port.hostPort != 0 && !ports.contains(port.hostPort), "Each port needs a host port of its own.",
               "Her portun kendi ana makine portu olmalı.");
        ports << port.hostPort;
    }
    for (const VMPluginGuestAction& action : guestActions)
        demand(!action.titleEN.trimmed().isEmpty(), "Each guest action needs a title.",
               "Her misafir eyleminin bir başlığı olmalı.");
    checkPlaceholders(*this);
}

// Taken over the JSON as it is written. Whatever alters that output for an unchanged manifest also
// breaks its match with a stored trustedDigest or catalogDigest.
QString VMPluginManifest::digest() const { return Platform::Security::Sha256::hex(Json::write(*this)); }

QString VMPluginManifest::summary() const { return pluginText(summaryEN, summaryTR); }

QList<VMPluginPortSpec> VMPluginManifest::forwardedPorts() const {
    QList<VMPluginPortSpec> ports = portForwards;
    // Without a guest port the service answers on the host itself, and there is nothing to
    // forward.
    ports.removeIf([](const VMPluginPortSpec& port) { return port.guestPort == 0; });
    return ports;
}

// What is left out here escapes both the reader and the placeholder check. The words are quoted,
// so that an argument with spaces still shows as one.
QString VMPluginManifest::commandsText() const {
    QStringList lines;
    if (hostCommand) {
        QStringList words;
        // A QMap goes by its keys' order, so the same manifest gives the same text.
        for (const auto& [key, value] : hostCommand->environment.asKeyValueRange())
            words << shellQuoted(key) + u'=' + shellQuoted(value);
        for (const QString& word : QStringList{hostCommand->program} + hostCommand->arguments)
            words << shellQuoted(word);
        lines << vexoText("On this computer:", "Bu bilgisayarda:") << words.join(u' ');
    }
    for (const VMPluginGuestAction& action : guestActions) {
        lines << vexoText("In the guest", "Misafirde") + " (" + pluginText(action.titleEN, action.titleTR) +
                     (action.asRoot ? ", root):" : "):");
        if (!action.aptPackages.isEmpty()) lines << "apt-get install " + action.aptPackages.join(u' ');
        lines << action.commands;
    }
    // A preset is part of what runs.
    for (const VMPluginConfigField& field : configFields)
        if (!field.defaultValue.isEmpty()) lines << "config." + field.key + " = " + field.defaultValue;
    return lines.join(u'\n');
}
