// run: simhost --net jni-boot=10.94.0.1
#include "RmServices.h"
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaWrites.h"

// Writes the settings three times. `isOn` returns a bit of the number for each switch, so that each switch has a
// different sequence of values.
TEST_F(Boot, WritesAndReadsX86Settings)
{
    name = olderPort;
    EXPECT_EQ(isConfigured(X86), false);
    for (const int round : {0, 1, 2}) {
        const auto isOn = [&](int pattern) { return pattern >> round & 1; };
        RM_BOOT_PARAMS_X86 x86{};
        const ExpectedSettings rows = {
            {"adapterBootEnabled", isOn(1), x86.AdapterBootEnabled},
            {"bootFromSanEnabled", isOn(2), x86.BootFromSanEnabled},
            {"autoBootSectorEnabled", isOn(3), x86.AutoBootSectorEnabled},
            {"edd30Enabled", isOn(4), x86.Edd30Enabled},
            {"envVarEnabled", isOn(5), x86.EnvVarEnabled},
            {"spinupDelayEnabled", isOn(6), x86.SpinupDelayEnabled},
            {"startUnitCommandEnabled", isOn(7), x86.StartUnitCommandEnabled},
            {"linkSpeed", 8, x86.LinkSpeed},
            {"topology", 1, x86.Topology},
            {"autoScan", 2, x86.AutoScan},
            {"plogiRetryTimer", 3, x86.PlogiRetryTimer},
            {"defaultAlpa", 0xE8, x86.DefaultAlpa},
        };
        const Java params = createParams(rows);
        setDevice(params, 0, FIRST_TARGET, 0x0A0BEF, 0x11);
        setDevice(params, 7, LAST_TARGET, 0x0C0DE4, 0xFE);
        ASSERT_EQ(write(params, X86), RM_STATUS_OK);
        ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, name, &x86), RM_STATUS_OK);
        const Java reported = read(X86);
        expectStored(reported, rows);
        EXPECT_TRUE(haveSameBytes(x86.BootDevices[7], RM_BOOT_DEVICE_X86{LAST_TARGET, 0x0C0DE4, 0xFE}));
        EXPECT_EQ(reported["bootDevices"][0].lastArguments("setBootDeviceParamsX86"),
                  (JavaList{FIRST_TARGET, 0x0A0BEF, 0x11}));
    }
    EXPECT_EQ(isConfigured(X86), true);
    EXPECT_EQ(isConfigured(OPEN_BOOT), false);
}

TEST_F(Boot, WritesAndReadsEfiSettings)
{
    name = olderPort;
    // Before the port is configured, Java receives the default value of maxLunsPerTarget.
    const Java unconfigured = read(EFI)["maxLunsPerTarget"];
    EXPECT_EQ((JavaList{unconfigured["value"], unconfigured["defaultValue"]}), (JavaList{256, 256}));
    for (const int round : {0, 1}) {
        RM_BOOT_PARAMS_EFI efi{};
        const ExpectedSettings rows = {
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
        const Java params = createParams(rows);
        setDevice(params, 7, LAST_TARGET, 0x0102E0, 0x01FF);
        ASSERT_EQ(write(params, EFI), RM_STATUS_OK);
        ASSERT_EQ(RM_GetBootParamsEFI(LOCAL_HOST, name, &efi), RM_STATUS_OK);
        efi.MaxLunsPerTarget.Default = 256;  // the natives always report this default
        for (const Java& reported : {read(EFI), read(EFI, "JniGetBootParamsV2")}) {
            expectStored(reported, rows);
            EXPECT_EQ(reported["bootDevices"][7].lastArguments("setBootDeviceParamsEfi"),
                      (JavaList{LAST_TARGET, 0x0102E0, 0x01FF}));
        }
        EXPECT_TRUE(haveSameBytes(efi.BootDevices[7], RM_BOOT_DEVICE_EFI{LAST_TARGET, 0x0102E0, 0, 0x01FF}));
    }
}

TEST_F(Boot, NewerAdaptersCanBootFromLunOfFabric)
{
    const Java params = read(EFI);
    for (const int enabled : {1, 0}) {
        params["fablEnabled"].set("value", enabled);
        ASSERT_EQ(write(params, EFI), RM_STATUS_OK);
        expectStored(read(EFI), {{"fablEnabled", enabled, readNvmeParams().Efi.FABLEnabled}});
    }
}

TEST_F(Boot, WritesAndReadsOpenBootSettingsWithOneDevice)
{
    name = olderPort;
    const std::vector<uint8_t> lun = {0xA1, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8};
    for (const int round : {0, 1}) {
        RM_BOOT_PARAMS_OB ob{};
        const ExpectedSettings rows = {
            {"adapterBootEnabled", 1, ob.AdapterBootEnabled},
            {"bootFromSanEnabled", round, ob.BootFromSanEnabled},
            {"sfsEnabled", !round, ob.SfsEnabled},
            {"linkSpeed", 8, ob.LinkSpeed},
            {"topology", 1, ob.Topology},
            {"defaultAlpa", 0xE4, ob.DefaultAlpa},
            {"plogiRetryTimer", 2, ob.PlogiRetryTimer},
        };
        const Java params = createParams(rows).set("bootDevices", JavaList{createObject("BootDeviceParams")});
        setDevice(params, 0, FIRST_TARGET, 0x0A0BEF, 0x11);
        params["bootDevices"][0].set("eightByteLun", lun).set("targetId", 0x11170);
        ASSERT_EQ(write(params, OPEN_BOOT), RM_STATUS_OK);
        ASSERT_EQ(RM_GetBootParamsOB(LOCAL_HOST, name, &ob), RM_STATUS_OK);
        EXPECT_EQ((JavaList{ob.TargetWwpn, ob.TargetDid, ob.Lun, ob.EightByteLun[7], ob.TargetId}),
                  (JavaList{FIRST_TARGET, 0x0A0BEF, 0x11, 0xA8, 0x1170}));
        const Java reported = read(OPEN_BOOT);
        expectStored(reported, rows);
        EXPECT_EQ(reported["bootDevices"][0].lastArguments("setBootDeviceParamsOpenBoot"),
                  (JavaList{FIRST_TARGET, 0x0A0BEF, 0x11, lun, 0x1170}));
        EXPECT_EQ(reported["bootDevices"][1].lastArguments("setBootDeviceParamsOpenBoot"), nullptr);
    }
}

TEST_F(Boot, DoesNotAccessAdapterForUnknownKind)
{
    constexpr int UNKNOWN_KIND = 3;
    const Java reported = read(UNKNOWN_KIND);
    EXPECT_EQ(reported["linkSpeed"].lastArguments("setBootParam"), (JavaList{0, 0, 0, 0}));
    EXPECT_EQ(reported["defaultAlpa"].lastArguments("setBootParam"), nullptr);
    EXPECT_EQ(reported.lastArguments("setConfigured"), nullptr);
    EXPECT_EQ(write(reported, UNKNOWN_KIND), RM_STATUS_OK);
    EXPECT_EQ(isConfigured(UNKNOWN_KIND), false);
    EXPECT_EQ(sim::callCount(-1), 0u);
}

TEST_F(Boot, EnablesAndDisablesBootBios)
{
    for (const bool enable : {false, true})
        sim::testWriteFailures({.prepare = [&] { RM_SetBootBiosState(LOCAL_HOST, name, !enable); },
                                .write =
                                    [&] {
                                        return callNative("JniSetBootBiosState", {LOCAL_HOST, name, enable});
                                    },
                                .isDone = [&] { return readNvmeParams().Efi.AdapterBootEnabled.Value == enable; }});
}

TEST_F(Boot, EnablesAndDisablesNetworkBoot)
{
    const sim::TestAgent& agent = resetConvergedAgent("jni-boot=10.94.0.2");
    const auto set = [&](int enable, const Java& method) {
        return callNative("JniSetNetbootParams", {agent.host(), SECOND_NIC, enable, method});
    };
    const auto readNetworkBoot = [&] {
        const std::string property = "property Bandcore1/NICPhysicalHBA1/NetworkBootConfiguration/NetworkBoot";
        return agent.query(property + "State") + " " + agent.query(property + "Method");
    };
    // A refused request changes nothing.
    const std::string request = sim::testRequestFailures(agent, "12e", [&] { return set(2, "iBFT"); });
    EXPECT_NE(formatHex(request).find("00000002" + formatHex("iBFT") + "00"), std::string::npos);
    EXPECT_EQ(readNetworkBoot(), "Enabled PXE");

    // Disable and enable booting. The name of the boot method only has an effect if booting is enabled.
    EXPECT_EQ(set(0, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(readNetworkBoot(), "Disabled PXE");
    EXPECT_NE(set(1, "Tape"), RM_STATUS_OK);
    EXPECT_EQ(set(1, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(readNetworkBoot(), "Enabled iBFT");
    EXPECT_EQ(set(0, nullptr), RM_STATUS_OK);
    EXPECT_EQ(readNetworkBoot(), "Disabled iBFT");
}
