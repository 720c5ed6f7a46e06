#include "rmapi/remote/requests/RrmApiBoot.h"

#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/remote/requests/SelectorRequest.h"

namespace {

// There are two versions of the requests for boot settings. They differ in their opcodes, and in the record for EFI.
struct Version {
    bool isSecond;
    RequestFormat readFormat;
    RequestFormat writeFormat;
    decltype(BFS_XfrBootParams)* convert;  // converts a record between host and network byte order
};

using namespace selector;
constexpr Version FIRST_VERSION = {false, makeSelectorFormat(0x1E9, CT_REPLY_SIZE),
                                   makeSelectorFormat(0x1EA, HEAD_SIZE), BFS_XfrBootParams};
constexpr Version SECOND_VERSION = {true, makeSelectorFormat(0x773, CT_REPLY_SIZE),
                                    makeSelectorFormat(0x774, HEAD_SIZE), BFS_XfrBootParams_V2};

// The byte order of this host, which the function Version::convert needs. gHostEndian is 0 on little-endian hosts.
bool isLittleEndianHost()
{
    return gHostEndian == 0;
}

RM_STATUS readBootParams(const Version& version, HBA_NAME host, HBA_NAME port, void* params, uint32_t type,
                         const char* callerName)
{
    Request request(version.readFormat, host, port, callerName);
    request.markFailedIfNull(params).writeWord(SELECTOR, type);
    if (const uint8_t* wire = request.findReplyBytes(RECORD, getBootRecordSize(type, version.isSecond)))
        version.convert(params, wire, type, isLittleEndianHost());
    return request.status();
}

RM_STATUS writeBootParams(const Version& version, HBA_NAME host, HBA_NAME port, const void* params, uint32_t type,
                          const char* callerName)
{
    const auto size = uint32_t(getBootRecordSize(type, version.isSecond));
    uint8_t wire[sizeof(RM_BOOT_PARAMS_EFI_V2)];
    Request request(version.writeFormat.withSize(HEAD_SIZE + size), host, port, callerName);
    // If there is no record, or if its type is unknown, the request fails, and `wire` is not sent.
    const bool isConverted = params && version.convert(wire, params, type, isLittleEndianHost()) == RM_STATUS_OK;
    return request.markFailedUnless(isConverted).writeWord(SELECTOR, type).writeBytes(RECORD, wire, size).send();
}

}  // namespace

RM_STATUS RRM_GetBootParams(HBA_NAME host, HBA_NAME port, void* params, uint32_t type)
{
    return readBootParams(FIRST_VERSION, host, port, params, type, __func__);
}

// Like RRM_GetBootParams(), but the record for EFI is RM_BOOT_PARAMS_EFI_V2.
RM_STATUS RRM_GetBootParams_V2(HBA_NAME host, HBA_NAME port, void* params, uint32_t type)
{
    return readBootParams(SECOND_VERSION, host, port, params, type, __func__);
}

RM_STATUS RRM_SetBootParams(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type)
{
    return writeBootParams(FIRST_VERSION, host, port, params, type, __func__);
}

// Like RRM_SetBootParams(), but the record for EFI is RM_BOOT_PARAMS_EFI_V2.
RM_STATUS RRM_SetBootParams_V2(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type)
{
    return writeBootParams(SECOND_VERSION, host, port, params, type, __func__);
}
