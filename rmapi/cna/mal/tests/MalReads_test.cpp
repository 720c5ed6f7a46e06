// Tests that the records of controllers, ports and NIC functions contain all properties of the service. Also tests the
// default values for properties that cannot be read.
#include "common/HexText.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/cna/mal/MalVpd.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;
using MalReads = MalOperations;

TEST_F(MalReads, ReadsAllPropertiesOfAController)
{
    // The first value has more than its low byte, and the second is too long for its member.
    service.at(OLDER_ADAPTER).set("BandcoreOnDieTemperature", "313");
    service.at(OLDER_ADAPTER).set("PXEBIOSVersion", std::string(40, 'v'));
    auto all = createUntouchedRecord<MAL_ControllerProperties>();
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_OK);

    // Each property of the controller has been read, and no property has been read twice.
    EXPECT_EQ(unreadProperties(service.at(OLDER_ADAPTER), {"", "OEM", "FATData", "NICCIM", "NCSI"}), Names{});
    const std::vector<sim::Call> calls = service.calls();
    EXPECT_EQ(std::set(calls.begin(), calls.end()).size(), calls.size()) << "no request is sent twice";

    // The members have received these properties.
    EXPECT_STREQ(all.SerialNumber, "KZ50217001");
    EXPECT_STREQ(all.NCSIVersion, "1.0.1");
    EXPECT_EQ(all.PXEBIOSVersion, std::string(27, 'v'));
    EXPECT_EQ(all.BandcoreOnDieTemperature, 57);
    EXPECT_EQ(all.PersonalityManagementWord, 0x1Cu);
    EXPECT_EQ(all.MaxSupportedController, 16);
    EXPECT_EQ(all.FATDataValid, MAL_ENABLED);

    EXPECT_TRUE(MAL_isControllerAlive(tag(OLDER_ADAPTER)));
    EXPECT_FALSE(MAL_isControllerAlive(tag(DEAD_ADAPTER)));
}

TEST_F(MalReads, UnreadablePropertiesOfAControllerHaveDefaultValues)
{
    // If a property cannot be read, empty texts of the same list become "Not Available" too.
    service.at(OLDER_ADAPTER).set("Description", "");
    service.at(OLDER_ADAPTER).set("IPLFileName", "");
    hideName("BIOSVersion");
    hideName("OEM");
    MAL_ControllerProperties all{};
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_OK);
    EXPECT_STREQ(all.BIOSVersion, "Not Available");
    EXPECT_STREQ(all.Description, "Not Available");  // in the same list as BIOSVersion
    EXPECT_STREQ(all.IPLFileName, "");               // in another list
    EXPECT_STREQ(all.Manufacturer, "Dovove");

    // A busy adapter is reported, whichever property is read.
    for (const char* name : {"ModelNumber", "BandcoreOnDieTemperature", "FFVName", "PersonalityManagementWord",
                             "OEMSerialNumber", "FATDataValid", "MaxSupportedController", "NCSIVersion"}) {
        service.removeAllFaults();
        failAsBusy(name);
        EXPECT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_ERROR_HBA_BUSY) << name;
    }

    // Without the service, all members have default values.
    setMalService(nullptr);
    all = createUntouchedRecord<MAL_ControllerProperties>();
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_OK);
    for (const char* text :
         {all.Manufacturer, all.PXEBIOSVersion, all.PCIExpressBusWidth, all.FFVName, all.NCSIVersion})
        EXPECT_STREQ(text, "Not Available");
    EXPECT_EQ(all.BandcoreOnDieTemperature | all.FATDataValid | all.MaxSupportedController | all.ControllerType[0], 0);
    EXPECT_TRUE(MAL_isControllerAlive(tag(DEAD_ADAPTER)));
}

TEST_F(MalReads, ReadingTheFirstEntryRefreshesTheEventLog)
{
    MAL_EventLogEntry entry{};
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 0, &entry), RM_STATUS_OK);
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 1, &entry), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(service.at(OLDER_ADAPTER), {"EventLog/EventLogEntry1"}), Names{});
    EXPECT_EQ(service.takeChanges(), "RefreshEventLog()");
    EXPECT_EQ(entry.TimeStamp, 1700000460);
    EXPECT_STREQ(entry.Severity, "Warning");

    // After the log has been cleared, it has no first entry.
    EXPECT_EQ(MAL_ClearEventLog(tag(OLDER_ADAPTER)), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "RefreshEventLog() ClearEventLog()");
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 0, &entry), RM_STATUS_ERROR_MAL);
}

TEST_F(MalReads, ReadsAllPropertiesOfANicFunction)
{
    auto all = createUntouchedRecord<MAL_NicPhysicalProperties>();
    ASSERT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), RM_STATUS_OK);

    // Each property of the function has been read. The members have received these properties.
    EXPECT_EQ(unreadProperties(service.at(NIC), {"", "PCI", "Driver", "vNIC", "CIM", "NetworkBootConfiguration"}),
              Names{});
    EXPECT_STREQ(all.IfName, "backup-network0");
    EXPECT_EQ(malMacText(all.FactoryDefaultMACAddress), "02-d0-f0-5f-00-14");
    EXPECT_EQ(malMacText(all.boot.VolatileMACAddress), "06-cc-00-00-00-01");
    EXPECT_EQ(malIpv4Text(all.cim.IPv4Address), "192.168.14.5");
    EXPECT_EQ(malIpv6Text(all.cim.IPv6Gateway.bytes), "fd10:0000:0000:0000:0000:0000:0000:0001");
    EXPECT_EQ(all.pci.BusNumber, 0x21u);
    EXPECT_EQ(all.vnic.MaxBandwidth, 400);
    EXPECT_EQ(all.boot.VLANId, 17);
    EXPECT_EQ(all.MaxMTUSize, 9000);

    // The PCI configuration space is complete, also at the border between two blocks of 64 bytes.
    EXPECT_EQ(hexText(all.pciConfig, 5) + hexText(all.pciConfig + 63, 2) + hexText(all.pciConfig + 255, 1),
              "1ffd1007043f40ff");

    // Discovery only needs the function's own properties, and the PCI properties.
    ASSERT_EQ(MAL_GetNicPhysicalPropertiesForDiscovery(tag(SRIOV_NIC), &all), RM_STATUS_OK);
    EXPECT_EQ(malMacText(all.MACAddress) + malMacText(all.PermanentMACAddress), "06-aa-00-00-00-2102-d0-f0-53-00-21");
    EXPECT_EQ(all.SRIOVState, MAL_ENABLED);
    EXPECT_EQ(all.pci.DeviceID, 0x720u);
}

TEST_F(MalReads, UnreadablePropertiesOfANicFunctionHaveDefaultValues)
{
    // Some properties are missing, and one cannot be read because the adapter is busy.
    for (const char* name : {"PermanentMACAddress", "FactoryDefaultMACAddress", "VLANPriority", "vNICName", "GateWay"})
        hideName(name);
    failAsBusy("IfName");
    MAL_NicPhysicalProperties all{};
    ASSERT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), RM_STATUS_OK);
    EXPECT_STREQ(all.LogicalLinkStatus, "n/a");
    EXPECT_EQ(malMacText(all.PermanentMACAddress), "02-d0-f0-51-00-14") << "must be the current address";
    EXPECT_EQ(malMacText(all.FactoryDefaultMACAddress), "ff-ff-ff-ff-ff-ff");
    EXPECT_EQ(all.boot.VLANId, -1);
    EXPECT_EQ(all.vnic.vNICEnabled, MAL_DISABLED);
    EXPECT_STREQ(all.cim.IPv6Address.text, "");

    // Without the service, all members have default values, except the PCI properties.
    setMalService(nullptr);
    all = createUntouchedRecord<MAL_NicPhysicalProperties>();
    EXPECT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), RM_STATUS_OK);
    EXPECT_EQ(MAL_GetNicPhysicalPropertiesForDiscovery(tag(NIC), &all), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_GetGroup_NetworkBootConfiguration(tag(NIC), &all.boot), RM_STATUS_ERROR_MAL);
    EXPECT_EQ((std::array{all.SRIOVState, all.boot.NetworkBootState, all.boot.VLANPriority, all.vnic.MaxBandwidth}),
              (std::array{int32_t{MAL_STATE_UNKNOWN}, int32_t{MAL_STATE_UNKNOWN}, -1, 0}));
    EXPECT_EQ(malMacText(all.boot.VolatileMACAddress), "ff-ff-ff-ff-ff-ff");
    EXPECT_STREQ(all.boot.NetworkBootMethod, "");
    EXPECT_EQ(all.pci.VendorID, uint32_t{UNTOUCHED});
    char link[MAL_TEXT_SIZE];
    EXPECT_EQ(MAL_GetLogicalLinkStatus(tag(NIC), link), RM_STATUS_ERROR_MAL);
    EXPECT_STREQ(link, "n/a");
}

TEST_F(MalReads, AcceptsBlocksOfConfigurationSpaceWithAWrongLength)
{
    // This action returns 2 bytes for the block at offset 64, and 70 bytes for the others. Blocks should have 64 bytes.
    static const service::Action dumpWithWrongLengths(
        "PCI", "DumpOddly", {"Offset", "Length"}, [](service::Node&, const service::Slots& slots) {
            return service::CallResult(0,
                                       slots[0] == "64" ? "a1 a2" : hexText(std::string(70, '\x0b').data(), 70, " "));
        });
    auto bytes = createUntouchedRecord<std::array<uint8_t, MAL_PCI_CONFIG_BYTES>>();
    EXPECT_EQ(MAL_Dump_PciConfigRegion(tag(NIC), "DumpOddly", bytes.data()), RM_STATUS_OK);

    // Missing bytes keep their value (0x55), and bytes after the end of a block are ignored.
    EXPECT_EQ(hexText(&bytes[63], 4) + hexText(&bytes[127], 2), "0ba1a255550b");

    // The text with the bytes cannot be read.
    constexpr uint32_t SERVICE_FAILURE = 5;
    service.injectFault({.verb = "status", .status = SERVICE_FAILURE});
    EXPECT_EQ(MAL_Dump_PciConfigRegion(tag(NIC), "DumpOddly", bytes.data()), SERVICE_FAILURE);
}

TEST_F(MalReads, ReadsAllPropertiesOfAPort)
{
    auto all = createUntouchedRecord<MAL_PortProperties>();
    ASSERT_EQ(MAL_GetPortPhysicalProperties(tag(SECOND_PORT), &all), RM_STATUS_OK);
    EXPECT_EQ((std::array{all.BeaconState, all.PortNumber, all.PortState, int32_t(all.PHYType)}),
              (std::array{int32_t{MAL_DISABLED}, 1, int32_t{MAL_ENABLED}, 0x14}));
    EXPECT_EQ(std::string(all.PhysicalLinkStatus) + all.PortName + all.InterfaceType + all.FCoELinkSpeed + all.FCoEWWPN,
              "Up1SFP_PLUS_10GB_TYPEN/A00:00:00:00:00:00:00:00");
    EXPECT_EQ(all.pageA0[63], 0xA001003Fu);
    EXPECT_EQ(all.pageA2[0], 0xA2010000u);

    // The state of a port, as the service reports it and as the library returns it.
    constexpr int32_t UNCHANGED_STATE = 9;
    const struct {
        const char* text;
        RM_STATUS status;
        int32_t state;
    } cases[] = {
        {"DISABLED", RM_STATUS_OK, MAL_DISABLED},           {"Enabled", RM_STATUS_OK, MAL_ENABLED},
        {"not supported", RM_STATUS_OK, MAL_STATE_UNKNOWN}, {"", RM_STATUS_OK, MAL_STATE_UNKNOWN},
        {"Testing", RM_STATUS_ERROR_MAL, UNCHANGED_STATE},
    };
    char link[MAL_TEXT_SIZE];
    for (const auto& row : cases) {
        service.at(PORT).set("PortState", row.text);
        int32_t state = UNCHANGED_STATE;
        EXPECT_EQ(MAL_GetPhysicalLinkStatus(tag(PORT), link, &state), row.status) << row.text;
        EXPECT_EQ(state, row.state) << row.text;
    }
    EXPECT_STREQ(link, "Up");

    // Without the service, only the first function succeeds.
    setMalService(nullptr);
    EXPECT_EQ(MAL_GetGroup_PortDiscoveryAndConfiguration(tag(PORT), &all), RM_STATUS_OK);
    EXPECT_EQ(all.BeaconState, MAL_STATE_UNKNOWN);
    EXPECT_EQ(MAL_GetPortPhysicalProperties(tag(PORT), &all), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_GetPhysicalLinkStatus(tag(PORT), link, &all.PortState), RM_STATUS_ERROR_MAL);
}

TEST_F(MalReads, ReadsProductData)
{
    std::vector<uint8_t> data(4096);
    // Returns the status and the new value of `length`.
    const auto read = [&](auto reader, const char* node, uint32_t length) {
        const RM_STATUS status = reader(tag(node), data.data(), &length);
        return std::pair(status, length);
    };

    // The service is not called if the buffer is smaller than the minimum.
    EXPECT_EQ(read(MAL_GetVPD, NIC, 1023), std::pair(RM_STATUS_ERROR_MORE_DATA, 1023u));
    EXPECT_EQ(read(MAL_GetFRUVPD, NEWEST_ADAPTER, 1535), std::pair(RM_STATUS_ERROR_MORE_DATA, 1535u));
    EXPECT_TRUE(service.calls().empty());
    EXPECT_EQ(read(MAL_GetFRUVPD, OLDER_ADAPTER, 1536).first, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The data contains this text, ends with this byte, and consists of all properties of the node `group`.
    for (const auto& [reader, node, group, text, lastByte] :
         {std::tuple{&MAL_GetVPD, NIC, "VPD", "SN\x0aKZ5021700", 0x78},
          {&MAL_GetFRUVPD, NEWEST_ADAPTER, "FRUVPD", "11.4.204.20", 0}}) {
        const auto [status, length] = read(reader, node, 4096);
        ASSERT_EQ(status, RM_STATUS_OK);
        EXPECT_THAT(std::string(data.begin(), data.begin() + length), testing::HasSubstr(text));
        EXPECT_EQ(data[length - 1], lastByte);
        EXPECT_EQ(unreadProperties(service.at(node), {group}), Names{});
    }

    // Each of the 9 properties has 255 digits, so 128 bytes. The last digit is a byte of its own. 8 properties fit.
    for (int i = 0; i < 9; ++i)
        service.at(NIC).set("VPD/VPDData" + std::to_string(i), std::string(255, 'a'));
    EXPECT_EQ(read(MAL_GetVPD, NIC, 1100), std::pair(RM_STATUS_ERROR_MORE_DATA, 1024u));
    EXPECT_EQ(hexText(&data[126], 3), "aa0aaa");
}

TEST_F(MalReads, ReadsVirtualFunctionsByTheirAddresses)
{
    constexpr HBA_NAME UNKNOWN_ADDRESS = {{6, 0xBB, 0, 0, 0, 3}}, FIRST_ADDRESS = {{6, 0xBB, 0, 0, 0, 1}},
                       LAST_ADDRESS = {{6, 0xBB, 0, 0, 0, 5}};

    // The first call fails because the list is too small, and stores the required number of entries.
    uint32_t memory[1 + 5] = {2};  // the count, and space for three addresses
    auto* list = reinterpret_cast<MalSriovVfList*>(memory);
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 3u);
    EXPECT_EQ(malMacText(list->entries[2].bytes), "06-bb-00-00-00-05");

    auto function = createUntouchedRecord<MalVfProperties>();
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), UNKNOWN_ADDRESS, &function),
              RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION);

    // If the service cannot find one of the functions, the list fails, but another function can still be read.
    hideName("NICLogicalHBA2");
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(list->count, 0u);
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), LAST_ADDRESS, &function), RM_STATUS_OK);
    EXPECT_EQ(function.VLANID, 305);
    EXPECT_EQ(function.TxRate, 10000u);
    EXPECT_EQ(function.firstIndicator | function.secondIndicator | function.thirdIndicator, 0);

    // Properties that cannot be read have default values.
    hideName("LinkStatus");
    hideName("TxRate");
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), FIRST_ADDRESS, &function), RM_STATUS_ERROR_MAL);
    EXPECT_STREQ(function.LinkStatus, "Unknown");
    EXPECT_EQ(function.VLANID, -1);

    // An address that cannot be read is not the address 0.
    hideName("MACAddress");
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), {}, &function), RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION);
}
