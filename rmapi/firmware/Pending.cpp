// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/Images.h"
#include "rmapi/firmware/LoadList.h"
#include "rmapi/firmware/Wakeup.h"

#define WEAK __attribute__((weak))

// Images.h
WEAK uint32_t GetImageType(FILE*)
{
    return 0;
}
WEAK uint32_t GetAbsImageType(FILE*, uint8_t*)
{
    return 0;
}
WEAK int GetFileChecksumType(const char*)
{
    return 0;
}
WEAK uint32_t ValidateFileChecksum(FILE*, unsigned)
{
    return 0;
}
WEAK uint32_t ValidateChecksum(const uint32_t*, const uint32_t*)
{
    return 0;
}
WEAK uint32_t ReadPRGImageHeader(FILE*, uint8_t*)
{
    return 0;
}
WEAK int GetProgramTypeString(const uint32_t*, char*)
{
    return 0;
}
WEAK int GetVersionString(const uint8_t*, char*)
{
    return 0;
}
WEAK void ShowEncodedRevHelper(const uint32_t*, char*) {}
WEAK void ShowEncodedRev(const uint32_t*, char*, int) {}
WEAK void show_encoded_rev1(const uint8_t*, char*) {}
WEAK int GetProgramDescription(int, short, LoadListEntry*)
{
    return 0;
}
WEAK void SwapBytes(const uint8_t*, uint8_t*, unsigned short) {}
WEAK void setOnline(int) {}

// LoadList.h
WEAK uint32_t ReadFlashLoadList(int, LoadList*)
{
    return 0;
}
WEAK uint32_t ReadRamLoadList(int, LoadList*)
{
    return 0;
}
WEAK uint32_t GetNextFlashEntry(int, LoadListEntry*, uint32_t*)
{
    return 0;
}
WEAK uint32_t GetNextRamEntry(int, LoadListEntry*, uint32_t*)
{
    return 0;
}

// Wakeup.h
WEAK uint32_t ReadWakeupParms(int, RM_WAKEUP_PARAMS*)
{
    return 0;
}
WEAK uint32_t IsWakeupImage(int, const ProgramId*)
{
    return 0;
}
WEAK uint32_t UpdateWakeupParms(int, const ProgramId*)
{
    return 0;
}
WEAK uint32_t UpdateTempWakeupParms(int, const ProgramId*, RM_WAKEUP_PARAMS*)
{
    return 0;
}
WEAK uint32_t UpdateAbsWakeupParms(int, const RM_WAKEUP_PARAMS*)
{
    return 0;
}
WEAK uint32_t BuildWakeupParms(int, FILE*, Aif_header*, RM_WAKEUP_PARAMS*)
{
    return 0;
}
WEAK uint32_t processLoadExpRom(int, RM_WAKEUP_PARAMS*, int)
{
    return 0;
}
WEAK uint32_t DisableBootBios(int)
{
    return 0;
}
WEAK int IsBootBiosEnabled(int, BootBiosState*)
{
    return 0;
}
WEAK int IsBootBiosEnabled2Mb(int, BootBiosState*)
{
    return 0;
}
WEAK RM_STATUS IsSecureFwEnabled(int, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK uint32_t DumpConfigurationData(int, void*, uint16_t, uint32_t, uint16_t, uint32_t*)
{
    return 0;
}
WEAK uint32_t DumpConfigurationData4(int, void*, uint16_t, uint32_t, uint16_t, uint32_t*)
{
    return 0;
}
WEAK uint32_t LoadConfigImage(int, const char*, uint16_t)
{
    return 0;
}
WEAK uint32_t ReadNvramParams(int, void*)
{
    return 0;
}
WEAK uint32_t ReadNvramParamsSLI4(int, void*)
{
    return 0;
}
WEAK uint32_t InitializeRegion(int, uint16_t, uint32_t)
{
    return 0;
}
WEAK uint32_t CleanupRegionConfig(int)
{
    return 0;
}

// Download.h
WEAK RM_STATUS RMDL_ResetHBA(const HBA_NAME*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RMDL_Reset(const RMDL_ResetRequest*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
