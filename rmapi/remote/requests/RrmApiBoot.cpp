#include "rmapi/remote/requests/RrmApiBoot.h"

#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/remote/requests/SelectorRequest.h"

namespace {

struct Version {
    bool isSecond;
    RequestRow readRow;
    RequestRow writeRow;
    decltype(BFS_XfrBootParams)* convert;  // converts a record between host and network byte order
};

using namespace selected;
constexpr Version FIRST = {false, makeSelectorRow(0x1E9, CT_REPLY_SIZE), makeSelectorRow(0x1EA, HEAD_SIZE),
                           BFS_XfrBootParams};
constexpr Version SECOND = {true, makeSelectorRow(0x773, CT_REPLY_SIZE), makeSelectorRow(0x774, HEAD_SIZE),
                            BFS_XfrBootParams_V2};

RM_STATUS readParams(const Version& version, HBA_NAME host, HBA_NAME port, void* params, uint32_t type,
                     const char* callerName)
{
    Request request(version.readRow, host, port, callerName);
    request.require(params).word(SELECTOR, type);
    if (const uint8_t* wire = request.take(RECORD, bootRecordSize(type, version.isSecond)))
        version.convert(params, wire, type, gHostEndian == 0);
    return request.status();
}

RM_STATUS writeParams(const Version& version, HBA_NAME host, HBA_NAME port, const void* params, uint32_t type,
                      const char* callerName)
{
    const auto size = uint32_t(bootRecordSize(type, version.isSecond));
    uint8_t wire[sizeof(RM_BOOT_PARAMS_EFI_V2)];
    return Request(version.writeRow.withSize(HEAD_SIZE + size), host, port, callerName)
        .require(params && version.convert(wire, params, type, gHostEndian == 0) == RM_STATUS_OK)
        .word(SELECTOR, type)
        .bytes(RECORD, wire, size)
        .send();
}

}  // namespace

RM_STATUS RRM_GetBootParams(HBA_NAME host, HBA_NAME port, void* params, uint32_t type)
{
    return readParams(FIRST, host, port, params, type, __func__);
}

RM_STATUS RRM_GetBootParams_V2(HBA_NAME host, HBA_NAME port, void* params, uint32_t type)
{
    return readParams(SECOND, host, port, params, type, __func__);
}

RM_STATUS RRM_SetBootParams(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type)
{
    return writeParams(FIRST, host, port, params, type, __func__);
}

RM_STATUS RRM_SetBootParams_V2(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type)
{
    return writeParams(SECOND, host, port, params, type, __func__);
}
