#include "rmapi/firmware/Keys.h"

#include <algorithm>
#include <string>
#include <vector>

#include "common/Log.h"
#include "common/security/Secrets.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Mailbox.h"

// ---- Commands

namespace {

constexpr uint32_t UNSUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
constexpr uint32_t ID_IN_MAILBOX = 64;

class SecurityCommand : public SliMailbox {
public:
    enum Request : uint8_t { ZEROIZE = 5, GET_KEY_ID = 12, SET_KEY = 13 };

    explicit SecurityCommand(Request request) : SliMailbox{} { bytes[7] = request; }
    ~SecurityCommand() { explicit_bzero(bytes, sizeof bytes); }

    void record(const char* name, uint32_t board, int result)
    {
        trace(TRACE_ADAPTER,
              "[%s] KDL_IssueMboxWithRetry (Board %d): returnStat %d, mbxCommand= 0x%x, mbxStatus=0x%x\n", name, board,
              result, command(), status());
        recordFailure(*this);
    }
    uint32_t issueForKey(const char* name, uint32_t board)
    {
        constexpr uint16_t UNKNOWN_COMMAND = 0xF06;
        const int result = issueRepeatedCommand(static_cast<int>(board), repeated::SECURITY_KEY, *this);
        if (result == 0)
            return 0;
        record(name, board, result);
        return status() == UNKNOWN_COMMAND ? UNSUPPORTED : KEY_FAILED;
    }

private:
    static constexpr size_t ANSWER_SIZE = SECURITY_KEY_WORDS * 4;
    [[maybe_unused]] uint8_t m_room[ANSWER_SIZE - sizeof(SliMailbox)] = {};
};

}  // namespace

uint32_t SetDownloadKek(uint32_t board, const KekEntry* entry)
{
    constexpr uint8_t FORM[] = {0x20, 2, 1, 0, sizeof entry->key, 2};
    constexpr size_t FORM_AT = 8, ID_LENGTH_AT = 14, PARAMETERS_AT = 16, KEY_AT = 24, ID_AT = 64;
    if (!entry)
        return KEY_FAILED;
    SecurityCommand command(SecurityCommand::SET_KEY);
    std::ranges::copy(FORM, command.bytes + FORM_AT);
    storeLe(command.bytes + ID_LENGTH_AT, static_cast<uint16_t>(entry->idLength));
    std::ranges::reverse_copy(entry->parameters, command.bytes + PARAMETERS_AT);
    std::ranges::copy(entry->key, command.bytes + KEY_AT);
    SwapDataBlock(command.bytes + ID_AT, entry->id, ID_IN_MAILBOX);
    return command.issueForKey("SetKEK", board);
}

uint32_t GetDownloadKekId(uint32_t board, char* idOut, uint32_t* length)
{
    constexpr size_t LENGTH_WORD = 2, ID_AT = 12;
    if (!idOut || !length || *length < KEY_ID_SIZE)
        return KEY_FAILED;
    SecurityCommand command(SecurityCommand::GET_KEY_ID);
    if (const uint32_t failed = command.issueForKey("GetKEK_ID", board))
        return failed;
    *length = command.word(LENGTH_WORD);
    SwapDataBlock(idOut, command.bytes + ID_AT, ID_IN_MAILBOX);
    return 0;
}

uint32_t ZeroizeSecurityData(uint32_t board)
{
    SecurityCommand command(SecurityCommand::ZEROIZE);
    const int result = issueRepeatedCommand(static_cast<int>(board), repeated::SECURITY, command);
    // An adapter that restarts may lose its answer.
    if (result != 0 && result != MAILBOX_STATUS_TIMEOUT) {
        command.record(__func__, board, result);
        return 0;
    }
    return GetAdapterState(static_cast<int>(board)) == ADAPTER_READY ? RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS
                                                                     : RM_STATUS_OK;
}

// ---- The way along the chain

static void tell(const char* step)
{
    trace(TRACE_ADAPTER, "[ProcessKEK] %s\n", step);
}

static uint32_t readKeyId(uint32_t board, std::string& id, const char* purpose)
{
    char text[KEY_ID_SIZE] = "";
    uint32_t length = sizeof text;
    const uint32_t failed = GetDownloadKekId(board, text, &length);
    if (failed == UNSUPPORTED)
        LogMessage2(LogFp, "[ProcessKEK] ERROR: GetDownloadKekId command not supported.\n");
    else if (failed)
        LogMessage2(LogFp, "[ProcessKEK] ERROR: Failed to %s KEK ID string.\n", purpose);
    id = text;
    return failed;
}

// The keys behind the one that the adapter holds, up to the target. False when it holds none on the way.
static bool findPath(const KekEntry* target, const std::string& held, std::vector<const KekEntry*>& path)
{
    for (const KekEntry* key = target; !key->isPrefixOf(held); key = &gADL_KEK_Data[key->predecessor]) {
        if (key->flags & KekEntry::ROOT)
            return false;
        path.insert(path.begin(), key);
    }
    return true;
}

static bool addSecrets(const KekEntry* listed, KekEntry& entry)
{
    const std::string name = DOWNLOAD_KEY + std::to_string(listed - gADL_KEK_Data);
    entry = *listed;
    return getSecretKey(name.c_str(), entry.key) && getSecretKey((name + "Params").c_str(), entry.parameters);
}

static uint32_t install(uint32_t board, const std::vector<const KekEntry*>& path)
{
    KekEntry entries[KEK_COUNT];
    uint32_t failed = 0;
    for (size_t i = 0; i < path.size() && !failed; ++i)
        failed = addSecrets(path[i], entries[i]) ? 0 : KEY_FAILED;
    for (size_t i = 0; i < path.size() && !failed; ++i)
        failed = SetDownloadKek(board, &entries[i]);
    explicit_bzero(entries, sizeof entries);

    if (failed == UNSUPPORTED)
        LogMessage2(LogFp, "[ProcessKEK] ERROR: SetDownloadKek command not supported.\n");
    else if (failed)
        tell("ERROR: Failed to update download KEK. SET_KEK failure.");
    return failed;
}

uint32_t ProcessKek(uint32_t board, const char* targetId, int)
{
    const KekEntry* target = targetId ? findKek(targetId) : nullptr;
    if (!target) {
        tell("Error: Target KEK ID for download was not known.");
        return KEY_FAILED;
    }
    tell("TARGET KEK FOUND");
    tell("READ INITIAL HBA DOWNLOAD KEK");
    std::string held;
    if (const uint32_t failed = readKeyId(board, held, "get the board"))
        return failed;
    tell("INITIAL HBA DOWNLOAD KEK READ");
    tell("CALCULATE UPDATE PATH TO REACH TARGET KEK");

    std::vector<const KekEntry*> path;
    if (!findPath(target, held, path)) {
        tell("ERROR: Could not find a valid path to the required download KEK.  HBA may need to be zeroized.");
        return KEY_FAILED;
    }
    if (path.empty()) {
        tell("HBA already has the required download KEK, no SET KEK operation required!");
        return 0;
    }
    tell("UPDATE PATH FOUND");
    tell("PERFORM UPDATE STEPS");
    if (const uint32_t failed = install(board, path))
        return failed;
    tell("HBA UPDATED TO TARGET KEK");
    tell("VERIFY KEK UPDATE BY READING KEK ID");
    if (const uint32_t failed = readKeyId(board, held, "verify the set"))
        return failed;
    return held == targetId ? 0 : KEY_FAILED;
}

// ---- For an image

template <typename Find>
static uint32_t authenticate(uint32_t board, FILE* file, uint8_t* signedFlag, Find find)
{
    if (!file || !signedFlag)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t offset = 0;
    if (const uint32_t none = find(offset))
        return none;
    char id[KEY_ID_SIZE + 1] = "";
    uint32_t length = KEY_ID_SIZE;
    if (const uint32_t failed =
            readKeepingPosition(file, [&] { return ReadKekIdFromImage(file, id, &length, offset, signedFlag); }))
        return failed;
    const uint32_t result = ProcessKek(board, id);
    return result == UNSUPPORTED ? 0 : result;
}

uint32_t AuthenticateAWC(uint32_t board, FILE* file, const Aif_header* header, uint8_t* signedFlag)
{
    return authenticate(board, file, signedFlag, [&](int32_t& offset) { return findKeyBlock(header, offset); });
}

uint32_t AuthenticatePRG(uint32_t board, FILE* file, const Image_header* header, uint8_t* signedFlag)
{
    return authenticate(board, file, signedFlag, [&](int32_t& offset) { return findKeyBlock(header, false, offset); });
}

uint32_t AuthenticateFWC(uint32_t board, FILE* file, uint8_t* signedFlag)
{
    return authenticate(board, file, signedFlag, [&](int32_t& offset) { return findKeyBlockOfFwc(file, offset); });
}
