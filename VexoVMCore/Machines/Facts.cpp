/*
 * Holds the fixed texts and numbers behind the enumerations of a machine's settings and states.
 * Each facts overload is chosen by the type of its argument and uses the value as an index into
 * its own table, so rows and cases must be added, removed and moved together, and the argument
 * must be a case that has a row. The tables are built on the first call and stay until the program
 * ends, so callers can hold on to the references. Presets are plain lists instead, and
 * smartGuardInterval searches its table backwards, from minutes to a case.
 */
#include "VexoVMCore/Machines/VMArchitecture.h"
#include "VexoVMCore/Machines/VMClosingBehavior.h"
#include "VexoVMCore/Machines/VMDisplayPreset.h"
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMHardware.h"
#include "VexoVMCore/Machines/VMNetworkConditionProfile.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include "VexoVMCore/Machines/VMSmartGuardInterval.h"
#include "VexoVMCore/Machines/VMTorBridgeMode.h"
#include <QStringList>

// One row a case, in the order of the enumeration.
using namespace Qt::StringLiterals;

const VMArchitectureFacts& facts(VMArchitecture architecture) {
    // The first two texts are the same in each row, as these names need no translation.
    static const VMArchitectureFacts rows[] = {
        {u"ARM64 (QEMU)"_s, u"ARM64 (QEMU)"_s, u"ARM64"_s},
        {u"Intel x86_64 (QEMU)"_s, u"Intel x86_64 (QEMU)"_s, u"x86_64"_s},
    };
    return rows[int(architecture)];
}

const VMGuestOSFacts& facts(VMGuestOS guestOS) {
    using enum VMArchitecture;
    // Columns are matched by position alone. The three numbers in a row share a kind, so swapping
    // two of them would still compile. Android is the one row that ends in x86_64QEMU; the others
    // end in arm64Native.
    static const VMGuestOSFacts rows[] = {
        {u"macOS (Apple Silicon)"_s, u"macOS"_s, u"apple.logo"_s, 4, 6, 80, u"admin"_s, {u"SSH"_s}, arm64Native},
        {u"Linux (ARM64 / x86_64)"_s, u"Linux"_s, u"terminal.fill"_s, 4, 4, 32, u"ubuntu"_s, {u"SSH"_s}, arm64Native},
        {u"Windows 11 / 10 / Server"_s,
         u"Windows"_s,
         u"square.grid.2x2.fill"_s,
         4,
         6,
         64,
         u"Administrator"_s,
         {u"Windows RDP"_s},
         arm64Native},
        {u"BSD & Unix (FreeBSD / OpenBSD)"_s,
         u"BSD"_s,
         u"flame.fill"_s,
         2,
         2,
         24,
         u"freebsd"_s,
         {u"SSH"_s},
         arm64Native},
        {u"Android / Bliss OS"_s, u"Android"_s, u"iphone.gen3"_s, 4, 4, 32, u"root"_s, {u"Android ADB"_s}, x86_64QEMU},
        {u"Appliance & Retro OS"_s, u"Other"_s, u"cpu.fill"_s, 2, 2, 16, u"root"_s, {u"SSH"_s}, arm64Native},
    };
    return rows[int(guestOS)];
}

const VMHardwareFacts& facts(VMBootMode mode) {
    // English comes first and Turkish second, here and in the other tables with two languages.
    // Swapped texts would compile just as well, since both are strings.
    static const VMHardwareFacts rows[] = {
        {u"UEFI (Standard ISO / OS)"_s, u"UEFI (Standart ISO / OS)"_s},
        {u"Apple macOS Bootloader"_s, u"Apple macOS Önyükleyici"_s},
        {u"Direct Linux Kernel + Initrd"_s, u"Doğrudan Linux Kernel + Initrd"_s},
        {u"Legacy BIOS (QEMU SeaBIOS · DOS / Win7)"_s, u"Eski BIOS (QEMU SeaBIOS · DOS / Win7)"_s},
        {u"BIOS"_s, u"BIOS"_s},
    };
    return rows[int(mode)];
}

const VMHardwareFacts& facts(VMNetworkMode mode) {
    // The same row type as for boot modes, buses and disk profiles; just the argument's type keeps
    // these tables apart, so a bare number can't stand in for the case.
    static const VMHardwareFacts rows[] = {
        {u"Shared NAT"_s, u"Paylaşımlı NAT"_s},
        {u"Bridged LAN"_s, u"Köprülenmiş LAN"_s},
        {u"Offline / Air-Gapped"_s, u"Çevrimdışı İzole"_s},
    };
    return rows[int(mode)];
}

const VMHardwareFacts& facts(VMStorageBusType bus) {
    static const VMHardwareFacts rows[] = {
        {u"VirtIO Block (Recommended for Linux)"_s, u"VirtIO Block (Linux İçin Önerilen)"_s},
        {u"NVMe Express 1.1b (Windows Inbox)"_s, u"NVMe Express 1.1b (Windows Yerleşik)"_s},
        {u"SATA (Windows Inbox)"_s, u"SATA (Windows Yerleşik)"_s},
    };
    return rows[int(bus)];
}

const VMHardwareFacts& facts(VMDiskIOProfile profile) {
    // By their texts the rows go from the most careful with data to the fastest, so a new profile
    // belongs at its place in the enumeration and not simply at the end.
    static const VMHardwareFacts rows[] = {
        {u"Safe (Crash-Safe Full Sync)"_s, u"Güvenli (Tam Disk Senkronu)"_s},
        {u"Balanced (Host Cache + Fsync)"_s, u"Dengeli (Önbellek + Fsync)"_s},
        {u"Turbo (Max IOPS / Ephemeral)"_s, u"Turbo (Maksimum IOPS)"_s},
    };
    return rows[int(profile)];
}

const QList<VMDisplayPreset>& VMDisplayPreset::allPresets() {
    // Sorted by width and then by height. Each size is written twice, in the text and as numbers,
    // and nothing compares the two, so change them together.
    static const QList<VMDisplayPreset> presets{
        {u"hd1610"_s, u"1280 × 800 (Compact)"_s, 1280, 800},
        {u"wxga"_s, u"1440 × 900 (WXGA+)"_s, 1440, 900},
        {u"fhd"_s, u"1920 × 1080 (Full HD 16:9)"_s, 1920, 1080},
        {u"wuxga"_s, u"1920 × 1200 (16:10 Pro)"_s, 1920, 1200},
        {u"qhd"_s, u"2560 × 1440 (2K QHD)"_s, 2560, 1440},
        {u"wqxga"_s, u"2560 × 1600 (Retina 16:10)"_s, 2560, 1600},
        {u"mbp14"_s, u"3024 × 1964 (3K)"_s, 3024, 1964},
        {u"uhd4k"_s, u"3840 × 2160 (4K UHD)"_s, 3840, 2160},
    };
    return presets;
}

const VMNetworkConditionFacts& facts(VMNetworkConditionProfile profile) {
    // The numbers restate the text in other units: bytes per second, and half of the milliseconds.
    // 50 Mbps is 50,000,000 / 8 = 6,250,000, and 16 ms becomes 8. Halves are rounded down, so 45
    // ms becomes 22. In the unlimited row both are 0, which stands for no limit and not for a
    // speed of nothing.
    static const VMNetworkConditionFacts rows[] = {
        {u"Unlimited (Full Speed)"_s, u"Sınırsız (Tam Hız)"_s, u"1 Gbps+"_s, 0, 0},
        {u"Fast Wi-Fi"_s, u"Hızlı Wi-Fi"_s, u"50 Mbps · 16ms"_s, 6'250'000, 8},
        {u"Mobile 4G / LTE"_s, u"Mobil 4G / LTE"_s, u"15 Mbps · 45ms"_s, 1'875'000, 22},
        {u"Slow 3G"_s, u"Yavaş 3G"_s, u"1.6 Mbps · 200ms"_s, 200'000, 100},
        {u"Flaky Edge / 2G"_s, u"Zayıf Edge / 2G"_s, u"256 Kbps · 450ms"_s, 32'000, 225},
        {u"Satellite Link"_s, u"Uydu Bağlantısı"_s, u"5 Mbps · 600ms"_s, 625'000, 300},
    };
    return rows[int(profile)];
}

const VMSmartGuardFacts& facts(VMSmartGuardInterval interval) {
    // The number is the interval in minutes, so 24 hours are 1440, and 0 means off. No two rows
    // may share a number, or smartGuardInterval would find just the first of them.
    static const VMSmartGuardFacts rows[] = {
        {u"Off (Manual Only)"_s, u"Kapalı (Yalnızca Manuel)"_s, 0},
        {u"Every 1 Hour"_s, u"Her 1 Saatte Bir"_s, 60},
        {u"Every 6 Hours"_s, u"Her 6 Saatte Bir"_s, 360},
        {u"Every 24 Hours"_s, u"Her 24 Saatte Bir"_s, 1440},
    };
    return rows[int(interval)];
}

// The way back from minutes to a case, for exact matches only: 360 gives every6Hours and 0 gives
// off, while 90 or a negative number gives nothing.
std::optional<VMSmartGuardInterval> smartGuardInterval(qint64 minutes) {
    using enum VMSmartGuardInterval;
    // The cases are listed by hand, so a new interval must be added here as well as to the table,
    // or its minutes would not be recognized.
    for (const auto interval : {off, hourly, every6Hours, daily})
        if (facts(interval).minutes == minutes) return interval;
    return {};
}

const VMClosingFacts& facts(VMConsoleCloseBehavior behavior) {
    // For closing one console. The same number means something else in the table for quitting
    // below: row 2 keeps the machine running here, but shuts all of them down there.
    static const VMClosingFacts rows[] = {
        {u"Always Ask (Hibernate?)"_s, u"Her Zaman Sor (Hazırda bekletilsin mi?)"_s},
        {u"Hibernate Automatically (Save RAM)"_s, u"Otomatik Hazırda Beklet (RAM Kaydet)"_s},
        {u"Keep Running in Background"_s, u"Arka Planda Çalışmaya Devam Et"_s},
        {u"Graceful Shut Down"_s, u"Düzenli Kapat (Shut Down)"_s},
    };
    return rows[int(behavior)];
}

const VMClosingFacts& facts(VMAppQuitBehavior behavior) {
    // One row fewer than for a console, since none of these leaves machines running in the
    // background.
    static const VMClosingFacts rows[] = {
        {u"Ask if VMs Are Running (Hibernate?)"_s, u"Çalışan VM Varsa Sor (Hazırda bekletilsin mi?)"_s},
        {u"Hibernate All & Quit"_s, u"Hepsini Hazırda Beklet ve Çık"_s},
        {u"Shut Down All & Quit"_s, u"Hepsini Kapat ve Çık"_s},
    };
    return rows[int(behavior)];
}

const VMTorBridgeFacts& facts(VMTorBridgeMode mode) {
    // The last row names no kind of bridge of its own but stands for lines that are supplied by
    // hand.
    static const VMTorBridgeFacts rows[] = {
        {u"Direct Tor Relays (Standard)"_s, u"Doğrudan Tor Röleleri (Standart)"_s},
        {u"obfs4 Bridge (Censorship Bypass)"_s, u"obfs4 Köprüsü (Sansür Aşma)"_s},
        {u"Snowflake Bridge (WebRTC)"_s, u"Snowflake Köprüsü (WebRTC)"_s},
        {u"Custom Bridge Lines"_s, u"Özel Köprü Satırları"_s},
    };
    return rows[int(mode)];
}

const QList<VMTorExitCountry>& VMTorExitCountry::presets() {
    // No enumeration stands behind this list, so its order is not tied to one. Apart from the
    // automatic choice, which comes first, each entry begins with a country's two-letter code in
    // lower case.
    static const QList<VMTorExitCountry> presets{
        {u""_s, u"Auto (Fastest Circuit)"_s, u"Otomatik (En Hızlı Rota)"_s},
        {u"de"_s, u"Germany (DE)"_s, u"Almanya (DE)"_s},
        {u"nl"_s, u"Netherlands (NL)"_s, u"Hollanda (NL)"_s},
        {u"ch"_s, u"Switzerland (CH)"_s, u"İsviçre (CH)"_s},
        {u"us"_s, u"United States (US)"_s, u"ABD (US)"_s},
        {u"gb"_s, u"United Kingdom (GB)"_s, u"Birleşik Krallık (GB)"_s},
        {u"fr"_s, u"France (FR)"_s, u"Fransa (FR)"_s},
        {u"se"_s, u"Sweden (SE)"_s, u"İsveç (SE)"_s},
        {u"fi"_s, u"Finland (FI)"_s, u"Finlandiya (FI)"_s},
        {u"jp"_s, u"Japan (JP)"_s, u"Japonya (JP)"_s},
    };
    return presets;
}

const VMRunStateFacts& facts(VMRunState state) {
    // The four flags are told apart by position alone, so check the order of the fields before
    // changing one. The first and the last differ just for a hibernated machine, which has only
    // the last. Stopped and Error have none, Running and Paused have all four. Starting lacks the
    // second, Stopping the third, and saving and installing lack both.
    static const VMRunStateFacts rows[] = {
        {u"Stopped"_s, u"Durduruldu"_s, false, false, false, false},
        {u"Hibernated (RAM Saved)"_s, u"Hazırda Bekliyor (RAM Kayıtlı)"_s, false, false, false, true},
        {u"Starting"_s, u"Başlatılıyor"_s, true, false, true, true},
        {u"Running"_s, u"Çalışıyor"_s, true, true, true, true},
        {u"Paused"_s, u"Duraklatıldı"_s, true, true, true, true},
        {u"Saving RAM State…"_s, u"RAM Durumu Kaydediliyor…"_s, true, false, false, true},
        {u"Stopping"_s, u"Kapatılıyor"_s, true, true, false, true},
        {u"Installing"_s, u"Kuruluyor"_s, true, false, false, true},
        {u"Error"_s, u"Hata"_s, false, false, false, false},
    };
    return rows[int(state)];
}
