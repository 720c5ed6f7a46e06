// CTest runs this file on a simulated host.
#include "jni/maintenance/tests/BootTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

class BootFailures : public Boot {
protected:
    // Reads the setting that the test changes. Uses the management API, and not a native.
    int readPlogiRetryTimer(int kind) const
    {
        RM_BOOT_PARAMS_X86 x86{};
        RM_BOOT_PARAMS_EFI efi{};
        RM_BOOT_PARAMS_OB openBoot{};
        switch (kind) {
            case X86:
                RM_GetBootParamsX86(LOCAL_HOST, name, &x86);
                return x86.PlogiRetryTimer.Value;
            case EFI:
                RM_GetBootParamsEFI(LOCAL_HOST, name, &efi);
                return efi.PlogiRetryTimer.Value;
            default:
                RM_GetBootParamsOB(LOCAL_HOST, name, &openBoot);
                return openBoot.PlogiRetryTimer.Value;
        }
    }
};

}  // namespace

TEST_F(BootFailures, FailedChangeIsReportedAndCanBeRepeated)
{
    constexpr int NEW_VALUE = 2;
    const std::pair<const char*, BootKind> kinds[] = {{"X86", X86}, {"EFI", EFI}, {"OpenBoot", OPEN_BOOT}};
    for (const auto& [title, kind] : kinds) {
        SCOPED_TRACE(title);
        simulatedAdapters().restoreInitialState();
        const Java params = readParams(kind);
        params["plogiRetryTimer"].set("value", NEW_VALUE);
        // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails.
        // `isDone` returns whether the change was made.
        sim::testWriteFailures({.write = [&, kind = kind] { return writeParams(params, kind); },
                                .isDone = [&, kind = kind] { return readPlogiRetryTimer(kind) == NEW_VALUE; }});
    }
}
