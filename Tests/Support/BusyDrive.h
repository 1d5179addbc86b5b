#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <atomic>
#include <fcntl.h>
#include <sys/statvfs.h>
#include <thread>

// A drive in the network that has much to write answers late, as all do here while this is set.
inline std::atomic<bool> isDriveBusy;

// In place of the C library's: only one file of a test program can include this.
extern "C" int statvfs(const char* path, struct statvfs* drive) noexcept {
    if (isDriveBusy) std::this_thread::sleep_for(std::chrono::seconds(5));
    return ::fstatvfs(Platform::Descriptor(::open(path, O_PATH | O_CLOEXEC)).get(), drive);
}
