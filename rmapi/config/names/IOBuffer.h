// Writes a record to a stream, and reads it back. The record consists of fields with fixed sizes. Numbers have the byte
// order of the host.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iosfwd>
#include <vector>

class IOBuffer {
public:
    IOBuffer(int maxFields, int capacity) : m_FieldSizes(size_t(maxFields)), m_Data(size_t(capacity)) {}
    virtual ~IOBuffer() = default;

    bool addField(int size);  // adds a field of this size to the format; returns false if the buffer is too small

    // add() copies a value into the next field, and remove() copies the next field into a value. The value must have
    // the size of the field. Both functions return false after the last field.
    bool add(const uint8_t* bytes);
    bool add(uint32_t number) { return add(reinterpret_cast<const uint8_t*>(&number)); }
    bool add(int32_t number) { return add(uint32_t(number)); }
    bool remove(uint8_t* bytes);
    bool remove(uint32_t& number) { return remove(reinterpret_cast<uint8_t*>(&number)); }
    bool remove(int32_t& number) { return remove(reinterpret_cast<uint8_t*>(&number)); }
    void clearBuffer() { m_NextByte = m_NextField = 0; }  // the next add() or remove() uses the first field again

    bool write(std::ostream& out) const;
    bool read(std::istream& in);  // returns false if the stream ends before the end of the record

    void setBufferSize(int size) { m_BufferSize = size_t(std::max(size, 0)); }
    void setNextByte(int position) { m_NextByte = size_t(std::max(position, 0)); }
    void setNumFields(int count) { m_NumFields = size_t(std::max(count, 0)); }
    void setNextField(int field) { m_NextField = size_t(std::max(field, 0)); }

private:
    uint8_t* getNextFieldAndAdvance(size_t& size);

    size_t m_BufferSize = 0;  // total size of the defined fields
    size_t m_NextByte = 0;
    size_t m_NumFields = 0;
    size_t m_NextField = 0;
    std::vector<size_t> m_FieldSizes;
    std::vector<uint8_t> m_Data;
};
