#pragma once
#include "Platform/Foundation/Error.h"
#include <QUrl>

// Why an image can't be inspected or pulled.
struct OCIError : Platform::Error {
    using Error::Error;
};

// An image in a registry: "<registry>/<repository>[:tag]".
struct OCIImageReference {
    QString registry, repository, tag;
    bool operator==(const OCIImageReference&) const = default;

    static OCIImageReference parse(const QString& text); // throws OCIError
    QString canonicalString() const { return registry + u'/' + repository + u':' + tag; }
    QUrl address(const QString& resource) const; // by HTTPS, unless the registry is on this computer
};
