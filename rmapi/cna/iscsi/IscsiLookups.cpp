#include "rmapi/cna/iscsi/IscsiLookups.h"

#include <algorithm>
#include <bitset>
#include <cstdarg>
#include <new>
#include <set>
#include <span>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardList.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/iscsi/MalTargets.h"
#include "rmapi/cna/mal/TagList.h"

void iSCSI_WriteDebugLog(const char* format, ...)
{
    if (!LogFp || !isTracing(TRACE_ISCSI_NIC))
        return;
    va_list arguments;
    va_start(arguments, format);
    flockfile(LogFp);
    fputc('\n', LogFp);
    vfprintf(LogFp, format, arguments);
    fflush(LogFp);
    funlockfile(LogFp);
    va_end(arguments);
}

// ---- Nodes

// Returns true for the iSCSI functions of all converged adapters. Drussel is only one family of these adapters.
bool iSCSI_IsDrussel(HBA_NAME function)
{
    return hasFeature(function, FEATURE_CNA_ISCSI);
}

// Callers identify the function by its MAC address, so RM_STATUS_ERROR_ILLEGAL_MAC means that there is no such
// function.
RM_STATUS iSCSI_GetTags(HBA_NAME function, uint32_t* controller, uint32_t* physical, uint32_t* initiator,
                        uint32_t* index)
{
    const bool isIscsiFunction = iSCSI_IsDrussel(function);
    if (!isIscsiFunction) {
        iSCSI_WriteDebugLog("Not Drussel board.");
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    }
    *controller = *physical = *initiator = *index = 0;
    RM_STATUS status = RizGetCNATags(function, controller, physical, initiator, index);
    if (status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_ILLEGAL_INDEX) {
        iSCSI_WriteDebugLog(
            "Could not get DIZA entity tag.              RizGetCNATags returned error 0x%08lx.             "
            "Returning RM_STATUS_ERROR_ILLEGAL_MAC.",
            long(status));
        status = RM_STATUS_ERROR_ILLEGAL_MAC;
    }
    iSCSI_WriteDebugLog("RizGetCNATags returned: bcTag=%d, PHTag=%d, LHTag=%d, LHIdx=%d", *controller, *physical,
                        *initiator, *index);
    return status;
}

static bool hasSameAddressAndPort(const MAL_SendTargetPortal& portal, const RM_IP_INFO& wanted)
{
    const bool isIpv6 = wanted.flags & RM_IP_V6;
    const auto address = isIpv6 ? std::span<const uint8_t>(portal.address.v6.bytes) : portal.address.v4;
    return bool(portal.flags & MAL_IPV6) == isIpv6 && std::equal(address.begin(), address.end(), wanted.address) &&
           portal.PortNumber == wanted.port;
}

// Lists the tags of all discovery portals, and finds the index of one portal in this list.
RM_STATUS iSCSI_getSendTargetPortalTag(int32_t initiator, const RM_IP_INFO* portal, uint32_t* tags, uint32_t* index)
{
    constexpr char CALL[] = "iSCSI_getSendTargetPortalTag()";  // the log adds a second "()"; its texts must not change
    MAL_SendTargetPortal portals[MAL_MAX_SEND_TARGET_PORTALS] = {};
    uint32_t count = MAL_MAX_SEND_TARGET_PORTALS;
    if (const RM_STATUS failed = MAL_GetSendTargetPortals(initiator, &count, portals)) {
        iSCSI_WriteDebugLog("%s(): MAL_GetSendTargetPortals() returned: %d", CALL, failed);
        return failed;
    }
    const auto* found = std::find_if(portals, portals + count,
                                     [&](const auto& candidate) { return hasSameAddressAndPort(candidate, *portal); });
    if (found == portals + count) {
        iSCSI_WriteDebugLog("%s():  portal not found.", CALL);
        return RM_STATUS_ERROR;
    }
    // MAL_EnumerateSendTargetPortals() lists the tags in the same order as `portals`, so the index is valid for both
    // lists.
    *index = uint32_t(found - portals);
    count = MAL_MAX_INSTANCES;
    const RM_STATUS status = MAL_EnumerateSendTargetPortals(initiator, &count, tags);
    if (status != RM_STATUS_OK)
        iSCSI_WriteDebugLog("%s(): MAL_EnumerateSendTargetPortals() returned:  %d", CALL, status);
    return status;
}

RM_STATUS iSCSI_getTargetTag(int32_t, const char*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS iSCSI_getSessionTag(int32_t, const _RM_ISCSI_SESSION_ID*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS iSCSI_isTargetConnected(int32_t, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Sessions

using Qualifiers = std::bitset<65536>;  // an ISID qualifier is a number of 16 bits

// Marks the ISID qualifiers that the function's sessions with the target use. Returns RM_STATUS_OK if the function has
// no such target, or is not an iSCSI function.
static RM_STATUS markUsedIsidQualifiers(HBA_NAME function, const char* targetName, Qualifiers& inUse)
{
    const bool isIscsiFunction = iSCSI_IsDrussel(function);
    if (!isIscsiFunction)
        return RM_STATUS_OK;
    uint32_t controller, physical, initiator, index;  // iSCSI_GetTags() sets them; only `initiator` is used
    if (const RM_STATUS failed = iSCSI_GetTags(function, &controller, &physical, &initiator, &index))
        return failed;
    int32_t target = 0;
    if (const RM_STATUS failed = iSCSI_getTargetTag(int32_t(initiator), targetName, &target))
        return failed == RM_STATUS_ERROR_NO_ENTITY ? RM_STATUS_OK : failed;
    const TagList sessions(MAL_EnumerateTargetSubGroup, target, MAL_SESSIONS);
    if (sessions.status)
        return sessions.status;
    for (const int32_t tag : sessions) {
        MAL_SessionProperties session{};
        if (const RM_STATUS failed = MAL_GetSessionProperties(tag, &session))
            return failed;
        if (session.ISIDQualifier < inUse.size())
            inUse.set(session.ISIDQualifier);
    }
    return RM_STATUS_OK;
}

// Like listLocalBoards(), but converts a lack of memory to a status.
static RM_STATUS listBoards(std::vector<uint32_t>& boards)
try {
    return listLocalBoards(boards);
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_BUFFER_ALLOC;
}

RM_STATUS iSCSI_generateISIDQualifier(const char* target, uint32_t* qualifier)
{
    std::vector<uint32_t> boards;
    if (const RM_STATUS failed = listBoards(boards))
        return failed;
    // The search ends, but does not fail, at the first board whose sessions cannot be read. A session of a later board
    // may already use the result.
    Qualifiers inUse;
    for (const uint32_t board : boards) {
        HBA_NAME function;
        if (RizGetWwpn(int(board), &function) != RM_STATUS_OK ||
            markUsedIsidQualifiers(function, target, inUse) != RM_STATUS_OK)
            break;
    }
    for (uint32_t candidate = 0; candidate < inUse.size(); ++candidate)
        if (!inUse[candidate]) {
            *qualifier = candidate;
            return RM_STATUS_OK;
        }
    return RM_STATUS_ERROR;
}

// Checks that all sessions have different handles. So a duplicate is a failure (RM_STATUS_ERROR), and RM_STATUS_OK
// means that there is none.
RM_STATUS FindDuplicateTSIH(const uint32_t* sessions, uint32_t count)
{
    std::set<int32_t> handles;
    bool hasDuplicate = false;
    for (const uint32_t tag : std::span(sessions, std::min(count, MAL_MAX_INSTANCES))) {
        MAL_SessionProperties session{};
        if (const RM_STATUS failed = MAL_GetSessionProperties(int32_t(tag), &session)) {
            iSCSI_WriteDebugLog(
                "Could not get session properties.                  MAL_GetSessionProperties returned error 0x%08lx.",
                long(failed));
            return failed;
        }
        if (session.SessionTSIH != 0) {
            const bool isNew = handles.insert(session.SessionTSIH).second;
            hasDuplicate |= !isNew;
        }
    }
    return hasDuplicate ? RM_STATUS_ERROR : RM_STATUS_OK;
}

// ---- Texts

RM_STATUS iSCSI_validate_InitName(const char* name)
{
    // An iSCSI name has at most 223 characters. This function checks only these characters, and not the length.
    constexpr size_t MAX_NAME_LENGTH = 223;
    constexpr char ALLOWED[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ.:-";
    if (!name)
        return RM_STATUS_ERROR_NULL_BUFFER;
    const std::string_view checked(name, strnlen(name, MAX_NAME_LENGTH));
    return checked.find_first_not_of(ALLOWED) == checked.npos ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// The last four digits contain the addressing method (2 bits) and the number of the LUN (14 bits), with the low byte
// first. For example, "0000000000004101" ends with the value 0x0141, which is LUN 321.
uint32_t iSCSI_LunStrToLunNum(const char* text)
{
    constexpr size_t TEXT_LENGTH = 16, NUMBER_DIGITS = 4;
    constexpr uint32_t NUMBER_BITS = 0x3FFF;
    if (!text || strlen(text) != TEXT_LENGTH)
        return 0;
    const auto lowByteFirst = uint16_t(malParseLeadingHex(text + TEXT_LENGTH - NUMBER_DIGITS));
    return byteSwap(lowByteFirst) & NUMBER_BITS;
}
