/*
 * Holds a version as three numbers that compare as numbers, and the error that tells why a text or
 * a step was refused. Values may come from parsed, from parse or from of, which raises negative
 * numbers to 0; filling the struct directly checks nothing.
 */
#pragma once
#include "Platform/Foundation/Json.h"
#include <compare>

enum class VexoVersionBumpKind { build, patch, minor, major };

struct VexoSemVer {
    // Comparison follows the order of declaration, major first, so 1.10.0 is above 1.9.9. Moving a
    // member would change which version is newer.
    qint64 major = 0;
    qint64 minor = 0;
    qint64 patch = 0;
    auto operator<=>(const VexoSemVer&) const = default;
    static void fields(auto& f) {
        f.required("major", &VexoSemVer::major);
        f.required("minor", &VexoSemVer::minor);
        f.required("patch", &VexoSemVer::patch);
    }

    static VexoSemVer of(qint64 major, qint64 minor, qint64 patch); // nothing below 0
    static std::optional<VexoSemVer> parsed(const QString& text);   // "1.4.2", "v1.4.2"
    static VexoSemVer parse(const QString& text);                   // throws VexoSemVerError
    // Throws unless `to` is the one next version of that kind.
    static void validateTransition(const VexoSemVer& from, const VexoSemVer& to, VexoVersionBumpKind kind);

    VexoSemVer bumped(VexoVersionBumpKind kind) const;
    QString description() const;
};

class VexoSemVerError : public Platform::Error {
public:
    // Lets a caller tell the reasons apart without reading the text.
    enum class Kind { invalidFormat, downgradeNotAllowed, multiStepJumpBlocked, unexpectedBumpKind };
    VexoSemVerError(Kind kind, const QString& text) : Platform::Error(text), kind(kind) {}
    Kind kind;
};
