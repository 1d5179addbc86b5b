#pragma once
#include "Platform/Desktop/Desktop.h"

// Shows a web page. Where there is no browser, an alert says so and offers to copy the address.
void openInBrowser(Platform::Desktop& desktop, const QUrl& page);
