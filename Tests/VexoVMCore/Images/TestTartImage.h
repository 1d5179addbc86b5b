/*
 * Makes small machine images for the pull tests and puts them on a test server. The constructor
 * cuts a disk into parts, packs each with packedLayer() and keeps the bytes by digest, next to the
 * list of descriptors that refer to them. Tests may then change descriptors or bytes
 * independently. publish() writes the manifest from the descriptors as they are at that moment, so
 * changes have to come before it.
 */
#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Security/Hash.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/WebServers.h"
#include "VexoVMCore/Images/OCIRegistryPullEngine.h"
#include <QtEndian>
#include <lz4.h>

// Gives four bytes, so a number beyond 32 bits would lose its upper part.
inline QByteArray littleEndian(qsizetype number) {
    const quint32 value = qToLittleEndian(quint32(number));
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Each block refers to those before it, and one that doesn't shrink is stored as it is.
inline QByteArray packedLayer(const QByteArray& bytes) {
    constexpr int blockSize = 64 << 10;
    LZ4_stream_t chain;
    LZ4_initStream(&chain, sizeof chain);
    // Room for the worst case, so that LZ4 can't fail because a block has grown.
    QByteArray stream, block(LZ4_COMPRESSBOUND(blockSize), 0);
    for (qsizetype at = 0; at < bytes.size(); at += blockSize) {
        const int size = int(qMin<qsizetype>(blockSize, bytes.size() - at));
        // The chain refers to earlier input where it lies, so the bytes must stay in place until
        // the loop is done.
        const int packed =
            LZ4_compress_fast_continue(&chain, bytes.data() + at, block.data(), size, int(block.size()), 1);
        // Four bytes such as "disk" grow when packed and are stored. The compressor has still seen
        // them, so a later block may refer to a stored one, and a decoder has to keep those bytes
        // as history as well.
        if (packed < size)
            stream += "bv41" + littleEndian(size) + littleEndian(packed) + block.left(packed);
        else
            stream += "bv4-" + littleEndian(size) + bytes.mid(at, size);
    }
    // An empty input gives just this end mark.
    return stream + "bv4$";
}

// An image "team/box:1.0" for a test to spoil and to publish.
struct TestTartImage {
    static inline const QString tart = "application/vnd.cirruslabs.tart.",
                                manifestType = "application/vnd.oci.image.manifest.v1+json";
    static inline const QString unpackedSize = "org.cirruslabs.tart.uncompressed-size",
                                unpackedDigest = "org.cirruslabs.tart.uncompressed-content-digest";

    explicit TestTartImage(
        const QByteArray& disk, qsizetype layerSize = 1 << 20,
        const QByteArray& configuration = R"({"os":"linux","arch":"arm64","cpuCount":2,"memorySize":3221225472})") {
        // Tests count on this order: configuration at index 0, disk parts from 1 on, nvram last.
        layers << blob(tart + "config.v1", configuration);
        for (qsizetype at = 0; at < disk.size(); at += layerSize) {
            const QByteArray part = disk.mid(at, layerSize);
            layers << blob(tart + "disk.v2", packedLayer(part));
            // These describe the unpacked part, whereas the descriptor's own digest and size are
            // those of the packed bytes.
            layers.last().annotations = {{unpackedSize, QString::number(part.size())}, {unpackedDigest, digest(part)}};
        }
        layers << blob(tart + "nvram.v1", "another firmware's");
    }

    static QString digest(const QByteArray& bytes) { return "sha256:" + Platform::Security::Sha256::hex(bytes); }
    // The same bytes added twice give two descriptors but one stored blob.
    OCILayerDescriptor blob(const QString& type, const QByteArray& bytes) {
        blobs.insert(digest(bytes), bytes);
        return {type, digest(bytes), bytes.size()};
    }
    // Not const: it adds the empty configuration's blob, so it has to run before the blobs are
    // gone through.
    QByteArray manifest() {
        const auto configuration = blob("application/vnd.oci.image.config.v1+json", "{}");
        return QJsonDocument(QJsonObject{{"schemaVersion", 2},
                                         {"mediaType", manifestType},
                                         {"config", Json::encode(configuration)},
                                         {"layers", Json::encode(layers)}})
            .toJson();
    }

    // Both return its reference.
    QString publish(const Nginx& server) {
        server.put("v2/team/box/manifests/1.0", manifest());
        for (const auto& [digest, bytes] : blobs.asKeyValueRange()) server.put("v2/team/box/blobs/" + digest, bytes);
        return server.host() + "/team/box:1.0";
    }
    QString publish(const DockerRegistry& registry) {
        // Returns the Location header, which for a new upload is the address to send the bytes to.
        // A refusal ends the whole test program, since nothing after it could succeed.
        const auto send = [](const QByteArray& method, const QUrl& url, const QString& type, const QByteArray& body) {
            const auto answer = await(Platform::Http::send({url, method, {{"Content-Type", type.toLatin1()}}, body}));
            if (!answer.ok()) qFatal("%s", answer.body.constData());
            return QString::fromLatin1(answer.headers["location"]);
        };
        const QByteArray document = manifest();
        const QString binary = "application/octet-stream";
        // A POST opens an upload and a PUT with the digest ends it. The digest is joined with "&"
        // because the address already carries a query. The manifest goes last, as a registry
        // checks that the blobs it names are there.
        for (const auto& [digest, bytes] : blobs.asKeyValueRange())
            send("PUT",
                 QUrl(send("POST", registry.url("v2/team/box/blobs/uploads/"), binary, {}) + "&digest=" + digest),
                 binary, bytes);
        send("PUT", registry.url("v2/team/box/manifests/1.0"), manifestType, document);
        return registry.host() + "/team/box:1.0";
    }

    QList<OCILayerDescriptor> layers;
    // By the digest at the time of adding. Bytes changed later keep their old key, which is how a
    // test gets a blob that doesn't match its digest.
    QMap<QString, QByteArray> blobs;
};
