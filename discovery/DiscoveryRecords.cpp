#include "discovery/DiscoveryRecords.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "common/Bytes.h"
#include "common/CallResults.h"
#include "common/FieldText.h"

// ---- Identification of a port within its host

static bool isConvergedFunction(const CHbaEntry& port)
{
    return port.GetSpecialFeatures() & (FUNCTION_ISCSI | FUNCTION_NIC | FUNCTION_FCOE);
}

// Creates the id of a port, which normally consists of numbers. But if a Fibre Channel adapter has no id, the result is
// the port number as text, which may not end with a NUL.
static discovery_port_id makePortId(const CHbaEntry& port)
{
    const HBA_info_v4& info = port.GetHbaInfo();
    const bool isConverged = isConvergedFunction(port);
    const std::string_view adapterId = fieldText(info.adapterId);
    discovery_port_id id{};
    if (!isConverged && adapterId.empty()) {
        memcpy(id.text, info.vpdPortNumber, sizeof id.text);
        return id;
    }
    const char digit = *info.vpdPortNumber;
    const uint16_t vpdNumber = digit >= '0' && digit <= '9' ? digit - '0' : 0;
    id.numbers = {isConverged ? info.physicalPort : vpdNumber, info.pciFunction, info.pciBus,
                  uint16_t(parseAdapterId(adapterId))};
    return id;
}

// ---- Records. Each version begins with the fields of the version before.

template <typename Record>
static void fillVersion1Fields(Record& record, const CHbaEntry& port)
{
    record = {};
    record.localPort = port.IsLocalPort();
    memcpy(&record.info, &port.GetHbaInfo(), sizeof record.info);
    record.targetCount = port.GetTargetCount();
    record.targetBindType = port.GetTargetBindType();
    record.proxyHost = port.GetProxyAddress();
    record.proxyOnly = port.ProxyOnly();
    record.linkStatus = port.GetLinkStatus();
}

template <typename Record>
static void fillVersion2Fields(Record& record, const CHbaEntry& port)
{
    fillVersion1Fields(record, port);
    memcpy(record.serialNumber, port.GetHbaInfo().serialNumber, sizeof record.serialNumber);
    record.portId = makePortId(port);
    record.vportCount = port.GetVPortCount();
    record.specialFeatures = port.GetSpecialFeatures();
}

void FillInHbaDiscoveryInfo(hba_discovery_info* record, const CHbaEntry& port)
{
    fillVersion1Fields(*record, port);
}

void FillInHbaDiscoveryInfoV2(hba_discovery_info_V2* record, const CHbaEntry& port)
{
    fillVersion2Fields(*record, port);
}

void FillInHbaDiscoveryInfoV3(hba_discovery_info_V3* record, const CHbaEntry& port)
{
    fillVersion2Fields(*record, port);
    if (const RM_IP_INFO* proxyIp = port.GetProxyIpInfo()) {
        record->hasProxyIp = 1;
        record->proxyIp = *proxyIp;
    }
    record->virtualFunctionCount = port.GetVFCount();
}

void FillInSystemDiscoveryInfo(system_discovery_info* record, const CSystemEntry& host)
{
    record->localHost = host.IsLocalSystem();
    copyText(record->hostName, host.GetSystemName());
    record->hbaCount = host.GetHbaCount();
    for (uint32_t i = 0; i < record->hbaCount; ++i)
        FillInHbaDiscoveryInfo(&record->hbas[i], *host.GetHbaEntry(i));
}
