// run: simhost --net jni-fip=10.87.0.1
#include "RmFcoe.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

enum WriteOpcode { ENTRY = 0x40E, PARAMS = 0x40C };
constexpr HBA_NAME FABRIC = {{0x10, 1, 2, 3, 4, 5, 6, 0xF7}}, SWITCH = {{0x20, 9, 8, 7, 6, 5, 4, 0xF3}};
constexpr int NAMES_GIVEN = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME, VLAN_IS_VALID = 0x20;

class Fip : public CnaTest {
protected:
    Fip() : CnaTest("jni-fip=10.87.0.2") {}

    static Java createChangedSettings()
    {
        return createObject("JxFcoeFipInfo")
            .set("ceeChangedFlag", true)
            .set("cinChangedFlag", true)
            .set("version", 1)
            .set("ceeVersion", 1)
            .set("fcMap", 0x123)
            .set("cinVlanId", 0x10000 + 301)
            .set("ceeVlanId", 402)
            .set("ceeVlanIDValid", 1)
            .set("ceeFlags", NAMES_GIVEN)
            .set("fabricName", FABRIC)
            .set("switchName", SWITCH);
    }
    Java write(const Java& info) const { return callNative("JniSetFip", {host, FCOE_FUNCTION, info}); }
    std::vector<int> takeWrites() const { return takeRequestOpcodes({ENTRY, PARAMS}); }

    static RM_FCF_CONNECT_ENTRY readStoredEntry(HBA_NAME host, HBA_NAME port)
    {
        std::vector<uint8_t> buffer(sizeof(RM_FCF_CONNECT_LIST) + sizeof(RM_FCF_CONNECT_ENTRY));
        auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(buffer.data());
        EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(host, port, list), RM_STATUS_OK);
        return list->entries[0];
    }
};

}  // namespace

TEST_F(Fip, WritesAndReadsFipSettingsOfLocalAndRemotePort)
{
    for (const auto& [testHost, function] : {std::pair{LOCAL_HOST, wwpnOf(port(0x0714))}, {host, FCOE_FUNCTION}}) {
        ASSERT_EQ(callNative("JniSetFip", {testHost, function, createChangedSettings()}), RM_STATUS_OK);
        RM_FCOE_FIP_PARAMS params{};
        ASSERT_EQ(RM_CNA_FCOE_GetFIPParams(testHost, function, &params), RM_STATUS_OK);
        EXPECT_THAT(params, testing::FieldsAre(1, testing::_, ElementsAre(0x0E, 0xFC, 0x23), 1, 301, testing::_));
        const RM_FCF_CONNECT_ENTRY entry = readStoredEntry(testHost, function);
        EXPECT_THAT(entry, testing::FieldsAre(testing::_, 402, testing::_, FABRIC, SWITCH, testing::_));

        const Java info = createObject("JxFcoeFipInfo");
        EXPECT_EQ(callNative("JniGetFip", {testHost, function, info}), RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("SetFcoeFipInfo"),
                  (JavaList{1, 1, 0x23, 301, 1, 402, 1, FABRIC, SWITCH, entry.flags}));

        // Write the settings back, with a VLAN that is not valid. The other flags of the entry remain.
        info.set("ceeChangedFlag", true).set("ceeVlanIDValid", 2);
        EXPECT_EQ(callNative("JniSetFip", {testHost, function, info}), RM_STATUS_OK);
        EXPECT_EQ(readStoredEntry(testHost, function).flags & (NAMES_GIVEN | VLAN_IS_VALID), uint32_t(NAMES_GIVEN));
    }
}

TEST_F(Fip, WritesOnlyChangedPartsAndNothingAfterException)
{
    EXPECT_EQ(write(createChangedSettings().set("ceeChangedFlag", false)), RM_STATUS_OK);
    EXPECT_THAT(takeWrites(), ElementsAre(PARAMS));
    EXPECT_EQ(write(createChangedSettings().set("cinChangedFlag", false)), RM_STATUS_OK);
    EXPECT_THAT(takeWrites(), ElementsAre(ENTRY));

    // After an exception, nothing is written. The exception is printed.
    const Java info = createChangedSettings();
    testing::internal::CaptureStderr();
    const Java lastResult = runWithEachCallFailing([&] { return write(info); },
                                                   [&](const std::string& call, const Java& result) {
                                                       EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
                                                       EXPECT_THAT(takeWrites(), IsEmpty()) << call;
                                                   });
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("getFcMap was made to fail"));
    EXPECT_EQ(lastResult, 0);
    EXPECT_THAT(takeWrites(), ElementsAre(ENTRY, PARAMS));

    // These natives report a missing method like an exception.
    hideName("JxFcoeFipInfo.getCINVlanIDValid");
    EXPECT_EQ(write(info), BRIDGE_EXCEPTION);
    hideName("JxFcoeFipInfo");
    EXPECT_EQ(write(info), BRIDGE_NO_CLASS);
}

TEST_F(Fip, ReportsFailureOfEachPart)
{
    constexpr int ENTRY_NOT_WRITTEN = 100;
    ASSERT_EQ(write(createChangedSettings()), RM_STATUS_OK);
    takeWrites();

    // The remote host refuses to write the entry, and then the parameters. The last number of an order is the status.
    agent.sendOrder("refuse 40e ff 1 4");
    EXPECT_EQ(write(createChangedSettings()), ENTRY_NOT_WRITTEN);
    EXPECT_THAT(takeWrites(), ElementsAre(ENTRY, PARAMS));
    agent.sendOrder("refuse 40c ff 1 5");
    EXPECT_EQ(write(createChangedSettings()), 5);

    // The remote host refuses to send the connect list, and then the parameters. Java receives the parameters if only
    // the list is missing.
    const Java info = createObject("JxFcoeFipInfo");
    agent.sendOrder("refuse 40d ff 1 6");
    EXPECT_EQ(callNative("JniGetFip", {host, FCOE_FUNCTION, info}), 6);
    agent.sendOrder("refuse 40b ff 1 3");
    EXPECT_EQ(callNative("JniGetFip", {host, FCOE_FUNCTION, info}), 3);
    EXPECT_EQ(info.recordedCalls("SetFcoeFipInfo"),
              Java(JavaList(1, JavaList{1, 0, 0x23, 301, 1, 0, 0, LOCAL_HOST, LOCAL_HOST, 0})));

    // Later changes succeed.
    agent.sendOrder("normal");
    EXPECT_EQ(write(createChangedSettings().set("ceeVlanId", 403)), RM_STATUS_OK);
    EXPECT_EQ(readStoredEntry(host, FCOE_FUNCTION).vlan_id, 403);
}

TEST_F(Fip, NeverTruncatesDumpDirectory)
{
    const std::string longestPath = "/" + std::string(254, 'd');
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, longestPath + "d"}), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_THAT(agent.receivedRequests(), IsEmpty());
    EXPECT_NE(callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, longestPath}), RM_STATUS_OK)
        << "this host does not change its directory";
    EXPECT_THAT(agent.receivedRequests(), ElementsAre(testing::HasSubstr(longestPath + '\0')));

    // After an exception, nothing is sent.
    takeRequestOpcodes({});
    testing::internal::CaptureStderr();
    runWithEachCallFailing(
        [&] {
            return callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, "/tmp"});
        },
        [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
            EXPECT_THAT(agent.receivedRequests(), IsEmpty()) << call;
        });
    testing::internal::GetCapturedStderr();

    // The remote host refuses the request with status 6. This host does not support it.
    agent.sendOrder("refuse 11d ff 1 6");
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, "/tmp"}), 6);
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {LOCAL_HOST, wwpnOf(port(0x0714)), "/tmp"}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}
