// One binary record of fields with fixed sizes, on its way to or from a stream. Numbers are in host order.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iosfwd>
#include <vector>

class IOBuffer {
public:
    IOBuffer(int maxFields, int capacity) : m_FieldSizes(size_t(maxFields)), m_Data(size_t(capacity)) {}
    virtual ~IOBuffer() = default;

    bool addField(int size);  // defines the next one; false when there is no room for it

    // The next field, whose size its definition tells; false when there is none.
    bool add(const uint8_t* bytes);
    bool add(uint32_t number) { return add(reinterpret_cast<const uint8_t*>(&number)); }
    bool add(int32_t number) { return add(uint32_t(number)); }
    bool remove(uint8_t* bytes);
    bool remove(uint32_t& number) { return remove(reinterpret_cast<uint8_t*>(&number)); }
    bool remove(int32_t& number) { return remove(reinterpret_cast<uint8_t*>(&number)); }
    void clearBuffer() { m_NextByte = m_NextField = 0; }  // back to the first field

    bool write(std::ostream& out) const;
    bool read(std::istream& in);  // false for a record that is not whole

    void setBufferSize(int size) { m_BufferSize = size_t(std::max(size, 0)); }
    void setNextByte(int position) { m_NextByte = size_t(std::max(position, 0)); }
    void setNumFields(int count) { m_NumFields = size_t(std::max(count, 0)); }
    void setNextField(int field) { m_NextField = size_t(std::max(field, 0)); }

private:
    uint8_t* moveToNextField(size_t& size);

    size_t m_BufferSize = 0;  // of all fields that are defined
    size_t m_NextByte = 0;
    size_t m_NumFields = 0;
    size_t m_NextField = 0;
    std::vector<size_t> m_FieldSizes;
    std::vector<uint8_t> m_Data;
};
