// run: simhost --net jni-dcb=10.86.0.1
#include "RmDcb.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

enum WriteOpcode { DCBX = 0x404, LLDP = 0x402, PFC = 0x406, TLV = 0x414, QCN = 0x435, GROUPS = 0x412 };
constexpr int BY_WWN = 0, BY_MAC = 3;      // the kind of port, which determines how it is identified
constexpr size_t RECORD_OFFSET = 104 + 4;  // where the record begins in the reply with all settings

class Dcb : public CnaTest {
protected:
    Dcb() : CnaTest("jni-dcb=10.86.0.2") {}

    Java read(HBA_NAME port = ROCE_NIC, bool defaults = false) const
    {
        const Java info = createObject("CnaCeeInfo");
        EXPECT_EQ(callNative("JniGetCnaCeeInfo", {host, port, info, BY_WWN, defaults}), RM_STATUS_OK);
        return info;
    }
    Java write(const Java& info, HBA_NAME port = ROCE_NIC) const
    {
        return callNative("JniSetCnaCeeInfo", {host, port, info, BY_WWN});
    }
    std::vector<int> takeWrites() const { return takeRequestOpcodes({DCBX, LLDP, PFC, TLV, QCN, GROUPS}); }

    RM_CEE_PARAMS readStoredParams(HBA_NAME port = ROCE_NIC) const
    {
        RM_CEE_PARAMS params{};
        EXPECT_EQ(RM_CNA_GetCEE_Params(host, port, &params), RM_STATUS_OK);
        return params;
    }

    // Returns the parts of the settings, in the order in which the native writes them.
    static JavaList getParts(const Java& info)
    {
        return {info["dcbxObj"],      info["lldpObj"],   info["pfcConfig"],
                info["tlvConfig"][0], info["qcnConfig"], info["priorityGroupConfig"]};
    }
    Java readAndMarkAllModified() const
    {
        const Java info = read();
        for (const Java& part : getParts(info))
            part.set("modified", true);
        return info;
    }

    static Java createPriorityList(std::initializer_list<int> set)
    {
        JavaList list(8, 0);
        for (const int priority : set)
            list[priority] = 1;
        return list;
    }
    static Java getFeature(const Java& part)
    {
        return getValues(part["feature"], {"featureName", "enabled", "willing", "advertise", "sync", "error"});
    }
    static Java getTlv(const Java& tlv) { return getValues(tlv, {"protocolSelector", "protocolId", "priorityList"}); }

    // The selector, the protocol and the priorities of each TLV
    using Tlvs = std::vector<std::array<uint32_t, 3>>;
    void writeTlvs(const Tlvs& tlvs) const
    {
        RM_CEE_APP_TLV record{.feature = {.bEnabled = 1}};
        for (size_t i = 0; i < tlvs.size(); ++i)
            record.entries[i] = {tlvs[i][0], tlvs[i][1], 0, tlvs[i][2]};
        ASSERT_EQ(RM_CNA_SetTLV(host, ROCE_NIC, &record), RM_STATUS_OK);
    }
    Tlvs readStoredTlvs() const
    {
        Tlvs tlvs;
        for (const RM_CEE_APP_ENTRY& entry : readStoredParams().tlvAdministered.entries)
            if (entry.ProtocolID)
                tlvs.push_back({entry.ProtocolSelector, entry.ProtocolID, entry.PriorityBitMap});
        return tlvs;
    }
};

}  // namespace

TEST_F(Dcb, ReadsRocePortWithCongestionNotification)
{
    const Java info = read();
    EXPECT_EQ(getValues(info["lldpObj"],
                        {"transmitEnabled", "receiveEnabled", "transmitPortDescEnabled", "transmitSystemDescEnabled",
                         "transmitSystemNameEnabled", "transmitSystemCapEnabled"}),
              (JavaList{true, false, true, true, false, false}));
    EXPECT_EQ(getValues(info["dcbxObj"], {"enabled", "dcbxMode", "operatingVersion", "maxVersion"}),
              (JavaList{true, 1, 2, 3}));

    const auto getGroups = [](const Java& groups) {
        return JavaList{groups["priorityMatrix"][0], groups["priorityMatrix"][2], groups["priorityMatrix"][7],
                        groups["priorityGroup15"],   groups["bandwidthList"],     groups["numPGSupported"]};
    };
    EXPECT_EQ(getGroups(info["priorityGroupConfig"]),
              (JavaList{createPriorityList({0, 1, 2, 5, 6}), createPriorityList({4}), createPriorityList({}),
                        createPriorityList({7}), JavaList{20, 50, 30, 0, 0, 0, 0, 0}, 8}));
    EXPECT_EQ(getGroups(info["priorityGroupActive"]),
              (JavaList{createPriorityList({0, 1, 2, 4, 6, 7}), createPriorityList({5}), createPriorityList({}),
                        createPriorityList({}), JavaList{15, 60, 25, 0, 0, 0, 0, 0}, 6}));
    EXPECT_EQ(getFeature(info["priorityGroupConfig"]), (JavaList{1, true, true, true, true, false}));

    EXPECT_EQ(getFeature(info["qcnConfig"]), (JavaList{3, true, false, true, false, false}));
    EXPECT_EQ(getValues(info["qcnConfig"], {"cnpvList", "readyList"}),
              (JavaList{createPriorityList({5}), createPriorityList({})}));
    EXPECT_EQ(getValues(info["qcnActive"], {"cnpvList", "readyList"}),
              (JavaList{createPriorityList({5}), createPriorityList({0, 5})}));

    // A port without this capability has no congestion notification.
    agent.sendOrder("lack 445");
    EXPECT_EQ(read()["qcnConfig"], nullptr);
}

TEST_F(Dcb, ReadsActiveSettingsAndDefaultsOfFcoePort)
{
    // The port takes over settings of the switch: these are the active settings.
    RM_CEE_PARAMS params = readStoredParams(FCOE_FUNCTION);
    params.pfcAdministered.feature.bWilling = params.tlvAdministered.feature.bWilling = 1;
    ASSERT_EQ(RM_CNA_SetCEE_Params(host, FCOE_FUNCTION, &params), RM_STATUS_OK);

    const Java info = read(FCOE_FUNCTION);
    EXPECT_EQ(info["pfcConfig"]["priorityList"], createPriorityList({3, 4}));
    EXPECT_EQ(info["pfcActive"]["priorityList"], createPriorityList({3, 5}));
    EXPECT_EQ(getFeature(info["pfcConfig"]), (JavaList{0, true, true, true, false, false}));
    EXPECT_EQ(getValues(info["pfcActive"]["feature"], {"sync", "error"}), (JavaList{true, false}));
    EXPECT_EQ(info["tlvConfig"].size(), 15);
    EXPECT_EQ(getTlv(info["tlvConfig"][0]), (JavaList{0, 0x8906, createPriorityList({3})}));
    EXPECT_EQ(info["tlvConfig"][1], nullptr);
    EXPECT_EQ(getTlv(info["tlvActive"][1]), (JavaList{0, 0x8914, createPriorityList({5})}));
    EXPECT_EQ(getValues(info, {"qcnActive", "qcnConfig"}), (JavaList{nullptr, nullptr}));

    EXPECT_EQ(read(FCOE_FUNCTION, true)["pfcConfig"]["priorityList"], createPriorityList({3}));
}

TEST_F(Dcb, KeepsIndexesOfTlvsAndReportsErrorFlag)
{
    // Only the TLVs 2 and 14 are used. The feature has only its error flag set, which Java receives last.
    std::vector<uint8_t> reply(RECORD_OFFSET + sizeof(RM_CEE_PARAMS));
    for (const size_t index : {2, 14})
        storeBe<uint32_t>(&reply[RECORD_OFFSET + 1208 + 40 + 16 * index + 4], uint32_t(100 + index));
    storeBe<uint32_t>(&reply[RECORD_OFFSET + 1208 + 16], 1);
    setAcceptReply("415", reply);

    const Java tlvs = read()["tlvConfig"];
    for (int index = 0; index < 15; ++index)
        EXPECT_EQ(tlvs[index] != nullptr, index == 2 || index == 14) << index;
    EXPECT_EQ(tlvs[14]["protocolId"], 114);
    EXPECT_EQ(getFeature(tlvs[14]), (JavaList{0, false, false, false, false, true}));
}

TEST_F(Dcb, ReadsRecordWithAllBitsSet)
{
    std::vector<uint8_t> reply(RECORD_OFFSET);
    reply.resize(RECORD_OFFSET + sizeof(RM_CEE_PARAMS), 0xFF);
    setAcceptReply("415", reply);
    const Java info = read();
    for (const char* block : {"tlvActive", "tlvConfig"})
        EXPECT_EQ(getTlv(info[block][14]), (JavaList{-1, -1, JavaList(8, 1)}));
}

TEST_F(Dcb, UsesMacOnlyForOneKindOfPort)
{
    const Java port = createObject("Wwn", {FCOE_FUNCTION}).set("mac", ROCE_NIC);
    for (const int kind : {0, 2, BY_MAC, 4}) {
        const Java info = createObject("CnaCeeInfo");
        EXPECT_EQ(callNative("JniGetCnaCeeInfo", {host, port, info, kind, false}), RM_STATUS_OK);
        EXPECT_EQ(info["qcnConfig"] != nullptr, kind == BY_MAC) << kind;
    }
    EXPECT_EQ(callNative("JniSetCnaCeeInfo", {host, port, readAndMarkAllModified(), BY_MAC}), RM_STATUS_OK);
    EXPECT_THAT(takeWrites(), testing::Contains(QCN));
    EXPECT_EQ(callNative("JniSetCnaCeeInfo", {host, port.set("mac", nullptr), readAndMarkAllModified(), BY_MAC}),
              BRIDGE_EXCEPTION)
        << "such a port needs a MAC address";
}

TEST_F(Dcb, FailedReadReturnsNothing)
{
    Java info;
    sim::AgentCalls requests(agent, "refuse", "ff 1 de");
    sim::testWithEachCallFailing(
        {.prepare = [&] { info = createObject("CnaCeeInfo"); },
         .operation =
             [&] {
                 return callNative("JniGetCnaCeeInfo", {host, ROCE_NIC, info, BY_WWN, false}).number();
             },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(outcome.status, RM_STATUS_ERROR);
                 EXPECT_EQ(info.lastArguments("setCnaCeeInfo"), nullptr);
             },
         .sources = {&requests}});

    // A failure counts as a port without DCB.
    const Java available = createObject("GenericInt");
    EXPECT_EQ(callNative("JniGetCnaDcbAvailability", {host, ROCE_NIC, available}), RM_STATUS_OK);
    EXPECT_EQ(available["value"], 1);
    agent.sendOrder("refuse 403 ff 1 de");
    EXPECT_EQ(callNative("JniGetCnaDcbAvailability", {host, ROCE_NIC, available}), RM_STATUS_OK);
    EXPECT_EQ(available["value"], 0);
}

TEST_F(Dcb, WritesOnlyModifiedPart)
{
    const Java info = read();
    const JavaList parts = getParts(info);

    // Change all parts, but mark none of them as modified. Nothing is written.
    parts[0].set("dcbxMode", 0);
    parts[1].set("receiveEnabled", true).set("transmitPortDescEnabled", false).set("transmitSystemNameEnabled", true);
    parts[2].set("priorityList", createPriorityList({1, 7}))["feature"].set("willing", true).set("advertise", false);
    parts[3].set("protocolSelector", 1).set("protocolId", 4791).set("priorityList", createPriorityList({6}));
    parts[4]["feature"].set("enabled", false);
    JavaList matrix(8, createPriorityList({}));
    matrix[0] = createPriorityList({0, 1, 2, 3});
    matrix[7] = createPriorityList({4, 5});
    parts[5].set("priorityMatrix", matrix).set("priorityGroup15", createPriorityList({6, 7}));
    parts[5].set("bandwidthList", JavaList{35, 0, 0, 0, 0, 0, 0, 65});
    EXPECT_EQ(write(info), RM_STATUS_OK);
    EXPECT_THAT(takeWrites(), IsEmpty());

    // Mark one part after the other. Each time, only this part is written.
    const WriteOpcode WRITES[] = {DCBX, LLDP, PFC, TLV, QCN, GROUPS};
    for (size_t i = 0; i < parts.size(); ++i) {
        parts[i].set("modified", true);
        EXPECT_EQ(write(info), RM_STATUS_OK);
        EXPECT_THAT(takeWrites(), ElementsAre(WRITES[i]));
        EXPECT_EQ(parts[i].recordedCalls("setCommitStatus"), Java(JavaList(1, JavaList{RM_STATUS_OK}))) << i;
        parts[i].set("modified", false);
    }

    // Now the port has all changes.
    const RM_CEE_PARAMS stored = readStoredParams();
    EXPECT_THAT(stored.dcbx, testing::FieldsAre(1, 2, 3, 0, testing::_));
    EXPECT_THAT(stored.lldp, testing::FieldsAre(1, 1, 0, 1, 1, 0, testing::_));
    EXPECT_EQ(stored.pfcAdministered.PriorityBitMap, 0x82u);
    EXPECT_THAT(stored.pfcAdministered.feature, testing::FieldsAre(0, 1, 1, 0, 0, 0));
    EXPECT_EQ(readStoredTlvs(), (Tlvs{{1, 4791, 0x40}}));
    EXPECT_THAT(stored.pgAdministered.Bandwidth, ElementsAre(35, 0, 0, 0, 0, 0, 0, 65));
    EXPECT_THAT(stored.pgAdministered.PriorityMembership, ElementsAre(0x0F, 0, 0, 0, 0, 0, 0, 0x30));
    EXPECT_EQ(stored.pgAdministered.PG15PriorityMembership, 0xC0u);
    RM_QCN_PARAMS qcn{};
    ASSERT_EQ(RM_CNA_GetQCN_Params(host, ROCE_NIC, &qcn), RM_STATUS_OK);
    EXPECT_THAT(qcn.administered.feature, testing::FieldsAre(3, 0, 0, 0, 0, 0));
}

TEST_F(Dcb, DisablingCongestionNotificationKeepsPriorities)
{
    for (const bool isEnabled : {false, true}) {
        const Java info = read();
        info["qcnConfig"].set("modified", true)["feature"].set("enabled", isEnabled);
        EXPECT_EQ(write(info), RM_STATUS_OK);
        const Java stored = read()["qcnConfig"];
        EXPECT_EQ(getFeature(stored), (JavaList{3, isEnabled, isEnabled, isEnabled, false, false}));
        EXPECT_EQ(stored["cnpvList"], createPriorityList({5}));
    }
}

TEST_F(Dcb, KeepsTlvsThatUserCannotEdit)
{
    const Tlvs FIVE = {{0, 0x8906, 1}, {0, 0x8914, 2}, {0, 0x8915, 4}, {1, 4791, 8}, {1, 3260, 16}};
    // The user replaces one of the first two TLVs, or removes it (protocol 0). A new TLV with the same selector and
    // protocol as another one replaces that, too.
    const struct {
        int index, selector, protocol;
        Tlvs expected;
    } rows[] = {
        {1, 0, 4791, {FIVE[0], {0, 4791, 2}, FIVE[2], FIVE[3], FIVE[4]}},
        {1, 1, 4791, {FIVE[0], {1, 4791, 2}, FIVE[2], FIVE[4]}},
        {1, 0, 0, {FIVE[0], FIVE[2], FIVE[3], FIVE[4]}},
        {0, 0, 0, {FIVE[1], FIVE[2], FIVE[3], FIVE[4]}},
    };
    for (const auto& [index, selector, protocol, expected] : rows) {
        writeTlvs(FIVE);
        const Java info = read();
        info["tlvConfig"][index].set("protocolSelector", selector).set("protocolId", protocol).set("modified", true);
        EXPECT_EQ(write(info), RM_STATUS_OK);
        EXPECT_EQ(readStoredTlvs(), expected);
        EXPECT_EQ(info["tlvConfig"][0].lastArguments("setCommitStatus"), JavaList{0});
        EXPECT_EQ(info["tlvConfig"][1].lastArguments("setCommitStatus"), nullptr);
    }
}

TEST_F(Dcb, ReportsRefusalToItsPartAndWritesOthers)
{
    const std::map<int, size_t> PART_BY_OPCODE = {{DCBX, 0},  {LLDP, 1},  {PFC, 2}, {0x413, 3}, {TLV, 3},
                                                  {0x200, 4}, {0x434, 4}, {QCN, 4}, {GROUPS, 5}};
    // These requests only read something before a part is written. If they fail, the part is not written.
    constexpr int READS[] = {0x200, 0x413, 0x434};
    Java info;
    sim::AgentCalls requests(agent);
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK);
        const JavaList parts = getParts(info);
        for (size_t i = 0; i < parts.size(); ++i)
            EXPECT_EQ(parts[i].lastArguments("setCommitStatus")[0] != RM_STATUS_OK,
                      i == PART_BY_OPCODE.at(outcome.failedCall.command))
                << i;
        const bool wasOnlyARead = std::ranges::count(READS, outcome.failedCall.command) > 0;
        EXPECT_EQ(takeWrites().size(), wasOnlyARead ? 5u : 6u);

        const Java secondInfo = readAndMarkAllModified();
        EXPECT_EQ(write(secondInfo), RM_STATUS_OK);
        EXPECT_EQ(getParts(secondInfo)[PART_BY_OPCODE.at(outcome.failedCall.command)].lastArguments("setCommitStatus"),
                  JavaList{0});
    };
    const size_t checked =
        sim::testWithEachCallFailing({.prepare = [&] { resetAdapters(), info = readAndMarkAllModified(); },
                                      .operation = [&] { return write(info).number(); },
                                      .check = check,
                                      .sources = {&requests}});
    EXPECT_EQ(checked, 10u);

    // The native itself only fails if the priority groups are not modified, and if it cannot read whether the port
    // supports congestion notification.
    info["priorityGroupConfig"].set("modified", false);
    agent.sendOrder("refuse 200 ff 1 1");
    EXPECT_NE(write(info), RM_STATUS_OK);
}

TEST_F(Dcb, WritesNothingAfterPartThatCannotBeRead)
{
    const Java info = readAndMarkAllModified();
    const auto check = [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
        // Each part that has been written before the exception has received its status.
        const auto isCommit = [](const std::string& each) { return each.ends_with(".setCommitStatus"); };
        EXPECT_EQ(takeWrites().size(), size_t(std::ranges::count_if(callsIntoJava(), isCommit))) << call;
    };
    EXPECT_EQ(runWithEachCallFailing([&] { return write(info); }, check), RM_STATUS_OK);
    EXPECT_THAT(takeWrites(), ElementsAre(DCBX, LLDP, PFC, TLV, QCN, GROUPS));

    // If the list of priorities is too short, the native ends before it writes PFC.
    info["pfcConfig"].set("priorityList", JavaList(7, 0));
    EXPECT_EQ(write(info), BRIDGE_NO_OBJECT);
    EXPECT_THAT(takeWrites(), ElementsAre(DCBX, LLDP));
}
