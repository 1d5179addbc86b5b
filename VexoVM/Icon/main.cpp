#include "VexoKit/Look/ApplicationIcon.h"
#include <QDir>
#include <cstdio>

// Writes the application's icon, in the sizes that desktops look for, below a folder such as share/icons/hicolor.
int main(int argc, char** argv) {
    if (argc != 2) return std::fprintf(stderr, "usage: %s FOLDER\n", argv[0]), 2;
    for (const int side : {16, 24, 32, 48, 64, 128, 256, 512}) {
        const QString folder = QStringLiteral("%1/%2x%2/apps").arg(QString::fromLocal8Bit(argv[1])).arg(side);
        const QString file = folder + "/VexoVM.png";
        if (!QDir().mkpath(folder) ||
            !applicationIcon(VexoAppIdentity::vexoVM, VexoProductPalette::deepCobalt, side).save(file))
            return std::fprintf(stderr, "can't write %s\n", qPrintable(file)), 1;
    }
}
