/*
 * Builds the errors that disk operations throw, each pairing a kind that code can branch on with a
 * text in English and Turkish for people. The constructor is private, so a new error comes from a
 * factory, which keeps a kind and its wording together. Numbers, paths and messages given to a
 * factory go into the text alone; code that needs them later must keep them itself.
 */
#pragma once
#include "Platform/Foundation/DebianPackages.h"
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoText.h"

// Why an operation on a machine's disks, snapshots or archives failed. What a drive refuses is a Files::Error, and what
// was stopped a VMDiskWorkStopped.
class VMDiskError : public Platform::Error {
public:
    enum class Kind {
        invalidSize,
        shrinkNotSupported,
        sparseCreationFailed,
        sourceDiskMissing,
        cloneFailed,
        conversionFailed,
        qemuImgNotInstalled
    };
    Kind kind;

    static VMDiskError invalidSize(qint64 sizeGB) {
        return {Kind::invalidSize,
                vexoText("Invalid virtual disk size: {0} GB.", "Geçersiz sanal disk boyutu: {0} GB.", {sizeGB})};
    }
    // Compares nothing: the caller has found that the request is smaller. The order matters, as
    // (64, 32) reads "from 64 GB to 32 GB".
    static VMDiskError shrinkNotSupported(qint64 currentGB, qint64 requestedGB) {
        return {Kind::shrinkNotSupported,
                vexoText("Cannot shrink disk from {0} GB to {1} GB — expanding only preserves guest partition safety.",
                         "Disk {0} GB'tan {1} GB'a küçültülemez — misafir bölümleri yalnızca büyütmede güvendedir.",
                         {currentGB, requestedGB})};
    }
    static VMDiskError sparseCreationFailed(const QString& message) {
        return {Kind::sparseCreationFailed, vexoText("Failed to create sparse disk image: {0}",
                                                     "Seyrek disk imajı oluşturulamadı: {0}", {message})};
    }
    static VMDiskError sourceDiskMissing(const QString& path) {
        return {Kind::sourceDiskMissing,
                vexoText("Virtual disk image not found at {0}.", "Sanal disk imajı şurada bulunamadı: {0}", {path})};
    }
    static VMDiskError cloneFailed(const QString& message) {
        return {Kind::cloneFailed, vexoText("Clone/snapshot failed: {0}", "Klon/snapshot alınamadı: {0}", {message})};
    }
    static VMDiskError conversionFailed(const QString& message) {
        return {Kind::conversionFailed,
                vexoText("Disk image operation failed: {0}", "Disk imajı işlemi başarısız oldu: {0}", {message})};
    }
    // The placeholder becomes the command that installs qemu-utils, the Debian package with
    // qemu-img in it.
    static VMDiskError qemuImgNotInstalled() {
        return {Kind::qemuImgNotInstalled,
                vexoText("qemu-img was not found. Install it (`{0}`) to convert QCOW2/VHDX/VMDK disks.",
                         "qemu-img bulunamadı. QCOW2/VHDX/VMDK disklerini dönüştürmek için kurun (`{0}`).",
                         {Platform::DebianPackages::install("qemu-utils")})};
    }

private:
    // Not explicit, because the factories return {kind, text}, and a braced return can't use an
    // explicit constructor.
    VMDiskError(Kind kind, const QString& text) : Platform::Error(text), kind(kind) {}
};
