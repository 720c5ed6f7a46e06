// run: simhost --net jni-local=10.72.0.1
#include <gmock/gmock.h>

#include "RmAdapterInfo.h"
#include "RmLibrary.h"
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
    static constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    const HBA_NAME newer = wwpnOf(port(0xE200));
};

TEST_F(LocalInfo, TheHostAndItsSoftware)
{
    const Java version = createObject("GenericStringWrapper");
    EXPECT_EQ(callNative("JniGetVersion", {105, version}), 2);
    EXPECT_EQ(callNative("JniGetVersion", {99, version}), 11);
    EXPECT_EQ(version.lastArguments("setGenericStringWrapper"), nullptr);
    EXPECT_EQ(callNative("JniGetVersion", {102, version}), 0);
    EXPECT_EQ(version.lastArguments("setGenericStringWrapper"), (JavaList{PRODUCT_VERSION, 0}));

    EXPECT_EQ(callNative("JniGetPlatform"), "Linux");
    EXPECT_THAT(callNative("JniGetAppInstallDir").text(), testing::StartsWith(gInstallDir));
    EXPECT_EQ(callNative("JniGetDIZAVersion"), "") << "no service tells one";
    char model[256];
    ASSERT_EQ(RM_GetAdapterType(0xF100, model), 0u);
    EXPECT_EQ(callNative("JniGetAdapterType", {0x0100F100}), std::string(model));
    EXPECT_EQ(callNative("JniGetAdapterType", {0x1234}), "");
    EXPECT_EQ(callNative("JniValidateWwn", {newer}), 0);
    EXPECT_EQ(callNative("JniValidateWwn", {HBA_NAME{{0x40, 0, 1, 2, 3, 4, 5, 6}}}), 5);
    EXPECT_EQ(callNative("JniGetDriverType", {LOCAL_HOST, newer}), 5);
    EXPECT_EQ(callNative("JniGetDriverType", {CIM_HOST, newer}), -1);
}

TEST_F(LocalInfo, PortsComeInTheOrderOfTheirIndexWithoutThoseThatCannotBeDescribed)
{
    const Java ports = createObject("ArrayList");
    const Java result = callNative("JniGetLocalAdapters", {ports});
    const int count = int(callNative("JniGetNumberOfLocalAdapters").number());
    int place = 0;
    RM_STATUS status = 0;
    for (int index = 0; index < count; ++index) {
        RM_LocalPort which{.adapterIndex = uint32_t(index), .word2 = 1};
        HBA_info_v2 info{};
        if ((status = RM_GetLocalHBAInfoV2(&which, &info)) != 0)
            continue;
        const Java port = ports[place++];
        const JavaList found = {port["portWWN"], port["hbaTypeString"],   port["hostName"],
                                port["mfgName"], port["hbaSerialNumber"], port["portNumber"]};
        EXPECT_EQ(Java(found), (JavaList{info.wwpn, info.modelDescription, info.hostName, info.manufacturer,
                                         info.serialNumber, info.vpdPortNumber}));
    }
    EXPECT_EQ(ports.size(), place);
    EXPECT_THAT(place, testing::AllOf(testing::Gt(5), testing::Lt(count)));
    EXPECT_EQ(result, status);
}

TEST_F(LocalInfo, ProductDataEndAfterTwentyEntries)
{
    using Bytes = std::vector<uint8_t>;
    const Java data = createObject("HbaVPDInfo");
    EXPECT_EQ(callNative("JniGetVPD", {CIM_HOST, newer, data}), 1001);
    ASSERT_EQ(callNative("JniGetVPD", {LOCAL_HOST, newer, data}), 0);
    const std::string serial = port(0xE200)->serialNumber;
    EXPECT_THAT(data.recordedCalls("addVPDAttr").elements(),
                testing::Contains(JavaList{Bytes{'S', 'N', 0, 0}, Bytes(serial.begin(), serial.end())}));

    const sim::TestAgent agent("jni-local=10.72.0.2");
    std::string entries;
    for (char letter = 'A'; letter < 'A' + 25; ++letter)
        entries += {'V', letter, 3, letter, 0, 'x'};
    agent.sendOrder(formatAcceptOrder("10d", "00000000" + formatHex(entries) + "00"));
    const Java many = createObject("HbaVPDInfo");
    ASSERT_EQ(callNative("JniGetVPD", {agent.host(), FC_PORT, many}), 0);
    ASSERT_EQ(many.recordedCalls("addVPDAttr").size(), 20);
    EXPECT_EQ(many.lastArguments("addVPDAttr"), (JavaList{Bytes{'V', 'T', 0, 0}, Bytes{'T'}}));
}

TEST_F(LocalInfo, AFileIsImportedAndNeverDeleted)
{
    const TestFolder folder;
    EXPECT_EQ(callNative("JniImportHBAFile", {folder.write("new one.grp", "firmware")}), 0);
    EXPECT_EQ(callNative("JniDeleteSoftwareResource", {LOCAL_HOST, newer, "new_one.grp"}), 0);
    EXPECT_EQ(contentOf(std::string(clientRepository) + "new_one.grp"), "firmware");
    EXPECT_EQ(callNative("JniImportHBAFile", {folder.path("none.grp")}), 1);
}

TEST_F(LocalInfo, AChosenPersonalityIsConfiguredAndNotYetCurrent)
{
    const sim::TestAgent agent("jni-local=10.72.0.2", "", "converged.scn");
    const auto marked = [&](const char* mark) {
        const Java all = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, all}), 0);
        EXPECT_EQ(all.size(), 5);
        std::string names;
        for (const Java& each : all.elements())
            names += each[mark] == true ? each["name"].text() : "";
        return names;
    };
    const auto change = [&](const char* name) {
        return callNative("JniChangeAdapterPersonality", {agent.host(), FIRST_NIC, name});
    };
    EXPECT_EQ(change("Other"), 320);
    const Java result = runWithEachCallFailing([&] { return change("iSCSI"); },
                                               [&](const std::string& call, const Java& failed) {
                                                   EXPECT_EQ(failed, 1002) << call;
                                                   EXPECT_EQ(marked("configured"), "NIC+FCoE") << call;
                                               });
    EXPECT_EQ(result, 0);
    EXPECT_EQ(marked("current"), "NIC+FCoE");
    EXPECT_EQ(marked("configured"), "iSCSI");

    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({.prepare = [&] { agent.sendOrder("deliver"); },
                                  .operation = [&] { return RM_STATUS(change("iSCSI").number()); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(marked("configured"), outcome.status ? "NIC+FCoE" : "iSCSI");
                                      },
                                  .sources = {&requests}});
}

TEST_F(LocalInfo, MorePersonalitiesThanTheFirstRoomHolds)
{
    const sim::TestAgent agent("jni-local=10.72.0.2");
    // Pages of 10 out of 300; number 257 is the current one, number 299 the configured one.
    agent.sendOrder(formatLongAcceptOrder("455", "00000000 00000000 0000000a 0000012c 00000101 0000012b 00000000" +
                                                     formatHex(std::string(10 * 64, 'p'))));
    const Java all = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, all}), 0);
    ASSERT_EQ(all.size(), 300);
    EXPECT_EQ(all[257].lastArguments("setPersonalityInfo"), (JavaList{std::string(63, 'p'), true, false}));
    EXPECT_EQ(all[299]["configured"], true);
}

TEST_F(LocalInfo, AFailedUpdateIsLogged)
{
    const sim::SystemLog log;
    const HBA_NAME stranger = {{0x20, 0x01, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
    EXPECT_EQ(callNative("JniSystemLog", {CIM_HOST, stranger, 4, "/tmp/%s.all"}), 0);
    EXPECT_EQ(callNative("JniSystemLog", {LOCAL_HOST, wwpnOf(port(0xE300)), 9000, "fw.grp"}), 0);
    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].level, LOG_ERR);
    EXPECT_EQ(lines[0].text,
              "Attempt to update adapter 20:01:AA:BB:CC:DD:EE:FF using image file '/tmp/%s.all' failed - "
              "error 4. Invalid Argument ");
    EXPECT_THAT(lines[1].text, testing::EndsWith("'fw.grp' failed - error 9000.  Secure Firmware is disabled."));
}
