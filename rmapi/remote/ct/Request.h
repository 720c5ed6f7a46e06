// Describes requests to agents in tables, and sends them. A RequestStyle contains the settings that several requests
// share:
//
//     constexpr RequestStyle DCB = {.rule = rule::getVendorByteAsStatus};
//
//     //                               style, opcode, size, size of the reply buffer, {offset of port, offset of host}
//     constexpr RequestFormat GET_LLDP = {DCB, 0x401, 124, CT_REPLY_SIZE, {4, 12}};
//     constexpr RequestFormat SET_LLDP = {DCB, 0x402, 164, CT_REPLY_SIZE, {4, 12}};
//     constexpr RequestFormat FCF_LIST = {DCB, 0x40F, 128};  // the default values for all other settings
//
//     RM_STATUS RRM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp)
//     {
//         return Request(GET_LLDP, host, port).readRecord(4, lldp, swap_CeeLldp);
//     }
//
//     RM_STATUS RRM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp)
//     {
//         return Request(SET_LLDP, host, port).writeRecord(20, lldp, swap_CeeLldp).send();
//     }
//
//     RM_STATUS RRM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list)
//     {
//         return Request(FCF_LIST, host, port)
//             .writeWord(4, list->count)
//             .readList({.count = 4, .entries = 12}, list->entries, &list->count, convertByFields);
//     }
//
// Sizes include the header. Offsets count from the beginning of the payload. Numbers are big-endian, except in
// functions whose names end with "Le". Bytes that you do not write are zeros.
//
// The first call to send() or to a read function sends the request. After a failed step, all further steps do nothing
// and return the same status. A failed read does not change the caller's record.
#pragma once

#include <string_view>
#include <type_traits>

#include "common/Log.h"
#include "rmapi/remote/ct/RecordFields.h"
#include "rmapi/remote/ct/ReplyRules.h"

// ---- Formats

// Formats of the trace lines of a request. A line is not written if its format is null. The first argument is the name
// of the request. The comments list further arguments.
struct RequestTrace {
    // Written when the request is created, with the trace flag TRACE_ENTRY.
    const char* entry = "%s:";
    // The trace flags with which the lines below are written.
    uint32_t traceFlags = TRACE_REMOTE;
    // Written before the request is sent. Argument: size of the reply buffer.
    const char* before = "\n%s: Before call IssueMgmtCmd: rSize=%08x";
    // Written when the reply has arrived, or when the request has failed without a reply. Arguments: status, length of
    // the reply.
    const char* after = "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x";
    // Written if the reply reports success.
    const char* succeeded = nullptr;
    // Written if the reply reports an error. Argument: status.
    const char* failed = nullptr;
    // Written in place of `failed` if the agent does not support the command. Argument: status.
    const char* unknownCommand = nullptr;
    // Written if sendAndCheckReplyLength() finds that the length of the reply is wrong. Argument: length of the reply.
    const char* badLength = nullptr;
    // Written with the trace flag TRACE_DETAIL if the agent accepted the request. Argument: length of the reply.
    const char* accepted = nullptr;
};

constexpr RequestTrace NO_TRACE = {.entry = nullptr, .before = nullptr, .after = nullptr};

struct RequestStyle {
    ReplyRule rule = rule::getVendorByteOrError;
    CtRequestType type = CT_GS3;
    // The error for a host that is not managed through an agent. The host is checked before the arguments, unless this
    // is RM_STATUS_OK. Then the error is RM_STATUS_ERROR_NOT_SUPPORTED.
    RM_STATUS otherHostStatus = RM_STATUS_OK;
    // The error if no reply arrives. If this member is RM_STATUS_OK, the request fails with an error that says why no
    // reply arrived (see CtExchange::send()).
    RM_STATUS noReplyStatus = RM_STATUS_OK;
    RequestTrace traceFormats = {};

    // Returns a copy of this style that has a different rule.
    constexpr RequestStyle withRule(ReplyRule newRule) const
    {
        return {newRule, type, otherHostStatus, noReplyStatus, traceFormats};
    }
};

// Offset of the first field in most payloads, after a word that is the same in all requests.
constexpr uint32_t FIRST_FIELD = 4;
constexpr uint32_t NO_OFFSET = UINT32_MAX;  // in place of the offset of a field that the request or reply does not have

// Offsets of the port and the host in the payload of a request.
struct NameOffsets {
    uint32_t port = 8;
    uint32_t host = 16;
};

struct RequestFormat {
    RequestStyle style;
    uint16_t opcode;
    uint32_t size = CT_REQUEST_SIZE;
    uint32_t replyCapacity = CT_REPLY_SIZE;  // size of the buffer for the reply
    NameOffsets nameOffsets = {};
    // The time limit for long operations (see isLongOperation() in CtCommand.cpp), and for requests that are repeated
    // after a lost connection. For all other requests, the limit is gOOB_Timeout.
    uint32_t timeoutSeconds = 4;
    // The first trace line of a request always contains the name of the calling function. The other lines contain
    // traceName instead, unless it is null.
    const char* traceName = nullptr;

    // Each of these functions returns a copy of this format in which one member has a new value.
    constexpr RequestFormat withSize(uint32_t newSize) const { return copyAndSet(&RequestFormat::size, newSize); }
    constexpr RequestFormat withReplyCapacity(uint32_t newCapacity) const
    {
        return copyAndSet(&RequestFormat::replyCapacity, newCapacity);
    }
    constexpr RequestFormat withOpcode(uint16_t newOpcode) const
    {
        return copyAndSet(&RequestFormat::opcode, newOpcode);
    }

private:
    template <typename Value>
    constexpr RequestFormat copyAndSet(Value RequestFormat::*member, Value newValue) const
    {
        RequestFormat copy = *this;
        copy.*member = newValue;
        return copy;
    }
};

// Offsets of the parts of a list in the payload of a reply.
struct ListOffsets {
    uint32_t count;
    uint32_t entries;
    // The offset of the number of entries in replies with the status RM_STATUS_ERROR_MORE_DATA. Such replies do not
    // contain the entries.
    uint32_t neededCount = NO_OFFSET;
    RM_STATUS tooSmallStatus = RM_STATUS_ERROR_MORE_DATA;  // returned if the caller's list is too small
};

// ---- Converters between host order and network order
//
// For the parameter `convert` of the class Request, use one of these functions, or a swap_* function from ByteOrder.h.

// Copies a record whose bytes have the same order on the host and on the network.
inline constexpr auto copyUnchanged = []<typename Record>(Record* to, const Record* from) {
    memcpy(to, from, sizeof *to);
};
// Converts the fields that SENT_FIELDS() lists for the record (see RecordFields.h).
inline constexpr auto convertByFields = []<typename Record>(Record* to, const Record* from) {
    convertRecordByteOrder(to, from);
};
// Reverses the bytes of each 32-bit word, even if the word contains smaller fields.
inline constexpr auto convertByWords = []<typename Record>(Record* to, const Record* from) {
    static_assert(sizeof(Record) % sizeof(uint32_t) == 0);
    static constexpr RecordField WORDS[] = {makeNumbersField<uint32_t>(0, sizeof(Record))};
    convertFieldsByteOrder(to, from, WORDS);
};

// Returns the minimum size of this number of records in a reply. The last record needs only wireSize bytes, because
// agents can leave out unused bytes.
template <typename Record>
constexpr size_t getMinLengthOfRecords(size_t count, size_t wireSize)
{
    return count ? (count - 1) * sizeof(Record) + wireSize : 0;
}

// ---- One request

// A request to an agent, and its reply. The functions that write fields return the request itself, so that several
// calls can follow each other in one statement.
class Request {
public:
    Request(const RequestFormat& format, HBA_NAME host, HBA_NAME port, const char* callerName = __builtin_FUNCTION());

    // If the condition is false, the request fails with this status. A request that has failed is not sent any more.
    Request& markFailedUnless(bool condition, RM_STATUS failureStatus = RM_STATUS_ERROR_INVALID_ARG);
    Request& markFailedIfNull(const void* pointer, RM_STATUS failureStatus = RM_STATUS_ERROR_INVALID_ARG)
    {
        return markFailedUnless(pointer != nullptr, failureStatus);
    }
    RM_STATUS status() const { return m_status; }  // the first failure so far, or RM_STATUS_OK

    // ---- Write the fields
    //
    // The status becomes RM_STATUS_ERROR_INVALID_ARG if a pointer is null, or if a field does not fit into the request.

    Request& writeByte(uint32_t offset, uint8_t value) { return writeBytes(offset, &value, sizeof value); }
    Request& writeWord(uint32_t offset, uint32_t value) { return writeWordLe(offset, byteSwap(value)); }
    Request& writeWordLe(uint32_t offset, uint32_t value) { return writeBytes(offset, &value, sizeof value); }
    Request& writeName(uint32_t offset, HBA_NAME name) { return writeBytes(offset, &name, sizeof name); }
    Request& writeBytes(uint32_t offset, const void* from, size_t size);
    Request& writeWords(uint32_t offset, const void* from, size_t count);
    // Writes a text into a field of `width` bytes. A longer text is shortened, so that the field ends with a NUL.
    Request& writeText(uint32_t offset, const char* text, size_t width);

    template <typename Record, typename Convert>
    Request& writeRecord(uint32_t offset, const Record* from, Convert convert)
    {
        if (markFailedIfNull(from).status())
            return *this;
        Record wire;
        memset(static_cast<void*>(&wire), 0, sizeof wire);  // also clears the gaps between the members
        convert(&wire, from);
        return writeBytes(offset, &wire, sizeof wire);
    }
    // Writes a record that the caller may omit by passing a null pointer. The byte at presenceOffset tells the agent
    // whether the request contains the record.
    template <typename Record, typename Convert>
    Request& writeOptionalRecord(uint32_t offset, uint32_t presenceOffset, const Record* from, Convert convert)
    {
        constexpr uint8_t IS_PRESENT = 1;
        return from ? writeRecord(offset, from, convert).writeByte(presenceOffset, IS_PRESENT) : *this;
    }

    // ---- Send the request

    // Sends the request and waits for the reply. Returns the status that RequestStyle::rule finds in the reply. If no
    // reply arrives, returns an error that says why.
    RM_STATUS send();
    // Like send(), but returns RM_STATUS_ERROR_BAD_DATA if the reply is shorter than minLength or longer than
    // maxLength. Both lengths include the header.
    RM_STATUS sendAndCheckReplyLength(uint32_t minLength, uint32_t maxLength = UINT32_MAX);

    // ---- Read the reply
    //
    // These functions first send the request, if necessary. They return RM_STATUS_ERROR_INVALID_ARG if a pointer is
    // null, RM_STATUS_ERROR_BAD_DATA if the reply is too short, or the status of a failed send().

    RM_STATUS readBytes(uint32_t offset, void* to, size_t size);
    RM_STATUS readWords(uint32_t offset, void* to, size_t count);
    // Reads a word that contains a status, and returns this status. If the word cannot be read, returns the reason.
    RM_STATUS readStatus(uint32_t offset);

    template <typename Number>
    RM_STATUS readWord(uint32_t offset, Number* to)
    {
        uint32_t value = 0;
        if (markFailedIfNull(to).readWords(offset, &value, 1) == RM_STATUS_OK)
            *to = Number(value);
        return m_status;
    }

    // Reads a record. Only its first wireSize bytes must be in the reply. The other bytes of the record are passed to
    // convert() as zeros.
    template <typename Record, typename Convert>
    RM_STATUS readRecord(uint32_t offset, Record* to, Convert convert, size_t wireSize = sizeof(Record))
    {
        if (const uint8_t* wire = markFailedIfNull(to).findReplyBytes(offset, wireSize)) {
            Record received{};
            memcpy(static_cast<void*>(&received), wire, wireSize);
            convert(to, &received);
        }
        return m_status;
    }

    // Reads a list. *count is the capacity, and afterwards the number of entries. If the list is too small, reads
    // nothing, sets *count to the needed capacity, and returns ListOffsets::tooSmallStatus.
    template <typename Entry, typename Count, typename Convert>
    RM_STATUS readList(const ListOffsets& offsets, Entry* entries, Count* count, Convert convert)
    {
        if (!count)
            return markFailedUnless(false).status();
        uint32_t entryCount = uint32_t(*count);
        if (const uint8_t* wire = findReplyList(offsets, sizeof(Entry), entryCount))
            convertEntries(wire, entries, entryCount, convert);
        *count = Count(entryCount);
        return m_status;
    }

    // ---- For replies that the functions above cannot read

    // Returns the `size` bytes at this offset of the reply, or null if the request has failed or the reply is too
    // short. First sends the request, if necessary.
    const uint8_t* findReplyBytes(uint32_t offset, size_t size);
    // Returns true if a reply arrived, even if the agent rejected the request.
    bool hasReply() const { return m_hasReply; }
    // Returns true if the agent rejected the request because it does not support the command.
    bool isUnknownCommand() const;
    // Returns a reader for the reply from this offset on. This also works if the agent rejected the request. If no
    // reply has arrived, the reader is empty.
    ByteReader readReplyPayloadFrom(uint32_t offset) const;
    // Returns the object that sends the request. The functions of this object count offsets from the beginning of the
    // header, and not from the beginning of the payload.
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

    // Returns the first entry in the reply, or null if the request has failed or the caller's list is too small. count
    // is the capacity, and afterwards the number of entries in the reply.
    const uint8_t* findReplyList(const ListOffsets& offsets, size_t entrySize, uint32_t& count);
    RM_STATUS sendAndEvaluateReply();
    RM_STATUS getAndTraceReplyStatus() const;
    template <typename... Numbers>
    void traceLine(uint32_t traceFlags, const char* format, Numbers... numbers) const;

    const RequestFormat m_format;
    const HBA_NAME m_host;
    const HBA_NAME m_port;
    const char* m_traceName;
    CtExchange m_exchange;
    RM_STATUS m_status = RM_STATUS_OK;
    bool m_sent = false;
    bool m_hasReply = false;
};
