// What changes about a machine while it runs.
#include "VexoVM/Controller/Studio.h"

QCoro::Task<QString> VMStudioViewModel::Private::resizeDisplay(QUuid id, qint64 width, qint64 height) {
    const QString size =
        co_await studio.engine(id).reconfigureLiveDisplay(id, width, height, isShownHiDPI(studio.requireMachine(id)));
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        machine.displayWidth = width;
        machine.displayHeight = height;
    });
    co_return size;
}

Operation VMStudioViewModel::fitLiveDisplayToWindow(QUuid id, QSizeF viewSize) {
    const auto fit = [](double points, qint64 least, qint64 most) {
        return qBound(least, qRound64(points), most) / 2 * 2;
    };
    const QString size =
        co_await m->resizeDisplay(id, fit(viewSize.width(), 800, 3840), fit(viewSize.height(), 600, 2400));
    const QString name = requireMachine(id).name;
    co_return {
        vexoText("Fitted '{0}' display to window ({1}).", "'{0}' ekranı pencereye sığdırıldı ({1}).", {name, size})};
}

Operation VMStudioViewModel::applyLiveDisplayResolution(QUuid id, VMDisplayPreset preset) {
    const QString size = co_await m->resizeDisplay(id, preset.width, preset.height);
    co_return {vexoText("Display resized live to {0} without rebooting.",
                        "Ekran yeniden başlatmadan canlı olarak {0} boyutuna alındı.", {size})};
}

Operation VMStudioViewModel::applyLiveMemoryBalloon(QUuid id, qint64 targetMB) {
    const QString applied = QString::number(co_await engine(id).setLiveMemoryBalloon(id, targetMB));
    m->sinceReclaim.start(); // which would undo it at once
    const QString name = requireMachine(id).name;
    co_return {vexoText("Live RAM Balloon updated for '{0}': {1} MB target.",
                        "'{0}' canlı RAM Balloon hedefi güncellendi: {1} MB.", {name, applied})};
}
