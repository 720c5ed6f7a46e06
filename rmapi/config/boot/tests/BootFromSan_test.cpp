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

class BootSettings : public StartedAdapterTest {
protected:
    ~BootSettings() override { setDefaultOptions(); }

    static std::string region(const sim::Port& port, int number)
    {
        std::vector<uint8_t> content;
        port.readBlob("region/" + std::to_string(number), content);
        return hexText(content.data(), content.size());
    }
    // Digits written out by hand, and zero bytes behind them up to the size.
    static std::string image(const std::string& digits, size_t size)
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
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port), &record), 0u);
        return record;
    }
    template <typename Record>
    static bool anotherProcessReads(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*), const sim::Port& port,
                                    const Record& wanted)
    {
        EXPECT_EQ(hexOf(read(get, port)), hexOf(wanted));
        return runInOtherProcess([&] { return startLocalAdapters() && hexOf(read(get, port)) == hexOf(wanted); });
    }
};

}  // namespace

TEST_F(BootSettings, X86StandsInRegions8And9AndShowsInEfi)
{
    const sim::Port& port = this->port(0xF100);
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0u);
    EXPECT_EQ(region(port, 8),
              image("42494f53 c3570000 e8 c9 000000000000 04 0302015007060504 ef0b0a 11 0000000000000000 08", 60));
    EXPECT_EQ(region(port, 9), image("45585442", 76) + image("0b0a09510f0e0d0c e40d0c fe", 12));
    EXPECT_EQ(sim::flashNames(port).hardAlpa, 0xE8);
    EXPECT_TRUE(anotherProcessReads(RM_GetBootParamsX86, port, x86));

    const RM_BOOT_PARAMS_EFI efi = read(RM_GetBootParamsEFI, port);
    EXPECT_EQ(std::tuple(efi.Configured, efi.BootFromSanEnabled.Value, efi.LinkSpeed.Value, efi.Topology.Value,
                         efi.PlogiRetryTimer.Value, efi.DefaultAlpa.Value, efi.MaxLunsPerTarget.Value),
              std::tuple(1u, 1, 8, 1, 3, 0xE8, 256));
    EXPECT_EQ(hexOf(efi.BootDevices[7]),
              hexOf(RM_BOOT_DEVICE_EFI{.TargetWwpn = LAST_TARGET, .TargetDid = 0x0C0DE4, .Lun = 0xFE}));

    // The switches that were off, and none of the others.
    BFS_InitBootStructX86(&x86);
    x86.Configured = x86.AdapterBootEnabled.Value = x86.EnvVarEnabled.Value = x86.SpinupDelayEnabled.Value = 1;
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0u);
    EXPECT_EQ(region(port, 8), image("42494f53 02200000 00 10", 60));
    EXPECT_EQ(hexOf(read(RM_GetBootParamsX86, port)), hexOf(x86));
}

TEST_F(BootSettings, EfiStandsInRegion10AndShowsInX86)
{
    const sim::Port& port = this->port(0xF100);
    const RM_BOOT_PARAMS_X86 before = sampleX86();
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.FABLEnabled.Value = -1;
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &before), 0u);
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), 0u);
    EXPECT_EQ(region(port, 10), image("45464942 0b0a09510f0e0d0c 01ff000000000000 e00201 03", 172) +
                                    image("0302015007060504 0022000000000000 000000 01", 24) +
                                    image("e1000000 2103 00 01 03 7b 03", 60));
    EXPECT_TRUE(anotherProcessReads(RM_GetBootParamsEFI, port, efi));

    RM_BOOT_PARAMS_X86 x86 = before;
    x86.LinkSpeed.Value = 4;
    x86.Topology.Value = 2;
    x86.PlogiRetryTimer.Value = 1;
    x86.DefaultAlpa.Value = 0xE2;
    x86.BootDevices[0] = {LAST_TARGET, 0x0102E0, 0xFF};
    x86.BootDevices[7] = {FIRST_TARGET, 0, 0x22};
    EXPECT_EQ(hexOf(read(RM_GetBootParamsX86, port)), hexOf(x86));
}

TEST_F(BootSettings, X86SettingsReplaceTheDidOfAnEfiDeviceOnlyWithItsTarget)
{
    const sim::Port& port = this->port(0xF100);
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

TEST_F(BootSettings, OpenBootTakesThePlaceOfX86)
{
    const sim::Port& port = this->port(0xE200);
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_OB ob = sampleOpenBoot();
    ASSERT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0u);
    EXPECT_EQ(read(RM_GetBootParamsOB, port).Configured, 0u);
    ASSERT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &ob), 0u);
    EXPECT_EQ(region(port, 8),
              image("4e45504f 00000184 340801e4 00000112 02015002 06050403 0bef1107 a3a2a10a a7a6a5a4 000004a8", 40));
    EXPECT_TRUE(anotherProcessReads(RM_GetBootParamsOB, port, ob));
    EXPECT_EQ(read(RM_GetBootParamsX86, port).Configured, 0u);
}

TEST_F(BootSettings, NvmeDevicesStandInAnObject)
{
    const sim::Port& port = this->port(0xF400);
    port.changeSetting("object-activation", "1");
    EXPECT_EQ(hexOf(read(RM_GetBootParamsEFI_V2, port).Nvme), image("4e564d45", 5120));

    RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
    v2.Efi.Topology.Value = 3;
    v2.Efi.DefaultAlpa.Value = v2.Efi.ResetDelayTimer.Value = -1;
    ASSERT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), &v2), 0u);
    uint8_t object[5120];
    uint32_t size = 0;
    ASSERT_EQ(SLI_CFG_ReadObject(port->board, "/xrom/nvme.cfg", object, sizeof object, &size), 0u);
    EXPECT_EQ(
        hexText(object, 42),
        image("4e564d45 02000000 01000000 0302015007060504 0b0a09510f0e0d0c 04030201 0605 07000000 6e716e2e", 42));
    EXPECT_TRUE(anotherProcessReads(RM_GetBootParamsEFI_V2, port, v2));

    v2 = read(RM_GetBootParamsEFI_V2, this->port(0xE200));
    EXPECT_EQ(v2.Nvme.NVME_Enable, -1);
    v2.Efi.MaxLunsPerTarget.Value = 1;
    EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(this->port(0xE200)), &v2), 21u);
}

TEST_F(BootSettings, EachKindHasWhatAppliesToIt)
{
    // What is read after the sample was written with booting off, and the code of its 4 Gbit/s.
    const struct {
        uint16_t kind;
        int boots, speed, topology, alPa, delay, fabric;
        const char* speedCode;
    } kinds[] = {
        {0xF100, 0, 4, 2, 0xE2, 0x7B, -1, "03"}, {0xFE00, 0, 4, 2, 0xE2, 0x7B, -1, "04"},
        {0xE200, 0, 4, 2, 0xE2, -1, 1, "04"},    {0xE300, 0, 4, 3, -1, -1, 1, "04"},
        {0xF400, 0, 4, 3, -1, -1, 1, "04"},      {0xE260, 0, 4, 2, -1, -1, 1, "04"},
        {0x0714, 1, -1, -1, -1, 0x7B, 1, "04"},
    };
    for (const auto& each : kinds) {
        SCOPED_TRACE(testing::Message() << std::hex << each.kind);
        const sim::Port& port = this->port(each.kind);
        RM_BOOT_PARAMS_EFI efi = read(RM_GetBootParamsEFI, port);
        const RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
        const RM_BOOT_PARAMS_OB ob = read(RM_GetBootParamsOB, port);
        EXPECT_EQ(efi.Configured + x86.Configured + ob.Configured, 0u);
        EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), 0u);
        EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0u);
        EXPECT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), &ob), 0u);
        efi = sampleEfi();
        ASSERT_EQ(CRM_SetBootParamsEFI(port->board, &efi), 0u);
        EXPECT_EQ(region(port, 10).substr(2 * 206, 2), each.speedCode);
        efi = read(RM_GetBootParamsEFI, port);
        EXPECT_EQ(std::tuple(efi.AdapterBootEnabled.Value, efi.LinkSpeed.Value, efi.Topology.Value,
                             efi.DefaultAlpa.Value, efi.ResetDelayTimer.Value, efi.FABLEnabled.Value),
                  std::tuple(each.boots, each.speed, each.topology, each.alPa, each.delay, each.fabric));

        efi.AdapterBootEnabled.Value = 1;
        ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), 0u) << "what was read can be written";
        EXPECT_EQ(read(RM_GetBootParamsX86, port).AdapterBootEnabled.Value, 1);
        EXPECT_EQ(read(RM_GetBootParamsOB, port).AdapterBootEnabled.Value, 1);
    }
}

TEST_F(BootSettings, NamesAreWrittenOnlyWithAnotherLoopAddress)
{
    constexpr int WRITE_NAMES = 0x03;
    const sim::Port& port = this->port(0xE200);
    const sim::NvParameters own = sim::flashNames(port);
    RM_BOOT_PARAMS_X86 x86 = read(RM_GetBootParamsX86, port);
    sim::writeVolatileNames(port, {{0x10, 0, 9}, {0x20, 0, 9}, 0x17});
    EXPECT_EQ(read(RM_GetBootParamsX86, port).DefaultAlpa.Value, own.hardAlpa);
    const auto writes = [&](int32_t alPa) {
        x86.DefaultAlpa.Value = alPa;
        const RM_STATUS status = RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
        return std::pair(status, sim::callCount(port->board, "", WRITE_NAMES));
    };
    EXPECT_EQ(writes(own.hardAlpa), std::pair(RM_STATUS{0}, 0u));
    EXPECT_EQ(writes(BOOT_NOT_APPLICABLE), std::pair(RM_STATUS{0}, 0u));

    // Without them in flash nobody knows that the ones in use are volatile.
    port.changeSetting("missing-regions", "0");
    const std::string before = region(port, 8) + region(port, 10);
    x86.AutoScan.Value = 1;
    EXPECT_EQ(writes(0x23), std::pair(RM_STATUS{216}, 0u));
    EXPECT_EQ(region(port, 8) + region(port, 10), before);
}

TEST_F(BootSettings, AnAdapterWithoutBootRegionsGetsThem)
{
    const sim::Port& port = this->port(0xE300);
    const uint32_t list = 0x8000, firstProgram[] = {0x79C, 0, 0x120000};  // tell where regions lie in flash
    port.writeBlob("memory/0000079c", &list, sizeof list);
    port.writeBlob("memory/00008000", firstProgram, sizeof firstProgram);
    port.changeSetting("missing-regions", "8 10");
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.Topology.Value = 3;
    x86.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    EXPECT_EQ(read(RM_GetBootParamsX86, port).Configured, 0u);
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0u);
    EXPECT_EQ(hexOf(read(RM_GetBootParamsX86, port)), hexOf(x86));
    EXPECT_EQ(read(RM_GetBootParamsEFI, port).BootDevices[7].TargetWwpn, LAST_TARGET);
}

TEST_F(BootSettings, SilvarCopiesOnlyFromEfi)
{
    const sim::Port& port = this->port(0xE100);
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_EFI efi = sampleEfi();
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0u);
    EXPECT_EQ(region(port, 10), "");
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port), &efi), 0u);
    EXPECT_EQ(read(RM_GetBootParamsX86, port).LinkSpeed.Value, 4);
}

TEST_F(BootSettings, WhatCannotBeSwitchedIsToldOrLeftAlone)
{
    RM_BOOT_PARAMS_EFI efi = sampleEfi();
    efi.FABLEnabled.Value = -1;
    ASSERT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port(0xE200)), &efi), 0u);
    EXPECT_EQ(read(RM_GetBootParamsEFI, port(0xE200)).FABLEnabled.Value, 0);

    efi.AdapterBootEnabled.Value = 1;
    efi.LinkSpeed.Value = 2;
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, wwpnOf(port(0xF900)), &efi), 155u) << "it has no boot image";
    EXPECT_EQ(read(RM_GetBootParamsX86, port(0xF900)).LinkSpeed.Value, 2) << "the write went on";
}

TEST_F(BootSettings, BadValuesAreRefusedBeforeAnythingIsWritten)
{
    const sim::Port& port = this->port(0xF100);
    const auto with = [&](auto record, auto set, auto change) {
        change(record);
        return set(LOCAL_HOST, wwpnOf(port), &record);
    };
#define X86(change) with(sampleX86(), RM_SetBootParamsX86, [](auto& r) { change; })
#define OB(change) with(sampleOpenBoot(), RM_SetBootParamsOB, [](auto& r) { change; })
#define EFI(change) with(sampleEfiV2(), RM_SetBootParamsEFI_V2, [](auto& r) { change; })
    const RM_STATUS refused[] = {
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
    EXPECT_THAT(refused, testing::Each(21u));
    EXPECT_EQ(region(port, 8) + region(port, 10), "");
    EXPECT_EQ(X86(r.DefaultAlpa.Value = -1; r.LinkSpeed.Value = 5; r.Topology.Value = 9), 0u);
    EXPECT_EQ(EFI(memset(r.Nvme.BootDevices[7].SubNQN, 'a', 223)), 0u);
    EXPECT_EQ(EFI(r.Efi.DevicePathSelection.Value = BOOT_NOT_APPLICABLE), 0u);

    const RM_BOOT_PARAMS_OB ob = sampleOpenBoot();
    EXPECT_EQ(LRM_SetBootParamsOB(FIRST_TARGET, &ob), 3u);
    EXPECT_EQ(LRM_GetBootParamsX86(FIRST_TARGET, nullptr), 3u);
    EXPECT_EQ(CRM_ValidateNQN(nullptr), 4u);
}

TEST_F(BootSettings, SpeedsGoByWhatThePortTells)
{
    const std::tuple<int, int, RM_STATUS> cases[] = {{-1, 16, 0},    {-1, 32, 1},     {-1, 3, 1},
                                                     {0x30, 0, 0},   {0x30, 8, 0},    {0x30, 4, 21},
                                                     {0x30, 32, 21}, {0x200, 256, 0}, {0xFFF, 10, 21}};
    for (const auto& [mask, speed, status] : cases)
        EXPECT_EQ(ValidateLinkSpeed(mask, speed), status) << mask << " " << speed;
    EXPECT_EQ(GetSupportedLinkSpeedv2(FIRST_TARGET), -1);
}

TEST_F(BootSettings, DefaultsKeepTheNamesInFlash)
{
    Options.fillByte = 0x01;
    for (const uint16_t kind : {0xF100, 0xE300}) {
        const sim::Port& port = this->port(kind);
        const RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
        ASSERT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), nullptr), 0u) << "also without an object to delete";
        ASSERT_EQ(CRM_SetBootParamsEFI_V2(port->board, &v2), 0u);
        ASSERT_EQ(ChangeAdapterWWN(port->board, FIRST_TARGET, LAST_TARGET, RIZ_WRITE_WWN_NON_VOLATILE), 0u);
        sim::writeVolatileNames(port, {{0x10, 0, 9}, {0x20, 0, 9}});

        const bool pointToPoint = kind == 0xE300;
        EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), nullptr), 0u);
        EXPECT_EQ(region(port, 8), image(pointToPoint ? "42494f53 0000000000 04" : "42494f53", 60));
        EXPECT_EQ(region(port, 9), image("45585442", 88));
        EXPECT_EQ(RM_SetBootParamsOB(LOCAL_HOST, wwpnOf(port), nullptr), 0u);
        EXPECT_EQ(region(port, 8), image(pointToPoint ? "4e45504f 00000000 00040000" : "4e45504f", 40));
        EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, wwpnOf(port), nullptr), 0u);
        EXPECT_EQ(region(port, 10).substr(2 * 203, 6), pointToPoint ? "010201" : "010101");
        EXPECT_EQ(read(RM_GetBootParamsEFI_V2, port).Nvme.BootDevices[0].NVME_WWPN, HBA_NAME{});
        EXPECT_EQ(hexOf(sim::flashNames(port)), hexOf(FIRST_TARGET) + hexOf(LAST_TARGET) + "01010101");
    }
}

TEST_F(BootSettings, DefaultsMakeUpMissingNamesAndRebuildOnRequest)
{
    const sim::Port& port = this->port(0xF100);
    sim::writeFlashNames(port, {});
    Options.debugMode = 0x1000;
    testing::internal::CaptureStdout();
    EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), nullptr), 0u);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\n Using current wwpn.");
    EXPECT_EQ(hexOf(sim::flashNames(port).wwpn), formatHex(wwpnOf(port)));
    EXPECT_EQ(sim::callCount(port->board, "", 0x01), 2u) << "the sectors of regions 8 and 9 are erased";
}

TEST_F(BootSettings, WithoutARecordTheRegionsArePrinted)
{
    const auto printed = [](auto get, const sim::Port& port) {
        testing::internal::CaptureStdout();
        const RM_STATUS status = get(LOCAL_HOST, wwpnOf(port), nullptr);
        return std::to_string(status) + testing::internal::GetCapturedStdout();
    };
    const RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
    EXPECT_THAT(printed(RM_GetBootParamsX86, port(0xF100)),
                AllOf(testing::StartsWith("0\n\nRegion 0 Dump:"), HasSubstr("Region 4"), Not(HasSubstr("Region 8"))));
    EXPECT_EQ(printed(RM_GetBootParamsOB, port(0x0714)), "217");
    ASSERT_EQ(CRM_SetBootParamsEFI_V2(port(0xF400)->board, &v2), 0u);
    EXPECT_THAT(printed(RM_GetBootParamsEFI_V2, port(0xF400)),
                AllOf(HasSubstr("\n\nRegion 10 Dump:\nWord Dump\n0000: 42494645"),
                      HasSubstr("\n\nEFI NVMe Boot Device: 7\n\nDump NameSpaceID:\nWord Dump\n0000: 00000017")));
}

TEST_F(BootSettings, TwoWritersDoNotMix)
{
    const sim::Port& port = this->port(0xE200);
    RM_BOOT_PARAMS_EFI records[2] = {sampleEfi(), sampleEfi()};
    records[1].BootDevices[0].Lun = records[1].BootDevices[7].Lun = 7;
    const auto regions = [&] { return region(port, 8) + region(port, 9) + region(port, 10); };
    const auto write = [&](int which) { return CRM_SetBootParamsEFI(port->board, &records[which]) == 0; };
    std::vector<std::string> whole;
    for (const int which : {0, 1}) {
        ASSERT_TRUE(write(which));
        whole.push_back(regions());
    }

    // The first is held up between its regions 10 and 8 for as long as the second takes.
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
    EXPECT_THAT(whole, testing::Contains(regions()));
}
