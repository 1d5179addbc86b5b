// What changes about a machine while it runs.
#include "VexoVM/Controller/Studio.h"

QCoro::Task<std::optional<QString>> VMStudioViewModel::Private::resizeDisplay(QUuid id, qint64 width, qint64 height) {
    const auto alive = lifetime.token();
    studio.errorBanner = std::nullopt;
    const auto machine = studio.machine(id);
    if (!machine) co_return std::nullopt;
    try {
        const QString size =
            co_await studio.runtimeController.reconfigureLiveDisplay(id, width, height, isShownHiDPI(*machine));
        if (!alive) co_return std::nullopt;
        studio.updateMachine(id, [&](VMMachineSpec& machine) {
            machine.displayWidth = width;
            machine.displayHeight = height;
        });
        co_return size;
    } catch (const std::exception& error) {
        if (alive) studio.errorBanner = Platform::errorText(error);
        co_return std::nullopt;
    }
}

QCoro::Task<std::optional<QString>> VMStudioViewModel::fitLiveDisplayToWindow(QUuid id, QSizeF viewSize) {
    const auto alive = m->lifetime.token();
    const auto fit = [](double points, qint64 least, qint64 most) {
        return qBound(least, qRound64(points), most) / 2 * 2;
    };
    const std::optional<QString> size =
        co_await m->resizeDisplay(id, fit(viewSize.width(), 800, 3840), fit(viewSize.height(), 600, 2400));
    const auto machine = alive && size ? this->machine(id) : std::nullopt;
    if (machine)
        statusBanner = vexoText("Fitted '" + machine->name + "' display to window (" + *size + ").",
                                "'" + machine->name + "' ekranı pencereye sığdırıldı (" + *size + ").");
    co_return size;
}

QCoro::Task<> VMStudioViewModel::applyLiveDisplayResolution(QUuid id, VMDisplayPreset preset) {
    const auto alive = m->lifetime.token();
    const std::optional<QString> size = co_await m->resizeDisplay(id, preset.width, preset.height);
    if (alive && size)
        statusBanner = vexoText("Display resized live to " + *size + " without rebooting.",
                                "Ekran yeniden başlatmadan canlı olarak " + *size + " boyutuna alındı.");
}

QCoro::Task<> VMStudioViewModel::applyLiveMemoryBalloon(QUuid id, qint64 targetMB) {
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    try {
        const QString applied = QString::number(co_await runtimeController.setLiveMemoryBalloon(id, targetMB));
        const auto machine = alive ? this->machine(id) : std::nullopt;
        if (machine)
            statusBanner =
                vexoText("Live RAM Balloon updated for '" + machine->name + "': " + applied + " MB target.",
                         "'" + machine->name + "' canlı RAM Balloon hedefi güncellendi: " + applied + " MB.");
    } catch (const std::exception& error) {
        if (alive) errorBanner = Platform::errorText(error);
    }
}
