// Helpers for the handlers of configuration commands. They read the request, write the response, and report errors.
#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Handlers.h"

namespace sim {

enum ConfigSubsystem : uint8_t {
    CONFIG_COMMON = 1,
    CONFIG_LINK = 11,
    CONFIG_FCOE = 12,
    CONFIG_VENDOR = 19,
};

enum ConfigStatus : uint8_t {
    CONFIG_DONE = 0,
    CONFIG_FAILED = 1,  // the additional status says why
    CONFIG_UNSUPPORTED = 2,
    CONFIG_BAD_FIELD = 3,
    CONFIG_BUSY = 126,
};

enum ConfigAdditional : uint8_t {
    ADDITIONAL_UNSUPPORTED = 30,
    ADDITIONAL_BAD_SIGNATURE = 86,
    ADDITIONAL_ALREADY_SET = 103,
    ADDITIONAL_NO_OBJECT = 160,
    ADDITIONAL_OTHER_DEVICE = 162,
    ADDITIONAL_NO_SWITCH = 167,
};

// Sets the additional status of the response, and returns `status`. So a handler can write "return refuse(...)".
inline uint8_t refuse(ConfigCommand& command, ConfigStatus status, ConfigAdditional additional)
{
    command.additionalStatus = additional;
    return status;
}

inline uint8_t refuseUnsupported(ConfigCommand& command)
{
    return refuse(command, CONFIG_UNSUPPORTED, ADDITIONAL_UNSUPPORTED);
}

// Returns a reader for the payload of the request. If the length in the header is less than `needed`, ok() is false
// after the first read.
inline ByteReader makeRequestReader(const ConfigCommand& command, size_t needed)
{
    return ByteReader(command.request, command.claimedRequestLength < needed ? 0 : command.requestSize);
}

// Copies as much of the content into the response as fits into the caller's buffer. Returns CONFIG_DONE.
inline uint8_t fillResponse(ConfigCommand& command, const std::vector<uint8_t>& content)
{
    command.fullResponseSize = content.size();
    command.responseSize = std::min(content.size(), command.responseCapacity);
    if (command.responseSize)
        memcpy(command.response, content.data(), command.responseSize);
    return CONFIG_DONE;
}

// Requests identify a port by a byte: bits 0 to 5 are the number of the port, and bits 6 and 7 are the kind of its
// link.
enum LinkKind : uint8_t { NO_LINK_KIND = 0, FIBRE_CHANNEL_LINK = 1 };
// Returns whether `field` identifies this port. `field` is the byte by which a request identifies a port.
inline bool isRequestForPort(const Port& port, uint8_t field, LinkKind kind = FIBRE_CHANNEL_LINK)
{
    return field == (kind << 6 | port->portNumber);
}

}  // namespace sim
