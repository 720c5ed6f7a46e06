// Describes requests to agents in tables, and sends them.
//
// A RequestStyle contains what all requests of a subject have in common. A RequestRow describes one request. The
// function that sends the request then only has to write and read the fields:
//
//     constexpr RequestStyle DCB = {.rule = rule::vendorByte};
//
//     //                               style, opcode, size, size of the reply buffer, {offset of port, offset of host}
//     constexpr RequestRow GET_LLDP = {DCB, 0x401, 124, CT_REPLY_SIZE, {4, 12}};
//     constexpr RequestRow SET_LLDP = {DCB, 0x402, 164, CT_REPLY_SIZE, {4, 12}};
//     constexpr RequestRow FCF_LIST = {DCB, 0x40F, 128};
//
//     RM_STATUS RRM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp)
//     {
//         return Request(GET_LLDP, host, port).read(4, lldp, swap_CeeLldp);
//     }
//
//     RM_STATUS RRM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp)
//     {
//         return Request(SET_LLDP, host, port).record(20, lldp, swap_CeeLldp).send();
//     }
//
//     RM_STATUS RRM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list)
//     {
//         return Request(FCF_LIST, host, port)
//             .word(4, list->count)
//             .readList({.count = 4, .entries = 12}, list->entries, &list->count, convertByFields);
//     }
//
// All sizes include the header. All offsets count from the beginning of the payload, in the request and in the reply.
// Numbers are big-endian on the network, unless the comment of a function says otherwise. Bytes that you do not write
// are sent as zeros.
//
// When a step fails, the following steps of the same request do nothing and return the same status. The request is sent
// by the first call to send() or to a read function, and only once. So you can read a reply in several steps. If a read
// function fails, it does not change the variable of its caller.
#pragma once

#include <string_view>
#include <type_traits>

#include "common/Log.h"
#include "rmapi/remote/ct/RecordFields.h"
#include "rmapi/remote/ct/ReplyRules.h"

// ---- Rows

// Formats of the trace lines that a request writes. The first argument of each format is the name of the request. The
// comments list the further arguments. A line is not written if its format is null.
struct RequestTrace {
    const char* entry = "%s:";     // when the request is created; only with the trace flag TRACE_ENTRY
    uint32_t bits = TRACE_REMOTE;  // trace flags of the lines below
    const char* before = "\n%s: Before call IssueMgmtCmd: rSize=%08x";             // size of the reply buffer
    const char* after = "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x";  // status, length of the reply
    const char* succeeded = nullptr;  // the rule of the request returned RM_STATUS_OK
    const char* failed = nullptr;     // the rule returned an error: the status
    const char* unknown = nullptr;    // replaces `failed` if the agent does not support the command: the status
    const char* badLength = nullptr;  // sendAndCheckLength() failed: length of the reply
    const char* accepted = nullptr;   // the agent accepted the request, with TRACE_DETAIL: length of the reply
};

constexpr RequestTrace NO_TRACE = {.entry = nullptr, .before = nullptr, .after = nullptr};

struct RequestStyle {
    ReplyRule rule = rule::vendorReject;
    CtRequestType type = CT_GS3;
    // The status for hosts that are not managed through an agent. This is checked first. RM_STATUS_OK means that it is
    // not checked here; then send() returns RM_STATUS_ERROR_NOT_SUPPORTED for such hosts.
    RM_STATUS otherHostStatus = RM_STATUS_OK;
    // The status if no reply arrives. RM_STATUS_OK means that the status says why no reply arrived.
    RM_STATUS noReplyStatus = RM_STATUS_OK;
    RequestTrace traceFormats = {};

    constexpr RequestStyle withRule(ReplyRule other) const
    {
        return {other, type, otherHostStatus, noReplyStatus, traceFormats};
    }
};

constexpr uint32_t NO_OFFSET = UINT32_MAX;  // means that the request or reply does not have this field

struct NameOffsets {
    uint32_t port = 8;
    uint32_t host = 16;
};

struct RequestRow {
    RequestStyle style;
    uint16_t opcode;
    uint32_t size = CT_REQUEST_SIZE;
    uint32_t replyCapacity = CT_REPLY_SIZE;
    NameOffsets nameOffsets = {};
    // The time limit for long operations, and for a request that is repeated because the connection was lost. For other
    // requests, the limit is gOOB_Timeout.
    uint32_t timeoutSeconds = 4;
    // The name in all trace lines except the first. Null for the name of the calling function.
    const char* traceName = nullptr;

    // Return a copy of the row in which one value is different.
    constexpr RequestRow withSize(uint32_t other) const { return withMember(&RequestRow::size, other); }
    constexpr RequestRow withReplyCapacity(uint32_t other) const
    {
        return withMember(&RequestRow::replyCapacity, other);
    }
    constexpr RequestRow withOpcode(uint16_t other) const { return withMember(&RequestRow::opcode, other); }

private:
    template <typename Value>
    constexpr RequestRow withMember(Value RequestRow::*member, Value value) const
    {
        RequestRow row = *this;
        row.*member = value;
        return row;
    }
};

// Says where the parts of a list are in a reply.
struct ListOffsets {
    uint32_t count;
    uint32_t entries;
    uint32_t neededCount = NO_OFFSET;  // the number of entries, in replies with the status RM_STATUS_ERROR_MORE_DATA
    RM_STATUS tooSmallStatus = RM_STATUS_ERROR_MORE_DATA;  // returned if the caller's list is too small
};

// ---- Converters between host order and network order
//
// The functions of the class Request take a converter, which they call as convert(Record* to, const Record* from). Use
// a swap_* function of ByteOrder.h, or one of these.

// Copies the record without converting it.
inline constexpr auto copyUnchanged = []<typename Record>(Record* to, const Record* from) {
    memcpy(to, from, sizeof *to);
};
// Converts the fields that TRAVELS() lists for the record (see RecordFields.h).
inline constexpr auto convertByFields = []<typename Record>(Record* to, const Record* from) { transfer(to, from); };
// Reverses the bytes of each 32-bit word, even if the word contains smaller fields.
inline constexpr auto convertByWords = []<typename Record>(Record* to, const Record* from) {
    static_assert(sizeof(Record) % sizeof(uint32_t) == 0);
    static constexpr RecordField WORDS[] = {fieldsAt<uint32_t>(0, sizeof(Record))};
    transferFields(to, from, WORDS);
};

// Returns the smallest size that a reply needs for this number of records. Agents can omit unused bytes at the end of a
// reply. So only wireSize bytes of the last record are needed.
template <typename Record>
constexpr size_t sizeOfRecords(size_t count, size_t wireSize)
{
    return count ? (count - 1) * sizeof(Record) + wireSize : 0;
}

// ---- One request

class Request {
public:
    Request(const RequestRow& row, HBA_NAME host, HBA_NAME port, const char* callerName = __builtin_FUNCTION());

    // Makes the request fail with this status if the condition is false. Nothing is sent in this case.
    Request& require(bool condition, RM_STATUS failureStatus = RM_STATUS_ERROR_INVALID_ARG);
    RM_STATUS status() const { return m_status; }  // the first failure so far, or RM_STATUS_OK

    // ---- Write the fields
    //
    // The status becomes RM_STATUS_ERROR_INVALID_ARG if a pointer is null, or if a field does not fit into the request.

    Request& byte(uint32_t offset, uint8_t value) { return bytes(offset, &value, sizeof value); }
    Request& word(uint32_t offset, uint32_t value) { return wordLe(offset, byteSwap(value)); }
    // Writes a little-endian number.
    Request& wordLe(uint32_t offset, uint32_t value) { return bytes(offset, &value, sizeof value); }
    Request& name(uint32_t offset, HBA_NAME name) { return bytes(offset, &name, sizeof name); }
    Request& bytes(uint32_t offset, const void* from, size_t size);
    Request& words(uint32_t offset, const void* from, size_t count);
    // Writes a text into a field of this width. The text is shortened so that it ends with a NUL.
    Request& text(uint32_t offset, const char* text, size_t width);

    template <typename Record, typename Convert>
    Request& record(uint32_t offset, const Record* from, Convert convert)
    {
        if (require(from).status())
            return *this;
        Record wire;
        memset(static_cast<void*>(&wire), 0, sizeof wire);  // also clears the gaps between the members
        convert(&wire, from);
        return bytes(offset, &wire, sizeof wire);
    }
    // Writes a record, and sets the byte at givenOffset to 1. Writes nothing if the pointer is null.
    template <typename Record, typename Convert>
    Request& optionalRecord(uint32_t offset, uint32_t givenOffset, const Record* from, Convert convert)
    {
        return from ? record(offset, from, convert).byte(givenOffset, 1) : *this;
    }

    // ---- Send the request

    // Sends the request and waits for the reply. Returns the status that the rule of the request finds in the reply. If
    // there is no reply, returns the reason.
    RM_STATUS send();
    // Like send(), but returns RM_STATUS_ERROR_BAD_DATA if the length of the reply is outside these limits.
    RM_STATUS sendAndCheckLength(uint32_t minLength, uint32_t maxLength = UINT32_MAX);

    // ---- Read the reply
    //
    // These functions first call send(), and return its status if it fails. They return RM_STATUS_ERROR_INVALID_ARG,
    // without sending the request, if a pointer is null, and RM_STATUS_ERROR_BAD_DATA if the reply is too short.

    RM_STATUS readBytes(uint32_t offset, void* to, size_t size);
    RM_STATUS readWords(uint32_t offset, void* to, size_t count);
    // Reads a word that contains a status, and returns this status.
    RM_STATUS readStatus(uint32_t offset);

    template <typename Number>
    RM_STATUS readWord(uint32_t offset, Number* to)
    {
        uint32_t value = 0;
        if (require(to).readWords(offset, &value, 1) == RM_STATUS_OK)
            *to = Number(value);
        return m_status;
    }

    // Reads a record. Only its first wireSize bytes must be in the reply; the converter does not need the others.
    template <typename Record, typename Convert>
    RM_STATUS read(uint32_t offset, Record* to, Convert convert, size_t wireSize = sizeof(Record))
    {
        if (const uint8_t* wire = require(to).take(offset, wireSize)) {
            Record received{};
            memcpy(static_cast<void*>(&received), wire, wireSize);
            convert(to, &received);
        }
        return m_status;
    }

    // Reads a list. Before the call, *count is the capacity of the list. Afterwards, it is the number of entries that
    // were read. If the list is too small, no entry is read, *count is the number of entries in the reply, and the
    // function returns the tooSmallStatus.
    template <typename Entry, typename Count, typename Convert>
    RM_STATUS readList(const ListOffsets& offsets, Entry* entries, Count* count, Convert convert)
    {
        if (!count)
            return require(false).status();
        uint32_t entryCount = uint32_t(*count);
        if (const uint8_t* wire = findReplyList(offsets, sizeof(Entry), entryCount))
            convertEntries(wire, entries, entryCount, convert);
        *count = Count(entryCount);
        return m_status;
    }

    // ---- For replies that the functions above cannot read

    // Sends the request, and returns a pointer to these bytes of the reply. Returns null if the request has failed or
    // the reply is too short.
    const uint8_t* take(uint32_t offset, size_t size);
    // Returns true if a reply arrived, even if the agent rejected the request.
    bool hasReply() const { return m_hasReply; }
    // Returns true if the agent rejected the request because it does not support the command.
    bool isUnknownCommand() const;
    // Returns a reader for the reply, even if the request has failed. The reader is empty if there is no reply.
    ByteReader replyAt(uint32_t offset) const;
    // Returns the underlying exchange. Its positions count from the beginning of the header, not of the payload.
    const CtExchange& exchange() const { return m_exchange; }

private:
    // Converts the entries of a list. Each entry is copied first, because it may not be aligned in the reply.
    template <typename Record, typename Convert>
    static void convertEntries(const uint8_t* wire, Record* to, size_t count, Convert convert)
    {
        for (size_t i = 0; i < count; ++i) {
            const Record received = loadLe<Record>(wire + i * sizeof(Record));
            convert(to + i, &received);
        }
    }

    const uint8_t* findReplyList(const ListOffsets& offsets, size_t entrySize, uint32_t& count);
    RM_STATUS issue();
    RM_STATUS evaluateReply() const;
    template <typename... Numbers>
    void traceLine(uint32_t bits, const char* format, Numbers... numbers) const;

    const RequestRow m_row;
    const HBA_NAME m_host;
    const HBA_NAME m_port;
    const char* m_traceName;
    CtExchange m_exchange;
    RM_STATUS m_status = RM_STATUS_OK;
    bool m_sent = false;
    bool m_hasReply = false;
};
