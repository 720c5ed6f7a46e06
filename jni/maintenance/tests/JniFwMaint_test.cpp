// CTest runs this file on a simulated host: --scenario firmware.scn --net jni-firmware=10.95.0.1 --clock-speed 20
// The remote host of these tests is in the simulated network "jni-firmware". docs/testing.md explains the options
// above.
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
constexpr int TRACES_ON = 1, TRACES_OFF = 0;  // arguments of JniSetJniDebugMode()

// The tests update the firmware of a port. `name` is the WWPN of this port, and `host` is the address of its host.
class Downloads : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native if Java throws an exception

    // Creates an image for this family of adapters, and imports it into the repository of this host. Returns its path.
    std::string importImage(uint16_t family) const
    {
        const std::string path = folder.write("new.grp", sim::image::createSli4FirmwareImage(family, NEW_VERSION));
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        return path;
    }
    std::string readAttribute(uint16_t tag) const
    {
        uint32_t block[1024], size = sizeof block;
        EXPECT_EQ(RM_GetHBAAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
        return std::string(AttributeValues(block, size).text(tag));
    }
    // Updates the firmware of the port. Expects that the adapter runs the new firmware after a reset.
    void testUpdate() const
    {
        // An image for another family of adapters is refused.
        EXPECT_EQ(callNative("JniVerifyFirmware", {host, name, importImage(ZEVUDE)}), RM_STATUS_ERROR_INCOMP_IMAGE);

        // Update the firmware in separate steps. The adapter still runs the old firmware.
        const std::string path = importImage(DIREZOV_G5);
        for (const char* step : {"JniVerifyFirmware", "JniSendHBAFile", "JniPerformDownload"})
            ASSERT_EQ(callNative(step, {host, name, path}), RM_STATUS_OK) << step;
        EXPECT_NE(readAttribute(FirmwareVersion), NEW_VERSION);

        // Update the firmware with a single call, and reset the adapter.
        ASSERT_EQ(callNative("JniDownloadFirmware", {host, name, path}), RM_STATUS_OK);
        ASSERT_EQ(callNative("JniResetHBA", {host, name}), RM_STATUS_OK);
        EXPECT_EQ(readAttribute(FirmwareVersion), NEW_VERSION);
    }

    const TestFolder folder;
    HBA_NAME host = LOCAL_HOST, name = wwpnOf(port(DIREZOV_G5));
};

}  // namespace

TEST_F(Downloads, UpdatesLocalPort)
{
    // Update the firmware in separate steps, and then with a single native. The adapter must run the new firmware after
    // a reset.
    testUpdate();
}

TEST_F(Downloads, UpdatesRemotePort)
{
    const sim::TestAgent agent("jni-firmware=10.95.0.2", "", "second_firmware.scn");
    // testUpdate() now updates a port of the remote host. The port has the same name as the local port, except for the
    // byte that contains the number of the host.
    constexpr size_t BYTE_WITH_HOST_NUMBER = 5;
    constexpr uint8_t NUMBER_OF_REMOTE_HOST = 0x20;
    host = agent.host();
    name.wwn[BYTE_WITH_HOST_NUMBER] = NUMBER_OF_REMOTE_HOST;
    testUpdate();

    // If a call into Java throws an exception, the native sends no request.
    const std::string path = importImage(DIREZOV_G5);
    const auto send = [&] { return callNative("JniSendHBAFile", {host, name, path}); };
    agent.sendOrder("forget");  // clears the list of received requests
    repeatWithEachJavaCallFailing(send, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
        EXPECT_TRUE(agent.receivedRequests().empty()) << call;
    });

    // If a request fails, the native reports this, and the file can be sent again. To save time, only some of the
    // similar requests fail.
    constexpr size_t MAX_SIMILAR_CALLS = 1;
    sim::AgentCalls requests(agent);  // testWithEachCallFailing() lets these requests fail
    const auto expectFailureAndRepeat = [&](const sim::Outcome& outcome) {
        EXPECT_NE(outcome.status, RM_STATUS_OK);
        EXPECT_EQ(send(), RM_STATUS_OK);
    };
    const auto prepareNothing = [] {};
    sim::testWithEachCallFailing({.prepare = prepareNothing,
                                  .operation = [&] { return uint32_t(send().number()); },
                                  .check = expectFailureAndRepeat,
                                  .sources = {&requests},
                                  .maxSimilarCalls = MAX_SIMILAR_CALLS});
}

TEST_F(Downloads, FailedDownloadIsReportedAndCanBeRepeated)
{
    const std::string path = importImage(DIREZOV_G5);
    // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails. `isDone`
    // returns whether the change was made.
    const auto download = [&] { return callNative("JniDownloadFirmware", JavaList{host, name, path}); };
    const auto isStored = [&] { return readAttribute(FirmwareVersionOnFlash) == NEW_VERSION; };
    sim::testWriteFailures({.write = download, .isDone = isStored});
}

TEST_F(Downloads, SignalDoesNotInterruptDownload)
{
    // A new process receives SIGTERM during a command that writes firmware. It must end only after the download. The
    // command is so long that the signal cannot arrive too late.
    constexpr int WRITE_OBJECT = 0x01AC;
    constexpr uint32_t COMMAND_MILLISECONDS = 20'000;
    const std::string path = importImage(DIREZOV_G5);
    sim::expectCleanExitOnSigterm({.command = WRITE_OBJECT, .delayMs = COMMAND_MILLISECONDS}, [&] {
        callNative("JniDownloadFirmware", {host, name, path});
    });
    EXPECT_EQ(readAttribute(FirmwareVersionOnFlash), NEW_VERSION);

    // The adapter runs the new firmware after a reset.
    EXPECT_EQ(callNative("JniResetHBA", {host, name}), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(FirmwareVersion), NEW_VERSION);
}

TEST_F(Downloads, FailedDownloadWaitsAndIsTraced)
{
    // Download a file that does not exist, while traces are switched on. The native waits for a second after each
    // download, even after a failure. The reason for this delay is not known.
    const auto begin = std::chrono::steady_clock::now();
    testing::internal::CaptureStdout();
    callNative("JniSetJniDebugMode", {TRACES_ON});
    EXPECT_NE(callNative("JniDownloadFirmware", {host, name, "nowhere.grp"}), RM_STATUS_OK);
    callNative("JniSetJniDebugMode", {TRACES_OFF});
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(" JNI: Java_RmApiJni_JniDownloadFirmware\n"));
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1)) << "the native must wait for a second";
}
