// CTest runs this file on a simulated host: --net jni-boot=10.94.0.1
// The remote host of these tests is in the simulated network "jni-boot". docs/testing.md explains the options above.
#include <gmock/gmock.h>

#include "RmServices.h"
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaWrites.h"

TEST_F(Boot, WritesAndReadsX86Settings)
{
    name = olderPort;  // newer adapters do not have all of these settings
    EXPECT_EQ(isConfigured(X86), false);

    // Write the settings three times. Each setting that is on or off has its own pattern with a bit for each round, to
    // show whether a native confuses two settings.
    constexpr BootLun first = {.targetWwpn = FIRST_TARGET, .targetDid = 0x0A0BEF, .lun = 0x11};
    constexpr BootLun last = {.targetWwpn = LAST_TARGET, .targetDid = 0x0C0DE4, .lun = 0xFE};
    for (const int round : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        const auto isOn = [&](int pattern) { return pattern >> round & 1; };
        RM_BOOT_PARAMS_X86 x86{};
        // A row contains the name of a setting in Java, the value that the test writes, and a reference to a member of
        // `x86`. Later, RM_GetBootParamsX86() reads the value back into this member.
        const ExpectedSettings rows = {
            {"adapterBootEnabled", isOn(0b001), x86.AdapterBootEnabled},
            {"bootFromSanEnabled", isOn(0b010), x86.BootFromSanEnabled},
            {"autoBootSectorEnabled", isOn(0b011), x86.AutoBootSectorEnabled},
            {"edd30Enabled", isOn(0b100), x86.Edd30Enabled},
            {"envVarEnabled", isOn(0b101), x86.EnvVarEnabled},
            {"spinupDelayEnabled", isOn(0b110), x86.SpinupDelayEnabled},
            {"startUnitCommandEnabled", isOn(0b111), x86.StartUnitCommandEnabled},
            {"linkSpeed", 8, x86.LinkSpeed},
            {"topology", 1, x86.Topology},
            {"autoScan", 2, x86.AutoScan},
            {"plogiRetryTimer", 3, x86.PlogiRetryTimer},
            {"defaultAlpa", 0xE8, x86.DefaultAlpa},
        };
        const Java params = createParams(rows);
        setDevice(params, FIRST_DEVICE, first);
        setDevice(params, LAST_DEVICE, last);
        ASSERT_EQ(writeParams(params, X86), RM_STATUS_OK);

        // The management API and the native must read what was written.
        ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, name, &x86), RM_STATUS_OK);
        const Java reported = readParams(X86);
        expectStored(reported, rows);
        const RM_BOOT_DEVICE_X86& stored = x86.BootDevices[LAST_DEVICE];
        EXPECT_EQ((JavaList{stored.TargetWwpn, stored.TargetDid, stored.Lun}),
                  (JavaList{last.targetWwpn, last.targetDid, last.lun}));
        EXPECT_EQ(reported["bootDevices"][FIRST_DEVICE].lastArguments("setBootDeviceParamsX86"),
                  (JavaList{first.targetWwpn, first.targetDid, first.lun}));
    }

    EXPECT_EQ(isConfigured(X86), true);
    EXPECT_EQ(isConfigured(OPEN_BOOT), false);
}

TEST_F(Boot, WritesAndReadsEfiSettings)
{
    name = olderPort;  // newer adapters do not have all of these settings

    // Before the port is configured, Java receives the default value of maxLunsPerTarget.
    constexpr int DEFAULT_MAX_LUNS = 256;
    const Java unconfigured = readParams(EFI)["maxLunsPerTarget"];
    EXPECT_EQ(unconfigured["value"], DEFAULT_MAX_LUNS);
    EXPECT_EQ(unconfigured["defaultValue"], DEFAULT_MAX_LUNS);

    // Write the settings twice. Only the setting bootFromSanEnabled changes, so the test fails if a native confuses it
    // with the setting adapterBootEnabled.
    constexpr BootLun last = {.targetWwpn = LAST_TARGET, .targetDid = 0x0102E0, .lun = 0x01FF};
    for (const int round : {0, 1}) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        RM_BOOT_PARAMS_EFI efi{};
        // A row contains the name of a setting in Java, the value that the test writes, and a reference to a member of
        // `efi`. Later, RM_GetBootParamsEFI() reads the value back into this member.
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
        setDevice(params, LAST_DEVICE, last);
        ASSERT_EQ(writeParams(params, EFI), RM_STATUS_OK);

        // The management API and both versions of the native must read what was written.
        ASSERT_EQ(RM_GetBootParamsEFI(LOCAL_HOST, name, &efi), RM_STATUS_OK);
        efi.MaxLunsPerTarget.Default = DEFAULT_MAX_LUNS;  // the natives always report this default
        for (const Java& reported : {readParams(EFI), readNvmeBootParams()}) {
            expectStored(reported, rows);
            EXPECT_EQ(reported["bootDevices"][LAST_DEVICE].lastArguments("setBootDeviceParamsEfi"),
                      (JavaList{last.targetWwpn, last.targetDid, last.lun}));
        }
        const RM_BOOT_DEVICE_EFI& stored = efi.BootDevices[LAST_DEVICE];
        EXPECT_EQ((JavaList{stored.TargetWwpn, stored.TargetDid, stored.reserved, stored.Lun}),
                  (JavaList{last.targetWwpn, last.targetDid, 0, last.lun}));
    }
}

TEST_F(Boot, NewerAdaptersCanBootFromLunThatFabricAssigns)
{
    // FABL stands for "fabric-assigned boot LUN".
    const Java params = readParams(EFI);
    for (const int enabled : {1, 0}) {
        params["fablEnabled"].set("value", enabled);
        ASSERT_EQ(writeParams(params, EFI), RM_STATUS_OK);
        expectStored(readParams(EFI), {{"fablEnabled", enabled, readEfiAndNvmeParams().Efi.FABLEnabled}});
    }
}

TEST_F(Boot, WritesAndReadsOpenBootSettingsWithOneDevice)
{
    name = olderPort;  // newer adapters do not have all of these settings
    constexpr BootLun device = {.targetWwpn = FIRST_TARGET, .targetDid = 0x0A0BEF, .lun = 0x11};
    const std::vector<uint8_t> eightByteLun = {0xA1, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8};
    constexpr int TARGET_ID = 0x1170;

    // Write the settings twice. In each round, bootFromSanEnabled and sfsEnabled have different values.
    for (const int round : {0, 1}) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        const int isBootFromSanOn = round, isSfsOn = 1 - round;
        RM_BOOT_PARAMS_OB ob{};
        // A row contains the name of a setting in Java, the value that the test writes, and a reference to a member of
        // `ob`. Later, RM_GetBootParamsOB() reads the value back into this member.
        const ExpectedSettings rows = {
            {"adapterBootEnabled", 1, ob.AdapterBootEnabled},
            {"bootFromSanEnabled", isBootFromSanOn, ob.BootFromSanEnabled},
            {"sfsEnabled", isSfsOn, ob.SfsEnabled},
            {"linkSpeed", 8, ob.LinkSpeed},
            {"topology", 1, ob.Topology},
            {"defaultAlpa", 0xE4, ob.DefaultAlpa},
            {"plogiRetryTimer", 2, ob.PlogiRetryTimer},
        };
        const Java params = createParams(rows).set("bootDevices", JavaList{createObject("BootDeviceParams")});
        setDevice(params, FIRST_DEVICE, device);
        params["bootDevices"][FIRST_DEVICE].set("eightByteLun", eightByteLun);
        params["bootDevices"][FIRST_DEVICE].set("targetId", 0x10000 + TARGET_ID);  // only 16 bits are stored
        ASSERT_EQ(writeParams(params, OPEN_BOOT), RM_STATUS_OK);

        // The management API and the native must read what was written.
        ASSERT_EQ(RM_GetBootParamsOB(LOCAL_HOST, name, &ob), RM_STATUS_OK);
        const std::vector<uint8_t> storedLun(std::begin(ob.EightByteLun), std::end(ob.EightByteLun));
        EXPECT_EQ((JavaList{ob.TargetWwpn, ob.TargetDid, ob.Lun, storedLun, ob.TargetId}),
                  (JavaList{device.targetWwpn, device.targetDid, device.lun, eightByteLun, TARGET_ID}));
        const Java reported = readParams(OPEN_BOOT);
        expectStored(reported, rows);
        EXPECT_EQ(reported["bootDevices"][FIRST_DEVICE].lastArguments("setBootDeviceParamsOpenBoot"),
                  (JavaList{device.targetWwpn, device.targetDid, device.lun, eightByteLun, TARGET_ID}));
        EXPECT_EQ(reported["bootDevices"][1].lastArguments("setBootDeviceParamsOpenBoot"), nullptr)
            << "OpenBoot has only one boot device";
    }
}

TEST_F(Boot, UnknownKindOfBootSettingsCausesNoAdapterAccess)
{
    // The read succeeds. Java receives zeros for the settings that all kinds have, such as the link speed. It receives
    // no values for other settings.
    constexpr int UNKNOWN_KIND = 3;
    const Java reported = readParams(UNKNOWN_KIND);
    EXPECT_EQ(reported["linkSpeed"].lastArguments("setBootParam"), (JavaList{0, 0, 0, 0}));
    EXPECT_EQ(reported["defaultAlpa"].lastArguments("setBootParam"), nullptr);
    EXPECT_EQ(reported.lastArguments("setConfigured"), nullptr);

    EXPECT_EQ(writeParams(reported, UNKNOWN_KIND), RM_STATUS_OK);
    EXPECT_EQ(isConfigured(UNKNOWN_KIND), false);

    constexpr int ANY_BOARD = -1;
    EXPECT_EQ(sim::callCount(ANY_BOARD), 0u) << "no command must have been sent";
}

TEST_F(Boot, EnablesAndDisablesBootBios)
{
    for (const bool enable : {false, true}) {
        SCOPED_TRACE(enable ? "enable" : "disable");
        // testWriteFailures() lets each call into Java and to the adapter fail in turn. The EFI settings also contain
        // the state of the boot BIOS.
        const auto setOppositeState = [&] { RM_SetBootBiosState(LOCAL_HOST, name, !enable); };
        const auto write = [&] { return callNative("JniSetBootBiosState", JavaList{LOCAL_HOST, name, enable}); };
        const auto isDone = [&] { return readEfiAndNvmeParams().Efi.AdapterBootEnabled.Value == enable; };
        sim::testWriteFailures({.prepare = setOppositeState, .write = write, .isDone = isDone});
    }
}

TEST_F(Boot, EnablesAndDisablesNetworkBoot)
{
    constexpr int DISABLE = 0, ENABLE = 1;
    const sim::TestAgent& agent = resetConvergedAgent("jni-boot=10.94.0.2");
    const auto setNetworkBoot = [&](int enable, const Java& method) {
        return callNative("JniSetNetbootParams", {agent.host(), SECOND_NIC, enable, method});
    };
    // Returns the state and the boot method that the remote adapter has stored.
    const auto readNetworkBoot = [&] {
        const std::string property = "property Bandcore1/NICPhysicalHBA1/NetworkBootConfiguration/NetworkBoot";
        return agent.query(property + "State") + " " + agent.query(property + "Method");
    };

    // The agent refuses the request, and testRequestFailures() returns what the agent has received. The request must
    // contain both arguments, and the settings must not change.
    constexpr int OTHER_NUMBER = 2;  // the native must send this number unchanged, and not as a 1
    const std::string request = sim::testRequestFailures(agent, opcodes::SET_NETWORK_BOOT,
                                                         [&] { return setNetworkBoot(OTHER_NUMBER, "iBFT"); });
    EXPECT_THAT(formatHex(request), testing::HasSubstr("00000002" + formatHex("iBFT") + "00"));
    EXPECT_EQ(readNetworkBoot(), "Enabled PXE");

    // Disable booting. The name of the boot method has no effect.
    EXPECT_EQ(setNetworkBoot(DISABLE, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(readNetworkBoot(), "Disabled PXE");

    // Enable booting. Now the native needs the name of a boot method that exists.
    EXPECT_NE(setNetworkBoot(ENABLE, "Tape"), RM_STATUS_OK);
    EXPECT_EQ(setNetworkBoot(ENABLE, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(readNetworkBoot(), "Enabled iBFT");

    // Disable booting. The name of the boot method can also be null.
    EXPECT_EQ(setNetworkBoot(DISABLE, nullptr), RM_STATUS_OK);
    EXPECT_EQ(readNetworkBoot(), "Disabled iBFT");
}
