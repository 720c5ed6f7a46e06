#include "rmapi/storage/Luns.h"

#include <optional>
#include <string>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/attributes/AttributeSources.h"

// ---- Attributes of a LUN

namespace {

// The first byte of the INQUIRY data contains the type of the device in these bits.
constexpr uint8_t DEVICE_TYPE_MASK = 0x1F;
constexpr uint8_t DEVICE_TYPE_DISK = 0;

// The INQUIRY data, padded with zeros to the size of the attribute LunInquiryData.
struct InquiryData {
    uint8_t bytes[255];
};

// Makes the operating system search for new LUNs.
void rescanLuns()
{
    runTrustedScript({std::string(FRFC_SCRIPTS_DIR) + "/lun_scan", "all"});
}

// The first INQUIRY can fail because the LUN is new, and the operating system has not found it yet. So the function
// then rescans the LUNs and sends a second INQUIRY.
bool readInquiryDataWithRescan(const HBA_NAME& port, const HBA_NAME& target, uint64_t fcpLun, InquiryData& data)
{
    const auto sendInquiry = [&] {
        uint8_t sense[MAX_SENSE_SIZE] = {};
        data = {};
        return GetScsiInquiry(port, target, fcpLun, data.bytes, sizeof data, sense, sizeof sense) == RM_STATUS_OK;
    };
    if (sendInquiry())
        return true;
    rescanLuns();
    return sendInquiry();
}

bool readCapacity(const HBA_NAME& port, const HBA_NAME& target, uint64_t fcpLun, LunCapacity& capacity)
{
    const auto sendCommand = [&] {
        uint8_t sense[MAX_SENSE_SIZE] = {};
        capacity = {};
        return GetScsiReadCapacity(port, target, fcpLun, &capacity, sizeof capacity, sense, sizeof sense) ==
               RM_STATUS_OK;
    };
    return sendCommand() || sendCommand();  // after a reset, a target refuses the first command
}

// Returns the number of the last block. Returns nullopt if this number needs 64 bits and could not be read.
std::optional<uint64_t> getLastBlock(const LunCapacity& capacity)
{
    if (capacity.lastBlock != LAST_BLOCK_NEEDS_64_BITS)
        return loadBe<uint32_t>(&capacity.lastBlock);
    if (capacity.lastBlock64 == 0)
        return std::nullopt;
    return loadBe<uint64_t>(&capacity.lastBlock64);
}

}  // namespace

// Writes the INQUIRY data and the device name of a LUN, and for disks also the capacity. Omits what cannot be read.
RM_STATUS buildLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* entries, uint32_t* count,
                             uint16_t* used, uint16_t size)
{
    CallerBlockWriter block(entries, count, used, size);
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;

    InquiryData inquiry;
    const bool hasInquiryData = readInquiryDataWithRescan(port, target, fcpLun, inquiry);
    if (hasInquiryData)
        block.addBytes(LunInquiryData, &inquiry, sizeof inquiry);
    char name[256];
    if (getOSDeviceName(port, target, fcpLun, name) == RM_STATUS_OK && name[0])
        block.addText(LunOSDeviceName, name);

    const bool isDisk = hasInquiryData && (inquiry.bytes[0] & DEVICE_TYPE_MASK) == DEVICE_TYPE_DISK;
    if (!isDisk || !block.ok())  // if the block is already full, the capacity is not needed
        return block.finalStatus();
    LunCapacity capacity;
    if (!readCapacity(port, target, fcpLun, capacity))
        return block.finalStatus();
    block.addBytes(LunCapacityData, &capacity, sizeof capacity);
    const RM_STATUS status = block.finalStatus();
    // The next two attributes only repeat values of LunCapacityData. So it is not an error if these attributes do not
    // fit.
    block.addNumber32(LunBlockLength, loadBe<uint32_t>(&capacity.blockLength));
    if (const std::optional<uint64_t> lastBlock = getLastBlock(capacity))
        block.addNumber64(LunLastBlock, *lastBlock);
    return status;
}

// ---- LUN masking and the search for new LUNs, which are not supported on this platform

static RM_STATUS getStatusOfUnsupportedCall(const HBA_NAME& port)
{
    return IsTargetModeUsingWWN(&port) ? RM_STATUS_ERROR_TARGET_MODE : RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetLunList(HBA_NAME port, HBA_NAME, int, RM_LUN_LIST*)
{
    return getStatusOfUnsupportedCall(port);
}

RM_STATUS RIZ_SetLunMask(HBA_NAME port, HBA_NAME, uint32_t, uint32_t, uint32_t, uint32_t)
{
    return getStatusOfUnsupportedCall(port);
}

RM_STATUS RIZ_GetLunUnMaskByHba(HBA_NAME port, int, uint32_t*)
{
    return getStatusOfUnsupportedCall(port);
}

RM_STATUS RIZ_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME, int, uint32_t*)
{
    return getStatusOfUnsupportedCall(port);
}

RM_STATUS RIZ_RescanLuns(HBA_NAME port, HBA_NAME)
{
    return getStatusOfUnsupportedCall(port);
}

// Converts the numbers in a list of LUNs from big-endian to the byte order of this host. "GLL" stands for "get LUN
// list": RRM_GetLunList() has received the list from a remote host.
void Swap_GLL_RM_LunList(RM_LUN_LIST* list, int entryCount)
{
    constexpr uint32_t BIG_ENDIAN_HOST = 1;
    if (gHostEndian == BIG_ENDIAN_HOST)
        return;
    list->count = byteSwap(list->count);
    list->reserved = byteSwap(list->reserved);
    for (int i = 0; i < entryCount; ++i)
        list->entries[i].maskState = byteSwap(list->entries[i].maskState);
}
