#include "Platform/Virtualization/Firmware.h"
#include <QFile>

namespace Platform::Firmware {

using namespace Qt::StringLiterals;

QString code(GuestArchitecture architecture) {
    return architecture == GuestArchitecture::aarch64 ? u"/usr/share/AAVMF/AAVMF_CODE.fd"_s
                                                      : u"/usr/share/OVMF/OVMF_CODE_4M.fd"_s;
}

static QString template_(GuestArchitecture architecture) {
    return architecture == GuestArchitecture::aarch64 ? u"/usr/share/AAVMF/AAVMF_VARS.fd"_s
                                                      : u"/usr/share/OVMF/OVMF_VARS_4M.fd"_s;
}

[[noreturn]] static void fail(const QFile& file) { throw Error(file.fileName() + u": "_s + file.errorString()); }

void makeVariables(const QString& path, GuestArchitecture architecture) {
    if (QFile::exists(path)) return;
    QFile source(template_(architecture)), made(path + u".partial"_s);
    if (!source.open(QFile::ReadOnly)) fail(source);
    if (!made.open(QFile::WriteOnly | QFile::Truncate)) fail(made);
    // Nearly all of it is zero: holes, not blocks.
    while (!source.atEnd()) {
        const QByteArray block = source.read(64 * 1024);
        const bool empty = block.count('\0') == block.size();
        if (empty ? !made.seek(made.pos() + block.size()) : made.write(block) != block.size()) fail(made);
    }
    if (!made.resize(source.size()) || !made.flush() || !made.rename(path)) fail(made);
}

} // namespace Platform::Firmware
