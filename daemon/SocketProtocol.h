// What the discovery daemon and its clients say to each other over the daemon's local socket.
//
// A client connects, writes a request code (int32_t) and the request's own fields; the daemon answers, when the request
// has an answer, and closes. Only a registration stays open. Both ends run on one host and are built from one tree:
// numbers travel as they lie in memory, records as their structs.
//
//     code                           the client writes then        the daemon answers
//     DISC_REQ_GET_LIST              -                             a list push
//     DISC_REQ_ON_DEMAND             -                             int32_t: 1 a cycle was started, 0 one is running
//     DISC_REQ_REGISTER              -                             RegistrationId, then a list push after each callback
//     DISC_REQ_UNREGISTER            RegistrationId                -
//     DISC_REQ_CHANGE_INTERVAL       int32_t seconds               -
//     DISC_REQ_CHANGE_OOB_INTERVAL   int32_t seconds               -
//     DISC_REQ_ADD_OOB_HOST          int32_t n, n bytes of text    int32_t status
//     DISC_REQ_REMOVE_OOB_HOST       the same                      int32_t status
//     DISC_REQ_GET_CIM_LIST          -                             a push of CIM hosts
//     DISC_REQ_ADD_CIM_HOST          CIMCredentials                int32_t status
//     DISC_REQ_REMOVE_CIM_HOST       CIMCredentials                int32_t status
//     DISC_REQ_DIRECTED_DISCOVERY    HBA_NAME port, int32_t items  -
//
// A text counts its NUL. Whatever the daemon cannot read or does not serve it answers by closing.
//
// A list push is the reason (uint32_t, HbaDiscReason), the number of ports (uint32_t), and each port as transferPort()
// tells. To one who asks for the list, the reason is that of the latest callback: 0, as long as the first cycle goes
// on. A push of CIM hosts is the reason, the number of hosts and as many CIMCredentials.
#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "hbadisc.h"

constexpr char DAEMON_NAME[] = "varezuderozuv";
constexpr char DAEMON_SOCKET[] = "/tmp/varezuderozuv_sock";

enum DaemonRequest : int32_t {
    DISC_REQ_GET_LIST = 1,
    DISC_REQ_ON_DEMAND = 2,
    DISC_REQ_REGISTER = 3,
    DISC_REQ_UNREGISTER = 4,
    DISC_REQ_CHANGE_INTERVAL = 5,
    DISC_REQ_CHANGE_OOB_INTERVAL = 6,
    DISC_REQ_ADD_OOB_HOST = 7,
    DISC_REQ_REMOVE_OOB_HOST = 8,
    DISC_REQ_GET_CIM_LIST = 10,
    DISC_REQ_ADD_CIM_HOST = 11,
    DISC_REQ_REMOVE_CIM_HOST = 12,
    DISC_REQ_DIRECTED_DISCOVERY = 13,
};

using RegistrationId = uint64_t;  // no two registrations share one

constexpr int32_t LONGEST_HOST_TEXT = 1024;  // with its NUL; the daemon closes the connection on a longer one

struct PushedVport {
    discovery_vport_info info{};
    std::vector<RM_NodeInfoEntry> targets;
};

// A port with everything that a push tells about it.
struct PushedPort {
    hba_discovery_info_V3 info{};
    discovery_iscsi_names iscsiNames{};  // when hasIscsiNames()
    std::vector<RM_NodeInfoEntry> targets;
    std::vector<PushedVport> vports;
    uint32_t addressCount = 0;        // how many of the addresses below are valid
    std::vector<HBA_NAME> addresses;  // of the virtual functions, when hasVirtualFunctions()
};

inline bool hasIscsiNames(const hba_discovery_info_V3& port)
{
    constexpr uint32_t needed = FUNCTION_CNA | FUNCTION_ISCSI;
    return (port.specialFeatures & needed) == needed;
}

inline bool hasVirtualFunctions(const hba_discovery_info_V3& port)
{
    constexpr uint32_t needed = FUNCTION_CNA | FUNCTION_NIC;
    return (port.specialFeatures & needed) == needed && port.virtualFunctionCount;
}

enum class PushPiece { PORT, ISCSI_NAMES, TARGET, VPORT, VPORT_TARGET, ADDRESS_COUNT, ADDRESSES };

// The layout of a port in a push, for both ends. transfer(PushPiece, void* data, size_t size) writes or reads one piece
// and returns false when it could not; that ends the walk. The counts that the records announce decide how many pieces
// follow: a list grows with what was read, and one that is too short is written with zeros at its end.
template <typename Transfer>
bool transferPort(PushedPort& port, Transfer&& transfer)
{
    const auto all = [&](auto& list, size_t count, auto&& transferEntry) {
        for (size_t i = 0; i < count; ++i) {
            if (i == list.size())
                list.emplace_back();
            if (!transferEntry(list[i]))
                return false;
        }
        return true;
    };
    const auto target = [&](RM_NodeInfoEntry& entry) { return transfer(PushPiece::TARGET, &entry, sizeof entry); };
    const auto vport = [&](PushedVport& entry) { return transfer(PushPiece::VPORT, &entry.info, sizeof entry.info); };
    const auto vportTarget = [&](RM_NodeInfoEntry& entry) {
        return transfer(PushPiece::VPORT_TARGET, &entry, sizeof entry);
    };

    if (!transfer(PushPiece::PORT, &port.info, sizeof port.info))
        return false;
    if (hasIscsiNames(port.info) && !transfer(PushPiece::ISCSI_NAMES, &port.iscsiNames, sizeof port.iscsiNames))
        return false;
    if (!all(port.targets, port.info.targetCount, target) || !all(port.vports, port.info.vportCount, vport))
        return false;
    for (PushedVport& owner : port.vports) {
        if (!all(owner.targets, owner.info.targetCount, vportTarget))
            return false;
    }
    if (!hasVirtualFunctions(port.info))
        return true;
    if (!transfer(PushPiece::ADDRESS_COUNT, &port.addressCount, sizeof port.addressCount))
        return false;
    constexpr size_t STEP = 512;  // so that room is made only for what really comes
    for (size_t done = 0; done < port.info.virtualFunctionCount;) {
        const size_t now = std::min<size_t>(STEP, port.info.virtualFunctionCount - done);
        port.addresses.resize(std::max(port.addresses.size(), done + now));
        if (!transfer(PushPiece::ADDRESSES, &port.addresses[done], now * sizeof(HBA_NAME)))
            return false;
        done += now;
    }
    return true;
}

// The port as it travels.
std::string pushedBytes(PushedPort& port);

// The address to bind and connect to, and its length. root: a path to the root directory of a daemon that has another.
sockaddr_un daemonAddress(socklen_t& length, const std::string& root = "");

// The user at the other end of a connected local socket; false when the system does not tell.
bool peerUser(int socket, uid_t& user);

// Reads exactly size bytes and returns size. Fewer when the stream ended, negative when a read failed.
int readn(int socket, void* buffer, size_t size);

// Writes all and returns size, else what the failed write returned, which it tells on standard error. A peer that has
// gone is a failure, never a signal; so is one that takes nothing for limitMs milliseconds (negative: wait for ever).
int writen(int socket, const void* buffer, size_t size, int limitMs = -1);

// A line with its newline, of at most size - 1 bytes, ended by a NUL. 0: the stream has ended; -1: failed; else the
// number of bytes, one more when no newline ended them.
int readline(int socket, char* buffer, int size);
