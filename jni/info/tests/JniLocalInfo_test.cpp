// run: simhost --net jni-local=10.72.0.1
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
    static constexpr int BRIDGE_NO_METHOD = 1001;  // the result of JniGetVPD() after any failure
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native if Java throws an exception
    static constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    const HBA_NAME localPort = wwpnOf(port(0xE200));
};

TEST_F(LocalInfo, ReadsHostAndSoftware)
{
    // Java receives the version of the management software, but nothing after a failure.
    constexpr int UNKNOWN_VERSION = 99;
    const Java version = createObject("GenericStringWrapper");
    EXPECT_EQ(callNative("JniGetVersion", {VERSION_CNA_SERVICE, version}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetVersion", {UNKNOWN_VERSION, version}), RM_STATUS_ERROR_VERSION_TYPE);
    EXPECT_EQ(version.lastArguments("setGenericStringWrapper"), nullptr);
    EXPECT_EQ(callNative("JniGetVersion", {VERSION_API, version}), RM_STATUS_OK);
    EXPECT_EQ(version.lastArguments("setGenericStringWrapper"), (JavaList{PRODUCT_VERSION, 0}));

    // Operating system, installation folder, and the version of a service that this host does not have
    EXPECT_EQ(callNative("JniGetPlatform"), "Linux");
    EXPECT_THAT(callNative("JniGetAppInstallDir").text(), testing::StartsWith(gInstallDir));
    EXPECT_EQ(callNative("JniGetDIZAVersion"), "");

    // Model names, port names and driver types. A CIM host does not report a driver type.
    char model[256];
    ASSERT_EQ(RM_GetAdapterType(0xF100, model), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetAdapterType", {0x0100F100}), std::string(model));
    EXPECT_EQ(callNative("JniGetAdapterType", {0x1234}), "");
    EXPECT_EQ(callNative("JniValidateWwn", {localPort}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniValidateWwn", {HBA_NAME{{0x40, 0, 1, 2, 3, 4, 5, 6}}}), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(callNative("JniGetDriverType", {LOCAL_HOST, localPort}), LINUX_FROM_8);
    EXPECT_EQ(callNative("JniGetDriverType", {CIM_HOST, localPort}), -1);
}

TEST_F(LocalInfo, ListsLocalPortsThatCanBeRead)
{
    const Java ports = createObject("ArrayList");
    const Java result = callNative("JniGetLocalAdapters", {ports});
    const int count = int(callNative("JniGetNumberOfLocalAdapters").number());
    int listIndex = 0;
    RM_STATUS status = 0;
    for (int index = 0; index < count; ++index) {
        RM_LocalPort which{.adapterIndex = uint32_t(index), .word2 = 1};
        HBA_info_v2 info{};
        if ((status = RM_GetLocalHBAInfoV2(&which, &info)) != 0)
            continue;
        const Java port = ports[listIndex++];
        const JavaList javaValues = {port["portWWN"], port["hbaTypeString"],   port["hostName"],
                                     port["mfgName"], port["hbaSerialNumber"], port["portNumber"]};
        EXPECT_EQ(Java(javaValues), (JavaList{info.wwpn, info.modelDescription, info.hostName, info.manufacturer,
                                              info.serialNumber, info.vpdPortNumber}));
    }
    EXPECT_EQ(ports.size(), listIndex);
    EXPECT_THAT(listIndex, testing::AllOf(testing::Gt(5), testing::Lt(count)));
    EXPECT_EQ(result, status);
}

TEST_F(LocalInfo, ReadsTwentyProductDataEntriesAtMost)
{
    using Bytes = std::vector<uint8_t>;
    const Java data = createObject("HbaVPDInfo");
    EXPECT_EQ(callNative("JniGetVPD", {CIM_HOST, localPort, data}), BRIDGE_NO_METHOD);
    ASSERT_EQ(callNative("JniGetVPD", {LOCAL_HOST, localPort, data}), RM_STATUS_OK);
    const std::string serial = port(0xE200)->serialNumber;
    EXPECT_THAT(data.recordedCalls("addVPDAttr").elements(),
                testing::Contains(JavaList{Bytes{'S', 'N', 0, 0}, Bytes(serial.begin(), serial.end())}));

    // The remote host has 25 entries.
    const sim::TestAgent agent("jni-local=10.72.0.2");
    std::string entries;
    for (char letter = 'A'; letter < 'A' + 25; ++letter)
        entries += {'V', letter, 3, letter, 0, 'x'};
    agent.sendOrder(formatAcceptOrder("10d", "00000000" + formatHex(entries) + "00"));
    const Java many = createObject("HbaVPDInfo");
    ASSERT_EQ(callNative("JniGetVPD", {agent.host(), FC_PORT, many}), RM_STATUS_OK);
    ASSERT_EQ(many.recordedCalls("addVPDAttr").size(), 20);
    EXPECT_EQ(many.lastArguments("addVPDAttr"), (JavaList{Bytes{'V', 'T', 0, 0}, Bytes{'T'}}));
}

TEST_F(LocalInfo, ImportsFirmwareFileAndNeverDeletesIt)
{
    const TestFolder folder;
    EXPECT_EQ(callNative("JniImportHBAFile", {folder.write("new one.grp", "firmware")}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniDeleteSoftwareResource", {LOCAL_HOST, localPort, "new_one.grp"}), RM_STATUS_OK);
    EXPECT_EQ(contentOf(std::string(clientRepository) + "new_one.grp"), "firmware");
    EXPECT_EQ(callNative("JniImportHBAFile", {folder.path("none.grp")}), RM_STATUS_ERROR);
}

TEST_F(LocalInfo, NewPersonalityIsConfiguredButNotCurrent)
{
    const sim::TestAgent agent("jni-local=10.72.0.2", "", "converged.scn");
    // Returns the names of the personalities that have this mark: "current" or "configured".
    const auto getMarkedNames = [&](const char* mark) {
        const Java all = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, all}), RM_STATUS_OK);
        EXPECT_EQ(all.size(), 5);
        std::string names;
        for (const Java& each : all.elements())
            names += each[mark] == true ? each["name"].text() : "";
        return names;
    };
    const auto change = [&](const char* name) {
        return callNative("JniChangeAdapterPersonality", {agent.host(), FIRST_NIC, name});
    };
    EXPECT_EQ(change("Other"), RM_STATUS_ERROR_PERSONALITY);
    const Java result = runWithEachCallFailing([&] { return change("iSCSI"); },
                                               [&](const std::string& call, const Java& failed) {
                                                   EXPECT_EQ(failed, BRIDGE_EXCEPTION) << call;
                                                   EXPECT_EQ(getMarkedNames("configured"), "NIC+FCoE") << call;
                                               });
    EXPECT_EQ(result, 0);
    EXPECT_EQ(getMarkedNames("current"), "NIC+FCoE");
    EXPECT_EQ(getMarkedNames("configured"), "iSCSI");

    // After a refused request, the configuration has not changed.
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({.prepare = [&] { agent.sendOrder("deliver"); },
                                  .operation = [&] { return RM_STATUS(change("iSCSI").number()); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(getMarkedNames("configured"),
                                                    outcome.status ? "NIC+FCoE" : "iSCSI");
                                      },
                                  .sources = {&requests}});
}

TEST_F(LocalInfo, ListsMorePersonalitiesThanFirstBufferHolds)
{
    const sim::TestAgent agent("jni-local=10.72.0.2");
    // The remote host has 300 personalities, and sends 10 in each reply. Number 257 is current, and number 299 is
    // configured.
    agent.sendOrder(formatLongAcceptOrder("455", "00000000 00000000 0000000a 0000012c 00000101 0000012b 00000000" +
                                                     formatHex(std::string(10 * 64, 'p'))));
    const Java all = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, all}), RM_STATUS_OK);
    ASSERT_EQ(all.size(), 300);
    EXPECT_EQ(all[257].lastArguments("setPersonalityInfo"), (JavaList{std::string(63, 'p'), true, false}));
    EXPECT_EQ(all[299]["configured"], true);
}

TEST_F(LocalInfo, LogsFailedUpdate)
{
    const sim::SystemLog log;
    constexpr int UNKNOWN_STATUS = 9000;
    const HBA_NAME unknownPort = {{0x20, 0x01, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
    EXPECT_EQ(callNative("JniSystemLog", {CIM_HOST, unknownPort, RM_STATUS_ERROR_INVALID_ARG, "/tmp/%s.all"}),
              RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSystemLog", {LOCAL_HOST, wwpnOf(port(0xE300)), UNKNOWN_STATUS, "fw.grp"}), RM_STATUS_OK);
    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].level, LOG_ERR);
    EXPECT_EQ(lines[0].text,
              "Attempt to update adapter 20:01:AA:BB:CC:DD:EE:FF using image file '/tmp/%s.all' failed - "
              "error 4. Invalid Argument ");
    EXPECT_THAT(lines[1].text, testing::EndsWith("'fw.grp' failed - error 9000.  Secure Firmware is disabled."));
}
