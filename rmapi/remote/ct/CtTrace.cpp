// What the log tells of requests to agents.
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
          nameText(command.port).c_str(), static_cast<void*>(command.request), command.requestSize,
          static_cast<void*>(command.reply), *command.replySize);
}

// ---- Dumps

struct SecretField {
    uint16_t opcode;
    bool inReply;
    uint32_t position;  // in the payload
    uint32_t size;
};

// In the authentication record of iSCSI requests; both secrets stand side by side.
static constexpr uint32_t CHAP_SECRETS = 1028;
static constexpr uint32_t CHAP_SECRETS_SIZE = 512;
// Of DH-CHAP: one secret with its length and kind, and the record of all four.
static constexpr uint32_t DHCHAP_SECRET_SIZE = 132;
static constexpr uint32_t DHCHAP_PASSWORDS = 16;
static constexpr uint32_t DHCHAP_PASSWORDS_SIZE = 4 * DHCHAP_SECRET_SIZE;

static constexpr SecretField SECRET_FIELDS[] = {
    {0x1F1, false, 52, DHCHAP_SECRET_SIZE},
    {0x1F2, false, 20, DHCHAP_SECRET_SIZE},
    {0x1F4, false, 12 + DHCHAP_PASSWORDS, DHCHAP_PASSWORDS_SIZE},
    {0x1F4, true, 8 + DHCHAP_PASSWORDS, DHCHAP_PASSWORDS_SIZE},
    {0x1F5, false, 12 + DHCHAP_PASSWORDS, DHCHAP_PASSWORDS_SIZE},
    {0x302, true, 44 + 772 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x308, true, 8 + 24 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x30B, true, 8 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x315, false, 36 + 24 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x317, false, 272 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x31F, false, 40 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x320, false, 296 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x329, false, 296 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
    {0x32B, false, 8 + 772 + CHAP_SECRETS, CHAP_SECRETS_SIZE},
};

static uint32_t dumpLimit()
{
    if (tracing(TRACE_CT_WHOLE))
        return UINT32_MAX;
    return tracing(TRACE_CT_MEDIUM) ? 256 : 32;
}

static void blank(std::vector<uint8_t>& message, size_t position, size_t size)
{
    if (position < message.size())
        std::fill_n(message.begin() + position, std::min(size, message.size() - position), 0);
}

void traceCtMessage(const char* caption, uint16_t opcode, bool isReply, const uint8_t* message, uint32_t size)
{
    if (!tracing(TRACE_CT_SHORT | TRACE_CT_MEDIUM | TRACE_CT_WHOLE))
        return;
    std::vector<uint8_t> shown(message, message + std::min(size, dumpLimit()));
    uint32_t header = CT_GS3_HEADER_SIZE;
    if (size >= CT_GS4_HEADER_SIZE && ctPreambleOf(message).options & CT_OPTION_SECURITY) {
        header = CT_GS4_HEADER_SIZE;
        blank(shown, offsetof(CtGs4Header, digest), sizeof CtGs4Header::digest);
        blank(shown, offsetof(CtGs4Header, user), sizeof CtGs4Header::user);
        blank(shown, offsetof(CtGs4Header, password), sizeof CtGs4Header::password);
    }
    for (const SecretField& field : SECRET_FIELDS)
        if (field.opcode == opcode && field.inReply == isReply)
            blank(shown, header + field.position, field.size);

    if (isReply)
        LogMessage(LogFp, "");
    LogWords(LogFp, shown.data(), uint32_t(shown.size()), caption);
}

// ---- Outcome

static std::string statusText(RM_STATUS status)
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
    std::string line = (command.host.wwn[1] == HOST_IN_TABLE ? "Host= " : "Host=") + std::string(address) + ", ";
    if (command.port.wwn[0] != 0xFF)
        line += "adapter " + nameText(command.port) + ", ";
    const uint16_t opcode = loadLe<CtPreamble>(command.request).command;
    LogMessage2(LogFp, "SendMgmtCommand - %sOpCode 0x%x, Status=%d - %s", line.c_str(), opcode, int(status),
                statusText(status).c_str());
}
