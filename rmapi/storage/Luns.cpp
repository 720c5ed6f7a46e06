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

constexpr uint8_t DEVICE_TYPE = 0x1F;  // in the first byte of the INQUIRY data
constexpr uint8_t DISK = 0;

// Padded with zeros to the size of its attribute.
struct InquiryData {
    uint8_t bytes[255];
};

// The operating system looks for LUNs that it does not know yet.
void rescanLuns()
{
    runTrustedScript({std::string(FRFC_SCRIPTS_DIR) + "/lun_scan", "all"});
}

bool inquire(const HBA_NAME& port, const HBA_NAME& target, uint64_t fcpLun, InquiryData& data)
{
    const auto ask = [&] {
        uint8_t sense[LARGEST_SENSE] = {};
        data = {};
        return GetScsiInquiry(port, target, fcpLun, data.bytes, sizeof data, sense, sizeof sense) == RM_STATUS_OK;
    };
    if (ask())
        return true;
    rescanLuns();
    return ask();
}

bool readCapacity(const HBA_NAME& port, const HBA_NAME& target, uint64_t fcpLun, LunCapacity& capacity)
{
    const auto ask = [&] {
        uint8_t sense[LARGEST_SENSE] = {};
        capacity = {};
        return GetScsiReadCapacity(port, target, fcpLun, &capacity, sizeof capacity, sense, sizeof sense) ==
               RM_STATUS_OK;
    };
    return ask() || ask();  // a target that was reset refuses the first command
}

// Returns nothing if the last block does not fit into 32 bits and the command for 64 bits has failed.
std::optional<uint64_t> lastBlockOf(const LunCapacity& capacity)
{
    if (capacity.lastBlock != IN_64_BITS)
        return loadBe<uint32_t>(&capacity.lastBlock);
    if (capacity.lastBlock64 == 0)
        return std::nullopt;
    return loadBe<uint64_t>(&capacity.lastBlock64);
}

}  // namespace

RM_STATUS buildLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* entries, uint32_t* count,
                             uint16_t* used, uint16_t size)
{
    CallersBlock block(entries, count, used, size);
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;

    InquiryData inquiry;
    const bool answers = inquire(port, target, fcpLun, inquiry);
    if (answers)
        block.binary(LunInquiryData, &inquiry, sizeof inquiry);
    char name[256];
    if (getOSDeviceName(port, target, fcpLun, name) == RM_STATUS_OK && name[0])
        block.text(LunOSDeviceName, name);

    LunCapacity capacity;
    const bool isDisk = answers && (inquiry.bytes[0] & DEVICE_TYPE) == DISK;
    if (!isDisk || !block.ok() || !readCapacity(port, target, fcpLun, capacity))
        return block.end();
    block.binary(LunCapacityData, &capacity, sizeof capacity);
    const RM_STATUS status = block.end();
    // These only repeat it, so nothing is missing without them.
    block.number32(LunBlockLength, loadBe<uint32_t>(&capacity.blockLength));
    if (const std::optional<uint64_t> lastBlock = lastBlockOf(capacity))
        block.number64(LunLastBlock, *lastBlock);
    return status;
}

// ---- Lists and masks of LUNs: not offered on this platform

static RM_STATUS notSupported(const HBA_NAME& port)
{
    return IsTargetModeUsingWWN(&port) ? RM_STATUS_ERROR_TARGET_MODE : RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetLunList(HBA_NAME port, HBA_NAME, int, RM_LUN_LIST*)
{
    return notSupported(port);
}

RM_STATUS RIZ_SetLunMask(HBA_NAME port, HBA_NAME, uint32_t, uint32_t, uint32_t, uint32_t)
{
    return notSupported(port);
}

RM_STATUS RIZ_GetLunUnMaskByHba(HBA_NAME port, int, uint32_t*)
{
    return notSupported(port);
}

RM_STATUS RIZ_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME, int, uint32_t*)
{
    return notSupported(port);
}

RM_STATUS RIZ_RescanLuns(HBA_NAME port, HBA_NAME)
{
    return notSupported(port);
}

void Swap_GLL_RM_LunList(RM_LUN_LIST* list, int entries)
{
    if (gHostEndian == 1)
        return;
    list->count = byteSwap(list->count);
    list->reserved = byteSwap(list->reserved);
    for (int i = 0; i < entries; ++i)
        list->entries[i].maskState = byteSwap(list->entries[i].maskState);
}
