// Reads the lists that the daemon pushes. A list that was not read completely is discarded.
#include <cerrno>
#include <new>

#include "clients/discoveryclient/Client.h"
#include "daemon/SocketLog.h"

// The texts that describe each PushPiece in the log. The rows have the order of the enumerators.
static constexpr struct {
    const char* errorPrefix;
    const char* name;
    const char* recordName = name;
} PIECE_TEXTS[] = {
    {"", "discinfo", "HBA_DISCOVERY_INFO"},
    {"", "DISCOVERY_ISCSI_NAMES"},
    {"ERROR: ", "targetinfo"},
    {"ERROR: ", "vportinfo"},
    {"ERROR: ", "vptargetinfo"},
    {"ERROR: ", "virtual function info"},
    {"ERROR: ", "virtual function info"},
};

// Reads the next record of a push from the socket. A push contains several records for each port: the port itself, its
// targets, and so on.
static bool readPushedRecord(const Descriptor& socket, PushPiece piece, void* data, size_t size)
{
    const auto& texts = PIECE_TEXTS[int(piece)];
    LogMsg("ReadDiscoveryData: Calling readn(%s) for %d bytes on socket %d", texts.recordName, int(size), socket.get());
    const int count = readn(socket.get(), data, size);
    if (count != int(size)) {
        LogErr(count < 0 ? errno : 0, "%sReadDiscoveryData: readn failed: trying to read %s. %d bytes read",
               texts.errorPrefix, texts.name, count);
        return false;
    }
    LogMsg("ReadDiscoveryData: readn(%s) for %d bytes on socket %d completed", texts.recordName, count, socket.get());
    return true;
}

static void logPort(const PushedPort& port)
{
    LogMsg("ReadDiscoveryData:: FoundOnPortCount = %d", port.info.foundOnCount);
    if (hasIscsiNames(port.info))
        LogMsg("ReadDiscoveryData: name: %.*s", int(sizeof port.iscsiNames.initiatorName),
               port.iscsiNames.initiatorName);
    LogMsg("ReadDiscoveryData:: NumTargetMappings = %d", port.info.targetCount);
    LogMsg("ReadDiscoveryData:: NumVPorts = %d", port.info.vportCount);
    for (size_t i = 0; i < port.vports.size(); ++i)
        LogMsg("ReadDiscoveryData:: Vport %d NumTargetMappings = %d", int(i), port.vports[i].info.targetCount);
    if (hasVirtualFunctions(port.info))
        LogMsg("ReadDiscoveryData:: # of Virtual Functions = %d", port.info.virtualFunctionCount);
}

bool DiscoveryClient::readNumber(const Descriptor& socket, uint32_t session, const char* name, uint32_t& number)
{
    LogMsg("ReadDiscoveryData: calling readn on socket %d (%s) (%d bytes).", socket.get(), name, int(sizeof number));
    const int count = readn(socket.get(), &number, sizeof number);
    if (count == sizeof number) {
        LogMsg("ReadDiscoveryData: %s = %d", name, number);
        return true;
    }
    // If Terminate() has shut down the connection, this is no error.
    if (!hasSessionEnded(session))
        LogErr(count < 0 ? errno : 0, "ReadDiscoveryData: readn failed: trying to read %s", name);
    return false;
}

// Reads a list of ports: a push, or the reply to DISC_REQ_GET_LIST. Returns 0, or -1 after a failure.
int DiscoveryClient::ReadDiscoveryData(const Descriptor& socket, uint32_t session, Push& push)
try {
    uint32_t count;
    // The texts are only names for the log.
    if (!readNumber(socket, session, "g_cbReason", push.reason) || !readNumber(socket, session, "hbaCount", count))
        return -1;
    const auto read = [&](PushPiece piece, void* data, size_t size) {
        return readPushedRecord(socket, piece, data, size);
    };
    while (push.ports.size() < count) {
        if (!readOrWritePort(push.ports.emplace_back(), read))
            return -1;
        LogMsg("ReadDiscoveryData:: g_nNewDiscoverListCount = %d", int(push.ports.size()));
        logPort(push.ports.back());
    }
    return 0;
} catch (const std::bad_alloc&) {
    LogErr(ENOMEM, "ReadDiscoveryData: realloc failed");
    return -1;
}
