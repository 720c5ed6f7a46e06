// Sample boot settings for tests. Nearly all fields have different values, so that a test fails if two
// fields are confused.
#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "RmBoot.h"
#include "common/HexText.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "simulation/testing/AdapterKinds.h"

// Builds filled boot records that tests can pass to the library or compare. The x86, OpenBoot and
// EFI samples start from the library's own initialization and then overwrite chosen fields, while
// the V2 sample wraps the EFI one and adds NVMe data. Records are returned by value, so a test can
// change its copy without affecting another test.
constexpr HBA_NAME LOCAL_HOST = {};
// The two names differ in all eight bytes, so even a partly copied name is noticed.
constexpr HBA_NAME TARGET_A = {{0x50, 1, 2, 3, 4, 5, 6, 7}}, TARGET_B = {{0x51, 9, 10, 11, 12, 13, 14, 15}};
constexpr int LOOP = 2, POINT_TO_POINT = 3;  // topologies

inline RM_BOOT_PARAMS_X86 sampleX86()
{
    RM_BOOT_PARAMS_X86 x86;
    // Must run before the assignments, since fields not set below keep the values from this call.
    BFS_InitBootStructX86(&x86);
    x86.Configured = 1;
    x86.BootFromSanEnabled.Value = x86.AutoBootSectorEnabled.Value = 1;
    x86.Edd30Enabled.Value = x86.StartUnitCommandEnabled.Value = 1;
    x86.LinkSpeed.Value = 8;
    x86.Topology.Value = 1;
    x86.AutoScan.Value = 2;
    x86.DefaultAlpa.Value = 0xE8;
    x86.PlogiRetryTimer.Value = 3;
    x86.BootDevices[0] = {.TargetWwpn = TARGET_A, .TargetDid = 0x0A0BEF, .Lun = 0x11};
    x86.BootDevices[7] = {.TargetWwpn = TARGET_B, .TargetDid = 0x0C0DE4, .Lun = 0xFE};
    return x86;
}

inline RM_BOOT_PARAMS_OB sampleOpenBoot()
{
    RM_BOOT_PARAMS_OB ob;
    BFS_InitBootStructOB(&ob);
    ob.Configured = 1;
    ob.BootFromSanEnabled.Value = ob.SfsEnabled.Value = 1;
    ob.LinkSpeed.Value = 4;
    ob.Topology.Value = 1;
    ob.DefaultAlpa.Value = 0xE4;
    ob.PlogiRetryTimer.Value = 2;
    ob.TargetWwpn = TARGET_A;
    ob.TargetDid = 0x0A0BEF;
    ob.Lun = 0x11;
    // The count 8 leaves out the terminating null of the literal. Copying bytes keeps A1 first on
    // hosts of either byte order.
    memcpy(ob.EightByteLun, "\xA1\xA2\xA3\xA4\xA5\xA6\xA7\xA8", 8);
    ob.TargetId = 0x1234;
    return ob;
}

inline RM_BOOT_PARAMS_EFI sampleEfi()
{
    RM_BOOT_PARAMS_EFI efi;
    BFS_InitBootStructEFI(&efi);
    efi.Configured = 1;
    efi.BootFromSanEnabled.Value = efi.DevicePathSelection.Value = efi.FABLEnabled.Value = 1;
    efi.LinkSpeed.Value = 4;
    efi.Topology.Value = LOOP;
    efi.BootTargetScan.Value = 4;
    efi.DefaultAlpa.Value = 0xE2;
    efi.MaxLunsPerTarget.Value = 0x321;
    efi.PlogiRetryTimer.Value = 1;
    efi.ResetDelayTimer.Value = 0x7B;
    // This LUN needs more than one byte: cut to 8 bits, 0x01FF would become 0xFF.
    efi.BootDevices[0] = {.TargetWwpn = TARGET_B, .TargetDid = 0x0102E0, .Lun = 0x01FF};
    // TargetDid is left out and becomes zero, so this entry names its target by WWPN alone.
    efi.BootDevices[7] = {.TargetWwpn = TARGET_A, .Lun = 0x22};
    return efi;
}

inline RM_BOOT_PARAMS_EFI_V2 sampleEfiV2()
{
    // The inner values are positional and depend on the member order of the NVMe record.
    RM_BOOT_PARAMS_EFI_V2 v2{.Efi = sampleEfi(), .Nvme = {{'N', 'V', 'M', 'E'}, 2, 1}};
    v2.Nvme.BootDevices[0] = {.NVME_WWPN = TARGET_A,
                              .NVME_WWNN = TARGET_B,
                              .NVME_DeviceId = 0x01020304,
                              .reserved = 0x0506,
                              .NameSpaceID = 7,
                              .HostNQN = "nqn.host",
                              .SubNQN = "nqn.2014-08.org:first",
                              .UUID = {8},
                              .reserved2 = 9};
    // The port and node names are swapped compared with entry 0, so mixing up entries or names
    // changes the result.
    v2.Nvme.BootDevices[7] = {.NVME_WWPN = TARGET_B,
                              .NVME_WWNN = TARGET_A,
                              .NVME_DeviceId = 0x11121314,
                              .reserved = 0x1516,
                              .NameSpaceID = 23,
                              .HostNQN = "nqn.other",
                              .SubNQN = "nqn.last_one",
                              .UUID = {24},
                              .reserved2 = 25};
    v2.Nvme.NvmeObjectRegionEndSig = 0xABCD;
    return v2;
}

// Returns the bytes of a record as hexadecimal digits. Tests compare records in this form.
template <typename Record>
std::string formatRecord(const Record& record)
{
    // The size includes padding, so records with equal fields can still give different text if
    // their padding differs.
    return hexText(&record, sizeof record);
}
