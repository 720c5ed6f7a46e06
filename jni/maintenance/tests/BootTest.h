// Fixture for tests of the natives for boot settings.
#pragma once

#include "RmBoot.h"
#include "simulation/testing/JavaTest.h"

enum BootKind { X86, EFI, OPEN_BOOT };
constexpr HBA_NAME FIRST_TARGET = {{0x50, 1, 2, 3, 4, 5, 6, 7}}, LAST_TARGET = {{0x51, 9, 10, 11, 12, 13, 14, 15}};
constexpr int FIRST_DEVICE = 0, LAST_DEVICE = 7;  // indexes of boot devices

// A LUN from which the host can boot
struct BootLun {
    HBA_NAME targetWwpn;
    int targetDid;  // the Fibre Channel address of the target
    int lun;
};

struct ExpectedSetting {
    const char* setting;         // its name in Java
    int value;                   // the value that the test writes
    const RM_BOOT_PARAM& entry;  // the member in the record of the management API
};
using ExpectedSettings = std::vector<ExpectedSetting>;

class Boot : public LoadedJavaTest {
protected:
    // Creates the Java object for all boot settings of a port, with the values of the rows.
    static Java createParams(const ExpectedSettings& rows)
    {
        const Java params = createObject("BootParams");
        for (const ExpectedSetting& row : rows)
            params[row.setting].set("value", row.value);
        return params;
    }
    static void setDevice(const Java& params, int index, const BootLun& device)
    {
        params["bootDevices"][index]
            .set("targetWwpn", device.targetWwpn)
            .set("targetDid", device.targetDid)
            .set("lun", device.lun);
    }

    Java writeParams(const Java& params, int kind) const
    {
        return callNative("JniSetBootParams", {LOCAL_HOST, name, params, kind});
    }
    Java readParams(int kind, const char* native = "JniGetBootParams") const
    {
        const Java params = createObject("BootParams");
        EXPECT_EQ(callNative(native, {LOCAL_HOST, name, params, kind}), RM_STATUS_OK);
        return params;
    }
    Java isConfigured(int kind) const { return callNative("JniIsBootTypeConfigured", {LOCAL_HOST, name, kind}); }

    // Checks that each setting has the value of its row, in the Java object `params` and in `entry`. The management API
    // has filled `entry`.
    static void expectStored(const Java& params, const ExpectedSettings& rows)
    {
        EXPECT_EQ(params["configured"], true);
        for (const auto& [setting, value, entry] : rows) {
            SCOPED_TRACE(setting);
            const Java holder = params[setting];
            EXPECT_EQ(entry.Value, value);
            if (std::string_view(setting).ends_with("Enabled"))
                EXPECT_EQ(holder.lastArguments("setBootParamBoolean"), (JavaList{value, entry.Default}));
            else
                EXPECT_EQ(holder.lastArguments("setBootParam"), (JavaList{value, entry.Default, entry.Max, entry.Min}));
        }
    }

    // ---- NVMe

    // Writes two NVMe devices with the management API. All fields have a value, also those that the Java object does
    // not contain. Returns the stored record.
    RM_BOOT_PARAMS_EFI_V2 writeNvmeDevices() const
    {
        RM_BOOT_PARAMS_EFI_V2 v2 = readEfiAndNvmeParams();
        v2.Nvme = {.signature = {'N', 'V', 'M', 'E'}, .version = 2, .NVME_Enable = 1};
        v2.Nvme.BootDevices[FIRST_DEVICE] = {.NVME_WWPN = FIRST_TARGET,
                                             .NVME_WWNN = LAST_TARGET,
                                             .NVME_DeviceId = 0x01020304,
                                             .reserved = 0x0506,
                                             .NameSpaceID = 7,
                                             .HostNQN = "nqn.host",
                                             .SubNQN = "nqn.2014-08.org:first",
                                             .UUID = {8},
                                             .reserved2 = 9};
        v2.Nvme.BootDevices[LAST_DEVICE] = {.NVME_WWPN = LAST_TARGET,
                                            .NVME_WWNN = FIRST_TARGET,
                                            .NVME_DeviceId = 0x11121314,
                                            .reserved = 0x1516,
                                            .NameSpaceID = 23,
                                            .HostNQN = "nqn.other",
                                            .SubNQN = "nqn.last_one",
                                            .UUID = {24},
                                            .reserved2 = 25};
        v2.Nvme.NvmeObjectRegionEndSig = 0xABCD;
        v2.Efi.MaxLunsPerTarget.Value = 256;
        v2.Efi.BootDevices[LAST_DEVICE] = {.TargetWwpn = FIRST_TARGET, .Lun = 0x22};
        EXPECT_EQ(RM_SetBootParamsEFI_V2(LOCAL_HOST, name, &v2), RM_STATUS_OK);
        return readEfiAndNvmeParams();
    }
    RM_BOOT_PARAMS_EFI_V2 readEfiAndNvmeParams() const
    {
        RM_BOOT_PARAMS_EFI_V2 v2{};
        EXPECT_EQ(RM_GetBootParamsEFI_V2(LOCAL_HOST, name, &v2), RM_STATUS_OK);
        return v2;
    }
    Java readNvmeBootParams() const { return readParams(EFI, "JniGetBootParamsV2"); }
    Java writeNvme(const Java& params) const
    {
        constexpr int UNUSED = 0;
        return callNative("JniSetBootParamsV2", {LOCAL_HOST, name, params, UNUSED});
    }

    const HBA_NAME olderPort = wwpnOf(port(PELLIX));  // newer adapters lack some settings
    HBA_NAME name = wwpnOf(port(ZEVUDE));             // the port that all functions above use
};

bool haveSameBytes(const auto& one, const auto& other)
{
    return memcmp(&one, &other, sizeof one) == 0;
}
