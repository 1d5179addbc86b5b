#pragma once
#include "Platform/Foundation/Error.h"

namespace Platform {

// A machine could not do what was asked of it; the text is for people.
class VirtualMachineError : public Error {
public:
    using Error::Error;
};

// A saved guest can't go on for now, because it ran on the host's processor and that isn't to be had.
class AccelerationMissing : public VirtualMachineError {
public:
    AccelerationMissing()
        : VirtualMachineError("Its memory was saved while KVM ran it, and KVM is not available now.") {}
};

} // namespace Platform
