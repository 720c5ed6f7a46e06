// Sends CT requests to the agents of remote hosts, and reads their replies. Most code uses the class Request instead
// (see Request.h).
//
// A message consists of a header (see common/CtHeader.h) and a payload. In the header of a reply, the command is
// CT_ACCEPT or CT_REJECT.
#pragma once

#include "RmHost.h"
#include "common/Bytes.h"
#include "common/CtHeader.h"
#include "rmapi/fabric/CtMessage.h"

// Positions in a reply, in bytes from the beginning of its header.
constexpr uint32_t CT_GS3_REPLY_DATA = 108;  // the data in most replies with a GS3 header
constexpr uint32_t CT_GS4_REPLY_DATA = 240;  // the payload in replies with a GS4 header

constexpr uint32_t CT_REQUEST_SIZE = 128;   // size of a request that contains only the names of port and host
constexpr uint32_t CT_REPLY_SIZE = 9216;    // buffer size that is sufficient for most replies
constexpr uint32_t CT_REQUEST_MARK = 0xC9;  // first word of the payload of each request

// Pass this constant to CtExchange::getErrorIfRejected() if the reply contains no error code. It does not mean that the
// agent has accepted the request.
constexpr RM_STATUS CT_NO_ERROR_CODE = RM_STATUS_OK;

// Values of the vendor byte in the reply to a firmware download. They say why the download failed, or that the remote
// host must be restarted.
enum AdapterRefusal : uint8_t {
    ADAPTER_DOWNLOAD_FAILED = 0x03,
    ADAPTER_WRONG_IMAGE_TYPE = 0x08,
    ADAPTER_MAILBOX_BUSY = 0x13,
    ADAPTER_MAILBOX_TIMEOUT = 0x14,
    ADAPTER_MAILBOX_FAILED = 0x15,
    ADAPTER_REBOOT_NEEDED = 0x18,
};

// Sends a request and waits for the reply. This function is for other programs. Code of this project uses CtExchange.
//
// Headers and the first words of payloads are in host order (see getSwapCounts()), and the rest is in network order.
// The function adds a transaction id to the request, and a login if the command needs one.
//
// replySize: the size of the reply buffer, and afterwards the whole length of the reply, which can be larger.
//
// Returns RM_STATUS_OK if a reply arrived, even if the agent rejected the request. Other codes:
// - RM_STATUS_ERROR_HOST_UNREACHABLE, RM_STATUS_ERROR_OOB_TIMEOUT, RM_STATUS_ERROR_HOST_NOT_RESPONDING,
//   RM_STATUS_ERROR_SERVICE_NOT_RESPONDING or RM_STATUS_ERROR if no reply arrived
// - RM_STATUS_ERROR_REPLAY_DIGEST, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS, RM_STATUS_ERROR_ON_VIRTUAL_MACHINE,
//   RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY or RM_STATUS_ERROR_REMOTE_NOT_ALLOWED if the agent accepts no requests from
//   this host or user
// - RM_STATUS_ERROR_NO_REQUEST_KEY or a code from common/security/SecureMgmt.h if the login could not be added
// - RM_STATUS_ERROR_HBA_BUSY if the request needs a login, but another thread needs more than 30 seconds for such a
//   request
// - RM_STATUS_ERROR_NOT_SUPPORTED if the host is not managed through an agent
RM_STATUS IssueMgmtCmd(HBA_NAME host, HBA_NAME port, CT_Req* request, uint32_t requestSize, CT_Rsp* reply,
                       uint32_t* replySize, uint32_t timeoutSeconds);

// Requests a key from the agent. Each login needs a new key, so that an attacker cannot record and repeat a request.
// Returns RM_STATUS_ERROR_NO_REQUEST_KEY if the reply has no key, the agent's status, or a failure of IssueMgmtCmd().
RM_STATUS RequestAntiReplayKeyFromServer(HBA_NAME host, HBA_NAME port, int unused, uint8_t key[4]);
// RM_SetOOBTimeout() calls this function. It does not change the time limit, and always returns RM_STATUS_OK.
RM_STATUS SetOOBTimeout(uint32_t seconds);
uint32_t GetOOBTimeout();  // returns gOOB_Timeout

// Time limit for the reply to most requests, in seconds. Always 30.
extern uint32_t gOOB_Timeout;

// One request and its reply. Use this class if the class Request cannot describe your request:
//
//     CtExchange exchange(opcode, CT_REQUEST_SIZE, 112);  // sizes include the headers
//     exchange.writePortAndHost(host, port);
//     if (RM_STATUS status = exchange.send(host, port))
//         return status;                                  // no reply arrived
//     if (RM_STATUS refusal = exchange.getErrorIfRejected(exchange.explanation()))
//         return refusal;                                 // the error code in the explanation byte
//     return exchange.readNumber(CT_GS3_REPLY_DATA, value);
//
// Payloads and replies are in network order, except for a few little-endian fields. The functions never read beyond the
// end of the reply.
class CtExchange {
public:
    // The sizes include the header. type is a value of CtRequestType. The trace lines contain callerName; if it is
    // null, this object writes no trace lines about the request.
    CtExchange(uint16_t opcode, uint32_t requestSize, uint32_t replySize, uint8_t type = CT_GS3,
               const char* callerName = __builtin_FUNCTION());
    ~CtExchange();  // overwrites the request and the reply with zeros, because they can contain passwords
    CtExchange(const CtExchange&) = delete;
    CtExchange& operator=(const CtExchange&) = delete;

    // Returns the size of a reply that contains dataSize bytes of data after a GS3 header, but never more than
    // CT_REPLY_SIZE.
    static uint32_t getReplySizeForData(uint32_t dataSize);

    // ---- Write the request. The constructor has already written the first word of the payload.

    // Writes the fields that most payloads begin with: a parameter word, the port and the host.
    void writePortAndHost(HBA_NAME host, HBA_NAME port, uint32_t parameter = 0);
    // Returns a writer that continues at this offset in the payload, in bytes. If a field does not fit into the
    // request, send() will fail.
    ByteWriter& getPayloadWriterAt(uint32_t offset);
    void addHeaderOptions(uint8_t bits);  // sets flags in the header, such as CT_OPTION_SECURITY
    uint32_t headerSize() const { return m_headerSize; }
    const uint8_t* request() const { return reinterpret_cast<const uint8_t*>(m_request); }

    // Sends the request and waits for the reply. Returns RM_STATUS_OK even if the agent rejected the request;
    // RM_STATUS_ERROR_BUFFER_ALLOC if there is no memory; RM_STATUS_ERROR_INVALID_ARG if a field did not fit; or a
    // failure of IssueMgmtCmd().
    //
    // timeoutSeconds is the time limit for long operations, and for requests that are repeated after a lost connection.
    // All other requests have the limit gOOB_Timeout.
    RM_STATUS send(HBA_NAME host, HBA_NAME port, uint32_t timeoutSeconds = 4);

    // ---- Read the reply, after send() has returned RM_STATUS_OK.

    CtPreamble replyPreamble() const;
    bool isAccepted() const { return response() == CT_ACCEPT; }
    bool isRejected() const { return response() == CT_REJECT; }
    uint8_t reason() const { return replyPreamble().reason; }
    uint8_t explanation() const { return replyPreamble().explanation; }
    uint8_t vendorByte() const { return replyPreamble().vendorUnique; }

    // These functions return RM_STATUS_OK if the agent accepted the request, and otherwise an error code. The command
    // decides which of them is right, because the error code can be in different fields.
    //
    //     function                     returned error code          returned if the reply has no error code
    //     getErrorIfRejected()         the argument                 a general error
    //     getStatusFromVendorByte()    vendor byte of the header    RM_STATUS_ERROR
    //     getStatusFromStatusWord()    word at byte 112             a general error
    //
    // The vendor byte and the word contain an error code only if the reason in the header is CT_REASON_VENDOR. The
    // general error is RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the command, and otherwise
    // RM_STATUS_ERROR. To get it from getErrorIfRejected(), pass CT_NO_ERROR_CODE.
    RM_STATUS getErrorIfRejected(RM_STATUS errorCode) const;
    RM_STATUS getStatusFromVendorByte() const;
    RM_STATUS getStatusFromStatusWord() const;

    // Returns the whole length of the reply, even if the reply was too long for the buffer.
    uint32_t replyLength() const { return m_replyLength; }
    // Returns how many bytes of the reply are in the buffer.
    uint32_t receivedLength() const { return m_replyLength < m_replyCapacity ? m_replyLength : m_replyCapacity; }

    // In the functions below, a position is an offset in bytes from the beginning of the header.

    // Returns a reader for the received bytes from this position on.
    ByteReader readReplyFrom(uint32_t position) const;
    // Reads a big-endian number. Returns RM_STATUS_ERROR_BAD_DATA, and does not change *value, if the reply is too
    // short.
    RM_STATUS readNumber(uint32_t position, uint32_t* value) const;
    // Copies the reply from this position to its end. *size is the size of the buffer, and afterwards the length of the
    // data. Copies nothing if it returns RM_STATUS_ERROR_BUFFER_TOO_SMALL, or RM_STATUS_ERROR_BAD_DATA for missing or
    // incomplete data.
    RM_STATUS copyReplyData(uint32_t position, void* buffer, uint32_t* size) const;

private:
    uint16_t response() const { return replyPreamble().command; }

    CT_Req* m_request = nullptr;
    CT_Rsp* m_reply = nullptr;
    const uint32_t m_requestSize;
    const uint32_t m_replyCapacity;
    const uint32_t m_headerSize;
    const char* const m_callerName;
    ByteWriter m_writer;
    uint32_t m_replyLength = 0;
};
