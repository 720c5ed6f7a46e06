// Attribute lists: records that describe adapters, ports, statistics and LUNs. See "attribute block" in
// docs/architecture.md. A list has this format:
//
//   offset 0  u32  number of entries
//   offset 4       the entries, without gaps: u16 tag, u16 length, value
//
// A text is padded with NULs to a multiple of 4 bytes, and always ends with a NUL. Entries are not aligned.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "RmTypes.h"

constexpr uint16_t ATTRIBUTE_COUNT_SIZE = 4;  // size in bytes of the number at the beginning of a list

// These functions append one entry at the given position, and update the number of entries and of used bytes. They
// return the position after the new entry. If the entry does not fit, they return null and change nothing.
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

// Writes an attribute list into a buffer. Each new entry also updates the number of entries at the beginning of the
// list. So the list is valid even if a later entry does not fit.
class AttributeWriter {
public:
    AttributeWriter(void* buffer, uint32_t size);
    // Creates a writer that stores the number of entries in *count, and not at the beginning of the list. `size` and
    // listLength() still refer to the whole list. So pass the size of the buffer for the entries plus
    // ATTRIBUTE_COUNT_SIZE.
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

// Finds the values of a list by their tags. If a value is shorter than the requested type, the result is the same as
// for a missing value. If a value is longer, only its first bytes are read.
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

// Counts the complete entries in the first `size` bytes of a list. If the end of the list is missing, the result is
// smaller than the number of entries that is stored at the beginning of the list.
uint32_t countCompleteAttributes(const void* list, size_t size);
