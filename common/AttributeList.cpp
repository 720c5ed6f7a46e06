#include "common/AttributeList.h"

#include <algorithm>
#include <cstring>

#include "common/Bytes.h"

// Each entry begins with its tag (u16) and the length of its value (u16).
static constexpr size_t ENTRY_HEADER_SIZE = 4;
static constexpr size_t LENGTH_OFFSET = 2;

// Appends an entry without its value. Returns where the caller must write the value, or null if the entry does not fit.
static char* appendEntryHeader(uint32_t* count, char* position, uint16_t tag, size_t length, uint16_t* used,
                               uint16_t bufferSize)
{
    if (length > UINT16_MAX || *used + ENTRY_HEADER_SIZE + length > bufferSize)
        return nullptr;
    storeLe(position, tag);
    storeLe(position + LENGTH_OFFSET, uint16_t(length));
    *used += uint16_t(ENTRY_HEADER_SIZE + length);
    storeLe(count, loadLe<uint32_t>(count) + 1);
    return position + ENTRY_HEADER_SIZE;
}

// Appends an entry. Its value consists of the `length` bytes at `value`, followed by zeros up to paddedLength bytes.
// Adds 1 to *count, and the size of the entry to *used.
static char* appendPaddedEntryToList(uint32_t* count, char* position, uint16_t tag, const void* value, size_t length,
                                     size_t paddedLength, uint16_t* used, uint16_t bufferSize)
{
    char* to = appendEntryHeader(count, position, tag, paddedLength, used, bufferSize);
    if (!to)
        return nullptr;
    if (length)
        memcpy(to, value, length);
    memset(to + length, 0, paddedLength - length);
    return to + paddedLength;
}

static char* appendEntryToList(uint32_t* count, char* position, uint16_t tag, const void* value, size_t length,
                               uint16_t* used, uint16_t bufferSize)
{
    const size_t paddedLength = length;  // only texts are padded
    return appendPaddedEntryToList(count, position, tag, value, length, paddedLength, used, bufferSize);
}

// Returns the length of a text after padding. The padding consists of one to four NULs, so that the length is a
// multiple of 4.
static size_t computePaddedTextLength(size_t length)
{
    return (length + 4) & ~size_t(3);
}

char* appendBinaryCharAttribute(uint32_t* count, char* position, uint16_t tag, const void* value, uint16_t length,
                                uint16_t* used, uint16_t bufferSize)
{
    return appendEntryToList(count, position, tag, value, length, used, bufferSize);
}

char* appendInt16Attribute(uint32_t* count, char* position, uint16_t tag, uint16_t value, uint16_t* used,
                           uint16_t bufferSize)
{
    return appendEntryToList(count, position, tag, &value, sizeof value, used, bufferSize);
}

char* appendInt32Attribute(uint32_t* count, char* position, uint16_t tag, uint32_t value, uint16_t* used,
                           uint16_t bufferSize)
{
    return appendEntryToList(count, position, tag, &value, sizeof value, used, bufferSize);
}

char* appendInt64Attribute(uint32_t* count, char* position, uint16_t tag, uint64_t value, uint16_t* used,
                           uint16_t bufferSize)
{
    return appendEntryToList(count, position, tag, &value, sizeof value, used, bufferSize);
}

char* appendStringAttribute(uint32_t* count, char* position, uint16_t tag, const char* text, uint16_t* used,
                            uint16_t bufferSize)
{
    const size_t length = strlen(text);
    return appendPaddedEntryToList(count, position, tag, text, length, computePaddedTextLength(length), used,
                                   bufferSize);
}

// Reads this entry, and returns the position of the next one.
char* getNextAttr(char* entry, uint16_t* tag, char** value, uint16_t* length)
{
    *tag = loadLe<uint16_t>(entry);
    *length = loadLe<uint16_t>(entry + LENGTH_OFFSET);
    *value = entry + ENTRY_HEADER_SIZE;
    return *value + *length;
}

AttributeWriter::AttributeWriter(void* buffer, uint32_t size)
    : m_count(static_cast<uint32_t*>(buffer)),
      m_position(nullptr),
      m_size(uint16_t(std::min<uint32_t>(size, UINT16_MAX)))
{
    // The list begins with the number of its entries. If the buffer is too small for this number, nothing can be added.
    if (m_size < m_listLength)
        return;
    storeLe(m_count, 0u);
    m_position = static_cast<char*>(buffer) + m_listLength;
}

AttributeWriter::AttributeWriter(uint32_t* count, void* entries, uint32_t size)
    : m_count(count), m_position(static_cast<char*>(entries)), m_size(uint16_t(std::min<uint32_t>(size, UINT16_MAX)))
{
    storeLe(m_count, 0u);
}

// Sets the position for the next entry. `entryEnd` is null if the new entry did not fit. All further entries are then
// refused.
bool AttributeWriter::finishEntry(char* entryEnd)
{
    m_position = entryEnd;
    return entryEnd != nullptr;
}

bool AttributeWriter::addBytes(uint16_t tag, const void* value, size_t length)
{
    if (!ok())
        return false;
    char* const entryEnd = appendEntryToList(m_count, m_position, tag, value, length, &m_listLength, m_size);
    return finishEntry(entryEnd);
}

bool AttributeWriter::addNumber32(uint16_t tag, uint32_t value)
{
    return addBytes(tag, &value, sizeof value);
}

bool AttributeWriter::addNumber64(uint16_t tag, uint64_t value)
{
    return addBytes(tag, &value, sizeof value);
}

bool AttributeWriter::addText(uint16_t tag, std::string_view value)
{
    if (!ok())
        return false;
    const size_t paddedLength = computePaddedTextLength(value.size());
    char* const entryEnd = appendPaddedEntryToList(m_count, m_position, tag, value.data(), value.size(), paddedLength,
                                                   &m_listLength, m_size);
    return finishEntry(entryEnd);
}

AttributeReader::AttributeReader(const void* list, size_t size)
    : m_list(static_cast<const uint8_t*>(list)),
      m_size(size),
      m_remainingCount(size < ATTRIBUTE_COUNT_SIZE ? 0 : loadLe<uint32_t>(list))
{
}

bool AttributeReader::next(Attribute& entry)
{
    if (m_remainingCount == 0 || m_size - m_position < ENTRY_HEADER_SIZE)
        return false;
    const uint8_t* from = m_list + m_position;
    const uint16_t length = loadLe<uint16_t>(from + LENGTH_OFFSET);
    if (m_size - m_position - ENTRY_HEADER_SIZE < length)
        return false;
    entry = {loadLe<uint16_t>(from), length, from + ENTRY_HEADER_SIZE};
    m_position += ENTRY_HEADER_SIZE + length;
    --m_remainingCount;
    return true;
}

bool AttributeReader::find(uint16_t tag, Attribute& entry) const
{
    AttributeReader reader(m_list, m_size);
    while (reader.next(entry))
        if (entry.tag == tag)
            return true;
    return false;
}

std::optional<std::span<const uint8_t>> AttributeValues::findBytes(uint16_t tag) const
{
    Attribute entry;
    if (!m_list.find(tag, entry))
        return std::nullopt;
    return std::span(entry.value, entry.length);
}

std::optional<std::span<const uint8_t>> AttributeValues::findBytes(uint16_t tag, size_t count) const
{
    const auto bytes = findBytes(tag);
    if (!bytes || bytes->size() < count)
        return std::nullopt;
    return bytes->first(count);
}

// Finds the value with this tag, and converts its bytes to the type Value: an integer type, or HBA_NAME.
template <typename Value>
static std::optional<Value> findAttributeAs(const AttributeValues& values, uint16_t tag)
{
    const auto bytes = values.findBytes(tag, sizeof(Value));
    return bytes ? std::optional(loadLe<Value>(bytes->data())) : std::nullopt;
}

std::optional<uint32_t> AttributeValues::findNumber32(uint16_t tag) const
{
    return findAttributeAs<uint32_t>(*this, tag);
}

std::optional<uint16_t> AttributeValues::findNumber16(uint16_t tag) const
{
    return findAttributeAs<uint16_t>(*this, tag);
}

std::optional<uint64_t> AttributeValues::findNumber64(uint16_t tag) const
{
    return findAttributeAs<uint64_t>(*this, tag);
}

std::optional<std::string_view> AttributeValues::findText(uint16_t tag) const
{
    Attribute entry;
    if (!m_list.find(tag, entry))
        return std::nullopt;
    const char* text = reinterpret_cast<const char*>(entry.value);
    return std::string_view(text, strnlen(text, entry.length));
}

std::optional<HBA_NAME> AttributeValues::findWwn(uint16_t tag) const
{
    return findAttributeAs<HBA_NAME>(*this, tag);
}

uint32_t countCompleteAttributes(const void* list, size_t size)
{
    AttributeReader reader(list, size);
    Attribute entry;
    uint32_t count = 0;
    while (reader.next(entry))
        ++count;
    return count;
}
