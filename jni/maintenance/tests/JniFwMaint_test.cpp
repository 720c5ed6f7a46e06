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

constexpr char NEW_VERSION[] = "14.2.1.7";

class Downloads : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native if Java throws an exception

    // Creates an image for this family of adapters, and imports it into the repository of this host. Returns its path.
    std::string importImage(uint16_t family) const
    {
        const std::string path = folder.write("new.grp", sim::image::createGrpImage(family, NEW_VERSION));
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        return path;
    }
    std::string readAttribute(uint16_t tag) const
    {
        uint32_t block[1024], size = sizeof block;
        EXPECT_EQ(RM_GetHBAAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
        return std::string(AttributeValues(block, size).text(tag));
    }
    // Updates the firmware of the port. The adapter runs the new firmware after a reset.
    void testUpdate() const
    {
        // The image belongs to another family of adapters.
        EXPECT_EQ(callNative("JniVerifyFirmware", {host, name, importImage(0xF400)}), RM_STATUS_ERROR_INCOMP_IMAGE);
        const std::string path = importImage(0xE200);
        for (const char* step : {"JniVerifyFirmware", "JniSendHBAFile", "JniPerformDownload"})
            ASSERT_EQ(callNative(step, {host, name, path}), RM_STATUS_OK) << step;
        EXPECT_NE(readAttribute(FirmwareVersion), NEW_VERSION);
        ASSERT_EQ(callNative("JniDownloadFirmware", {host, name, path}), RM_STATUS_OK);
        ASSERT_EQ(callNative("JniResetHBA", {host, name}), RM_STATUS_OK);
        EXPECT_EQ(readAttribute(FirmwareVersion), NEW_VERSION);
    }

    const TestFolder folder;
    HBA_NAME host = LOCAL_HOST, name = wwpnOf(port(0xE200));
};

}  // namespace

TEST_F(Downloads, UpdatesLocalPort)
{
    testUpdate();
}

TEST_F(Downloads, UpdatesRemotePort)
{
    constexpr size_t HOST_NUMBER = 5;
    const sim::TestAgent agent("jni-firmware=10.95.0.2", "", "second_firmware.scn");
    host = agent.host();
    name.wwn[HOST_NUMBER] = 0x20;
    testUpdate();

    // After an exception, nothing is sent. A failed request is reported, and the file can be sent again.
    const std::string path = importImage(0xE200);
    const auto send = [&] { return callNative("JniSendHBAFile", {host, name, path}); };
    agent.sendOrder("forget");
    runWithEachCallFailing(send, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
        EXPECT_TRUE(agent.receivedRequests().empty()) << call;
    });
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({.prepare = [] {},
                                  .operation = [&] { return uint32_t(send().number()); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_NE(outcome.status, RM_STATUS_OK);
                                          EXPECT_EQ(send(), RM_STATUS_OK);
                                      },
                                  .sources = {&requests},
                                  .sampleAbove = 1});
}

TEST_F(Downloads, FailedDownloadIsReportedAndCanBeRepeated)
{
    const std::string path = importImage(0xE200);
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniDownloadFirmware", {host, name, path});
                                },
                            .isDone = [&] { return readAttribute(FirmwareVersionOnFlash) == NEW_VERSION; }});
}

TEST_F(Downloads, SignalDoesNotInterruptDownload)
{
    constexpr int WRITE_OBJECT = 0x01AC;
    const std::string path = importImage(0xE200);
    sim::expectCleanExitOnSigterm({.command = WRITE_OBJECT, .delayMs = 20'000}, [&] {
        callNative("JniDownloadFirmware", {host, name, path});
    });
    EXPECT_EQ(readAttribute(FirmwareVersionOnFlash), NEW_VERSION);
    EXPECT_EQ(callNative("JniResetHBA", {host, name}), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(FirmwareVersion), NEW_VERSION);
}

TEST_F(Downloads, FailedDownloadWaitsAndIsTraced)
{
    const auto begin = std::chrono::steady_clock::now();
    testing::internal::CaptureStdout();
    callNative("JniSetJniDebugMode", {1});
    EXPECT_NE(callNative("JniDownloadFirmware", {host, name, "nowhere.grp"}), RM_STATUS_OK);
    callNative("JniSetJniDebugMode", {0});
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(" JNI: Java_RmApiJni_JniDownloadFirmware\n"));
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
}
