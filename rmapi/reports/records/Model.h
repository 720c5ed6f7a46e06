// The records of hosts, adapters and ports. They contain the texts of a report, and data that is needed to read these
// texts. The records form a tree:
//
//     site - hosts - adapters - fcPorts    - nicFunctions (of FCoE ports)
//                             - iscsiPorts - logicalHbas, nicFunctions
//                             - nicPorts
//
// An adapter record has only one kind of ports, except for Quostin adapters, which have fcPorts and nicPorts.
// Families.h describes all families of adapters.
#pragma once

#include <array>
#include <set>

#include "RmAdapterInfo.h"
#include "RmEncryption.h"
#include "rmapi/reports/records/Record.h"

namespace report {

// A port that was found on a host. createAdapters() uses the found ports to create the records of adapters and ports.
struct FoundPort {
    HBA_info_v3 info;
    // These members are only set for ports of hosts that are listed in a host file.
    std::string adapterName;  // used until the attributes of the adapter have been read
    std::optional<bool> vnTagFeature;
};

// The data from the encryption library. At present, neither the CSV report nor the XML report contains this data.
// CsvSections.h defines headers for it, but no section uses them.
struct EncryptionData {
    std::string keyMgrVersion, keyMgrClient, keyMgrParamsFile, policyFile;
    RM_RizSecInfo secInfo{};
    std::vector<std::array<char, sizeof(RM_KeyManagerName)>> keyManagerClients;
    std::vector<int32_t> cryptoParameters;
    std::vector<std::array<char, sizeof(RM_ELunName)>> encryptedLuns;
    std::vector<RM_EAdapter> encryptionAdapters;
};

// Identifies a call by its function and its port.
struct PortCall {
    void (*call)();
    HBA_NAME port;
    bool operator==(const PortCall&) const = default;
};

struct _HOSTINFO : Record {
    std::string hostName;
    // The values of the host's line in a host file. Empty for the local host and for hosts that local ports have
    // discovered.
    std::string listedName, ipAddress, portText;
    bool isCimHost = false;
    std::vector<HBA_NAME> reportedPorts;  // the names of all ports that a listed host has reported
    std::vector<FoundPort> foundPorts;
    EncryptionData encryption;
    bool serverAttributesRead = false;

    HBA_NAME address{};
    // RM_STATUS_OK as long as the host replies, and then the status of the timeout. Further calls for remote ports
    // return this status at once.
    RM_STATUS unresponsiveStatus = RM_STATUS_OK;
    std::vector<PortCall> timedOutCalls;  // if a call has timed out twice, it is in the list twice
};

struct sAdapter : Record {
    bool iscsiAdapter = false, nicOnlyAdapter = false, fcoeAdapter = false;  // at most one of them is true
    bool quostinAdapter = false;
    bool vnTagFeature = false;       // true for Brondel adapters, the family that supports VN-tags
    bool profileManagement = false;  // whether the adapter has profiles
    bool personalityRead = false;    // whether GetAdapterPersonalityData() has been called

    bool isJX() const { return iscsiAdapter || nicOnlyAdapter || fcoeAdapter; }  // a converged adapter
};

// A port, or a function of a port.
struct Port : Record {
    HBA_NAME name{};  // identifies the port or function in API calls
    uint16_t physicalPort = 0;
};

using _FCPORT = Port;
using sFCoEPort = Port;
using iSCSI_PORT = Port;
using iSCSI_LOGICAL_HBA = Port;

struct CNA_NICONLY : Port {
    bool has10GBaseT = false;
    bool attributesRead = false;
};
using _NICPORT = CNA_NICONLY;  // a port that only has NIC functions, described by its first function

// These functions remove child records. The parent owns them, so this also frees their memory.
inline void CleanupData(Record& site)
{
    site.clear(List::hosts);
}

inline void CleanupiScsiData(sAdapter& adapter)
{
    adapter.clear(List::iscsiPorts);
}

inline void CleanupNICData(sAdapter& adapter)
{
    adapter.clear(List::nicPorts);
}

// Returns whether the list already contains the name. If not, adds the name.
inline bool isDuplicateEntryInWWPNList(const HBA_NAME& name, std::set<HBA_NAME>& list)
{
    return !list.insert(name).second;
}

// ---- Conditions for the fields, rows and elements of documents

template <bool sAdapter::*flag>
bool hasAdapterFlag(const Record& record)
{
    return record.enclosing<sAdapter>().*flag;
}

template <Condition condition>
bool isNot(const Record& record)
{
    return !condition(record);
}

template <Condition first, Condition second>
bool areBothConditionsTrue(const Record& record)
{
    return first(record) && second(record);
}

template <List list>
bool hasRecords(const Record& record)
{
    return record.count(list) != 0;
}

inline constexpr Condition isIscsi = hasAdapterFlag<&sAdapter::iscsiAdapter>,
                           isFcoe = hasAdapterFlag<&sAdapter::fcoeAdapter>,
                           isNicOnly = hasAdapterFlag<&sAdapter::nicOnlyAdapter>,
                           isQuostin = hasAdapterFlag<&sAdapter::quostinAdapter>,
                           isBrondel = hasAdapterFlag<&sAdapter::vnTagFeature>,
                           hasProfiles = hasAdapterFlag<&sAdapter::profileManagement>;

inline bool isJX(const Record& record)
{
    return record.enclosing<sAdapter>().isJX();
}

inline bool isOnCimHost(const Record& record)
{
    return record.enclosing<_HOSTINFO>().isCimHost;
}

inline bool isFirstInList(const Record& record)
{
    return record.isFirstInList();
}

}  // namespace report
