// Writes the headers of frames, and finds frames in the bytes that a socket receives. OobTransport.h describes the
// format of a frame.
#pragma once

#include <array>
#include <cstring>
#include <optional>

#include "rmapi/remote/transport/OobTransport.h"

struct OobFrameHeader {
    uint32_t length;  // length of the payload in bytes
    uint32_t tag;
};

std::array<uint8_t, OOB_HEADER_SIZE> packFrameHeader(OobFrameHeader header);

// Contains the bytes that were received from a socket and have not been processed yet.
class OobReceiveBuffer {
public:
    ~OobReceiveBuffer() { explicit_bzero(m_bytes.data(), m_end); }  // because the bytes can contain passwords
    bool isFull() const { return m_end == m_bytes.size() && m_begin == 0; }
    // Calls recv() once, and returns its result. Do not call this function if the buffer is full: it would return 0,
    // which also means that the peer has closed the connection.
    ssize_t read(int socket);

    // Returns the next header in the buffer. Removes all bytes before the header, but not the header itself. Returns
    // nothing if the buffer contains no complete header.
    std::optional<OobFrameHeader> findHeader();
    // Removes up to `count` bytes from the buffer, and copies them to `to` unless this pointer is null. Returns the
    // number of removed bytes.
    size_t take(uint8_t* to, uint64_t count);

private:
    static constexpr size_t MAX_USUAL_REPLY = 9216;
    std::array<uint8_t, MAX_USUAL_REPLY + OOB_HEADER_SIZE> m_bytes;
    size_t m_begin = 0;
    size_t m_end = 0;
};
