/*
 * Lets a person attach an installer or disk image and says what is still unclear or lacking about
 * it. Drops, library chips and an image downloaded earlier all go through the wizard's
 * attachImage, while the Browse button opens its picker. The form then holds the path, from which
 * the drop card, the questions and the warnings are derived. While no image is attached, the
 * chosen template offers its download instead. The library below lists the images that the studio
 * has cached.
 */
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Wizard/Form/ImageNameHints.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include <QFileInfo>

using namespace UI;
using namespace VexoGlassTokens;

static View dropInvitation() {
    return Group({Text(vexoText("Drop ISO / QCOW2 / VHDX / VMDK / IMG here or click Browse",
                                "ISO / QCOW2 / VHDX / VMDK / IMG sürükleyin veya Seç'e tıklayın"))
                      .font(12, QFont::DemiBold),
                  VexoCaption(vexoText(
                      "ISOs mount as installers; QCOW2 / VHDX / VMDK / VDI / RAW import directly as bootable VM disks.",
                      "ISO kurulum medyası olarak bağlanır; QCOW2 / VHDX / VMDK / VDI / RAW doğrudan önyüklenebilir "
                      "disk olarak aktarılır."))});
}

// Expects an attached image. The badge asks the form whether the image is imported as a disk, so
// it changes with the `.img` switch as well as with the file.
static View chosenImage(const VMCreationFormState& form) {
    const View kind =
        form.bootDiskImportPath()
            ? VexoBadge(vexoText("BOOT DISK IMPORT", "ÖNYÜKLENEBİLİR DİSK"), success, {.size = 8.5})
            : VexoBadge(vexoText("INSTALLER MEDIA", "KURULUM MEDYASI"), VMVisualStyle::accent(), {.size = 8.5});
    // Long names and paths lose their middle, which keeps the end with the file extension
    // readable.
    return Column(3, Leading,
                  {Row(6, {Text(QFileInfo(*form.isoPath).fileName()).font(12, QFont::Bold), kind.fixedSize()}),
                   Text(*form.isoPath).font(10).monospaced().foreground(textSecondary)})
        .lineLimit(1)
        .truncation(Qt::ElideMiddle);
}

// A drag over the card outranks an attached image for fill, border colour and width. The dashes
// depend on the image alone: an empty card stays dashed during a drag, and a filled one stays
// solid.
static Shape dropCardGround(bool isChosen, bool isTargeted) {
    const QColor& accent = VMVisualStyle::accent();
    return Rounded(12)
        .fill(isTargeted ? faded(accent, 0.18) : faded(Qt::white, 0.04))
        .border(isTargeted ? accent
                : isChosen ? faded(accent, 0.55)
                           : borderSubtle,
                Line{.width = isTargeted ? 1.8 : 1, .dashes = isChosen ? QList<double>() : QList<double>{6, 4}});
}

// Shows either the invitation or the attached image, and accepts drops in both states, so a new
// image can be dropped onto an old one.
static View dropCard(VMCreationWizard& wizard) {
    auto& form = wizard.form;
    const bool isChosen = !form.isoPath->isEmpty();
    // The three functions of onDrop belong together: value() would throw if no file were an image,
    // so the first relies on the last to turn such drops away.
    return Row(12, {isChosen ? VexoTile("opticaldisc.fill", VMVisualStyle::accent(), 38)
                             : VexoTile("opticaldisc", textSecondary, 38),
                    Column(3, Leading, {isChosen ? chosenImage(form) : dropInvitation()}).fillWidth(Leading),
                    when(isChosen,
                         [&] {
                             // Detaching goes through the form, which also keeps name hints and
                             // boot loaders of the image; clearing the path alone would leave
                             // those behind.
                             return VexoSymbolButton("xmark.circle.fill", vexoText("Clear image", "İmajı kaldır"),
                                                     textSecondary, [&form] { form.detachInstaller(); });
                         }),
                    VexoButton(vexoText("Browse…", "Seç…"), "folder.fill",
                               [&wizard] { return wizard.pickInstallerImage(); })
                        .fixedSize()})
        .padding(12)
        .background(dropCardGround(isChosen, *form.isDropTargeted))
        .onDrop(
            [&wizard](const QStringList& files) { wizard.attachImage(VMCreationWizard::imageAmong(files).value()); },
            [&form](bool over) { form.isDropTargeted = over; },
            [](const QStringList& files) { return VMCreationWizard::imageAmong(files).has_value(); });
}

// Asks a person when neither source tells the processor. One answer looks selected from the start,
// because the pills show the architecture that the form holds already.
static View processorQuestion(VMCreationWizard& wizard) {
    const auto answer = [&wizard](VMArchitecture processor) {
        // Both answers stand for UEFI. An image whose name calls for a legacy BIOS doesn't lead to
        // this question, as chosenMedia counts that as an answer.
        return VexoSelectablePill(
            {.selected = *wizard.form.architecture == processor},
            [&wizard, processor] { wizard.form.imageIsFor(processor, VMBootMode::efi); }, architectureTag(processor));
    };
    return VexoNotice(vexoText("Neither its name nor its boot loader tells which processor this image is for.",
                               "Bu imajın hangi işlemci için olduğu ne adından ne de önyükleyicisinden anlaşılıyor."),
                      warning,
                      {.trailing = Group({answer(VMArchitecture::x86_64QEMU), answer(VMArchitecture::arm64Native)})});
}

// Writes the field directly; bootDiskImportPath and the badge on the drop card follow from it.
static View bootDiskSwitch(VMCreationFormState& form) {
    return VexoWell(VexoSwitchRow(vexoText("Import `.img` directly as the VM's primary bootable disk (clone)",
                                           "`.img` dosyasını doğrudan önyüklenebilir ana disk olarak içe aktar (klon)"),
                                  form.importAsBootDisk));
}

// Appears when the wizard reports that it lacks the converter. The same command goes into the text
// and to the copy button.
static View conversionWarning(VMCreationWizard& wizard) {
    const QString command = Platform::QEMUPackages::installDiskTool();
    return VexoNotice(vexoText("Converting .qcow2/.vhdx/.vmdk/.vdi requires `qemu-img` (`{0}`).",
                               ".qcow2/.vhdx/.vmdk/.vdi dönüştürmek için `qemu-img` gerekir (`{0}`).", {command}),
                      warning, {.trailing = copyInstallation(wizard, command)});
}

// The sheet hides the studio's news, so a download that was started here shows here how it goes.
static View downloadState(VMCreationWizard& wizard, const VMTemplateItem& item) {
    // The item is captured by value, since the component can run after the caller's reference is
    // gone. The job is looked up inside, so each run sees its present state.
    return Component([&wizard, item] {
        const auto job = wizard.downloadOf(item);
        // The error comes before the test for progress, or a download that failed and stopped
        // would vanish without a word.
        if (job && job->errorMessage) return VexoNotice(*job->errorMessage, danger);
        if (!job || !job->isInProgress()) return View();
        // Digits of equal width in a fixed column keep the bar from changing its length as the
        // byte count grows.
        return Row(10,
                   {ProgressBar(job->fractionCompleted()),
                    VexoCaption(VexoByteFormatter::format(job->bytesWritten)).monospacedDigits().width(64, Trailing)});
    });
}

static View downloadOffer(VMCreationWizard& wizard, const VMTemplateItem& item) {
    const QColor& accent = VMVisualStyle::accent();
    const auto image = wizard.libraryImage(item);
    // Dereferences the optional, so it may run only when there is a library image; that is why the
    // button is passed to when() as a function and not built beforehand.
    const auto attach = [&] {
        return VexoTintedButton(vexoText("Use the Downloaded One", "İndirileni Kullan"), "checkmark.circle.fill",
                                success, [&wizard, path = *image] { wizard.attachImage(path); });
    };
    const auto download = [&] {
        return VexoTintedButton(vexoText("Download ISO In-App", "ISO'yu İndir"), "arrow.down.circle.fill", accent,
                                [&wizard, item] { wizard.download(item); });
    };
    // Using and downloading exclude each other. A cached image gives the first button, a direct
    // address without a cached image gives the second, and with neither only the official page
    // remains.
    const View buttons = Group({when(image.has_value(), attach), when(item.directISOURL && !image, download),
                                VexoTintedButton(vexoText("Official Page", "Resmi Sayfa"), "safari", accent,
                                                 [&wizard, item] { wizard.openOfficialPage(item); })});
    return Group({VexoNotice(vexoText("Need an image for {0}?", "{0} için imajınız yok mu?", {item.name}), accent,
                             {.symbol = "icloud.and.arrow.down", .trailing = buttons}),
                  downloadState(wizard, item)});
}

// Decides which notices and questions go with the current image. Their conditions are independent,
// so several can show at once, for example the `.img` switch above the question about the
// processor.
static View chosenMedia(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        const auto hints = ImageNameHints::of(*form.isoPath);
        // A name that calls for a legacy BIOS settles the processor too, since that firmware
        // belongs to x86_64 here.
        const bool isToldProcessor = hints.architecture || hints.needsLegacyBIOS;
        // An `.img` can be an installer or a disk, and the test ignores case, so `disk.IMG`
        // counts. If its boot loaders show an installed system, there is nothing to choose and the
        // switch is left out.
        const bool isEither = form.isoPath->endsWith(".img", Qt::CaseInsensitive) && !form.startsOnlyAsDisk();
        // Once an image is attached, the template's download offer goes away; detaching it brings
        // the offer back if a template is still selected.
        const auto item = form.isoPath->isEmpty() ? form.selectedTemplate() : std::nullopt;
        // A refused image leaves its reason in whyNotAttached, shown right under the drop card.
        // The processor is asked about only if the wizard finds nothing to start and the name
        // doesn't tell.
        return Group(
            {dropCard(wizard),
             when(!wizard.whyNotAttached->isEmpty(), [&] { return VexoNotice(*wizard.whyNotAttached, warning); }),
             when(isEither, [&] { return bootDiskSwitch(form); }),
             when(wizard.lacksConverter(), [&] { return conversionWarning(wizard); }),
             when(wizard.startsNothing() && !isToldProcessor, [&] { return processorQuestion(wizard); }),
             when(item.has_value(), [&] { return downloadOffer(wizard, *item); })});
    });
}

// Marks the image by comparing whole paths, so a copy with the same file name in another folder
// isn't marked.
static View libraryChip(VMCreationWizard& wizard, const CachedImageEntry& image) {
    const bool selected = *wizard.form.isoPath == image.path;
    // The path is copied into the action, which then doesn't depend on the library entry staying
    // where it is.
    return VexoSelectableCard(
        {.selected = selected, .padding = 7}, [&wizard, path = image.path] { wizard.attachImage(path); },
        Row(6, {selected ? Symbol("checkmark.circle.fill").foreground(success)
                         : Symbol("opticaldisc").foreground(VMVisualStyle::accent()),
                Text(QFileInfo(image.path).fileName()).weight(QFont::DemiBold),
                Text(VexoByteFormatter::format(image.sizeBytes)).font(9.5).monospaced().foreground(textSecondary)})
            .font(11)
            .padding(2, 0));
}

static View imageLibrary(VMCreationWizard& wizard) {
    return Component([&wizard] {
        // Taken by reference and read in place; an empty library hides the field along with its
        // title.
        const auto& images = *wizard.studio.images().cachedImages;
        if (images.isEmpty()) return View();
        // Rows are told apart by the id of the entry, so two images with the same file name remain
        // separate chips.
        const View chips = LazyRow(8, rowsOf(images, &CachedImageEntry::id, [&wizard](const CachedImageEntry& image) {
                                       return libraryChip(wizard, image);
                                   }));
        return VexoField(vexoText("Local Image Library (1-Click Attach)", "Yerel İmaj Kütüphanesi (Tek Tıkla Ekle)"),
                         Scroll({.axes = Qt::Horizontal}, chips.padding({.bottom = 10})).fixedSize(false, true));
    });
}

// The attached image and the library are separate components, so the library stays in view whether
// or not an image is attached.
View installerMediaSection(VMCreationWizard& wizard) {
    return wizardSection(
        {.title = vexoText("Installer Image (ISO)", "Kurulum İmajı (ISO)"),
         .subtitle = vexoText("Drag & drop an .iso / .img file here, pick from your local cache, or browse your files.",
                              "Bir .iso / .img dosyasını buraya sürükleyip bırakın, yerel kütüphaneden seçin veya "
                              "dosyalarınızdan açın.")},
        {chosenMedia(wizard), imageLibrary(wizard)});
}
