#include "rmapi/reports/subjects/Encryption.h"

#include <mutex>

#include "common/ProcessWide.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

constexpr HBA_NAME LOCAL_HOST = {}, NO_PORT = {};

// Despite its name, this function decrypts nothing: it formats the settings of a cipher as text.
size_t decode_cipher(const _DRV_TVXSEC_CYPHER_TYPE& cipher, std::string& text)
{
    text = formatText("Flags =%d,Algorithm =%d,Mode =%d,Keystrength =%d", cipher.flags, cipher.algorithm, cipher.mode,
                      cipher.keyStrength);
    return text.size();
}

// Formats a version number, such as "1.2".
size_t gen_string(int major, int minor, std::string& text)
{
    text = formatText("%d.%d", major, minor);
    return text.size();
}

// Runs a function that reads a text from the encryption library. Returns an empty text if the function fails.
static std::string readTextFromEncryptionLibrary(RM_STATUS (*call)(HBA_NAME, HBA_NAME, char*))
{
    char text[RM_KEY_MANAGER_TEXT_SIZE] = "";
    call(LOCAL_HOST, NO_PORT, text);
    return Value(text, sizeof text).text();
}

// Runs a function that reads a list from the encryption library. If this function fills C arrays, which a std::vector
// cannot contain, `entries` must contain std::arrays of the same size.
template <typename Entry, typename ApiEntry>
static void readListFromEncryptionLibrary(RM_STATUS (*call)(HBA_NAME, HBA_NAME, int32_t*, ApiEntry*),
                                          std::vector<Entry>& entries)
{
    static_assert(sizeof(Entry) == sizeof(ApiEntry));
    constexpr int32_t MAX_COUNT = 0x10000;
    int32_t count = 1;  // if the list has more entries, the first call sets `count` to their number
    const auto read = [&] {
        entries.resize(size_t(count));
        return call(LOCAL_HOST, NO_PORT, &count, reinterpret_cast<ApiEntry*>(entries.data()));
    };
    RM_STATUS status = read();
    if (status == RM_STATUS_ERROR_MORE_DATA && count > 0 && count <= MAX_COUNT)
        status = read();
    entries.resize(status == RM_STATUS_OK && count > 0 ? std::min(size_t(count), entries.size()) : 0);
}

// Creates a file name from the name of a host. A remote host can have any name, so slashes are replaced: the file must
// stay in the working directory.
static std::string makeFileNameFromHostName(std::string hostName, const char* ending)
{
    constexpr size_t MAX_LENGTH = 255;  // of a file name on Linux
    std::ranges::replace(hostName, '/', '_');
    // Only an unusually long host name leaves no space for the whole ending.
    return (hostName + ending).substr(0, MAX_LENGTH);
}

void GetHostEncryptionData(_HOSTINFO& host)
{
    // Only the local encryption library can be read. So the records of remote hosts contain its data, too.
    //
    // All callers of the library share a single status, so only one thread at a time may use it.
    static constinit ProcessWide<std::mutex, AfterFork::Recreate> libraryMutex;
    const std::lock_guard lock(libraryMutex.get());
    EncryptionData& data = host.encryption;
    data.keyMgrVersion = readTextFromEncryptionLibrary(RM_GetKeyManagerVersion);
    data.keyMgrClient = readTextFromEncryptionLibrary(RM_GetSelectedKeyManagerClient);
    // The library writes the parameters to this file.
    data.keyMgrParamsFile = makeFileNameFromHostName(host.hostName, "_keymgr.txt");
    RM_GetKeyManagerClientParamsFile(LOCAL_HOST, NO_PORT, data.keyMgrParamsFile.c_str());
    readListFromEncryptionLibrary(RM_ListKeyManagerClients, data.keyManagerClients);

    // Despite its title, the field HostId contains the text with which the encryption library describes itself.
    char libraryText[RM_RIZSEC_INFO_TEXT_SIZE] = "";
    RM_GetRizSecInfo(LOCAL_HOST, NO_PORT, libraryText, &data.secInfo);
    host.set({HOST, "HostId"}, Value(libraryText, sizeof libraryText).text());

    readListFromEncryptionLibrary(RM_ListCryptoParams, data.cryptoParameters);
    readListFromEncryptionLibrary(RM_ListELuns, data.encryptedLuns);
    // The library writes the policy to this file.
    data.policyFile = makeFileNameFromHostName(host.hostName, "_policy.txt");
    RM_GetPolicyFile(LOCAL_HOST, NO_PORT, data.policyFile.c_str());
    readListFromEncryptionLibrary(RM_ListEAdapters, data.encryptionAdapters);
}

}  // namespace report
