// run: simhost
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/JavaWrites.h"

using NvmeBoot = Boot;

TEST_F(NvmeBoot, KeepsNvmeFieldsThatJavaDoesNotHave)
{
    constexpr size_t MAX_NQN_SIZE = 256;  // with its NUL

    // Settings that are written unchanged remain the same.
    RM_BOOT_PARAMS_EFI_V2 expected = writeNvmeDevices();
    const Java params = read(EFI, "JniGetBootParamsV2"), last = params["nvmeBootDevices"][7];
    EXPECT_EQ(params["nvmeBfsEnabled"].lastArguments("setBootParamBoolean"), (JavaList{true, false}));
    EXPECT_EQ(last.lastArguments("setNVMeBootDeviceParams"), (JavaList{LAST_TARGET, FIRST_TARGET, 23, "nqn.last_one"}));
    ASSERT_EQ(writeNvme(params), RM_STATUS_OK);
    EXPECT_TRUE(haveSameBytes(readNvmeParams(), expected));

    // A name that is too long is refused.
    last.set("subsysNQNString", std::string(MAX_NQN_SIZE, 'x'));
    EXPECT_EQ(writeNvme(params), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_TRUE(haveSameBytes(readNvmeParams(), expected));

    // If the address of a device changes, its device number and its UUID are cleared. The other device stays the same.
    const std::pair<const char*, Java> changes[] = {
        {"nvmeWwpn", FIRST_TARGET}, {"nvmeWwnn", LAST_TARGET}, {"nameSpaceID", 1}, {"subsysNQNString", "nqn.last"}};
    for (const auto& [value, newValue] : changes) {
        SCOPED_TRACE(value);
        writeNvmeDevices();
        const Java edited = read(EFI, "JniGetBootParamsV2");
        edited["nvmeBootDevices"][7].set(value, newValue);
        ASSERT_EQ(writeNvme(edited), RM_STATUS_OK);
        EXPECT_EQ(read(EFI, "JniGetBootParamsV2")["nvmeBootDevices"][7][value], newValue);
        const EFI_NVME_STRUCT stored = readNvmeParams().Nvme;
        EXPECT_TRUE(haveSameBytes(stored.BootDevices[0], expected.Nvme.BootDevices[0]));
        EXPECT_EQ(stored.BootDevices[7].NVME_DeviceId + stored.BootDevices[7].UUID[0], 0u);
        EXPECT_STREQ(stored.BootDevices[7].HostNQN, "nqn.other");
    }
}

TEST_F(NvmeBoot, WritesSettingsToAdapterWithoutNvme)
{
    name = olderPort;
    const Java params = read(EFI, "JniGetBootParamsV2");
    params["plogiRetryTimer"].set("value", 2);
    ASSERT_EQ(writeNvme(params), RM_STATUS_OK);
    const RM_BOOT_PARAMS_EFI_V2 stored = readNvmeParams();
    EXPECT_EQ(stored.Efi.PlogiRetryTimer.Value, 2);
    EXPECT_EQ(int(stored.Nvme.NVME_Enable), int(BOOT_NOT_APPLICABLE));
}

TEST_F(NvmeBoot, FailedChangeIsReportedAndCanBeRepeated)
{
    EFI_NVME_STRUCT expected = writeNvmeDevices().Nvme;
    expected.NVME_Enable = 0;
    const Java params = read(EFI, "JniGetBootParamsV2");
    params["nvmeBfsEnabled"].set("value", false);
    sim::testWriteFailures({.prepare = [&] { store().reset(), writeNvmeDevices(); },
                            .write = [&] { return writeNvme(params); },
                            .isDone = [&] { return haveSameBytes(readNvmeParams().Nvme, expected); }});
}
