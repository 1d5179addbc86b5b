#pragma once
#include "Platform/Foundation/Error.h"
#include <QUrl>

// Why an image can't be inspected or pulled.
class OCIError : public Platform::Error {
public:
    enum class Kind { malformedReference, refused, unsupported, damaged };
    OCIError(Kind kind, const QString& text) : Platform::Error(text), kind(kind) {}
    Kind kind;
};

// An image in a registry: "<registry>/<repository>[:tag]".
struct OCIImageReference {
    QString registry, repository, tag;
    bool operator==(const OCIImageReference&) const = default;

    static OCIImageReference parse(const QString& text); // throws OCIError
    QString canonicalString() const { return registry + u'/' + repository + u':' + tag; }
    QUrl address(const QString& resource) const; // by HTTPS, unless the registry is on this computer
};
