#pragma once
#include "Platform/Network/Http.h"

// Why a file didn't come, and what the person can do about it.
QString explained(const Platform::Http::Error& error, const QString& host);
