// What the objects of the model have in common: the lock of their fields, and the texts that they hold and log.
//
// A refresh rewrites fields while other threads read them. One lock for each adapter guards its own and those of its
// ports and functions. It is held only to copy them in or out, never across a call to the service, a semaphore or a
// refresh, and it is not recursive. What only the construction sets (tags, board numbers, counts, the lists and the
// pointers between objects) is read without it.
#pragma once

#include <ctime>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "RmTypes.h"

class CnaAdapter;

[[nodiscard]] std::unique_lock<std::mutex> lockFields(const CnaAdapter* adapter);  // no lock without an adapter

template <typename Field>
Field copyUnderLock(const CnaAdapter* adapter, const Field& field)
{
    const auto fields = lockFields(adapter);
    return field;
}

constexpr uint32_t CNA_UNKNOWN = 0xFFFFFFFF;  // a number that has not been read

enum CnaLinkStatus : uint32_t {
    CNA_LINK_OTHER = 1,
    CNA_LINK_UP = 2,
    CNA_LINK_DOWN = 6,
    CNA_LINK_PORT_DISABLED = 22,
    CNA_LINK_NOT_APPLICABLE = 23,
};
CnaLinkStatus parseLinkStatus(std::string_view text);

// "10Gb" as "10 Gbit/sec", "100Mb" as "100 Mbit/sec"; nothing for a text with neither unit.
std::optional<std::string> formatLinkSpeed(std::string speed);
HBA_NAME convertMacToName(const uint8_t (&mac)[6]);
std::string formatHexNumber(uint32_t number);  // without "0x"

// What was read at this time is not read again yet.
bool isFresh(time_t readAt);

// An erased configuration is in force after a reboot, so a success is 247.
RM_STATUS eraseConfigAtReboot(int32_t node, const char* action);
