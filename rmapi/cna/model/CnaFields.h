// Helpers for the members of converged adapters, their ports and their functions.
//
// A refresh changes these members while other threads read them. So each adapter has a lock, which also guards the
// members of its ports and functions. Hold the lock only while you copy values. Release it before you call the
// management service, wait for a semaphore, or start a refresh. The lock is not recursive.
//
// Members that never change need no lock: tags, board numbers, counts, lists, and pointers to other objects.
#pragma once

#include <ctime>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "RmTypes.h"

class CnaAdapter;

// Locks the members of an adapter, its ports and its functions until the returned object is destroyed. Locks nothing if
// `adapter` is null.
[[nodiscard]] std::unique_lock<std::mutex> lockFields(const CnaAdapter* adapter);

// Returns a copy of one member. Holds the lock of its adapter while it copies the member.
template <typename Field>
Field copyUnderLock(const CnaAdapter* adapter, const Field& field)
{
    const auto lock = lockFields(adapter);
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

// Converts "10Gb" to "10 Gbit/sec", and "100Mb" to "100 Mbit/sec". Returns nothing if the text has neither unit.
std::optional<std::string> formatLinkSpeed(std::string speed);
// Copies a MAC address to the first six bytes of a name. The last two bytes of the name are 0.
HBA_NAME convertMacToHbaName(const uint8_t (&mac)[6]);
std::string formatHexNumber(uint32_t number);  // without "0x"

// Returns true if `readAt` is less than 3 seconds ago. Values that were read at this time need not be read again.
bool isFresh(time_t readAt);

// Like MAL_EraseConfig(), but always returns RM_STATUS_ERROR_REBOOT_REQUIRED if it succeeds. The change only takes
// effect at the next reboot.
RM_STATUS scheduleConfigEraseAtReboot(int32_t node, const char* action);
