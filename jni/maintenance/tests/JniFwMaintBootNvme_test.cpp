// CTest runs this file on a simulated host.
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/JavaWrites.h"

using NvmeBoot = Boot;

TEST_F(NvmeBoot, KeepsNvmeFieldsThatJavaDoesNotHave)
{
    // writeNvmeDevices() stores two boot devices, and returns the whole record. Read all settings with the native, and
    // write them again without a change. All fields must remain the same.
    const RM_BOOT_PARAMS_EFI_V2 expected = writeNvmeDevices();
    const Java params = readNvmeBootParams(), last = params["nvmeBootDevices"][LAST_DEVICE];
    constexpr bool IS_ENABLED = true, IS_ENABLED_BY_DEFAULT = false;
    EXPECT_EQ(params["nvmeBfsEnabled"].lastArguments("setBootParamBoolean"),
              (JavaList{IS_ENABLED, IS_ENABLED_BY_DEFAULT}));
    // Java receives the WWPN and the WWNN of the target, the number of the namespace, and the name of the subsystem.
    constexpr HBA_NAME WWPN = LAST_TARGET, WWNN = FIRST_TARGET;  // writeNvmeDevices() has stored these names
    EXPECT_EQ(last.lastArguments("setNVMeBootDeviceParams"), (JavaList{WWPN, WWNN, 23, "nqn.last_one"}));
    ASSERT_EQ(writeNvme(params), RM_STATUS_OK);
    EXPECT_TRUE(haveSameBytes(readEfiAndNvmeParams(), expected));

    // The name of a subsystem is refused if it does not fit into its field together with a terminating NUL.
    last.set("subsysNQNString", std::string(sizeof EFI_NVME_BOOT_DEVICE::SubNQN, 'x'));
    EXPECT_EQ(writeNvme(params), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_TRUE(haveSameBytes(readEfiAndNvmeParams(), expected));

    // Change one value of the address of a device. The native must then clear NVME_DeviceId and UUID, which belong to
    // the old address, and keep everything else.
    const std::pair<const char*, Java> changes[] = {
        {"nvmeWwpn", WWNN}, {"nvmeWwnn", WWPN}, {"nameSpaceID", 1}, {"subsysNQNString", "nqn.last"}};
    for (const auto& [value, newValue] : changes) {
        SCOPED_TRACE(value);
        writeNvmeDevices();
        const Java edited = readNvmeBootParams();
        edited["nvmeBootDevices"][LAST_DEVICE].set(value, newValue);
        ASSERT_EQ(writeNvme(edited), RM_STATUS_OK);
        EXPECT_EQ(readNvmeBootParams()["nvmeBootDevices"][LAST_DEVICE][value], newValue);

        const EFI_NVME_STRUCT stored = readEfiAndNvmeParams().Nvme;
        const EFI_NVME_BOOT_DEVICE& changed = stored.BootDevices[LAST_DEVICE];
        EXPECT_EQ(uint32_t(changed.NVME_DeviceId), 0u);
        EXPECT_EQ(changed.UUID[0], 0);
        EXPECT_STREQ(changed.HostNQN, "nqn.other");
        EXPECT_TRUE(haveSameBytes(stored.BootDevices[FIRST_DEVICE], expected.Nvme.BootDevices[FIRST_DEVICE]))
            << "the other device must not change";
    }
}

TEST_F(NvmeBoot, WritesSettingsToAdapterWithoutNvme)
{
    // The native must store the other settings, and leave out the NVMe settings.
    name = olderPort;  // its adapter does not support NVMe
    const Java params = readNvmeBootParams();
    EXPECT_EQ(params["nvmeBfsEnabled"]["value"], false);
    params["plogiRetryTimer"].set("value", 2);
    ASSERT_EQ(writeNvme(params), RM_STATUS_OK);
    const RM_BOOT_PARAMS_EFI_V2 stored = readEfiAndNvmeParams();
    EXPECT_EQ(stored.Efi.PlogiRetryTimer.Value, 2);
    EXPECT_EQ(int(stored.Nvme.NVME_Enable), int(BOOT_NOT_APPLICABLE));
}

TEST_F(NvmeBoot, FailedChangeIsReportedAndCanBeRepeated)
{
    // Disable booting from NVMe. All other NVMe settings must stay the same.
    EFI_NVME_STRUCT expected = writeNvmeDevices().Nvme;
    expected.NVME_Enable = 0;
    const Java params = readNvmeBootParams();
    params["nvmeBfsEnabled"].set("value", false);
    // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails. `isDone`
    // returns whether the change was made.
    const auto restoreDevices = [&] {
        simulatedAdapters().restoreInitialState();
        writeNvmeDevices();
    };
    sim::testWriteFailures({.prepare = restoreDevices,
                            .write = [&] { return writeNvme(params); },
                            .isDone = [&] { return haveSameBytes(readEfiAndNvmeParams().Nvme, expected); }});
}
