/*
 * Lists the image downloads, one row for each job, with a badge, figures, a progress bar and the
 * buttons that suit its state. The helpers derive all of this from the job's flags on each pass
 * and keep no state of their own. Buttons act through the images object: they pass the job's id to
 * the downloader, or open the wizard for a completed job. With no jobs the card is an empty view.
 */
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Images/VMTemplatesCatalogView.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;
using namespace VexoGlassTokens;

// The order of the tests decides when several flags are set: completed comes before cancelled,
// then failed, then paused. A job with both an error and the paused flag thus shows as failed. A
// job with none of these gets no badge.
static View downloadState(const VMDownloadJob& job) {
    if (job.isCompleted) return VexoBadge(vexoText("DONE", "TAMAM"), success);
    if (job.isCancelled) return VexoBadge(vexoText("CANCELLED", "İPTAL EDİLDİ"), textSecondary);
    if (job.errorMessage) return VexoBadge(vexoText("FAILED", "BAŞARISIZ"), danger);
    if (job.isPaused) return VexoBadge(vexoText("PAUSED", "DURAKLATILDI"), warning);
    return {};
}

static QString downloadFigures(const VMDownloadJob& job) {
    using namespace VexoByteFormatter;
    QStringList figures{QFileInfo(job.destinationPath).fileName()};
    // A cancelled job shows its file name alone, without amounts or speed.
    if (job.isCancelled) return figures.first();
    // The total is added only while the job is unfinished and the total is above 0, as it may not
    // be known yet. With 5 of 20 MB written the row shows both amounts; without a total, or once
    // completed, it shows just the amount written.
    const bool isPartOfKnown = job.totalBytes > 0 && !job.isCompleted;
    figures << format(job.bytesWritten) + (isPartOfKnown ? " / " + format(job.totalBytes) : QString());
    if (job.speedBytesPerSec > 0) figures << formatRate(job.speedBytesPerSec);
    return figures.join(" · ");
}

// A cancelled job has no buttons and a completed one only leads to the wizard. Any other job, a
// failed one included, gets Cancel and either Pause or Resume, as isInProgress() decides.
static View downloadButtons(VMStudioImages& images, const VMDownloadJob& job) {
    if (job.isCancelled) return {};
    const QColor& accent = VMVisualStyle::accent();
    if (job.isCompleted)
        return VexoTintedButton(vexoText("Create VM", "VM Oluştur"), "plus", accent,
                                [&images, job] { images.presentWizardFor(job); });
    // The command is a pointer to a member function of the downloader that takes a job's id. The
    // id is captured by value because the job reference need not last until the click.
    const auto button = [&](const QString& title, const QString& symbol, const QColor& color, auto command) {
        return VexoTintedButton(title, symbol, color,
                                [&images, command, id = job.id] { (images.downloader.*command)(id); });
    };
    return Row(8,
               {
                   job.isInProgress()
                       ? button(vexoText("Pause", "Duraklat"), "pause.fill", warning, &VMImageDownloaderService::pause)
                       : button(vexoText("Resume", "Sürdür"), "play.fill", accent, &VMImageDownloaderService::resume),
                   button(vexoText("Cancel", "Vazgeç"), "xmark", danger, &VMImageDownloaderService::cancel),
               });
}

static View downloadRow(VMStudioImages& images, const VMDownloadJob& job) {
    const View name =
        Column(3, Leading,
               {
                   Row(8, {Text(job.title).font(12.5, QFont::DemiBold).foreground(textPrimary).lineLimit(1),
                           downloadState(job)}),
                   VexoCaption(downloadFigures(job)).monospacedDigits(),
               });
    // A failed job keeps its progress bar, with the error below it; only completed and cancelled
    // jobs lose the bar.
    return VexoWell(
        Column(7, Leading,
               {
                   VexoSpread(name, downloadButtons(images, job)),
                   when(!job.isCompleted && !job.isCancelled, [&] { return ProgressBar(job.fractionCompleted()); }),
                   when(job.errorMessage.has_value(), [&] { return VexoNotice(*job.errorMessage, danger); }),
               }));
}

View VMDownloadJobsCard(VMStudioViewModel& studio) {
    return Component([&studio] {
        VMStudioImages& images = studio.images();
        if (images.downloadJobs->isEmpty()) return View();
        const auto row = [&](const VMDownloadJob& job) { return downloadRow(images, job); };
        return VexoTitledCard({.title = vexoText("Downloads", "İndirmeler"),
                               .symbol = "arrow.down.circle.fill",
                               .subtitle = studio.settings->imagesCacheDirectory},
                              each(*images.downloadJobs, &VMDownloadJob::id, row));
    });
}
