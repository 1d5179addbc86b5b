/*
 * Puts system errors into the person's language, tracing Qt's texts back to their numbers first.
 */
#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Error.h"
#include <cstring>

QString Platform::systemError(int number) {
    const char* const english = ::strerrordesc_np(number);
    return english ? translated(english) : qt_error_string(number);
}

QString Platform::systemError(const QString& errorString) {
    // Numbers have gaps, so a missing description ends the search only from EHWPOISON on.
    for (int number = 1; ::strerrordesc_np(number) || number < EHWPOISON; ++number)
        if (errorString == qt_error_string(number)) return systemError(number);
    return errorString;
}
