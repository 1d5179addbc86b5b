#pragma once
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"
#include <gtest/gtest.h>

// A bridge on a free port with folders of its own, and one machine that it knows, which this host plays.
class TestBridge : public testing::Test {
protected:
    TestBridge() {
        bridge.machineAt = [this](const QHostAddress& peer) { return peer.isNull() ? std::nullopt : caller; };
        bridge.onFileReceivedFromGuest = [this](const QUuid&, const QString& path) { received << path; };
        bridge.startIfNeeded(0);
    }

    // Runs a shell line in the test's folder, while the bridge goes on answering.
    QByteArray shell(const QString& line) {
        const VexoProcessRunner::Options options{
            .workingDirectory = root.path(),
            .environment = {{"URL", "http://127.0.0.1:" + QString::number(bridge.listeningPort())}, {"TOKEN", token}}};
        const auto run = [](QString line, VexoProcessRunner::Options options) -> QCoro::Task<VexoProcessResult> {
            co_return co_await Platform::inBackground(VexoProcessRunner::run, QString("/bin/bash"),
                                                      QStringList{"-ec", line}, options);
        };
        const VexoProcessResult result = await(run(line, options));
        EXPECT_EQ(result.exitCode, 0) << qPrintable(line) << '\n' << result.stdout.data() << result.stderr.data();
        return result.stdout.trimmed();
    }

    QTemporaryDir root;
    VMGuestDropBridgeServer bridge{root.filePath("staging"), root.filePath("downloads")};
    const QUuid vmID = QUuid::createUuid();
    std::optional<QUuid> caller = vmID; // the machine that requests seem to come from
    const QString name = "My Box", token = bridge.token(vmID, name);
    const QString inbox = root.filePath("downloads/VexoVM-From-my-box");
    QStringList received;
};
