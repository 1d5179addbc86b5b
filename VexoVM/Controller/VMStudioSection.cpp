#include "VexoVM/Controller/VMStudioSection.h"
#include "VexoKit/Texts/VexoText.h"

QString title(VMStudioSection section, VexoLanguage language) {
    const auto text = [&](const char* en, const char* tr) { return vexoText(en, tr, {}, language); };
    switch (section) {
    case VMStudioSection::dashboard: return text("Live Dashboard", "Canlı Kokpit");
    case VMStudioSection::machines: return text("Virtual Machines", "Sanal Makineler");
    case VMStudioSection::stacks: return text("Stacks & YAML", "Yığınlar & YAML");
    case VMStudioSection::snapshots: return text("Snapshots & Burner", "Snapshot & Burner");
    case VMStudioSection::portForwards: return text("Port Forwarding", "Port Yönlendirme");
    case VMStudioSection::cloudInitAndDiskLab: return text("Cloud-Init & ISO Lab", "Cloud-Init & ISO Lab");
    case VMStudioSection::plugins: return text("Plugin Store", "Eklenti Mağazası");
    case VMStudioSection::mobileCompanion: return text("Mobile Companion", "Mobil Kokpit");
    case VMStudioSection::templates: return text("OS & Downloads", "OS & İndirme Merkezi");
    case VMStudioSection::hostHardware: return text("Host & Hardware", "Donanım & Ağ");
    case VMStudioSection::settings: return text("Settings & Logs", "Ayarlar & Loglar");
    }
    Q_UNREACHABLE();
}

QString symbolName(VMStudioSection section) {
    switch (section) {
    case VMStudioSection::dashboard: return "gauge.with.dots.needle.67percent";
    case VMStudioSection::machines: return "desktopcomputer";
    case VMStudioSection::stacks: return "square.3.layers.3d.top.filled";
    case VMStudioSection::snapshots: return "camera.on.rectangle.fill";
    case VMStudioSection::portForwards: return "arrow.left.arrow.right.circle.fill";
    case VMStudioSection::cloudInitAndDiskLab: return "wand.and.stars.inverse";
    case VMStudioSection::plugins: return "puzzlepiece.extension.fill";
    case VMStudioSection::mobileCompanion: return "iphone.and.arrow.forward.outward";
    case VMStudioSection::templates: return "square.stack.3d.up.fill";
    case VMStudioSection::hostHardware: return "cpu.fill";
    case VMStudioSection::settings: return "gearshape.fill";
    }
    Q_UNREACHABLE();
}

QString title(VMInspectorTab tab, VexoLanguage language) {
    const auto text = [&](const char* en, const char* tr) { return vexoText(en, tr, {}, language); };
    switch (tab) {
    case VMInspectorTab::computeAndBoot: return text("Compute & Boot", "Donanım & Boot");
    case VMInspectorTab::storageAndDisks: return text("Storage & ISO", "Diskler & ISO");
    case VMInspectorTab::serialConsole: return text("Serial Console", "Seri Konsol (TTY)");
    case VMInspectorTab::guestExec: return text("Guest SSH", "Misafir SSH");
    case VMInspectorTab::networkAndShares: return text("Network & Shares", "Ağ & Klasörler");
    case VMInspectorTab::portForwards: return text("Port Forwards", "Port Yönlendirme");
    }
    Q_UNREACHABLE();
}
