// run: simhost --net jni-boot=10.94.0.1
#include "RmBoot.h"
#include "RmServices.h"
#include "platform/testing/CtTest.h"
#include "platform/testing/JavaTest.h"
#include "platform/testing/JavaWrites.h"

namespace {

enum Kind { X86, EFI, OPEN_BOOT };
constexpr HBA_NAME FIRST = {{0x50, 1, 2, 3, 4, 5, 6, 7}}, LAST = {{0x51, 9, 10, 11, 12, 13, 14, 15}};

// A setting, the value to write, and where the library's record has it.
struct Row {
    const char* setting;
    int value;
    const RM_BOOT_PARAM& entry;
};
using Rows = std::vector<Row>;

class Boot : public LoadedJavaTest {
protected:
    static Java paramsOf(const Rows& rows)
    {
        const Java params = make("BootParams");
        for (const Row& row : rows)
            params[row.setting].set("value", row.value);
        return params;
    }
    static void setDevice(const Java& params, int place, HBA_NAME wwpn, int did, int lun)
    {
        params["bootDevices"][place].set("targetWwpn", wwpn).set("targetDid", did).set("lun", lun);
    }

    Java write(const Java& params, int kind) const { return native("JniSetBootParams", {HERE, name, params, kind}); }
    Java read(int kind, const char* which = "JniGetBootParams") const
    {
        const Java params = make("BootParams");
        EXPECT_EQ(native(which, {HERE, name, params, kind}), 0);
        return params;
    }
    Java isConfigured(int kind) const { return native("JniIsBootTypeConfigured", {HERE, name, kind}); }

    // The library and the front end show what was written.
    static void expectShown(const Java& params, const Rows& rows)
    {
        EXPECT_EQ(params["configured"], true);
        for (const auto& [setting, value, entry] : rows) {
            SCOPED_TRACE(setting);
            const Java holder = params[setting];
            EXPECT_EQ(entry.Value, value);
            if (std::string_view(setting).ends_with("Enabled"))
                EXPECT_EQ(holder.arguments("setBootParamBoolean"), (JavaList{value, entry.Default}));
            else
                EXPECT_EQ(holder.arguments("setBootParam"), (JavaList{value, entry.Default, entry.Max, entry.Min}));
        }
    }

    // With two NVMe devices, and all that the front end does not carry.
    RM_BOOT_PARAMS_EFI_V2 installNvme() const
    {
        RM_BOOT_PARAMS_EFI_V2 v2 = heldNvme();
        v2.Nvme = {{'N', 'V', 'M', 'E'}, 2, 1};
        v2.Nvme.BootDevices[0] = {FIRST, LAST, 0x01020304, 0x0506, 7, "nqn.host", "nqn.2014-08.org:first", {8}, 9};
        v2.Nvme.BootDevices[7] = {LAST, FIRST, 0x11121314, 0x1516, 23, "nqn.other", "nqn.last_one", {24}, 25};
        v2.Nvme.NvmeObjectRegionEndSig = 0xABCD;
        v2.Efi.MaxLunsPerTarget.Value = 256;
        v2.Efi.BootDevices[7] = {.TargetWwpn = FIRST, .Lun = 0x22};
        EXPECT_EQ(RM_SetBootParamsEFI_V2(HERE, name, &v2), 0u);
        return heldNvme();
    }
    RM_BOOT_PARAMS_EFI_V2 heldNvme() const
    {
        RM_BOOT_PARAMS_EFI_V2 v2{};
        EXPECT_EQ(RM_GetBootParamsEFI_V2(HERE, name, &v2), 0u);
        return v2;
    }
    Java writeNvme(const Java& params) const { return native("JniSetBootParamsV2", {HERE, name, params, 0}); }

    const HBA_NAME withLoop = nameOf(port(0xF100));  // newer ones lack some settings
    HBA_NAME name = nameOf(port(0xF400));
};

bool same(const auto& one, const auto& other)
{
    return memcmp(&one, &other, sizeof one) == 0;
}

}  // namespace

// Each switch is on in a pattern of rounds of its own.
TEST_F(Boot, X86)
{
    name = withLoop;
    EXPECT_EQ(isConfigured(X86), false);
    for (const int round : {0, 1, 2}) {
        const auto on = [&](int pattern) { return pattern >> round & 1; };
        RM_BOOT_PARAMS_X86 x86{};
        const Rows rows = {
            {"adapterBootEnabled", on(1), x86.AdapterBootEnabled},
            {"bootFromSanEnabled", on(2), x86.BootFromSanEnabled},
            {"autoBootSectorEnabled", on(3), x86.AutoBootSectorEnabled},
            {"edd30Enabled", on(4), x86.Edd30Enabled},
            {"envVarEnabled", on(5), x86.EnvVarEnabled},
            {"spinupDelayEnabled", on(6), x86.SpinupDelayEnabled},
            {"startUnitCommandEnabled", on(7), x86.StartUnitCommandEnabled},
            {"linkSpeed", 8, x86.LinkSpeed},
            {"topology", 1, x86.Topology},
            {"autoScan", 2, x86.AutoScan},
            {"plogiRetryTimer", 3, x86.PlogiRetryTimer},
            {"defaultAlpa", 0xE8, x86.DefaultAlpa},
        };
        const Java params = paramsOf(rows);
        setDevice(params, 0, FIRST, 0x0A0BEF, 0x11);
        setDevice(params, 7, LAST, 0x0C0DE4, 0xFE);
        ASSERT_EQ(write(params, X86), 0);
        ASSERT_EQ(RM_GetBootParamsX86(HERE, name, &x86), 0u);
        const Java shown = read(X86);
        expectShown(shown, rows);
        EXPECT_TRUE(same(x86.BootDevices[7], RM_BOOT_DEVICE_X86{LAST, 0x0C0DE4, 0xFE}));
        EXPECT_EQ(shown["bootDevices"][0].arguments("setBootDeviceParamsX86"), (JavaList{FIRST, 0x0A0BEF, 0x11}));
    }
    EXPECT_EQ(isConfigured(X86), true);
    EXPECT_EQ(isConfigured(OPEN_BOOT), false);
}

TEST_F(Boot, Efi)
{
    name = withLoop;
    const Java unconfigured = read(EFI)["maxLunsPerTarget"];
    EXPECT_EQ((JavaList{unconfigured["value"], unconfigured["defaultValue"]}), (JavaList{256, 256}));
    for (const int round : {0, 1}) {
        RM_BOOT_PARAMS_EFI efi{};
        const Rows rows = {
            {"adapterBootEnabled", 1, efi.AdapterBootEnabled},
            {"bootFromSanEnabled", round, efi.BootFromSanEnabled},
            {"linkSpeed", 8, efi.LinkSpeed},
            {"topology", 2, efi.Topology},
            {"bootTargetScan", 4, efi.BootTargetScan},
            {"defaultAlpa", 0xE2, efi.DefaultAlpa},
            {"devicePathSelection", 1, efi.DevicePathSelection},
            {"maxLunsPerTarget", 0x321, efi.MaxLunsPerTarget},
            {"plogiRetryTimer", 3, efi.PlogiRetryTimer},
            {"resetDelayTimer", 0x7B, efi.ResetDelayTimer},
        };
        const Java params = paramsOf(rows);
        setDevice(params, 7, LAST, 0x0102E0, 0x01FF);
        ASSERT_EQ(write(params, EFI), 0);
        ASSERT_EQ(RM_GetBootParamsEFI(HERE, name, &efi), 0u);
        efi.MaxLunsPerTarget.Default = 256;
        for (const Java& shown : {read(EFI), read(EFI, "JniGetBootParamsV2")}) {
            expectShown(shown, rows);
            EXPECT_EQ(shown["bootDevices"][7].arguments("setBootDeviceParamsEfi"), (JavaList{LAST, 0x0102E0, 0x01FF}));
        }
        EXPECT_TRUE(same(efi.BootDevices[7], RM_BOOT_DEVICE_EFI{LAST, 0x0102E0, 0, 0x01FF}));
    }
}

TEST_F(Boot, TheFabricAssignsTheLunOfNewerAdapters)
{
    const Java params = read(EFI);
    for (const int enabled : {1, 0}) {
        params["fablEnabled"].set("value", enabled);
        ASSERT_EQ(write(params, EFI), 0);
        expectShown(read(EFI), {{"fablEnabled", enabled, heldNvme().Efi.FABLEnabled}});
    }
}

TEST_F(Boot, OpenBootHasOneDevice)
{
    name = withLoop;
    const std::vector<uint8_t> lun = {0xA1, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8};
    for (const int round : {0, 1}) {
        RM_BOOT_PARAMS_OB ob{};
        const Rows rows = {
            {"adapterBootEnabled", 1, ob.AdapterBootEnabled},
            {"bootFromSanEnabled", round, ob.BootFromSanEnabled},
            {"sfsEnabled", !round, ob.SfsEnabled},
            {"linkSpeed", 8, ob.LinkSpeed},
            {"topology", 1, ob.Topology},
            {"defaultAlpa", 0xE4, ob.DefaultAlpa},
            {"plogiRetryTimer", 2, ob.PlogiRetryTimer},
        };
        const Java params = paramsOf(rows).set("bootDevices", JavaList{make("BootDeviceParams")});
        setDevice(params, 0, FIRST, 0x0A0BEF, 0x11);
        params["bootDevices"][0].set("eightByteLun", lun).set("targetId", 0x11170);
        ASSERT_EQ(write(params, OPEN_BOOT), 0);
        ASSERT_EQ(RM_GetBootParamsOB(HERE, name, &ob), 0u);
        EXPECT_EQ((JavaList{ob.TargetWwpn, ob.TargetDid, ob.Lun, ob.EightByteLun[7], ob.TargetId}),
                  (JavaList{FIRST, 0x0A0BEF, 0x11, 0xA8, 0x1170}));
        const Java shown = read(OPEN_BOOT);
        expectShown(shown, rows);
        EXPECT_EQ(shown["bootDevices"][0].arguments("setBootDeviceParamsOpenBoot"),
                  (JavaList{FIRST, 0x0A0BEF, 0x11, lun, 0x1170}));
        EXPECT_EQ(shown["bootDevices"][1].arguments("setBootDeviceParamsOpenBoot"), nullptr);
    }
}

TEST_F(Boot, AnUnknownKindAsksNoAdapter)
{
    const Java shown = read(3);
    EXPECT_EQ(shown["linkSpeed"].arguments("setBootParam"), (JavaList{0, 0, 0, 0}));
    EXPECT_EQ(shown["defaultAlpa"].arguments("setBootParam"), nullptr);
    EXPECT_EQ(shown.arguments("setConfigured"), nullptr);
    EXPECT_EQ(write(shown, 3), 0);
    EXPECT_EQ(isConfigured(3), false);
    EXPECT_EQ(sim::callCount(-1), 0u);
}

TEST_F(Boot, WhatTheFrontEndDoesNotCarryOfNvmeStays)
{
    RM_BOOT_PARAMS_EFI_V2 expected = installNvme();
    const Java params = read(EFI, "JniGetBootParamsV2"), last = params["nvmeBootDevices"][7];
    EXPECT_EQ(params["nvmeBfsEnabled"].arguments("setBootParamBoolean"), (JavaList{true, false}));
    EXPECT_EQ(last.arguments("setNVMeBootDeviceParams"), (JavaList{LAST, FIRST, 23, "nqn.last_one"}));
    ASSERT_EQ(writeNvme(params), 0);
    EXPECT_TRUE(same(heldNvme(), expected));

    last.set("subsysNQNString", std::string(256, 'x'));
    EXPECT_EQ(writeNvme(params), 21);
    EXPECT_TRUE(same(heldNvme(), expected));

    const std::pair<const char*, Java> changes[] = {
        {"nvmeWwpn", FIRST}, {"nvmeWwnn", LAST}, {"nameSpaceID", 1}, {"subsysNQNString", "nqn.last"}};
    for (const auto& [value, changed] : changes) {
        SCOPED_TRACE(value);
        installNvme();
        const Java edited = read(EFI, "JniGetBootParamsV2");
        edited["nvmeBootDevices"][7].set(value, changed);
        ASSERT_EQ(writeNvme(edited), 0);
        EXPECT_EQ(read(EFI, "JniGetBootParamsV2")["nvmeBootDevices"][7][value], changed);
        const EFI_NVME_STRUCT held = heldNvme().Nvme;
        EXPECT_TRUE(same(held.BootDevices[0], expected.Nvme.BootDevices[0]));
        EXPECT_EQ(held.BootDevices[7].NVME_DeviceId + held.BootDevices[7].UUID[0], 0u);
        EXPECT_STREQ(held.BootDevices[7].HostNQN, "nqn.other");
    }
}

TEST_F(Boot, WhateverFails)
{
    for (const int kind : {X86, EFI, OPEN_BOOT}) {
        SCOPED_TRACE(kind);
        store().reset();
        const Java params = read(kind);
        params["plogiRetryTimer"].set("value", 2);
        const auto timer = [&] {
            RM_BOOT_PARAMS_X86 x86{};
            RM_BOOT_PARAMS_EFI efi{};
            RM_BOOT_PARAMS_OB ob{};
            if (kind == X86)
                return RM_GetBootParamsX86(HERE, name, &x86), x86.PlogiRetryTimer.Value;
            if (kind == EFI)
                return RM_GetBootParamsEFI(HERE, name, &efi), efi.PlogiRetryTimer.Value;
            return RM_GetBootParamsOB(HERE, name, &ob), ob.PlogiRetryTimer.Value;
        };
        sim::sweepWrite({.write = [&] { return write(params, kind); }, .isDone = [&] { return timer() == 2; }});
    }

    EFI_NVME_STRUCT expected = installNvme().Nvme;
    expected.NVME_Enable = 0;
    const Java params = read(EFI, "JniGetBootParamsV2");
    params["nvmeBfsEnabled"].set("value", false);
    sim::sweepWrite({.prepare = [&] { store().reset(), installNvme(); },
                     .write = [&] { return writeNvme(params); },
                     .isDone = [&] { return same(heldNvme().Nvme, expected); }});
}

TEST_F(Boot, Switches)
{
    for (const bool enable : {false, true})
        sim::sweepWrite({.prepare = [&] { RM_SetBootBiosState(HERE, name, !enable); },
                         .write =
                             [&] {
                                 return native("JniSetBootBiosState", {HERE, name, enable});
                             },
                         .isDone = [&] { return heldNvme().Efi.AdapterBootEnabled.Value == enable; }});

    const sim::TestAgent agent("jni-boot=10.94.0.2", "", "none");
    const auto sent = [&](int enable, const Java& setting) {
        const auto write = [&] { return native("JniSetNetbootParams", {agent.host(), FIRST, enable, setting}); };
        return hex(sim::sweepRequest(agent, "12e", write).substr(104));
    };
    EXPECT_NE(sent(2, "PXE").find("00000002" + hex("PXE") + "00"), std::string::npos);
    EXPECT_EQ(sent(0, "PXE"), sent(0, nullptr));
}
