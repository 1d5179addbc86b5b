#pragma once
#include "Platform/Network/HttpServer.h"
#include "VexoVMCore/Mobile/MobileDisplay.h"

// Records as the bodies of the bridge's requests and replies.

// Ends a request with this status and an error's body.
struct MobileRejection : Platform::Error {
    MobileRejection(int status, QString message) : Error(std::move(message)), status(status) {}
    int status;
};

template<class T> Platform::Http::Reply jsonReply(int status, const T& body) {
    return {status, "application/json; charset=utf-8", Json::write(body, {.pretty = false})};
}

template<class T> T decodedBody(const QByteArray& body, const QString& whenInvalid) {
    try {
        return Json::read<T>(body);
    } catch (const Json::Error&) {
        throw MobileRejection(400, whenInvalid);
    }
}
