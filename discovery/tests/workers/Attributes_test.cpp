#include "MakerIds.h"
#include "RmAttributes.h"
#include "discovery/tests/workers/WorkerTest.h"

namespace {

// The result of GetRemotePortAttr() if an attribute is missing
enum MissingAttribute : RM_STATUS {
    NO_HOST_NAME = PORT_ATTRIBUTES_INCOMPLETE + 1,
    NO_MANUFACTURER,
    MODEL_ID_ZERO,
    NO_MODEL_ID,
    NO_SERIAL_NUMBER,
    NO_ISCSI_NAMES,
};

}  // namespace

TEST_F(WorkerTest, ReadsAttributesOfFcPort)
{
    HBA_info_v4& info = port.GetHbaInfo();
    info.adapterType = ADAPTER_TYPE_LOCAL;
    copyText(info.modelDescription, "of an earlier reading");
    api.attributes[FunctionType] = uint32_t(FUNCTION_TYPE_FC_ZEVUDE);
    api.attributes[AdapterIdString] = "slot 4";
    api.attributes[ExtendedAttrSupport] = 2u;
    api.attributes[DiscoveryInVirtualMachine] = 1u;
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetKey(), PORT);
    EXPECT_EQ(port.GetHostName(), "alpha");
    EXPECT_STREQ(info.manufacturer, MAKER);
    EXPECT_STREQ(info.modelDescription, "KZ320");
    EXPECT_STREQ(info.serialNumber, "SN1");
    EXPECT_STREQ(info.vpdPortNumber, "2");
    EXPECT_STREQ(info.adapterId, "slot 4");
    EXPECT_EQ(info.adapterType, 0xE300u);
    EXPECT_EQ(info.fabricName, name(9));
    EXPECT_EQ(info.wwnn, name(8));
    EXPECT_EQ(info.pciFunction, 3);
    EXPECT_EQ(info.pciBus, 7);
    EXPECT_EQ(info.physicalPort, 0) << "only converged functions have a physical port number";
    constexpr uint32_t EXPECTED_FLAGS =
        FUNCTION_FC_SLI4_G7 | FUNCTION_HAS_ADAPTER_ID | FUNCTION_IN_VIRTUAL_MACHINE | FUNCTION_EXTENDED_ATTRIBUTES;
    EXPECT_EQ(info.functionFlags, EXPECTED_FLAGS);
    EXPECT_EQ(port.GetSpecialFeatures(), EXPECTED_FLAGS);
    EXPECT_EQ(port.GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));

    // All these attributes are optional.
    for (const uint16_t optional : {PciFunctionNumber, PciBusNumber, AdapterIdString, FabricName, NodeWWN,
                                    VpdPortNumber, VpdModelName, PortState, FunctionType})
        api.attributes.erase(optional);
    api.attributes[TargetMode] = 1u;
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(info.pciFunction, 0xFFFF);
    EXPECT_EQ(info.pciBus, 0xFFFF);
    EXPECT_EQ(info.fabricName, HBA_NAME{});
    EXPECT_STREQ(info.modelDescription, "the second choice");
    EXPECT_EQ(info.adapterType, 0xE300u | ADAPTER_TYPE_TARGET_MODE);
    EXPECT_EQ(port.GetLinkStatus(), 0u);
    api.attributes.erase(Model);
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_STREQ(info.modelDescription, "by its type");
}

TEST_F(WorkerTest, RecognizesTheTypeOfAFunction)
{
    // Functions of converged adapters also report the state of their physical port, in the second byte.
    constexpr uint32_t ONLINE = HBA_PORTSTATE_ONLINE, BOTH_STATES = 0x602;
    const struct {
        uint32_t type, flags, link;
        bool isNetworkFunction;
    } rows[] = {
        {FUNCTION_TYPE_FC, 0, ONLINE, false},
        {FUNCTION_TYPE_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI, BOTH_STATES, true},
        {FUNCTION_TYPE_FCOE, FUNCTION_CNA | FUNCTION_FCOE, BOTH_STATES, false},
        {FUNCTION_TYPE_NIC, FUNCTION_CNA | FUNCTION_NIC, BOTH_STATES, true},
        {FUNCTION_TYPE_FC_SLI4, FUNCTION_FC_SLI4, ONLINE, false},
        {5, 0, ONLINE, false},  // not defined
        {FUNCTION_TYPE_ROCE, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, BOTH_STATES, true},
        {FUNCTION_TYPE_FC_ZEVUDE, FUNCTION_FC_SLI4_G7, ONLINE, false},
        {8, 0, ONLINE, false},  // not defined
    };
    api.attributes[MacAddress] = name(0, 2);
    for (const auto& row : rows) {
        api.attributes[FunctionType] = row.type;
        ASSERT_EQ(readPortAttributes(), RM_STATUS_OK) << row.type;
        const HBA_info_v4& info = port.GetHbaInfo();
        EXPECT_EQ(info.functionFlags, row.flags) << row.type;
        EXPECT_EQ(port.GetLinkStatus(), row.link) << row.type;
        EXPECT_EQ(info.wwnn, row.isNetworkFunction ? name(0, 2) : name(8)) << row.type;
        EXPECT_STREQ(info.modelDescription, row.isNetworkFunction ? "the second choice" : "KZ320") << row.type;
        EXPECT_EQ(info.physicalPort, row.flags & FUNCTION_CNA ? 5 : 0) << row.type;
    }
    EXPECT_EQ(api.countCalls("iSCSI_GetInitiatorProperties"), 1);
    EXPECT_STREQ(port.GetISCSINames().GetInitiatorName(), "iqn.initiator");
    EXPECT_STREQ(port.GetISCSINames().GetDefaultName(), "iqn.default");
    EXPECT_STREQ(port.GetISCSINames().GetAlias(), "alias");

    // An iSCSI function must have names. But the first missing attribute decides the result.
    api.attributes[FunctionType] = uint32_t(FUNCTION_TYPE_ISCSI);
    api.callStatuses["iSCSI_GetInitiatorProperties"] = {NOT_SUPPORTED};
    EXPECT_EQ(readPortAttributes(), NO_ISCSI_NAMES);
    api.attributes.erase(HostName);
    EXPECT_EQ(readPortAttributes(), NO_HOST_NAME);
}

TEST_F(WorkerTest, ReportsMissingAttributes)
{
    const struct {
        RM_STATUS status;
        std::map<uint16_t, Api::Value> changes;
        std::vector<uint16_t> missing;
    } rows[] = {
        {.status = NO_HOST_NAME, .changes = {}, .missing = {HostName, SerialNumber}},
        {.status = NO_HOST_NAME, .changes = {{HostName, ""}}, .missing = {}},
        {.status = NO_MANUFACTURER, .changes = {}, .missing = {Manufacturer}},
        {.status = NO_MODEL_ID, .changes = {}, .missing = {FamilyCode}},
        {.status = MODEL_ID_ZERO, .changes = {{FamilyCode, 0u}}, .missing = {}},
        {.status = NO_SERIAL_NUMBER, .changes = {}, .missing = {SerialNumber}},
    };
    const auto complete = api.attributes;
    for (const auto& row : rows) {
        api.attributes = row.changes;
        api.attributes.insert(complete.begin(), complete.end());
        for (const uint16_t tag : row.missing)
            api.attributes.erase(tag);
        EXPECT_EQ(readPortAttributes(), row.status);
        EXPECT_EQ(port.GetHbaInfo().pciBus, 7) << row.status << ": the other attributes must be read, too";
    }

    // For hosts with a CIM server, the model can be unknown.
    api.attributes = complete;
    api.attributes[FamilyCode] = 0u;
    port = CHbaEntry(PORT);
    port.SetProxyAddress({HOST_CIM});
    EXPECT_EQ(readPortAttributes(), RM_STATUS_OK);
    constexpr uint32_t UNKNOWN_MODEL = 0xFF00;
    EXPECT_EQ(port.GetHbaInfo().adapterType, UNKNOWN_MODEL);
}

TEST_F(WorkerTest, SetsFlagsOfSpecialModels)
{
    constexpr uint32_t VARIANTS[] = OEM_VARIANTS;

    // Adapters of these families have an FCoE chip.
    for (const uint32_t family : {0xFE05u, 0xFED5u}) {
        api.attributes[FamilyCode] = family;
        ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
        EXPECT_EQ(port.GetHbaInfo().functionFlags, uint32_t(FUNCTION_FCOE_CHIP));
    }

    // Models for one server manufacturer are recognized by their subsystem ids.
    api.attributes[FamilyCode] = 0xE300u;
    api.attributes[SubsystemVendorId] = uint32_t(OEM_VARIANT_VENDOR);
    api.attributes[SubsystemDeviceId] = VARIANTS[1];
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().functionFlags, uint32_t(FUNCTION_OEM_VARIANT));
    api.attributes[SubsystemVendorId] = uint32_t(RIZ_PCI_VENDOR_ID);
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0u);
}

TEST_F(WorkerTest, ReadsAdapterAttributesFromOlderHosts)
{
    api.callStatuses["GetDiscoveryAttributes"] = {NOT_SUPPORTED};
    api.adapterAttributes = api.attributes;
    api.adapterAttributes[HostName] = "older";
    api.adapterAttributes[FCUniversalBIOSVersion] = "12.8";  // has the same tag as DiscoveryInVirtualMachine
    EXPECT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHostName(), "older");
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0u);
    EXPECT_EQ(port.GetLinkStatus(), 0u);

    api.callStatuses["GetHBAAttributes"] = {BUSY};
    EXPECT_EQ(readPortAttributes(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(port.GetHostName(), "");
}

TEST_F(WorkerTest, ReadsAttributesOfOverheatedAdapter)
{
    api.callStatuses["GetDiscoveryAttributes"] = {OVERHEATED};
    api.attributes.erase(SerialNumber);
    EXPECT_EQ(readPortAttributes(), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(port.GetHostName(), "alpha");
    EXPECT_EQ(port.GetHbaInfo().pciBus, 7);
    EXPECT_EQ(port.GetLinkStatus(), LINK_STATUS_OVERHEATED);
}
