#pragma once
#include "Platform/Network/HttpServer.h"

// What the browser's tab shows once the portal has sent it back to us.
namespace SignInPage {

Platform::Http::Reply connected();
Platform::Http::Reply codeRejected();
Platform::Http::Reply notSaved(const QString& reason);
Platform::Http::Reply declined(const QString& reason);
Platform::Http::Reply stateMismatch();
Platform::Http::Reply missingCode();
Platform::Http::Reply invalidRequest();

} // namespace SignInPage
