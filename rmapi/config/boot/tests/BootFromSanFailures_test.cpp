// run: simhost --speed 50
#include <map>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Sweep.h"

namespace {

// Everything on an adapter that a write of boot settings can change: the name and the content of each piece. A piece
// must never be written only in part.
using Contents = std::map<std::string, std::string>;

Contents readContents(const sim::Port& port)
{
    constexpr size_t CONFIG_SIZE = 252, FABRIC_ASSIGNED_BOOT = 3;
    Contents contents;
    for (const std::string name : {"region/4", "region/8", "region/9", "region/10"}) {
        std::vector<uint8_t> content;
        port.readBlob(name, content);
        contents[name] = {content.begin(), content.end()};
    }
    contents["region/0"] = hexOf(sim::flashNames(port));
    if (port->sliMode < 4)
        return contents;
    uint8_t isBootEnabled = 0, config[CONFIG_SIZE] = {};
    EFI_NVME_STRUCT object{{'N', 'V', 'M', 'E'}};  // the content if the object is missing, which counts as empty
    uint32_t size = 0;
    SC_PerformCommonGetBootConfig(port->board, &isBootEnabled);
    ReadConfig4(port->board, config);
    SLI_CFG_ReadObject(port->board, NVME_BOOT_OBJECT, &object, sizeof object, &size);
    contents.insert({{"boot enabled", hexOf(isBootEnabled)},
                     {"fabric-assigned boot", hexOf(config[FABRIC_ASSIGNED_BOOT])},
                     {"nvme", {reinterpret_cast<char*>(&object), sizeof object}}});
    return contents;
}

// Returns the fault for a call. Reads of a region fail with a result that an adapter returns in two cases: if it does
// not have the region, and if it cannot read the region at the moment.
sim::Fault createFault(const sim::Call& call)
{
    constexpr int REGION_READ_FAILED = 5;
    sim::Fault fault = sim::AdapterCalls::plainFailure(call);
    if (call.name == "KDL_IssueDumpMBox")
        fault.result = REGION_READ_FAILED;
    return fault;
}

struct Adapter {
    uint16_t family;
    const char* missingRegions = "";  // numbers of the regions that the adapter does not have
};

class BootFailures : public StartedAdapterTest, public testing::WithParamInterface<Adapter> {
protected:
    // Writes settings, names and a D_ID to the adapter. A write that continues after a failed read would lose them.
    void writeInitialSettings()
    {
        store().reset();
        sim::NvParameters own = sim::flashNames(adapter);
        own.preferredId[0] = 0xA1;
        sim::writeFlashNames(adapter, own);
        sim::writeVolatileNames(adapter, VOLATILE);
        if (*GetParam().missingRegions)
            return adapter.changeSetting("missing-regions", GetParam().missingRegions);

        RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
        RM_BOOT_PARAMS_X86 x86 = sampleX86();
        efi.Efi.FABLEnabled.Value = efi.Nvme.NVME_Enable = 0;
        efi.Efi.BootDevices[1].TargetDid = 0x0303EF;
        x86.AdapterBootEnabled.Value = x86.EnvVarEnabled.Value = 1;
        x86.LinkSpeed.Value = x86.DefaultAlpa.Value = 2;
        ASSERT_EQ(CRM_SetBootParamsEFI_V2(adapter->board, &efi), RM_STATUS_OK);
        ASSERT_EQ(CRM_SetBootParamsX86(adapter->board, &x86), RM_STATUS_OK);
    }

    // Repeats a write. Each time, a different call fails. After the write, each piece must have its new content. The
    // old content is allowed only if the write reported a failure.
    void testWriteWithFailures(const std::string& description, const std::function<RM_STATUS()>& write,
                               bool isLasting = false, const sim::AdapterCalls::Failure& failure = createFault)
    {
        SCOPED_TRACE(description);
        writeInitialSettings();
        const Contents before = readContents(adapter);
        ASSERT_EQ(write(), RM_STATUS_OK);
        const Contents after = readContents(adapter);
        EXPECT_NE(sim::flashNames(adapter).preferredId[0], VOLATILE.preferredId[0]);
        ASSERT_NE(before, after);
        const auto check = [&](const sim::Outcome& outcome) {
            for (const auto& [piece, content] : readContents(adapter))
                EXPECT_TRUE(content == after.at(piece) || (outcome.status && content == before.at(piece)))
                    << piece << " after status " << outcome.status;
            EXPECT_EQ(hexOf(sim::flashNames(adapter).wwpn), hexOf(name));
            EXPECT_EQ(adapter->adapter, sim::AdapterState::Online);
            EXPECT_TRUE(AdapterLock(adapter->board));
            EXPECT_TRUE(outcome.status == RM_STATUS_OK || (write() == RM_STATUS_OK && readContents(adapter) == after))
                << "a failed write must succeed when it is repeated";
        };
        sim::AdapterCalls calls(failure);
        sim::testWithEachCallFailing({.prepare = [&] { writeInitialSettings(); },
                                      .operation = write,
                                      .check = check,
                                      .sources = {&calls},
                                      .sampleAbove = 8,
                                      .isLasting = isLasting});
    }

    // Repeats a read. Each time, a different call fails. The read must return the right settings or a failure.
    template <typename Record>
    void testReadWithFailures(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*))
    {
        Record expected, read;
        writeInitialSettings();
        ASSERT_EQ(get(LOCAL_HOST, name, &expected), RM_STATUS_OK);
        sim::testWithEachCallFailing({.prepare = [] {},
                                      .operation = [&] { return get(LOCAL_HOST, name, &read); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_TRUE(outcome.status || memcmp(&read, &expected, sizeof read) == 0);
                                          }});
    }

    // Temporary names that the port uses. They must never be written to flash.
    static constexpr sim::NvParameters VOLATILE = {
        .wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}, .hardAlpa = 0x17, .preferredId = {0xB1}};
    sim::Port& adapter = port(GetParam().family);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_P(BootFailures, WritesAreCompleteOrReportAFailure)
{
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    RM_BOOT_PARAMS_OB ob = sampleOpenBoot();
    const RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
    ob.LinkSpeed.Value = 0;  // automatic, which is valid for all adapters

    // Write x86 settings. One call fails, then also each repetition of this call, and then several calls in succession.
    testWriteWithFailures("x86", [&] { return CRM_SetBootParamsX86(adapter->board, &x86); });
    testWriteWithFailures(
        "x86, each repetition fails too", [&] { return CRM_SetBootParamsX86(adapter->board, &x86); }, true);
    for (const uint32_t failedCalls : {3, 4})
        testWriteWithFailures(
            "x86, calls that fail in succession: " + std::to_string(failedCalls),
            [&] { return CRM_SetBootParamsX86(adapter->board, &x86); }, false, sim::AdapterCalls::outage(failedCalls));
    // All missing regions are created by the same code, so x86 settings are sufficient for this adapter.
    if (*GetParam().missingRegions)
        return;

    // Write the other kinds of settings, and then the defaults of each kind. One call fails during each write.
    testWriteWithFailures("OpenBoot", [&] { return RM_SetBootParamsOB(LOCAL_HOST, name, &ob); });
    testWriteWithFailures("EFI", [&] { return CRM_SetBootParamsEFI_V2(adapter->board, &v2); });
    testWriteWithFailures("x86 defaults", [&] { return RM_SetBootParamsX86(LOCAL_HOST, name, nullptr); });
    testWriteWithFailures("OpenBoot defaults", [&] { return RM_SetBootParamsOB(LOCAL_HOST, name, nullptr); });
    testWriteWithFailures("EFI defaults", [&] { return RM_SetBootParamsEFI_V2(LOCAL_HOST, name, nullptr); });
}

// Programs change the settings that they have read, and write them back. So a read must never report success with wrong
// settings.
TEST_P(BootFailures, ReadsReturnTheRightSettingsOrAFailure)
{
    testReadWithFailures(RM_GetBootParamsX86);
    testReadWithFailures(RM_GetBootParamsOB);
    testReadWithFailures(RM_GetBootParamsEFI_V2);
}

TEST_P(BootFailures, BusyPortsCanBeReadButNotWritten)
{
    RM_BOOT_PARAMS_X86 x86;
    const AdapterLock lock(adapter->board);
    const Contents before = readContents(adapter);

    EXPECT_EQ(RM_GetBootParamsX86(LOCAL_HOST, name, &x86), RM_STATUS_OK);
    EXPECT_EQ(CRM_SetBootParamsX86(adapter->board, &x86), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, name, nullptr), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_TRUE(readContents(adapter) == before);
}

INSTANTIATE_TEST_SUITE_P(Adapters, BootFailures,
                         testing::Values(Adapter{PELLIX}, Adapter{.family = PELLIX, .missingRegions = "9"},
                                         Adapter{SILVAR}, Adapter{DIREZOV_FCOE}, Adapter{BRONDEL_FCOE},
                                         Adapter{DIREZOV_G5}, Adapter{ZEVUDE}));
