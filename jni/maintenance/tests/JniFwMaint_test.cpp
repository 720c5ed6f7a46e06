// run: simhost --scenario firmware.scn --net jni-firmware=10.95.0.1 --speed 20
#include <gmock/gmock.h>

#include <chrono>

#include "RmAttributes.h"
#include "RmFirmware.h"
#include "common/AttributeList.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

namespace {

constexpr char NEW[] = "14.2.1.7";

class Downloads : public LoadedJavaTest {
protected:
    std::string imported(uint16_t family) const
    {
        const std::string path = folder.write("new.grp", sim::image::createGrpImage(family, NEW));
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
        return path;
    }
    std::string attribute(uint16_t tag) const
    {
        uint32_t block[1024], size = sizeof block;
        EXPECT_EQ(RM_GetHBAAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
        return std::string(AttributeValues(block, size).text(tag));
    }
    void update() const
    {
        EXPECT_EQ(callNative("JniVerifyFirmware", {host, name, imported(0xF400)}), 194);
        const std::string path = imported(0xE200);
        for (const char* step : {"JniVerifyFirmware", "JniSendHBAFile", "JniPerformDownload"})
            ASSERT_EQ(callNative(step, {host, name, path}), 0) << step;
        EXPECT_NE(attribute(FirmwareVersion), NEW);
        ASSERT_EQ(callNative("JniDownloadFirmware", {host, name, path}), 0);
        ASSERT_EQ(callNative("JniResetHBA", {host, name}), 0);
        EXPECT_EQ(attribute(FirmwareVersion), NEW);
    }

    const TestFolder folder;
    HBA_NAME host = LOCAL_HOST, name = wwpnOf(port(0xE200));
};

}  // namespace

TEST_F(Downloads, APortOfThisHostRunsTheImage)
{
    update();
}

TEST_F(Downloads, APortOfAnotherHostRunsTheImage)
{
    constexpr size_t HOST_NUMBER = 5;
    const sim::TestAgent agent("jni-firmware=10.95.0.2", "", "second_firmware.scn");
    host = agent.host();
    name.wwn[HOST_NUMBER] = 0x20;
    update();

    const std::string path = imported(0xE200);
    const auto send = [&] { return callNative("JniSendHBAFile", {host, name, path}); };
    agent.sendOrder("forget");
    runWithEachCallFailing(send, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, 1002) << call;
        EXPECT_TRUE(agent.receivedRequests().empty()) << call;
    });
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({.prepare = [] {},
                                  .operation = [&] { return uint32_t(send().number()); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_NE(outcome.status, 0u);
                                          EXPECT_EQ(send(), 0);
                                      },
                                  .sources = {&requests},
                                  .sampleAbove = 1});
}

TEST_F(Downloads, WhateverFails)
{
    const std::string path = imported(0xE200);
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniDownloadFirmware", {host, name, path});
                                },
                            .isDone = [&] { return attribute(FirmwareVersionOnFlash) == NEW; }});
}

TEST_F(Downloads, ASignalLetsOneEnd)
{
    constexpr int WRITE_OBJECT = 0x01AC;
    const std::string path = imported(0xE200);
    sim::expectCleanExitOnSigterm({.command = WRITE_OBJECT, .delayMs = 20'000}, [&] {
        callNative("JniDownloadFirmware", {host, name, path});
    });
    EXPECT_EQ(attribute(FirmwareVersionOnFlash), NEW);
    EXPECT_EQ(callNative("JniResetHBA", {host, name}), 0);
    EXPECT_EQ(attribute(FirmwareVersion), NEW);
}

TEST_F(Downloads, OneThatFailsTakesItsPauseTooAndIsTracedWithoutBrackets)
{
    const auto begin = std::chrono::steady_clock::now();
    testing::internal::CaptureStdout();
    callNative("JniSetJniDebugMode", {1});
    EXPECT_NE(callNative("JniDownloadFirmware", {host, name, "nowhere.grp"}), 0);
    callNative("JniSetJniDebugMode", {0});
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(" JNI: Java_RmApiJni_JniDownloadFirmware\n"));
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
}
