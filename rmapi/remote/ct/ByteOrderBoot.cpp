#include "rmapi/remote/ct/ByteOrderBoot.h"

#include <cstring>

#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/remote/ct/RecordFields.h"

// SENT_FIELDS() lists the numbers of a record, because their byte order must be converted. All other members, such as
// names, are copied without a change.
//
// WORDS_FROM_TO(first, last) lists all members from the first to the last. They consist of 32-bit numbers.
SENT_FIELDS(RM_BOOT_PARAM, WORDS_FROM_TO(Value, Max))

SENT_FIELDS(RM_BOOT_DEVICE_X86, WORDS_FROM_TO(TargetDid, Lun))
SENT_FIELDS(RM_BOOT_PARAMS_X86, WORDS_FROM_TO(Configured, Topology),
            WORDS_FROM_TO(AutoBootSectorEnabled, StartUnitCommandEnabled), FIELD(BootDevices))

// EightByteLun is an array of bytes, but is converted like a 64-bit number.
SENT_FIELDS(RM_BOOT_PARAMS_OB, WORDS_FROM_TO(Configured, Topology), WORDS_FROM_TO(DefaultAlpa, SfsEnabled),
            WORDS_FROM_TO(TargetDid, Lun), makeRecordField<uint64_t>(offsetof(Record, EightByteLun)), FIELD(TargetId))

SENT_FIELDS(RM_BOOT_DEVICE_EFI, FIELD(TargetDid), FIELD(Lun))
SENT_FIELDS(RM_BOOT_PARAMS_EFI, WORDS_FROM_TO(Configured, Topology), WORDS_FROM_TO(FABLEnabled, ResetDelayTimer),
            FIELD(BootDevices))

SENT_FIELDS(EFI_NVME_BOOT_DEVICE, FIELD(NVME_DeviceId), FIELD(reserved), FIELD(NameSpaceID), FIELD(reserved2))
SENT_FIELDS(EFI_NVME_STRUCT, WORDS_FROM_TO(signature, NVME_Enable), FIELD(BootDevices), FIELD(NvmeObjectRegionEndSig))
// Efi.reserved2 is converted here, but not in RM_BOOT_PARAMS_EFI, the first version of the record. The reason for this
// difference is not known.
SENT_FIELDS(RM_BOOT_PARAMS_EFI_V2, FIELD(Efi), FIELD(Efi.reserved2), FIELD(Nvme))

// Copies the record, and then converts the fields that SENT_FIELDS() lists for it: from the byte order of this host to
// big-endian, or back.
template <typename Record>
static void copyAndConvertRecord(void* to, const void* from)
{
    memmove(to, from, sizeof(Record));
    convertFieldsByteOrder(to, to, SentFields<Record>::FIELDS);
}

// Defines a function that converts the byte order of one boot parameter.
SWAP_RECORD(BFS_SwapHbaParam, RM_BOOT_PARAM)

// Copies the boot settings for an x86 BIOS, and converts their byte order. "Xfr" stands for "transfer".
void BFS_XfrBootParamsX86(void* to, const void* from)
{
    copyAndConvertRecord<RM_BOOT_PARAMS_X86>(to, from);
}

// Copies the boot settings for Open Boot, and converts their byte order.
void BFS_XfrBootParamsOB(void* to, const void* from)
{
    copyAndConvertRecord<RM_BOOT_PARAMS_OB>(to, from);
}

// Copies the boot settings for EFI, and converts their byte order.
void BFS_XfrBootParamsEFI(void* to, const void* from)
{
    copyAndConvertRecord<RM_BOOT_PARAMS_EFI>(to, from);
}

// Copies the second version of the boot settings for EFI, and converts their byte order.
void BFS_XfrBootParamsEFI_V2(void* to, const void* from)
{
    printEntry(" \n pDst=%p, pSrc=%p", to, from);
    copyAndConvertRecord<RM_BOOT_PARAMS_EFI_V2>(to, from);
}

// ---- Records by boot type

namespace {
struct BootRecord {
    size_t size = 0;
    void (*convert)(void* to, const void* from) = nullptr;
};
}  // namespace

// Values of the parameter secondVersion. There are two versions of the record for EFI: RM_BOOT_PARAMS_EFI and
// RM_BOOT_PARAMS_EFI_V2. All other boot types have only one record.
static constexpr bool FIRST_EFI_VERSION = false, SECOND_EFI_VERSION = true;

// Returns the size and the converter of the settings record of a boot type. For an unknown type, the size is 0.
static BootRecord findBootRecordFormat(uint32_t type, bool secondVersion)
{
    switch (type) {
        case BOOT_TYPE_X86:
            return {sizeof(RM_BOOT_PARAMS_X86), BFS_XfrBootParamsX86};
        case BOOT_TYPE_EFI:
            return secondVersion ? BootRecord{sizeof(RM_BOOT_PARAMS_EFI_V2), BFS_XfrBootParamsEFI_V2}
                                 : BootRecord{sizeof(RM_BOOT_PARAMS_EFI), BFS_XfrBootParamsEFI};
        case BOOT_TYPE_OPEN_BOOT:
            return {sizeof(RM_BOOT_PARAMS_OB), BFS_XfrBootParamsOB};
        default:
            return {};
    }
}

// Returns the size of the settings record of a boot type, or 0 for an unknown type. Only the record for EFI has a
// second version.
size_t getBootRecordSize(uint32_t type, bool secondVersion)
{
    return findBootRecordFormat(type, secondVersion).size;
}

// Copies the record. Also converts its byte order if swap is 1.
static RM_STATUS copyBootRecord(void* to, const void* from, const BootRecord& record, uint32_t swap)
{
    if (!record.size || swap > 1)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (swap)
        record.convert(to, from);
    else
        memmove(to, from, record.size);
    return RM_STATUS_OK;
}

// Copies boot settings ("Xfr" stands for "transfer"), and converts their byte order if swap is 1. For EFI, the record
// is RM_BOOT_PARAMS_EFI.
RM_STATUS BFS_XfrBootParams(void* to, const void* from, uint32_t type, uint32_t swap)
{
    return copyBootRecord(to, from, findBootRecordFormat(type, FIRST_EFI_VERSION), swap);
}

// Like BFS_XfrBootParams(), but for EFI, the buffers contain the second version of the record, RM_BOOT_PARAMS_EFI_V2.
RM_STATUS BFS_XfrBootParams_V2(void* to, const void* from, uint32_t type, uint32_t swap)
{
    printEntry(" \n pDst=%p, pSrc=%p, Type=%u, SwapFlag=%u", to, from, type, swap);
    return copyBootRecord(to, from, findBootRecordFormat(type, SECOND_EFI_VERSION), swap);
}
