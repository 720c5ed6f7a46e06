#include "MakerIds.h"
#include "RmAttributes.h"
#include "discovery/tests/workers/WorkerTest.h"

TEST_F(WorkerTest, ReadsTheAttributesOfAnFcPort)
{
    HBA_info_v4& info = port.GetHbaInfo();
    info.adapterType = ADAPTER_TYPE_LOCAL;
    copyText(info.modelDescription, "of an earlier reading");
    api.attributes[FunctionType] = uint32_t(FUNCTION_TYPE_FC_ZEVUDE);
    api.attributes[AdapterIdString] = "slot 4";
    api.attributes[ExtendedAttrSupport] = 2u;
    api.attributes[DiscoveryInVirtualMachine] = 1u;
    ASSERT_EQ(readPortAttributes(), 0u);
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
    EXPECT_EQ(info.functionFlags, 0x1340u);
    EXPECT_EQ(port.GetSpecialFeatures(), 0x1340u);
    EXPECT_EQ(port.GetLinkStatus(), 0x02u);

    for (const uint16_t optional : {PciFunctionNumber, PciBusNumber, AdapterIdString, FabricName, NodeWWN,
                                    VpdPortNumber, VpdModelName, PortState, FunctionType})
        api.attributes.erase(optional);
    api.attributes[TargetMode] = 1u;
    ASSERT_EQ(readPortAttributes(), 0u);
    EXPECT_EQ(info.pciFunction, 0xFFFF);
    EXPECT_EQ(info.pciBus, 0xFFFF);
    EXPECT_EQ(info.fabricName, HBA_NAME{});
    EXPECT_STREQ(info.modelDescription, "the second choice");
    EXPECT_EQ(info.adapterType, 0xE300u | ADAPTER_TYPE_TARGET_MODE);
    EXPECT_EQ(port.GetLinkStatus(), 0u);
    api.attributes.erase(Model);
    ASSERT_EQ(readPortAttributes(), 0u);
    EXPECT_STREQ(info.modelDescription, "by its type");
}

TEST_F(WorkerTest, TellsTheKindsOfFunctionsApart)
{
    const struct {
        uint32_t type, flags, link;
        bool isNetworkFunction;
    } rows[] = {{0, 0, 0x02, false},     {1, 0x6, 0x602, true},    {2, 0x12, 0x602, false},
                {3, 0xA, 0x602, true},   {4, 0x80, 0x02, false},   {5, 0, 0x02, false},
                {6, 0x40A, 0x602, true}, {7, 0x1000, 0x02, false}, {8, 0, 0x02, false}};
    api.attributes[MacAddress] = name(0, 2);
    for (const auto& row : rows) {
        api.attributes[FunctionType] = row.type;
        ASSERT_EQ(readPortAttributes(), 0u) << row.type;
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

    api.attributes[FunctionType] = 1u;
    api.callStatuses["iSCSI_GetInitiatorProperties"] = {2};
    EXPECT_EQ(readPortAttributes(), 506u);
    api.attributes.erase(HostName);
    EXPECT_EQ(readPortAttributes(), 501u) << "what is missing first";
}

TEST_F(WorkerTest, NeedsWhatEveryPortHas)
{
    const struct {
        RM_STATUS status;
        std::map<uint16_t, Api::Value> changes;
        std::vector<uint16_t> missing;
    } rows[] = {
        {501, {}, {HostName, SerialNumber}}, {501, {{HostName, ""}}, {}},
        {502, {}, {Manufacturer}},           {504, {}, {FamilyCode}},
        {503, {{FamilyCode, 0u}}, {}},       {505, {}, {SerialNumber}},
    };
    const auto complete = api.attributes;
    for (const auto& row : rows) {
        api.attributes = row.changes;
        api.attributes.insert(complete.begin(), complete.end());
        for (const uint16_t tag : row.missing)
            api.attributes.erase(tag);
        EXPECT_EQ(readPortAttributes(), row.status);
        EXPECT_EQ(port.GetHbaInfo().pciBus, 7) << row.status << ": the rest is read all the same";
    }

    // Hosts that are managed through a CIM server do not always know the model.
    api.attributes = complete;
    api.attributes[FamilyCode] = 0u;
    port = CHbaEntry(PORT);
    port.SetProxyAddress({HOST_CIM});
    EXPECT_EQ(readPortAttributes(), 0u);
    EXPECT_EQ(port.GetHbaInfo().adapterType, 0xFF00u);
}

TEST_F(WorkerTest, MarksModelsOfTheirOwnKind)
{
    constexpr uint32_t VARIANTS[] = OEM_VARIANTS;
    for (const uint32_t family : {0xFE05u, 0xFED5u}) {
        api.attributes[FamilyCode] = family;
        ASSERT_EQ(readPortAttributes(), 0u);
        EXPECT_EQ(port.GetHbaInfo().functionFlags, 0x1u);
    }
    api.attributes[FamilyCode] = 0xE300u;
    api.attributes[SubsystemVendorId] = uint32_t(OEM_VARIANT_VENDOR);
    api.attributes[SubsystemDeviceId] = VARIANTS[1];
    ASSERT_EQ(readPortAttributes(), 0u);
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0x20u);
    api.attributes[SubsystemVendorId] = uint32_t(RIZ_PCI_VENDOR_ID);
    ASSERT_EQ(readPortAttributes(), 0u);
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0u);
}

TEST_F(WorkerTest, AsksOlderHostsForTheAdaptersAttributes)
{
    api.callStatuses["GetDiscoveryAttributes"] = {2};
    api.adapterAttributes = api.attributes;
    api.adapterAttributes[HostName] = "older";
    api.adapterAttributes[FCUniversalBIOSVersion] = "12.8";  // has the number that marks virtual machines elsewhere
    EXPECT_EQ(readPortAttributes(), 0u);
    EXPECT_EQ(port.GetHostName(), "older");
    EXPECT_EQ(port.GetHbaInfo().functionFlags, 0u);
    EXPECT_EQ(port.GetLinkStatus(), 0u);

    api.callStatuses["GetHBAAttributes"] = {64};
    EXPECT_EQ(readPortAttributes(), 64u);
    EXPECT_EQ(port.GetHostName(), "");
}

TEST_F(WorkerTest, ReadsAnAdapterThatStoppedBecauseItIsTooHot)
{
    api.callStatuses["GetDiscoveryAttributes"] = {231};
    api.attributes.erase(SerialNumber);
    EXPECT_EQ(readPortAttributes(), 231u);
    EXPECT_EQ(port.GetHostName(), "alpha");
    EXPECT_EQ(port.GetHbaInfo().pciBus, 7);
    EXPECT_EQ(port.GetLinkStatus(), LINK_STATUS_OVERHEATED);
}
