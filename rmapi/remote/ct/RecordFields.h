// Lists the fields of a record that are sent to other hosts. The functions below use this list to convert the record
// between host byte order and network byte order:
//
//     TRAVELS(_RM_ISCSI_SESSION_ID, FIELD(SessionIdType), FIELD(SessionId), FIELD(portal))
//
// The type of a field decides how the field is converted:
//
// - numbers: big-endian on the network
// - arrays of char: a text that ends with a NUL
// - HBA_NAME and arrays of bytes: copied without a change
// - other records: by their own list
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
    // NUMBERS and RECORDS: the size of each element. TEXT: the largest number of characters. BITS: the mask.
    uint16_t unit;
    const RecordField* fields = nullptr;  // RECORDS: the list of fields of each element
    uint16_t fieldCount = 0;              // RECORDS: the length of that list
};

// Contains the list of fields that TRAVELS() defines for this record.
template <typename Record>
struct Travels;

// Defines a list of fields under a name of its own, for records of which different fields are sent in different cases.
#define SELECTION(name, type, ...)                             \
    struct name {                                              \
        using Record = type;                                   \
        static constexpr RecordField FIELDS[] = {__VA_ARGS__}; \
    };
#define TRAVELS(type, ...) \
    template <>            \
    SELECTION(Travels<type>, type, __VA_ARGS__)

#define FIELD(member) fieldAt<decltype(Record::member)>(offsetof(Record, member))
// A member that is a record itself, and of which only the fields in a list made with SELECTION() are sent.
#define FIELD_PART(member, selection) recordsAt<decltype(Record::member), selection>(offsetof(Record, member))
// All members from the first to the last. They must have the same type, and no gaps between them.
#define FIELDS_TO(first, last) \
    fieldsAt<decltype(Record::first)>(offsetof(Record, first), offsetof(Record, last) + sizeof(Record::last))
// A text with at most this number of characters.
#define TEXT_OF(member, maxLength) textAt<decltype(Record::member)>(offsetof(Record, member), maxLength)
// The bits of a byte that are set in the mask. The other bits of the destination keep their values.
#define BITS_OF(member, mask) bitsAt<decltype(Record::member)>(offsetof(Record, member), mask)

// Zero bytes that are only in the packed form of a record (see packFields()), and not in the record itself.
constexpr RecordField zeros(uint16_t count)
{
    return {RecordField::ZEROS, 0, count, 0};
}

template <typename Byte>
constexpr RecordField bitsAt(size_t offset, uint16_t mask)
{
    static_assert(sizeof(Byte) == 1);
    return {RecordField::BITS, uint16_t(offset), sizeof(Byte), mask};
}

template <typename Text>
constexpr RecordField textAt(size_t offset, size_t maxLength)
{
    return {RecordField::TEXT, uint16_t(offset), sizeof(Text), uint16_t(maxLength)};
}

template <typename Member, typename Selection>
constexpr RecordField recordsAt(size_t offset)
{
    using Item = std::remove_all_extents_t<Member>;
    return {RecordField::RECORDS, uint16_t(offset),  sizeof(Member),
            sizeof(Item),         Selection::FIELDS, std::size(Selection::FIELDS)};
}

template <typename Member>
constexpr RecordField fieldsAt(size_t begin, size_t end)
{
    using Number = std::remove_all_extents_t<Member>;
    static_assert(std::is_integral_v<Number>);
    return {RecordField::NUMBERS, uint16_t(begin), uint16_t(end - begin), sizeof(Number)};
}

template <typename Member>
constexpr RecordField fieldAt(size_t offset)
{
    using Item = std::remove_all_extents_t<Member>;
    if constexpr (std::is_same_v<Item, char>)
        return textAt<Member>(offset, sizeof(Member) - 1);
    else if constexpr (std::is_integral_v<Item>)
        return fieldsAt<Item>(offset, offset + sizeof(Member));
    else if constexpr (std::is_same_v<Item, HBA_NAME>)
        return fieldsAt<uint8_t>(offset, offset + sizeof(Member));
    else
        return recordsAt<Member, Travels<Item>>(offset);
}

// Copies the listed fields from one record to another of the same type, and converts their byte order if swapsBytes is
// true. Works in both directions. Both records may be the same, and they need not be aligned.
void transferFields(void* to, const void* from, std::span<const RecordField> fields, bool swapsBytes = true);

// Like transferFields(), with the list that TRAVELS() defines for the record.
template <typename Record>
void transfer(Record* to, const Record* from)
{
    transferFields(to, from, Travels<Record>::FIELDS);
}

// Write a record in its packed form, or read it. The packed form contains the fields in the order of the list, without
// gaps, in network byte order. Both functions return the position behind the packed record.
uint8_t* packFields(uint8_t* wire, const void* record, std::span<const RecordField> fields);
const uint8_t* unpackFields(const uint8_t* wire, void* record, std::span<const RecordField> fields);

// Converts a list, which consists of two words and the entries. count is the number of entries in host byte order.
template <typename List>
void transferList(List* to, const List* from, uint32_t count)
{
    static constexpr RecordField HEAD[] = {fieldsAt<uint32_t>(0, offsetof(List, entries))};
    static_assert(HEAD->size == 2 * sizeof(uint32_t));
    transferFields(to, from, HEAD);
    for (uint32_t entry = 0; entry < count; ++entry)
        transfer(&to->entries[entry], &from->entries[entry]);
}

// Define the functions that the tables in ByteOrder.h declare.
#define SWAP_RECORD(name, Record)             \
    void name(Record* to, const Record* from) \
    {                                         \
        transfer(to, from);                   \
    }
#define SWAP_LIST(name, List)                             \
    void name(List* to, const List* from, uint32_t count) \
    {                                                     \
        transferList(to, from, count);                    \
    }
