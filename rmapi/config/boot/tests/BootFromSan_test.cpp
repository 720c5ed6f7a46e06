// CTest runs this file on a simulated host.
#include <gmock/gmock.h>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/QualifiedNames.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"

using testing::AllOf;
using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// The regions of an adapter that contain boot settings
constexpr int X86_REGION = 8, X86_DEVICES_REGION = 9, EFI_REGION = 10;
constexpr int OPENBOOT_REGION = X86_REGION;  // an adapter has either x86 settings or OpenBoot settings
constexpr size_t X86_SIZE = 60, OPENBOOT_SIZE = 40, X86_DEVICES_SIZE = 88;

// The WWPNs of the targets as the adapter stores them: the bytes of each word are reversed.
constexpr char STORED_TARGET_A[] = "0302015007060504", STORED_TARGET_B[] = "0b0a09510f0e0d0c";

class BootSettings : public StartedAdapterTest {
protected:
    ~BootSettings() override { restoreDefaultOptions(); }

    // Returns how often a command was sent to the port since sim::resetCallCounts().
    static uint32_t countCommands(const sim::Port& port, int command)
    {
        constexpr char ANY_FUNCTION[] = "";  // counts the command for all functions of the driver library that send it
        return sim::callCount(port->board, ANY_FUNCTION, command);
    }
    // Returns the image of a region as hexadecimal digits, or an empty text if the region was never written.
    static std::string readRegion(const sim::Port& port, int number)
    {
        std::vector<uint8_t> content;
        port.readBlob("region/" + std::to_string(number), content);
        return hexText(content.data(), content.size());
    }
    // Returns one byte of the EFI region in hexadecimal digits.
    static std::string readEfiByte(const sim::Port& port, size_t offset)
    {
        return readRegion(port, EFI_REGION).substr(2 * offset, 2);
    }
    // Returns the expected image of a region: the given bytes, followed by zeros up to the size.
    static std::string formatImage(const std::string& digits, size_t size)
    {
        std::string content = parseHex(digits);
        content.resize(size);
        return formatHex(content);
    }
    // Reverses the bytes of each word. Adapters store the OpenBoot settings in this order.
    static std::string reverseBytesOfWords(const std::string& digits)
    {
        std::string bytes = parseHex(digits);
        for (size_t i = 0; i + 4 <= bytes.size(); i += 4)
            std::reverse(bytes.begin() + i, bytes.begin() + i + 4);
        return formatHex(bytes);
    }

    // Calls one of the functions RM_GetBootParams...(), and returns the settings.
    template <typename Record>
    static Record read(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*), const sim::Port& port)
    {
        Record record;
        memset(&record, 0xAA, sizeof record);  // shows whether the call sets all fields
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port), &record), RM_STATUS_OK);
        return record;
    }
    // Checks that this process reads the expected settings. Returns whether a new process reads them too.
    template <typename Record>
    static bool areReadByAllProcesses(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*), const sim::Port& port,
                                      const Record& expected)
    {
        EXPECT_EQ(formatRecord(read(get, port)), formatRecord(expected));
        return runInOtherProcess(
            [&] { return initializeLocalAdapters() && formatRecord(read(get, port)) == formatRecord(expected); });
    }
};

}  // namespace

TEST_F(BootSettings, X86SettingsAreStoredInRegions8And9AndCopiedToEfi)
{
    const sim::Port& port = this->port(PELLIX);
    RM_BOOT_PARAMS_X86 x86 = sampleX86();  // BootSamples.h contains the values

    // Region 8 contains the settings and the first boot device, region 9 the other devices, and region 0 also the loop
    // address. The write also replaces a region that is too short.
    port.writeBlob("region/9", "EXTB", 4);
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    const std::string expectedRegion8 =
        std::string("42494f53")  // signature "BIOS"
        + "c3"                   // valid fields: loop address, retry timer, D_ID; and a bit that is always set
        + "57"                   // valid fields: WWPN, other devices; enabled: AutoBootSector, StartUnitCommand
        + "0000"                 // unused flags
        + "e8"                   // loop address
        + "c9"                   // BootFromSanEnabled, Edd30Enabled, AutoScan and topology
        + "000000000000"         // unused
        + "04"                   // retry timer
        + STORED_TARGET_A        // WWPN of the first boot device
        + "ef0b0a"               // D_ID
        + "11"                   // LUN
        + "0000000000000000"     // unused
        + "08";                  // link speed
    EXPECT_EQ(readRegion(port, X86_REGION), formatImage(expectedRegion8, X86_SIZE));
    // Region 9 has space for seven devices. The sample sets only the last one.
    const std::string lastDevice = std::string(STORED_TARGET_B) + "e40d0c" + "fe";  // WWPN, D_ID, LUN
    constexpr size_t SIGNATURE_SIZE = 4, DEVICE_SIZE = 12;
    EXPECT_EQ(readRegion(port, X86_DEVICES_REGION),
              formatImage("45585442", SIGNATURE_SIZE + 6 * DEVICE_SIZE) + lastDevice);  // signature "EXTB"
    EXPECT_EQ(sim::readNvParametersFromFlash(port).hardAlpa, 0xE8);
    EXPECT_TRUE(areReadByAllProcesses(RM_GetBootParamsX86, port, x86)) << "a new process must read the same settings";

    // The write has also copied the common settings and the boot devices to the EFI settings.
    const RM_BOOT_PARAMS_EFI efi = read(RM_GetBootParamsEFI, port);
    EXPECT_EQ(efi.Configured, 1u);
    EXPECT_EQ(efi.BootFromSanEnabled.Value, x86.BootFromSanEnabled.Value);
    EXPECT_EQ(efi.LinkSpeed.Value, x86.LinkSpeed.Value);
    EXPECT_EQ(efi.Topology.Value, x86.Topology.Value);
    EXPECT_EQ(efi.PlogiRetryTimer.Value, x86.PlogiRetryTimer.Value);
    EXPECT_EQ(efi.DefaultAlpa.Value, x86.DefaultAlpa.Value);
    EXPECT_EQ(efi.MaxLunsPerTarget.Value, 256) << "the default, because x86 settings have no such limit";
    EXPECT_EQ(formatRecord(efi.BootDevices[7]),
              formatRecord(RM_BOOT_DEVICE_EFI{.TargetWwpn = TARGET_B, .TargetDid = 0x0C0DE4, .Lun = 0xFE}));

    // Each setting has its own bit in region 8. So enable the settings that were disabled before, and disable the rest.
    BFS_InitBootStructX86(&x86);
    x86.Configured = x86.AdapterBootEnabled.Value = x86.EnvVarEnabled.Value = x86.SpinupDelayEnabled.Value = 1;
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(readRegion(port, X86_REGION),
              formatImage("42494f53"  // signature "BIOS"
                          "02200000"  // flags: EnvVarEnabled, and a bit that is always set
                          "00"        // loop address
                          "10",       // more flags: SpinupDelayEnabled
                          X86_SIZE));
    EXPECT_EQ(formatRecord(read(RM_GetBootParamsX86, port)), formatRecord(x86));
}

TEST_F(BootSettings, EfiSettingsAreStoredInRegion10AndCopiedToX86)
{
    const sim::Port& port = this->port(PELLIX);
    const RM_BOOT_PARAMS_X86 before = sampleX86();
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.FABLEnabled.Value = BOOT_NOT_APPLICABLE;  // this adapter does not have the setting
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &before), RM_STATUS_OK);

    // Region 10 consists of a signature, eight boot devices and the settings. sampleEfi() sets only the first and the
    // last device.
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);
    constexpr size_t SIGNATURE_SIZE = 4, DEVICE_SIZE = 24, SETTINGS_SIZE = 60;
    const std::string signature = "45464942";  // "EFIB"
    // WWPN, LUN, D_ID (lowest byte first), and a mask that says which values are given: 1 for the WWPN, and 2 for the
    // D_ID
    const std::string firstDevice = std::string(STORED_TARGET_B) + "01ff000000000000" + "e00201" + "03",
                      lastDevice = std::string(STORED_TARGET_A) + "0022000000000000" + "000000" + "01";
    EXPECT_EQ(readRegion(port, EFI_REGION), formatImage(signature + firstDevice, SIGNATURE_SIZE + 7 * DEVICE_SIZE) +
                                                formatImage(lastDevice, DEVICE_SIZE) +
                                                formatImage("e1000000"  // flags and BootTargetScan
                                                            "2103"      // MaxLunsPerTarget
                                                            "00"        // unused
                                                            "01"        // retry timer
                                                            "03"        // topology
                                                            "7b"        // reset delay
                                                            "03",       // link speed
                                                            SETTINGS_SIZE));
    EXPECT_TRUE(areReadByAllProcesses(RM_GetBootParamsEFI, port, efi)) << "a new process must read the same settings";

    // The write has also copied the common settings and the boot devices to the x86 settings. All other x86 settings
    // are unchanged.
    RM_BOOT_PARAMS_X86 x86 = before;
    x86.LinkSpeed.Value = efi.LinkSpeed.Value;
    x86.Topology.Value = efi.Topology.Value;
    x86.PlogiRetryTimer.Value = efi.PlogiRetryTimer.Value;
    x86.DefaultAlpa.Value = efi.DefaultAlpa.Value;
    x86.BootDevices[0] = {.TargetWwpn = TARGET_B, .TargetDid = 0x0102E0, .Lun = 0xFF};  // low byte of the EFI LUN
    x86.BootDevices[7] = {.TargetWwpn = TARGET_A, .TargetDid = 0, .Lun = 0x22};
    EXPECT_EQ(formatRecord(read(RM_GetBootParamsX86, port)), formatRecord(x86));
}

TEST_F(BootSettings, X86SettingsReplaceTheDidOfAnEfiDeviceOnlyIfTheTargetIsNew)
{
    // The first two EFI boot devices have the same target.
    const sim::Port& port = this->port(PELLIX);
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.BootDevices[0] = {.TargetWwpn = TARGET_A, .TargetDid = 0x0102E0};
    efi.BootDevices[1] = {.TargetWwpn = TARGET_A, .TargetDid = 0x0102E1};
    efi.BootDevices[2] = {.TargetWwpn = TARGET_B, .TargetDid = 0x0102E2};  // will replace the second device
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);

    // The x86 settings have new D_IDs for both devices, but a new target only for the second device.
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.BootDevices[0] = {.TargetWwpn = TARGET_A, .TargetDid = 0x0A0BE2};
    x86.BootDevices[1] = {.TargetWwpn = TARGET_B, .TargetDid = 0x0A0BE4};
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);

    efi = read(RM_GetBootParamsEFI, port);
    EXPECT_EQ(efi.BootDevices[0].TargetDid, 0x0102E0u) << "the old D_ID, because the target is the same";
    EXPECT_EQ(efi.BootDevices[1].TargetDid, 0x0A0BE4u) << "the new D_ID, because the target is new";
}

TEST_F(BootSettings, X86SettingsReplaceAnEfiLunAbove255OnlyIfItHasChanged)
{
    const sim::Port& port = this->port(PELLIX);
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.BootDevices[0] = efi.BootDevices[1] = efi.BootDevices[2] = {.TargetWwpn = TARGET_A, .Lun = 300};
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);

    // The x86 settings contain only the low byte of the LUNs. The first device does not change.
    RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
    x86.BootDevices[1].Lun = 5;
    x86.BootDevices[2].TargetWwpn = TARGET_B;
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);

    efi = read(RM_GetBootParamsEFI, port);
    EXPECT_EQ(efi.BootDevices[0].Lun, 300u);
    EXPECT_EQ(efi.BootDevices[1].Lun, 5u);
    EXPECT_EQ(efi.BootDevices[2].Lun, 300u & 0xFF) << "the LUN of the new target";
}

// The x86 settings contain only the low byte of a LUN: 44 for the LUNs 44 and 300, and 45 for the LUN 301.
TEST_F(BootSettings, EfiDevicesKeepALunAbove255IfX86SettingsChangeTheirOrder)
{
    using Devices = std::vector<RM_BOOT_DEVICE_EFI>;
    using X86Devices = std::vector<RM_BOOT_DEVICE_X86>;
    constexpr uint32_t DID = 0x0102E0;
    const RM_BOOT_DEVICE_EFI a44{.TargetWwpn = TARGET_A, .Lun = 44}, a300{.TargetWwpn = TARGET_A, .Lun = 300},
        b301{.TargetWwpn = TARGET_B, .Lun = 301}, did300{.TargetDid = DID, .Lun = 300};
    const RM_BOOT_DEVICE_X86 x86A44{.TargetWwpn = TARGET_A, .Lun = 44}, x86B45{.TargetWwpn = TARGET_B, .Lun = 45},
        x86Did44{.TargetDid = DID, .Lun = 44}, x86New{.TargetWwpn = TARGET_B, .Lun = 1};
    const RM_BOOT_DEVICE_EFI added{.TargetWwpn = TARGET_B, .Lun = 1};
    const struct {
        const char* change;
        Devices before;
        X86Devices written;
        Devices expected;
    } cases[] = {
        {"nothing", {a300, b301, did300}, {x86A44, x86B45, x86Did44}, {a300, b301, did300}},
        {"two devices are exchanged", {a300, b301}, {x86B45, x86A44}, {b301, a300}},
        {"a device is inserted", {a300, b301, did300}, {x86New, x86A44, x86B45, x86Did44}, {added, a300, b301, did300}},
        {"the first device is removed", {did300, a300, b301}, {x86A44, x86B45}, {a300, b301}},
        {"a device without a WWPN becomes the last", {did300, a300}, {x86A44, x86Did44}, {a300, did300}},
        // Two disks of a target look the same in the x86 settings.
        {"a device is inserted before similar disks", {a300, a44}, {x86New, x86A44, x86A44}, {added, a300, a44}},
        {"a device replaces the first of two similar disks", {a300, a44}, {x86New, x86A44}, {added, a44}},
        {"a similar disk is added", {a300}, {x86A44, x86A44}, {a300, a44}},
    };
    const sim::Port& port = this->port(PELLIX);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.change);
        RM_BOOT_PARAMS_EFI efi = sampleEfi();
        std::ranges::fill(efi.BootDevices, RM_BOOT_DEVICE_EFI{});
        std::ranges::copy(row.before, efi.BootDevices);
        ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);

        RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
        std::ranges::fill(x86.BootDevices, RM_BOOT_DEVICE_X86{});
        std::ranges::copy(row.written, x86.BootDevices);
        ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);

        std::ranges::fill(efi.BootDevices, RM_BOOT_DEVICE_EFI{});
        std::ranges::copy(row.expected, efi.BootDevices);
        EXPECT_EQ(formatRecord(read(RM_GetBootParamsEFI, port).BootDevices), formatRecord(efi.BootDevices));
    }
}

// Without a WWPN, only the D_ID identifies the target of a boot device. The setup program of the adapter can set such a
// device for EFI alone, so an empty x86 entry does not delete it.
TEST_F(BootSettings, X86DevicesReplaceEfiDevicesThatHaveOnlyADid)
{
    constexpr uint32_t DID = 0x0102E0, OTHER_DID = 0x0A0BE4;
    const sim::Port& port = this->port(PELLIX);
    const RM_BOOT_DEVICE_EFI device{.TargetDid = DID, .Lun = 300};
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    std::fill_n(efi.BootDevices, 4, device);
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);

    RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
    x86.BootDevices[1].TargetDid = OTHER_DID;
    x86.BootDevices[2] = {};
    x86.BootDevices[3] = {.TargetWwpn = TARGET_B, .Lun = 7};
    x86.BootDevices[4] = {.TargetDid = OTHER_DID, .Lun = 7};
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);

    const RM_BOOT_DEVICE_EFI expected[] = {device,
                                           {.TargetDid = OTHER_DID, .Lun = 300 & 0xFF},
                                           device,
                                           {.TargetWwpn = TARGET_B, .Lun = 7},
                                           {.TargetDid = OTHER_DID, .Lun = 7}};
    efi = read(RM_GetBootParamsEFI, port);
    for (size_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(formatRecord(efi.BootDevices[i]), formatRecord(expected[i])) << i;
}

TEST_F(BootSettings, OpenBootSettingsReplaceX86Settings)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_OB openBoot = sampleOpenBoot();

    // The adapter has x86 settings, and so it has no OpenBoot settings.
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsOB, port).Configured, 0u);

    // After a write of OpenBoot settings, the adapter has no x86 settings any more. The adapter stores OpenBoot
    // settings with the bytes of each word reversed.
    ASSERT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &openBoot), RM_STATUS_OK);
    EXPECT_EQ(readRegion(port, OPENBOOT_REGION), reverseBytesOfWords("4f50454e"          // signature "OPEN"
                                                                     "84010000"          // flags
                                                                     "e4"                // loop address
                                                                     "01"                // BootFromSanEnabled
                                                                     "08"                // topology
                                                                     "3412"              // TargetId
                                                                     "01"                // SfsEnabled
                                                                     "0000"              // unused
                                                                     "02"                // retry timer
                                                                     "5001020304050607"  // WWPN of the target
                                                                     "11"                // LUN
                                                                     "ef0b0a"            // D_ID
                                                                     "a1a2a3a4a5a6a7a8"  // EightByteLun
                                                                     "04"                // link speed
                                                                     "0000"));           // unused
    EXPECT_TRUE(areReadByAllProcesses(RM_GetBootParamsOB, port, openBoot))
        << "a new process must read the same settings";
    EXPECT_EQ(read(RM_GetBootParamsX86, port).Configured, 0u);
}

TEST_F(BootSettings, NvmeDevicesAreStoredInAnObject)
{
    const sim::Port& port = this->port(ZEVUDE);
    // The adapter reports that a written object needs a restart. This must not count as a failure.
    port.changeSetting("object-activation", "1");

    // The adapter does not have the object with the NVMe boot devices yet. So the list of devices is empty: it contains
    // only the signature "NVME", and then zeros.
    const std::string signature = "4e564d45";
    EXPECT_EQ(formatRecord(read(RM_GetBootParamsEFI_V2, port).Nvme), formatImage(signature, sizeof(EFI_NVME_STRUCT)));

    // A write stores the devices.
    RM_BOOT_PARAMS_EFI_V2 settings = sampleEfiV2();
    // This adapter supports only the topology "point to point". So it has no address in a loop. It has no reset delay
    // either.
    settings.Efi.Topology.Value = POINT_TO_POINT;
    settings.Efi.DefaultAlpa.Value = settings.Efi.ResetDelayTimer.Value = BOOT_NOT_APPLICABLE;
    ASSERT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), &settings), RM_STATUS_OK);
    uint8_t object[sizeof(EFI_NVME_STRUCT)];
    uint32_t size = 0;
    ASSERT_EQ(SLI_CFG_ReadObject(port->board, "/xrom/nvme.cfg", object, sizeof object, &size), RM_STATUS_OK);
    // The object begins with the first device.
    const std::string expectedBeginning = signature + "02000000"  // version
                                          + "01000000"            // NVME_Enable
                                          + STORED_TARGET_A       // NVME_WWPN
                                          + STORED_TARGET_B       // NVME_WWNN
                                          + "04030201"            // NVME_DeviceId
                                          + "0605"                // reserved
                                          + "07000000"            // NameSpaceID
                                          + "6e716e2e";           // HostNQN, which begins with "nqn."
    EXPECT_EQ(hexText(object, sizeof object).substr(0, expectedBeginning.size()), expectedBeginning);
    EXPECT_TRUE(areReadByAllProcesses(RM_GetBootParamsEFI_V2, port, settings))
        << "a new process must read the same settings";

    // The next adapter, `portWithoutNvme`, cannot boot from NVMe devices. So its setting NVME_Enable is
    // BOOT_NOT_APPLICABLE, which is not accepted in a write.
    const sim::Port& portWithoutNvme = this->port(DIREZOV_G5);
    settings = read(RM_GetBootParamsEFI_V2, portWithoutNvme);
    EXPECT_EQ(settings.Nvme.NVME_Enable, BOOT_NOT_APPLICABLE);
    settings.Efi.MaxLunsPerTarget.Value = 1;  // valid, so that only NVME_Enable can be rejected
    EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(portWithoutNvme), &settings), RM_STATUS_ERROR_PARAM_VALUE);
}

TEST_F(BootSettings, EachFamilyHasOnlyTheSettingsThatApplyToIt)
{
    // What each adapter reports after the settings of sampleEfi() have been written to it.
    constexpr int NONE = BOOT_NOT_APPLICABLE;
    const struct {
        uint16_t adapter;
        int bootEnabled = 0;
        int speed = 4;
        int topology = LOOP;
        int loopAddress = 0xE2;
        int resetDelay = 0x7B;
        int fabricAssignsLun = 1;
        const char* storedSpeed = "04";  // the code for 4 Gbit/s in EFI_REGION
    } cases[] = {
        // Older adapters do not support a boot LUN that the fabric assigns. One family has its own speed codes.
        {.adapter = PELLIX, .fabricAssignsLun = NONE, .storedSpeed = "03"},
        {.adapter = CASKEL, .fabricAssignsLun = NONE},
        // Newer Fibre Channel adapters have no reset delay. The newest support only point-to-point links, without a
        // loop address.
        {.adapter = DIREZOV_G5, .resetDelay = NONE},
        {.adapter = DIREZOV_G6, .topology = POINT_TO_POINT, .loopAddress = NONE, .resetDelay = NONE},
        {.adapter = ZEVUDE, .topology = POINT_TO_POINT, .loopAddress = NONE, .resetDelay = NONE},
        // This converged adapter has no loop address and no reset delay.
        {.adapter = DIREZOV_FCOE, .loopAddress = NONE, .resetDelay = NONE},
        // This converged adapter has no loop address, no speed and no topology. Its boot code is always enabled.
        {.adapter = BRONDEL_FCOE, .bootEnabled = 1, .speed = NONE, .topology = NONE, .loopAddress = NONE},
    };
    for (const auto& row : cases) {
        const sim::Port& port = this->port(row.adapter);
        SCOPED_TRACE(port->modelDescription);

        // A new adapter has no settings. But the records that it returns are valid, and can be written.
        RM_BOOT_PARAMS_EFI efi = read(RM_GetBootParamsEFI, port);
        const RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
        const RM_BOOT_PARAMS_OB openBoot = read(RM_GetBootParamsOB, port);
        EXPECT_EQ(efi.Configured, 0u);
        EXPECT_EQ(x86.Configured, 0u);
        EXPECT_EQ(openBoot.Configured, 0u);
        EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);
        EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
        EXPECT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &openBoot), RM_STATUS_OK);

        // Write the sample. CRM_SetBootParamsEFI() does not check whether the settings apply to the adapter.
        constexpr size_t SPEED_OFFSET = 206;  // the place of the link speed in the EFI region
        efi = sampleEfi();
        ASSERT_EQ(CRM_SetBootParamsEFI(port->board, &efi), RM_STATUS_OK);
        EXPECT_EQ(readEfiByte(port, SPEED_OFFSET), row.storedSpeed);
        efi = read(RM_GetBootParamsEFI, port);
        EXPECT_EQ(efi.AdapterBootEnabled.Value, row.bootEnabled);
        EXPECT_EQ(efi.LinkSpeed.Value, row.speed);
        EXPECT_EQ(efi.Topology.Value, row.topology);
        EXPECT_EQ(efi.DefaultAlpa.Value, row.loopAddress);
        EXPECT_EQ(efi.ResetDelayTimer.Value, row.resetDelay);
        EXPECT_EQ(efi.FABLEnabled.Value, row.fabricAssignsLun);

        // All kinds of settings report whether the boot code is enabled.
        efi.AdapterBootEnabled.Value = 1;
        ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK)
            << "settings that were read must be valid";
        EXPECT_EQ(read(RM_GetBootParamsX86, port).AdapterBootEnabled.Value, 1);
        EXPECT_EQ(read(RM_GetBootParamsOB, port).AdapterBootEnabled.Value, 1);
    }
}

// Region 0 contains the port names and the loop address. A failure while it is written could damage the names.
TEST_F(BootSettings, RegionWithNamesIsWrittenOnlyIfTheLoopAddressChanges)
{
    constexpr int WRITE_NV_PARAMETERS = 0x03;  // the mailbox command that writes region 0
    const sim::Port& port = this->port(DIREZOV_G5);
    RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
    const auto writeLoopAddress = [&](int32_t loopAddress) {
        x86.DefaultAlpa.Value = loopAddress;
        return RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
    };

    // The port uses volatile names with another loop address. But the boot settings contain the address in flash.
    const int32_t loopAddressInFlash = sim::readNvParametersFromFlash(port).hardAlpa;
    sim::writeVolatileNames(port, {.wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}, .hardAlpa = 0x17});
    EXPECT_EQ(read(RM_GetBootParamsX86, port).DefaultAlpa.Value, loopAddressInFlash);
    EXPECT_EQ(writeLoopAddress(loopAddressInFlash), RM_STATUS_OK);
    EXPECT_EQ(writeLoopAddress(BOOT_NOT_APPLICABLE), RM_STATUS_OK);
    EXPECT_EQ(countCommands(port, WRITE_NV_PARAMETERS), 0u) << "the address in flash has not changed";

    // Without region 0, only the volatile names can be read. They must not be written to flash.
    port.changeSetting("missing-regions", "0");
    const std::string before = readRegion(port, X86_REGION) + readRegion(port, EFI_REGION);
    x86.AutoScan.Value = 1;
    EXPECT_EQ(writeLoopAddress(0x23), RM_STATUS_ERROR_REGION_UNREADABLE);
    EXPECT_EQ(countCommands(port, WRITE_NV_PARAMETERS), 0u);
    EXPECT_EQ(readRegion(port, X86_REGION) + readRegion(port, EFI_REGION), before);
}

TEST_F(BootSettings, MissingBootRegionsAreCreated)
{
    const sim::Port& port = this->port(DIREZOV_G6);
    port.changeSetting("missing-regions", "8 10");  // X86_REGION and EFI_REGION

    // The library places new regions relative to the first program in flash. It reads the address of this program from
    // a list in the adapter's memory, which begins at 0x79C.
    const uint32_t listHead = 0x8000;
    const uint32_t firstNode[] = {0x79C, 0, 0x120000};  // next node (the head again), unused, address of the program
    port.writeBlob("memory/0000079c", &listHead, sizeof listHead);
    port.writeBlob("memory/00008000", firstNode, sizeof firstNode);

    // This adapter supports only the topology "point to point", and has no loop address. Change the sample accordingly,
    // so that the settings are the same when they are read again.
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.Topology.Value = POINT_TO_POINT;
    x86.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    EXPECT_EQ(read(RM_GetBootParamsX86, port).Configured, 0u);
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(formatRecord(read(RM_GetBootParamsX86, port)), formatRecord(x86));

    // The write has also copied the boot devices to the EFI settings.
    EXPECT_EQ(read(RM_GetBootParamsEFI, port).BootDevices[7].TargetWwpn, TARGET_B)
        << "the EFI region must have been created as well";
}

TEST_F(BootSettings, SilvarAdaptersCopySettingsOnlyFromEfiToX86)
{
    const sim::Port& port = this->port(SILVAR);
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_EFI efi = sampleEfi();

    // A write of x86 settings does not write the region with the EFI settings.
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
    EXPECT_EQ(readRegion(port, EFI_REGION), "") << "the region must not be written";

    // A write of EFI settings also changes the x86 settings.
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsX86, port).LinkSpeed.Value, efi.LinkSpeed.Value);
}

TEST_F(BootSettings, IfTheAdapterCannotChangeOneSettingTheOtherSettingsAreWritten)
{
    // A write of BOOT_NOT_APPLICABLE does not change FABLEnabled, which is 0 on a new adapter.
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.FABLEnabled.Value = BOOT_NOT_APPLICABLE;
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), &efi), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsEFI, port(DIREZOV_G5)).FABLEnabled.Value, 0);

    // This adapter has no boot code, so the write reports an error. It still writes the link speed, also to the x86
    // settings.
    efi.AdapterBootEnabled.Value = 1;
    efi.LinkSpeed.Value = 2;
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port(DRAXIL)), &efi), RM_STATUS_ERROR_NO_BOOT_BIOS);
    EXPECT_EQ(read(RM_GetBootParamsX86, port(DRAXIL)).LinkSpeed.Value, 2);
}

TEST_F(BootSettings, SettingsAreWrittenOnlyIfAllValuesAreValid)
{
    const sim::Port& port = this->port(PELLIX);

    // These functions change one value of the valid sample settings, and return the status of the write.
    const auto writeX86Settings = [&](auto change) {
        RM_BOOT_PARAMS_X86 x86 = sampleX86();
        change(x86);
        return RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
    };
    const auto writeOpenBootSettings = [&](auto change) {
        RM_BOOT_PARAMS_OB openBoot = sampleOpenBoot();
        change(openBoot);
        return RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &openBoot);
    };
    const auto writeEfiSettings = [&](auto change) {
        RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
        change(efi.Efi);
        return RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), &efi);
    };
    // Sets the qualified name (NQN) of an NVMe boot device. A name of 256 characters has no terminating zero.
    const auto writeNqn = [&](int device, const std::string& name) {
        RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
        memcpy(efi.Nvme.BootDevices[device].SubNQN, name.data(), name.size());
        return RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), &efi);
    };

    // In the addresses (TargetDid), the last byte must be a valid loop address. 3 and 5 are not valid.
    constexpr RM_STATUS REJECTED = RM_STATUS_ERROR_PARAM_VALUE;
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.AdapterBootEnabled.Value = -1; }), REJECTED);
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.AutoScan.Value = 4; }), REJECTED) << "the maximum is 3";
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.BootDevices[7].Lun = 256; }), REJECTED) << "the maximum is 255";
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.BootDevices[3].TargetDid = 0x010203; }), REJECTED);
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.DefaultAlpa.Value = 0x1EF; }), REJECTED) << "must fit into a byte";
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.LinkSpeed.Value = 16; }), REJECTED) << "the port has 8 Gbit/s";
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.Topology.Value = 4; }), REJECTED) << "the maximum is 3";
    EXPECT_EQ(writeOpenBootSettings([](auto& openBoot) { openBoot.TargetId = 0x10000; }), REJECTED)
        << "the maximum is 0xFFFF";
    EXPECT_EQ(writeOpenBootSettings([](auto& openBoot) { openBoot.TargetDid = 3; }), REJECTED);
    EXPECT_EQ(writeOpenBootSettings([](auto& openBoot) {
                  openBoot.Lun = 300;
                  memset(openBoot.EightByteLun, 0, sizeof openBoot.EightByteLun);
              }),
              REJECTED)
        << "the adapter would store the LUN 44, and boot from another disk";
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.MaxLunsPerTarget.Value = 0; }), REJECTED) << "the minimum is 1";
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.MaxLunsPerTarget.Value = 4097; }), REJECTED)
        << "the maximum is 4096";
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.BootTargetScan.Value = 5; }), REJECTED) << "the maximum is 4";
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.ResetDelayTimer.Value = 256; }), REJECTED) << "the maximum is 255";
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.BootDevices[5].TargetDid = 5; }), REJECTED);
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.BootDevices[0].Lun = 0x10005; }), REJECTED)
        << "the adapter would store the LUN 5, and boot from another disk";
    EXPECT_EQ(writeNqn(2, "a blank"), REJECTED) << "a name consists of letters, digits and some signs, without blanks";
    EXPECT_EQ(writeNqn(7, std::string(224, 'a')), REJECTED) << "the longest valid name has 223 characters";
    EXPECT_EQ(writeNqn(7, std::string(256, 'a')), REJECTED);
    EXPECT_EQ(readRegion(port, X86_REGION) + readRegion(port, EFI_REGION), "") << "nothing must be written";

    // If the loop address is BOOT_NOT_APPLICABLE, the library accepts every speed and topology (see
    // areValidLinkSettings()).
    EXPECT_EQ(writeX86Settings([](auto& x86) {
                  x86.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
                  x86.LinkSpeed.Value = 5;
                  x86.Topology.Value = 9;
              }),
              RM_STATUS_OK);

    // Only 24 bits of a D_ID are stored. Programs may pass others, too.
    EXPECT_EQ(writeX86Settings([](auto& x86) { x86.BootDevices[0].TargetDid = 0xFF0A0BEF; }), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetBootParamsX86, port).BootDevices[0].TargetDid, 0x0A0BEFu);

    // These values are at the limit of what is accepted: a name of the maximum length, and a setting that does not
    // apply.
    EXPECT_EQ(writeNqn(7, std::string(223, 'a')), RM_STATUS_OK);
    EXPECT_EQ(writeEfiSettings([](auto& efi) { efi.DevicePathSelection.Value = BOOT_NOT_APPLICABLE; }), RM_STATUS_OK);
    EXPECT_EQ(writeEfiSettings([](auto& efi) {
                  efi.BootDevices[0].Lun = 0xFFFF;
                  efi.BootDevices[5].Lun = 0x10000;     // does not matter, because this entry has no target
                  efi.BootDevices[7].Lun = UINT64_MAX;  // -1, which front ends can write together with a target
              }),
              RM_STATUS_OK);
    EXPECT_EQ(writeOpenBootSettings([](auto& openBoot) { openBoot.Lun = 300; }), RM_STATUS_OK)
        << "the boot code can use the LUN in EightByteLun";
    EXPECT_EQ(writeOpenBootSettings([](auto& openBoot) {
                  openBoot.Lun = UINT32_MAX;  // -1, which front ends can write
                  memset(openBoot.EightByteLun, 0, sizeof openBoot.EightByteLun);
              }),
              RM_STATUS_OK);

    // A port that does not exist is reported before other arguments are checked.
    const HBA_NAME unknownPort = TARGET_A;
    const RM_BOOT_PARAMS_OB openBoot = sampleOpenBoot();
    EXPECT_EQ(LRM_SetBootParamsOB(unknownPort, &openBoot), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(LRM_GetBootParamsX86(unknownPort, nullptr), RM_STATUS_ERROR_INVALID_HANDLE);

    // A missing qualified name is reported.
    EXPECT_EQ(CRM_ValidateNQN(nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(BootSettings, ASpeedIsValidOnlyIfThePortSupportsIt)
{
    // Masks of supported speeds, as the HBA API defines them. If the supported speeds are unknown, all Fibre Channel
    // speeds up to 16 Gbit/s are valid.
    constexpr int SUPPORTS_8_AND_16 = 0x30, SUPPORTS_256 = 0x200, SUPPORTS_ALL = 0xFFF, UNKNOWN = -1;
    constexpr int AUTOMATIC = 0;
    const struct {
        int supportedSpeeds;
        int speed;  // in Gbit/s
        RM_STATUS expectedStatus;
    } cases[] = {
        {UNKNOWN, 16, RM_STATUS_OK},
        {UNKNOWN, 32, RM_STATUS_ERROR},
        {UNKNOWN, 3, RM_STATUS_ERROR},
        {SUPPORTS_8_AND_16, AUTOMATIC, RM_STATUS_OK},
        {SUPPORTS_8_AND_16, 8, RM_STATUS_OK},
        {SUPPORTS_8_AND_16, 4, RM_STATUS_ERROR_PARAM_VALUE},
        {SUPPORTS_8_AND_16, 32, RM_STATUS_ERROR_PARAM_VALUE},
        {SUPPORTS_256, 256, RM_STATUS_OK},
        {SUPPORTS_ALL, 10, RM_STATUS_ERROR_PARAM_VALUE},  // not a speed of Fibre Channel
    };
    for (const auto& row : cases)
        EXPECT_EQ(ValidateLinkSpeed(row.supportedSpeeds, row.speed), row.expectedStatus)
            << row.speed << " Gbit/s, supported speeds: " << row.supportedSpeeds;

    // The supported speeds of a port can only be read if the port exists.
    const HBA_NAME unknownPort = TARGET_A;
    EXPECT_EQ(GetSupportedLinkSpeedv2(unknownPort), UNKNOWN);
}

TEST_F(BootSettings, DefaultSettingsReplaceAllSettingsButKeepThePortNames)
{
    // When the library writes default settings, it fills EFI settings that have no default with this byte, and also the
    // loop address and the D_ID in region 0.
    Options.fillByte = 0x01;
    constexpr char FILL_BYTE[] = "01";
    for (const uint16_t adapter : {PELLIX, DIREZOV_G6}) {
        const sim::Port& port = this->port(adapter);
        SCOPED_TRACE(port->modelDescription);

        // A write without a record (nullptr) stores the defaults.
        ASSERT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK)
            << "works also if there is no NVMe object to delete";

        // The port has settings, new names in flash, and volatile names that it uses at present.
        const HBA_NAME newWwpn = TARGET_A, newWwnn = TARGET_B;  // any names that differ from the old ones
        const RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
        ASSERT_EQ(CRM_SetBootParamsEFI_V2(port->board, &efi), RM_STATUS_OK);
        ASSERT_EQ(ChangeAdapterWWN(port->board, newWwpn, newWwnn, RIZ_WRITE_WWN_NON_VOLATILE), RM_STATUS_OK);
        sim::writeVolatileNames(port, {.wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}});

        // The x86 defaults consist of signatures, and of the topology if the adapter supports only "point to point".
        const bool isPointToPoint = adapter == DIREZOV_G6;
        EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
        const std::string x86Signature = "42494f53", devicesSignature = "45585442", openBootSignature = "4f50454e";
        const std::string topology = isPointToPoint ? "04" : "00";
        EXPECT_EQ(readRegion(port, X86_REGION), formatImage(x86Signature + "0000000000" + topology, X86_SIZE));
        EXPECT_EQ(readRegion(port, X86_DEVICES_REGION), formatImage(devicesSignature, X86_DEVICES_SIZE));
        // The OpenBoot defaults are the same, but their region stores the bytes of each word in reverse order.
        EXPECT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
        EXPECT_EQ(
            readRegion(port, OPENBOOT_REGION),
            formatImage(reverseBytesOfWords(openBootSignature + "000000000000" + topology + "00"), OPENBOOT_SIZE));

        // The EFI settings have no defaults, except for the topology of adapters that support only point to point.
        constexpr size_t RETRY_TIMER = 203, TOPOLOGY = 204, RESET_DELAY = 205;  // offsets in the EFI region
        EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
        EXPECT_EQ(readEfiByte(port, RETRY_TIMER), FILL_BYTE);
        EXPECT_EQ(readEfiByte(port, TOPOLOGY), isPointToPoint ? "02" : FILL_BYTE);
        EXPECT_EQ(readEfiByte(port, RESET_DELAY), FILL_BYTE);
        EXPECT_EQ(read(RM_GetBootParamsEFI_V2, port).Nvme.BootDevices[0].NVME_WWPN, HBA_NAME{});

        // Region 0 keeps the names. Only the loop address and the D_ID after the names are filled with the byte 0x01.
        EXPECT_EQ(formatRecord(sim::readNvParametersFromFlash(port)),
                  formatRecord(newWwpn) + formatRecord(newWwnn) + "01010101");
    }
}

TEST_F(BootSettings, WritingDefaultsAlsoStoresMissingPortNamesAndRecreatesRegionsInDebugMode)
{
    // The flash contains no port names, and the debug mode requests that the regions are created again.
    constexpr int DEBUG_RECREATE_REGIONS = 0x1000;
    const sim::Port& port = this->port(PELLIX);
    sim::writeNvParametersToFlash(port, {});
    Options.debugMode = DEBUG_RECREATE_REGIONS;

    // A write without a record stores the defaults. The library also stores the present name of the port in flash.
    constexpr int ERASE_SECTOR = 0x01;  // a mailbox command, which is sent once for each region that is created
    testing::internal::CaptureStdout();
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), nullptr), RM_STATUS_OK);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\n Using current wwpn.");
    EXPECT_EQ(formatRecord(sim::readNvParametersFromFlash(port).wwpn), formatHex(wwpnOf(port)));
    EXPECT_EQ(countCommands(port, ERASE_SECTOR), 2u) << "regions 8 and 9 must be created again";
}

TEST_F(BootSettings, RegionsArePrintedIfNoRecordIsGiven)
{
    // Calls one of the functions RM_GetBootParams...() without a record. Returns what the call has printed.
    const auto capturePrintedRegions = [](auto get, const sim::Port& port, RM_STATUS expectedStatus) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port), nullptr), expectedStatus);
        return testing::internal::GetCapturedStdout();
    };

    // Regions that were never written are not printed.
    EXPECT_THAT(capturePrintedRegions(RM_GetBootParamsX86, port(PELLIX), RM_STATUS_OK),
                AllOf(StartsWith("\n\nRegion 0 Dump:"), HasSubstr("Region 4"), Not(HasSubstr("Region 8"))));
    EXPECT_EQ(capturePrintedRegions(RM_GetBootParamsOB, port(BRONDEL_FCOE), RM_STATUS_ERROR_REGION_NOT_INITIALIZED),
              "");

    // Region 10 begins with the signature "EFIB", which is printed as the number 42494645. The last device has the name
    // space 23 (0x17).
    const RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
    ASSERT_EQ(CRM_SetBootParamsEFI_V2(port(ZEVUDE)->board, &efi), RM_STATUS_OK);
    EXPECT_THAT(capturePrintedRegions(RM_GetBootParamsEFI_V2, port(ZEVUDE), RM_STATUS_OK),
                AllOf(HasSubstr("\n\nRegion 10 Dump:\nWord Dump\n0000: 42494645"),
                      HasSubstr("\n\nEFI NVMe Boot Device: 7\n\nDump NameSpaceID:\nWord Dump\n0000: 00000017")));
}

TEST_F(BootSettings, SettingsOfTwoWritersAreNotMixed)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const auto readRegions = [&] {
        return readRegion(port, X86_REGION) + readRegion(port, X86_DEVICES_REGION) + readRegion(port, EFI_REGION);
    };

    // Two processes will write these settings at the same time. The settings differ in each region that readRegions()
    // reads.
    const RM_BOOT_PARAMS_EFI firstSettings = sampleEfi();
    RM_BOOT_PARAMS_EFI secondSettings = sampleEfi();
    secondSettings.BootDevices[0].Lun = secondSettings.BootDevices[7].Lun = 7;
    ASSERT_EQ(CRM_SetBootParamsEFI(port->board, &firstSettings), RM_STATUS_OK);
    const std::string regionsOfFirst = readRegions();
    ASSERT_EQ(CRM_SetBootParamsEFI(port->board, &secondSettings), RM_STATUS_OK);
    const std::string regionsOfSecond = readRegions();

    // The second writer starts while the first one waits between EFI_REGION and X86_REGION. Either writer can finish
    // last. With callTakesEffect, the delayed call succeeds.
    const char* const writeRegion = "KDL_IssueUpdateCfgMBox";
    constexpr int CALLS_BEFORE_DELAY = 1;  // one call writes EFI_REGION
    sim::resetCallCounts();
    sim::injectFault({.board = port->board,
                      .call = writeRegion,
                      .skip = CALLS_BEFORE_DELAY,
                      .delayMs = 400,
                      .callTakesEffect = true});
    ChildProcess firstWriter([&] { EXPECT_EQ(CRM_SetBootParamsEFI(port->board, &firstSettings), RM_STATUS_OK); });
    while (sim::callCount(port->board, writeRegion) == 0)
        usleep(1000);
    EXPECT_EQ(CRM_SetBootParamsEFI(port->board, &secondSettings), RM_STATUS_OK);
    EXPECT_TRUE(firstWriter.waitForSuccess());
    EXPECT_THAT(readRegions(), AnyOf(regionsOfFirst, regionsOfSecond)) << "all regions must come from the same writer";
}
