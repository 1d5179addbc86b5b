#include "Platform/Foundation/Terminal.h"
#include "VexoKit/Look/ApplicationIcon.h"
#include <QDir>

// Writes the application's icon, in the sizes that desktops look for, below a folder such as share/icons/hicolor.
int main(int argc, char** argv) {
    if (argc != 2) return Platform::Terminal::complain("usage: icon FOLDER"), 2;
    for (const int side : {16, 24, 32, 48, 64, 128, 256, 512}) {
        const QString folder = QStringLiteral("%1/%2x%2/apps").arg(QString::fromLocal8Bit(argv[1])).arg(side);
        const QString file = folder + "/VexoVM.png";
        if (!QDir().mkpath(folder) ||
            !applicationIcon(VexoAppIdentity::vexoVM, VexoProductPalette::deepCobalt, side).save(file))
            return Platform::Terminal::complain("can't write " + file), 1;
    }
}
