// CT requests: the payload of the out-of-band transport.
//
// A request is a header (see common/CtHeader.h) and its own payload. A reply has the same preamble, with an accept or a
// reject in place of the command. Builders of requests use the rows of Request.h, or CtExchange, at the end.
#pragma once

#include "RmHost.h"
#include "common/Bytes.h"
#include "common/CtHeader.h"
#include "rmapi/fabric/CtMessage.h"

constexpr uint32_t CT_GS3_REPLY_DATA = 108;
constexpr uint32_t CT_GS4_REPLY_DATA = 240;
constexpr uint32_t CT_REQUEST_SIZE = 128;   // of requests with nothing behind the common head of a payload
constexpr uint32_t CT_REPLY_SIZE = 9216;    // room for most replies
constexpr uint32_t CT_REQUEST_MARK = 0xC9;  // first word of each payload

// Vendor bytes by which an agent tells how its adapter took firmware.
enum AdapterRefusal : uint8_t {
    ADAPTER_DOWNLOAD_FAILED = 0x03,
    ADAPTER_WRONG_IMAGE_TYPE = 0x08,
    ADAPTER_MAILBOX_BUSY = 0x13,
    ADAPTER_MAILBOX_TIMEOUT = 0x14,
    ADAPTER_MAILBOX_FAILED = 0x15,
    ADAPTER_REBOOT_NEEDED = 0x18,
};

// Sends a request and waits for its reply; secures it when secure management is on and the opcode changes state. Our
// own requests take CtExchange, which does the same without converting anything.
//
// The header and the payload words that ByteOrder.h counts for the opcode are in host order, in the reply too; all
// else is as on the wire. The request comes back as it was, apart from the credentials in a secured GS4 header.
// replySize: the room on the way in, the whole length of the reply on the way out, which may exceed the room.
//
// 0 when a reply came, also one that refuses; 301 to 304 or 1 when none came; 168, 181, 262, 306, 307 when the agent
// does not let this host or user in; 184 and the codes of common/security/SecureMgmt.h when the request could not be
// secured; 64 when other threads' secured requests to the host left it no turn for 30 seconds, and nothing was sent.
RM_STATUS IssueMgmtCmd(HBA_NAME host, HBA_NAME port, CT_Req* request, uint32_t requestSize, CT_Rsp* reply,
                       uint32_t* replySize, uint32_t timeoutSeconds);
// The key that makes one secured request good once, as the agent sent it.
RM_STATUS RequestAntiReplayKeyFromServer(HBA_NAME host, HBA_NAME port, int unused, uint8_t key[4]);
RM_STATUS SetOOBTimeout(uint32_t seconds);  // stores nothing
uint32_t GetOOBTimeout();

extern uint32_t gOOB_Timeout;

// A request with its reply, for the builders that no row of Request.h describes:
//
//     CtExchange exchange(opcode, CT_REQUEST_SIZE, 112);  // sizes include the headers
//     exchange.address(host, port);
//     if (RM_STATUS status = exchange.issue(host, port))
//         return status;                                  // there is no reply
//     if (RM_STATUS refusal = exchange.refusal(exchange.explanation()))
//         return refusal;
//     return exchange.readNumber(CT_GS3_REPLY_DATA, value);
//
// The payload and the whole reply are as on the wire, whatever words IssueMgmtCmd converts for its other callers: a
// number is written and read big-endian, and little-endian only where hosts exchange it in their own order. No read
// leaves the bytes that arrived, no text its field.
class CtExchange {
public:
    // The builder's name stands in the trace; without one the builder writes a trace of its own.
    CtExchange(uint16_t opcode, uint32_t requestSize, uint32_t replySize, uint8_t type = CT_GS3,
               const char* callerName = __builtin_FUNCTION());
    ~CtExchange();  // both messages may hold secrets, and are wiped
    CtExchange(const CtExchange&) = delete;
    CtExchange& operator=(const CtExchange&) = delete;

    // The room for a reply whose data go into a buffer of the caller.
    static uint32_t getReplyCapacity(uint32_t dataSize);

    // ---- The request. Its first payload word is set already.

    // The common head of a payload: a parameter word, the port and the host.
    void address(HBA_NAME host, HBA_NAME port, uint32_t parameter = 0);
    // Goes on writing at this byte of the payload. A field that ends outside the request makes issue() fail.
    ByteWriter& payload(uint32_t offset);
    void addOptions(uint8_t bits);  // of the preamble
    uint32_t headerSize() const { return m_headerSize; }
    const uint8_t* request() const { return reinterpret_cast<const uint8_t*>(m_request); }

    // 0 when there is a reply, 193 without memory, 4 when a field did not fit, else as IssueMgmtCmd.
    RM_STATUS issue(HBA_NAME host, HBA_NAME port, uint32_t timeoutSeconds = 4);

    // ---- The reply, after a good issue().

    CtPreamble preamble() const;
    bool isAccepted() const { return response() == CT_ACCEPT; }
    bool isRejected() const { return response() == CT_REJECT; }
    uint8_t reason() const { return preamble().reason; }
    uint8_t explanation() const { return preamble().explanation; }
    uint8_t vendorUnique() const { return preamble().vendorUnique; }

    // 0 when the agent accepted, and never when it did not. Commands have different rules for what says why:
    RM_STATUS refusal(RM_STATUS reportedStatus) const;  // what is told; for 0 it is 2 for an unknown command, 1 for others
    RM_STATUS vendorRefusal() const;          // the vendor byte of a vendor-specific reject; 1 for others
    RM_STATUS extendedRefusal() const;        // its status word; 2 for an unknown command, 1 for others

    uint32_t replyLength() const { return m_replyLength; }                                           // its whole length
    uint32_t receivedLength() const { return m_replyLength < m_replyCapacity ? m_replyLength : m_replyCapacity; }  // what the room took
    // Reads what was received, from this byte of the reply on.
    ByteReader reply(uint32_t position) const;
    // One number at this byte of the reply. 188 when it did not arrive, and the value stays as it was.
    RM_STATUS readNumber(uint32_t position, uint32_t* value) const;
    // Copies the rest of the reply. size: the room of the buffer on the way in, the length of the data on the way out.
    // 188 without data or when they did not arrive whole; 191 when the room is too small, and nothing is copied.
    RM_STATUS copyData(uint32_t position, void* buffer, uint32_t* size) const;

private:
    uint16_t response() const { return preamble().command; }

    CT_Req* m_request = nullptr;
    CT_Rsp* m_reply = nullptr;
    const uint32_t m_requestSize;
    const uint32_t m_replyCapacity;
    const uint32_t m_headerSize;
    const char* const m_callerName;
    ByteWriter m_writer;
    uint32_t m_replyLength = 0;
};
