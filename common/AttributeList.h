// Attribute lists describe adapters, ports, statistics and LUNs. Their format is:
//
//   offset 0  u32  number of entries
//   offset 4       the entries, without gaps: u16 tag, u16 length, value
//
// A text ends with a NUL, and is padded with NULs to a multiple of 4 bytes. Entries are not aligned.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "RmTypes.h"

constexpr uint16_t ATTRIBUTE_COUNT_SIZE = 4;  // size in bytes of the number at the beginning of a list

// These functions append one entry, and update *count and *used. They return the position after the entry, or null if
// the entry does not fit.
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

// Reads one entry and returns the position of the next one. Does not check any bounds, so use this function only for
// lists that this process has created.
char* getNextAttr(char* entry, uint16_t* tag, char** value, uint16_t* length);

// Writes an attribute list into a buffer. The list is valid after each entry, even if a later entry does not fit.
class AttributeWriter {
public:
    AttributeWriter(void* buffer, uint32_t size);
    // Creates a writer that stores the number of entries in *count, and not in the list. `size` and listLength() still
    // include ATTRIBUTE_COUNT_SIZE.
    AttributeWriter(uint32_t* count, void* entries, uint32_t size);

    // These functions append one entry. If it does not fit, they return false and write nothing. After that, all
    // further calls fail too.
    bool addBytes(uint16_t tag, const void* value, size_t length);
    bool addNumber32(uint16_t tag, uint32_t value);
    bool addNumber64(uint16_t tag, uint64_t value);
    bool addText(uint16_t tag, std::string_view value);

    bool ok() const { return m_position != nullptr; }
    uint32_t listLength() const { return m_listLength; }

private:
    bool finishEntry(char* entryEnd);

    uint32_t* m_count;
    char* m_position;
    uint16_t m_listLength = ATTRIBUTE_COUNT_SIZE;
    uint16_t m_size;
};

struct Attribute {
    uint16_t tag;
    uint16_t length;
    const uint8_t* value;
};

// Reads the entries of a list one after another, and stops before an incomplete entry. So it is safe to read lists that
// come from other hosts and processes.
class AttributeReader {
public:
    AttributeReader(const void* list, size_t size);
    bool next(Attribute& entry);
    // Finds the first entry with this tag. Does not change which entry next() returns.
    bool find(uint16_t tag, Attribute& entry) const;

private:
    const uint8_t* m_list;
    size_t m_size;
    size_t m_position = ATTRIBUTE_COUNT_SIZE;
    uint32_t m_remainingCount;
};

// Finds the values of a list by their tags. A value that is too short for the requested type counts as missing.
class AttributeValues {
public:
    AttributeValues(const void* list, size_t size) : m_list(list, size) {}

    std::optional<uint32_t> findNumber32(uint16_t tag) const;
    uint32_t number(uint16_t tag, uint32_t fallback = 0) const { return findNumber32(tag).value_or(fallback); }
    std::optional<uint16_t> findNumber16(uint16_t tag) const;
    std::optional<uint64_t> findNumber64(uint16_t tag) const;
    std::optional<std::span<const uint8_t>> findBytes(uint16_t tag) const;                // the whole value
    std::optional<std::span<const uint8_t>> findBytes(uint16_t tag, size_t count) const;  // its first `count` bytes
    std::optional<std::string_view> findText(uint16_t tag) const;                         // without the NULs at its end
    std::string_view text(uint16_t tag) const { return findText(tag).value_or(""); }
    std::optional<HBA_NAME> findWwn(uint16_t tag) const;
    HBA_NAME name(uint16_t tag) const { return findWwn(tag).value_or(HBA_NAME{}); }

private:
    AttributeReader m_list;
};

// Counts the complete entries in the first `size` bytes of a list, whose end may be missing.
uint32_t countCompleteAttributes(const void* list, size_t size);
