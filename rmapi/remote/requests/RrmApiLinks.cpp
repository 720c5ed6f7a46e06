#include "rmapi/remote/requests/RrmApiLinks.h"

#include <algorithm>
#include <numeric>

#include "rmapi/config/links/TransceiverPages.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle PLAIN = {.noReplyStatus = RM_STATUS_ERROR};
constexpr RequestStyle UNTRACED = {.noReplyStatus = RM_STATUS_ERROR, .traceFormats = NO_TRACE};
constexpr RequestStyle GS4 = {
    .rule = rule::getStatusWordOrError, .type = CT_GS4, .traceFormats = {.failed = "%s failed. Status=%d\n"}};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
constexpr RequestFormat SET_TRUNK_MODE = {PLAIN, 0x760, CT_REQUEST_SIZE, 108};
constexpr RequestFormat TRUNK_INFO = {GS4, 0x761, 264, 324};
constexpr RequestFormat FLASH_PART = {GS4, 0x775, 260, 252, {4, 12}};
constexpr RequestFormat TRANSCEIVER = {UNTRACED, 0x1FE, 1068, 1064, {4, NO_OFFSET}};
constexpr RequestFormat TRUNK_TRANSCEIVERS = {UNTRACED, 0x1FD, 1068, 3912, {4, NO_OFFSET}, 30};

// ---- Trunks

RM_STATUS RRM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode)
{
    return Request(SET_TRUNK_MODE, host, port).writeWord(FIRST_FIELD, uint32_t(mode)).send();
}

RM_STATUS RRM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info)
{
    constexpr uint32_t RECORD = 8, NUMBERS_SIZE = offsetof(RM_TRUNK_INFO, linkMap);
    Request request(TRUNK_INFO, host, port);
    RM_TRUNK_INFO received{};
    // readWords() sends the request, and reads the numbers before the link map.
    if (const RM_STATUS failed =
            request.markFailedIfNull(info).readWords(RECORD, &received, NUMBERS_SIZE / sizeof(uint32_t)))
        return failed;
    if (received.portCount > TRUNK_MAX_LINKS || received.trunkCount > TRUNK_MAX_LINKS)
        return RM_STATUS_ERROR_BAD_DATA;

    // Older agents send no link map, or a map of zeros. Then assume that the links of each trunk have the numbers 0, 1,
    // 2 and so on.
    const uint8_t* map = request.readReplyPayloadFrom(RECORD + NUMBERS_SIZE).take(sizeof received.linkMap);
    if (map && std::any_of(map, map + sizeof received.linkMap, [](uint8_t link) { return link != 0; })) {
        memcpy(received.linkMap, map, sizeof received.linkMap);
    } else {
        for (auto& links : received.linkMap)
            std::iota(links, std::end(links), 0);
    }
    memcpy(info, &received, offsetof(RM_TRUNK_INFO, reserved));
    return RM_STATUS_OK;
}

// Reads the number of the flash memory chip's type. The manufacturer of the adapter defines these numbers.
RM_STATUS RRM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id)
{
    constexpr uint32_t ID = 8;  // offset in the payload
    return Request(FLASH_PART, host, port).readWord(ID, id);
}

// ---- Transceivers

// Describes the 16-bit numbers from byte `begin` to byte `end` of a page of the transceiver's memory. pageOffset is the
// offset of the page in the record.
constexpr RecordField make16BitFields(size_t pageOffset, size_t begin, size_t end)
{
    return makeNumbersField<uint16_t>(pageOffset + begin, pageOffset + end);
}

// Lists the fields of RM_SFF_DATA that are numbers, because their byte order must be converted. copyTransceiverData()
// copies all other bytes without a change.
SENT_FIELDS(RM_SFF_DATA, make16BitFields(offsetof(Record, pageA0), sfp::WAVELENGTH, sfp::WAVELENGTH + 2),
            make16BitFields(offsetof(Record, pageA2), 0, sfp::THRESHOLDS_END),
            make16BitFields(offsetof(Record, pageA2), sfp::TEMPERATURE, sfp::RX_POWER + 2), FIELD(summary.Wavelength),
            WORDS_FROM_TO(summary.Temperature, summary.RxPower))

// Offsets in the payload of replies with the data of transceivers.
constexpr uint32_t AGENT_STATUS = 4, RECORD_LENGTH = 8;

// Sends the request, and checks the length of the reply. Stores in `recordLength` how many bytes of each record contain
// data. *capacity is the size of the caller's buffer.
static RM_STATUS sendAndGetRecordLength(Request& request, const uint32_t* capacity, uint32_t minReplyLength,
                                        uint32_t& recordLength)
{
    constexpr uint32_t CAPACITY_OFFSET = 12;  // in the payload
    if (const RM_STATUS failed = request.markFailedIfNull(capacity).status())
        return failed;
    if (const RM_STATUS failed = request.writeWord(CAPACITY_OFFSET, *capacity).send())
        return failed;
    const uint32_t replyLength = request.exchange().replyLength();
    recordLength = request.readReplyPayloadFrom(RECORD_LENGTH).u32be();
    const bool isValidReply =
        replyLength >= minReplyLength && replyLength <= CT_REPLY_SIZE && recordLength <= sizeof(RM_SFF_DATA);
    return request.markFailedUnless(isValidReply && recordLength <= *capacity, RM_STATUS_ERROR).status();
}

// Copies the first `length` bytes of a record to *to, and converts them to host byte order. The other bytes of *to stay
// unchanged.
static void copyTransceiverData(const uint8_t* wire, uint32_t length, RM_SFF_DATA* to)
{
    length -= length % sizeof(uint32_t);
    RM_SFF_DATA record{};
    memcpy(&record, wire, length);
    convertRecordByteOrder(&record, &record);
    // If a text fills its whole field, it has no NUL at its end. So replace its last character with a NUL.
    RM_SFF_SUMMARY& summary = record.summary;
    for (char* end : {std::end(summary.VendorName), std::end(summary.VendorPN), std::end(summary.VendorRev),
                      std::end(summary.VendorSN), std::end(summary.DateCode)})
        end[-1] = 0;
    memcpy(to, &record, length);
}

// Reads the data of the port's transceiver.
RM_STATUS RRM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size)
{
    constexpr uint32_t RECORD = 12;  // offset in the payload
    Request request(TRANSCEIVER, host, port);
    request.markFailedIfNull(data);
    uint32_t length = 0;
    if (const RM_STATUS failed = sendAndGetRecordLength(request, size, TRANSCEIVER.replyCapacity, length))
        return failed;
    if (const uint8_t* wire = request.findReplyBytes(RECORD, length))
        copyTransceiverData(wire, length, data);
    return request.readStatus(AGENT_STATUS);
}

// Reads the data of the transceivers of a trunk, one for each lane.
RM_STATUS RRM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA* data, uint32_t* size)
{
    constexpr uint32_t LANE_COUNT = 12, RECORDS = 16;  // offsets in the payload
    constexpr uint32_t MIN_REPLY_LENGTH = 2016;
    constexpr size_t RECORD_SIZE = sizeof(RM_SFF_DATA);
    Request request(TRUNK_TRANSCEIVERS, host, port);
    request.markFailedIfNull(data);
    uint32_t recordLength = 0;
    if (const RM_STATUS failed = sendAndGetRecordLength(request, size, MIN_REPLY_LENGTH, recordLength))
        return failed;
    // Each record occupies RECORD_SIZE bytes, but only the first recordLength bytes contain data. The reply can end
    // after the data of the last record. So round up.
    const size_t recordCount = (request.readReplyPayloadFrom(RECORDS).remaining() + RECORD_SIZE - 1) / RECORD_SIZE;
    // Agents send the number of lanes in little-endian byte order, although all other numbers are big-endian.
    const size_t lanes = std::min<size_t>(request.readReplyPayloadFrom(LANE_COUNT).u32le(), recordCount);
    if (offsetof(RM_TRUNKED_SFF_DATA, lanes) + lanes * RECORD_SIZE > *size)
        return RM_STATUS_ERROR;
    const uint8_t* wire = request.findReplyBytes(RECORDS, getMinLengthOfRecords<RM_SFF_DATA>(lanes, recordLength));
    if (!wire)
        return request.status();
    data->laneCount = uint32_t(lanes);
    for (size_t lane = 0; lane < lanes; ++lane)
        copyTransceiverData(wire + lane * RECORD_SIZE, recordLength, &data->lanes[lane]);
    return request.readStatus(AGENT_STATUS);
}
