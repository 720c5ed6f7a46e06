#include "rmapi/config/names/IOBuffer.h"

#include <cstring>
#include <istream>
#include <ostream>

bool IOBuffer::addField(int size)
{
    // At least one byte of the buffer must remain unused. The reason for this rule is not known.
    if (size < 0 || m_BufferSize + size_t(size) >= m_Data.size() || m_NumFields >= m_FieldSizes.size())
        return false;
    m_FieldSizes[m_NumFields++] = size_t(size);
    m_BufferSize += size_t(size);
    return true;
}

// Returns the address of the next field, and writes its size to `size`. Returns null if there are no more fields.
uint8_t* IOBuffer::getNextFieldAndAdvance(size_t& size)
{
    if (m_NextField >= std::min(m_NumFields, m_FieldSizes.size()))
        return nullptr;
    size = m_FieldSizes[m_NextField];
    if (m_NextByte + size > m_Data.size())
        return nullptr;
    uint8_t* field = m_Data.data() + m_NextByte;
    m_NextByte += size;
    ++m_NextField;
    return field;
}

// Copies a value into the next field.
bool IOBuffer::add(const uint8_t* bytes)
{
    size_t size = 0;
    uint8_t* field = getNextFieldAndAdvance(size);
    if (field)
        memcpy(field, bytes, size);
    return field;
}

// Copies the next field into `bytes`. In spite of its name, the function does not remove the field from the buffer. The
// next call copies the field after it.
bool IOBuffer::remove(uint8_t* bytes)
{
    size_t size = 0;
    const uint8_t* field = getNextFieldAndAdvance(size);
    if (field)
        memcpy(bytes, field, size);
    return field;
}

// Writes all fields to the stream. Returns false if this fails, or if setBufferSize() has set a size that is larger
// than the buffer.
bool IOBuffer::write(std::ostream& out) const
{
    return m_BufferSize <= m_Data.size() &&
           out.write(reinterpret_cast<const char*>(m_Data.data()), std::streamsize(m_BufferSize)).good();
}

// Reads all fields from the stream. Returns false if the stream ends too early, or if setBufferSize() has set a size
// that is larger than the buffer.
bool IOBuffer::read(std::istream& in)
{
    clearBuffer();
    return m_BufferSize <= m_Data.size() &&
           in.read(reinterpret_cast<char*>(m_Data.data()), std::streamsize(m_BufferSize)).good();
}
