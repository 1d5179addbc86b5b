#pragma once
#include "Platform/Foundation/NewFile.h"

// The file that a machine is being exported to. A second export there would succeed as well, and one of the two be
// gone: it is refused.
class ExportTarget {
public:
    explicit ExportTarget(const QString& path);
    ExportTarget(const ExportTarget&) = delete;
    ~ExportTarget();
    Platform::NewFile file;

private:
    const QString m_place;
};
