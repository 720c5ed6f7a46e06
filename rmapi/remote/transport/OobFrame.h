// Frames in a stream of bytes (layout: OobTransport.h).
#pragma once

#include <array>
#include <cstring>
#include <optional>

#include "rmapi/remote/transport/OobTransport.h"

struct OobFrameHeader {
    uint32_t length;  // of the payload
    uint32_t tag;
};

std::array<uint8_t, OOB_HEADER_SIZE> packFrameHeader(OobFrameHeader header);

// What came from a socket and is not used up yet.
class OobReceiveBuffer {
public:
    ~OobReceiveBuffer() { explicit_bzero(m_bytes.data(), m_end); }  // it may have been a secret
    bool isFull() const { return m_end == m_bytes.size() && m_begin == 0; }
    // Reads once: the result of recv(). Not for a full buffer, where it would look like a closed connection.
    ssize_t read(int socket);

    // The next header, which stays in the buffer; bytes before it are skipped. None while it is incomplete.
    std::optional<OobFrameHeader> findHeader();
    // Uses up as many bytes as are there, count at most; a null pointer drops them.
    size_t take(uint8_t* to, uint64_t count);

private:
    std::array<uint8_t, 9216 + OOB_HEADER_SIZE> m_bytes;  // most replies fit
    size_t m_begin = 0;
    size_t m_end = 0;
};
