// The requests for DH-CHAP differ only in their opcodes and their records. A request contains one or two records. A
// reply contains a status, and a record or a list.
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"

#include <algorithm>

#include "rmapi/remote/ct/Request.h"

SENT_FIELDS(_RM_DHCHAP_CONFIG, FIELD(localEntity), FIELD(remoteEntity), FIELD(timeout),
            FIELD_RANGE(mode, groupPriority), FIELD(reauthInterval))
SENT_FIELDS(_RM_DHCHAP_SECRET, FIELD(length), FIELD(kind), FIELD(value))
SENT_FIELDS(_RM_DHCHAP_PASSWORD, FIELD(localEntity), FIELD(remoteEntity), FIELD(currentLocal), FIELD(currentRemote),
            FIELD(newLocal), FIELD(newRemote))

namespace {

// Agents send the new secrets in PasswordReply, and the whole record in StateReply, in little-endian byte order. So
// these parts are copied as bytes.
FIELD_LIST(PasswordReply, _RM_DHCHAP_PASSWORD, FIELD(localEntity), FIELD(remoteEntity), FIELD(currentLocal),
           FIELD(currentRemote), BYTES_FROM_TO(newLocal, newRemote))
FIELD_LIST(Entity, HBA_NAME, FIELD(wwn))
FIELD_LIST(StateRequest, _RM_DHCHAP_STATE, FIELD(localEntity), FIELD(remoteEntity))
FIELD_LIST(StateReply, _RM_DHCHAP_STATE, BYTES_FROM_TO(localEntity, reserved))

struct RecordFormat {
    uint32_t size = 0;  // 0 means that the request or reply does not contain this record
    std::span<const RecordField> fields = {};
};

// The format of a record. `FieldList` is the list of its fields, which SENT_FIELDS() or FIELD_LIST() has defined.
template <typename FieldList>
constexpr RecordFormat FORMAT = {sizeof(typename FieldList::Record), FieldList::FIELDS};
constexpr RecordFormat CONFIG = FORMAT<SentFields<_RM_DHCHAP_CONFIG>>;
constexpr RecordFormat SECRET = FORMAT<SentFields<_RM_DHCHAP_SECRET>>;
constexpr RecordFormat PASSWORD = FORMAT<SentFields<_RM_DHCHAP_PASSWORD>>;

// Describes a request: its opcode, and the formats of its records.
struct Command {
    uint16_t opcode;
    RecordFormat firstFormat = {};   // of the first record in the request
    RecordFormat secondFormat = {};  // of the second record in the request
    RecordFormat replyFormat = {};
};

constexpr Command LIST_ENTITIES = {0x1EE};
constexpr Command GET_CONFIG = {0x1F0, CONFIG, {}, CONFIG};
constexpr Command SET_CONFIG = {0x1F1, CONFIG, SECRET};
constexpr Command DELETE_CONFIG = {0x1F2, FORMAT<Entity>, SECRET};
constexpr Command INITIATE = {0x1F3, FORMAT<Entity>};
constexpr Command GET_PASSWORD = {0x1F4, PASSWORD, {}, FORMAT<PasswordReply>};
constexpr Command SET_PASSWORD = {0x1F5, PASSWORD};
constexpr Command GET_STATE = {0x1F6, FORMAT<StateRequest>, {}, FORMAT<StateReply>};

constexpr RequestStyle DHCHAP = {
    .noReplyStatus = RM_STATUS_ERROR,
    .traceFormats = {.entry = nullptr, .traceFlags = TRACE_CT_MEDIUM | TRACE_CT_WHOLE, .after = nullptr}};
constexpr RequestFormat ANY_COMMAND = {DHCHAP, 0, 704, 696, {4, NO_OFFSET}};
constexpr uint32_t RECORDS_OFFSET = 12;                 // offset in the payload of a request
constexpr uint32_t STATUS_OFFSET = 4, DATA_OFFSET = 8;  // offsets in the payload of a reply

// Writes a copy of the record in network byte order into the request. Then erases the copy, because it can contain
// secrets. Does nothing if the request has no such record.
void writeDhchapRecord(Request& request, uint32_t offset, const void* record, const RecordFormat& format)
{
    if (format.size == 0 || request.markFailedIfNull(record, RM_STATUS_ERROR).status())
        return;
    constexpr size_t LARGEST_RECORD_SIZE = sizeof(_RM_DHCHAP_PASSWORD);
    uint8_t wire[LARGEST_RECORD_SIZE] = {};
    convertFieldsByteOrder(wire, record, format.fields);
    request.writeBytes(offset, wire, format.size);
    explicit_bzero(wire, sizeof wire);
}

// Writes the capacity of the list into the request, and then the list itself, without its last 4 bytes. This looks like
// a mistake, but agents have always received this form, so it must not change. Cuts a list that does not fit.
void writeDhchapEntityList(Request& request, const _RM_DHCHAP_ENTITY_LIST& list)
{
    constexpr uint32_t LIST = RECORDS_OFFSET + sizeof list.count;
    const bool isValidCount = list.count <= DHCHAP_MAX_ENTITIES;
    request.markFailedUnless(isValidCount, DHCHAP_STATUS_BAD_VALUE);
    if (!isValidCount) {
        rm_printf("getauthconfiglist: error: count passed in is too big = %d.\n", int(list.count));
        return;
    }
    rm_printf("getauthconfiglist: debug: count passed in is %d.\n", int(list.count));
    const size_t remainingSize = ANY_COMMAND.size - CT_GS3_HEADER_SIZE - LIST;
    const size_t size = std::min<size_t>(list.count * sizeof(HBA_NAME), remainingSize);
    request.writeWord(RECORDS_OFFSET, list.count).writeBytes(LIST, &list, size);
}

// Checks a password record that the agent has sent. It contains two secrets with their lengths. The request fails if
// such a length is larger than the field of the secret.
void markFailedIfSecretIsTooLong(Request& request, const uint8_t* password)
{
    for (const size_t secret :
         {offsetof(_RM_DHCHAP_PASSWORD, currentLocal), offsetof(_RM_DHCHAP_PASSWORD, currentRemote)})
        request.markFailedUnless(loadBe<uint16_t>(password + secret) <= sizeof _RM_DHCHAP_SECRET::value,
                                 RM_STATUS_ERROR_BAD_DATA);
}

// Reads the reply to a DH-CHAP command. `list` is the caller's list, or null if the reply contains a record. This
// record is copied to `output`.
RM_STATUS readDhchapReply(Request& request, const Command& command, _RM_DHCHAP_ENTITY_LIST* list, void* output)
{
    const uint32_t length = request.exchange().replyLength();
    if (length < CT_GS3_HEADER_SIZE + DATA_OFFSET || length > CT_REPLY_SIZE)
        return RM_STATUS_ERROR;
    if (const RM_STATUS failed = request.readStatus(STATUS_OFFSET))
        return failed;
    if (list)
        return request.readList({.count = DATA_OFFSET,
                                 .entries = DATA_OFFSET + sizeof list->count,
                                 .tooSmallStatus = RM_STATUS_ERROR_BUFFER_TOO_SMALL},
                                list->entities, &list->count, copyUnchanged);
    const uint8_t* wire = request.findReplyBytes(DATA_OFFSET, command.replyFormat.size);
    if (wire && command.opcode == GET_PASSWORD.opcode)
        markFailedIfSecretIsTooLong(request, wire);
    if (request.status() == RM_STATUS_OK)
        convertFieldsByteOrder(output, wire, command.replyFormat.fields);
    return request.status();
}

// Sends a DH-CHAP command to the agent. `first` and `second` are the records of the request. `output` receives the
// record or the list of the reply.
RM_STATUS dhchapAuthentication(const HBA_NAME& host, const HBA_NAME& port, const Command& command, const void* first,
                               const void* second, void* output)
{
    Request request(ANY_COMMAND.withOpcode(command.opcode), host, port);
    if (const RM_STATUS failed = request.markFailedIfNull(first, RM_STATUS_ERROR).status())
        return failed;
    // Only LIST_ENTITIES sends and receives a list. The records of all other commands have a fixed size.
    const bool readsList = command.opcode == LIST_ENTITIES.opcode;
    auto* const list = readsList ? static_cast<_RM_DHCHAP_ENTITY_LIST*>(output) : nullptr;
    if (list)
        writeDhchapEntityList(request, *list);
    writeDhchapRecord(request, RECORDS_OFFSET, first, command.firstFormat);
    writeDhchapRecord(request, RECORDS_OFFSET + command.firstFormat.size, second, command.secondFormat);
    const RM_STATUS failed = request.send();
    return failed ? failed : readDhchapReply(request, command, list, output);
}

// Sends a command that reads no data. (dhchapAuthentication() must keep its name, because the trace lines contain it.)
RM_STATUS sendDhchapRequest(const HBA_NAME& host, const HBA_NAME& port, const Command& command, const void* first,
                            const void* second = nullptr)
{
    return dhchapAuthentication(host, port, command, first, second, nullptr);
}

// Sends a command that reads data. The agent receives the record or list, and sends it back with the data.
RM_STATUS readDhchapData(const HBA_NAME& host, const HBA_NAME& port, const Command& command, void* record)
{
    return dhchapAuthentication(host, port, command, record, nullptr, record);
}

}  // namespace

RM_STATUS RRM_GetAuthConfigList(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list)
{
    return readDhchapData(host, port, LIST_ENTITIES, list);
}

RM_STATUS RRM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config)
{
    return readDhchapData(host, port, GET_CONFIG, config);
}

RM_STATUS RRM_SetAuthenticationConfig(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                      const _RM_DHCHAP_SECRET* secret)
{
    return sendDhchapRequest(host, port, SET_CONFIG, config, secret);
}

RM_STATUS RRM_DeleteAuthenticationConfig(HBA_NAME host, HBA_NAME port, HBA_NAME entity, const _RM_DHCHAP_SECRET* secret)
{
    return sendDhchapRequest(host, port, DELETE_CONFIG, &entity, secret);
}

RM_STATUS RRM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity)
{
    return sendDhchapRequest(host, port, INITIATE, &entity);
}

RM_STATUS RRM_GetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_PASSWORD* password)
{
    return readDhchapData(host, port, GET_PASSWORD, password);
}

RM_STATUS RRM_SetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password)
{
    return sendDhchapRequest(host, port, SET_PASSWORD, password);
}

RM_STATUS RRM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state)
{
    return readDhchapData(host, port, GET_STATE, state);
}
