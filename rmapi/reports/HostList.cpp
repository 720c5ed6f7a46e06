#include "rmapi/reports/HostList.h"

#include "MakerIds.h"
#include "RmStorage.h"
#include "common/Lines.h"
#include "rmapi/reports/Adapters.h"
#include "rmapi/reports/Gathering.h"
#include "rmapi/reports/HostLines.h"
#include "rmapi/reports/records/Asking.h"
#include "rmapi/reports/sections/Identity.h"

namespace report {

template <typename Matches>
static _HOSTINFO* findHost(const Record& site, const Matches& matches)
{
    for (_HOSTINFO& host : site.each<_HOSTINFO>(List::hosts))
        if (matches(host))
            return &host;
    return nullptr;
}

// ---- Other hosts

static uint32_t functionFlags(const AttributeValues& values)
{
    static constexpr uint32_t QuostinSubVendorIDs[] = {OEM_VARIANT_VENDOR}, QuostinSubDeviceIDs[] = OEM_VARIANTS;
    static constexpr std::pair<uint32_t, uint32_t> PROTOCOLS[] = {{FUNCTION_TYPE_ISCSI, FUNCTION_ISCSI},
                                                                  {FUNCTION_TYPE_FCOE, FUNCTION_FCOE},
                                                                  {FUNCTION_TYPE_NIC, FUNCTION_NIC},
                                                                  {FUNCTION_TYPE_ROCE, FUNCTION_NIC}};
    uint32_t flags = 0;
    for (const auto& [type, flag] : PROTOCOLS)
        if (values.number(FunctionType) == type)
            flags = FUNCTION_CNA | flag;
    if (std::ranges::count(QuostinSubVendorIDs, values.number(SubsystemVendorId)) &&
        std::ranges::count(QuostinSubDeviceIDs, values.number(SubsystemDeviceId)))
        flags |= FUNCTION_OEM_VARIANT;
    return flags;
}

static std::optional<FoundPort> describePort(const HBA_NAME& name, _HOSTINFO& host)
{
    FoundPort port{.vnTagFeature = hasFeature(host, name, FEATURE_BRONDEL)};
    Block block(host, RM_GetDiscoveryAttributes, name);
    if (block.status() == RM_STATUS_ERROR_NOT_SUPPORTED)
        block = Block(host, RM_GetHBAAttributes, name);
    const AttributeValues values = block.values();
    const auto family = values.find(FamilyCode);
    if (!block.describesAdapter() || !values.findText(HostName) || !values.findText(Manufacturer) || !family)
        return std::nullopt;

    HBA_info_v3& info = port.info;
    info.wwpn = name;
    info.wwnn = values.name(NodeWWN);
    info.adapterType = host.isCimHost || adapterTypeName(*family) ? *family : 0;
    copyText(info.hostName, values.text(HostName));
    copyText(info.manufacturer, values.text(Manufacturer));
    copyText(info.serialNumber, values.text(SerialNumber));
    copyText(info.vpdPortNumber, values.text(VpdPortNumber));
    info.physicalPort = uint16_t(values.number(CnaHbaAttr559));
    info.pciFunction = uint16_t(values.number(PciFunctionNumber));
    info.functionFlags = functionFlags(values);
    const auto model = values.find(VpdModelName);
    port.adapterName = (model ? adapterTypeName(*model) : std::nullopt).value_or("Unknown");
    return port;
}

size_t GetHostInfo(const std::string& name, _HOSTINFO& host)
{
    constexpr uint32_t USUAL_PORTS = 256;
    if (!SetProxyAddress(host))
        return 0;
    const Listing<RM_NodeAddrList, HBA_NAME> names(USUAL_PORTS,
                                                   [&](auto* list) { return RM_GetAllNodeAddr(host.address, list); });
    if (names.status() != RM_STATUS_OK)
        return 0;
    host.hostName = name;
    for (const HBA_NAME& port : names)
        if (auto found = describePort(port, host))
            host.foundPorts.push_back(std::move(*found));
    return names.entries().size();
}

// Returns the number of its ports.
static size_t addListedHost(Record& site, const HostLine& line, bool isCimHost)
{
    const std::string portText = std::to_string(line.port ? line.port : DEFAULT_OOB_PORT);
    const auto isSame = [&](const _HOSTINFO& known) {
        return line.hostName.empty() ? known.ipAddress == line.address && known.portText == portText
                                     : known.hostName == line.hostName;
    };
    if (findHost(site, isSame))
        return 0;
    auto& host = site.add<_HOSTINFO>(List::hosts);
    host.ipAddress = line.address;
    host.portText = portText;
    host.isCimHost = isCimHost;
    return GetHostInfo(line.hostName, host);
}

static Lines linesOf(const char* fileName)
{
    Lines lines;
    // Before RM_InitLib nobody knows where it lies.
    if (const std::string directory = installDirectory(); directory.starts_with('/'))
        readLines((directory + fileName).c_str(), lines);
    return lines;
}

static size_t addListedHosts(Record& site)
{
    size_t ports = 0;
    for (const std::string& line : linesOf(HOST_LIST_NAME))
        if (const auto host = ParseHostNameAndIP(line))
            ports += addListedHost(site, *host, false);
    for (const std::string& line : linesOf(CIM_HOSTS_NAME)) {
        const auto credentials = NewParseCimHostEntry(line);
        const auto host = credentials ? ParseCIMHostNameAndIP(line) : std::nullopt;
        if (!host)
            continue;
        RM_HandleCimHostEntry(&*credentials, CIM_HOST_REPLACE);
        ports += addListedHost(site, *host, true);
    }
    return ports;
}

// ---- This host, and the adapter ports that its own see

static std::vector<uint32_t> listBoards()
{
    constexpr uint32_t NO_BOARD = ~0u, USUAL = 512, MOST = 0x10000;
    uint32_t count = USUAL;
    std::vector<uint32_t> boards(count, NO_BOARD);  // fewer may be written than are counted
    RM_STATUS status = RM_GetAllLocalHBAInstances(&count, boards.data());
    if (status == RM_STATUS_ERROR_MORE_DATA && count <= MOST) {
        boards.assign(count, NO_BOARD);
        status = RM_GetAllLocalHBAInstances(&count, boards.data());
    }
    boards.resize(status == RM_STATUS_OK ? std::min<size_t>(count, boards.size()) : 0);
    std::erase(boards, NO_BOARD);
    return boards;
}

static void addLocalPort(Record& site, const HBA_info_v3& info, std::set<HBA_NAME>& seen)
{
    if (isDuplicateEntryInWWPNList(info.wwpn, seen))
        return;
    const std::string name = Value(info.hostName, sizeof info.hostName).text();
    // A listed host without a name is none that a port could tell of.
    _HOSTINFO* host = findHost(site, [&](const _HOSTINFO& known) {
        return known.hostName == name && (!name.empty() || known.ipAddress.empty());
    });
    if (!host) {
        host = &site.add<_HOSTINFO>(List::hosts);
        host->hostName = name;
    }
    host->foundPorts.push_back({info});
}

// Returns the number of its ports, and of all that these have discovered.
static size_t addLocalPorts(Record& site)
{
    const std::vector<uint32_t> boards = listBoards();
    const uint32_t count = uint32_t(boards.size());
    reportTrace("RM_GetNumberOfLocalAdapters() returned %u no of local adapters ", count);
    size_t ports = count;
    std::set<HBA_NAME> seen;
    for (const uint32_t board : boards) {
        RM_LocalPort port{.adapterIndex = board, .word2 = count};
        HBA_info_v3 info{};
        if (RM_GetLocalHBAInfoV3(&port, &info) != RM_STATUS_OK)
            continue;
        addLocalPort(site, info, seen);
        ports += port.discoveredPorts;
        for (RM_DiscoveredPort other{.adapterIndex = board, .word2 = count}; other.portIndex < port.discoveredPorts;
             ++other.portIndex)
            if (info = {}; RM_GetDiscoveredAdapterInfoV3(&other, &info) == RM_STATUS_OK)
                addLocalPort(site, info, seen);
    }
    return ports;
}

size_t GetHostList(Record& site)
{
    gPortCount.Init();
    reportTrace("GetHostList():");
    const size_t listedPorts = addListedHosts(site);
    gPortCount.AddPortCount(int32_t(listedPorts + addLocalPorts(site)));
    CHbaList hosts;
    for (_HOSTINFO& host : site.each<_HOSTINFO>(List::hosts)) {
        createAdapters(host);
        hosts.AddEntry(&host);
    }
    ProcessAllHosts(hosts);
    return site.count(List::hosts);
}

}  // namespace report
