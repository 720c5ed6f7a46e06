// run: simhost
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/JavaWrites.h"

using BootFailures = Boot;

TEST_F(BootFailures, FailedChangeIsReportedAndCanBeRepeated)
{
    for (const int kind : {X86, EFI, OPEN_BOOT}) {
        SCOPED_TRACE(kind);
        store().reset();
        const Java params = read(kind);
        params["plogiRetryTimer"].set("value", 2);
        const auto readTimer = [&] {
            RM_BOOT_PARAMS_X86 x86{};
            RM_BOOT_PARAMS_EFI efi{};
            RM_BOOT_PARAMS_OB ob{};
            if (kind == X86)
                return RM_GetBootParamsX86(LOCAL_HOST, name, &x86), x86.PlogiRetryTimer.Value;
            if (kind == EFI)
                return RM_GetBootParamsEFI(LOCAL_HOST, name, &efi), efi.PlogiRetryTimer.Value;
            return RM_GetBootParamsOB(LOCAL_HOST, name, &ob), ob.PlogiRetryTimer.Value;
        };
        sim::testWriteFailures(
            {.write = [&] { return write(params, kind); }, .isDone = [&] { return readTimer() == 2; }});
    }
}
