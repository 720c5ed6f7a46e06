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
constexpr uint32_t ID_SIZE_IN_MAILBOX = 64;

class SecurityCommand : public SliMailbox {
public:
    enum Request : uint8_t { ZEROIZE = 5, GET_KEY_ID = 12, SET_KEY = 13 };

    explicit SecurityCommand(Request request) : SliMailbox{} { bytes[REQUEST_OFFSET] = request; }
    ~SecurityCommand() { explicit_bzero(bytes, sizeof bytes); }

    void traceFailure(const char* name, uint32_t board, int result)
    {
        trace(TRACE_ADAPTER,
              "[%s] KDL_IssueMboxWithRetry (Board %d): returnStat %d, mbxCommand= 0x%x, mbxStatus=0x%x\n", name, board,
              result, command(), status());
        storeLastMailboxFailure(*this);
    }
    // Sends a command that reads or sets the key. After a failure, writes `name`, the name of the command, to the
    // trace.
    uint32_t sendKeyCommand(const char* name, uint32_t board)
    {
        constexpr uint16_t UNKNOWN_COMMAND = 0xF06;
        const int result = sendCommandWithRetries(static_cast<int>(board), repeated::SECURITY_KEY, *this);
        if (result == 0)
            return 0;
        traceFailure(name, board, result);
        return status() == UNKNOWN_COMMAND ? UNSUPPORTED : KEY_FAILED;
    }

private:
    static constexpr size_t REQUEST_OFFSET = 7;
    static constexpr size_t REPLY_SIZE = SECURITY_KEY_WORDS * 4;
    // The reply of the adapter is longer than an SliMailbox. This member makes the object large enough for the reply.
    [[maybe_unused]] uint8_t m_replySpace[REPLY_SIZE - sizeof(SliMailbox)] = {};
};

}  // namespace

uint32_t SetDownloadKek(uint32_t board, const KekEntry* entry)
{
    // These six bytes are the same for all keys. Only the meaning of the fifth byte is known: the size of the key.
    constexpr uint8_t FIXED_BYTES[] = {0x20, 2, 1, 0, sizeof entry->key, 2};
    constexpr size_t FIXED_BYTES_OFFSET = 8, ID_LENGTH_OFFSET = 14, PARAMETERS_OFFSET = 16, KEY_OFFSET = 24,
                     ID_OFFSET = 64;
    if (!entry)
        return KEY_FAILED;
    SecurityCommand command(SecurityCommand::SET_KEY);
    std::ranges::copy(FIXED_BYTES, command.bytes + FIXED_BYTES_OFFSET);
    storeLe(command.bytes + ID_LENGTH_OFFSET, static_cast<uint16_t>(entry->idLength));
    // The parameters are a 64-bit number, whose lowest byte must come first. The key is a sequence of bytes.
    std::ranges::reverse_copy(entry->parameters, command.bytes + PARAMETERS_OFFSET);
    std::ranges::copy(entry->key, command.bytes + KEY_OFFSET);
    SwapDataBlock(command.bytes + ID_OFFSET, entry->id, ID_SIZE_IN_MAILBOX);
    return command.sendKeyCommand("SetKEK", board);
}

// Reads the name of the adapter's key (KEK, key-encryption key).
uint32_t GetDownloadKekId(uint32_t board, char* idOut, uint32_t* length)
{
    constexpr size_t LENGTH_WORD = 2, ID_OFFSET = 12;
    static_assert(ID_SIZE_IN_MAILBOX <= KEY_ID_SIZE);
    if (!idOut || !length || *length < KEY_ID_SIZE)
        return KEY_FAILED;
    SecurityCommand command(SecurityCommand::GET_KEY_ID);
    if (const uint32_t failed = command.sendKeyCommand("GetKEK_ID", board))
        return failed;
    *length = command.word(LENGTH_WORD);
    SwapDataBlock(idOut, command.bytes + ID_OFFSET, ID_SIZE_IN_MAILBOX);
    return 0;
}

// Deletes the security data of the adapter. This normally restarts the adapter.
uint32_t ZeroizeSecurityData(uint32_t board)
{
    // The caller resets the adapter after the first of these results, but not after the second one (see RESET_DECISIONS
    // in DownloadActivation.cpp).
    constexpr uint32_t NEEDS_RESET = RM_STATUS_OK, HAS_RESTARTED = RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS;
    SecurityCommand command(SecurityCommand::ZEROIZE);
    const int result = sendCommandWithRetries(static_cast<int>(board), repeated::SECURITY, command);
    // The adapter restarts after this command, possibly before it has replied. So a timeout is not a failure.
    if (result != 0 && result != MAILBOX_STATUS_TIMEOUT) {
        command.traceFailure(__func__, board, result);
        // The caller has written new firmware before. But the adapter has not restarted, so it still runs the old
        // firmware.
        return NEEDS_RESET;
    }
    return GetAdapterState(static_cast<int>(board)) == ADAPTER_READY ? HAS_RESTARTED : NEEDS_RESET;
}

// ---- Bringing the adapter to a key

static void traceStep(const char* step)
{
    trace(TRACE_ADAPTER, "[ProcessKEK] %s\n", step);
}

// Reads the name of the adapter's key. failedStep is a part of the message after a failure, for example "get the
// board".
static uint32_t readKeyId(uint32_t board, std::string& id, const char* failedStep)
{
    char text[KEY_ID_SIZE] = "";
    uint32_t length = sizeof text;
    const uint32_t failed = GetDownloadKekId(board, text, &length);
    if (failed == UNSUPPORTED)
        LogMessage2(LogFp, "[ProcessKEK] ERROR: GetDownloadKekId command not supported.\n");
    else if (failed)
        LogMessage2(LogFp, "[ProcessKEK] ERROR: Failed to %s KEK ID string.\n", failedStep);
    id = text;
    return failed;
}

// Lists the keys that the adapter must receive after its present key, up to the key `target`. Returns false if the
// present key comes later in the order, or is unknown.
static bool listKeysMissingOnAdapter(const KekEntry* target, const std::string& adapterKeyId,
                                     std::vector<const KekEntry*>& missingKeys)
{
    for (const KekEntry* key = target;; key = &gADL_KEK_Data[key->predecessor]) {
        const bool isKeyOfAdapter = key->isNamePrefixOf(adapterKeyId);
        if (isKeyOfAdapter)
            return true;
        if (key->flags & KekEntry::ROOT)
            return false;
        missingKeys.insert(missingKeys.begin(), key);
    }
}

// Copies a key of the table, and fills in its secret parts. Returns false if the installation does not have them.
static bool copyFirmwareKeyWithSecrets(const KekEntry* tableEntry, KekEntry& entry)
{
    const auto index = tableEntry - gADL_KEK_Data;
    const std::string name = DOWNLOAD_KEY + std::to_string(index);  // the name of the secret, such as "DownloadKek1"
    entry = *tableEntry;
    return getSecretKey(name.c_str(), entry.key) && getSecretKey((name + "Params").c_str(), entry.parameters);
}

static uint32_t installKeys(uint32_t board, const std::vector<const KekEntry*>& missingKeys)
{
    // Reads the secrets of all keys before the first key is sent. If one is missing, the adapter keeps its present key.
    KekEntry entries[KEK_COUNT];
    uint32_t failed = 0;
    for (size_t i = 0; i < missingKeys.size() && !failed; ++i)
        failed = copyFirmwareKeyWithSecrets(missingKeys[i], entries[i]) ? 0 : KEY_FAILED;
    for (size_t i = 0; i < missingKeys.size() && !failed; ++i)
        failed = SetDownloadKek(board, &entries[i]);
    explicit_bzero(entries, sizeof entries);

    if (failed == UNSUPPORTED)
        LogMessage2(LogFp, "[ProcessKEK] ERROR: SetDownloadKek command not supported.\n");
    else if (failed)
        traceStep("ERROR: Failed to update download KEK. SET_KEK failure.");
    return failed;
}

// Replaces the key of the adapter (KEK, key-encryption key) with the key that is called targetId. Before this key,
// sends all keys that the adapter needs first.
uint32_t ProcessKek(uint32_t board, const char* targetId, int /* unused */)
{
    const KekEntry* target = targetId ? findKeyEncryptionKey(targetId) : nullptr;
    if (!target) {
        traceStep("Error: Target KEK ID for download was not known.");
        return KEY_FAILED;
    }
    traceStep("TARGET KEK FOUND");
    traceStep("READ INITIAL HBA DOWNLOAD KEK");
    std::string adapterKeyId;
    if (const uint32_t failed = readKeyId(board, adapterKeyId, "get the board"))
        return failed;
    traceStep("INITIAL HBA DOWNLOAD KEK READ");
    traceStep("CALCULATE UPDATE PATH TO REACH TARGET KEK");

    std::vector<const KekEntry*> missingKeys;
    if (!listKeysMissingOnAdapter(target, adapterKeyId, missingKeys)) {
        traceStep("ERROR: Could not find a valid path to the required download KEK.  HBA may need to be zeroized.");
        return KEY_FAILED;
    }
    if (missingKeys.empty()) {
        traceStep("HBA already has the required download KEK, no SET KEK operation required!");
        return 0;
    }
    traceStep("UPDATE PATH FOUND");
    traceStep("PERFORM UPDATE STEPS");
    if (const uint32_t failed = installKeys(board, missingKeys))
        return failed;
    traceStep("HBA UPDATED TO TARGET KEK");
    traceStep("VERIFY KEK UPDATE BY READING KEK ID");
    if (const uint32_t failed = readKeyId(board, adapterKeyId, "verify the set"))
        return failed;
    return adapterKeyId == targetId ? 0 : KEY_FAILED;
}

// ---- Keys of images and programs

// Does the work of AuthenticateAWC(), AuthenticatePRG() and AuthenticateFWC(). findBlock(offset) finds the key block of
// the image or program.
template <typename FindBlock>
static uint32_t installKeyNamedInImage(uint32_t board, FILE* file, uint8_t* signedFlag, FindBlock findBlock)
{
    if (!file || !signedFlag)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t offset = 0;
    if (const uint32_t notFound = findBlock(offset))
        return notFound;
    char id[KEY_ID_SIZE + 1] = "";
    uint32_t length = KEY_ID_SIZE;
    if (const uint32_t failed =
            readKeepingPosition(file, [&] { return ReadKekIdFromImage(file, id, &length, offset, signedFlag); }))
        return failed;
    // ProcessKek() sends the key to the adapter. An adapter without commands for keys accepts signed firmware without a
    // key.
    const uint32_t result = ProcessKek(board, id);
    return result == UNSUPPORTED ? 0 : result;
}

// Reads the name of the key from an AWC image, and sends this key to the adapter.
uint32_t AuthenticateAWC(uint32_t board, FILE* file, const Aif_header* header, uint8_t* signedFlag)
{
    return installKeyNamedInImage(board, file, signedFlag,
                                  [&](int32_t& offset) { return findKeyBlockOfKernelImage(header, offset); });
}

// Reads the name of the key from a program, and sends this key to the adapter.
uint32_t AuthenticatePRG(uint32_t board, FILE* file, const Image_header* header, uint8_t* signedFlag)
{
    return installKeyNamedInImage(board, file, signedFlag,
                                  [&](int32_t& offset) { return findKeyBlockOfProgram(header, AFTER_HEADER, offset); });
}

// Reads the name of the key from an FWC image, and sends this key to the adapter.
uint32_t AuthenticateFWC(uint32_t board, FILE* file, uint8_t* signedFlag)
{
    return installKeyNamedInImage(board, file, signedFlag,
                                  [&](int32_t& offset) { return findKeyBlockOfFwcImage(file, offset); });
}
