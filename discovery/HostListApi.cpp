// The functions of hbadisc.h that read the host files. They also work if discovery is not running.
#include <algorithm>

#include "RmCim.h"
#include "common/Bytes.h"
#include "discovery/HostFiles.h"
#include "hbadisc.h"

constexpr int FAILED = 1;

// ---- Hosts with an agent

int HBADisc_GetOOBHostList(hbadiscovery_oob_host_list* list)
{
    if (!list)
        return FAILED;
    const uint32_t capacity = list->count;
    list->count = 0;
    for (const std::string& line : ReadHostListFile(OOB_HOSTS_FILE).value_or(Lines())) {
        const auto host = ParseListedHost(line);
        if (!host)
            continue;
        if (list->count < capacity) {
            hbadiscovery_oob_host& entry = list->hosts[list->count];
            copyText(entry.address, host->address);
            copyText(entry.hostName, host->hostName);
        }
        ++list->count;
    }
    return list->count > capacity ? FAILED : 0;
}

// ---- Hosts with a CIM server

static std::vector<CIMCredentials> readCimHostsFromFile()
{
    std::vector<CIMCredentials> hosts;
    for (const std::string& line : ReadHostListFile(CIM_HOSTS_FILE).value_or(Lines()))
        if (const auto host = ParseCimHostEntry(line))
            hosts.push_back(*host);
    return hosts;
}

int HBADisc_GetCimCount(uint32_t* count)
{
    if (!count)
        return FAILED;
    *count = uint32_t(readCimHostsFromFile().size());
    return 0;
}

int HBADisc_GetCimEntries(uint32_t count, CIMCredentials** credentials)
{
    if (count == 0 || !credentials)
        return FAILED;
    for (const CIMCredentials& host : readCimHostsFromFile()) {
        if (count == 0)
            break;
        if (!*credentials)
            return FAILED;
        **credentials = host;
        ++credentials;
        --count;
    }
    return 0;
}

int HBADisc_UpdateCimEntries()
{
    constexpr size_t MAX_HOSTS = 1000;
    std::vector<CIMCredentials> hosts = readCimHostsFromFile();
    if (hosts.empty())
        return 0;  // without hosts in the file, the table of the library remains unchanged
    hosts.resize(std::min(hosts.size(), MAX_HOSTS));
    RM_ClearCimLookupTable();
    const auto failures = std::ranges::count_if(
        hosts, [](const CIMCredentials& host) { return AddOrReplaceCimHost(host) == CimHostChange::Refused; });
    return failures ? FAILED : 0;
}
