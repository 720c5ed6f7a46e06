// Sends requests to the agents of remote hosts. Adds a login if necessary. Repeats a request after a lost connection or
// a rejected digest of the login.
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

// Values of the vendor byte in the reply of an agent that does not accept requests from this host or user.
enum AgentRefusal : uint8_t {
    AGENT_MANAGEMENT_HOST_ONLY = 0x19,
    AGENT_IS_MANAGEMENT_HOST = 0x20,
    AGENT_ON_VIRTUAL_MACHINE = 0x21,
    AGENT_REPLAY_DIGEST = 0x22,
    AGENT_INSUFFICIENT_CREDENTIALS = 0x23,
};

// RM_SetOOBTimeout() calls this function. It changes nothing: gOOB_Timeout always stays 30 seconds.
RM_STATUS SetOOBTimeout(uint32_t)
{
    return RM_STATUS_OK;
}

uint32_t GetOOBTimeout()
{
    return gOOB_Timeout;
}

// ---- Headers

// Returns the first fields of a header in host order. parseCtPreamble() does the same for a header in network order.
static CtPreamble loadPreamble(const uint8_t* request)
{
    return loadLe<CtPreamble>(request);
}

static uint32_t countCtHeaderWords(const uint8_t* request)
{
    const CtPreamble preamble = loadPreamble(request);
    const bool secured = preamble.revision == CT_REVISION_GS4 && preamble.options & CT_OPTION_SECURITY;
    return (secured ? CT_GS4_HEADER_SIZE : CT_GS3_HEADER_SIZE) / sizeof(uint32_t);
}

// Writes the next transaction id into a request that does not have one yet.
static void assignTransactionId(uint8_t* request)
{
    uint8_t* id = request + offsetof(CtGs4Header, transactionId);
    if (loadLe<uint32_t>(id) == 0)
        storeLe(id, std::atomic_ref(gTransactionId).fetch_add(1));
}

// ---- Connection

namespace {

// A connection to an agent. The destructor releases the connection, so that other requests can use it.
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

    RM_STATUS open() { return connect(REUSE_CONNECTION); }
    RM_STATUS reopen() { return connect(REPLACE_LOST_CONNECTION); }
    uint32_t handle() const { return m_handle; }

private:
    enum Mode { REUSE_CONNECTION = 0, REPLACE_LOST_CONNECTION = 1 };

    RM_STATUS connect(Mode mode)
    {
        constexpr uint16_t ANY_LOCAL_PORT = 0;
        const int status = OOB_RizOBTcpSockOpenRemoteHost(&m_handle, ANY_LOCAL_PORT, mode, m_peer);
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

// The message that is sent to the agent: the request of the caller, or a copy of this request that contains a login.
// The destructor converts the caller's request back into host order.
class Frame {
public:
    explicit Frame(const CtCommand& command)
        : m_command(command),
          m_bytes(command.request),
          m_size((command.requestSize + 3) & ~3u)  // rounded up to whole words of 4 bytes
    {
    }
    ~Frame()
    {
        // convertToNetworkOrder() has reversed the bytes of these words. Reverse them again, so that the caller gets
        // its request back in host order.
        convertCtByteOrder(m_bytes, m_convertedWords);
        if (m_bytes == m_command.request)
            return;
        explicit_bzero(m_bytes, m_size);
        free(m_bytes);
    }
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;

    RM_STATUS addUserLogin();
    void convertToNetworkOrder();

    const uint8_t* bytes() const { return m_bytes; }
    uint32_t size() const { return m_size; }

private:
    const CtCommand& m_command;
    uint8_t* m_bytes;
    uint32_t m_size;
    uint32_t m_convertedWords = 0;
};

}  // namespace

// Replaces the message with a copy that also contains the login of the user.
RM_STATUS Frame::addUserLogin()
{
    constexpr int UNUSED_ARGUMENT = 2;  // the function ignores this argument, so any number would do
    uint8_t key[4];
    if (RM_STATUS status = RequestAntiReplayKeyFromServer(m_command.host, m_command.port, UNUSED_ARGUMENT, key)) {
        trace(TRACE_SECURITY,
              "IssueMgmtCmd: error back from secure requestAntiReplayKeyFromServer routine.\nStatus=%08x", status);
        // RM_STATUS_ERROR_OOB_TIMEOUT would mean that the agent may have executed the command. But only the request for
        // the key has been sent.
        return status == RM_STATUS_ERROR_OOB_TIMEOUT ? RM_STATUS_ERROR_HOST_NOT_RESPONDING : status;
    }
    if (RM_STATUS status = SM_FormatSecurityClient(&m_bytes, &m_size, key)) {
        trace(TRACE_SECURITY, "IssueMgmtCmd: error back from SM_FormatSecurityClient routine.\nStatus=%x", status);
        return status;
    }
    assignTransactionId(m_bytes);
    return RM_STATUS_OK;
}

void Frame::convertToNetworkOrder()
{
    m_convertedWords = std::min(countCtHeaderWords(m_bytes) + m_command.hostOrderPayloadWords, m_size / 4);
    trace(TRACE_DETAIL, "\nIssueMgmtCmd: Swap Cmd Blk: opcode=%04x, nCmdSwapCount=%08x (bc=%08x)",
          loadPreamble(m_bytes).command, m_convertedWords, m_convertedWords * 4);
    convertCtByteOrder(m_bytes, m_convertedWords);
}

// ---- Exchange

// Returns true for commands that can take a long time. For these commands, the caller chooses the time limit. For all
// other commands, the limit is gOOB_Timeout.
static bool isLongOperation(uint16_t opcode)
{
    static constexpr uint16_t LONG_OPERATIONS[] = {
        0x128,  // read the results of a diagnostic test
        0x301,  // read the list of iSCSI targets
        0x306,  // read the LUNs of an iSCSI target
        0x319,  // change the network settings of an iSCSI port
        0x31F,  // add an iSCSI portal
        0x320,  // add an iSCSI target
        0x324,  // remove an iSCSI portal
        0x325,  // remove an iSCSI target
        0x329,  // log in to an iSCSI target
        0x32A,  // log out from an iSCSI target
        0x330,  // add an iSNS server
        0x331,  // remove an iSNS server
        0x604,  // change the channels of a port
        0x720,  // read the results of a D_Port test
    };
    return std::ranges::find(LONG_OPERATIONS, opcode) != std::end(LONG_OPERATIONS);
}

static RM_STATUS toRmStatus(int transportStatus)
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

// Sends the message, and waits for the reply. Returns an OobStatus.
static int sendFrameAndWaitForReply(const CtCommand& command, const Frame& frame, uint32_t handle,
                                    uint32_t replyCapacity, uint32_t timeout)
{
    // An earlier attempt can have left a reply in the buffer, and its length in *command.replySize.
    memset(command.reply, 0, std::min(replyCapacity, CT_PREAMBLE_SIZE));
    *command.replySize = replyCapacity;
    return OOB_SendMgmtCommand(handle, &command.port, frame.bytes(), frame.size(), command.reply, command.replySize,
                               timeout);
}

// Connects to the agent and sends the request, a second time if the connection is lost. Returns an error if no reply
// arrived. *wasSent is false if the login could not be added, or if no connection could be opened.
static RM_STATUS sendRequestWithReconnect(const CtCommand& command, const RM_IP_INFO& peer, bool needsLogin,
                                          uint32_t replyCapacity, bool* wasSent)
{
    *wasSent = false;
    const uint16_t opcode = loadPreamble(command.request).command;
    Frame frame(command);
    if (needsLogin)
        if (RM_STATUS status = frame.addUserLogin())
            return status;
    Connection connection(peer);
    if (RM_STATUS status = connection.open())
        return status;

    frame.convertToNetworkOrder();
    traceCtMessage("IssueMgmtCmd: CT Request", opcode, false, frame.bytes(), frame.size());
    trace(TRACE_DETAIL, "Calling SendMgmtCmdFunc... Timeout=%08x", command.timeoutSeconds);
    const uint32_t firstTimeout = isLongOperation(opcode) ? command.timeoutSeconds : gOOB_Timeout;
    int sendStatus = sendFrameAndWaitForReply(command, frame, connection.handle(), replyCapacity, firstTimeout);
    // The agent may have restarted since the connection was opened, so send the request again. This attempt always has
    // the time limit of the caller; the reason is not known.
    if (sendStatus == OOB_CONNECTION_LOST) {
        if (RM_STATUS status = connection.reopen())
            return status;
        sendStatus =
            sendFrameAndWaitForReply(command, frame, connection.handle(), replyCapacity, command.timeoutSeconds);
    }
    if (sendStatus == OOB_OK)
        traceCtMessage("IssueMgmtCmd: CT Response", opcode, true, command.reply,
                       std::min(*command.replySize, replyCapacity));
    *wasSent = true;
    return toRmStatus(sendStatus);
}

// Returns an error if the agent does not accept requests from this host or user. Returns RM_STATUS_OK for all other
// replies, even if the agent rejected the request for another reason.
static RM_STATUS getErrorIfAccessDenied(const CtPreamble& reply)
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

// Sends the request, and repeats it if the agent rejects the digest of the login. This happens if another process has
// requested a newer key, or if a reply was lost.
//
// Returns an error if no reply arrived, or if the agent accepts no requests from this host or user.
static RM_STATUS sendUntilDigestAccepted(const CtCommand& command, const RM_IP_INFO& peer, bool* wasSent)
{
    constexpr int MAX_ATTEMPTS = 3;
    constexpr std::chrono::seconds LONGEST_WAIT(30);
    // If secure management is enabled, "active" commands need a login. These are the commands that change something on
    // the remote host.
    const bool needsLogin = getSecureEnabled() && isActiveGsCommand(loadPreamble(command.request).command, ACTIVE_ALL);
    // The agent accepts only the last key that it has sent to this host. So other threads must not request a key until
    // `turn` is deleted.
    std::optional<HostTurn> turn;
    if (needsLogin) {
        turn.emplace(peer, LONGEST_WAIT);
        // Do not report the long wait as a time-out: callers conclude from a time-out that the adapter is restarting.
        if (!*turn)
            return RM_STATUS_ERROR_HBA_BUSY;
    }

    const uint32_t replyCapacity = *command.replySize;
    for (int attempts = 1;; ++attempts) {
        if (const RM_STATUS failed = sendRequestWithReconnect(command, peer, needsLogin, replyCapacity, wasSent))
            return failed;
        const CtPreamble reply = parseCtPreamble(command.reply);
        if (reply.command != CT_REJECT || reply.vendorUnique != AGENT_REPLAY_DIGEST || attempts == MAX_ATTEMPTS)
            return getErrorIfAccessDenied(reply);
    }
}

RM_STATUS sendCtCommand(const CtCommand& command)
{
    assignTransactionId(command.request);
    traceCtCommand(command);
    if (command.host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    RM_IP_INFO peer;
    if (RM_STATUS status = findIpAddress(command.host, &peer))
        return status;

    bool wasSent = false;
    const RM_STATUS outcome = sendUntilDigestAccepted(command, peer, &wasSent);
    if (!wasSent)
        return outcome;  // not logged, because hosts that are switched off would fill the log
    trace(TRACE_DETAIL, "IssueMgmtCmd: After  call SendMgmtCmdFunc: *rSize=%08x", *command.replySize);
    // Without the trace flag, only failures are logged.
    if (isTracing(TRACE_REMOTE) || outcome != RM_STATUS_OK)
        logCtOutcome(command, peer, outcome);
    return outcome;
}

// Sends a management request, and waits for its reply. CtFrame.h says which parts of the messages are in host order.
RM_STATUS IssueMgmtCmd(HBA_NAME host, HBA_NAME port, CT_Req* request, uint32_t requestSize, CT_Rsp* reply,
                       uint32_t* replySize, uint32_t timeoutSeconds)
{
    uint8_t* message = reinterpret_cast<uint8_t*>(request);
    const uint32_t replyCapacity = *replySize;
    const CtPreamble preamble = loadPreamble(message);
    // In a request to the management service of a fabric, only the header is in host order, and not the payload.
    const bool isForFabric = preamble.gsType == CT_TYPE_FABRIC && preamble.gsSubtype == CT_SUBTYPE_MANAGEMENT;
    uint32_t requestPayloadWords = 0, replyPayloadWords = 0;
    if (!isForFabric)
        getSwapCounts(preamble.command, &requestPayloadWords, &replyPayloadWords);

    const RM_STATUS status = sendCtCommand({.host = host,
                                            .port = port,
                                            .request = message,
                                            .requestSize = requestSize,
                                            .hostOrderPayloadWords = requestPayloadWords,
                                            .reply = reinterpret_cast<uint8_t*>(reply),
                                            .replySize = replySize,
                                            .timeoutSeconds = timeoutSeconds});
    if (status != RM_STATUS_OK)
        return status;
    const uint32_t receivedWords = std::min(*replySize, replyCapacity) / 4;
    const uint32_t headerWords = countCtHeaderWords(message);  // the reply has a header of the same length
    const uint32_t replyWords = std::min(headerWords + replyPayloadWords, receivedWords);
    trace(TRACE_DETAIL, "\nIssueMgmtCmd: Swap Rsp Blk: opcode=%04x, nRspSwapCount=%08x (bc=%08x)", preamble.command,
          replyWords, replyWords * 4);
    convertCtByteOrder(reply, replyWords);
    return RM_STATUS_OK;
}

RM_STATUS RequestAntiReplayKeyFromServer(HBA_NAME host, HBA_NAME port, int, uint8_t key[4])
{
    constexpr uint32_t REQUEST_SIZE = 268, PORT_OFFSET = 8, TIMEOUT_SECONDS = 30;
    constexpr uint32_t KEY_POSITION = CT_GS4_REPLY_DATA + 8;

    trace(TRACE_SECURITY, "RequestAntiReplayKeyFromServer:");
    CtExchange exchange(GET_REQUEST_KEY, REQUEST_SIZE, CT_REPLY_SIZE, CT_GS4, nullptr);
    exchange.getPayloadWriterAt(PORT_OFFSET).raw(port);
    // Agents expect this request to have the same transaction id as the request that will use the key. That request
    // already has its id, so decrease the counter. send() increases the counter again.
    std::atomic_ref(gTransactionId).fetch_sub(1);
    const RM_STATUS status = exchange.send(host, port, TIMEOUT_SECONDS);
    trace(TRACE_SECURITY, "\nRequestAntiReplayKeyFromServer: After call IssueMgmtCmd: rmStatus=%x, rSize=%08x", status,
          exchange.replyLength());
    if (status != RM_STATUS_OK)
        return status;

    if (!exchange.isAccepted()) {
        const bool hasErrorCode =
            exchange.isRejected() && exchange.reason() == CT_REASON_VENDOR && exchange.vendorByte() != 0;
        return hasErrorCode ? exchange.vendorByte() : RM_STATUS_ERROR_NO_REQUEST_KEY;
    }
    trace(TRACE_SECURITY, "\nRequestAntiReplayKeyFromServer: rSize=%08x", exchange.replyLength());
    const uint8_t* receivedKey = exchange.readReplyFrom(KEY_POSITION).take(4);
    if (!receivedKey)
        return RM_STATUS_ERROR_NO_REQUEST_KEY;
    std::copy_n(receivedKey, 4, key);
    return RM_STATUS_OK;
}
