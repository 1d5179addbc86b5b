#pragma once
#include <QString>
#include <optional>
#include <stop_token>

// A disk image from elsewhere. It can name other files as parts of itself, and converting it copies what they hold
// into the guest; so it is read here before qemu-img sees it, and may name only regular files that lie beside it.
namespace ForeignImage {

// What qemu-img calls the format that the file begins like; none for a raw image.
std::optional<QString> formatOf(const QString& path);

// The name under which qemu-img opens the image and its checked parts, and looks for no others. Throws VMDiskError.
QString checkedAddress(const QString& path, const QString& format, std::stop_token stop);

} // namespace ForeignImage
