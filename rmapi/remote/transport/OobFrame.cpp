#include "rmapi/remote/transport/OobFrame.h"

#include <sys/socket.h>

#include <algorithm>
#include <cstring>

#include "common/Bytes.h"

const uint8_t rizOB_msg_start[16] = {'!', '!', '!', 'T', 'V', 'X', 'O', 'B', 'S', 'T', 'A', 'R', 'T', '!', '!', '!'};
const uint8_t rizOB_msg_ver[4] = {0, 1, 0, 0};

constexpr size_t LENGTH_OFFSET = 20;
constexpr size_t TAG_OFFSET = 24;

std::array<uint8_t, OOB_HEADER_SIZE> packFrameHeader(OobFrameHeader header)
{
    std::array<uint8_t, OOB_HEADER_SIZE> bytes;
    ByteWriter out(bytes.data(), bytes.size());
    out.raw(rizOB_msg_start);
    out.raw(rizOB_msg_ver);
    out.u32be(header.length);
    out.u32be(header.tag);
    return bytes;
}

ssize_t OobReceiveBuffer::read(int socket)
{
    // Move the remaining bytes to the beginning of the buffer. Erase their old copies, which can contain passwords.
    if (m_begin > 0) {
        std::copy(m_bytes.data() + m_begin, m_bytes.data() + m_end, m_bytes.data());
        m_end -= m_begin;
        explicit_bzero(m_bytes.data() + m_end, m_begin);
        m_begin = 0;
    }
    const ssize_t count = recv(socket, m_bytes.data() + m_end, m_bytes.size() - m_end, 0);
    m_end += std::max<ssize_t>(count, 0);
    return count;
}

std::optional<OobFrameHeader> OobReceiveBuffer::findHeader()
{
    // The last bytes in the buffer can be the first bytes of a header, whose rest has not arrived yet. So this function
    // compares only as many bytes as the buffer contains.
    const auto canBeHeader = [this] {
        return memcmp(m_bytes.data() + m_begin, rizOB_msg_start, std::min(m_end - m_begin, sizeof rizOB_msg_start)) ==
               0;
    };
    while (m_begin < m_end && !canBeHeader())
        ++m_begin;
    if (m_end - m_begin < OOB_HEADER_SIZE)
        return std::nullopt;
    const uint8_t* header = m_bytes.data() + m_begin;
    return OobFrameHeader{loadBe<uint32_t>(header + LENGTH_OFFSET), loadBe<uint32_t>(header + TAG_OFFSET)};
}

// Removes up to `count` bytes from the buffer, and copies them to `to`. Discards them if `to` is null.
size_t OobReceiveBuffer::take(uint8_t* to, uint64_t count)
{
    const size_t available = std::min<uint64_t>(count, m_end - m_begin);
    if (to)
        std::copy_n(m_bytes.data() + m_begin, available, to);
    explicit_bzero(m_bytes.data() + m_begin, available);  // the bytes can contain passwords
    m_begin += available;
    return available;
}
