// run: simhost --net jni-local=10.72.0.1
#include <gmock/gmock.h>

#include "RmAdapterInfo.h"
#include "RmLibrary.h"
#include "RmProductData.h"
#include "common/Settings.h"
#include "jni/info/tests/LongAccept.h"
#include "platform/testing/AgentCalls.h"
#include "platform/testing/ConvergedNames.h"
#include "platform/testing/JavaTest.h"
#include "platform/testing/SystemLog.h"
#include "platform/testing/TestAgent.h"
#include "platform/testing/TestFolder.h"

class LocalInfo : public LoadedJavaTest {
protected:
    static constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    const HBA_NAME newer = nameOf(port(0xE200));
};

TEST_F(LocalInfo, TheHostAndItsSoftware)
{
    const Java version = make("GenericStringWrapper");
    EXPECT_EQ(native("JniGetVersion", {105, version}), 2);
    EXPECT_EQ(native("JniGetVersion", {99, version}), 11);
    EXPECT_EQ(version.arguments("setGenericStringWrapper"), nullptr);
    EXPECT_EQ(native("JniGetVersion", {102, version}), 0);
    EXPECT_EQ(version.arguments("setGenericStringWrapper"), (JavaList{PRODUCT_VERSION, 0}));

    EXPECT_EQ(native("JniGetPlatform"), "Linux");
    EXPECT_THAT(native("JniGetAppInstallDir").text(), testing::StartsWith(gInstallDir));
    EXPECT_EQ(native("JniGetDIZAVersion"), "") << "no service tells one";
    char model[256];
    ASSERT_EQ(RM_GetAdapterType(0xF100, model), 0u);
    EXPECT_EQ(native("JniGetAdapterType", {0x0100F100}), std::string(model));
    EXPECT_EQ(native("JniGetAdapterType", {0x1234}), "");
    EXPECT_EQ(native("JniValidateWwn", {newer}), 0);
    EXPECT_EQ(native("JniValidateWwn", {HBA_NAME{{0x40, 0, 1, 2, 3, 4, 5, 6}}}), 5);
    EXPECT_EQ(native("JniGetDriverType", {HERE, newer}), 5);
    EXPECT_EQ(native("JniGetDriverType", {CIM_HOST, newer}), -1);
}

TEST_F(LocalInfo, PortsComeInTheOrderOfTheirIndexWithoutThoseThatCannotBeDescribed)
{
    const Java ports = make("ArrayList");
    const Java result = native("JniGetLocalAdapters", {ports});
    const int count = int(native("JniGetNumberOfLocalAdapters").number());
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
    const Java data = make("HbaVPDInfo");
    EXPECT_EQ(native("JniGetVPD", {CIM_HOST, newer, data}), 1001);
    ASSERT_EQ(native("JniGetVPD", {HERE, newer, data}), 0);
    const std::string serial = port(0xE200)->serialNumber;
    EXPECT_THAT(data.calls("addVPDAttr").elements(),
                testing::Contains(JavaList{Bytes{'S', 'N', 0, 0}, Bytes(serial.begin(), serial.end())}));

    const sim::TestAgent agent("jni-local=10.72.0.2");
    std::string entries;
    for (char letter = 'A'; letter < 'A' + 25; ++letter)
        entries += {'V', letter, 3, letter, 0, 'x'};
    agent.tell(acceptWith("10d", "00000000" + hex(entries) + "00"));
    const Java many = make("HbaVPDInfo");
    ASSERT_EQ(native("JniGetVPD", {agent.host(), FC_PORT, many}), 0);
    ASSERT_EQ(many.calls("addVPDAttr").size(), 20);
    EXPECT_EQ(many.arguments("addVPDAttr"), (JavaList{Bytes{'V', 'T', 0, 0}, Bytes{'T'}}));
}

TEST_F(LocalInfo, AFileIsImportedAndNeverDeleted)
{
    const TestFolder folder;
    EXPECT_EQ(native("JniImportHBAFile", {folder.write("new one.grp", "firmware")}), 0);
    EXPECT_EQ(native("JniDeleteSoftwareResource", {HERE, newer, "new_one.grp"}), 0);
    EXPECT_EQ(contentOf(std::string(clientRepository) + "new_one.grp"), "firmware");
    EXPECT_EQ(native("JniImportHBAFile", {folder.path("none.grp")}), 1);
}

TEST_F(LocalInfo, AChosenPersonalityIsConfiguredAndNotYetCurrent)
{
    const sim::TestAgent agent("jni-local=10.72.0.2", "", "converged.scn");
    const auto marked = [&](const char* mark) {
        const Java all = make("ArrayList");
        EXPECT_EQ(native("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, all}), 0);
        EXPECT_EQ(all.size(), 5);
        std::string names;
        for (const Java& each : all.elements())
            names += each[mark] == true ? each["name"].text() : "";
        return names;
    };
    const auto change = [&](const char* name) {
        return native("JniChangeAdapterPersonality", {agent.host(), FIRST_NIC, name});
    };
    EXPECT_EQ(change("Other"), 320);
    const Java result = sweepCalls([&] { return change("iSCSI"); },
                                   [&](const std::string& call, const Java& failed) {
                                       EXPECT_EQ(failed, 1002) << call;
                                       EXPECT_EQ(marked("configured"), "NIC+FCoE") << call;
                                   });
    EXPECT_EQ(result, 0);
    EXPECT_EQ(marked("current"), "NIC+FCoE");
    EXPECT_EQ(marked("configured"), "iSCSI");

    sim::AgentCalls requests(agent);
    sim::sweep({.prepare = [&] { agent.tell("deliver"); },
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
    agent.tell(longAcceptWith(
        "455", "00000000 00000000 0000000a 0000012c 00000101 0000012b 00000000" + hex(std::string(10 * 64, 'p'))));
    const Java all = make("ArrayList");
    ASSERT_EQ(native("JniGetAdapterPersonalityInfo", {agent.host(), FIRST_NIC, all}), 0);
    ASSERT_EQ(all.size(), 300);
    EXPECT_EQ(all[257].arguments("setPersonalityInfo"), (JavaList{std::string(63, 'p'), true, false}));
    EXPECT_EQ(all[299]["configured"], true);
}

TEST_F(LocalInfo, AFailedUpdateIsLogged)
{
    const sim::SystemLog log;
    const HBA_NAME stranger = {{0x20, 0x01, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
    EXPECT_EQ(native("JniSystemLog", {CIM_HOST, stranger, 4, "/tmp/%s.all"}), 0);
    EXPECT_EQ(native("JniSystemLog", {HERE, nameOf(port(0xE300)), 9000, "fw.grp"}), 0);
    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].level, LOG_ERR);
    EXPECT_EQ(lines[0].text,
              "Attempt to update adapter 20:01:AA:BB:CC:DD:EE:FF using image file '/tmp/%s.all' failed - "
              "error 4. Invalid Argument ");
    EXPECT_THAT(lines[1].text, testing::EndsWith("'fw.grp' failed - error 9000.  Secure Firmware is disabled."));
}
