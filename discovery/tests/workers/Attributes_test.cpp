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
    // The host reports the attributes that WorkerTest.h defines, such as MAKER and VPD_MODEL, and the attributes below.
    // The entry `port` contains data of an earlier reading, which must not remain.
    constexpr uint32_t EXTENDED_SUPPORT = 2;
    HBA_info_v4& info = port.GetHbaInfo();
    info.adapterType = ADAPTER_TYPE_LOCAL;
    copyText(info.modelDescription, "of an earlier reading");
    api.attributes[FunctionType] = uint32_t(FUNCTION_TYPE_FC_ZEVUDE);
    api.attributes[AdapterIdString] = "slot 4";
    api.attributes[ExtendedAttrSupport] = EXTENDED_SUPPORT;
    api.attributes[DiscoveryInVirtualMachine] = 1u;
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetKey(), PORT);
    EXPECT_EQ(port.GetHostName(), "alpha");
    EXPECT_STREQ(info.manufacturer, MAKER);
    EXPECT_STREQ(info.modelDescription, VPD_MODEL);
    EXPECT_STREQ(info.serialNumber, "SN1");
    EXPECT_STREQ(info.vpdPortNumber, "2");
    EXPECT_STREQ(info.adapterId, "slot 4");
    EXPECT_EQ(info.adapterType, FAMILY);
    EXPECT_EQ(info.fabricName, FABRIC_NAME);
    EXPECT_EQ(info.wwnn, NODE_NAME);
    EXPECT_EQ(info.pciFunction, PCI_FUNCTION);
    EXPECT_EQ(info.pciBus, PCI_BUS);
    EXPECT_EQ(info.physicalPort, 0) << "only converged functions have a physical port number";
    // Each of the four attributes that were set above causes one flag. FUNCTION_TYPE_FC_ZEVUDE causes the first flag.
    constexpr uint32_t EXPECTED_FLAGS =
        FUNCTION_FC_SLI4_G7 | FUNCTION_HAS_ADAPTER_ID | FUNCTION_IN_VIRTUAL_MACHINE | FUNCTION_EXTENDED_ATTRIBUTES;
    EXPECT_EQ(info.functionFlags, EXPECTED_FLAGS);
    EXPECT_EQ(port.GetSpecialFeatures(), EXPECTED_FLAGS);
    EXPECT_EQ(port.GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));

    // The host does not report the optional attributes, such as VpdModelName. So the model comes from the attribute
    // Model.
    constexpr uint16_t UNKNOWN_LOCATION = 0xFFFF;
    for (const uint16_t optional : {PciFunctionNumber, PciBusNumber, AdapterIdString, FabricName, NodeWWN,
                                    VpdPortNumber, VpdModelName, PortState, FunctionType})
        api.attributes.erase(optional);
    api.attributes[TargetMode] = 1u;  // adds a flag to the adapter type
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(info.pciFunction, UNKNOWN_LOCATION);
    EXPECT_EQ(info.pciBus, UNKNOWN_LOCATION);
    EXPECT_EQ(info.fabricName, HBA_NAME{});
    EXPECT_STREQ(info.modelDescription, OTHER_MODEL);
    EXPECT_EQ(info.adapterType, FAMILY | ADAPTER_TYPE_TARGET_MODE);
    EXPECT_EQ(port.GetLinkStatus(), 0u);

    // Without any attribute for the model, the library derives the text from the adapter type.
    api.attributes.erase(Model);
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_STREQ(info.modelDescription, "model for the adapter type");
}

TEST_F(WorkerTest, RecognizesTheTypeOfAFunction)
{
    // Functions of converged adapters also report the state of their physical port, in the second byte. Discovery
    // prefers the model in VPD_MODEL for Fibre Channel functions, and uses OTHER_MODEL for network functions.
    constexpr uint32_t ONLINE = HBA_PORTSTATE_ONLINE, PHYSICAL_STATE = 6;
    constexpr uint32_t BOTH_STATES = PHYSICAL_STATE << 8 | ONLINE;
    constexpr uint32_t UNDEFINED_TYPES[] = {5, 8};  // these numbers have no meaning, so they set no flag
    constexpr bool FIBRE_CHANNEL = false, NETWORK = true;
    const HBA_NAME macAddress = wwn(0, 2);
    const struct {
        uint32_t type, expectedFlags, expectedLink;
        bool isNetworkFunction;  // NETWORK functions have a MAC address in place of a node name
    } rows[] = {
        {FUNCTION_TYPE_FC, 0, ONLINE, FIBRE_CHANNEL},
        {FUNCTION_TYPE_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI, BOTH_STATES, NETWORK},
        {FUNCTION_TYPE_FCOE, FUNCTION_CNA | FUNCTION_FCOE, BOTH_STATES, FIBRE_CHANNEL},
        {FUNCTION_TYPE_NIC, FUNCTION_CNA | FUNCTION_NIC, BOTH_STATES, NETWORK},
        {FUNCTION_TYPE_FC_SLI4, FUNCTION_FC_SLI4, ONLINE, FIBRE_CHANNEL},
        {UNDEFINED_TYPES[0], 0, ONLINE, FIBRE_CHANNEL},
        {FUNCTION_TYPE_ROCE, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, BOTH_STATES, NETWORK},
        {FUNCTION_TYPE_FC_ZEVUDE, FUNCTION_FC_SLI4_G7, ONLINE, FIBRE_CHANNEL},
        {UNDEFINED_TYPES[1], 0, ONLINE, FIBRE_CHANNEL},
    };
    api.attributes[MacAddress] = macAddress;
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "function type " << row.type);
        api.attributes[FunctionType] = row.type;
        ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
        const HBA_info_v4& info = port.GetHbaInfo();
        EXPECT_EQ(info.functionFlags, row.expectedFlags);
        EXPECT_EQ(port.GetLinkStatus(), row.expectedLink);
        EXPECT_EQ(info.wwnn, row.isNetworkFunction ? macAddress : NODE_NAME);
        EXPECT_STREQ(info.modelDescription, row.isNetworkFunction ? OTHER_MODEL : VPD_MODEL);
        EXPECT_EQ(info.physicalPort, row.expectedFlags & FUNCTION_CNA ? PHYSICAL_PORT : 0);
    }

    // Of the PCI functions in `rows`, only the iSCSI function has initiator names.
    EXPECT_EQ(api.countCalls("iSCSI_GetInitiatorProperties"), 1);
    EXPECT_STREQ(port.GetISCSINames().GetInitiatorName(), "iqn.initiator");
    EXPECT_STREQ(port.GetISCSINames().GetDefaultName(), "iqn.default");
    EXPECT_STREQ(port.GetISCSINames().GetAlias(), "alias");

    // An iSCSI function must have names. If several attributes are missing, the first one decides the result.
    api.attributes[FunctionType] = uint32_t(FUNCTION_TYPE_ISCSI);
    api.callStatuses["iSCSI_GetInitiatorProperties"] = {NOT_SUPPORTED};
    EXPECT_EQ(readPortAttributes(), NO_ISCSI_NAMES);
    api.attributes.erase(HostName);
    EXPECT_EQ(readPortAttributes(), NO_HOST_NAME);
}

TEST_F(WorkerTest, ReportsMissingAttributes)
{
    // Each row removes attributes, or sets an invalid value. If several attributes are missing, the first one decides
    // the result.
    const struct {
        const char* situation;
        std::map<uint16_t, Api::Value> changedAttributes;
        std::vector<uint16_t> removedAttributes;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.situation = "no host name and no serial number",
         .changedAttributes = {},
         .removedAttributes = {HostName, SerialNumber},
         .expectedStatus = NO_HOST_NAME},
        {.situation = "empty host name",
         .changedAttributes = {{HostName, ""}},
         .removedAttributes = {},
         .expectedStatus = NO_HOST_NAME},
        {.situation = "no manufacturer",
         .changedAttributes = {},
         .removedAttributes = {Manufacturer},
         .expectedStatus = NO_MANUFACTURER},
        {.situation = "no family code",
         .changedAttributes = {},
         .removedAttributes = {FamilyCode},
         .expectedStatus = NO_MODEL_ID},
        {.situation = "family code 0",
         .changedAttributes = {{FamilyCode, 0u}},
         .removedAttributes = {},
         .expectedStatus = MODEL_ID_ZERO},
        {.situation = "no serial number",
         .changedAttributes = {},
         .removedAttributes = {SerialNumber},
         .expectedStatus = NO_SERIAL_NUMBER},
        {.situation = "no serial number of an FCoE port",
         .changedAttributes = {{FunctionType, uint32_t(FUNCTION_TYPE_FCOE)}},
         .removedAttributes = {SerialNumber},
         .expectedStatus = RM_STATUS_OK},
    };
    const auto completeAttributes = api.attributes;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        api.attributes = row.changedAttributes;
        api.attributes.insert(completeAttributes.begin(), completeAttributes.end());  // keeps the changed ones
        for (const uint16_t tag : row.removedAttributes)
            api.attributes.erase(tag);
        EXPECT_EQ(readPortAttributes(), row.expectedStatus);
        EXPECT_EQ(port.GetHbaInfo().pciBus, PCI_BUS) << "the other attributes must be read, too";
    }

    // For hosts with a CIM server, the model can be unknown.
    constexpr uint32_t UNKNOWN_MODEL = 0xFF00;
    api.attributes = completeAttributes;
    api.attributes[FamilyCode] = 0u;
    port = CHbaEntry(PORT);
    port.SetProxyAddress({HOST_CIM});
    EXPECT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().adapterType, UNKNOWN_MODEL);
}

TEST_F(WorkerTest, SetsFlagsOfSpecialModels)
{
    // Adapters of these families have an FCoE chip.
    for (const uint32_t family : {0xFE05u, 0xFED5u}) {
        api.attributes[FamilyCode] = family;
        ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
        EXPECT_EQ(port.GetHbaInfo().functionFlags, uint32_t(FUNCTION_FCOE_CHIP)) << "family " << family;
    }

    // Models for one server manufacturer are recognized by their subsystem ids.
    constexpr uint32_t DEVICE_IDS_OF_VARIANTS[] = OEM_VARIANTS;
    api.attributes[FamilyCode] = uint32_t(FAMILY);
    api.attributes[SubsystemVendorId] = uint32_t(OEM_VARIANT_VENDOR);
    api.attributes[SubsystemDeviceId] = DEVICE_IDS_OF_VARIANTS[1];  // any of these ids
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().functionFlags, uint32_t(FUNCTION_OEM_VARIANT));

    // The same device id of another vendor has no meaning.
    api.attributes[SubsystemVendorId] = uint32_t(RIZ_PCI_VENDOR_ID);
    ASSERT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0u);
}

TEST_F(WorkerTest, ReadsAdapterAttributesFromOlderHosts)
{
    // Older hosts report only the attributes of the adapter. There, the tag of DiscoveryInVirtualMachine means
    // FCUniversalBIOSVersion, and must not set the flag FUNCTION_IN_VIRTUAL_MACHINE.
    api.callStatuses["GetDiscoveryAttributes"] = {NOT_SUPPORTED};
    api.adapterAttributes = api.attributes;
    api.adapterAttributes[HostName] = "older";
    api.adapterAttributes[FCUniversalBIOSVersion] = "12.8";
    EXPECT_EQ(readPortAttributes(), RM_STATUS_OK);
    EXPECT_EQ(port.GetHostName(), "older");
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0u);
    EXPECT_EQ(port.GetLinkStatus(), 0u);

    // If reading fails, `port` must also lose its old attributes.
    api.callStatuses["GetHBAAttributes"] = {BUSY};
    EXPECT_EQ(readPortAttributes(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(port.GetHostName(), "");
}

TEST_F(WorkerTest, ReadsAttributesOfOverheatedAdapter)
{
    // The function must report the overheating, although the serial number is also missing.
    api.callStatuses["GetDiscoveryAttributes"] = {OVERHEATED};
    api.attributes.erase(SerialNumber);
    EXPECT_EQ(readPortAttributes(), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(port.GetHostName(), "alpha");
    EXPECT_EQ(port.GetHbaInfo().pciBus, PCI_BUS);
    EXPECT_EQ(port.GetLinkStatus(), LINK_STATUS_OVERHEATED);
}
