// Helpers for the handlers of SLI configuration commands: they read the request, fill in the answer, and report errors.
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
    CONFIG_FAILED = 1,  // the additional status has the reason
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

// Sets the additional status of the answer, and returns the status for the handler to return.
inline uint8_t refuse(ConfigCommand& command, ConfigStatus status, ConfigAdditional additional)
{
    command.additionalStatus = additional;
    return status;
}

inline uint8_t refuseUnsupported(ConfigCommand& command)
{
    return refuse(command, CONFIG_UNSUPPORTED, ADDITIONAL_UNSUPPORTED);
}

// Returns a reader for the payload of the request. If the header says that the payload is shorter than needed, the
// reader has no bytes, so that its ok() is false after the first read.
inline ByteReader makeRequestReader(const ConfigCommand& command, size_t needed)
{
    return ByteReader(command.request, command.claimedRequestLength < needed ? 0 : command.requestSize);
}

// Copies the content into the answer, as far as it fits into the caller's buffer. Returns CONFIG_DONE.
inline uint8_t fillAnswer(ConfigCommand& command, const std::vector<uint8_t>& content)
{
    command.fullAnswerSize = content.size();
    command.answerSize = std::min(content.size(), command.answerBufferSize);
    if (command.answerSize)
        memcpy(command.answer, content.data(), command.answerSize);
    return CONFIG_DONE;
}

// The kind of a port's link, as requests contain it. A few commands use no kind.
enum LinkKind : uint8_t { NO_LINK_KIND = 0, FIBRE_CHANNEL_LINK = 1 };
// Returns whether a field of a request names this port. Bits 0 to 5 of the field are the number of the port, and bits 6
// and 7 are the kind of its link.
inline bool matchesPort(const Port& port, uint8_t field, LinkKind kind = FIBRE_CHANNEL_LINK)
{
    return field == (kind << 6 | port->portNumber);
}

}  // namespace sim
