// Attribute lists: the self-describing records in which adapters, ports, statistics and LUNs are reported.
//
//   0  u32  entry count
//   4       entries back to back: u16 tag, u16 length, value
//
// Texts are padded with NULs to a multiple of 4 and always end in one. Entries are not aligned.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "RmTypes.h"

// Appends one entry at the write position. Returns the position behind it, or null when the entry does not fit;
// the list is then as it was.
char* appendBinaryCharAttribute(uint32_t* count, char* position, uint16_t tag, const void* value, uint16_t length,
                                uint16_t* used, uint16_t bufferSize);
char* appendInt16Attribute(uint32_t* count, char* position, uint16_t tag, uint16_t value, uint16_t* used,
                           uint16_t bufferSize);
char* appendInt32Attribute(uint32_t* count, char* position, uint16_t tag, uint32_t value, uint16_t* used,
                           uint16_t bufferSize);
char* appendInt64Attribute(uint32_t* count, char* position, uint16_t tag, uint64_t value, uint16_t* used,
                           uint16_t bufferSize);
char* appendStringAttribute(uint32_t* count, char* position, uint16_t tag, const char* text, uint16_t* used,
                            uint16_t bufferSize);

// Steps over one entry without any bounds check; for lists that this process built.
char* getNextAttr(char* entry, uint16_t* tag, char** value, uint16_t* length);

// Writes a list into a caller's buffer; what every builder uses. The count in the buffer is right at any time, so
// a list that ends early because an entry did not fit is valid.
class AttributeWriter {
public:
    AttributeWriter(void* buffer, uint32_t size);
    // For a list whose count is kept elsewhere while it is built. The size is that of the whole list all the same.
    AttributeWriter(uint32_t* count, void* entries, uint32_t size);

    // Each returns false when the entry does not fit; nothing is written then, nor by any later call.
    bool binary(uint16_t tag, const void* value, size_t length);
    bool number32(uint16_t tag, uint32_t value);
    bool number64(uint16_t tag, uint64_t value);
    bool text(uint16_t tag, std::string_view value);

    bool ok() const { return m_position != nullptr; }
    uint32_t listLength() const { return m_listLength; }

private:
    bool advance(char* next);

    uint32_t* m_count;
    char* m_position;
    uint16_t m_listLength = 4;
    uint16_t m_size;
};

struct Attribute {
    uint16_t tag;
    uint16_t length;
    const uint8_t* value;
};

// Walks a list of known size, wherever it came from. Only whole entries are handed out.
class AttributeReader {
public:
    AttributeReader(const void* list, size_t size);
    bool next(Attribute& entry);
    // The first entry with the tag; leaves the walk where it is.
    bool find(uint16_t tag, Attribute& entry) const;

private:
    const uint8_t* m_list;
    size_t m_size;
    size_t m_position = 4;
    uint32_t m_remainingCount;
};

// Values of a list by their tags. One that is shorter than what is asked for is missing; of a longer one its beginning
// counts.
class AttributeValues {
public:
    AttributeValues(const void* list, size_t size) : m_list(list, size) {}

    std::optional<uint32_t> find32(uint16_t tag) const;
    uint32_t number(uint16_t tag, uint32_t fallback = 0) const { return find32(tag).value_or(fallback); }
    std::optional<uint16_t> find16(uint16_t tag) const;
    std::optional<uint64_t> find64(uint16_t tag) const;
    std::optional<std::span<const uint8_t>> findBytes(uint16_t tag) const;  // all of them
    std::optional<std::span<const uint8_t>> findBytes(uint16_t tag, size_t count) const;
    std::optional<std::string_view> findText(uint16_t tag) const;  // ends at its NUL
    std::string_view text(uint16_t tag) const { return findText(tag).value_or(""); }
    std::optional<HBA_NAME> findName(uint16_t tag) const;
    HBA_NAME name(uint16_t tag) const { return findName(tag).value_or(HBA_NAME{}); }

private:
    AttributeReader m_list;
};

// The number of whole entries that a list of this size holds, at most the count that it claims.
uint32_t countWholeAttributes(const void* list, size_t size);
