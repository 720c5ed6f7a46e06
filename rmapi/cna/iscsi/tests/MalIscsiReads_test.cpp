// Tests what the functions that read iSCSI settings return if properties are missing, the adapter is busy, or the
// management service does not run.
#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/iscsi/MalNetwork.h"
#include "rmapi/cna/iscsi/MalTargets.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

using PropertyNames = std::set<std::string>;

// Calls a function that reads one record. Returns only the status.
template <typename Record>
RM_STATUS readSettingsAndReturnStatus(RM_STATUS (*read)(int32_t, Record*), int32_t node)
{
    Record record{};
    return read(node, &record);
}

// Calls a function that reads a list. Returns only the status.
template <typename Entry>
RM_STATUS readSettingsAndReturnStatus(RM_STATUS (*read)(int32_t, uint32_t*, Entry*), int32_t node)
{
    constexpr uint32_t ENOUGH_FOR_EACH_LIST = MAL_MAX_SEND_TARGET_PORTALS;  // the longest list
    uint32_t count = ENOUGH_FOR_EACH_LIST;
    return read(node, &count, std::vector<Entry>(count).data());
}

class MalIscsiReads : public MalOperations {
protected:
    // A function of the library that reads several properties of one node.
    struct Read {
        const char* name;
        std::function<RM_STATUS()> run;
        // `run` succeeds if the service does not have these properties. But if the adapter is busy when one of them is
        // read, `run` fails.
        PropertyNames optional = {};
        // `run` succeeds without these properties, and also if the adapter is busy when one of them is read.
        PropertyNames ignored = {};
    };

    Read makeRead(const char* name, auto function, const std::string& path, PropertyNames optional = {},
                  PropertyNames ignored = {})
    {
        return {name, [function, node = tag(path)] { return readSettingsAndReturnStatus(function, node); }, optional,
                ignored};
    }

    // Runs `read` without a fault, and returns the names of the properties that it requests.
    PropertyNames requestedProperties(const Read& read)
    {
        constexpr std::string_view GET = "get ";
        service.removeAllFaults();
        service.clearCalls();
        EXPECT_EQ(read.run(), RM_STATUS_OK);
        PropertyNames names;
        for (const sim::Call& call : service.calls())
            if (call.name.starts_with(GET))
                names.insert(call.name.substr(GET.size()));
        EXPECT_FALSE(names.empty());
        return names;
    }

    const std::string initiator = INITIATOR, target = initiator + "/Target2";
    // Each element consists of a name for the output of the test, the function that is tested, the node from which it
    // reads, the optional properties and the ignored properties.
    const std::vector<Read> reads = {
        makeRead("function", MAL_GetiSCSIPhysicalProperties, ISCSI, {"iSCSIBIOSEnable"}, {"vNICEnabled"}),
        makeRead("initiator", MAL_GetiSCSILogicalProperties, initiator, {"Enabled"},
                 {"MinBitsPerSecond", "MaxBitsPerSecond", "MaxBytesPerSecond", "MaxIosPerSecond"}),
        makeRead("statistics", MAL_GetiSCSIStatistics, ISCSI),
        makeRead("interface", MAL_GetiSCSINicConfigProperties, ISCSI,
                 {"LogicalLinkStatus", "PortSpeed", "PortMaxSpeed"}, {"MACAddress", "PermanentMACAddress"}),
        makeRead("addresses", MAL_GetTcpIpConfig, ISCSI, {"DHCPEnabled", "VLANEnabled"}),
        makeRead("neighbours", MAL_GetArpTable, ISCSI, {}, {"MACAddress"}),
        makeRead("routes", MAL_GetRouteTable, ISCSI),
        makeRead("name servers", MAL_GetiSNSProperties, initiator, {"iSNSEnabled"}),
        makeRead("portals", MAL_GetSendTargetPortals, initiator),
        makeRead("portal", MAL_GetSendTargetPortalProperties, initiator + "/Discovery/SendTargetPortal1"),
        makeRead("target", MAL_GetTargetProperties, target, {}, {"TargetAlias"}),
        makeRead("session", MAL_GetSessionProperties, target + "/Session0", {"Persistent"},
                 {"SessionDirection", "SessionTargetAlias", "CmdPdus", "RspPdus", "CxnTimeoutErrors", "DigestErrors",
                  "RxDataOctetsHigh", "TxDataOctetsHigh"}),
        makeRead("LUN", MAL_GetLunProperties, target + "/LUN3", {"LUNSize", "BlockSize"}),
    };
};

}  // namespace

TEST_F(MalIscsiReads, FailsOnlyIfANecessaryPropertyCannotBeRead)
{
    // Call each function once without each of its properties, and once while the adapter is busy at this property. Both
    // calls must fail, except for the optional and ignored properties of the function.
    for (const Read& read : reads) {
        SCOPED_TRACE(read.name);
        for (const std::string& property : requestedProperties(read)) {
            const bool isIgnored = read.ignored.contains(property);
            const bool isOptional = isIgnored || read.optional.contains(property);

            // The service does not have the property.
            service.removeAllFaults();
            hideNameFromClients(property.c_str());
            EXPECT_EQ(read.run(), isOptional ? RM_STATUS_OK : RM_STATUS_ERROR_MAL) << "without " << property;

            // The adapter is busy when the property is read.
            service.removeAllFaults();
            makePropertyBusy(property.c_str());
            EXPECT_EQ(read.run(), isIgnored ? RM_STATUS_OK : RM_STATUS_ERROR_HBA_BUSY) << "busy at " << property;
        }
    }
}

TEST_F(MalIscsiReads, FailsWithoutTheManagementService)
{
    // `reads` contains all functions that read iSCSI settings. None of them can succeed without the service.
    setMalService(nullptr);
    for (const Read& read : reads)
        EXPECT_EQ(read.run(), RM_STATUS_ERROR_MAL) << read.name;
}
