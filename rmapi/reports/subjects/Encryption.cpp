#include "rmapi/reports/subjects/Encryption.h"

#include <mutex>

#include "common/ProcessWide.h"
#include "rmapi/reports/records/Asking.h"

namespace report {

constexpr HBA_NAME HERE = {};

size_t decode_cipher(const _DRV_TVXSEC_CYPHER_TYPE& cipher, std::string& text)
{
    text = printed("Flags =%d,Algorithm =%d,Mode =%d,Keystrength =%d", cipher.flags, cipher.algorithm, cipher.mode,
                   cipher.keyStrength);
    return text.size();
}

size_t gen_string(int major, int minor, std::string& text)
{
    text = printed("%d.%d", major, minor);
    return text.size();
}

static std::string readText(RM_STATUS (*call)(HBA_NAME, HBA_NAME, char*))
{
    char text[RM_KEY_MANAGER_TEXT_SIZE] = "";
    call(HERE, HERE, text);
    return Value(text, sizeof text).text();
}

template <typename Entry, typename Listed>
static void readList(RM_STATUS (*call)(HBA_NAME, HBA_NAME, int32_t*, Listed*), std::vector<Entry>& entries)
{
    static_assert(sizeof(Entry) == sizeof(Listed));
    constexpr int32_t MOST = 0x10000;
    int32_t count = 1;
    const auto read = [&] {
        entries.resize(size_t(count));
        return call(HERE, HERE, &count, reinterpret_cast<Listed*>(entries.data()));
    };
    RM_STATUS status = read();
    if (status == RM_STATUS_ERROR_MORE_DATA && count > 0 && count <= MOST)
        status = read();
    entries.resize(status == RM_STATUS_OK && count > 0 ? std::min(size_t(count), entries.size()) : 0);
}

// The name comes from outside, and must not choose the directory.
static std::string fileNameFor(std::string name, const char* ending)
{
    constexpr size_t LONGEST = 255;
    std::ranges::replace(name, '/', '_');
    return (name + ending).substr(0, LONGEST);
}

void GetHostEncryptionData(_HOSTINFO& host)
{
    static constinit ProcessWide<std::mutex, AfterFork::Recreate> library;  // it keeps one status for all its callers
    const std::lock_guard lock(library.get());
    EncryptionData& data = host.encryption;
    data.keyMgrVersion = readText(RM_GetKeyManagerVersion);
    data.keyMgrClient = readText(RM_GetSelectedKeyManagerClient);
    data.keyMgrParamsFile = fileNameFor(host.hostName, "_keymgr.txt");
    RM_GetKeyManagerClientParamsFile(HERE, HERE, data.keyMgrParamsFile.c_str());
    readList(RM_ListKeyManagerClients, data.keyManagerClients);

    char id[RM_RIZSEC_INFO_TEXT_SIZE] = "";
    RM_GetRizSecInfo(HERE, HERE, id, &data.secInfo);
    host.set({HOST, "HostId"}, Value(id, sizeof id).text());

    readList(RM_ListCryptoParams, data.cryptoParameters);
    readList(RM_ListELuns, data.encryptedLuns);
    data.policyFile = fileNameFor(host.hostName, "_policy.txt");
    RM_GetPolicyFile(HERE, HERE, data.policyFile.c_str());
    readList(RM_ListEAdapters, data.encryptionAdapters);
}

}  // namespace report
