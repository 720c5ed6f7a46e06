// How a request reaches the agent of another host: secured when it has to be, sent again when its connection was gone
// or its digest was no longer good.
#include "rmapi/remote/ct/CtCommand.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "common/Log.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/HostTurn.h"
#include "rmapi/remote/transport/AddressTable.h"
#include "rmapi/remote/transport/OobTransport.h"

uint32_t gOOB_Timeout = 30;

static constexpr uint16_t GET_REQUEST_KEY = 0x441;

// Vendor bytes of a reject that say why the agent lets nobody in.
enum AgentRefusal : uint8_t {
    AGENT_MANAGEMENT_HOST_ONLY = 0x19,
    AGENT_IS_MANAGEMENT_HOST = 0x20,
    AGENT_ON_VIRTUAL_MACHINE = 0x21,
    AGENT_REPLAY_DIGEST = 0x22,
    AGENT_INSUFFICIENT_CREDENTIALS = 0x23,
};

RM_STATUS SetOOBTimeout(uint32_t)
{
    return RM_STATUS_OK;
}

uint32_t GetOOBTimeout()
{
    return gOOB_Timeout;
}

// ---- Headers

static CtPreamble preambleOf(const uint8_t* request)
{
    return loadLe<CtPreamble>(request);
}

static uint32_t headerWords(const uint8_t* request)
{
    const CtPreamble preamble = preambleOf(request);
    const bool secured = preamble.revision == CT_REVISION_GS4 && preamble.options & CT_OPTION_SECURITY;
    return (secured ? CT_GS4_HEADER_SIZE : CT_GS3_HEADER_SIZE) / 4;
}

static void giveTransactionId(uint8_t* request)
{
    uint8_t* id = request + offsetof(CtGs4Header, transactionId);
    if (loadLe<uint32_t>(id) == 0)
        storeLe(id, std::atomic_ref(gTransactionId).fetch_add(1));
}

// ---- Connection

namespace {

// A connection to the agent, given back on every way out.
class Connection {
public:
    explicit Connection(const RM_IP_INFO& peer) : m_peer(peer) {}
    ~Connection()
    {
        if (m_open)
            OOB_RizOBTcpSockCloseRemoteHost(m_handle);
    }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    RM_STATUS open() { return open(false); }
    RM_STATUS reopen() { return open(true); }  // in place of one that is lost
    uint32_t handle() const { return m_handle; }

private:
    RM_STATUS open(bool again)
    {
        const int status = OOB_RizOBTcpSockOpenRemoteHost(&m_handle, 0, again, m_peer);
        m_open = status == OOB_OK;
        switch (status) {
            case OOB_CONNECT_FAILED:
                return RM_STATUS_ERROR_HOST_UNREACHABLE;
            case OOB_CONNECT_TIMEOUT:
                return RM_STATUS_ERROR_HOST_NOT_RESPONDING;
            case OOB_REFUSED:
                return RM_STATUS_ERROR_SERVICE_NOT_RESPONDING;
            default:
                return RM_STATUS(status);
        }
    }

    const RM_IP_INFO m_peer;
    uint32_t m_handle = 0;
    bool m_open = false;
};

}  // namespace

// ---- Frame

namespace {

// What travels: the request, or a secured copy that takes its place. The request is as before when this has gone.
class Frame {
public:
    explicit Frame(const CtCommand& command)
        : m_command(command), m_bytes(command.request), m_size((command.requestSize + 3) & ~3u)
    {
    }
    ~Frame()
    {
        convertCtByteOrder(m_bytes, m_convertedWords);
        if (m_bytes == m_command.request)
            return;
        explicit_bzero(m_bytes, m_size);
        free(m_bytes);
    }
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;

    RM_STATUS secure();
    void convert();  // to the order of the wire

    const uint8_t* bytes() const { return m_bytes; }
    uint32_t size() const { return m_size; }

private:
    const CtCommand& m_command;
    uint8_t* m_bytes;
    uint32_t m_size;
    uint32_t m_convertedWords = 0;
};

}  // namespace

RM_STATUS Frame::secure()
{
    uint8_t key[4];
    if (RM_STATUS status = RequestAntiReplayKeyFromServer(m_command.host, m_command.port, 2, key)) {
        trace(TRACE_SECURITY,
              "IssueMgmtCmd: error back from secure requestAntiReplayKeyFromServer routine.\nStatus=%08x", status);
        // A time-out would mean that the command itself may have been carried out.
        return status == RM_STATUS_ERROR_OOB_TIMEOUT ? RM_STATUS_ERROR_HOST_NOT_RESPONDING : status;
    }
    if (RM_STATUS status = SM_FormatSecurityClient(&m_bytes, &m_size, key)) {
        trace(TRACE_SECURITY, "IssueMgmtCmd: error back from SM_FormatSecurityClient routine.\nStatus=%x", status);
        return status;
    }
    giveTransactionId(m_bytes);
    return RM_STATUS_OK;
}

void Frame::convert()
{
    m_convertedWords = std::min(headerWords(m_bytes) + m_command.hostOrderWords, m_size / 4);
    trace(TRACE_DETAIL, "\nIssueMgmtCmd: Swap Cmd Blk: opcode=%04x, nCmdSwapCount=%08x (bc=%08x)",
          preambleOf(m_bytes).command, m_convertedWords, m_convertedWords * 4);
    convertCtByteOrder(m_bytes, m_convertedWords);
}

// ---- Exchange

// Only these wait as long as their caller wants.
static bool isLongOperation(uint16_t opcode)
{
    static constexpr uint16_t LONG_OPERATIONS[] = {0x128, 0x301, 0x306, 0x319, 0x31F, 0x320, 0x324,
                                                   0x325, 0x329, 0x32A, 0x330, 0x331, 0x604, 0x720};
    return std::ranges::find(LONG_OPERATIONS, opcode) != std::end(LONG_OPERATIONS);
}

static RM_STATUS exchangeStatus(int transportStatus)
{
    switch (transportStatus) {
        case OOB_OK:
            return RM_STATUS_OK;
        case OOB_TIMED_OUT:
            return RM_STATUS_ERROR_OOB_TIMEOUT;
        case OOB_CONNECT_FAILED:
            return RM_STATUS_ERROR_HOST_NOT_RESPONDING;
        case OOB_REFUSED:
            return RM_STATUS_ERROR_SERVICE_NOT_RESPONDING;
        default:
            return RM_STATUS_ERROR;
    }
}

// Nothing of an earlier reply stays: neither its header nor its length in place of the room.
static int transmit(const CtCommand& command, const Frame& frame, uint32_t handle, uint32_t room, uint32_t timeout)
{
    memset(command.reply, 0, std::min(room, CT_PREAMBLE_SIZE));
    *command.replySize = room;
    return OOB_SendMgmtCommand(handle, &command.port, frame.bytes(), frame.size(), command.reply, command.replySize,
                               timeout);
}

// 0 and the outcome of the exchange, or why there was none.
static RM_STATUS attempt(const CtCommand& command, const RM_IP_INFO& peer, bool secured, uint32_t room,
                         RM_STATUS* outcome)
{
    const uint16_t opcode = preambleOf(command.request).command;
    Frame frame(command);
    if (secured)
        if (RM_STATUS status = frame.secure())
            return status;
    Connection connection(peer);
    if (RM_STATUS status = connection.open())
        return status;

    frame.convert();
    traceCtMessage("IssueMgmtCmd: CT Request", opcode, false, frame.bytes(), frame.size());
    trace(TRACE_DETAIL, "Calling SendMgmtCmdFunc... Timeout=%08x", command.timeoutSeconds);
    const uint32_t timeout = isLongOperation(opcode) ? command.timeoutSeconds : gOOB_Timeout;
    int sent = transmit(command, frame, connection.handle(), room, timeout);
    if (sent == OOB_CONNECTION_LOST) {  // the agent may have been restarted since the connection was made
        if (RM_STATUS status = connection.reopen())
            return status;
        sent = transmit(command, frame, connection.handle(), room, command.timeoutSeconds);
    }
    if (sent == OOB_OK)
        traceCtMessage("IssueMgmtCmd: CT Response", opcode, true, command.reply, std::min(*command.replySize, room));
    *outcome = exchangeStatus(sent);
    return RM_STATUS_OK;
}

static RM_STATUS refusalStatus(const CtPreamble& reply)
{
    if (reply.command != CT_REJECT || reply.reason != CT_REASON_VENDOR)
        return RM_STATUS_OK;
    switch (reply.vendorUnique) {
        case AGENT_REPLAY_DIGEST:
            return RM_STATUS_ERROR_REPLAY_DIGEST;
        case AGENT_MANAGEMENT_HOST_ONLY:
            return RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY;
        case AGENT_INSUFFICIENT_CREDENTIALS:
            return RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS;
        case AGENT_ON_VIRTUAL_MACHINE:
            return RM_STATUS_ERROR_ON_VIRTUAL_MACHINE;
        case AGENT_IS_MANAGEMENT_HOST:
            return RM_STATUS_ERROR_REMOTE_NOT_ALLOWED;
        default:
            return RM_STATUS_OK;
    }
}

// Tries again when another process has spent the key in between, or a lost reply was one to this request.
static RM_STATUS sendWithGoodDigest(const CtCommand& command, const RM_IP_INFO& peer, RM_STATUS* outcome)
{
    constexpr int MAX_ATTEMPTS = 3;
    constexpr std::chrono::seconds LONGEST_WAIT(30);
    const bool secured = getSecureEnabled() && isActiveGsCommand(preambleOf(command.request).command, ACTIVE_ALL);
    std::optional<HostTurn> turn;
    if (secured && !turn.emplace(peer, LONGEST_WAIT))
        return RM_STATUS_ERROR_HBA_BUSY;  // not a time-out, which callers take for an adapter that restarts

    const uint32_t room = *command.replySize;
    for (int attempts = 1;; ++attempts) {
        const RM_STATUS status = attempt(command, peer, secured, room, outcome);
        if (status != RM_STATUS_OK || *outcome != RM_STATUS_OK)
            return status;
        const CtPreamble reply = parseCtPreamble(command.reply);
        if (reply.command != CT_REJECT || reply.vendorUnique != AGENT_REPLAY_DIGEST || attempts == MAX_ATTEMPTS) {
            *outcome = refusalStatus(reply);
            return RM_STATUS_OK;
        }
    }
}

RM_STATUS sendCtCommand(const CtCommand& command)
{
    giveTransactionId(command.request);
    traceCtCommand(command);
    if (command.host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    RM_IP_INFO peer;
    if (RM_STATUS status = findIpAddress(command.host, &peer))
        return status;

    RM_STATUS outcome;
    if (RM_STATUS status = sendWithGoodDigest(command, peer, &outcome))
        return status;  // without a line in the log, or hosts that are away would fill it
    trace(TRACE_DETAIL, "IssueMgmtCmd: After  call SendMgmtCmdFunc: *rSize=%08x", *command.replySize);
    if (tracing(TRACE_REMOTE) || (outcome != RM_STATUS_OK && outcome != RM_STATUS_ERROR_AUTHENTICATION))
        logCtOutcome(command, peer, outcome);
    return outcome;
}

RM_STATUS IssueMgmtCmd(HBA_NAME host, HBA_NAME port, CT_Req* request, uint32_t requestSize, CT_Rsp* reply,
                       uint32_t* replySize, uint32_t timeoutSeconds)
{
    uint8_t* message = reinterpret_cast<uint8_t*>(request);
    const uint32_t room = *replySize;
    const CtPreamble preamble = preambleOf(message);
    uint32_t requestWords = 0, replyWords = 0;
    if (preamble.gsType != CT_TYPE_FABRIC || preamble.gsSubtype != CT_SUBTYPE_MANAGEMENT)
        getSwapCounts(preamble.command, &requestWords, &replyWords);

    const RM_STATUS status = sendCtCommand({.host = host,
                                            .port = port,
                                            .request = message,
                                            .requestSize = requestSize,
                                            .hostOrderWords = requestWords,
                                            .reply = reinterpret_cast<uint8_t*>(reply),
                                            .replySize = replySize,
                                            .timeoutSeconds = timeoutSeconds});
    if (status != RM_STATUS_OK)
        return status;
    replyWords = std::min(headerWords(message) + replyWords, std::min(*replySize, room) / 4);
    trace(TRACE_DETAIL, "\nIssueMgmtCmd: Swap Rsp Blk: opcode=%04x, nRspSwapCount=%08x (bc=%08x)", preamble.command,
          replyWords, replyWords * 4);
    convertCtByteOrder(reply, replyWords);
    return RM_STATUS_OK;
}

RM_STATUS RequestAntiReplayKeyFromServer(HBA_NAME host, HBA_NAME port, int, uint8_t key[4])
{
    constexpr uint32_t KEY_POSITION = CT_GS4_REPLY_DATA + 8;

    trace(TRACE_SECURITY, "RequestAntiReplayKeyFromServer:");
    CtExchange exchange(GET_REQUEST_KEY, 268, CT_REPLY_SIZE, CT_GS4, nullptr);
    exchange.payload(8).raw(port);
    std::atomic_ref(gTransactionId).fetch_sub(1);  // it shares the id of the request that it is for
    const RM_STATUS status = exchange.issue(host, port, 30);
    trace(TRACE_SECURITY, "\nRequestAntiReplayKeyFromServer: After call IssueMgmtCmd: rmStatus=%x, rSize=%08x", status,
          exchange.replyLength());
    if (status != RM_STATUS_OK)
        return status;

    if (exchange.isRejected() && exchange.reason() == CT_REASON_VENDOR && exchange.vendorUnique())
        return exchange.vendorUnique();
    if (exchange.isAccepted())
        trace(TRACE_SECURITY, "\nRequestAntiReplayKeyFromServer: rSize=%08x", exchange.replyLength());
    const uint8_t* sent = exchange.isAccepted() ? exchange.reply(KEY_POSITION).take(4) : nullptr;
    if (!sent)
        return RM_STATUS_ERROR_NO_REQUEST_KEY;
    std::copy_n(sent, 4, key);
    return RM_STATUS_OK;
}
