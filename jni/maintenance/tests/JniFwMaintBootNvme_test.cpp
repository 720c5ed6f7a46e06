// run: simhost
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/JavaWrites.h"

using NvmeBoot = Boot;

TEST_F(NvmeBoot, WhatTheFrontEndDoesNotCarryOfNvmeStays)
{
    RM_BOOT_PARAMS_EFI_V2 expected = writeNvmeDevices();
    const Java params = read(EFI, "JniGetBootParamsV2"), last = params["nvmeBootDevices"][7];
    EXPECT_EQ(params["nvmeBfsEnabled"].lastArguments("setBootParamBoolean"), (JavaList{true, false}));
    EXPECT_EQ(last.lastArguments("setNVMeBootDeviceParams"), (JavaList{LAST, FIRST, 23, "nqn.last_one"}));
    ASSERT_EQ(writeNvme(params), 0);
    EXPECT_TRUE(haveSameBytes(readNvmeParams(), expected));

    last.set("subsysNQNString", std::string(256, 'x'));
    EXPECT_EQ(writeNvme(params), 21);
    EXPECT_TRUE(haveSameBytes(readNvmeParams(), expected));

    const std::pair<const char*, Java> changes[] = {
        {"nvmeWwpn", FIRST}, {"nvmeWwnn", LAST}, {"nameSpaceID", 1}, {"subsysNQNString", "nqn.last"}};
    for (const auto& [value, changed] : changes) {
        SCOPED_TRACE(value);
        writeNvmeDevices();
        const Java edited = read(EFI, "JniGetBootParamsV2");
        edited["nvmeBootDevices"][7].set(value, changed);
        ASSERT_EQ(writeNvme(edited), 0);
        EXPECT_EQ(read(EFI, "JniGetBootParamsV2")["nvmeBootDevices"][7][value], changed);
        const EFI_NVME_STRUCT held = readNvmeParams().Nvme;
        EXPECT_TRUE(haveSameBytes(held.BootDevices[0], expected.Nvme.BootDevices[0]));
        EXPECT_EQ(held.BootDevices[7].NVME_DeviceId + held.BootDevices[7].UUID[0], 0u);
        EXPECT_STREQ(held.BootDevices[7].HostNQN, "nqn.other");
    }
}

TEST_F(NvmeBoot, AnAdapterWithoutNvmeTakesWhatWasRead)
{
    name = loopPort;
    const Java params = read(EFI, "JniGetBootParamsV2");
    params["plogiRetryTimer"].set("value", 2);
    ASSERT_EQ(writeNvme(params), 0);
    const RM_BOOT_PARAMS_EFI_V2 held = readNvmeParams();
    EXPECT_EQ(held.Efi.PlogiRetryTimer.Value, 2);
    EXPECT_EQ(int(held.Nvme.NVME_Enable), int(BOOT_NOT_APPLICABLE));
}

TEST_F(NvmeBoot, WhateverFails)
{
    EFI_NVME_STRUCT expected = writeNvmeDevices().Nvme;
    expected.NVME_Enable = 0;
    const Java params = read(EFI, "JniGetBootParamsV2");
    params["nvmeBfsEnabled"].set("value", false);
    sim::testWriteFailures({.prepare = [&] { store().reset(), writeNvmeDevices(); },
                            .write = [&] { return writeNvme(params); },
                            .isDone = [&] { return haveSameBytes(readNvmeParams().Nvme, expected); }});
}
