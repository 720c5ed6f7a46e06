// Boot settings: the type of record at byte 4, the port at 16, the record from 32 on, in the reply too.
#include <algorithm>
#include <cstring>

#include "RmBoot.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static constexpr size_t RECORD = 32;
enum : uint32_t { X86 = 1, EFI = 2, OPEN_BOOT = 3 };

static std::vector<NumberFields> numbersOf(const RM_BOOT_PARAMS_X86&)
{
    return {{0, 4, 17}, {100, 4, 32}, {236, 4, 8, 16}, {240, 4, 8, 16}};
}

static std::vector<NumberFields> numbersOf(const RM_BOOT_PARAMS_OB&)
{
    return {{0, 4, 17}, {100, 4, 12}, {160, 4, 2}, {168, 8}, {176, 4}};
}

static std::vector<NumberFields> numbersOf(const RM_BOOT_PARAMS_EFI&)
{
    return {{0, 4, 17}, {100, 4, 28}, {224, 4, 8, 24}, {232, 8, 8, 24}};
}

static std::vector<NumberFields> numbersOf(const RM_BOOT_PARAMS_EFI_V2& params)
{
    std::vector<NumberFields> numbers = numbersOf(params.Efi);
    numbers.insert(
        numbers.end(),
        {{212, 4}, {536, 4, 3}, {564, 4, 8, 558}, {568, 2, 8, 558}, {570, 4, 8, 558}, {1102, 4, 8, 558}, {5654, 2}});
    return numbers;
}

template <typename Record>
static RM_STATUS tell(RM_STATUS (*read)(HBA_NAME, Record*), const Request& request, Reply& reply)
{
    Record params{};
    if (const RM_STATUS failed = read(request.name(16), &params))
        return failed;
    convertByteOrder(&params, numbersOf(params));
    reply.bytes(RECORD, &params, sizeof params);
    return RM_STATUS_OK;
}

template <typename Record>
static RM_STATUS take(RM_STATUS (*write)(HBA_NAME, const Record*), const Request& request)
{
    Record params;
    const Bytes sent = request.bytesFrom(RECORD);
    if (sent.size() != sizeof params)
        return RM_STATUS_ERROR_BAD_DATA;
    memcpy(&params, sent.data(), sizeof params);
    convertByteOrder(&params, numbersOf(params));
    return write(request.name(16), &params);
}

template <auto READ_EFI>
static void tellSettings(const Request& request, Reply& reply)
{
    const uint32_t type = request.number(4);
    const RM_STATUS status = type == X86         ? tell(LRM_GetBootParamsX86, request, reply)
                             : type == EFI       ? tell(READ_EFI, request, reply)
                             : type == OPEN_BOOT ? tell(LRM_GetBootParamsOB, request, reply)
                                                 : RM_STATUS_ERROR_INVALID_ARG;
    reply.refuseInByteOnFailure(status);
}
static const Handler get(0x1E9, tellSettings<LRM_GetBootParamsEFI>);
static const Handler getV2(0x773, tellSettings<LRM_GetBootParamsEFI_V2>);

template <auto WRITE_EFI>
static void takeSettings(const Request& request, Reply& reply)
{
    const uint32_t type = request.number(4);
    const RM_STATUS status = type == X86         ? take(LRM_SetBootParamsX86, request)
                             : type == EFI       ? take(WRITE_EFI, request)
                             : type == OPEN_BOOT ? take(LRM_SetBootParamsOB, request)
                                                 : RM_STATUS_ERROR_INVALID_ARG;
    reply.refuseInByteOnFailure(status);
}
static const Handler set(0x1EA, takeSettings<LRM_SetBootParamsEFI>);
static const Handler setV2(0x774, takeSettings<LRM_SetBootParamsEFI_V2>);

}  // namespace agent
