// Requests as rows of a table. A style says what the requests of a subject have in common, a row what one of them is,
// and its builder only names the fields:
//
//     constexpr RequestStyle DCB = {.rule = rule::vendorByte};
//
//     //                               style, opcode, size, room of the reply, where port and host stand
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
//             .readList({.count = 4, .entries = 12}, list->entries, &list->count, byFields);
//     }
//
// Sizes and rooms include the header. Offsets count from the payload, in the reply too: byte 108 of a GS3 reply is
// offset 4, byte 248 of a GS4 reply offset 8. Numbers travel big-endian unless the function says otherwise; what is not
// written travels as zero.
//
// The first failure ends a request: what follows does nothing, and returns that status. The request goes out once, with
// the first send() or read, so a reply can be read in several steps. A read that fails leaves its target alone.
#pragma once

#include <string_view>
#include <type_traits>

#include "common/Log.h"
#include "rmapi/remote/ct/RecordFields.h"
#include "rmapi/remote/ct/ReplyRules.h"

// ---- Rows

// The lines that a request writes, as formats whose first argument is its name. Null: no such line.
struct RequestTrace {
    const char* entry = "%s:";                                                     // TRACE_ENTRY
    uint32_t bits = TRACE_REMOTE;                                                  // of the lines below
    const char* before = "\n%s: Before call IssueMgmtCmd: rSize=%08x";             // the room
    const char* after = "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x";  // status, length
    const char* succeeded = nullptr;                                               // the rule gave 0
    const char* failed = nullptr;                                                  // it gave this status
    const char* unknown = nullptr;    // in place of that, when the agent does not know the command
    const char* badLength = nullptr;  // the length that sendExpecting() refuses
    const char* accepted = nullptr;   // TRACE_DETAIL: the length of an accept
};

constexpr RequestTrace NO_TRACE = {.entry = nullptr, .before = nullptr, .after = nullptr};

struct RequestStyle {
    ReplyRule rule = rule::vendorReject;
    CtRequestType type = CT_GS3;
    RM_STATUS otherHostStatus = RM_STATUS_OK;  // for hosts that are not reached out of band, before all other checks
    RM_STATUS noReplyStatus = RM_STATUS_OK;     // in place of the status that tells why no reply came
    RequestTrace traceFormats = {};

    constexpr RequestStyle withRule(ReplyRule other) const { return {other, type, otherHostStatus, noReplyStatus, traceFormats}; }
};

constexpr uint32_t NO_OFFSET = UINT32_MAX;  // as an offset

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
    uint32_t timeoutSeconds = 4;      // of long operations, and of the second try after a lost connection
    const char* traceName = nullptr;  // where the lines behind that of the entry do not bear the builder's name

    // For requests whose sizes depend on their arguments, and for twins.
    constexpr RequestRow withSize(uint32_t other) const { return withMember(&RequestRow::size, other); }
    constexpr RequestRow withReplyCapacity(uint32_t other) const { return withMember(&RequestRow::replyCapacity, other); }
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

// Where a reply has a list.
struct ListOffsets {
    uint32_t count;
    uint32_t entries;
    uint32_t neededCount = NO_OFFSET;  // the count of a reply whose own status is 7
    RM_STATUS tooSmallStatus = RM_STATUS_ERROR_MORE_DATA;
};

// ---- Converters between memory and wire: anything that can be called as convert(Record* to, const Record* from), as
// the swap_* functions of ByteOrder.h can, and these.

inline constexpr auto copyUnchanged = []<typename Record>(Record* to, const Record* from) { memcpy(to, from, sizeof *to); };
// By the record's TRAVELS list.
inline constexpr auto convertByFields = []<typename Record>(Record* to, const Record* from) { transfer(to, from); };
// Each 32 bits are turned round, whatever they hold.
inline constexpr auto convertByWords = []<typename Record>(Record* to, const Record* from) {
    static_assert(sizeof(Record) % sizeof(uint32_t) == 0);
    static constexpr RecordField WORDS[] = {fieldsAt<uint32_t>(0, sizeof(Record))};
    transferFields(to, from, WORDS);
};

// Agents may leave out what nobody reads at the end of a reply. So of records behind each other the last one is only
// there as far as it travels.
template <typename Record>
constexpr size_t sizeOfRecords(size_t count, size_t wireSize)
{
    return count ? (count - 1) * sizeof(Record) + wireSize : 0;
}

// ---- One request

class Request {
public:
    Request(const RequestRow& row, HBA_NAME host, HBA_NAME port, const char* callerName = __builtin_FUNCTION());

    // A check of arguments that comes behind that of the host. Nothing is sent when it fails.
    Request& require(bool condition, RM_STATUS failureStatus = RM_STATUS_ERROR_INVALID_ARG);
    RM_STATUS status() const { return m_status; }  // so far

    // ---- Its fields. 4 for a null pointer, and for a field that ends outside the request.

    Request& byte(uint32_t offset, uint8_t value) { return bytes(offset, &value, sizeof value); }
    Request& word(uint32_t offset, uint32_t value) { return wordLe(offset, byteSwap(value)); }
    Request& wordLe(uint32_t offset, uint32_t value) { return bytes(offset, &value, sizeof value); }
    Request& name(uint32_t offset, HBA_NAME name) { return bytes(offset, &name, sizeof name); }
    Request& bytes(uint32_t offset, const void* from, size_t size);
    Request& words(uint32_t offset, const void* from, size_t count);
    Request& text(uint32_t offset, const char* text, size_t width);  // cut so that it ends in a NUL

    template <typename Record, typename Convert>
    Request& record(uint32_t offset, const Record* from, Convert convert)
    {
        if (require(from).status())
            return *this;
        Record wire;
        memset(static_cast<void*>(&wire), 0, sizeof wire);  // between its members too
        convert(&wire, from);
        return bytes(offset, &wire, sizeof wire);
    }
    // A record that may be left out, and the byte that tells whether it was given.
    template <typename Record, typename Convert>
    Request& optionalRecord(uint32_t offset, uint32_t givenOffset, const Record* from, Convert convert)
    {
        return from ? record(offset, from, convert).byte(givenOffset, 1) : *this;
    }

    // ---- The exchange

    // Why nothing was sent or no reply came, else what the rule makes of the reply.
    RM_STATUS send();
    // And 188 for a good reply whose whole length lies outside these bounds.
    RM_STATUS sendAndCheckLength(uint32_t minLength, uint32_t maxLength = UINT32_MAX);

    // ---- Its reply, when send() gives 0. 4 for a null pointer, before sending; 188 for what did not arrive whole.

    RM_STATUS readBytes(uint32_t offset, void* to, size_t size);
    RM_STATUS readWords(uint32_t offset, void* to, size_t count);
    RM_STATUS readStatus(uint32_t offset);  // a word that holds the outcome of an accepted request

    template <typename Number>
    RM_STATUS readWord(uint32_t offset, Number* to)
    {
        uint32_t value = 0;
        if (require(to).readWords(offset, &value, 1) == RM_STATUS_OK)
            *to = Number(value);
        return m_status;
    }

    // travelling: the bytes up to the last that the converter reads; those behind may be missing.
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

    // count: the room in entries, then how many were stored. When there are more, it tells how many, none is stored and
    // the status is that of the places. Other words at the head of the list are the builder's to read.
    template <typename Entry, typename Count, typename Convert>
    RM_STATUS readList(const ListOffsets& places, Entry* entries, Count* count, Convert convert)
    {
        if (!count)
            return require(false).status();
        uint32_t number = uint32_t(*count);
        if (const uint8_t* wire = findReplyList(places, sizeof(Entry), number))
            convertFrom(wire, entries, number, convert);
        *count = Count(number);
        return m_status;
    }

    // ---- For builders that need more

    const uint8_t* take(uint32_t offset, size_t size);  // sends, and gives bytes of the reply in place; else null
    bool hasReply() const { return m_hasReply; }        // a reply came, also one that refuses
    bool isUnknownCommand() const;
    ByteReader replyAt(uint32_t offset) const;  // whatever the status; empty without a reply
    // Its positions count from the header, unlike offsets.
    const CtExchange& exchange() const { return m_exchange; }

private:
    // What arrives is not aligned.
    template <typename Record, typename Convert>
    static void convertFrom(const uint8_t* wire, Record* to, size_t count, Convert convert)
    {
        for (size_t i = 0; i < count; ++i) {
            const Record received = loadLe<Record>(wire + i * sizeof(Record));
            convert(to + i, &received);
        }
    }

    const uint8_t* findReplyList(const ListOffsets& places, size_t entrySize, uint32_t& count);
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
