// run: simhost --net jni-fip=10.87.0.1
#include "RmFcoe.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

enum Write { ENTRY = 0x40E, PARAMS = 0x40C };
constexpr HBA_NAME FABRIC = {{0x10, 1, 2, 3, 4, 5, 6, 0xF7}}, SWITCH = {{0x20, 9, 8, 7, 6, 5, 4, 0xF3}};
constexpr int NAMES_GIVEN = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME, VLAN_IS_VALID = 0x20;

class Fip : public CnaTest {
protected:
    Fip() : CnaTest("jni-fip=10.87.0.2") {}

    static Java changed()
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

    static RM_FCF_CONNECT_ENTRY heldEntry(HBA_NAME host, HBA_NAME port)
    {
        std::vector<uint8_t> room(sizeof(RM_FCF_CONNECT_LIST) + sizeof(RM_FCF_CONNECT_ENTRY));
        auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(room.data());
        EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(host, port, list), 0u);
        return list->entries[0];
    }
};

}  // namespace

TEST_F(Fip, IsSetAndReadBackHereAndOnAnotherHost)
{
    for (const auto& [where, function] : {std::pair{LOCAL_HOST, wwpnOf(port(0x0714))}, {host, FCOE_FUNCTION}}) {
        ASSERT_EQ(callNative("JniSetFip", {where, function, changed()}), 0);
        RM_FCOE_FIP_PARAMS params{};
        ASSERT_EQ(RM_CNA_FCOE_GetFIPParams(where, function, &params), 0u);
        EXPECT_THAT(params, testing::FieldsAre(1, testing::_, ElementsAre(0x0E, 0xFC, 0x23), 1, 301, testing::_));
        const RM_FCF_CONNECT_ENTRY entry = heldEntry(where, function);
        EXPECT_THAT(entry, testing::FieldsAre(testing::_, 402, testing::_, FABRIC, SWITCH, testing::_));

        const Java info = createObject("JxFcoeFipInfo");
        EXPECT_EQ(callNative("JniGetFip", {where, function, info}), 0);
        EXPECT_EQ(info.lastArguments("SetFcoeFipInfo"),
                  (JavaList{1, 1, 0x23, 301, 1, 402, 1, FABRIC, SWITCH, entry.flags}));

        info.set("ceeChangedFlag", true).set("ceeVlanIDValid", 2);
        EXPECT_EQ(callNative("JniSetFip", {where, function, info}), 0);
        EXPECT_EQ(heldEntry(where, function).flags & (NAMES_GIVEN | VLAN_IS_VALID), uint32_t(NAMES_GIVEN));
    }
}

TEST_F(Fip, OnlyWhatHasChangedIsWrittenAndOnlyWhenAllOfItWasRead)
{
    EXPECT_EQ(write(changed().set("ceeChangedFlag", false)), 0);
    EXPECT_THAT(takeWrites(), ElementsAre(PARAMS));
    EXPECT_EQ(write(changed().set("cinChangedFlag", false)), 0);
    EXPECT_THAT(takeWrites(), ElementsAre(ENTRY));

    const Java info = changed();
    testing::internal::CaptureStderr();
    const Java last = runWithEachCallFailing([&] { return write(info); },
                                 [&](const std::string& call, const Java& result) {
                                     EXPECT_EQ(result, 1002) << call;
                                     EXPECT_THAT(takeWrites(), IsEmpty()) << call;
                                 });
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("getFcMap was made to fail"));
    EXPECT_EQ(last, 0);
    EXPECT_THAT(takeWrites(), ElementsAre(ENTRY, PARAMS));

    hideName("JxFcoeFipInfo.getCINVlanIDValid");
    EXPECT_EQ(write(info), 1002);
    hideName("JxFcoeFipInfo");
    EXPECT_EQ(write(info), 1000);
}

TEST_F(Fip, ThePartsFailOneByOne)
{
    ASSERT_EQ(write(changed()), 0);
    takeWrites();
    agent.sendOrder("refuse 40e ff 1 4");
    EXPECT_EQ(write(changed()), 100);
    EXPECT_THAT(takeWrites(), ElementsAre(ENTRY, PARAMS));
    agent.sendOrder("refuse 40c ff 1 5");
    EXPECT_EQ(write(changed()), 5);

    const Java info = createObject("JxFcoeFipInfo");
    agent.sendOrder("refuse 40d ff 1 6");
    EXPECT_EQ(callNative("JniGetFip", {host, FCOE_FUNCTION, info}), 6);
    agent.sendOrder("refuse 40b ff 1 3");
    EXPECT_EQ(callNative("JniGetFip", {host, FCOE_FUNCTION, info}), 3);
    EXPECT_EQ(info.recordedCalls("SetFcoeFipInfo"), Java(JavaList(1, JavaList{1, 0, 0x23, 301, 1, 0, 0, LOCAL_HOST, LOCAL_HOST, 0})));

    agent.sendOrder("normal");
    EXPECT_EQ(write(changed().set("ceeVlanId", 403)), 0);
    EXPECT_EQ(heldEntry(host, FCOE_FUNCTION).vlan_id, 403);
}

TEST_F(Fip, TheDumpDirectoryReachesTheAgentWholeOrNotAtAll)
{
    const std::string longest = "/" + std::string(254, 'd');
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, longest + "d"}), 4);
    EXPECT_THAT(agent.receivedRequests(), IsEmpty());
    EXPECT_NE(callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, longest}), 0) << "this agent keeps its own";
    EXPECT_THAT(agent.receivedRequests(), ElementsAre(testing::HasSubstr(longest + '\0')));
    takeRequestOpcodes({});
    testing::internal::CaptureStderr();
    runWithEachCallFailing(
        [&] {
            return callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, "/tmp"});
        },
        [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            EXPECT_THAT(agent.receivedRequests(), IsEmpty()) << call;
        });
    testing::internal::GetCapturedStderr();
    agent.sendOrder("refuse 11d ff 1 6");
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, "/tmp"}), 6);
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {LOCAL_HOST, wwpnOf(port(0x0714)), "/tmp"}), 2);
}
