// CTest runs this file on a simulated host: --net jni-dcb=10.86.0.1
// The network "jni-dcb" connects this host with the remote host of the tests (see docs/testing.md).
#include "RmDcb.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The parts of the settings, in the order in which the native writes them. The native writes only the parts that are
// marked as modified, each with a request of its own.
enum Part { DCBX, LLDP, PFC, TLVS, CONGESTION, GROUPS, PART_COUNT };
constexpr const char* PART_NAMES[] = {"DCBX", "LLDP", "PFC", "TLVs", "congestion notification", "priority groups"};

// The requests that write settings: the opcode of each request, and the part that the request writes
const std::map<std::string, Part> WRITES = {{"404", DCBX}, {"402", LLDP},       {"406", PFC},
                                            {"414", TLVS}, {"435", CONGESTION}, {"412", GROUPS}};

// How a port is identified depends on its kind: by its MAC address for the kind 3, and by its WWPN for all others.
constexpr int BY_WWN = 0, BY_MAC = 3;

constexpr bool PRESENT_SETTINGS = false, WANTS_DEFAULTS = true;  // the last argument of JniGetCnaCeeInfo()

class Dcb : public CnaTest {
protected:
    Dcb() : CnaTest("jni-dcb=10.86.0.2") {}

    Java readSettings(HBA_NAME port = ROCE_NIC, bool wantsDefaults = PRESENT_SETTINGS) const
    {
        const Java info = createObject("CnaCeeInfo");
        EXPECT_EQ(callNative("JniGetCnaCeeInfo", {host, port, info, BY_WWN, wantsDefaults}), RM_STATUS_OK);
        return info;
    }
    Java writeSettings(const Java& info) const
    {
        return callNative("JniSetCnaCeeInfo", {host, ROCE_NIC, info, BY_WWN});
    }
    // Returns the names of the parts of the settings that have been written since the last call.
    Titles takeWrittenParts() const
    {
        std::map<std::string, std::string> titles;
        for (const auto& [opcode, part] : WRITES)
            titles[opcode] = PART_NAMES[part];
        return takeRequests(titles);
    }

    // Reads the settings of a remote port from the management API, and not with the tested native methods.
    RM_CEE_PARAMS readStoredParams(HBA_NAME port = ROCE_NIC) const
    {
        RM_CEE_PARAMS params{};
        EXPECT_EQ(RM_CNA_GetCEE_Params(host, port, &params), RM_STATUS_OK);
        return params;
    }

    // Returns the Java objects of the parts. The index is a value of Part.
    static JavaList getParts(const Java& info)
    {
        return {info["dcbxObj"],      info["lldpObj"],   info["pfcConfig"],
                info["tlvConfig"][0], info["qcnConfig"], info["priorityGroupConfig"]};
    }
    Java readAndMarkAllModified() const
    {
        const Java info = readSettings();
        for (const Java& part : getParts(info))
            part.set("modified", true);
        return info;
    }

    // Returns a list of eight numbers, as Java uses it: 1 for each priority in `priorities`, and 0 for all others.
    static Java createPriorityList(std::initializer_list<int> priorities)
    {
        JavaList list(8, 0);
        for (const int priority : priorities)
            list[priority] = 1;
        return list;
    }
    // Returns the number of the feature, and the names of the flags that are set, such as "feature 1: enabled willing".
    static std::string describeFeature(const Java& part)
    {
        const Java feature = part["feature"];
        std::string text = "feature " + std::to_string(feature["featureName"].number()) + ":";
        for (const char* flag : {"enabled", "willing", "advertise", "sync", "error"})
            if (feature[flag] == true)
                text += std::string(" ") + flag;
        return text;
    }
    static Java getTlv(const Java& tlv) { return getValues(tlv, {"protocolSelector", "protocolId", "priorityList"}); }

    // A TLV assigns priorities to a protocol. Its numbers are the kind of the protocol number, the protocol number, and
    // the bitmap of the priorities.
    using Tlv = std::array<uint32_t, 3>;
    void writeTlvs(const std::vector<Tlv>& tlvs) const
    {
        RM_CEE_APP_TLV record{.feature = {.bEnabled = 1}};
        for (size_t i = 0; i < tlvs.size(); ++i) {
            const auto& [selector, protocol, priorities] = tlvs[i];
            record.entries[i] = {.ProtocolSelector = selector, .ProtocolID = protocol, .PriorityBitMap = priorities};
        }
        ASSERT_EQ(RM_CNA_SetTLV(host, ROCE_NIC, &record), RM_STATUS_OK);
    }
    std::vector<Tlv> readStoredTlvs() const
    {
        std::vector<Tlv> tlvs;
        for (const RM_CEE_APP_ENTRY& entry : readStoredParams().tlvAdministered.entries)
            if (entry.ProtocolID)
                tlvs.push_back({entry.ProtocolSelector, entry.ProtocolID, entry.PriorityBitMap});
        return tlvs;
    }

    // Creates a reply with the settings of a port. All bytes of the settings have the value `byte`.
    static std::vector<uint8_t> createReply(uint8_t byte)
    {
        constexpr size_t SETTINGS_SIZE = 1520;
        std::vector<uint8_t> reply(SETTINGS_OFFSET);
        reply.resize(SETTINGS_OFFSET + SETTINGS_SIZE, byte);
        return reply;
    }
    static constexpr size_t SETTINGS_OFFSET = 108;  // where the settings begin in the reply
};

}  // namespace

TEST_F(Dcb, ReadsDcbSettingsOfRocePort)
{
    // Java must receive exactly the settings in converged.tree and converged_kinds.tree (in simulation/scenarios).
    //
    // LLDP is the protocol by which the port describes itself to the switch.
    const Java info = readSettings();
    const Java lldp = info["lldpObj"];
    EXPECT_EQ(lldp["transmitEnabled"], true);
    EXPECT_EQ(lldp["receiveEnabled"], false);
    EXPECT_EQ(lldp["transmitPortDescEnabled"], true);
    EXPECT_EQ(lldp["transmitSystemDescEnabled"], true);
    EXPECT_EQ(lldp["transmitSystemNameEnabled"], false);
    EXPECT_EQ(lldp["transmitSystemCapEnabled"], false);

    // DCBX is the protocol by which the port and the switch exchange their settings for priorities and bandwidth.
    const Java dcbx = info["dcbxObj"];
    EXPECT_EQ(dcbx["enabled"], true);
    EXPECT_EQ(dcbx["dcbxMode"], 1);
    EXPECT_EQ(dcbx["operatingVersion"], 2);
    EXPECT_EQ(dcbx["maxVersion"], 3);

    // The priority groups 0 to 7 have a share of the bandwidth, and group 15 has none. First check the configured
    // groups. Priority groups are feature 1 of DCB.
    const Java groups = info["priorityGroupConfig"];
    EXPECT_EQ(groups["priorityMatrix"][0], createPriorityList({0, 1, 2, 5, 6}));
    EXPECT_EQ(groups["priorityMatrix"][2], createPriorityList({4}));
    EXPECT_EQ(groups["priorityMatrix"][7], createPriorityList({}));
    EXPECT_EQ(groups["priorityGroup15"], createPriorityList({7}));
    EXPECT_EQ(groups["bandwidthList"], (JavaList{20, 50, 30, 0, 0, 0, 0, 0}));
    EXPECT_EQ(groups["numPGSupported"], 8);
    EXPECT_EQ(describeFeature(groups), "feature 1: enabled willing advertise sync");

    // The active groups are different, because the port is willing to take over the groups of the switch.
    const Java activeGroups = info["priorityGroupActive"];
    EXPECT_EQ(activeGroups["priorityMatrix"][0], createPriorityList({0, 1, 2, 4, 6, 7}));
    EXPECT_EQ(activeGroups["priorityMatrix"][2], createPriorityList({5}));
    EXPECT_EQ(activeGroups["priorityMatrix"][7], createPriorityList({}));
    EXPECT_EQ(activeGroups["priorityGroup15"], createPriorityList({}));
    EXPECT_EQ(activeGroups["bandwidthList"], (JavaList{15, 60, 25, 0, 0, 0, 0, 0}));
    EXPECT_EQ(activeGroups["numPGSupported"], 6);

    // The port has congestion notification, which is feature 3, for priority 5 (cnpvList). `readyList` contains the
    // priorities that are ready for it.
    EXPECT_EQ(describeFeature(info["qcnConfig"]), "feature 3: enabled advertise");
    EXPECT_EQ(info["qcnConfig"]["cnpvList"], createPriorityList({5}));
    EXPECT_EQ(info["qcnConfig"]["readyList"], createPriorityList({}));
    EXPECT_EQ(info["qcnActive"]["cnpvList"], createPriorityList({5}));
    EXPECT_EQ(info["qcnActive"]["readyList"], createPriorityList({0, 5}));

    // If the port does not have the capability 445, Java receives no settings for congestion notification.
    agent.sendOrder("lack 445");
    EXPECT_EQ(readSettings()["qcnConfig"], nullptr);
}

TEST_F(Dcb, ReadsActiveSettingsAndDefaultsOfFcoePort)
{
    // Make the port willing to take over the settings of the switch (".LinkPartner" in converged_kinds.tree). The
    // native must report them as the active settings.
    RM_CEE_PARAMS params = readStoredParams(FCOE_FUNCTION);
    params.pfcAdministered.feature.bWilling = params.tlvAdministered.feature.bWilling = 1;
    ASSERT_EQ(RM_CNA_SetCEE_Params(host, FCOE_FUNCTION, &params), RM_STATUS_OK);

    // Priority flow control (PFC) is configured for the priorities 3 and 4, but the switch has it for 3 and 5.
    const Java info = readSettings(FCOE_FUNCTION);
    EXPECT_EQ(info["pfcConfig"]["priorityList"], createPriorityList({3, 4}));
    EXPECT_EQ(info["pfcActive"]["priorityList"], createPriorityList({3, 5}));
    EXPECT_EQ(describeFeature(info["pfcConfig"]), "feature 0: enabled willing advertise");  // PFC is feature 0
    EXPECT_EQ(info["pfcActive"]["feature"]["sync"], true);
    EXPECT_EQ(info["pfcActive"]["feature"]["error"], false);

    // The first configured TLV is for FCoE, and the second is not used. The second TLV of the switch is for FIP.
    constexpr int MAX_TLVS = 15;  // Java receives a list of this size, which contains null for each unused TLV
    constexpr int ETHERTYPE = 0, FCOE = 0x8906, FIP = 0x8914;
    EXPECT_EQ(info["tlvConfig"].size(), MAX_TLVS);
    EXPECT_EQ(getTlv(info["tlvConfig"][0]), (JavaList{ETHERTYPE, FCOE, createPriorityList({3})}));
    EXPECT_EQ(info["tlvConfig"][1], nullptr);
    EXPECT_EQ(getTlv(info["tlvActive"][1]), (JavaList{ETHERTYPE, FIP, createPriorityList({5})}));

    // The port has no congestion notification.
    EXPECT_EQ(info["qcnActive"], nullptr);
    EXPECT_EQ(info["qcnConfig"], nullptr);

    // By default, the port has priority flow control only for priority 3.
    EXPECT_EQ(readSettings(FCOE_FUNCTION, WANTS_DEFAULTS)["pfcConfig"]["priorityList"], createPriorityList({3}));
}

TEST_F(Dcb, KeepsIndexesOfTlvsAndReportsErrorFlag)
{
    // A TLV assigns priorities to a protocol. These constants say at which byte of the reply the TLVs begin, and where
    // the parts of a TLV are.
    constexpr size_t TLVS_OFFSET = SETTINGS_OFFSET + 1208, ERROR_FLAG = TLVS_OFFSET + 16;
    constexpr size_t FIRST_ENTRY = TLVS_OFFSET + 40, ENTRY_SIZE = 16, PROTOCOL = 4;

    // The remote host reports 15 TLVs. Only the TLVs 2 and 14 have a protocol. The error flag belongs to all TLVs
    // together.
    std::vector<uint8_t> reply = createReply(0);
    storeBe<uint32_t>(&reply[FIRST_ENTRY + 2 * ENTRY_SIZE + PROTOCOL], 102);
    storeBe<uint32_t>(&reply[FIRST_ENTRY + 14 * ENTRY_SIZE + PROTOCOL], 114);
    storeBe<uint32_t>(&reply[ERROR_FLAG], 1);
    setAcceptReply(opcodes::DCB_SETTINGS, reply);

    // Java must receive the TLVs 2 and 14 at the same indexes, each with the error flag. All other elements are null.
    const Java tlvs = readSettings()["tlvConfig"];
    for (int index = 0; index < 15; ++index)
        EXPECT_EQ(tlvs[index] != nullptr, index == 2 || index == 14) << "TLV " << index;
    EXPECT_EQ(tlvs[14]["protocolId"], 114);
    EXPECT_EQ(describeFeature(tlvs[14]), "feature 0: error") << "all values are 0, except for the error flag";
}

TEST_F(Dcb, ReadsRecordWithAllBitsSet)
{
    // All bits of the settings are 1. So Java must receive -1 for each number, and all eight priorities. getTlv()
    // returns two numbers of a TLV, and its list of priorities.
    constexpr int ALL_BITS = -1, LAST_TLV = 14;
    setAcceptReply(opcodes::DCB_SETTINGS, createReply(0xFF));
    const Java info = readSettings();
    for (const char* tlvs : {"tlvActive", "tlvConfig"})
        EXPECT_EQ(getTlv(info[tlvs][LAST_TLV]),
                  (JavaList{ALL_BITS, ALL_BITS, createPriorityList({0, 1, 2, 3, 4, 5, 6, 7})}))
            << tlvs;
}

TEST_F(Dcb, FindsPortByMacAddressOrWwpn)
{
    // The natives find a port of the kind BY_MAC by its MAC address, and other ports by their WWPN. This object
    // contains the addresses of two ports. Only ROCE_NIC has congestion notification.
    const Java port = createObject("Wwn", {FCOE_FUNCTION}).set("mac", ROCE_NIC);
    for (const int kind : {0, 2, BY_MAC, 4}) {
        SCOPED_TRACE(testing::Message() << "kind of port: " << kind);
        const Java info = createObject("CnaCeeInfo");
        EXPECT_EQ(callNative("JniGetCnaCeeInfo", {host, port, info, kind, PRESENT_SETTINGS}), RM_STATUS_OK);
        EXPECT_EQ(info["qcnConfig"] != nullptr, kind == BY_MAC);
    }

    // JniSetCnaCeeInfo must also find the port by its MAC address. Only this port has congestion notification.
    EXPECT_EQ(callNative("JniSetCnaCeeInfo", {host, port, readAndMarkAllModified(), BY_MAC}), RM_STATUS_OK);
    EXPECT_THAT(takeWrittenParts(), testing::Contains(PART_NAMES[CONGESTION]));
    EXPECT_EQ(callNative("JniSetCnaCeeInfo", {host, port.set("mac", nullptr), readAndMarkAllModified(), BY_MAC}),
              BRIDGE_EXCEPTION)
        << "such a port needs a MAC address";
}

TEST_F(Dcb, JavaReceivesNoSettingsAfterFailedRead)
{
    // The remote host refuses each request of JniGetCnaCeeInfo in turn. The reason 0xFF says that the status 0xDE is
    // valid, but the native must return RM_STATUS_ERROR.
    constexpr char REASON_EXPLANATION_AND_STATUS[] = "ff 1 de";
    Java info;
    const auto readInfo = [&] {
        return uint32_t(callNative("JniGetCnaCeeInfo", {host, ROCE_NIC, info, BY_WWN, PRESENT_SETTINGS}).number());
    };
    const auto expectErrorWithoutSettings = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_ERROR);
        EXPECT_EQ(info.lastArguments("setCnaCeeInfo"), nullptr);
    };
    sim::AgentCalls requests(agent, "refuse", REASON_EXPLANATION_AND_STATUS);
    sim::testWithEachCallFailing({.prepare = [&] { info = createObject("CnaCeeInfo"); },
                                  .operation = readInfo,
                                  .check = expectErrorWithoutSettings,
                                  .sources = {&requests}});

    // Another native reads whether the port has DCB. If this read fails, Java receives 0, as for a port without DCB.
    const Java available = createObject("GenericInt");
    EXPECT_EQ(callNative("JniGetCnaDcbAvailability", {host, ROCE_NIC, available}), RM_STATUS_OK);
    EXPECT_EQ(available["value"], 1);
    agent.refuse(opcodes::DCBX_SETTINGS, RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniGetCnaDcbAvailability", {host, ROCE_NIC, available}), RM_STATUS_OK);
    EXPECT_EQ(available["value"], 0);
}

TEST_F(Dcb, WritesOnlyModifiedPart)
{
    const Java info = readSettings();
    const JavaList parts = getParts(info);

    // Change all parts, but mark none of them as modified. Then JniSetCnaCeeInfo must write nothing.
    constexpr int UDP_PORT = 1, ROCE = 4791;
    parts[DCBX].set("dcbxMode", 0);
    parts[LLDP].set("receiveEnabled", true);
    parts[LLDP].set("transmitPortDescEnabled", false);
    parts[LLDP].set("transmitSystemNameEnabled", true);
    parts[PFC].set("priorityList", createPriorityList({1, 7}));
    parts[PFC]["feature"].set("willing", true).set("advertise", false);
    parts[TLVS].set("protocolSelector", UDP_PORT).set("protocolId", ROCE).set("priorityList", createPriorityList({6}));
    parts[CONGESTION]["feature"].set("enabled", false);
    // Group 0 receives the priorities 0 to 3, group 7 the priorities 4 and 5, and group 15 the priorities 6 and 7.
    JavaList matrix(8, createPriorityList({}));
    matrix[0] = createPriorityList({0, 1, 2, 3});
    matrix[7] = createPriorityList({4, 5});
    parts[GROUPS].set("priorityMatrix", matrix).set("priorityGroup15", createPriorityList({6, 7}));
    parts[GROUPS].set("bandwidthList", JavaList{35, 0, 0, 0, 0, 0, 0, 65});
    EXPECT_EQ(writeSettings(info), RM_STATUS_OK);
    EXPECT_THAT(takeWrittenParts(), IsEmpty());

    // Mark one part after the other. Each time, only this part is written, and its object receives the status.
    for (int part = 0; part < PART_COUNT; ++part) {
        SCOPED_TRACE(PART_NAMES[part]);
        parts[part].set("modified", true);
        EXPECT_EQ(writeSettings(info), RM_STATUS_OK);
        EXPECT_THAT(takeWrittenParts(), ElementsAre(PART_NAMES[part]));
        EXPECT_EQ(parts[part].recordedCalls("setCommitStatus"), Java(JavaList(1, JavaList{RM_STATUS_OK})));
        parts[part].set("modified", false);
    }

    // Now the port has all changes. The settings that the test has not changed still have their first values, which are
    // defined in simulation/scenarios/converged_kinds.tree. FieldsAre() compares all fields of a record.
    const RM_CEE_PARAMS stored = readStoredParams();
    const auto reserved = testing::_;
    // The fields of DCBX are: enabled, present version, highest version, mode (which the test has changed to 0).
    EXPECT_THAT(stored.dcbx, testing::FieldsAre(1, 2, 3, 0, reserved));
    // The fields of LLDP are: transmit, receive, port description, system description, system name, system
    // capabilities. The test has changed receive, port description and system name.
    EXPECT_THAT(stored.lldp, testing::FieldsAre(1, 1, 0, 1, 1, 0, reserved));
    EXPECT_EQ(stored.pfcAdministered.PriorityBitMap, 1u << 1 | 1u << 7);
    // The fields of a feature are: number of the feature, enabled, willing, advertise, error, sync. The test has
    // changed willing and advertise.
    EXPECT_THAT(stored.pfcAdministered.feature, testing::FieldsAre(0, 1, 1, 0, 0, 0));
    EXPECT_EQ(readStoredTlvs(), (std::vector<Tlv>{{UDP_PORT, ROCE, 1u << 6}}));
    EXPECT_THAT(stored.pgAdministered.Bandwidth, ElementsAre(35, 0, 0, 0, 0, 0, 0, 65));
    EXPECT_THAT(stored.pgAdministered.PriorityMembership, ElementsAre(0b00001111, 0, 0, 0, 0, 0, 0, 0b00110000));
    EXPECT_EQ(stored.pgAdministered.PG15PriorityMembership, 0b11000000u);
    RM_QCN_PARAMS congestion{};
    ASSERT_EQ(RM_CNA_GetQCN_Params(host, ROCE_NIC, &congestion), RM_STATUS_OK);
    constexpr uint32_t CONGESTION_FEATURE = 3;
    EXPECT_THAT(congestion.administered.feature, testing::FieldsAre(CONGESTION_FEATURE, 0, 0, 0, 0, 0));
}

TEST_F(Dcb, SwitchingCongestionNotificationKeepsPriorities)
{
    // JniSetCnaCeeInfo sets the flags "enabled", "willing" and "advertise" of congestion notification (feature 3) to
    // the same value. The port has congestion notification for priority 5, which must not change.
    for (const bool isEnabled : {false, true}) {
        SCOPED_TRACE(isEnabled ? "enable" : "disable");
        const Java info = readSettings();
        info["qcnConfig"].set("modified", true)["feature"].set("enabled", isEnabled);
        EXPECT_EQ(writeSettings(info), RM_STATUS_OK);

        const Java stored = readSettings()["qcnConfig"];
        EXPECT_EQ(describeFeature(stored), isEnabled ? "feature 3: enabled willing advertise" : "feature 3:");
        EXPECT_EQ(stored["cnpvList"], createPriorityList({5}));
    }
}

TEST_F(Dcb, KeepsTlvsThatUserCannotEdit)
{
    // The user can only edit the first two TLVs. But a request replaces all TLVs of the port, so it must also contain
    // the others.
    constexpr uint32_t ETHERTYPE = 0, UDP_PORT = 1, ROCE = 4791, NO_PROTOCOL = 0;
    const Tlv first = {ETHERTYPE, 0x8906, 1}, second = {ETHERTYPE, 0x8914, 2}, third = {ETHERTYPE, 0x8915, 4},
              fourth = {UDP_PORT, ROCE, 8}, fifth = {UDP_PORT, 3260, 16};
    const struct {
        const char* title;
        int editedIndex;
        uint32_t selector, protocol;  // the new protocol of the edited TLV, which keeps its priorities
        std::vector<Tlv> expected;
    } rows[] = {
        // The second TLV receives the same protocol number as the fourth TLV, but as an Ethertype, and not as a UDP
        // port. So both TLVs remain.
        {.title = "replace the second TLV",
         .editedIndex = 1,
         .selector = ETHERTYPE,
         .protocol = ROCE,
         .expected = {first, {ETHERTYPE, ROCE, 2}, third, fourth, fifth}},
        {.title = "replace the second TLV by one with the protocol of the fourth TLV, which is then removed",
         .editedIndex = 1,
         .selector = UDP_PORT,
         .protocol = ROCE,
         .expected = {first, {UDP_PORT, ROCE, 2}, third, fifth}},
        {.title = "remove the second TLV",
         .editedIndex = 1,
         .selector = ETHERTYPE,
         .protocol = NO_PROTOCOL,
         .expected = {first, third, fourth, fifth}},
        {.title = "remove the first TLV",
         .editedIndex = 0,
         .selector = ETHERTYPE,
         .protocol = NO_PROTOCOL,
         .expected = {second, third, fourth, fifth}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        writeTlvs({first, second, third, fourth, fifth});
        const Java info = readSettings(), tlvs = info["tlvConfig"];
        tlvs[row.editedIndex].set("protocolSelector", row.selector).set("protocolId", row.protocol);
        tlvs[row.editedIndex].set("modified", true);
        EXPECT_EQ(writeSettings(info), RM_STATUS_OK);
        EXPECT_EQ(readStoredTlvs(), row.expected);

        // Only the Java object of the first TLV receives the status, even if the second TLV was edited.
        EXPECT_EQ(tlvs[0].lastArguments("setCommitStatus"), JavaList{RM_STATUS_OK});
        EXPECT_EQ(tlvs[1].lastArguments("setCommitStatus"), nullptr);
    }
}

TEST_F(Dcb, RefusedRequestAffectsOnlyOnePartOfSettings)
{
    // The remote host refuses each request of the native in turn. Each time, only the part that needs this request must
    // fail.

    // The native must read the TLVs and the congestion notification before it writes them. If such a read fails, the
    // native does not write the part.
    constexpr char READ_TLVS[] = "413", READ_CONGESTION[] = "434";
    const std::map<std::string, Part> reads = {
        {READ_TLVS, TLVS}, {opcodes::FEATURE, CONGESTION}, {READ_CONGESTION, CONGESTION}};
    const auto getStatus = [](const Java& settings, int part) {
        return getParts(settings)[part].lastArguments("setCommitStatus")[0];
    };
    Java info;
    const auto expectOnlyAffectedPartFails = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK);
        const std::string refusedOpcode = formatOpcode(outcome.failedCall);
        const bool isRead = reads.contains(refusedOpcode);
        const Part affectedPart = isRead ? reads.at(refusedOpcode) : WRITES.at(refusedOpcode);
        for (int part = 0; part < PART_COUNT; ++part) {
            const bool hasFailed = getStatus(info, part) != RM_STATUS_OK;
            EXPECT_EQ(hasFailed, part == affectedPart) << PART_NAMES[part];
        }
        // takeWrittenParts() also returns a part whose write was refused. A part is only missing if a read for this
        // part was refused.
        EXPECT_EQ(takeWrittenParts().size(), size_t(isRead ? PART_COUNT - 1 : PART_COUNT));

        // Without a refusal, this part can be written.
        const Java secondInfo = readAndMarkAllModified();
        EXPECT_EQ(writeSettings(secondInfo), RM_STATUS_OK);
        EXPECT_EQ(getStatus(secondInfo, affectedPart), RM_STATUS_OK);
    };
    const auto prepare = [&] {
        resetAdapters();
        info = readAndMarkAllModified();
    };
    sim::AgentCalls requests(agent);
    const size_t refusals =
        sim::testWithEachCallFailing({.prepare = prepare,
                                      .operation = [&] { return uint32_t(writeSettings(info).number()); },
                                      .check = expectOnlyAffectedPartFails,
                                      .sources = {&requests}});
    // The opcode FEATURE is sent twice.
    EXPECT_EQ(refusals, 10u) << "6 requests write a part, 2 read present settings, and 2 read a capability";

    // The native only returns a failure if the priority groups are not modified, and the support for congestion
    // notification cannot be read. The reason for this rule is not known.
    info["priorityGroupConfig"].set("modified", false);
    agent.refuse(opcodes::FEATURE, RM_STATUS_ERROR);
    EXPECT_NE(writeSettings(info), RM_STATUS_OK);
}

TEST_F(Dcb, StopsWritingSettingsWhenJavaFails)
{
    // The settings consist of six parts. The native reads a part from Java, writes it, and then continues with the next
    // part. Each call into Java throws an exception in turn.
    const Java info = readAndMarkAllModified();
    const auto expectOnlyEarlierPartsAreWritten = [&](const std::string& failedCall, const Java& result) {
        SCOPED_TRACE("exception in " + failedCall);
        EXPECT_EQ(result, BRIDGE_EXCEPTION);

        // The parts before the exception have been written, and their objects have received a status.
        const auto isStatus = [](const std::string& call) { return call.ends_with(".setCommitStatus"); };
        const auto statusCount = size_t(std::ranges::count_if(listCallsIntoJava(), isStatus));
        EXPECT_EQ(takeWrittenParts().size(), statusCount);
    };
    EXPECT_EQ(repeatWithEachJavaCallFailing([&] { return writeSettings(info); }, expectOnlyEarlierPartsAreWritten),
              RM_STATUS_OK);
    EXPECT_THAT(takeWrittenParts(), testing::ElementsAreArray(PART_NAMES)) << "without an exception";

    // The list of priorities for PFC has only seven elements. So the native ends before it writes PFC. It has already
    // written the two parts that come before PFC.
    info["pfcConfig"].set("priorityList", JavaList(7, 0));
    EXPECT_EQ(writeSettings(info), BRIDGE_NO_OBJECT);
    EXPECT_THAT(takeWrittenParts(), ElementsAre(PART_NAMES[DCBX], PART_NAMES[LLDP]));
}
