#pragma once
#include <QCoreApplication>
#include <QDir>

// The path of a file in the checkout that this program was built in. It is looked for, not compiled in: compiled files
// are shared between checkouts.
inline QString inCheckout(const QString& path) {
    QDir folder(QCoreApplication::applicationDirPath());
    while (!folder.exists(QStringLiteral("Tests/Support/Checkout.h")))
        if (!folder.cdUp()) qFatal("this program has left its checkout");
    return folder.filePath(path);
}
