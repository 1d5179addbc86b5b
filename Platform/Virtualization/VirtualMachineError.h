#pragma once
#include "Platform/Foundation/Error.h"

namespace Platform {

// A machine could not do what was asked of it; the text is for people.
class VirtualMachineError : public Error {
public:
    using Error::Error;
};

// A saved memory can't go on here as things are: trying again is in vain.
class MemoryDoesNotFit : public VirtualMachineError {
public:
    using VirtualMachineError::VirtualMachineError;
};

// It could on another computer, or with another QEMU.
class MemorySuitsOthers : public MemoryDoesNotFit {
public:
    using MemoryDoesNotFit::MemoryDoesNotFit;
};

// This computer has less memory left than the guest holds. To make room, the kernel would end other programs.
class HostLacksMemory : public VirtualMachineError {
public:
    using VirtualMachineError::VirtualMachineError;
};

} // namespace Platform
