#include "rmapi/remote/requests/storage/RrmApiLuns.h"

#include <algorithm>

#include "rmapi/remote/ct/Request.h"
#include "rmapi/storage/Luns.h"

constexpr RequestStyle LUNS = {.rule = rule::getVendorByteOrError};

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat LUN_LIST = {LUNS, 0x1E1, 136, CT_REPLY_SIZE, {16, NO_OFFSET}};
constexpr RequestFormat SET_MASK = {LUNS, 0x1E2, 152, 112, {32, NO_OFFSET}};
constexpr RequestFormat PORT_UNMASKED = {LUNS, 0x1E3, 128, 112, {16, NO_OFFSET}};
constexpr RequestFormat TARGET_UNMASKED = {LUNS, 0x1E4, 136, 112, {16, NO_OFFSET}};
constexpr RequestFormat RESCAN = {LUNS, 0x1E5, 136, 112, {16, NO_OFFSET}};
constexpr RequestFormat SET_PRIORITY_STATE = {LUNS, 0x1E6, 152, CT_REPLY_SIZE, {16, NO_OFFSET}};
constexpr RequestFormat PRIORITY_LIST = {LUNS, 0x1E7, 144, CT_REPLY_SIZE, {16, NO_OFFSET}};
constexpr RequestFormat SET_PRIORITY = {LUNS, 0x1EB, 156, CT_REPLY_SIZE, {20, NO_OFFSET}};

// ---- Masks

// Lists the LUNs of a target, and which of them are masked. `selector` is 0 or 1 for one of the remote host's two lists
// of masks (see RmLuns.h).
RM_STATUS RRM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list)
{
    constexpr uint32_t SELECTOR = 4, TARGET = 24, LIST = 8;  // offsets in the payload
    Request request(LUN_LIST, host, port);
    // readWord() sends the request, and reads the number of LUNs, with which the list begins.
    uint32_t count = 0;
    if (const RM_STATUS failed = request.markFailedIfNull(list, RM_STATUS_ERROR_NULL_BUFFER)
                                     .writeWord(SELECTOR, selector)
                                     .writeName(TARGET, target)
                                     .readWord(LIST, &count))
        return failed;
    if (count > list->count) {
        list->count = count;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    // If this condition is false, readBytes() below returns the status.
    request.markFailedUnless(count <= CT_REPLY_SIZE / sizeof(RM_LunEntry), RM_STATUS_ERROR_BAD_DATA);
    if (const RM_STATUS failed = request.readBytes(LIST, list, sizeof *list + count * sizeof(RM_LunEntry)))
        return failed;
    Swap_GLL_RM_LunList(list, int(count));
    return RM_STATUS_OK;
}

RM_STATUS RRM_SetLunMask(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun,
                         uint32_t count, uint32_t operation)
{
    constexpr uint32_t SCOPE = 4, FIRST_LUN = 8, COUNT = 12, OPERATION = 16, TARGET = 40;  // offsets in the payload
    return Request(SET_MASK, host, port)
        .writeWord(SCOPE, scope)
        .writeWord(FIRST_LUN, firstLun)
        .writeWord(COUNT, count)
        .writeWord(OPERATION, operation)
        .writeName(TARGET, target)
        .send();
}

// Reads whether the LUNs behind a port are masked. If they are, *unmasked receives 0. `selector` selects the list of
// masks (see RmLuns.h).
RM_STATUS RRM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked)
{
    return Request(PORT_UNMASKED, host, port).writeWord(FIRST_FIELD, selector).readWord(FIRST_FIELD, unmasked);
}

// Like RRM_GetLunUnMaskByHba(), but for the LUNs of one target.
RM_STATUS RRM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked)
{
    constexpr uint32_t TARGET = 24;  // offset in the payload
    return Request(TARGET_UNMASKED, host, port)
        .writeWord(FIRST_FIELD, selector)
        .writeName(TARGET, target)
        .readWord(FIRST_FIELD, unmasked);
}

RM_STATUS RRM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target)
{
    constexpr uint32_t TARGET = 24;  // offset in the payload
    return Request(RESCAN, host, port).writeName(TARGET, target).send();
}

// ---- Setting priorities

// Gives priority to a LUN, or takes the priority away. `option` says when the change takes effect.
RM_STATUS RRM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                             uint32_t state, uint32_t option)
{
    constexpr uint32_t LUN = 4, STATE = 8, OPTION = 12, INITIATOR = 32, TARGET = 40;  // offsets in the payload
    return Request(SET_PRIORITY_STATE, host, port)
        .writeWord(LUN, lun)
        .writeWord(STATE, state)
        .writeWord(OPTION, option)
        .writeName(INITIATOR, initiator)
        .writeName(TARGET, target)
        .send();
}

SENT_FIELDS(RM_OAS_LUN_INFO, FIELD(version), FIELD(priority), FIELD(lun), FIELD(state))

// Like RRM_SetOASLunState(), but also sets the level of priority.
RM_STATUS RRM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                            const RM_OAS_LUN_INFO* info)
{
    constexpr uint32_t INFO = 4, OPTION = 16, INITIATOR = 36, TARGET = 44;  // offsets in the payload
    // Agents expect the option in little-endian byte order, although all other numbers are big-endian.
    return Request(SET_PRIORITY, host, port)
        .writeRecord(INFO, info, convertByFields)
        .writeWordLe(OPTION, option)
        .writeName(INITIATOR, initiator)
        .writeName(TARGET, target)
        .send();
}

// ---- Lists of priorities
//
// Each page of these lists contains the total number of entries, and some of the entries. Their byte order is not
// converted.

namespace {

// The request for the LUNs with priority has two versions. They differ in their opcode, their byte order and the
// entries of the reply.
struct ListVersion {
    RequestFormat format;
    // The function that writes a number into the request, in the byte order of this version.
    Request& (Request::*writeNumber)(uint32_t offset, uint32_t value);
    uint32_t totalOffset;  // offset of the total number of entries in the payload of a reply
    uint32_t entrySize;
};

constexpr ListVersion FIRST_VERSION = {.format = PRIORITY_LIST,
                                       .writeNumber = &Request::writeWord,
                                       .totalOffset = 8,
                                       .entrySize = sizeof(RM_OAS_LUN_ENTRY)};
constexpr ListVersion SECOND_VERSION = {.format = PRIORITY_LIST.withOpcode(0x1E8),
                                        .writeNumber = &Request::writeWordLe,
                                        .totalOffset = 12,
                                        .entrySize = sizeof(RM_OAS_LUN_ENTRY_V2)};

class PriorityReader {
public:
    struct ListRequest {
        HBA_NAME host, port, initiator, target;
        uint32_t selector;
    };
    PriorityReader(const ListVersion& version, const ListRequest& request, void* entries, const char* callerName)
        : m_version(version), m_request(request), m_entries(static_cast<uint8_t*>(entries)), m_callerName(callerName)
    {
    }

    // Reads the whole list. `count` is the capacity, and afterwards the total number of entries. Returns
    // RM_STATUS_ERROR_MORE_DATA, and copies nothing, if the list is too small.
    RM_STATUS read(uint32_t& count)
    {
        Request first(m_version.format, m_request.host, m_request.port, m_callerName);
        const uint32_t capacity = count;
        if (const RM_STATUS failed = writeListPageRequest(first, capacity).readWord(m_version.totalOffset, &count))
            return failed;
        if (count > capacity)
            return RM_STATUS_ERROR_MORE_DATA;
        if (count > 0 && !copyPage(first, count))
            return RM_STATUS_ERROR_BAD_DATA;
        return readFurtherPages(count);
    }

private:
    // Writes the fields of a request for the next page. m_next is the index of its first entry.
    Request& writeListPageRequest(Request& request, uint32_t capacity) const
    {
        // Offsets in the payload.
        constexpr uint32_t SELECTOR = 4, FIRST_INDEX = 8, CAPACITY = 12, INITIATOR = 24, TARGET = 32;
        (request.*m_version.writeNumber)(SELECTOR, m_request.selector);
        (request.*m_version.writeNumber)(FIRST_INDEX, m_next);
        (request.*m_version.writeNumber)(CAPACITY, capacity);
        return request.writeName(INITIATOR, m_request.initiator).writeName(TARGET, m_request.target);
    }

    // Copies the entries of one page. Returns false if the page is empty.
    bool copyPage(const Request& request, uint32_t total)
    {
        ByteReader page = request.readReplyPayloadFrom(m_version.totalOffset + sizeof total);
        const uint32_t count = std::min(uint32_t(page.remaining() / m_version.entrySize), total - m_next);
        const size_t size = size_t(count) * m_version.entrySize;
        if (count)
            memcpy(m_entries + size_t(m_next) * m_version.entrySize, page.take(size), size);
        m_next += count;
        return count;
    }

    // Reads all pages after the first one. If the agent rejects the request for a page, sends the request again.
    RM_STATUS readFurtherPages(uint32_t total)
    {
        constexpr int MAX_REQUESTS = 100;
        RM_STATUS lastFailure = RM_STATUS_ERROR;
        for (int sent = 0; m_next < total && sent < MAX_REQUESTS; ++sent) {
            Request request(m_version.format, m_request.host, m_request.port, m_callerName);
            const RM_STATUS failed = writeListPageRequest(request, total).send();
            if (!request.hasReply())
                return RM_STATUS_ERROR;
            if (failed)
                lastFailure = failed;
            else if (!copyPage(request, total))
                return RM_STATUS_ERROR_BAD_DATA;
        }
        return m_next == total ? RM_STATUS_OK : lastFailure;
    }

    const ListVersion& m_version;
    const ListRequest m_request;
    uint8_t* const m_entries;
    const char* const m_callerName;
    uint32_t m_next = 0;
};

template <typename List>
RM_STATUS readLunPriorities(const ListVersion& version, const PriorityReader::ListRequest& request, List* list,
                            const char* callerName = __builtin_FUNCTION())
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // PriorityReader needs a reference to the count. In the first version, list->count is not aligned, so pass a copy.
    uint32_t count = list->count;
    const RM_STATUS status = PriorityReader(version, request, list->entries, callerName).read(count);
    list->count = count;
    return status;
}

}  // namespace

// Lists the LUNs of a target that have priority. `selector` selects the current or the configured priorities.
RM_STATUS RRM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                            RM_OAS_LUN_LIST* list)
{
    return readLunPriorities(FIRST_VERSION, {host, port, initiator, target, selector}, list);
}

// Like RRM_GetOASLunList(), but also reads the level of priority of each LUN.
RM_STATUS RRM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                              RM_OAS_LUN_LIST_V2* list)
{
    return readLunPriorities(SECOND_VERSION, {host, port, initiator, target, selector}, list);
}
