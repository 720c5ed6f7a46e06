// Requests that read or write the boot settings of a port. The settings begin at byte 32, both in requests and in
// replies.
#include <algorithm>
#include <cstring>

#include "RmBoot.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static constexpr size_t RECORD_OFFSET = 32;
enum : uint32_t { X86 = 1, EFI = 2, OPEN_BOOT = 3 };

// The next functions list the fields of a record that contain numbers, because the byte order of numbers must be
// converted. RmBoot.h describes the records.

static std::vector<NumberFields> listNumberFieldsOfBootRecord(const RM_BOOT_PARAMS_X86&)
{
    return {{.offset = 0, .width = 4, .count = 17},                  // from Configured to Topology
            {.offset = 100, .width = 4, .count = 32},                // AutoBootSectorEnabled to StartUnitCommandEnabled
            {.offset = 236, .width = 4, .count = 8, .stride = 16},   // TargetDid of each boot device
            {.offset = 240, .width = 4, .count = 8, .stride = 16}};  // Lun of each boot device
}

static std::vector<NumberFields> listNumberFieldsOfBootRecord(const RM_BOOT_PARAMS_OB&)
{
    return {{.offset = 0, .width = 4, .count = 17},    // from Configured to Topology
            {.offset = 100, .width = 4, .count = 12},  // DefaultAlpa to SfsEnabled
            {.offset = 160, .width = 4, .count = 2},   // TargetDid and Lun
            {.offset = 168, .width = 8},               // EightByteLun
            {.offset = 176, .width = 4}};              // TargetId
}

static std::vector<NumberFields> listNumberFieldsOfBootRecord(const RM_BOOT_PARAMS_EFI&)
{
    return {{.offset = 0, .width = 4, .count = 17},                  // from Configured to Topology
            {.offset = 100, .width = 4, .count = 28},                // FABLEnabled to ResetDelayTimer
            {.offset = 224, .width = 4, .count = 8, .stride = 24},   // TargetDid of each boot device
            {.offset = 232, .width = 8, .count = 8, .stride = 24}};  // Lun of each boot device
}

// Lists the numbers in the second version of the record for EFI, whose byte order must be converted. This version
// begins with a record of the first version. NVMe boot devices follow.
static std::vector<NumberFields> listNumberFieldsOfBootRecord(const RM_BOOT_PARAMS_EFI_V2& params)
{
    std::vector<NumberFields> numbers = listNumberFieldsOfBootRecord(params.Efi);
    numbers.insert(numbers.end(),
                   {{.offset = 212, .width = 4},                              // Efi.reserved2, only in this version
                    {.offset = 536, .width = 4, .count = 3},                  // signature, version and NVME_Enable
                    {.offset = 564, .width = 4, .count = 8, .stride = 558},   // NVME_DeviceId of each boot device
                    {.offset = 568, .width = 2, .count = 8, .stride = 558},   // reserved
                    {.offset = 570, .width = 4, .count = 8, .stride = 558},   // NameSpaceID
                    {.offset = 1102, .width = 4, .count = 8, .stride = 558},  // reserved2
                    {.offset = 5654, .width = 2}});                           // NvmeObjectRegionEndSig
    return numbers;
}

template <typename Record>
static RM_STATUS replyBootRecord(RM_STATUS (*read)(HBA_NAME, Record*), const Request& request, Reply& reply)
{
    Record params{};
    if (const RM_STATUS status = read(request.name(16), &params))
        return status;
    convertByteOrder(&params, listNumberFieldsOfBootRecord(params));
    reply.writeBytes(RECORD_OFFSET, &params, sizeof params);
    return RM_STATUS_OK;
}

template <typename Record>
static RM_STATUS writeBootSettingsToPort(RM_STATUS (*write)(HBA_NAME, const Record*), const Request& request)
{
    Record params;
    const Bytes record = request.bytesFrom(RECORD_OFFSET);
    if (record.size() != sizeof params)
        return RM_STATUS_ERROR_BAD_DATA;
    memcpy(&params, record.data(), sizeof params);
    convertByteOrder(&params, listNumberFieldsOfBootRecord(params));
    return write(request.name(16), &params);
}

// Replies to the requests 0x1E9 and 0x773. They only differ in the format of the EFI settings, which READ_EFI reads.
template <auto READ_EFI>
static void replyBootSettings(const Request& request, Reply& reply)
{
    const uint32_t type = request.number(4);
    RM_STATUS status = RM_STATUS_ERROR_INVALID_ARG;
    if (type == X86)
        status = replyBootRecord(LRM_GetBootParamsX86, request, reply);
    else if (type == EFI)
        status = replyBootRecord(READ_EFI, request, reply);
    else if (type == OPEN_BOOT)
        status = replyBootRecord(LRM_GetBootParamsOB, request, reply);
    reply.refuseWithStatusByteOnFailure(status);
}
static const Handler get(0x1E9, replyBootSettings<LRM_GetBootParamsEFI>);
static const Handler getV2(0x773, replyBootSettings<LRM_GetBootParamsEFI_V2>);

// Carries out the requests 0x1EA and 0x774. They only differ in the format of the EFI settings, which WRITE_EFI writes.
template <auto WRITE_EFI>
static void setBootSettings(const Request& request, Reply& reply)
{
    const uint32_t type = request.number(4);
    RM_STATUS status = RM_STATUS_ERROR_INVALID_ARG;
    if (type == X86)
        status = writeBootSettingsToPort(LRM_SetBootParamsX86, request);
    else if (type == EFI)
        status = writeBootSettingsToPort(WRITE_EFI, request);
    else if (type == OPEN_BOOT)
        status = writeBootSettingsToPort(LRM_SetBootParamsOB, request);
    reply.refuseWithStatusByteOnFailure(status);
}
static const Handler set(0x1EA, setBootSettings<LRM_SetBootParamsEFI>);
static const Handler setV2(0x774, setBootSettings<LRM_SetBootParamsEFI_V2>);

}  // namespace agent
