// Reading the request and writing the answer of an SLI configuration command.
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
    CONFIG_FAILED = 1,  // the additional status tells why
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

inline uint8_t refuse(ConfigCommand& command, ConfigStatus status, ConfigAdditional additional)
{
    command.additionalStatus = additional;
    return status;
}

inline uint8_t refuseUnsupported(ConfigCommand& command)
{
    return refuse(command, CONFIG_UNSUPPORTED, ADDITIONAL_UNSUPPORTED);
}

// Reads the request's payload; a request whose header claims less than the command needs reads as empty.
inline ByteReader requestReader(const ConfigCommand& command, size_t needed)
{
    return ByteReader(command.request, command.claimedRequestLength < needed ? 0 : command.requestSize);
}

// As much of the answer as the caller has room for.
inline uint8_t fillAnswer(ConfigCommand& command, const std::vector<uint8_t>& content)
{
    command.fullAnswerSize = content.size();
    command.answerSize = std::min(content.size(), command.answerBufferSize);
    if (command.answerSize)
        memcpy(command.answer, content.data(), command.answerSize);
    return CONFIG_DONE;
}

// A byte that names a physical port: its number in bits 0-5, the kind of link above. A few commands want no kind.
enum LinkKind : uint8_t { NO_LINK_KIND = 0, FIBRE_CHANNEL_LINK = 1 };
inline bool namesPort(const Port& port, uint8_t field, LinkKind kind = FIBRE_CHANNEL_LINK)
{
    return field == (kind << 6 | port->portNumber);
}

}  // namespace sim
