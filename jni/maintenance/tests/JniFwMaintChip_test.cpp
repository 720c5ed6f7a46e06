// run: simhost --scenario fcoe_chip.scn --speed 10
#include "RmChip.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

using Bytes = std::vector<uint8_t>;
const Bytes BIT_MAPS = {0x0F, 0xF0, 0x03, 4, 5, 6, 7, 8}, BANDWIDTHS = {50, 30, 20, 14, 15, 16, 17, 18};
const Bytes SWITCH = {1, 2, 3, 4, 5, 6, 7, 8}, FABRIC = {9, 8, 7, 6, 5, 4, 3, 2}, ZEROS(8);

class Chip : public LoadedJavaTest {
protected:
    Java read(const char* which, const char* type) const
    {
        const Java info = createObject(type);
        EXPECT_EQ(callNative(which, {LOCAL_HOST, name, info, true}), RM_STATUS_OK);
        return info;
    }
    Java readParams() const { return read("JniGetZozoviParams", "CeeInfo"); }
    Java readGroups() const { return read("JniGetEtsPgParams", "FcoePgGetInfo"); }
    Java readFip() const { return read("JniGetFcoeFipsParams", "FcoeFipInfo"); }

    Java setGroups(const Bytes& bandwidths) const
    {
        return callNative(
            "JniSetEtsPgParams",
            {LOCAL_HOST, name, createObject("FcoePgInfo").set("pgBitMap", BIT_MAPS).set("pgBandwidth", bandwidths)});
    }
    Java setFip(int mode) const
    {
        const Java info = createObject("FcoeFipInfo").set("version", 1).set("fipMode", mode).set("fcMap", 0x0EFC77);
        info.set("vlanId", 0x10345).set("supportedAddrMode", 3).set("preferredAddrMode", 1);
        return callNative("JniSetFcoeFipsParams",
                          {LOCAL_HOST, name, info.set("switchName", SWITCH).set("fabricName", FABRIC)});
    }

    const HBA_NAME name = wwpnOf(port(0xFE05));
};

}  // namespace

TEST_F(Chip, SetsAndReadsParameters)
{
    // Each parameter gets a different value. There is no parameter 7.
    for (const int parameter : {1, 2, 3, 4, 6})
        ASSERT_EQ(callNative("JniSetZozoviParam", {LOCAL_HOST, name, parameter, 0x70 + parameter}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSetZozoviParam", {LOCAL_HOST, name, 7, 1}), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(readParams().lastArguments("SetCeeInfo"),
              (JavaList{4, 1, 2, int{'a'}, 1, 0x21, 0x71, 0x20, 0x72, 5, 0x73, 0x31, 0x74}));
    EXPECT_EQ(read("JniGetZozoviAddnlParams", "CeeAddnlInfo").lastArguments("SetAddnlCeeInfo"),
              (JavaList{1, 0x76, 0x80000000}));
    EXPECT_EQ(callNative("JniGetZozoviParams", {LOCAL_HOST, wwpnOf(port(0xF100)), createObject("CeeInfo"), false}),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Chip, WritesAndReadsPriorityGroups)
{
    ASSERT_EQ(setGroups(BANDWIDTHS), RM_STATUS_OK);
    EXPECT_EQ(setGroups({50, 30, 30, 0, 0, 0, 0, 0}), RM_STATUS_ERROR_INVALID_ARG) << "the sum must be 100 percent";
    EXPECT_EQ(readGroups().lastArguments("SetFcoePgGetInfo"),
              (JavaList{8, 1, 2, 3, Bytes{0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17},
                        Bytes{1, 2, 0, 0, 0, 0, 0, 0}, Bytes{2, 3, 3, 0, 0, 0, 0, 0},
                        Bytes{0x18, 0xE7, 0, 0, 0, 0, 0, 0}, Bytes{60, 40, 0, 0, 0, 0, 0, 0}, BIT_MAPS, BANDWIDTHS}));
}

TEST_F(Chip, WritesAndReadsFipInBothLayouts)
{
    constexpr int FIP_ON = 1, FIP_OFF = 0;
    ASSERT_EQ(setFip(FIP_ON), RM_STATUS_OK);
    RM_CHIP_FIP_PARAMS stored{.version = 1};
    ASSERT_EQ(RM_GetFcoeFipParams(LOCAL_HOST, name, &stored), RM_STATUS_OK);
    EXPECT_EQ((JavaList{stored.on.SwitchName.wwn[0], stored.on.supportedAddressing, stored.on.VlanId}),
              (JavaList{1, 3, 0x345}));
    EXPECT_EQ(readFip().lastArguments("SetFcoeFipInfo"), (JavaList{1, 0, 0x345, 3, 1, 1, FABRIC, SWITCH}));

    // The other layout has no names.
    ASSERT_EQ(setFip(FIP_OFF), RM_STATUS_OK);
    EXPECT_EQ(readFip().lastArguments("SetFcoeFipInfo"), (JavaList{1, 0x0EFC77, 0x345, 0, 0, 0, ZEROS, ZEROS}));
}

TEST_F(Chip, FailedChangeIsReportedAndCanBeRepeated)
{
    sim::testWriteFailures({.write = [&] { return setGroups(BANDWIDTHS); },
                            .isDone = [&] { return readGroups()["bytesAt40"] == BANDWIDTHS; }});
    for (const int mode : {0, 1})
        sim::testWriteFailures(
            {.write = [&] { return setFip(mode); }, .isDone = [&] { return readFip()["vlanId"] == 0x345; }});
    sim::testWriteFailures(
        {.write =
             [&] {
                 return callNative("JniSetZozoviParam", {LOCAL_HOST, name, ZOZOVI_FCOE_PRIORITY, 77});
             },
         .isDone = [&] { return readParams()["defaultClassOfService"] == 77; }});
}
