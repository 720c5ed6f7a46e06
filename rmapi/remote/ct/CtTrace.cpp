// Writes log entries about the requests that are sent to agents, and about the replies.
#include <algorithm>
#include <string>
#include <vector>

#include "common/HexText.h"
#include "common/HostAddress.h"
#include "common/Log.h"
#include "rmapi/remote/ct/CtCommand.h"

void traceCtCommand(const CtCommand& command)
{
    trace(TRACE_DETAIL, "IssueMgmtCmd: Before call SendMgmtCmdFunc: *rSize=%08x", *command.replySize);
    trace(TRACE_REMOTE, "SendMgmtCmd: ObjHba=%s:, pCmd=%p, cSize2=%08x, pRsp=%p, *rSize=%08x",
          formatWwn(command.port).c_str(), static_cast<void*>(command.request), command.requestSize,
          static_cast<void*>(command.reply), *command.replySize);
}

// ---- Dumps

// Returns true for requests whose payload can contain passwords. The replies to these requests can also contain
// passwords, because agents can send back what they have received.
static bool hasSecretPayload(uint16_t opcode)
{
    static constexpr uint16_t OPCODES_WITH_SECRETS[] = {
        0x1F1, 0x1F2, 0x1F4, 0x1F5,                                     // settings and secrets for DH-CHAP
        0x302, 0x308, 0x30B, 0x315, 0x317, 0x31F, 0x320, 0x329, 0x32B,  // logins of iSCSI initiators and targets
    };
    return std::ranges::find(OPCODES_WITH_SECRETS, opcode) != std::end(OPCODES_WITH_SECRETS);
}

// Returns how many bytes of each message are written to the log. This depends on the trace flags.
static uint32_t getLoggedMessageLimit()
{
    constexpr uint32_t MEDIUM_SIZE = 256, SHORT_SIZE = 32;
    if (isTracing(TRACE_CT_WHOLE))
        return UINT32_MAX;
    return isTracing(TRACE_CT_MEDIUM) ? MEDIUM_SIZE : SHORT_SIZE;
}

// Overwrites a part of the message with zeros. The message may be too short to contain the whole part, or any of it.
static void overwriteWithZeros(std::vector<uint8_t>& message, size_t position, size_t size)
{
    if (position < message.size())
        std::fill_n(message.begin() + position, std::min(size, message.size() - position), 0);
}

void traceCtMessage(const char* caption, uint16_t opcode, bool isReply, const uint8_t* message, uint32_t size)
{
    if (!isTracing(TRACE_CT_SHORT | TRACE_CT_MEDIUM | TRACE_CT_WHOLE))
        return;
    std::vector<uint8_t> loggedBytes(message, message + std::min(size, getLoggedMessageLimit()));
    const bool hasLogin = size >= CT_PREAMBLE_SIZE && parseCtPreamble(message).options & CT_OPTION_SECURITY;
    if (hasLogin) {
        overwriteWithZeros(loggedBytes, offsetof(CtGs4Header, digest), sizeof CtGs4Header::digest);
        overwriteWithZeros(loggedBytes, offsetof(CtGs4Header, user), sizeof CtGs4Header::user);
        overwriteWithZeros(loggedBytes, offsetof(CtGs4Header, password), sizeof CtGs4Header::password);
    }
    if (hasSecretPayload(opcode)) {
        constexpr size_t UNTIL_END = SIZE_MAX;  // overwriteWithZeros() stops at the end of the message
        // Some replies have the short GS3 header, although their preamble announces the longer GS4 header. So in a
        // reply, clear everything after a GS3 header.
        const size_t payloadOffset = hasLogin && !isReply ? CT_GS4_HEADER_SIZE : CT_GS3_HEADER_SIZE;
        overwriteWithZeros(loggedBytes, payloadOffset, UNTIL_END);
    }

    if (isReply)
        LogMessage(LogFp, "");  // an empty line between the request and its reply
    LogWords(LogFp, loggedBytes.data(), uint32_t(loggedBytes.size()), caption);
}

// ---- Outcome

// Programs may search the log for these texts. So the texts must not change, not even the misspelled word "managment".
static std::string formatStatus(RM_STATUS status)
{
    switch (status) {
        case RM_STATUS_OK:
            return "Success";
        case RM_STATUS_ERROR_AUTHENTICATION:
            return "ERROR: Authentication Failed";
        case RM_STATUS_ERROR_RESOURCES:
            return "ERROR: Insufficient Resources";
        case RM_STATUS_ERROR_LINK_UNAVAILABLE:
            return "ERROR: Link Unavailable";
        case RM_STATUS_ERROR_RESPONSE_TIMEOUT:
            return "ERROR: Rsp Timeout";
        case RM_STATUS_ERROR_BUFFER_OVERFLOW:
            return "ERROR: Buffer Overflow";
        case RM_STATUS_ERROR_OOB_TIMEOUT:
            return "ERROR: OOB timeout";
        case RM_STATUS_ERROR_SERVICE_NOT_RESPONDING:
            return "ERROR: No RIZ Services Listening";
        case RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY:
            return "ERROR: Request to non-managment host";
        case RM_STATUS_ERROR_REMOTE_NOT_ALLOWED:
            return "ERROR: Request to managment host";
        default:
            return "Unknown Response Code: " + std::to_string(int(status));
    }
}

void logCtOutcome(const CtCommand& command, const RM_IP_INFO& peer, RM_STATUS status)
{
    char address[64];
    CRM_IPtoStrA(&peer, address);
    // The format of this line must not change. It has a blank before the address if the host is in the address table.
    std::string line = (command.host.wwn[1] == HOST_IN_TABLE ? "Host= " : "Host=") + std::string(address) + ", ";
    constexpr uint8_t NO_PORT = 0xFF;  // first byte of command.port in requests that are not for a port
    if (command.port.wwn[0] != NO_PORT)
        line += "adapter " + formatWwn(command.port) + ", ";
    const uint16_t opcode = loadLe<CtPreamble>(command.request).command;
    LogMessage2(LogFp, "SendMgmtCommand - %sOpCode 0x%x, Status=%d - %s", line.c_str(), opcode, int(status),
                formatStatus(status).c_str());
}
