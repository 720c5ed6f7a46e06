// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --clock-speed 10
// docs/testing.md explains the options above.
#include "RmChip.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The priorities of each priority group (one bit each), and its share of the bandwidth in percent. The front end sets
// three groups. The chip stores the other values, but ignores them.
const Bytes BIT_MAPS = {0x0F, 0xF0, 0x03, 4, 5, 6, 7, 8}, BANDWIDTHS = {50, 30, 20, 14, 15, 16, 17, 18};

// FIP settings: the names of the switch and its fabric, and other values
const Bytes SWITCH = {1, 2, 3, 4, 5, 6, 7, 8}, FABRIC = {9, 8, 7, 6, 5, 4, 3, 2}, NO_NAME(8);
constexpr bool ON_NEW_THREAD = true, ON_KNOWN_THREAD = false;  // on a new thread, natives call RM_NewThread()
constexpr int FIP_OFF = 0, FIP_ON = 1;                         // FIP modes
constexpr int FC_MAP = 0x0EFC77, VLAN = 0x345, SUPPORTED_ADDRESSING = 3, PREFERRED_ADDRESSING = 1;

class Chip : public LoadedJavaTest {
protected:
    // Calls the native with a new Java object of this type, and returns the object.
    Java readWithNative(const char* native, const char* type) const
    {
        const Java info = createObject(type);
        EXPECT_EQ(callNative(native, {LOCAL_HOST, name, info, ON_NEW_THREAD}), RM_STATUS_OK);
        return info;
    }
    Java readParams() const { return readWithNative("JniGetZozoviParams", "CeeInfo"); }
    Java readGroups() const { return readWithNative("JniGetEtsPgParams", "FcoePgGetInfo"); }
    Java readFip() const { return readWithNative("JniGetFcoeFipsParams", "FcoeFipInfo"); }

    Java setParam(int param, int value) const
    {
        return callNative("JniSetZozoviParam", {LOCAL_HOST, name, param, value});
    }
    Java setGroups(const Bytes& bandwidths) const
    {
        const Java groups = createObject("FcoePgInfo").set("pgBitMap", BIT_MAPS).set("pgBandwidth", bandwidths);
        return callNative("JniSetEtsPgParams", {LOCAL_HOST, name, groups});
    }
    Java setFip(int mode) const
    {
        const Java info = createObject("FcoeFipInfo")
                              .set("version", 1)
                              .set("fipMode", mode)
                              .set("fcMap", FC_MAP)
                              .set("vlanId", 0x10000 + VLAN)  // only 16 bits are used
                              .set("supportedAddrMode", SUPPORTED_ADDRESSING)
                              .set("preferredAddrMode", PREFERRED_ADDRESSING)
                              .set("switchName", SWITCH)
                              .set("fabricName", FABRIC);
        return callNative("JniSetFcoeFipsParams", {LOCAL_HOST, name, info});
    }

    const HBA_NAME name = wwpnOf(port(TAMREL));
};

}  // namespace

TEST_F(Chip, SetsAndReadsParameters)
{
    constexpr int PAUSE_TYPE = 0x71, PAUSE_PRIORITIES = 0x72, FCOE_PRIORITY = 0x73, PORT_TYPE = 0x74, PFC_FLAG = 0x76;
    const std::pair<int, int> values[] = {{ZOZOVI_PAUSE_TYPE, PAUSE_TYPE},
                                          {ZOZOVI_PPP_PRIORITY, PAUSE_PRIORITIES},
                                          {ZOZOVI_FCOE_PRIORITY, FCOE_PRIORITY},
                                          {ZOZOVI_PORT_TYPE, PORT_TYPE},
                                          {ZOZOVI_PFC_FLAG, PFC_FLAG}};
    for (const auto& [param, value] : values)
        ASSERT_EQ(setParam(param, value), RM_STATUS_OK) << "parameter " << param;
    constexpr int UNKNOWN_PARAM = 7;
    EXPECT_EQ(setParam(UNKNOWN_PARAM, 1), RM_STATUS_ERROR_PARAM_VALUE);

    // Java receives the version of the chip, a flag, and the current and the new value of each parameter. The simulated
    // chip does not change the current values.
    constexpr int VERSION_LETTER = 'a', TAKES_SETTINGS_FROM_SWITCH = 1;
    constexpr int CURRENT_PAUSE_TYPE = 1, CURRENT_PAUSE_PRIORITIES = 0x20, CURRENT_FCOE_PRIORITY = 5,
                  CURRENT_PORT_TYPE = 2;
    // clang-format off
    EXPECT_EQ(readParams().lastArguments("SetCeeInfo"),
              (JavaList{4, 1, 2, VERSION_LETTER,  // version 4.1a2
                        TAKES_SETTINGS_FROM_SWITCH,
                        CURRENT_PAUSE_TYPE, PAUSE_TYPE,
                        CURRENT_PAUSE_PRIORITIES, PAUSE_PRIORITIES,
                        CURRENT_FCOE_PRIORITY, FCOE_PRIORITY,
                        CURRENT_PORT_TYPE, PORT_TYPE}));
    // clang-format on

    // The flag for PFC belongs to the additional parameters.
    constexpr int RECORD_VERSION = 1;
    constexpr uint32_t DCBX_MODE = 0x80000000;
    EXPECT_EQ(readWithNative("JniGetZozoviAddnlParams", "CeeAddnlInfo").lastArguments("SetAddnlCeeInfo"),
              (JavaList{RECORD_VERSION, PFC_FLAG, DCBX_MODE}));

    // Adapters of other families do not have an FCoE chip.
    EXPECT_EQ(
        callNative("JniGetZozoviParams", {LOCAL_HOST, wwpnOf(port(PELLIX)), createObject("CeeInfo"), ON_KNOWN_THREAD}),
        RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Chip, WritesAndReadsPriorityGroups)
{
    // The simulated chip uses two groups. setGroups() configures three new groups, but the chip does not use them yet.
    ASSERT_EQ(setGroups(BANDWIDTHS), RM_STATUS_OK);
    EXPECT_EQ(setGroups({50, 30, 30, 0, 0, 0, 0, 0}), RM_STATUS_ERROR_INVALID_ARG) << "the sum must be 100 percent";

    // Java receives: how many groups the chip supports, whether both ends of the link agree, how many groups are in use
    // and configured, and seven arrays of RM_ETS_PG_INFO.
    EXPECT_EQ(readGroups().lastArguments("SetFcoePgGetInfo"),
              (JavaList{8, 1, 2, 3,                                             // both ends agree; 2 groups are in use
                        Bytes{0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17},  // `priorities`: meaning not known
                        Bytes{1, 2, 0, 0, 0, 0, 0, 0},                          // `fixed`: the same for each chip
                        Bytes{2, 3, 3, 0, 0, 0, 0, 0},                          // `fixed2`: the same for each chip
                        Bytes{0x18, 0xE7, 0, 0, 0, 0, 0, 0},                    // priorities of each group in use
                        Bytes{60, 40, 0, 0, 0, 0, 0, 0},                        // bandwidth of these groups in percent
                        BIT_MAPS, BANDWIDTHS}));                                // the configured groups
}

TEST_F(Chip, WritesAndReadsFipInBothLayouts)
{
    // If FIP is on, the settings contain the names of the switch and its fabric, and the addressing modes.
    constexpr int VERSION = 1, NO_FC_MAP = 0;
    ASSERT_EQ(setFip(FIP_ON), RM_STATUS_OK);
    RM_CHIP_FIP_PARAMS stored{.version = VERSION};
    ASSERT_EQ(RM_GetFcoeFipParams(LOCAL_HOST, name, &stored), RM_STATUS_OK);
    EXPECT_EQ(stored.on.SwitchName.wwn[0], SWITCH[0]);
    EXPECT_EQ(stored.on.supportedAddressing, SUPPORTED_ADDRESSING);
    EXPECT_EQ(stored.on.VlanId, VLAN);
    EXPECT_EQ(readFip().lastArguments("SetFcoeFipInfo"),
              (JavaList{VERSION, NO_FC_MAP, VLAN, SUPPORTED_ADDRESSING, PREFERRED_ADDRESSING, FIP_ON, FABRIC, SWITCH}));

    // If FIP is off, the settings contain the FC map, but no names and no addressing modes.
    constexpr int NO_ADDRESSING = 0;
    ASSERT_EQ(setFip(FIP_OFF), RM_STATUS_OK);
    EXPECT_EQ(readFip().lastArguments("SetFcoeFipInfo"),
              (JavaList{VERSION, FC_MAP, VLAN, NO_ADDRESSING, NO_ADDRESSING, FIP_OFF, NO_NAME, NO_NAME}));
}

TEST_F(Chip, FailedChangeIsReportedAndCanBeRepeated)
{
    // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails. `isDone`
    // returns whether the change was made.
    constexpr char STORED_BANDWIDTHS[] = "bytesAt40";  // the Java field with the bandwidths of the new groups
    sim::testWriteFailures({.write = [&] { return setGroups(BANDWIDTHS); },
                            .isDone = [&] { return readGroups()[STORED_BANDWIDTHS] == BANDWIDTHS; }});

    // `isDone` checks the VLAN ID, which the settings contain in both modes. Before each change, testWriteFailures()
    // restores the initial settings of the chip, which have another VLAN ID.
    for (const int mode : {FIP_OFF, FIP_ON}) {
        SCOPED_TRACE(mode == FIP_ON ? "FIP on" : "FIP off");
        sim::testWriteFailures(
            {.write = [&] { return setFip(mode); }, .isDone = [&] { return readFip()["vlanId"] == VLAN; }});
    }

    constexpr int NEW_PRIORITY = 77;
    sim::testWriteFailures({.write = [&] { return setParam(ZOZOVI_FCOE_PRIORITY, NEW_PRIORITY); },
                            .isDone = [&] { return readParams()["defaultClassOfService"] == NEW_PRIORITY; }});
}
