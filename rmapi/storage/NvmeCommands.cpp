// Functions that would send NVMe commands to a controller. They are not supported on this platform.
#include <algorithm>
#include <cstring>
#include <span>

#include "common/HexText.h"
#include "common/LetterCase.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/storage/Nvme.h"

// Finds the id of an NVMe controller in the list of subsystems. At present, the function always fails, because
// RIZ_GetNVMeSubsystemList() is not supported.
RM_STATUS RIZ_GetCtrlID(HBA_NAME port, uint64_t ignored, HBA_NAME target, const char* nqn, uint16_t* controllerId)
{
    constexpr uint32_t FIRST_CAPACITY = 16;
    RM_STATUS status = RM_STATUS_OK;
    const auto list =
        readEntryList(&RM_NvmeSubsystemList::count, FIRST_CAPACITY, status, [&](RM_NvmeSubsystemList* buffer) {
            buffer->version = 1;
            // The meaning of the numbers 2 and 1 is not known. RIZ_GetNVMeSubsystemList() ignores all its arguments.
            const RM_STATUS failed = RIZ_GetNVMeSubsystemList(port, ignored, target, buffer, 2, 1);
            if (failed)
                trace(TRACE_DETAIL, "[RIZ_GetCtrlID]: RIZ_GetNVMeSubsystemList (discovered) failed. Status=%d", failed);
            return failed;
        });
    if (!list)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (status != RM_STATUS_OK)
        return status;

    const std::span<const RM_NvmeSubsystemEntry> entries(list->entries, list->count);
    const auto entry = std::find_if(entries.begin(), entries.end(), [&](const RM_NvmeSubsystemEntry& candidate) {
        return strncmp(candidate.nqn, nqn, strlen(nqn)) == 0 && candidate.targetPort == target;
    });
    if (entry == entries.end()) {
        trace(TRACE_DETAIL, "[RIZ_GetCtrlID]: ERROR: Subsystem not found. subsystem NQN=%s, WWPN=%s", nqn,
              upperCase(formatWwn(target)).c_str());
        return RM_STATUS_ERROR_NVME_NO_SUBSYSTEM;
    }
    *controllerId = entry->controllerId;
    return RM_STATUS_OK;
}

RM_STATUS RIZ_SetNVMeSubsystemTable(HBA_NAME, uint8_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNVMeSubsystemList(HBA_NAME, uint64_t, HBA_NAME, RM_NvmeSubsystemList*, uint8_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeControllerList(HBA_NAME, uint64_t, uint64_t, uint64_t, uint32_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeNamespaceList(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeNamespaceAttributes(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint32_t, uint64_t,
                                         uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeFeatures(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeControllerAttributes(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_CreateNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_DeleteNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_AttachNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint64_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_DetachNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint64_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeLogPage(HBA_NAME, uint64_t, uint64_t, uint64_t, uint8_t, uint16_t, uint64_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetNvmeSubsystemNsMapping(HBA_NAME, uint64_t, uint64_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SendNvmeAdminCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SendNvmeIdentifyCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SendNvmeGetFeatureCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t, uint16_t,
                                    uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SendNvmeNSAttachmentCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SendNvmeGetLogPageCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint8_t, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SendNvmeNSManagementCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
