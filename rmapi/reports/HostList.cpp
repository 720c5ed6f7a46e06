#include "rmapi/reports/HostList.h"

#include "MakerIds.h"
#include "RmStorage.h"
#include "common/Lines.h"
#include "rmapi/reports/Adapters.h"
#include "rmapi/reports/Gathering.h"
#include "rmapi/reports/HostLines.h"
#include "rmapi/reports/records/HostCalls.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

template <typename Matches>
static _HOSTINFO* findHost(const Record& site, const Matches& matches)
{
    for (_HOSTINFO& host : site.each<_HOSTINFO>(List::hosts))
        if (matches(host))
            return &host;
    return nullptr;
}

// ---- Hosts of the host files

// Converts the attributes of a port to the FUNCTION_ flags for HBA_info_v3::functionFlags.
static uint32_t convertAttributesToFunctionFlags(const AttributeValues& values)
{
    static constexpr uint32_t QuostinSubVendorIDs[] = {OEM_VARIANT_VENDOR}, QuostinSubDeviceIDs[] = OEM_VARIANTS;
    // Reports treat RoCE functions as NICs.
    static constexpr std::pair<uint32_t, uint32_t> PROTOCOLS[] = {{FUNCTION_TYPE_ISCSI, FUNCTION_ISCSI},
                                                                  {FUNCTION_TYPE_FCOE, FUNCTION_FCOE},
                                                                  {FUNCTION_TYPE_NIC, FUNCTION_NIC},
                                                                  {FUNCTION_TYPE_ROCE, FUNCTION_NIC}};
    uint32_t flags = 0;
    for (const auto& [type, flag] : PROTOCOLS)
        if (values.number(FunctionType) == type)
            flags = FUNCTION_CNA | flag;
    // This flag marks special models for one server manufacturer. Reports treat them as Quostin adapters.
    if (std::ranges::count(QuostinSubVendorIDs, values.number(SubsystemVendorId)) &&
        std::ranges::count(QuostinSubDeviceIDs, values.number(SubsystemDeviceId)))
        flags |= FUNCTION_OEM_VARIANT;
    return flags;
}

// Returns the name that reports show if the adapter's attributes cannot be read later. This is usually "Unknown",
// because the function uses the first four bytes of a text as the number of an adapter type. But the texts of a report
// must not change.
static std::string getAdapterNameForReport(const AttributeValues& values)
{
    const auto model = values.findNumber32(VpdModelName);
    return (model ? findAdapterTypeName(*model) : std::nullopt).value_or("Unknown");
}

// Reads the attributes of a port. Returns std::nullopt if the host does not send all required attributes.
static std::optional<FoundPort> readPortFromHost(const HBA_NAME& name, _HOSTINFO& host)
{
    // Adapters of the Brondel family support VN-tags.
    FoundPort port{.vnTagFeature = hasFeature(host, name, FEATURE_BRONDEL)};
    AttributeReply block(host, RM_GetDiscoveryAttributes, name);
    if (block.status() == RM_STATUS_ERROR_NOT_SUPPORTED)
        block = AttributeReply(host, RM_GetHBAAttributes, name);
    const AttributeValues values = block.values();
    const auto family = values.findNumber32(FamilyCode);
    if (!block.hasAdapterAttributes() || !values.findText(HostName) || !values.findText(Manufacturer) || !family)
        return std::nullopt;

    HBA_info_v3& info = port.info;
    info.wwpn = name;
    info.wwnn = values.name(NodeWWN);
    // The exception for CIM hosts has no effect at present, because they do not report their ports.
    const bool isKnownType = host.isCimHost || findAdapterTypeName(*family);
    info.adapterType = isKnownType ? *family : 0;
    copyText(info.hostName, values.text(HostName));
    copyText(info.manufacturer, values.text(Manufacturer));
    copyText(info.serialNumber, values.text(SerialNumber));
    copyText(info.vpdPortNumber, values.text(VpdPortNumber));
    info.physicalPort = uint16_t(values.number(CnaHbaAttr559));  // this attribute is the number of the physical port
    info.pciFunction = uint16_t(values.number(PciFunctionNumber));
    info.functionFlags = convertAttributesToFunctionFlags(values);
    port.adapterName = getAdapterNameForReport(values);
    return port;
}

// Reads the ports of a host that is listed in a host file, and adds them to the record of the host.
void GetHostInfo(_HOSTINFO& host)
{
    constexpr uint32_t INITIAL_CAPACITY = 256;
    const ListReply<RM_NodeAddrList, HBA_NAME> names(INITIAL_CAPACITY,
                                                     [&](auto* list) { return RM_GetAllNodeAddr(host.address, list); });
    if (names.status() != RM_STATUS_OK)
        return;
    host.hostName = host.listedName;
    host.reportedPorts.assign(names.begin(), names.end());
    for (const HBA_NAME& port : names)
        if (auto found = readPortFromHost(port, host))
            host.foundPorts.push_back(std::move(*found));
}

enum class HostFile { hostList, cimHosts };

static void addHostFromHostFile(Record& site, const HostLine& line, HostFile file)
{
    auto& host = site.add<_HOSTINFO>(List::hosts);
    host.listedName = line.hostName;
    host.ipAddress = line.address;
    host.portText = std::to_string(line.port ? line.port : DEFAULT_OOB_PORT);
    host.isCimHost = file == HostFile::cimHosts;
}

static Lines readInstalledFile(const char* fileName)
{
    Lines lines;
    // The install directory is unknown before RM_InitLib() has been called.
    if (const std::string directory = getInstallDirectory(); directory.starts_with('/'))
        readLines((directory + fileName).c_str(), lines);
    return lines;
}

// Adds the hosts of both host files to the report. The management library needs the login of a CIM host to read this
// host.
static void addHostsFromFilesAndStoreCimLogins(Record& site)
{
    for (const std::string& line : readInstalledFile(HOST_LIST_FILE_NAME))
        if (const auto host = ParseHostNameAndIP(line))
            addHostFromHostFile(site, *host, HostFile::hostList);
    for (const std::string& line : readInstalledFile(CIM_HOSTS_FILE_NAME)) {
        // The line is parsed twice, because the two results have different types: the first contains the login for
        // RM_HandleCimHostEntry(), and the second contains the values that the report needs.
        const auto credentials = NewParseCimHostEntry(line);
        const auto host = credentials ? ParseCIMHostNameAndIP(line) : std::nullopt;
        if (!host)
            continue;
        RM_HandleCimHostEntry(&*credentials, CIM_HOST_REPLACE);
        addHostFromHostFile(site, *host, HostFile::cimHosts);
    }
}

// Reads the ports of all hosts in parallel, because a host that does not reply delays its thread until a timeout.
static void readPortsOfAllHostsInParallel(const Record& site)
{
    CHbaList hosts;
    for (_HOSTINFO& host : site.each<_HOSTINFO>(List::hosts))
        // SetProxyAddress() must be called in the order of the host files: if an IP address is listed with several TCP
        // ports, only the TCP port of the first call is used.
        if (SetProxyAddress(host))
            hosts.AddEntry(&host);
    ProcessAllHosts(hosts, GetHostInfo);
}

// Returns whether a host from the host files is the same as a host that was listed earlier.
static bool isSameHost(const _HOSTINFO& host, const _HOSTINFO& earlierHost)
{
    // Without a name, only the addresses can be compared.
    if (host.listedName.empty())
        return earlierHost.ipAddress == host.ipAddress && earlierHost.portText == host.portText;
    // If the host has not replied at the earlier address, earlierHost.hostName is empty. Both entries are then kept,
    // because the other address may work.
    if (earlierHost.hostName != host.listedName)
        return false;
    // Different hosts can have the same name, for example "localhost". Only their ports distinguish them from one host
    // with two addresses.
    const auto& ports = host.reportedPorts;
    const auto& earlierPorts = earlierHost.reportedPorts;
    return ports.empty() || earlierPorts.empty() || std::ranges::find_first_of(ports, earlierPorts) != ports.end();
}

static void removeRepeatedHosts(Record& site)
{
    std::vector<const _HOSTINFO*> keptHosts;
    site.removeIf<_HOSTINFO>(List::hosts, [&](const _HOSTINFO& host) {
        const bool isRepeated = std::ranges::any_of(
            keptHosts, [&](const _HOSTINFO* earlierHost) { return isSameHost(host, *earlierHost); });
        if (!isRepeated)
            keptHosts.push_back(&host);
        return isRepeated;
    });
}

// ---- Ports of the local host, and the adapter ports that they have discovered

// Returns the board numbers of all local ports.
static std::vector<uint32_t> listBoards()
{
    constexpr uint32_t NO_BOARD = ~0u, INITIAL_CAPACITY = 512, MAX_BOARDS = 0x10000;
    uint32_t count = INITIAL_CAPACITY;
    // The call can write fewer boards than it counts. The other entries keep the value NO_BOARD.
    std::vector<uint32_t> boards(count, NO_BOARD);
    RM_STATUS status = RM_GetAllLocalHBAInstances(&count, boards.data());
    if (status == RM_STATUS_ERROR_MORE_DATA && count <= MAX_BOARDS) {
        boards.assign(count, NO_BOARD);
        status = RM_GetAllLocalHBAInstances(&count, boards.data());
    }
    boards.resize(status == RM_STATUS_OK ? std::min<size_t>(count, boards.size()) : 0);
    std::erase(boards, NO_BOARD);
    return boards;
}

// Adds a port to the host that info.hostName names. Ignores a port in seenNames, because several local ports can
// discover the same port.
static void addPortToItsHost(Record& site, const HBA_info_v3& info, std::set<HBA_NAME>& seenNames)
{
    if (isDuplicateEntryInWWPNList(info.wwpn, seenNames))  // also adds the name to seenNames
        return;
    const std::string name = Value(info.hostName, sizeof info.hostName).text();
    // A host of the host files may have no name, but it has an IP address. A port without a host name must not be added
    // to such a host.
    const auto hasNameOfHost = [&](const _HOSTINFO& candidate) {
        const bool isListedWithoutName = name.empty() && !candidate.ipAddress.empty();
        return candidate.hostName == name && !isListedWithoutName;
    };
    // Several hosts can have this name. Then the port belongs to the host that has reported it.
    _HOSTINFO* host = findHost(site, [&](const _HOSTINFO& candidate) {
        return hasNameOfHost(candidate) && std::ranges::count(candidate.reportedPorts, info.wwpn);
    });
    if (!host)
        host = findHost(site, hasNameOfHost);
    if (!host) {
        host = &site.add<_HOSTINFO>(List::hosts);
        host->hostName = name;
    }
    host->foundPorts.push_back({info});
}

// Adds the local ports, and the adapter ports that they have discovered on other hosts. Returns the number of all local
// and discovered ports, even if they are not added (targets).
static size_t addLocalAndDiscoveredPorts(Record& site)
{
    const std::vector<uint32_t> boards = listBoards();  // each local port has a board number of its own
    const uint32_t localPortCount = uint32_t(boards.size());
    reportTrace("RM_GetNumberOfLocalAdapters() returned %u no of local adapters ", localPortCount);
    size_t portCount = localPortCount;
    std::set<HBA_NAME> seenNames;
    for (const uint32_t board : boards) {
        constexpr uint32_t NOT_ZERO = 1;  // word2 has no meaning, but the two calls below fail if it is 0
        RM_LocalPort port{.adapterIndex = board, .word2 = NOT_ZERO};
        HBA_info_v3 info{};
        if (RM_GetLocalHBAInfoV3(&port, &info) != RM_STATUS_OK)  // also sets port.discoveredPorts
            continue;
        addPortToItsHost(site, info, seenNames);
        portCount += port.discoveredPorts;
        RM_DiscoveredPort discovered{.adapterIndex = board, .word2 = NOT_ZERO};
        for (; discovered.portIndex < port.discoveredPorts; ++discovered.portIndex) {
            info = {};
            if (RM_GetDiscoveredAdapterInfoV3(&discovered, &info) == RM_STATUS_OK)
                addPortToItsHost(site, info, seenNames);
        }
    }
    return portCount;
}

// Despite its name, this function also reads all data of the hosts, their adapters and ports.
size_t GetHostList(Record& site)
{
    gPortCount.Init();
    reportTrace("GetHostList():");
    addHostsFromFilesAndStoreCimLogins(site);
    readPortsOfAllHostsInParallel(site);
    removeRepeatedHosts(site);
    size_t foundPortCount = addLocalAndDiscoveredPorts(site);
    CHbaList hosts;
    for (_HOSTINFO& host : site.each<_HOSTINFO>(List::hosts)) {
        foundPortCount += host.reportedPorts.size();
        createAdapters(host);
        hosts.AddEntry(&host);
    }
    gPortCount.AddPortCount(int32_t(foundPortCount));
    ProcessAllHosts(hosts, ReadAdaptersAndPortsOfHost);
    return site.count(List::hosts);
}

}  // namespace report
