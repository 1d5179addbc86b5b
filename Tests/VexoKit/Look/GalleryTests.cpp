#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoKit/Look/Gallery.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoLanguage.h"

// With VEXO_GALLERY=FOLDER the pictures are kept there, to be looked at; with VEXO_GALLERY=window (and a display) it is
// shown to be used.
TEST(Gallery, ShowsEveryComponentInBothDirectionsWideAndNarrow) {
    installVexoLook(VexoProductPalette::deepCobalt);
    const QString target = qEnvironmentVariable("VEXO_GALLERY");
    if (target == "window") {
        UI::Root window(gallery());
        window.resize(1000, 800);
        window.show();
        while (window.isVisible()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return;
    }
    const std::pair<VexoLanguage, QSize> cases[] = {
        {VexoLanguage::en, {960, 900}}, {VexoLanguage::tr, {480, 1500}}, {VexoLanguage::ar, {960, 900}}};
    for (const auto& [language, size] : cases) {
        VexoLanguage::setCurrent(language);
        QCoreApplication::processEvents();
        Screen screen(gallery(), size);
        const QString file = target.isEmpty() ? QString() : QString("%1/%2.png").arg(target, language.rawValue());
        EXPECT_FALSE(screen.picture(file).isNull());
    }
}
