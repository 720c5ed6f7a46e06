#include "rmapi/remote/requests/RrmApiBoot.h"

#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/remote/requests/SelectorRequest.h"

namespace {

struct Version {
    bool isSecond;
    RequestRow get;
    RequestRow set;
    decltype(BFS_XfrBootParams)* transfer;
};

using namespace selected;
constexpr Version FIRST = {false, makeRow(0x1E9, CT_REPLY_SIZE), makeRow(0x1EA, HEAD_SIZE), BFS_XfrBootParams};
constexpr Version SECOND = {true, makeRow(0x773, CT_REPLY_SIZE), makeRow(0x774, HEAD_SIZE), BFS_XfrBootParams_V2};

RM_STATUS get(const Version& version, HBA_NAME host, HBA_NAME port, void* params, uint32_t type, const char* builder)
{
    Request request(version.get, host, port, builder);
    request.require(params).word(SELECTOR, type);
    if (const uint8_t* wire = request.take(RECORD, bootRecordSize(type, version.isSecond)))
        version.transfer(params, wire, type, gHostEndian == 0);
    return request.status();
}

RM_STATUS set(const Version& version, HBA_NAME host, HBA_NAME port, const void* params, uint32_t type,
              const char* builder)
{
    const auto size = uint32_t(bootRecordSize(type, version.isSecond));
    uint8_t wire[sizeof(RM_BOOT_PARAMS_EFI_V2)];
    return Request(version.set.withSize(HEAD_SIZE + size), host, port, builder)
        .require(params && version.transfer(wire, params, type, gHostEndian == 0) == RM_STATUS_OK)
        .word(SELECTOR, type)
        .bytes(RECORD, wire, size)
        .send();
}

}  // namespace

RM_STATUS RRM_GetBootParams(HBA_NAME host, HBA_NAME port, void* params, uint32_t type)
{
    return get(FIRST, host, port, params, type, __func__);
}

RM_STATUS RRM_GetBootParams_V2(HBA_NAME host, HBA_NAME port, void* params, uint32_t type)
{
    return get(SECOND, host, port, params, type, __func__);
}

RM_STATUS RRM_SetBootParams(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type)
{
    return set(FIRST, host, port, params, type, __func__);
}

RM_STATUS RRM_SetBootParams_V2(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type)
{
    return set(SECOND, host, port, params, type, __func__);
}
