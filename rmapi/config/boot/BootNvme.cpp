// NVMe boot devices for EFI. The adapter stores them in an object in its flash.
#include <cstring>

#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/BootFromSan.h"

const char gSigEfiNvmeSruct[5] = "NVME";

RM_STATUS BFS_WriteEfiNvmeStruct(int board, const EFI_NVME_STRUCT* object)
{
    constexpr int COMMIT = 1;
    printEntry(" Board=%u, pEfiNvmeParams=%p", board, object);
    int written = 0;
    const RM_STATUS status = SLI_CFG_WriteObject(board, NVME_BOOT_OBJECT, object, sizeof *object, &written, COMMIT);
    // An activation is no failure. It only says when the new object takes effect.
    return isActivation(status) ? RM_STATUS_OK : status;
}

// Removes all NVMe boot devices from the adapter: replaces the object that contains them by an object without devices.
RM_STATUS BFS_InitNVMeBootParamsEFI(int board)
{
    printEntry(" Board=%u", board);
    EFI_NVME_STRUCT empty{};
    memcpy(empty.signature, gSigEfiNvmeSruct, sizeof empty.signature);
    const RM_STATUS status = BFS_WriteEfiNvmeStruct(board, &empty);
    // This message names a function that does not exist. It remains so, because scripts may search the log for it.
    if (isTracing(TRACE_ADAPTER))
        rm_fprintf(LogFp, "[BFS_InitNVMeBootParamsEFI]: BFS_WriteNVMeBootParamsEFI Board %d Status %d\n", board,
                   status);
    return status;
}

// Returns RM_STATUS_OK if the adapter has the object with the NVMe boot devices, and OBJECT_NOT_FOUND if not.
static RM_STATUS checkNvmeBootDeviceListExists(int board)
{
    uint32_t size = 0;
    return SLI_CFG_GetObjectSize(board, NVME_BOOT_OBJECT, &size);
}

// Creates the object for NVMe boot devices, without any devices. Another process can do the same while this function
// waits for the semaphore.
static RM_STATUS createEmptyNvmeBootDeviceList(int board)
{
    const PortLock lock(board, "BFS_ReadEfiNvmeStruct");  // the caller, whose name appears in the log
    if (!lock)
        return lock.status();
    if (const RM_STATUS status = checkNvmeBootDeviceListExists(board); status != OBJECT_NOT_FOUND)
        return status;
    if (const RM_STATUS failed = BFS_InitNVMeBootParamsEFI(board))
        return failed;
    return checkNvmeBootDeviceListExists(board);  // fails if the adapter has not stored the new object
}

RM_STATUS BFS_ReadEfiNvmeStruct(int board, EFI_NVME_STRUCT* object)
{
    printEntry(" \n Board=%u, pEfiNvmeParams=%p", board, object);
    *object = {};
    RM_STATUS status = checkNvmeBootDeviceListExists(board);
    // The adapter does not have a list of NVMe boot devices yet. So create an empty list, which is then read below.
    if (status == OBJECT_NOT_FOUND)
        status = createEmptyNvmeBootDeviceList(board);
    if (status != RM_STATUS_OK)
        return status;
    uint32_t bytesRead = 0;
    return SLI_CFG_ReadObject(board, NVME_BOOT_OBJECT, object, sizeof *object, &bytesRead);
}

// Copies the boot devices, and converts their names between the byte orders of the adapter and of RmBoot.h.
static RM_STATUS copyDevicesAndConvertByteOrderOfWwns(const EFI_NVME_STRUCT& from, EFI_NVME_STRUCT& to)
{
    to = from;
    if (gHostEndian != 0)  // a big-endian host
        return RM_STATUS_OK;
    for (EFI_NVME_BOOT_DEVICE& device : to.BootDevices) {
        BFS_SwapLEWwpnParam(&device.NVME_WWPN, &device.NVME_WWPN);
        BFS_SwapLEWwpnParam(&device.NVME_WWNN, &device.NVME_WWNN);
    }
    return RM_STATUS_OK;
}

// Converts the object of the adapter into the record of RmBoot.h. They differ in the byte order of the port names.
RM_STATUS BFS_UpdateBootStructEFI(int board, const EFI_NVME_STRUCT* object, EFI_NVME_STRUCT* params)
{
    printEntry(" \n Board=%u, pSrcNvmeStruct=%p, pDstNvmeStruct=%p", board, object, params);
    return copyDevicesAndConvertByteOrderOfWwns(*object, *params);
}

// Converts the record of RmBoot.h into the object of the adapter. They differ in the byte order of the port names.
RM_STATUS BFS_BuildEfiNvmeStruct(int board, const EFI_NVME_STRUCT* params, EFI_NVME_STRUCT* object)
{
    printEntry(" \n Board=%u, pSrcNvmeStruct=%p, pDstNvmeStruct=%p", board, params, object);
    return copyDevicesAndConvertByteOrderOfWwns(*params, *object);
}
