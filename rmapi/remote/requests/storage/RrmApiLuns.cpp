#include "rmapi/remote/requests/storage/RrmApiLuns.h"

#include <algorithm>

#include "rmapi/remote/ct/Request.h"
#include "rmapi/storage/Luns.h"

constexpr RequestStyle LUNS = {.rule = rule::vendorReject};

constexpr RequestRow LUN_LIST = {LUNS, 0x1E1, 136, CT_REPLY_SIZE, {16, NO_OFFSET}};
constexpr RequestRow SET_MASK = {LUNS, 0x1E2, 152, 112, {32, NO_OFFSET}};
constexpr RequestRow PORT_UNMASKED = {LUNS, 0x1E3, 128, 112, {16, NO_OFFSET}};
constexpr RequestRow TARGET_UNMASKED = {LUNS, 0x1E4, 136, 112, {16, NO_OFFSET}};
constexpr RequestRow RESCAN = {LUNS, 0x1E5, 136, 112, {16, NO_OFFSET}};
constexpr RequestRow SET_PRIORITY_STATE = {LUNS, 0x1E6, 152, CT_REPLY_SIZE, {16, NO_OFFSET}};
constexpr RequestRow PRIORITY_LIST = {LUNS, 0x1E7, 144, CT_REPLY_SIZE, {16, NO_OFFSET}};
constexpr RequestRow SET_PRIORITY = {LUNS, 0x1EB, 156, CT_REPLY_SIZE, {20, NO_OFFSET}};

// ---- Masks

RM_STATUS RRM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list)
{
    constexpr uint32_t LIST = 8;
    Request request(LUN_LIST, host, port);
    uint32_t count = 0;
    if (const RM_STATUS failed = request.require(list, RM_STATUS_ERROR_NULL_BUFFER)
                                     .word(4, selector)
                                     .name(24, target)
                                     .readWord(LIST, &count))
        return failed;
    if (count > list->count) {
        list->count = count;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    request.require(count <= CT_REPLY_SIZE / sizeof(RM_LunEntry), RM_STATUS_ERROR_BAD_DATA);
    if (const RM_STATUS failed = request.readBytes(LIST, list, sizeof *list + count * sizeof(RM_LunEntry)))
        return failed;
    Swap_GLL_RM_LunList(list, int(count));
    return RM_STATUS_OK;
}

RM_STATUS RRM_SetLunMask(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun,
                         uint32_t count, uint32_t operation)
{
    return Request(SET_MASK, host, port)
        .word(4, scope)
        .word(8, firstLun)
        .word(12, count)
        .word(16, operation)
        .name(40, target)
        .send();
}

RM_STATUS RRM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked)
{
    return Request(PORT_UNMASKED, host, port).word(4, selector).readWord(4, unmasked);
}

RM_STATUS RRM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked)
{
    return Request(TARGET_UNMASKED, host, port).word(4, selector).name(24, target).readWord(4, unmasked);
}

RM_STATUS RRM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target)
{
    return Request(RESCAN, host, port).name(24, target).send();
}

// ---- Setting priorities

RM_STATUS RRM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                             uint32_t state, uint32_t option)
{
    return Request(SET_PRIORITY_STATE, host, port)
        .word(4, lun)
        .word(8, state)
        .word(12, option)
        .name(32, initiator)
        .name(40, target)
        .send();
}

TRAVELS(RM_OAS_LUN_INFO, FIELD(version), FIELD(priority), FIELD(lun), FIELD(state))

RM_STATUS RRM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                            const RM_OAS_LUN_INFO* info)
{
    return Request(SET_PRIORITY, host, port)
        .record(4, info, convertByFields)
        .wordLe(16, option)
        .name(36, initiator)
        .name(44, target)
        .send();
}

// ---- Lists of priorities. Every page tells the total, and behind it entries as they stand in memory.

namespace {

struct ListVersion {
    RequestRow row;
    Request& (Request::*number)(uint32_t offset, uint32_t value);  // how the numbers of a request travel
    uint32_t total;                                                // where it stands in a reply
    uint32_t entrySize;
};

constexpr ListVersion FIRST_VERSION = {PRIORITY_LIST, &Request::word, 8, sizeof(RM_OAS_LUN_ENTRY)};
constexpr ListVersion SECOND_VERSION = {PRIORITY_LIST.withOpcode(0x1E8), &Request::wordLe, 12,
                                        sizeof(RM_OAS_LUN_ENTRY_V2)};

class PriorityReader {
public:
    struct Question {
        HBA_NAME host, port, initiator, target;
        uint32_t selector;
    };
    PriorityReader(const ListVersion& version, const Question& question, void* entries, const char* builder)
        : m_version(version), m_question(question), m_entries(static_cast<uint8_t*>(entries)), m_builder(builder)
    {
    }

    // count: the room, then the total.
    RM_STATUS read(uint32_t& count)
    {
        Request first(m_version.row, m_question.host, m_question.port, m_builder);
        const uint32_t room = count;
        if (const RM_STATUS failed = ask(first, room).readWord(m_version.total, &count))
            return failed;
        if (count > room)
            return RM_STATUS_ERROR_MORE_DATA;
        return count == 0 || takeEntries(first, count) ? readFurtherPages(count) : RM_STATUS_ERROR_BAD_DATA;
    }

private:
    Request& ask(Request& request, uint32_t room) const
    {
        (request.*m_version.number)(4, m_question.selector);
        (request.*m_version.number)(8, m_next);
        (request.*m_version.number)(12, room);
        return request.name(24, m_question.initiator).name(32, m_question.target);
    }

    // False when the page holds none.
    bool takeEntries(const Request& request, uint32_t total)
    {
        ByteReader page = request.replyAt(m_version.total + sizeof total);
        const uint32_t count = std::min(uint32_t(page.remaining() / m_version.entrySize), total - m_next);
        const size_t size = size_t(count) * m_version.entrySize;
        if (count)
            memcpy(m_entries + size_t(m_next) * m_version.entrySize, page.take(size), size);
        m_next += count;
        return count;
    }

    // A page that is refused is asked for again.
    RM_STATUS readFurtherPages(uint32_t total)
    {
        constexpr int MOST_REQUESTS = 100;
        RM_STATUS lastRefusal = RM_STATUS_ERROR;
        for (int sent = 0; m_next < total && sent < MOST_REQUESTS; ++sent) {
            Request request(m_version.row, m_question.host, m_question.port, m_builder);
            const RM_STATUS refused = ask(request, total).send();
            if (!request.hasReply())
                return RM_STATUS_ERROR;
            if (refused)
                lastRefusal = refused;
            else if (!takeEntries(request, total))
                return RM_STATUS_ERROR_BAD_DATA;
        }
        return m_next == total ? RM_STATUS_OK : lastRefusal;
    }

    const ListVersion& m_version;
    const Question m_question;
    uint8_t* const m_entries;
    const char* const m_builder;
    uint32_t m_next = 0;
};

template <typename List>
RM_STATUS readPriorities(const ListVersion& version, const PriorityReader::Question& question, List* list,
                         const char* builder = __builtin_FUNCTION())
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    uint32_t count = list->count;  // which is not aligned in the first version
    const RM_STATUS status = PriorityReader(version, question, list->entries, builder).read(count);
    list->count = count;
    return status;
}

}  // namespace

RM_STATUS RRM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                            RM_OAS_LUN_LIST* list)
{
    return readPriorities(FIRST_VERSION, {host, port, initiator, target, selector}, list);
}

RM_STATUS RRM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                              RM_OAS_LUN_LIST_V2* list)
{
    return readPriorities(SECOND_VERSION, {host, port, initiator, target, selector}, list);
}
