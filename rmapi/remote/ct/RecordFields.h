// Converts records between host byte order and network byte order. SENT_FIELDS() lists the fields of a record that are
// sent:
//
//     SENT_FIELDS(_RM_ISCSI_SESSION_ID, FIELD(SessionIdType), FIELD(SessionId), FIELD(portal))
//
// The type of a field decides how it is converted:
//
// - Numbers are big-endian on the network.
// - An array of char is a text, and is shortened if necessary to end with a NUL.
// - HBA_NAME and arrays of bytes do not change.
// - Other records are converted by their own lists.
#pragma once

#include <iterator>
#include <span>
#include <type_traits>

#include "RmTypes.h"

struct RecordField {
    enum Kind : uint8_t { NUMBERS, TEXT, BITS, RECORDS, ZEROS };
    Kind kind;
    uint16_t offset;
    uint16_t size;
    // For the kinds NUMBERS and RECORDS, this is the size of each element in bytes; for TEXT, the largest number of
    // characters; for BITS, the mask.
    uint16_t unit;
    // Only for the kind RECORDS: the fields of each element.
    const RecordField* fields = nullptr;
    uint16_t fieldCount = 0;
};

// Contains the fields of a record that are sent to other hosts. SENT_FIELDS() defines this struct for each record.
template <typename Record>
struct SentFields;

// Defines a named list of fields. Use this macro if different requests send different fields of the same record: define
// one list for each request.
#define FIELD_LIST(name, type, ...)                            \
    struct name {                                              \
        using Record = type;                                   \
        static constexpr RecordField FIELDS[] = {__VA_ARGS__}; \
    };
#define SENT_FIELDS(type, ...) \
    template <>                \
    FIELD_LIST(SentFields<type>, type, __VA_ARGS__)

#define FIELD(member) makeRecordField<decltype(Record::member)>(offsetof(Record, member))
// A member that is itself a record. `fieldList` is a list of its fields, which FIELD_LIST() has defined. Only these
// fields are sent.
#define FIELD_PART(member, fieldList) \
    makeNestedRecordsField<decltype(Record::member), fieldList>(offsetof(Record, member))
// All members from `first` to `last`. They must have the same type, and no gaps between them.
#define FIELD_RANGE(first, last) \
    makeNumbersField<decltype(Record::first)>(offsetof(Record, first), offsetof(Record, last) + sizeof(Record::last))
// Like FIELD_RANGE(), for members of different types that consist only of 32-bit numbers.
#define WORDS_FROM_TO(first, last) \
    makeNumbersField<uint32_t>(offsetof(Record, first), offsetof(Record, last) + sizeof(Record::last))
// All members from `first` to `last`, whose bytes are copied without a change.
#define BYTES_FROM_TO(first, last) \
    makeNumbersField<uint8_t>(offsetof(Record, first), offsetof(Record, last) + sizeof(Record::last))
// A text of which at most maxLength characters are sent.
#define TEXT_OF(member, maxLength) makeTextField<decltype(Record::member)>(offsetof(Record, member), maxLength)
// A byte with flags. Only the bits in the mask are copied. The other bits of the destination keep their values.
#define BITS_OF(member, mask) makeBitsField<decltype(Record::member)>(offsetof(Record, member), mask)

// Zero bytes that are only in the packed form of a record (see packFields()), and not in the record itself.
constexpr RecordField zeros(uint16_t count)
{
    return {RecordField::ZEROS, 0, count, 0};
}

template <typename Member>
constexpr RecordField makeBitsField(size_t offset, uint16_t mask)
{
    static_assert(sizeof(Member) == 1, "the flags must be a single byte");
    return {RecordField::BITS, uint16_t(offset), sizeof(Member), mask};
}

template <typename Text>
constexpr RecordField makeTextField(size_t offset, size_t maxLength)
{
    return {RecordField::TEXT, uint16_t(offset), sizeof(Text), uint16_t(maxLength)};
}

template <typename Member, typename FieldList>
constexpr RecordField makeNestedRecordsField(size_t offset)
{
    using Item = std::remove_all_extents_t<Member>;
    return {RecordField::RECORDS, uint16_t(offset),  sizeof(Member),
            sizeof(Item),         FieldList::FIELDS, std::size(FieldList::FIELDS)};
}

// `begin` and `end` are offsets in the record: of the first number, and of the first byte after the last number.
template <typename Member>
constexpr RecordField makeNumbersField(size_t begin, size_t end)
{
    using Number = std::remove_all_extents_t<Member>;
    static_assert(std::is_integral_v<Number>);
    return {RecordField::NUMBERS, uint16_t(begin), uint16_t(end - begin), sizeof(Number)};
}

// Describes a member of a record. The type of the member decides how it is converted (see the top of this file).
template <typename Member>
constexpr RecordField makeRecordField(size_t offset)
{
    using Item = std::remove_all_extents_t<Member>;
    constexpr size_t MAX_TEXT_LENGTH = sizeof(Member) - 1;
    const size_t end = offset + sizeof(Member);
    if constexpr (std::is_same_v<Item, char>)
        return makeTextField<Member>(offset, MAX_TEXT_LENGTH);
    else if constexpr (std::is_integral_v<Item>)
        return makeNumbersField<Item>(offset, end);
    else if constexpr (std::is_same_v<Item, HBA_NAME>)
        return makeNumbersField<uint8_t>(offset, end);
    else
        return makeNestedRecordsField<Member, SentFields<Item>>(offset);
}

// Copies the listed fields to a record of the same type. Reverses the bytes of numbers if swapsBytes is true. Both
// records may be the same, and need not be aligned.
void convertFieldsByteOrder(void* to, const void* from, std::span<const RecordField> fields, bool swapsBytes = true);

// Like convertFieldsByteOrder(), with the list that SENT_FIELDS() defines for the record.
template <typename Record>
void convertRecordByteOrder(Record* to, const Record* from)
{
    convertFieldsByteOrder(to, from, SentFields<Record>::FIELDS);
}

// Write or read a packed record: its fields without gaps, in network byte order. Both functions return the position
// after the packed record.
uint8_t* packFields(uint8_t* wire, const void* record, std::span<const RecordField> fields);
const uint8_t* unpackFields(const uint8_t* wire, void* record, std::span<const RecordField> fields);

// Converts a list, which begins with the number of its entries and a second 32-bit word. The parameter count is the
// number of entries in host byte order.
template <typename List>
void convertListByteOrder(List* to, const List* from, uint32_t count)
{
    static_assert(offsetof(List, entries) == 2 * sizeof(uint32_t));
    static constexpr RecordField TWO_WORDS[] = {makeNumbersField<uint32_t>(0, offsetof(List, entries))};
    convertFieldsByteOrder(to, from, TWO_WORDS);
    for (uint32_t entry = 0; entry < count; ++entry)
        convertRecordByteOrder(&to->entries[entry], &from->entries[entry]);
}

// These macros define the functions that the tables in ByteOrder.h declare. Each function converts one type of record
// or list.
#define SWAP_RECORD(name, Record)             \
    void name(Record* to, const Record* from) \
    {                                         \
        convertRecordByteOrder(to, from);     \
    }
#define SWAP_LIST(name, List)                             \
    void name(List* to, const List* from, uint32_t count) \
    {                                                     \
        convertListByteOrder(to, from, count);            \
    }
