// What the reads of an iSCSI function give when the service tells less, is busy, or is not there.
#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/iscsi/MalNetwork.h"
#include "rmapi/cna/iscsi/MalTargets.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

using Properties = std::set<std::string>;

template <typename Record>
RM_STATUS into(RM_STATUS (*read)(int32_t, Record*), int32_t node)
{
    return read(node, std::make_unique<Record>().get());
}

template <typename Entry>
RM_STATUS into(RM_STATUS (*read)(int32_t, uint32_t*, Entry*), int32_t node)
{
    uint32_t count = MAL_MAX_SEND_TARGET_PORTALS;
    return read(node, &count, std::vector<Entry>(count).data());
}

class MalIscsiReads : public MalOperations {
protected:
    struct Read {
        const char* name;
        std::function<RM_STATUS()> run;
        Properties optional = {};  // it does without them
        Properties ignored = {};   // even when the adapter is busy
    };

    Read of(const char* name, auto read, const std::string& path, Properties optional = {}, Properties ignored = {})
    {
        return {name, [read, node = tag(path)] { return into(read, node); }, optional, ignored};
    }

    Properties readBy(const Read& read)
    {
        constexpr std::string_view GET = "get ";
        service.removeAllFaults();
        service.clearCalls();
        EXPECT_EQ(read.run(), 0u);
        Properties names;
        for (const sim::Call& call : service.calls())
            if (call.name.starts_with(GET))
                names.insert(call.name.substr(GET.size()));
        EXPECT_FALSE(names.empty());
        return names;
    }

    const std::string initiator = INITIATOR, target = initiator + "/Target2";
    const std::vector<Read> reads = {
        of("function", MAL_GetiSCSIPhysicalProperties, ISCSI, {"iSCSIBIOSEnable"}, {"vNICEnabled"}),
        of("initiator", MAL_GetiSCSILogicalProperties, initiator, {"Enabled"},
           {"MinBitsPerSecond", "MaxBitsPerSecond", "MaxBytesPerSecond", "MaxIosPerSecond"}),
        of("statistics", MAL_GetiSCSIStatistics, ISCSI),
        of("interface", MAL_GetiSCSINicConfigProperties, ISCSI, {"LogicalLinkStatus", "PortSpeed", "PortMaxSpeed"},
           {"MACAddress", "PermanentMACAddress"}),
        of("addresses", MAL_GetTcpIpConfig, ISCSI, {"DHCPEnabled", "VLANEnabled"}),
        of("neighbours", MAL_GetArpTable, ISCSI, {}, {"MACAddress"}),
        of("routes", MAL_GetRouteTable, ISCSI),
        of("name servers", MAL_GetiSNSProperties, initiator, {"iSNSEnabled"}),
        of("portals", MAL_GetSendTargetPortals, initiator),
        of("portal", MAL_GetSendTargetPortalProperties, initiator + "/Discovery/SendTargetPortal1"),
        of("target", MAL_GetTargetProperties, target, {}, {"TargetAlias"}),
        of("session", MAL_GetSessionProperties, target + "/Session0", {"Persistent"},
           {"SessionDirection", "SessionTargetAlias", "CmdPdus", "RspPdus", "CxnTimeoutErrors", "DigestErrors",
            "RxDataOctetsHigh", "TxDataOctetsHigh"}),
        of("LUN", MAL_GetLunProperties, target + "/LUN3", {"LUNSize", "BlockSize"}),
    };
};

}  // namespace

TEST_F(MalIscsiReads, EachPropertyIsMissingOrBusyInTurn)
{
    for (const Read& read : reads) {
        SCOPED_TRACE(read.name);
        for (const std::string& property : readBy(read)) {
            const bool isIgnored = read.ignored.contains(property);
            service.removeAllFaults();
            hideName(property.c_str());
            EXPECT_EQ(read.run(), isIgnored || read.optional.contains(property) ? 0u : 114u) << "without " << property;
            service.removeAllFaults();
            failAsBusy(property.c_str());
            EXPECT_EQ(read.run(), isIgnored ? 0u : 64u) << "busy at " << property;
        }
    }
}

TEST_F(MalIscsiReads, AllFailWithoutTheService)
{
    setMalService(nullptr);
    for (const Read& read : reads)
        EXPECT_EQ(read.run(), 114u) << read.name;
}
