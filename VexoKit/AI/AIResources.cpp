/*
 * Reads one of the compiled-in files, registering their resource collection on the first call.
 */
#include "VexoKit/AI/AIResources.h"
#include "Platform/Foundation/Files.h"
#include <mutex>

QByteArray aiResource(const QString& path) {
    static std::once_flag registered;
    std::call_once(registered, [] { Q_INIT_RESOURCE(AIResources); });
    return Platform::Files::read(":/ai/" + path);
}
