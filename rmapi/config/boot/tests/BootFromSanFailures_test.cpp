// CTest runs this file on a simulated host: --clock-speed 50
#include <map>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Sweep.h"

namespace {

// The second boot device has no WWPN.
constexpr uint32_t SECOND_DEVICE_DID = 0x0303EF;

// All data of an adapter that a write of boot settings can change. Each entry has the name of a piece of data, for
// example "region/8", and its content.
using Contents = std::map<std::string, std::string>;

Contents readAdapterContents(const sim::Port& port)
{
    // The size of the adapter's configuration record, and the offset of a flag in this record
    constexpr size_t CONFIG_SIZE = 252, FABRIC_ASSIGNED_BOOT = 3;
    Contents contents;
    for (const std::string name : {"region/4", "region/8", "region/9", "region/10"}) {
        std::vector<uint8_t> content;
        port.readBlob(name, content);
        contents[name] = {content.begin(), content.end()};
    }
    contents["region/0"] = formatRecord(sim::readNvParametersFromFlash(port));
    const bool hasOnlyRegions = port->sliMode < 4;  // older adapters do not have the commands that are used below
    if (hasOnlyRegions)
        return contents;
    uint8_t isBootEnabled = 0, config[CONFIG_SIZE] = {};
    EFI_NVME_STRUCT object{{'N', 'V', 'M', 'E'}};  // an empty list, for adapters without this object
    uint32_t size = 0;
    SC_PerformCommonGetBootConfig(port->board, &isBootEnabled);
    ReadConfig4(port->board, config);
    SLI_CFG_ReadObject(port->board, NVME_BOOT_OBJECT, &object, sizeof object, &size);
    contents.insert({{"boot enabled", formatRecord(isBootEnabled)},
                     {"fabric-assigned boot", formatRecord(config[FABRIC_ASSIGNED_BOOT])},
                     {"nvme", {reinterpret_cast<char*>(&object), sizeof object}}});
    return contents;
}

// Returns the fault for a call. If a region cannot be read, the result is ambiguous, because it can also mean that the
// region does not exist.
sim::Fault createFaultForCall(const sim::Call& call)
{
    constexpr int REGION_READ_FAILED = 5;
    sim::Fault fault = sim::AdapterCalls::createGeneralFailure(call);
    if (call.name == "KDL_IssueDumpMBox")
        fault.result = REGION_READ_FAILED;
    return fault;
}

struct Adapter {
    uint16_t family;
    std::string missingRegions = "";  // numbers of the regions that the adapter does not have
};

class BootFailures : public StartedAdapterTest, public testing::WithParamInterface<Adapter> {
protected:
    // Writes initial settings and names to the adapter. The test notices if a write loses old data that it should keep,
    // because it could not read them.
    void writeInitialSettings()
    {
        simulatedAdapters().restoreInitialState();
        sim::NvParameters flashNames = sim::readNvParametersFromFlash(adapter);
        flashNames.preferredId[0] = 0xA1;
        sim::writeNvParametersToFlash(adapter, flashNames);
        sim::writeVolatileNames(adapter, VOLATILE);
        if (!GetParam().missingRegions.empty()) {
            // The adapter has no boot settings yet. The first write must create the missing regions.
            adapter.changeSetting("missing-regions", GetParam().missingRegions);
            return;
        }

        RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
        RM_BOOT_PARAMS_X86 x86 = sampleX86();
        efi.Efi.FABLEnabled.Value = efi.Nvme.NVME_Enable = 0;
        efi.Efi.BootDevices[0] = {.TargetWwpn = TARGET_A, .Lun = 0x111};
        efi.Efi.BootDevices[1].TargetDid = x86.BootDevices[1].TargetDid = SECOND_DEVICE_DID;
        efi.Efi.BootDevices[7] = {.TargetWwpn = TARGET_B, .Lun = 0x1FE};
        x86.AdapterBootEnabled.Value = x86.EnvVarEnabled.Value = 1;
        x86.LinkSpeed.Value = x86.DefaultAlpa.Value = 2;
        ASSERT_EQ(CRM_SetBootParamsEFI_V2(adapter->board, &efi), RM_STATUS_OK);
        ASSERT_EQ(CRM_SetBootParamsX86(adapter->board, &x86), RM_STATUS_OK);
    }

    struct Write {
        const char* title;
        std::function<RM_STATUS()> call;
        bool isLastingFailure = false;  // the failing call also fails when the write repeats it
        sim::AdapterCalls::Failure failure = createFaultForCall;
    };

    // Repeats a write. Each time, a different call to the adapter fails.
    void testWithEachCallFailing(const Write& write)
    {
        SCOPED_TRACE(write.title);
        writeInitialSettings();
        const Contents before = readAdapterContents(adapter);
        ASSERT_EQ(write.call(), RM_STATUS_OK);
        const Contents after = readAdapterContents(adapter);
        EXPECT_NE(sim::readNvParametersFromFlash(adapter).preferredId[0], VOLATILE.preferredId[0])
            << "the temporary D_ID must not be written to flash";
        ASSERT_NE(before, after) << "the write must change something";

        sim::AdapterCalls calls(write.failure);
        sim::testWithEachCallFailing({
            .prepare = [&] { writeInitialSettings(); },
            .operation = write.call,
            .check = [&](const sim::Outcome& outcome) { checkOutcome(write, outcome.status, before, after); },
            .sources = {&calls},
            .maxSimilarCalls = 8,
            .isLasting = write.isLastingFailure,
        });
    }

    // Reads the boot settings many times. Each time, a different call to the driver library or to the HBA API fails.
    // The read must return the right settings or a failure. This must not be RM_STATUS_ERROR_NOT_SUPPORTED, because
    // callers would conclude that the port has no such settings.
    template <typename Record>
    void testReadWithFailures(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*))
    {
        Record expected, record;
        writeInitialSettings();
        ASSERT_EQ(get(LOCAL_HOST, name, &expected), RM_STATUS_OK);
        const auto check = [&](const sim::Outcome& outcome) {
            if (outcome.status == RM_STATUS_OK) {
                EXPECT_EQ(formatRecord(record), formatRecord(expected));
            }
            EXPECT_NE(outcome.status, RM_STATUS_ERROR_NOT_SUPPORTED);
        };
        for (const bool isLasting : {false, true})  // whether the call also fails when the read repeats it
            sim::testWithEachCallFailing({
                .prepare = [] {},  // a read changes nothing that must be restored
                .operation = [&] { return get(LOCAL_HOST, name, &record); },
                .check = check,
                .isLasting = isLasting,
            });
    }

    // Temporary names that the port uses. They must never be written to flash.
    static constexpr sim::NvParameters VOLATILE = {
        .wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}, .hardAlpa = 0x17, .preferredId = {0xB1}};
    sim::Port& adapter = port(GetParam().family);
    const HBA_NAME name = wwpnOf(adapter);

private:
    // Each piece of data must have its new content. The old content is allowed only if the write reported a failure.
    void checkOutcome(const Write& write, RM_STATUS status, const Contents& before, const Contents& after)
    {
        const bool hasFailed = status != RM_STATUS_OK;
        for (const auto& [piece, content] : readAdapterContents(adapter))
            EXPECT_TRUE(content == after.at(piece) || (hasFailed && content == before.at(piece)))
                << piece << " has a wrong content after a write with the status " << status;

        // The port keeps its name, is in service, and is not busy.
        EXPECT_EQ(formatRecord(sim::readNvParametersFromFlash(adapter).wwpn), formatRecord(name));
        EXPECT_EQ(adapter->adapter, sim::AdapterState::Online);
        EXPECT_TRUE(AdapterLock(adapter->board)) << "the write must release the semaphore of the port";

        // A failed write succeeds when it is repeated.
        if (hasFailed) {
            EXPECT_EQ(write.call(), RM_STATUS_OK);
            EXPECT_TRUE(readAdapterContents(adapter) == after) << "the repeated write must store all settings";
        }
    }
};

}  // namespace

TEST_P(BootFailures, WritesAreCompleteOrReportAFailure)
{
    // The x86 settings exchange two boot devices, whose LUNs for EFI are above 255. So a repeated write must not lose
    // these LUNs.
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.BootDevices[1].TargetDid = SECOND_DEVICE_DID;
    std::swap(x86.BootDevices[0], x86.BootDevices[7]);
    RM_BOOT_PARAMS_OB openBoot = sampleOpenBoot();
    openBoot.LinkSpeed.Value = 0;  // automatic, which is valid for all adapters
    const RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();

    // testWithEachCallFailing() repeats a write, and each time a different call to the adapter fails. Old data are
    // allowed only if the write has reported a failure.
    const auto writeX86Settings = [&] { return CRM_SetBootParamsX86(adapter->board, &x86); };
    testWithEachCallFailing({.title = "x86", .call = writeX86Settings});

    // The failing call also fails when the library tries again.
    testWithEachCallFailing(
        {.title = "x86, each repetition fails too", .call = writeX86Settings, .isLastingFailure = true});

    // After three failures, the last attempt to read a region succeeds. After four failures, the region remains unread.
    constexpr uint32_t ATTEMPTS = 4;
    testWithEachCallFailing({.title = "x86, three calls fail in succession",
                             .call = writeX86Settings,
                             .failure = sim::AdapterCalls::createOutage(ATTEMPTS - 1)});
    testWithEachCallFailing({.title = "x86, four calls fail in succession",
                             .call = writeX86Settings,
                             .failure = sim::AdapterCalls::createOutage(ATTEMPTS)});

    // The same code creates the missing regions for all kinds of settings, so x86 settings are sufficient for this
    // adapter.
    if (!GetParam().missingRegions.empty())
        return;

    // Write the other kinds of settings, and then the defaults of each kind. A write without settings (nullptr) stores
    // the defaults. One call fails during each write.
    const Write writes[] = {
        {"OpenBoot", [&] { return RM_SetBootParamsOB(LOCAL_HOST, name, &openBoot); }},
        {"EFI", [&] { return CRM_SetBootParamsEFI_V2(adapter->board, &efi); }},
        {"x86 defaults", [&] { return RM_SetBootParamsX86(LOCAL_HOST, name, nullptr); }},
        {"OpenBoot defaults", [&] { return RM_SetBootParamsOB(LOCAL_HOST, name, nullptr); }},
        {"EFI defaults", [&] { return RM_SetBootParamsEFI_V2(LOCAL_HOST, name, nullptr); }},
    };
    for (const Write& write : writes)
        testWithEachCallFailing(write);
}

// Programs change the settings that they have read, and write them back. So a read must never report success
// with wrong settings.
TEST_P(BootFailures, ReadsReturnTheRightSettingsOrAFailure)
{
    // Each read is repeated many times, and each time a different call to the adapter fails.
    testReadWithFailures(RM_GetBootParamsX86);
    testReadWithFailures(RM_GetBootParamsOB);
    testReadWithFailures(RM_GetBootParamsEFI_V2);
}

TEST_P(BootFailures, BusyPortsCanBeReadButNotWritten)
{
    // The test holds the semaphore of the port, so the port is busy. Reads do not need the semaphore.
    const AdapterLock lock(adapter->board);
    const Contents before = readAdapterContents(adapter);

    // Neither settings nor defaults can be written. A null pointer in place of the settings writes the defaults.
    RM_BOOT_PARAMS_X86 x86;
    EXPECT_EQ(RM_GetBootParamsX86(LOCAL_HOST, name, &x86), RM_STATUS_OK);
    EXPECT_EQ(CRM_SetBootParamsX86(adapter->board, &x86), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, name, nullptr), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_TRUE(readAdapterContents(adapter) == before) << "nothing must be written";
}

INSTANTIATE_TEST_SUITE_P(Adapters, BootFailures,
                         testing::Values(Adapter{PELLIX}, Adapter{.family = PELLIX, .missingRegions = "9"},
                                         Adapter{SILVAR}, Adapter{DIREZOV_FCOE}, Adapter{BRONDEL_FCOE},
                                         Adapter{DIREZOV_G5}, Adapter{ZEVUDE}));
