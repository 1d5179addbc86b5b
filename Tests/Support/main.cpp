#include "Tests/Support/OwnHome.h"
#include <gtest/gtest.h>

#ifdef QT_WIDGETS_LIB
using Application = QApplication;
#else
using Application = QCoreApplication;
#endif

int main(int argc, char** argv) {
    const QTemporaryDir home;
    moveHomeTo(home);
    Application application(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
