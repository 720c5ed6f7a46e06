#include "rmapi/remote/requests/RrmApiLinks.h"

#include <algorithm>
#include <numeric>

#include "rmapi/config/links/TransceiverPages.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle PLAIN = {.noReplyStatus = RM_STATUS_ERROR};
constexpr RequestStyle UNTRACED = {.noReplyStatus = RM_STATUS_ERROR, .traceFormats = NO_TRACE};
constexpr RequestStyle EXTENDED = {
    .rule = rule::statusWord, .type = CT_GS4, .traceFormats = {.failed = "%s failed. Status=%d\n"}};

constexpr RequestRow SET_TRUNK_MODE = {PLAIN, 0x760, CT_REQUEST_SIZE, 108};
constexpr RequestRow TRUNK_INFO = {EXTENDED, 0x761, 264, 324};
constexpr RequestRow FLASH_PART = {EXTENDED, 0x775, 260, 252, {4, 12}};
constexpr RequestRow TRANSCEIVER = {UNTRACED, 0x1FE, 1068, 1064, {4, NO_OFFSET}};
constexpr RequestRow TRUNK_TRANSCEIVERS = {UNTRACED, 0x1FD, 1068, 3912, {4, NO_OFFSET}, 30};

// ---- Trunks

RM_STATUS RRM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode)
{
    return Request(SET_TRUNK_MODE, host, port).word(4, uint32_t(mode)).send();
}

RM_STATUS RRM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info)
{
    constexpr uint32_t RECORD = 8, NUMBERS_SIZE = offsetof(RM_TRUNK_INFO, linkMap);
    Request request(TRUNK_INFO, host, port);
    RM_TRUNK_INFO told{};
    if (const RM_STATUS failed = request.require(info).readWords(RECORD, &told, NUMBERS_SIZE / sizeof(uint32_t)))
        return failed;
    if (told.portCount > TRUNK_MAX_LINKS || told.trunkCount > TRUNK_MAX_LINKS)
        return RM_STATUS_ERROR_BAD_DATA;

    // Older agents send no link map, or zeros in its place.
    const uint8_t* map = request.replyAt(RECORD + NUMBERS_SIZE).take(sizeof told.linkMap);
    if (map && std::any_of(map, map + sizeof told.linkMap, [](uint8_t link) { return link != 0; })) {
        memcpy(told.linkMap, map, sizeof told.linkMap);
    } else {
        for (auto& links : told.linkMap)
            std::iota(links, std::end(links), 0);
    }
    memcpy(info, &told, offsetof(RM_TRUNK_INFO, reserved));
    return RM_STATUS_OK;
}

RM_STATUS RRM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id)
{
    return Request(FLASH_PART, host, port).readWord(8, id);
}

// ---- Transceivers

constexpr RecordField numbersOfPage(size_t page, size_t begin, size_t end)
{
    return fieldsAt<uint16_t>(page + begin, page + end);
}

// The record travels whole; these are turned round.
TRAVELS(RM_SFF_DATA, numbersOfPage(offsetof(Record, pageA0), sfp::WAVELENGTH, sfp::WAVELENGTH + 2),
        numbersOfPage(offsetof(Record, pageA2), 0, sfp::THRESHOLDS_END),
        numbersOfPage(offsetof(Record, pageA2), sfp::TEMPERATURE, sfp::RX_POWER + 2), FIELD(summary.Wavelength),
        fieldsAt<uint32_t>(offsetof(Record, summary.Temperature), offsetof(Record, summary.VendorOui)))

// In both replies.
constexpr uint32_t AGENT_STATUS = 4, RECORD_LENGTH = 8;

// Sends, and tells how many bytes each record has.
static RM_STATUS askForRecords(Request& request, const uint32_t* room, uint32_t leastReply, uint32_t& length)
{
    if (request.require(room).status() || request.word(12, *room).send())
        return request.status();
    const uint32_t size = request.exchange().replyLength();
    length = request.replyAt(RECORD_LENGTH).u32be();
    const bool isPossible = size >= leastReply && size <= CT_REPLY_SIZE && length <= sizeof(RM_SFF_DATA);
    return request.require(isPossible && length <= *room, RM_STATUS_ERROR).status();
}

// What a shorter record lacks stays as it was.
static void takeRecord(const uint8_t* wire, uint32_t length, RM_SFF_DATA* to)
{
    length -= length % sizeof(uint32_t);
    RM_SFF_DATA record{};
    memcpy(&record, wire, length);
    transfer(&record, &record);
    // A text that fills its field still has a place for its end.
    RM_SFF_SUMMARY& summary = record.summary;
    for (char* end : {std::end(summary.VendorName), std::end(summary.VendorPN), std::end(summary.VendorRev),
                      std::end(summary.VendorSN), std::end(summary.DateCode)})
        end[-1] = 0;
    memcpy(to, &record, length);
}

RM_STATUS RRM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size)
{
    constexpr uint32_t RECORD = 12;
    Request request(TRANSCEIVER, host, port);
    uint32_t length = 0;
    if (const RM_STATUS failed = askForRecords(request.require(data), size, TRANSCEIVER.replyCapacity, length))
        return failed;
    if (const uint8_t* wire = request.take(RECORD, length))
        takeRecord(wire, length, data);
    return request.readStatus(AGENT_STATUS);
}

RM_STATUS RRM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA* data, uint32_t* size)
{
    constexpr uint32_t LANE_COUNT = 12, RECORDS = 16, LEAST_REPLY = 2016;
    constexpr size_t EACH = sizeof(RM_SFF_DATA);
    Request request(TRUNK_TRANSCEIVERS, host, port);
    uint32_t length = 0;
    if (const RM_STATUS failed = askForRecords(request.require(data), size, LEAST_REPLY, length))
        return failed;
    const size_t begun = (request.replyAt(RECORDS).remaining() + EACH - 1) / EACH;
    const size_t lanes = std::min<size_t>(request.replyAt(LANE_COUNT).u32le(), begun);
    if (offsetof(RM_TRUNKED_SFF_DATA, lanes) + lanes * EACH > *size)
        return RM_STATUS_ERROR;
    const uint8_t* wire = request.take(RECORDS, lanes ? (lanes - 1) * EACH + length : 0);
    if (!wire)
        return request.status();
    data->laneCount = uint32_t(lanes);
    for (size_t lane = 0; lane < lanes; ++lane)
        takeRecord(wire + lane * EACH, length, &data->lanes[lane]);
    return request.readStatus(AGENT_STATUS);
}
