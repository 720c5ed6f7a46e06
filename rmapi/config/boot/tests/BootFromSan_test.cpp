// run: simhost
#include <gmock/gmock.h>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/QualifiedNames.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr int POINT_TO_POINT = 3;                      // a topology
constexpr size_t RETRY_TIMER = 203, SPEED_CODE = 206;  // offsets in region 10

class BootSettings : public StartedAdapterTest {
protected:
    ~BootSettings() override { setDefaultOptions(); }

    // Returns the image of a region as hexadecimal digits, or an empty text if the region was never written.
    static std::string readRegion(const sim::Port& port, int number)
    {
        std::vector<uint8_t> content;
        port.readBlob("region/" + std::to_string(number), content);
        return hexText(content.data(), content.size());
    }
    // Returns the expected image of a region: the given bytes, followed by zeros up to the size.
    static std::string formatImage(const std::string& digits, size_t size)
    {
        std::string content = parseHex(digits);
        content.resize(size);
        return formatHex(content);
    }
    template <typename Record>
    static Record read(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*), const sim::Port& port)
    {
        Record record;
        memset(&record, 0xAA, sizeof record);
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port), &record), RM_STATUS_OK);
        return record;
    }
    template <typename Record>
    static bool isReadByAllProcesses(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*), const sim::Port& port,
                                     const Record& expected)
    {
        EXPECT_EQ(hexOf(read(get, port)), hexOf(expected));
        return runInOtherProcess([&] { return startLocalAdapters() && hexOf(read(get, port)) == hexOf(expected); });
    }
};

}  // namespace

TEST_F(BootSettings, X86SettingsAreStoredInRegions8And9AndCopiedToEfi)
{
    const sim::Port& port = this->port(PELLIX);
    RM_BOOT_PARAMS_X86 x86 = sampleX86();

    // A write stores all settings in the regions 8 and 9, and the loop address also in region 0.
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(
        readRegion(port, 8),
        formatImage("42494f53 c3570000 e8 c9 000000000000 04 0302015007060504 ef0b0a 11 0000000000000000 08", 60));
    EXPECT_EQ(readRegion(port, 9), formatImage("45585442", 76) + formatImage("0b0a09510f0e0d0c e40d0c fe", 12));
    EXPECT_EQ(sim::flashNames(port).hardAlpa, 0xE8);
    EXPECT_TRUE(isReadByAllProcesses(RM_GetBootParamsX86, port, x86));

    // The EFI settings contain the common items and the boot devices.
    const RM_BOOT_PARAMS_EFI efi = read(RM_GetBootParamsEFI, port);
    EXPECT_EQ(std::tuple(efi.Configured, efi.BootFromSanEnabled.Value, efi.LinkSpeed.Value, efi.Topology.Value,
                         efi.PlogiRetryTimer.Value, efi.DefaultAlpa.Value, efi.MaxLunsPerTarget.Value),
              std::tuple(1u, 1, 8, 1, 3, 0xE8, 256));
    EXPECT_EQ(hexOf(efi.BootDevices[7]),
              hexOf(RM_BOOT_DEVICE_EFI{.TargetWwpn = LAST_TARGET, .TargetDid = 0x0C0DE4, .Lun = 0xFE}));

    // Each setting has its own bit: now enable only the settings that were disabled before.
    BFS_InitBootStructX86(&x86);
    x86.Configured = x86.AdapterBootEnabled.Value = x86.EnvVarEnabled.Value = x86.SpinupDelayEnabled.Value = 1;
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(readRegion(port, 8), formatImage("42494f53 02200000 00 10", 60));
    EXPECT_EQ(hexOf(read(RM_GetBootParamsX86, port)), hexOf(x86));
}

TEST_F(BootSettings, EfiSettingsAreStoredInRegion10AndCopiedToX86)
{
    const sim::Port& port = this->port(PELLIX);
    const RM_BOOT_PARAMS_X86 before = sampleX86();
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.FABLEnabled.Value = BOOT_NOT_APPLICABLE;
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &before), RM_STATUS_OK);

    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);
    EXPECT_EQ(readRegion(port, 10), formatImage("45464942 0b0a09510f0e0d0c 01ff000000000000 e00201 03", 172) +
                                        formatImage("0302015007060504 0022000000000000 000000 01", 24) +
                                        formatImage("e1000000 2103 00 01 03 7b 03", 60));
    EXPECT_TRUE(isReadByAllProcesses(RM_GetBootParamsEFI, port, efi));

    // The x86 settings change only in the common items and in the boot devices.
    RM_BOOT_PARAMS_X86 x86 = before;
    x86.LinkSpeed.Value = 4;
    x86.Topology.Value = 2;
    x86.PlogiRetryTimer.Value = 1;
    x86.DefaultAlpa.Value = 0xE2;
    x86.BootDevices[0] = {.TargetWwpn = LAST_TARGET, .TargetDid = 0x0102E0, .Lun = 0xFF};
    x86.BootDevices[7] = {.TargetWwpn = FIRST_TARGET, .TargetDid = 0, .Lun = 0x22};
    EXPECT_EQ(hexOf(read(RM_GetBootParamsX86, port)), hexOf(x86));
}

TEST_F(BootSettings, X86SettingsReplaceTheDidOfAnEfiDeviceOnlyIfTheTargetIsNew)
{
    const sim::Port& port = this->port(PELLIX);
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.BootDevices[0] = {.TargetWwpn = FIRST_TARGET, .TargetDid = 0x0102E0};
    efi.BootDevices[1] = {.TargetWwpn = FIRST_TARGET, .TargetDid = 0x0102E1};
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);

    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.BootDevices[0] = {.TargetWwpn = FIRST_TARGET, .TargetDid = 0x0A0BE2};
    x86.BootDevices[1] = {.TargetWwpn = LAST_TARGET, .TargetDid = 0x0A0BE4};
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);

    efi = read(RM_GetBootParamsEFI, port);
    EXPECT_EQ(efi.BootDevices[0].TargetDid, 0x0102E0u) << "the target is the same";
    EXPECT_EQ(efi.BootDevices[1].TargetDid, 0x0A0BE4u) << "the target is a new one";
}

TEST_F(BootSettings, OpenBootSettingsReplaceX86Settings)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_OB ob = sampleOpenBoot();

    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsOB, port).Configured, 0u);

    ASSERT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &ob), RM_STATUS_OK);
    EXPECT_EQ(
        readRegion(port, 8),
        formatImage("4e45504f 00000184 340801e4 00000112 02015002 06050403 0bef1107 a3a2a10a a7a6a5a4 000004a8", 40));
    EXPECT_TRUE(isReadByAllProcesses(RM_GetBootParamsOB, port, ob));
    EXPECT_EQ(read(RM_GetBootParamsX86, port).Configured, 0u);
}

TEST_F(BootSettings, NvmeDevicesAreStoredInAnObject)
{
    const sim::Port& port = this->port(ZEVUDE);
    // The adapter reports that a written object needs a restart. This must not count as a failure.
    port.changeSetting("object-activation", "1");

    // Without an object, the list of devices is empty.
    EXPECT_EQ(hexOf(read(RM_GetBootParamsEFI_V2, port).Nvme), formatImage("4e564d45", sizeof(EFI_NVME_STRUCT)));

    // The adapter stores the port names in another byte order.
    RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
    v2.Efi.Topology.Value = POINT_TO_POINT;
    v2.Efi.DefaultAlpa.Value = v2.Efi.ResetDelayTimer.Value = BOOT_NOT_APPLICABLE;
    ASSERT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), &v2), RM_STATUS_OK);
    uint8_t object[sizeof(EFI_NVME_STRUCT)];
    uint32_t size = 0;
    ASSERT_EQ(SLI_CFG_ReadObject(port->board, "/xrom/nvme.cfg", object, sizeof object, &size), RM_STATUS_OK);
    EXPECT_EQ(hexText(object, 42),
              formatImage(
                  "4e564d45 02000000 01000000 0302015007060504 0b0a09510f0e0d0c 04030201 0605 07000000 6e716e2e", 42));
    EXPECT_TRUE(isReadByAllProcesses(RM_GetBootParamsEFI_V2, port, v2));

    // This adapter cannot boot from NVMe devices. Its settings must be corrected before they are written.
    v2 = read(RM_GetBootParamsEFI_V2, this->port(DIREZOV_G5));
    EXPECT_EQ(v2.Nvme.NVME_Enable, BOOT_NOT_APPLICABLE);
    v2.Efi.MaxLunsPerTarget.Value = 1;
    EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(this->port(DIREZOV_G5)), &v2), RM_STATUS_ERROR_PARAM_VALUE);
}

TEST_F(BootSettings, EachFamilyHasOnlyTheSettingsThatApplyToIt)
{
    // The settings that are read after sampleEfi() was written. `speedCode` is the code for 4 Gbit/s in region 10.
    constexpr int NONE = BOOT_NOT_APPLICABLE;
    const struct {
        uint16_t family;
        int bootEnabled, speed, topology, alPa, resetDelay, fabricAssigned;
        const char* speedCode;
    } cases[] = {
        {PELLIX, 0, 4, 2, 0xE2, 0x7B, NONE, "03"},           {CASKEL, 0, 4, 2, 0xE2, 0x7B, NONE, "04"},
        {DIREZOV_G5, 0, 4, 2, 0xE2, NONE, 1, "04"},          {DIREZOV_G6, 0, 4, POINT_TO_POINT, NONE, NONE, 1, "04"},
        {ZEVUDE, 0, 4, POINT_TO_POINT, NONE, NONE, 1, "04"}, {DIREZOV_FCOE, 0, 4, 2, NONE, NONE, 1, "04"},
        {BRONDEL_FCOE, 1, NONE, NONE, NONE, 0x7B, 1, "04"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << each.family);
        const sim::Port& port = this->port(each.family);

        // A new adapter has no settings, but what it reports can be written back.
        RM_BOOT_PARAMS_EFI efi = read(RM_GetBootParamsEFI, port);
        const RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
        const RM_BOOT_PARAMS_OB ob = read(RM_GetBootParamsOB, port);
        EXPECT_EQ(efi.Configured + x86.Configured + ob.Configured, 0u);
        EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);
        EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
        EXPECT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &ob), RM_STATUS_OK);

        efi = sampleEfi();
        ASSERT_EQ(CRM_SetBootParamsEFI(port->board, &efi), RM_STATUS_OK);
        EXPECT_EQ(readRegion(port, 10).substr(2 * SPEED_CODE, 2), each.speedCode);
        efi = read(RM_GetBootParamsEFI, port);
        EXPECT_EQ(
            std::tuple(efi.AdapterBootEnabled.Value, efi.LinkSpeed.Value, efi.Topology.Value, efi.DefaultAlpa.Value,
                       efi.ResetDelayTimer.Value, efi.FABLEnabled.Value),
            std::tuple(each.bootEnabled, each.speed, each.topology, each.alPa, each.resetDelay, each.fabricAssigned));

        // All kinds of settings report whether the boot code is enabled.
        efi.AdapterBootEnabled.Value = 1;
        ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK)
            << "settings that were read must be valid";
        EXPECT_EQ(read(RM_GetBootParamsX86, port).AdapterBootEnabled.Value, 1);
        EXPECT_EQ(read(RM_GetBootParamsOB, port).AdapterBootEnabled.Value, 1);
    }
}

TEST_F(BootSettings, RegionWithNamesIsWrittenOnlyIfTheLoopAddressChanges)
{
    constexpr int WRITE_NV_PARAMETERS = 0x03;  // the mailbox command that writes port names and loop address
    const sim::Port& port = this->port(DIREZOV_G5);
    const sim::NvParameters own = sim::flashNames(port);
    RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
    sim::writeVolatileNames(port, {.wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}, .hardAlpa = 0x17});
    EXPECT_EQ(read(RM_GetBootParamsX86, port).DefaultAlpa.Value, own.hardAlpa);
    // Returns the status of the write, and how often the names were written.
    const auto writeLoopAddress = [&](int32_t alPa) {
        x86.DefaultAlpa.Value = alPa;
        const RM_STATUS status = RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
        return std::pair(status, sim::callCount(port->board, "", WRITE_NV_PARAMETERS));
    };
    EXPECT_EQ(writeLoopAddress(own.hardAlpa), std::pair(RM_STATUS_OK, 0u));
    EXPECT_EQ(writeLoopAddress(BOOT_NOT_APPLICABLE), std::pair(RM_STATUS_OK, 0u));

    // Without region 0, only the temporary names can be read. They must not be written to flash.
    port.changeSetting("missing-regions", "0");
    const std::string before = readRegion(port, 8) + readRegion(port, 10);
    x86.AutoScan.Value = 1;
    EXPECT_EQ(writeLoopAddress(0x23), std::pair(RM_STATUS_ERROR_REGION_UNREADABLE, 0u));
    EXPECT_EQ(readRegion(port, 8) + readRegion(port, 10), before);
}

TEST_F(BootSettings, MissingBootRegionsAreCreated)
{
    const sim::Port& port = this->port(DIREZOV_G6);
    // The memory of the adapter says where the regions are in flash.
    const uint32_t list = 0x8000, firstProgram[] = {0x79C, 0, 0x120000};
    port.writeBlob("memory/0000079c", &list, sizeof list);
    port.writeBlob("memory/00008000", firstProgram, sizeof firstProgram);
    port.changeSetting("missing-regions", "8 10");
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.Topology.Value = POINT_TO_POINT;
    x86.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;

    EXPECT_EQ(read(RM_GetBootParamsX86, port).Configured, 0u);
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(hexOf(read(RM_GetBootParamsX86, port)), hexOf(x86));
    EXPECT_EQ(read(RM_GetBootParamsEFI, port).BootDevices[7].TargetWwpn, LAST_TARGET);
}

TEST_F(BootSettings, SilvarAdaptersCopySettingsOnlyFromEfiToX86)
{
    const sim::Port& port = this->port(SILVAR);
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_EFI efi = sampleEfi();
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(readRegion(port, 10), "");

    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsX86, port).LinkSpeed.Value, 4);
}

TEST_F(BootSettings, SettingsThatTheAdapterCannotChangeDoNotPreventOthers)
{
    // FABLEnabled keeps its value if it is not applicable.
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.FABLEnabled.Value = BOOT_NOT_APPLICABLE;
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), &efi), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsEFI, port(DIREZOV_G5)).FABLEnabled.Value, 0);

    // This adapter has no boot code that could be enabled. The other settings are written nevertheless.
    efi.AdapterBootEnabled.Value = 1;
    efi.LinkSpeed.Value = 2;
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port(DRAXIL)), &efi), RM_STATUS_ERROR_NO_BOOT_BIOS);
    EXPECT_EQ(read(RM_GetBootParamsX86, port(DRAXIL)).LinkSpeed.Value, 2);
}

TEST_F(BootSettings, InvalidValuesAreRejectedBeforeAnythingIsWritten)
{
    const sim::Port& port = this->port(PELLIX);
    // Writes a sample with one change, and returns the status.
    const auto writeChanged = [&](auto record, auto set, auto change) {
        change(record);
        return set(LOCAL_HOST, wwpnOf(port), &record);
    };
#define X86(change) writeChanged(sampleX86(), RM_SetBootParamsX86, [](auto& r) { change; })
#define OB(change) writeChanged(sampleOpenBoot(), RM_SetBootParamsOB, [](auto& r) { change; })
#define EFI(change) writeChanged(sampleEfiV2(), RM_SetBootParamsEFI_V2, [](auto& r) { change; })
    const RM_STATUS rejected[] = {
        X86(r.AdapterBootEnabled.Value = -1),
        X86(r.AutoScan.Value = 4),
        X86(r.BootDevices[7].Lun = 256),
        X86(r.BootDevices[3].TargetDid = 0x010203),
        X86(r.DefaultAlpa.Value = 0x1EF),
        X86(r.LinkSpeed.Value = 16),
        X86(r.Topology.Value = 4),
        OB(r.TargetId = 0x10000),
        OB(r.TargetDid = 3),
        EFI(r.Efi.MaxLunsPerTarget.Value = 0),
        EFI(r.Efi.MaxLunsPerTarget.Value = 4097),
        EFI(r.Efi.BootTargetScan.Value = 5),
        EFI(r.Efi.ResetDelayTimer.Value = 256),
        EFI(r.Efi.BootDevices[5].TargetDid = 5),
        EFI(strcpy(r.Nvme.BootDevices[2].SubNQN, "a blank")),
        EFI(memset(r.Nvme.BootDevices[7].SubNQN, 'a', 224)),
        EFI(memset(r.Nvme.BootDevices[7].SubNQN, 'a', 256)),
    };
    EXPECT_THAT(rejected, testing::Each(RM_STATUS_ERROR_PARAM_VALUE));
    EXPECT_EQ(readRegion(port, 8) + readRegion(port, 10), "");

    // Without a loop address, speed and topology are not checked. The longest valid NQN has 223 characters.
    EXPECT_EQ(X86(r.DefaultAlpa.Value = BOOT_NOT_APPLICABLE; r.LinkSpeed.Value = 5; r.Topology.Value = 9),
              RM_STATUS_OK);
    EXPECT_EQ(EFI(memset(r.Nvme.BootDevices[7].SubNQN, 'a', 223)), RM_STATUS_OK);
    EXPECT_EQ(EFI(r.Efi.DevicePathSelection.Value = BOOT_NOT_APPLICABLE), RM_STATUS_OK);

    // The first two calls name a port that does not exist.
    const RM_BOOT_PARAMS_OB ob = sampleOpenBoot();
    EXPECT_EQ(LRM_SetBootParamsOB(FIRST_TARGET, &ob), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(LRM_GetBootParamsX86(FIRST_TARGET, nullptr), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(CRM_ValidateNQN(nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(BootSettings, SpeedsAreCheckedAgainstThoseOfThePort)
{
    constexpr int SUPPORTS_8_AND_16 = 0x30, SUPPORTS_256 = 0x200, SUPPORTS_ALL = 0xFFF, UNKNOWN = -1;
    const struct {
        int supported, speed;
        RM_STATUS status;
    } cases[] = {
        {UNKNOWN, 16, RM_STATUS_OK},
        {UNKNOWN, 32, RM_STATUS_ERROR},
        {UNKNOWN, 3, RM_STATUS_ERROR},
        {SUPPORTS_8_AND_16, 0, RM_STATUS_OK},  // automatic
        {SUPPORTS_8_AND_16, 8, RM_STATUS_OK},
        {SUPPORTS_8_AND_16, 4, RM_STATUS_ERROR_PARAM_VALUE},
        {SUPPORTS_8_AND_16, 32, RM_STATUS_ERROR_PARAM_VALUE},
        {SUPPORTS_256, 256, RM_STATUS_OK},
        {SUPPORTS_ALL, 10, RM_STATUS_ERROR_PARAM_VALUE},  // not a speed of Fibre Channel
    };
    for (const auto& row : cases)
        EXPECT_EQ(ValidateLinkSpeed(row.supported, row.speed), row.status) << row.supported << " " << row.speed;

    EXPECT_EQ(GetSupportedLinkSpeedv2(FIRST_TARGET), UNKNOWN) << "there is no such port";
}

TEST_F(BootSettings, DefaultSettingsKeepThePortNamesInFlash)
{
    Options.fillByte = 0x01;
    for (const uint16_t family : {PELLIX, DIREZOV_G6}) {
        // The port has settings, new names in flash, and temporary names that it uses at present.
        const sim::Port& port = this->port(family);
        const RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
        ASSERT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK)
            << "works also if there is no NVMe object to delete";
        ASSERT_EQ(CRM_SetBootParamsEFI_V2(port->board, &v2), RM_STATUS_OK);
        ASSERT_EQ(ChangeAdapterWWN(port->board, FIRST_TARGET, LAST_TARGET, RIZ_WRITE_WWN_NON_VOLATILE), RM_STATUS_OK);
        sim::writeVolatileNames(port, {.wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}});

        // The regions contain no settings, except for the topology of adapters that support only one.
        const bool pointToPoint = family == DIREZOV_G6;
        EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
        EXPECT_EQ(readRegion(port, 8), formatImage(pointToPoint ? "42494f53 0000000000 04" : "42494f53", 60));
        EXPECT_EQ(readRegion(port, 9), formatImage("45585442", 88));
        EXPECT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
        EXPECT_EQ(readRegion(port, 8), formatImage(pointToPoint ? "4e45504f 00000000 00040000" : "4e45504f", 40));
        EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
        EXPECT_EQ(readRegion(port, 10).substr(2 * RETRY_TIMER, 6), pointToPoint ? "010201" : "010101");
        EXPECT_EQ(read(RM_GetBootParamsEFI_V2, port).Nvme.BootDevices[0].NVME_WWPN, HBA_NAME{});
        EXPECT_EQ(hexOf(sim::flashNames(port)), hexOf(FIRST_TARGET) + hexOf(LAST_TARGET) + "01010101");
    }
}

TEST_F(BootSettings, DefaultSettingsReplaceMissingNamesAndRecreateRegionsOnRequest)
{
    constexpr int DEBUG_RECREATE_REGIONS = 0x1000, ERASE_SECTOR = 0x01;
    const sim::Port& port = this->port(PELLIX);
    sim::writeFlashNames(port, {});
    Options.debugMode = DEBUG_RECREATE_REGIONS;

    testing::internal::CaptureStdout();
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\n Using current wwpn.");
    EXPECT_EQ(hexOf(sim::flashNames(port).wwpn), formatHex(wwpnOf(port)));
    EXPECT_EQ(sim::callCount(port->board, "", ERASE_SECTOR), 2u) << "regions 8 and 9 must be created again";
}

TEST_F(BootSettings, RegionsArePrintedIfNoRecordIsGiven)
{
    // Returns the status, followed by the printed text.
    const auto print = [](auto get, const sim::Port& port) {
        testing::internal::CaptureStdout();
        const RM_STATUS status = get(LOCAL_HOST, wwpnOf(port), nullptr);
        return std::to_string(status) + testing::internal::GetCapturedStdout();
    };
    const RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();

    // Regions that were never written are not printed.
    EXPECT_THAT(print(RM_GetBootParamsX86, port(PELLIX)),
                AllOf(testing::StartsWith("0\n\nRegion 0 Dump:"), HasSubstr("Region 4"), Not(HasSubstr("Region 8"))));
    EXPECT_EQ(print(RM_GetBootParamsOB, port(BRONDEL_FCOE)), std::to_string(RM_STATUS_ERROR_REGION_NOT_INITIALIZED));

    ASSERT_EQ(CRM_SetBootParamsEFI_V2(port(ZEVUDE)->board, &v2), RM_STATUS_OK);
    EXPECT_THAT(print(RM_GetBootParamsEFI_V2, port(ZEVUDE)),
                AllOf(HasSubstr("\n\nRegion 10 Dump:\nWord Dump\n0000: 42494645"),
                      HasSubstr("\n\nEFI NVMe Boot Device: 7\n\nDump NameSpaceID:\nWord Dump\n0000: 00000017")));
}

TEST_F(BootSettings, SettingsOfTwoWritersAreNotMixed)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    RM_BOOT_PARAMS_EFI records[2] = {sampleEfi(), sampleEfi()};
    records[1].BootDevices[0].Lun = records[1].BootDevices[7].Lun = 7;
    const auto readRegions = [&] { return readRegion(port, 8) + readRegion(port, 9) + readRegion(port, 10); };
    const auto write = [&](int index) { return CRM_SetBootParamsEFI(port->board, &records[index]) == RM_STATUS_OK; };
    std::vector<std::string> expected;
    for (const int index : {0, 1}) {
        ASSERT_TRUE(write(index));
        expected.push_back(readRegions());
    }

    // A delay stops the first writer between the regions 10 and 8. The second writer starts during this delay.
    sim::resetCallCounts();
    sim::injectFault(
        {.board = port->board, .call = "KDL_IssueUpdateCfgMBox", .skip = 1, .delayMs = 400, .takesEffect = true});
    const pid_t first = fork();
    if (first == 0)
        _exit(!write(0));
    while (sim::callCount(port->board, "KDL_IssueUpdateCfgMBox") == 0)
        usleep(1000);
    EXPECT_TRUE(write(1));
    int status = 1;
    waitpid(first, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_THAT(expected, testing::Contains(readRegions())) << "all regions must come from the same writer";
}
