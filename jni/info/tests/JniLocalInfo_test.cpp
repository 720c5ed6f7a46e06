// CTest runs this file on a simulated host: --net jni-local=10.72.0.1
// The network "jni-local" connects this host with the remote host of the tests (see docs/testing.md).
#include <gmock/gmock.h>

#include "RmAdapterInfo.h"
#include "RmLibrary.h"
#include "RmParams.h"
#include "RmProductData.h"
#include "common/Settings.h"
#include "jni/info/tests/LongAccept.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestAgent.h"
#include "simulation/testing/TestFolder.h"

class LocalInfo : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_NO_METHOD = 1001;  // JniGetVPD() returns this code after any failure
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native method if Java throws an exception
    static constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
};

TEST_F(LocalInfo, ReadsVersionsModelsAndDriverType)
{
    // This test calls the natives that return a single value.
    //
    // The first service does not exist for Linux, and the second kind of version is unknown. Java must receive nothing.
    constexpr int UNKNOWN_KIND = 99;
    const Java version = createObject("GenericStringWrapper");
    EXPECT_EQ(callNative("JniGetVersion", {VERSION_CNA_SERVICE, version}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetVersion", {UNKNOWN_KIND, version}), RM_STATUS_ERROR_VERSION_TYPE);
    EXPECT_EQ(version.lastArguments("setGenericStringWrapper"), nullptr);

    // Java receives the version of the management API, and the status 0.
    EXPECT_EQ(callNative("JniGetVersion", {VERSION_API, version}), RM_STATUS_OK);
    EXPECT_EQ(version.lastArguments("setGenericStringWrapper"), (JavaList{PRODUCT_VERSION, 0}));

    // Other natives return a text: the operating system, the installation folder, and the version of a service that
    // this host does not have.
    EXPECT_EQ(callNative("JniGetPlatform"), "Linux");
    EXPECT_THAT(callNative("JniGetAppInstallDir").text(), testing::StartsWith(gInstallDir));
    EXPECT_EQ(callNative("JniGetDIZAVersion"), "");

    // A model is found by the PCI device id of the adapter. The highest byte of the number is ignored.
    constexpr int IGNORED_BYTE = 0x0100'0000, UNKNOWN_DEVICE = 0x1234;
    char model[256];
    ASSERT_EQ(RM_GetAdapterType(PELLIX, model), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetAdapterType", {IGNORED_BYTE | PELLIX}), std::string(model));
    EXPECT_EQ(callNative("JniGetAdapterType", {UNKNOWN_DEVICE}), "");

    // A WWPN must not begin with the digit 4.
    constexpr HBA_NAME INVALID_NAME = {{0x40, 0, 1, 2, 3, 4, 5, 6}};
    EXPECT_EQ(callNative("JniValidateWwn", {localPort}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniValidateWwn", {INVALID_NAME}), RM_STATUS_ERROR_WWN_FORMAT);

    // This host has a Linux driver from version 8 or later. A CIM host does not report the type of its driver.
    EXPECT_EQ(callNative("JniGetDriverType", {LOCAL_HOST, localPort}), LINUX_FROM_8);
    EXPECT_EQ(callNative("JniGetDriverType", {CIM_HOST, localPort}), -1);
}

TEST_F(LocalInfo, ListsLocalPortsThatCanBeRead)
{
    const Java ports = createObject("ArrayList");
    const Java result = callNative("JniGetLocalAdapters", {ports});
    const int count = int(callNative("JniGetNumberOfLocalAdapters").number());

    // The list contains the same ports as the management API reports. Ports that cannot be read are skipped.
    int listIndex = 0;
    RM_STATUS lastStatus = RM_STATUS_OK;
    for (int index = 0; index < count; ++index) {
        SCOPED_TRACE(testing::Message() << "port " << index);
        RM_LocalPort which{.adapterIndex = uint32_t(index), .word2 = 1};  // word2 must always be 1
        HBA_info_v2 info{};
        lastStatus = RM_GetLocalHBAInfoV2(&which, &info);
        if (lastStatus != RM_STATUS_OK)
            continue;
        const Java port = ports[listIndex];
        ++listIndex;
        EXPECT_EQ(port["portWWN"], info.wwpn);
        EXPECT_EQ(port["hbaTypeString"], info.modelDescription);
        EXPECT_EQ(port["hostName"], info.hostName);
        EXPECT_EQ(port["mfgName"], info.manufacturer);
        EXPECT_EQ(port["hbaSerialNumber"], info.serialNumber);
        EXPECT_EQ(port["portNumber"], info.vpdPortNumber);
    }
    EXPECT_EQ(ports.size(), listIndex);
    EXPECT_GT(listIndex, 5) << "the host has more readable ports";
    EXPECT_LT(listIndex, count) << "the host also has ports that cannot be read";
    EXPECT_EQ(result, lastStatus) << "the native must return the status of the last port, even if it has listed others";
}

TEST_F(LocalInfo, ReadsTwentyProductDataEntriesAtMost)
{
    // Product data (VPD) consist of entries. Each has a keyword of two letters and a value.

    // The native cannot read the product data of a CIM host. It returns BRIDGE_NO_METHOD after any failure.
    using Bytes = std::vector<uint8_t>;
    const Java data = createObject("HbaVPDInfo");
    EXPECT_EQ(callNative("JniGetVPD", {CIM_HOST, localPort, data}), BRIDGE_NO_METHOD);

    // The product data of a local port contain its serial number. Java receives a keyword as four bytes.
    const Bytes serialNumberKeyword = {'S', 'N', 0, 0};
    ASSERT_EQ(callNative("JniGetVPD", {LOCAL_HOST, localPort, data}), RM_STATUS_OK);
    const std::string serialNumber = port(DIREZOV_G5)->serialNumber;
    EXPECT_THAT(data.recordedCalls("addVPDAttr").elements(),
                testing::Contains(JavaList{serialNumberKeyword, Bytes(serialNumber.begin(), serialNumber.end())}));

    // The remote host has 25 entries, with the keywords VA to VY. The value of each entry ends at its first NUL, so
    // Java must not receive the "x".
    const sim::TestAgent agent("jni-local=10.72.0.2");
    constexpr char VALUE_SIZE = 3;
    std::string entries;
    for (char letter = 'A'; letter <= 'Y'; ++letter)
        entries += {'V', letter, VALUE_SIZE, letter, '\0', 'x'};
    const std::string unusedWord = "00000000", endOfEntries = "00";
    agent.sendOrder(
        formatOrderToReplyWithPayload(opcodes::VITAL_PRODUCT_DATA, unusedWord + formatHex(entries) + endOfEntries));

    // Java receives only the first 20 entries. The last of them is VT.
    const Java manyEntries = createObject("HbaVPDInfo");
    ASSERT_EQ(callNative("JniGetVPD", {agent.host(), FC_PORT, manyEntries}), RM_STATUS_OK);
    ASSERT_EQ(manyEntries.recordedCalls("addVPDAttr").size(), 20);
    EXPECT_EQ(manyEntries.lastArguments("addVPDAttr"), (JavaList{Bytes{'V', 'T', 0, 0}, Bytes{'T'}}));
}

TEST_F(LocalInfo, ImportsFirmwareFileAndNeverDeletesIt)
{
    // The repository stores the file under a name with "_" in place of the blank.
    const TestFolder folder;
    EXPECT_EQ(callNative("JniImportHBAFile", {folder.write("new one.grp", "firmware")}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniDeleteSoftwareResource", {LOCAL_HOST, localPort, "new_one.grp"}), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(std::string(clientRepository) + "new_one.grp"), "firmware")
        << "the native that deletes a file does nothing";
    EXPECT_EQ(callNative("JniImportHBAFile", {folder.path("none.grp")}), RM_STATUS_ERROR) << "this file does not exist";
}

TEST_F(LocalInfo, NewPersonalityIsConfiguredButNotCurrent)
{
    // The personality of a converged adapter says which protocols it supports. A new personality becomes current after
    // a restart of the host. At first, the adapter has "NIC+FCoE".
    const sim::TestAgent agent("jni-local=10.72.0.2", "", "converged.scn");

    // Returns the names of the personalities that have this mark: "current" or "configured".
    const auto getMarkedNames = [&](const char* mark) {
        const Java personalities = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, personalities}), RM_STATUS_OK);
        EXPECT_EQ(personalities.size(), 5);
        std::string names;
        for (const Java& personality : personalities.elements())
            if (personality[mark] == true)
                names += personality["name"].text();
        return names;
    };
    const auto changePersonality = [&](const char* name) {
        return callNative("JniChangeAdapterPersonality", {agent.host(), FIRST_NIC, name});
    };
    EXPECT_EQ(changePersonality("Other"), RM_STATUS_ERROR_PERSONALITY) << "the adapter has no such personality";

    // Each call into Java throws an exception in turn. The configuration must not change.
    const auto checkAfterException = [&](const std::string& failedCall, const Java& result) {
        SCOPED_TRACE("exception in " + failedCall);
        EXPECT_EQ(result, BRIDGE_EXCEPTION);
        EXPECT_EQ(getMarkedNames("configured"), "NIC+FCoE");
    };
    const Java resultWithoutException =
        repeatWithEachJavaCallFailing([&] { return changePersonality("iSCSI"); }, checkAfterException);
    EXPECT_EQ(resultWithoutException, RM_STATUS_OK);
    EXPECT_EQ(getMarkedNames("current"), "NIC+FCoE");
    EXPECT_EQ(getMarkedNames("configured"), "iSCSI");

    // Repeat the change. Each time, the remote host refuses a different request. If the change fails, the configuration
    // must remain the same.
    const auto checkAfterRefusal = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(getMarkedNames("configured"), outcome.status == RM_STATUS_OK ? "iSCSI" : "NIC+FCoE");
    };
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({.prepare = [&] { agent.sendOrder("deliver"); },  // restores the remote adapters
                                  .operation = [&] { return RM_STATUS(changePersonality("iSCSI").number()); },
                                  .check = checkAfterRefusal,
                                  .sources = {&requests}});
}

TEST_F(LocalInfo, ListsMorePersonalitiesThanFirstBufferHolds)
{
    // The remote host sends 10 of its 300 personalities in each reply. Their names fill the whole fields. The first
    // buffer of the native has space for only 256 personalities.
    constexpr int COUNT_IN_REPLY = 10, TOTAL = 300, CURRENT = 257, CONFIGURED = 299;
    constexpr uint32_t UNUSED = 0;
    constexpr size_t NAME_SIZE = 64;
    const sim::TestAgent agent("jni-local=10.72.0.2");
    const std::string numbers = formatWords({UNUSED, UNUSED, COUNT_IN_REPLY, TOTAL, CURRENT, CONFIGURED, UNUSED});
    agent.sendOrder(formatLongAcceptOrder(opcodes::PERSONALITIES,
                                          numbers + formatHex(std::string(COUNT_IN_REPLY * NAME_SIZE, 'p'))));

    const Java personalities = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, personalities}), RM_STATUS_OK);
    ASSERT_EQ(personalities.size(), TOTAL);
    EXPECT_EQ(personalities[CURRENT].lastArguments("setPersonalityInfo"),
              (JavaList{std::string(NAME_SIZE - 1, 'p'), true, false}))
        << "the arguments are: name, is current, is configured";
    EXPECT_EQ(personalities[CONFIGURED]["configured"], true);
}

TEST_F(LocalInfo, LogsFailedUpdate)
{
    // The path contains a format specifier, which must appear unchanged in the log. No capabilities of this port can be
    // read, so the log must not mention secure firmware.
    const sim::SystemLog log;
    constexpr HBA_NAME UNKNOWN_PORT = {{0x20, 0x01, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
    EXPECT_EQ(callNative("JniSystemLog", {CIM_HOST, UNKNOWN_PORT, RM_STATUS_ERROR_INVALID_ARG, "/tmp/%s.all"}),
              RM_STATUS_OK);

    // This adapter supports secure firmware, which is disabled. The log must contain this fact, and the number of the
    // status, which has no text.
    constexpr int UNKNOWN_STATUS = 9000;
    EXPECT_EQ(callNative("JniSystemLog", {LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), UNKNOWN_STATUS, "fw.grp"}),
              RM_STATUS_OK);

    // When secure firmware is enabled, the log must not say that it is disabled.
    port(DIREZOV_G6).changeSetting("secure-firmware", "1");
    EXPECT_EQ(callNative("JniSystemLog", {LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), UNKNOWN_STATUS, "fw.grp"}),
              RM_STATUS_OK);

    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0].level, LOG_ERR);
    EXPECT_EQ(lines[0].text,
              "Attempt to update adapter 20:01:AA:BB:CC:DD:EE:FF using image file '/tmp/%s.all' failed - "
              "error 4. Invalid Argument ");
    EXPECT_THAT(lines[1].text, testing::EndsWith("'fw.grp' failed - error 9000.  Secure Firmware is disabled."));
    EXPECT_THAT(lines[2].text, testing::EndsWith("'fw.grp' failed - error 9000.  "));
}
