#pragma once
#include "Platform/Foundation/Error.h"

namespace Platform {

// A machine could not do what was asked of it; the text is for people.
class VirtualMachineError : public Error {
public:
    using Error::Error;
};

} // namespace Platform
