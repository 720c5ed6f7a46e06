// What of a record travels between hosts, described once as a list of its fields. Both directions, and the packed form
// of some records, follow from the list:
//
//     TRAVELS(_RM_ISCSI_SESSION_ID, FIELD(SessionIdType), FIELD(SessionId), FIELD(portal))
//
// The type of a member says how it travels: numbers are big-endian, characters are a text that ends in a NUL, names and
// bytes stay as they are, a record goes by its own list.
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
    uint16_t unit;  // numbers, records: the size of each; text: the most characters; bits: their mask
    const RecordField* fields = nullptr;  // of each record
    uint16_t fieldCount = 0;
};

template <typename Record>
struct Travels;

#define SELECTION(name, type, ...)                             \
    struct name {                                              \
        using Record = type;                                   \
        static constexpr RecordField FIELDS[] = {__VA_ARGS__}; \
    };
#define TRAVELS(type, ...) \
    template <>            \
    SELECTION(Travels<type>, type, __VA_ARGS__)

#define FIELD(member) fieldAt<decltype(Record::member)>(offsetof(Record, member))
// A record of which only a selection travels.
#define FIELD_PART(member, selection) recordsAt<decltype(Record::member), selection>(offsetof(Record, member))
// Neighbours of one type, without a gap.
#define FIELDS_TO(first, last) \
    fieldsAt<decltype(Record::first)>(offsetof(Record, first), offsetof(Record, last) + sizeof(Record::last))
#define TEXT_OF(member, most) textAt<decltype(Record::member)>(offsetof(Record, member), most)
#define BITS_OF(member, mask) bitsAt<decltype(Record::member)>(offsetof(Record, member), mask)

// Bytes that the packed form has and the record has not.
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

// Converts the fields between two records of one layout, in either direction; both may be the same. Neither needs to be
// aligned. Without convert the fields are only copied.
void transferFields(void* to, const void* from, std::span<const RecordField> fields, bool swapsBytes = true);

template <typename Record>
void transfer(Record* to, const Record* from)
{
    transferFields(to, from, Travels<Record>::FIELDS);
}

// The packed form: the fields in the order of the list, without gaps. Both return the position behind it.
uint8_t* packFields(uint8_t* wire, const void* record, std::span<const RecordField> fields);
const uint8_t* unpackFields(const uint8_t* wire, void* record, std::span<const RecordField> fields);

// A list begins with two words.
template <typename List>
void transferList(List* to, const List* from, uint32_t count)
{
    static constexpr RecordField HEAD[] = {fieldsAt<uint32_t>(0, offsetof(List, entries))};
    static_assert(HEAD->size == 2 * sizeof(uint32_t));
    transferFields(to, from, HEAD);
    for (uint32_t entry = 0; entry < count; ++entry)
        transfer(&to->entries[entry], &from->entries[entry]);
}

// The functions that ByteOrder.h declares in tables.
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
