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

// All that a write may change, in the pieces that must stay whole.
using Holdings = std::map<std::string, std::string>;

Holdings holdingsOf(const sim::Port& port)
{
    Holdings held;
    for (const std::string name : {"region/4", "region/8", "region/9", "region/10"}) {
        std::vector<uint8_t> content;
        port.readBlob(name, content);
        held[name] = {content.begin(), content.end()};
    }
    held["region/0"] = hexOf(sim::flashNames(port));
    if (port->sliMode < 4)
        return held;
    uint8_t boots = 0, config[252] = {};
    EFI_NVME_STRUCT object{{'N', 'V', 'M', 'E'}};  // none is as good as an empty one
    uint32_t size = 0;
    SC_PerformCommonGetBootConfig(port->board, &boots);
    ReadConfig4(port->board, config);
    SLI_CFG_ReadObject(port->board, NVME_BOOT_OBJECT, &object, sizeof object, &size);
    held.insert({{"boots", hexOf(boots)},
                 {"fabric", hexOf(config[3])},
                 {"nvme", {reinterpret_cast<char*>(&object), sizeof object}}});
    return held;
}

// As adapters answer that do not have the region, and those that cannot read it just now.
sim::Fault unreadable(const sim::Call& call)
{
    sim::Fault fault = sim::AdapterCalls::plainFailure(call);
    if (call.name == "KDL_IssueDumpMBox")
        fault.result = 5;
    return fault;
}

struct Road {
    uint16_t kind;
    const char* missingRegions = "";
};

class BootFailures : public StartedAdapterTest, public testing::WithParamInterface<Road> {
protected:
    // The adapter has settings of its own, which a write that misreads them would lose.
    void prepare()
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
        ASSERT_EQ(CRM_SetBootParamsEFI_V2(adapter->board, &efi), 0u);
        ASSERT_EQ(CRM_SetBootParamsX86(adapter->board, &x86), 0u);
    }

    void sweepWrite(const std::string& what, const std::function<RM_STATUS()>& write, bool lasting = false,
                    const sim::AdapterCalls::Failure& failure = unreadable)
    {
        SCOPED_TRACE(what);
        prepare();
        const Holdings before = holdingsOf(adapter);
        ASSERT_EQ(write(), 0u);
        const Holdings after = holdingsOf(adapter);
        EXPECT_NE(sim::flashNames(adapter).preferredId[0], VOLATILE.preferredId[0]);
        ASSERT_NE(before, after);
        const auto check = [&](const sim::Outcome& outcome) {
            for (const auto& [piece, content] : holdingsOf(adapter))
                EXPECT_TRUE(content == after.at(piece) || (outcome.status && content == before.at(piece)))
                    << piece << " after status " << outcome.status;
            EXPECT_EQ(hexOf(sim::flashNames(adapter).wwpn), hexOf(name));
            EXPECT_EQ(adapter->adapter, sim::AdapterState::Online);
            EXPECT_TRUE(AdapterLock(adapter->board));
            EXPECT_TRUE(outcome.status == 0 || (write() == 0 && holdingsOf(adapter) == after)) << "when it is repeated";
        };
        sim::AdapterCalls calls(failure);
        sim::testWithEachCallFailing({.prepare = [&] { prepare(); },
                                      .operation = write,
                                      .check = check,
                                      .sources = {&calls},
                                      .sampleAbove = 8,
                                      .isLasting = lasting});
    }

    template <typename Record>
    void sweepRead(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*))
    {
        Record right, read;
        prepare();
        ASSERT_EQ(get(LOCAL_HOST, name, &right), 0u);
        sim::testWithEachCallFailing({.prepare = [] {},
                                      .operation = [&] { return get(LOCAL_HOST, name, &read); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_TRUE(outcome.status || memcmp(&read, &right, sizeof read) == 0);
                                          }});
    }

    static constexpr sim::NvParameters VOLATILE = {{0x10, 0, 9}, {0x20, 0, 9}, 0x17, {0xB1}};
    sim::Port& adapter = port(GetParam().kind);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_P(BootFailures, AWriteIsDoneOrSaysThatItIsNot)
{
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    RM_BOOT_PARAMS_OB ob = sampleOpenBoot();
    const RM_BOOT_PARAMS_EFI_V2 v2 = sampleEfiV2();
    ob.LinkSpeed.Value = 0;  // which every kind has; validation asks the adapter alike for all forms, so one does
    sweepWrite("x86", [&] { return CRM_SetBootParamsX86(adapter->board, &x86); });
    sweepWrite(
        "x86, for good", [&] { return CRM_SetBootParamsX86(adapter->board, &x86); }, true);
    for (const uint32_t calls : {3, 4})
        sweepWrite(
            "x86, in an outage of " + std::to_string(calls), [&] { return CRM_SetBootParamsX86(adapter->board, &x86); },
            false, sim::AdapterCalls::outage(calls));
    if (*GetParam().missingRegions)
        return;  // a place is made for any region in the same way
    sweepWrite("OpenBoot", [&] { return RM_SetBootParamsOB(LOCAL_HOST, name, &ob); });
    sweepWrite("EFI", [&] { return CRM_SetBootParamsEFI_V2(adapter->board, &v2); });
    sweepWrite("x86 defaults", [&] { return RM_SetBootParamsX86(LOCAL_HOST, name, nullptr); });
    sweepWrite("OpenBoot defaults", [&] { return RM_SetBootParamsOB(LOCAL_HOST, name, nullptr); });
    sweepWrite("EFI defaults", [&] { return RM_SetBootParamsEFI_V2(LOCAL_HOST, name, nullptr); });
}

// What is read is written back.
TEST_P(BootFailures, AReadIsRightOrFails)
{
    sweepRead(RM_GetBootParamsX86);
    sweepRead(RM_GetBootParamsOB);
    sweepRead(RM_GetBootParamsEFI_V2);
}

TEST_P(BootFailures, ABusyPortIsReadButNotWritten)
{
    RM_BOOT_PARAMS_X86 x86;
    const AdapterLock held(adapter->board);
    const Holdings before = holdingsOf(adapter);
    EXPECT_EQ(RM_GetBootParamsX86(LOCAL_HOST, name, &x86), 0u);
    EXPECT_EQ(CRM_SetBootParamsX86(adapter->board, &x86), 64u);
    EXPECT_EQ(RM_SetBootParamsEFI(LOCAL_HOST, name, nullptr), 64u);
    EXPECT_TRUE(holdingsOf(adapter) == before);
}

INSTANTIATE_TEST_SUITE_P(Roads, BootFailures,
                         testing::Values(Road{0xF100}, Road{0xF100, "9"}, Road{0xE100}, Road{0xE260}, Road{0x0714},
                                         Road{0xE200}, Road{0xF400}));
