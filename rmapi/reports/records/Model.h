// The records of a report that code tells apart: hosts, their adapters, and the ports of these.
//
//     site - hosts - adapters - fcPorts    - nicFunctions (of FCoE ports)
//                             - iscsiPorts - logicalHbas, nicFunctions
//                             - nicPorts
//
// An adapter has one kind of ports; a Quostin adapter has fcPorts and nicPorts.
#pragma once

#include <array>
#include <set>

#include "RmAdapterInfo.h"
#include "RmEncryption.h"
#include "rmapi/reports/records/Record.h"

namespace report {

// A port as the search for hosts meets it, before it has its place on an adapter.
struct FoundPort {
    HBA_info_v3 info;
    std::string adapterName;  // provisional; this and the next only from other hosts
    std::optional<bool> vnTagFeature;
};

// What the encryption library tells. No document shows it.
struct EncryptionData {
    std::string keyMgrVersion, keyMgrClient, keyMgrParamsFile, policyFile;
    RM_RizSecInfo secInfo{};
    std::vector<std::array<char, sizeof(RM_KeyManagerName)>> keyManagerClients;
    std::vector<int32_t> cryptoParameters;
    std::vector<std::array<char, sizeof(RM_ELunName)>> encryptedLuns;
    std::vector<RM_EAdapter> encryptionAdapters;
};

// A call about a port, known by its function.
struct PortCall {
    void (*call)();
    HBA_NAME port;
    bool operator==(const PortCall&) const = default;
};

struct _HOSTINFO : Record {
    std::string hostName;
    // Of its line in a host file; empty for hosts that local ports tell of.
    std::string listedName, ipAddress, portText;
    bool isCimHost = false;
    size_t reportedPortCount = 0;  // that it has told of itself
    std::vector<FoundPort> foundPorts;
    EncryptionData encryption;
    bool serverAttributesRead = false;

    HBA_NAME address{};
    RM_STATUS unresponsiveStatus = RM_STATUS_OK;  // once it has stopped answering, what every call gives
    std::vector<PortCall> timedOutCalls;   // each call as often as it was left unanswered
};

struct sAdapter : Record {
    bool iscsiAdapter = false, nicOnlyAdapter = false, fcoeAdapter = false;  // at most one
    bool quostinAdapter = false;
    bool vnTagFeature = false;  // a Brondel adapter
    bool profileManagement = false;
    bool personalityRead = false;

    bool isJX() const { return iscsiAdapter || nicOnlyAdapter || fcoeAdapter; }  // a converged adapter
};

// What calls ask about under a name of its own.
struct Port : Record {
    HBA_NAME name{};
    uint16_t physicalPort = 0;
};

using _FCPORT = Port;
using sFCoEPort = Port;
using iSCSI_PORT = Port;
using iSCSI_LOGICAL_HBA = Port;

struct CNA_NICONLY : Port {
    bool hasPhy = false;
    bool attributesRead = false;
};
using _NICPORT = CNA_NICONLY;  // a NIC function that stands for its port

// Records own what hangs from them, so these only let go.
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

// Whether the name is in the list; from now on it is.
inline bool isDuplicateEntryInWWPNList(const HBA_NAME& name, std::set<HBA_NAME>& list)
{
    return !list.insert(name).second;
}

// ---- Conditions of views and documents

template <bool sAdapter::*flag>
bool adapterIs(const Record& record)
{
    return record.enclosing<sAdapter>().*flag;
}

template <Condition condition>
bool isNot(const Record& record)
{
    return !condition(record);
}

template <Condition first, Condition second>
bool both(const Record& record)
{
    return first(record) && second(record);
}

template <List list>
bool hasRecords(const Record& record)
{
    return record.count(list) != 0;
}

inline constexpr Condition isIscsi = adapterIs<&sAdapter::iscsiAdapter>, isFcoe = adapterIs<&sAdapter::fcoeAdapter>,
                           isNicOnly = adapterIs<&sAdapter::nicOnlyAdapter>,
                           isQuostin = adapterIs<&sAdapter::quostinAdapter>,
                           isBrondel = adapterIs<&sAdapter::vnTagFeature>,
                           hasProfiles = adapterIs<&sAdapter::profileManagement>;

inline bool isJX(const Record& record)
{
    return record.enclosing<sAdapter>().isJX();
}

inline bool isOfCimHost(const Record& record)
{
    return record.enclosing<_HOSTINFO>().isCimHost;
}

inline bool isFirst(const Record& record)
{
    return record.isFirst();
}

}  // namespace report
