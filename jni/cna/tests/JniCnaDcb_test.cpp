// run: simhost --net jni-dcb=10.86.0.1
#include "RmDcb.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

enum Write { DCBX = 0x404, LLDP = 0x402, PFC = 0x406, TLV = 0x414, QCN = 0x435, GROUPS = 0x412 };
constexpr int BY_WWN = 0, BY_MAC = 3;
constexpr size_t RECORD = 104 + 4;  // in the reply with all settings

class Dcb : public CnaTest {
protected:
    Dcb() : CnaTest("jni-dcb=10.86.0.2") {}

    Java read(HBA_NAME port = ROCE_NIC, bool defaults = false) const
    {
        const Java info = createObject("CnaCeeInfo");
        EXPECT_EQ(callNative("JniGetCnaCeeInfo", {host, port, info, BY_WWN, defaults}), 0);
        return info;
    }
    Java write(const Java& info, HBA_NAME port = ROCE_NIC) const
    {
        return callNative("JniSetCnaCeeInfo", {host, port, info, BY_WWN});
    }
    std::vector<int> takeWrites() const { return takeRequestOpcodes({DCBX, LLDP, PFC, TLV, QCN, GROUPS}); }

    RM_CEE_PARAMS held(HBA_NAME port = ROCE_NIC) const
    {
        RM_CEE_PARAMS params{};
        EXPECT_EQ(RM_CNA_GetCEE_Params(host, port, &params), 0u);
        return params;
    }

    // In the order of their writes.
    static JavaList partsOf(const Java& info)
    {
        return {info["dcbxObj"],      info["lldpObj"],   info["pfcConfig"],
                info["tlvConfig"][0], info["qcnConfig"], info["priorityGroupConfig"]};
    }
    Java allModified() const
    {
        const Java info = read();
        for (const Java& part : partsOf(info))
            part.set("modified", true);
        return info;
    }

    static Java priorities(std::initializer_list<int> set)
    {
        JavaList list(8, 0);
        for (const int priority : set)
            list[priority] = 1;
        return list;
    }
    static Java featureOf(const Java& part)
    {
        return getValues(part["feature"], {"featureName", "enabled", "willing", "advertise", "sync", "error"});
    }
    static Java tlvOf(const Java& tlv) { return getValues(tlv, {"protocolSelector", "protocolId", "priorityList"}); }

    // As selector, protocol and priorities.
    using Tlvs = std::vector<std::array<uint32_t, 3>>;
    void giveTlvs(const Tlvs& tlvs) const
    {
        RM_CEE_APP_TLV record{.feature = {.bEnabled = 1}};
        for (size_t i = 0; i < tlvs.size(); ++i)
            record.entries[i] = {tlvs[i][0], tlvs[i][1], 0, tlvs[i][2]};
        ASSERT_EQ(RM_CNA_SetTLV(host, ROCE_NIC, &record), 0u);
    }
    Tlvs heldTlvs() const
    {
        Tlvs tlvs;
        for (const RM_CEE_APP_ENTRY& entry : held().tlvAdministered.entries)
            if (entry.ProtocolID)
                tlvs.push_back({entry.ProtocolSelector, entry.ProtocolID, entry.PriorityBitMap});
        return tlvs;
    }
};

}  // namespace

TEST_F(Dcb, ARocePortIsReadWithCongestionNotification)
{
    const Java info = read();
    EXPECT_EQ(getValues(info["lldpObj"],
                       {"transmitEnabled", "receiveEnabled", "transmitPortDescEnabled", "transmitSystemDescEnabled",
                        "transmitSystemNameEnabled", "transmitSystemCapEnabled"}),
              (JavaList{true, false, true, true, false, false}));
    EXPECT_EQ(getValues(info["dcbxObj"], {"enabled", "dcbxMode", "operatingVersion", "maxVersion"}),
              (JavaList{true, 1, 2, 3}));

    const auto groupsOf = [](const Java& groups) {
        return JavaList{groups["priorityMatrix"][0], groups["priorityMatrix"][2], groups["priorityMatrix"][7],
                        groups["priorityGroup15"],   groups["bandwidthList"],     groups["numPGSupported"]};
    };
    EXPECT_EQ(groupsOf(info["priorityGroupConfig"]),
              (JavaList{priorities({0, 1, 2, 5, 6}), priorities({4}), priorities({}), priorities({7}),
                        JavaList{20, 50, 30, 0, 0, 0, 0, 0}, 8}));
    EXPECT_EQ(groupsOf(info["priorityGroupActive"]),
              (JavaList{priorities({0, 1, 2, 4, 6, 7}), priorities({5}), priorities({}), priorities({}),
                        JavaList{15, 60, 25, 0, 0, 0, 0, 0}, 6}));
    EXPECT_EQ(featureOf(info["priorityGroupConfig"]), (JavaList{1, true, true, true, true, false}));

    EXPECT_EQ(featureOf(info["qcnConfig"]), (JavaList{3, true, false, true, false, false}));
    EXPECT_EQ(getValues(info["qcnConfig"], {"cnpvList", "readyList"}), (JavaList{priorities({5}), priorities({})}));
    EXPECT_EQ(getValues(info["qcnActive"], {"cnpvList", "readyList"}), (JavaList{priorities({5}), priorities({0, 5})}));

    agent.sendOrder("lack 445");
    EXPECT_EQ(read()["qcnConfig"], nullptr);
}

TEST_F(Dcb, AnFcoePortTellsWhatItTookFromItsPartnerAndItsDefaults)
{
    RM_CEE_PARAMS params = held(FCOE_FUNCTION);
    params.pfcAdministered.feature.bWilling = params.tlvAdministered.feature.bWilling = 1;
    ASSERT_EQ(RM_CNA_SetCEE_Params(host, FCOE_FUNCTION, &params), 0u);

    const Java info = read(FCOE_FUNCTION);
    EXPECT_EQ(info["pfcConfig"]["priorityList"], priorities({3, 4}));
    EXPECT_EQ(info["pfcActive"]["priorityList"], priorities({3, 5}));
    EXPECT_EQ(featureOf(info["pfcConfig"]), (JavaList{0, true, true, true, false, false}));
    EXPECT_EQ(getValues(info["pfcActive"]["feature"], {"sync", "error"}), (JavaList{true, false}));
    EXPECT_EQ(info["tlvConfig"].size(), 15);
    EXPECT_EQ(tlvOf(info["tlvConfig"][0]), (JavaList{0, 0x8906, priorities({3})}));
    EXPECT_EQ(info["tlvConfig"][1], nullptr);
    EXPECT_EQ(tlvOf(info["tlvActive"][1]), (JavaList{0, 0x8914, priorities({5})}));
    EXPECT_EQ(getValues(info, {"qcnActive", "qcnConfig"}), (JavaList{nullptr, nullptr}));

    EXPECT_EQ(read(FCOE_FUNCTION, true)["pfcConfig"]["priorityList"], priorities({3}));
}

TEST_F(Dcb, TlvsKeepTheirPlacesAndSyncIsNotError)
{
    std::vector<uint8_t> reply(RECORD + sizeof(RM_CEE_PARAMS));
    for (const size_t place : {2, 14})
        storeBe<uint32_t>(&reply[RECORD + 1208 + 40 + 16 * place + 4], uint32_t(100 + place));
    storeBe<uint32_t>(&reply[RECORD + 1208 + 16], 1);
    setAcceptReply("415", reply);

    const Java tlvs = read()["tlvConfig"];
    for (int place = 0; place < 15; ++place)
        EXPECT_EQ(tlvs[place] != nullptr, place == 2 || place == 14) << place;
    EXPECT_EQ(tlvs[14]["protocolId"], 114);
    EXPECT_EQ(featureOf(tlvs[14]), (JavaList{0, false, false, false, false, true}));
}

TEST_F(Dcb, ARecordWithEveryBitSetIsReadWhole)
{
    std::vector<uint8_t> reply(RECORD);
    reply.resize(RECORD + sizeof(RM_CEE_PARAMS), 0xFF);
    setAcceptReply("415", reply);
    const Java info = read();
    for (const char* block : {"tlvActive", "tlvConfig"})
        EXPECT_EQ(tlvOf(info[block][14]), (JavaList{-1, -1, JavaList(8, 1)}));
}

TEST_F(Dcb, OnlyOneKindOfPortGoesByItsMac)
{
    const Java port = createObject("Wwn", {FCOE_FUNCTION}).set("mac", ROCE_NIC);
    for (const int kind : {0, 2, BY_MAC, 4}) {
        const Java info = createObject("CnaCeeInfo");
        EXPECT_EQ(callNative("JniGetCnaCeeInfo", {host, port, info, kind, false}), 0);
        EXPECT_EQ(info["qcnConfig"] != nullptr, kind == BY_MAC) << kind;
    }
    EXPECT_EQ(callNative("JniSetCnaCeeInfo", {host, port, allModified(), BY_MAC}), 0);
    EXPECT_THAT(takeWrites(), testing::Contains(QCN));
    EXPECT_EQ(callNative("JniSetCnaCeeInfo", {host, port.set("mac", nullptr), allModified(), BY_MAC}), 1002);
}

TEST_F(Dcb, AFailedReadGivesNothing)
{
    Java info;
    sim::AgentCalls requests(agent, "refuse", "ff 1 de");
    sim::testWithEachCallFailing({.prepare = [&] { info = createObject("CnaCeeInfo"); },
                .operation =
                    [&] {
                        return callNative("JniGetCnaCeeInfo", {host, ROCE_NIC, info, BY_WWN, false}).number();
                    },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(outcome.status, 1u);
                        EXPECT_EQ(info.lastArguments("setCnaCeeInfo"), nullptr);
                    },
                .sources = {&requests}});

    const Java available = createObject("GenericInt");
    EXPECT_EQ(callNative("JniGetCnaDcbAvailability", {host, ROCE_NIC, available}), 0);
    EXPECT_EQ(available["value"], 1);
    agent.sendOrder("refuse 403 ff 1 de");
    EXPECT_EQ(callNative("JniGetCnaDcbAvailability", {host, ROCE_NIC, available}), 0);
    EXPECT_EQ(available["value"], 0);
}

TEST_F(Dcb, EachModifiedPartIsWrittenAlone)
{
    const Java info = read();
    const JavaList parts = partsOf(info);
    parts[0].set("dcbxMode", 0);
    parts[1].set("receiveEnabled", true).set("transmitPortDescEnabled", false).set("transmitSystemNameEnabled", true);
    parts[2].set("priorityList", priorities({1, 7}))["feature"].set("willing", true).set("advertise", false);
    parts[3].set("protocolSelector", 1).set("protocolId", 4791).set("priorityList", priorities({6}));
    parts[4]["feature"].set("enabled", false);
    JavaList matrix(8, priorities({}));
    matrix[0] = priorities({0, 1, 2, 3});
    matrix[7] = priorities({4, 5});
    parts[5].set("priorityMatrix", matrix).set("priorityGroup15", priorities({6, 7}));
    parts[5].set("bandwidthList", JavaList{35, 0, 0, 0, 0, 0, 0, 65});
    EXPECT_EQ(write(info), 0);
    EXPECT_THAT(takeWrites(), IsEmpty());

    const Write WRITES[] = {DCBX, LLDP, PFC, TLV, QCN, GROUPS};
    for (size_t i = 0; i < parts.size(); ++i) {
        parts[i].set("modified", true);
        EXPECT_EQ(write(info), 0);
        EXPECT_THAT(takeWrites(), ElementsAre(WRITES[i]));
        EXPECT_EQ(parts[i].recordedCalls("setCommitStatus"), Java(JavaList(1, JavaList{0}))) << i;
        parts[i].set("modified", false);
    }

    const RM_CEE_PARAMS now = held();
    EXPECT_THAT(now.dcbx, testing::FieldsAre(1, 2, 3, 0, testing::_));
    EXPECT_THAT(now.lldp, testing::FieldsAre(1, 1, 0, 1, 1, 0, testing::_));
    EXPECT_EQ(now.pfcAdministered.PriorityBitMap, 0x82u);
    EXPECT_THAT(now.pfcAdministered.feature, testing::FieldsAre(0, 1, 1, 0, 0, 0));
    EXPECT_EQ(heldTlvs(), (Tlvs{{1, 4791, 0x40}}));
    EXPECT_THAT(now.pgAdministered.Bandwidth, ElementsAre(35, 0, 0, 0, 0, 0, 0, 65));
    EXPECT_THAT(now.pgAdministered.PriorityMembership, ElementsAre(0x0F, 0, 0, 0, 0, 0, 0, 0x30));
    EXPECT_EQ(now.pgAdministered.PG15PriorityMembership, 0xC0u);
    RM_QCN_PARAMS qcn{};
    ASSERT_EQ(RM_CNA_GetQCN_Params(host, ROCE_NIC, &qcn), 0u);
    EXPECT_THAT(qcn.administered.feature, testing::FieldsAre(3, 0, 0, 0, 0, 0));
}

TEST_F(Dcb, CongestionNotificationKeepsItsPrioritiesWhileItIsOff)
{
    for (const bool isOn : {false, true}) {
        const Java info = read();
        info["qcnConfig"].set("modified", true)["feature"].set("enabled", isOn);
        EXPECT_EQ(write(info), 0);
        const Java now = read()["qcnConfig"];
        EXPECT_EQ(featureOf(now), (JavaList{3, isOn, isOn, isOn, false, false}));
        EXPECT_EQ(now["cnpvList"], priorities({5}));
    }
}

TEST_F(Dcb, TheTlvsThatTheFrontEndDoesNotEditStay)
{
    const Tlvs FIVE = {{0, 0x8906, 1}, {0, 0x8914, 2}, {0, 0x8915, 4}, {1, 4791, 8}, {1, 3260, 16}};
    const struct {
        int place, selector, protocol;
        Tlvs expected;
    } rows[] = {
        {1, 0, 4791, {FIVE[0], {0, 4791, 2}, FIVE[2], FIVE[3], FIVE[4]}},
        {1, 1, 4791, {FIVE[0], {1, 4791, 2}, FIVE[2], FIVE[4]}},
        {1, 0, 0, {FIVE[0], FIVE[2], FIVE[3], FIVE[4]}},
        {0, 0, 0, {FIVE[1], FIVE[2], FIVE[3], FIVE[4]}},
    };
    for (const auto& [place, selector, protocol, expected] : rows) {
        giveTlvs(FIVE);
        const Java info = read();
        info["tlvConfig"][place].set("protocolSelector", selector).set("protocolId", protocol).set("modified", true);
        EXPECT_EQ(write(info), 0);
        EXPECT_EQ(heldTlvs(), expected);
        EXPECT_EQ(info["tlvConfig"][0].lastArguments("setCommitStatus"), JavaList{0});
        EXPECT_EQ(info["tlvConfig"][1].lastArguments("setCommitStatus"), nullptr);
    }
}

TEST_F(Dcb, ARefusalGoesToItsPartAndTheOthersAreWritten)
{
    const std::map<int, size_t> PART_OF = {{DCBX, 0},  {LLDP, 1},  {PFC, 2}, {0x413, 3}, {TLV, 3},
                                           {0x200, 4}, {0x434, 4}, {QCN, 4}, {GROUPS, 5}};
    constexpr int READS[] = {0x200, 0x413, 0x434};
    Java info;
    sim::AgentCalls requests(agent);
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, 0u);
        const JavaList parts = partsOf(info);
        for (size_t i = 0; i < parts.size(); ++i)
            EXPECT_EQ(parts[i].lastArguments("setCommitStatus")[0] != 0, i == PART_OF.at(outcome.failedCall.command)) << i;
        const bool wasOnlyARead = std::ranges::count(READS, outcome.failedCall.command) > 0;
        EXPECT_EQ(takeWrites().size(), wasOnlyARead ? 5u : 6u);

        const Java again = allModified();
        EXPECT_EQ(write(again), 0);
        EXPECT_EQ(partsOf(again)[PART_OF.at(outcome.failedCall.command)].lastArguments("setCommitStatus"), JavaList{0});
    };
    const size_t checked = sim::testWithEachCallFailing({.prepare = [&] { resetAdapters(), info = allModified(); },
                                       .operation = [&] { return write(info).number(); },
                                       .check = check,
                                       .sources = {&requests}});
    EXPECT_EQ(checked, 10u);

    info["priorityGroupConfig"].set("modified", false);
    agent.sendOrder("refuse 200 ff 1 1");
    EXPECT_NE(write(info), 0);
}

TEST_F(Dcb, NothingIsWrittenOnceAPartCannotBeRead)
{
    const Java info = allModified();
    const auto check = [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, 1002) << call;
        const auto isCommit = [](const std::string& each) { return each.ends_with(".setCommitStatus"); };
        EXPECT_EQ(takeWrites().size(), size_t(std::ranges::count_if(callsIntoJava(), isCommit))) << call;
    };
    EXPECT_EQ(runWithEachCallFailing([&] { return write(info); }, check), 0);
    EXPECT_THAT(takeWrites(), ElementsAre(DCBX, LLDP, PFC, TLV, QCN, GROUPS));

    info["pfcConfig"].set("priorityList", JavaList(7, 0));
    EXPECT_EQ(write(info), 1003);
    EXPECT_THAT(takeWrites(), ElementsAre(DCBX, LLDP));
}
