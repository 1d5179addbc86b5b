/*
 * Parses, raises and compares versions of three numbers. parsed does the reading and answers bad
 * text with nothing, while parse wraps it and throws. validateTransition measures a step against
 * what bumped would give, and its errors name the reason by their kind.
 */
#include "VexoKit/Log/VexoSemVer.h"
#include <QRegularExpression>

using Kind = VexoSemVerError::Kind;

VexoSemVer VexoSemVer::of(qint64 major, qint64 minor, qint64 patch) {
    return {std::max<qint64>(major, 0), std::max<qint64>(minor, 0), std::max<qint64>(patch, 0)};
}

std::optional<VexoSemVer> VexoSemVer::parsed(const QString& text) {
    // Signs pass the pattern and are judged after it: "+1.4.2" is read as 1.4.2, while "-1.4.2" is
    // refused below as negative. A suffix as in "1.4.2-beta" doesn't match at all.
    static const QRegularExpression form(QStringLiteral(R"(^[vV]?([+-]?[0-9]+)\.([+-]?[0-9]+)\.([+-]?[0-9]+)$)"));
    const auto match = form.match(text.trimmed());
    if (!match.hasMatch()) return {};
    std::array<qint64, 3> numbers{};
    for (int i = 0; i < 3; ++i) {
        bool ok = false;
        numbers[i] = match.captured(i + 1).toLongLong(&ok);
        // Here ok is false for a number too large for 64 bits.
        if (!ok || numbers[i] < 0) return {};
    }
    return VexoSemVer{numbers[0], numbers[1], numbers[2]};
}

VexoSemVer VexoSemVer::parse(const QString& text) {
    if (const auto version = parsed(text)) return *version;
    throw VexoSemVerError(Kind::invalidFormat,
                          QStringLiteral("Invalid SemVer 2.0.0 string: '%1' (expected MAJOR.MINOR.PATCH).").arg(text));
}

VexoSemVer VexoSemVer::bumped(VexoVersionBumpKind kind) const {
    // The largest number stays as it is, because adding 1 to it would overflow, which is undefined
    // for signed numbers.
    const auto next = [](qint64 number) { return number == std::numeric_limits<qint64>::max() ? number : number + 1; };
    // Lower numbers start again at 0: from 1.4.2, patch gives 1.4.3, minor 1.5.0 and major 2.0.0.
    // A build changes none of the three.
    switch (kind) {
    case VexoVersionBumpKind::build: return *this;
    case VexoVersionBumpKind::patch: return of(major, minor, next(patch));
    case VexoVersionBumpKind::minor: return of(major, next(minor), 0);
    case VexoVersionBumpKind::major: return of(next(major), 0, 0);
    }
    Q_UNREACHABLE();
}

QString VexoSemVer::description() const { return QStringLiteral("%1.%2.%3").arg(major).arg(minor).arg(patch); }

void VexoSemVer::validateTransition(const VexoSemVer& from, const VexoSemVer& to, VexoVersionBumpKind kind) {
    const QString step = from.description() + QStringLiteral(" -> ") + to.description();
    // This must come first: the difference worked out further down relies on the version not
    // having gone back.
    if (to < from)
        throw VexoSemVerError(Kind::downgradeNotAllowed, QStringLiteral("Version downgrade blocked: %1.").arg(step));
    if (to == from.bumped(kind)) return;

    // Only the highest number that changed counts; it has grown, so the difference has no sign.
    const auto [before, after] = from.major != to.major   ? std::pair(from.major, to.major)
                                 : from.minor != to.minor ? std::pair(from.minor, to.minor)
                                                          : std::pair(from.patch, to.patch);
    // From 1.4.2 to 1.6.0 the minor number grows by 2, a jump. From 1.4.2 to 1.5.0 it grows by 1,
    // so if a patch was asked for, the error below is thrown instead, as it is for an unchanged
    // version. Unsigned subtraction gives the right distance even where a signed one would
    // overflow.
    if (quint64(after) - quint64(before) >= 2)
        throw VexoSemVerError(Kind::multiStepJumpBlocked,
                              QStringLiteral("Multi-step version jump blocked by PellandOn policy: %1. Only +1 "
                                             "increments are permitted.")
                                  .arg(step));
    throw VexoSemVerError(
        Kind::unexpectedBumpKind,
        QStringLiteral("Transition %1 does not match requested '%2' bump.").arg(step, Platform::rawValue(kind)));
}
