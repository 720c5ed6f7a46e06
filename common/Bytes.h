// Reads and writes the bytes of records. "le" and "be" in the names mean little-endian and big-endian.
//
// A ByteReader never reads outside its buffer. After a read beyond the end, ok() returns false, and all further values
// are zero or empty. So check ok() once, at the end of the record:
//
//     ByteReader in(reply, received);
//     uint32_t count = in.u32be();
//     HBA_NAME name = in.raw<HBA_NAME>();
//     if (!in.ok()) return RM_STATUS_ERROR_BAD_DATA;
//
// A ByteWriter works in the same way. The functions load...() and store...() do not check any bounds.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

template <typename T>
constexpr T byteSwap(T value)
{
    static_assert(std::is_unsigned_v<T>);
    if constexpr (sizeof(T) == 2)
        return __builtin_bswap16(value);
    else if constexpr (sizeof(T) == 4)
        return __builtin_bswap32(value);
    else if constexpr (sizeof(T) == 8)
        return __builtin_bswap64(value);
    else
        return value;
}

static_assert(std::endian::native == std::endian::little,
              "loadLe() and storeLe() copy the bytes without swapping them");

// Reads a little-endian value. All supported hosts are little-endian, so the bytes are only copied.
template <typename T>
T loadLe(const void* from)
{
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}

template <typename T>
T loadBe(const void* from)
{
    return byteSwap(loadLe<T>(from));
}

template <typename T>
void storeLe(void* to, T value)
{
    memcpy(to, &value, sizeof value);
}

template <typename T>
void storeBe(void* to, T value)
{
    storeLe(to, byteSwap(value));
}

class ByteReader {
public:
    ByteReader(const void* data, size_t size) : m_data(static_cast<const uint8_t*>(data)), m_size(size) {}

    bool ok() const { return m_ok; }
    size_t position() const { return m_position; }
    size_t remaining() const { return m_size - m_position; }

    // Moves to an offset from the start of the buffer. If the offset is beyond the end, the position does not change,
    // and ok() returns false from then on.
    void seek(size_t position)
    {
        if (position > m_size)
            m_ok = false;
        else
            m_position = position;
    }
    void skip(size_t count) { take(count); }

    uint8_t u8() { return number<uint8_t>(); }
    uint16_t u16le() { return number<uint16_t>(); }
    uint32_t u32le() { return number<uint32_t>(); }
    uint64_t u64le() { return number<uint64_t>(); }
    uint16_t u16be() { return byteSwap(number<uint16_t>()); }
    uint32_t u32be() { return byteSwap(number<uint32_t>()); }
    uint64_t u64be() { return byteSwap(number<uint64_t>()); }

    // Reads a value that needs no byte swapping, such as a port name or an array of bytes.
    template <typename T>
    T raw()
    {
        static_assert(std::is_trivially_copyable_v<T>);
        T value{};
        if (const uint8_t* from = take(sizeof(T)))
            memcpy(&value, from, sizeof(T));
        return value;
    }

    // Reads a text from a field of the given width. The text ends at the first NUL, or at the end of the field.
    std::string text(size_t width)
    {
        const uint8_t* from = take(width);
        return from ? std::string(reinterpret_cast<const char*>(from),
                                  strnlen(reinterpret_cast<const char*>(from), width))
                    : std::string();
    }

    // Returns a pointer to the next bytes, and skips them. Returns null if there are fewer than count bytes left.
    const uint8_t* take(size_t count)
    {
        if (!m_ok || count > remaining()) {
            m_ok = false;
            return nullptr;
        }
        const uint8_t* from = m_data + m_position;
        m_position += count;
        return from;
    }

private:
    template <typename T>
    T number()
    {
        const uint8_t* from = take(sizeof(T));
        return from ? loadLe<T>(from) : T{};
    }

    const uint8_t* m_data;
    size_t m_size;
    size_t m_position = 0;
    bool m_ok = true;
};

class ByteWriter {
public:
    ByteWriter(void* data, size_t size) : m_data(static_cast<uint8_t*>(data)), m_size(size) {}

    bool ok() const { return m_ok; }
    size_t position() const { return m_position; }
    size_t remaining() const { return m_size - m_position; }

    void seek(size_t position)
    {
        if (position > m_size)
            m_ok = false;
        else
            m_position = position;
    }

    void u8(uint8_t value) { raw(value); }
    void u16le(uint16_t value) { raw(value); }
    void u32le(uint32_t value) { raw(value); }
    void u64le(uint64_t value) { raw(value); }
    void u16be(uint16_t value) { raw(byteSwap(value)); }
    void u32be(uint32_t value) { raw(byteSwap(value)); }
    void u64be(uint64_t value) { raw(byteSwap(value)); }

    template <typename T>
    void raw(const T& value)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        bytes(&value, sizeof value);
    }
    void bytes(const void* from, size_t count)
    {
        if (uint8_t* to = take(count); to && count)
            memcpy(to, from, count);
    }
    void zeros(size_t count)
    {
        if (uint8_t* to = take(count); to && count)
            memset(to, 0, count);
    }
    // Writes a text into a field, and fills the remaining bytes with zeros. A long text is cut, so that the field
    // always ends with a NUL.
    void text(std::string_view value, size_t width)
    {
        if (uint8_t* to = take(width); to && width) {
            memset(to, 0, width);
            memcpy(to, value.data(), value.size() < width ? value.size() : width - 1);
        }
    }

private:
    uint8_t* take(size_t count)
    {
        if (!m_ok || count > remaining()) {
            m_ok = false;
            return nullptr;
        }
        uint8_t* to = m_data + m_position;
        m_position += count;
        return to;
    }

    uint8_t* m_data;
    size_t m_size;
    size_t m_position = 0;
    bool m_ok = true;
};

// Copies a text into an array, and fills the remaining bytes with zeros. A text that is too long is cut, so that the
// array always ends with a NUL.
template <size_t N>
void copyText(char (&to)[N], std::string_view from)
{
    const size_t length = from.size() < N ? from.size() : N - 1;
    memcpy(to, from.data(), length);
    memset(to + length, 0, N - length);
}

// Copies a text from another array, which may have no NUL at its end.
template <size_t N, size_t M>
void copyText(char (&to)[N], const char (&from)[M])
{
    copyText(to, std::string_view(from, strnlen(from, M)));
}
