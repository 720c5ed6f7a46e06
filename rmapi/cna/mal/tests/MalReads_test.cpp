// Whole records of controllers, ports and NIC functions; and what they hold when the service tells less.
#include "common/HexText.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/cna/mal/MalVpd.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;
using MalReads = MalOperations;

TEST_F(MalReads, AController)
{
    service.at(OLDER_ADAPTER).set("BandcoreOnDieTemperature", "313");
    service.at(OLDER_ADAPTER).set("PXEBIOSVersion", std::string(40, 'v'));
    auto all = untouchedRecord<MAL_ControllerProperties>();
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), 0u);
    EXPECT_EQ(unreadProperties(service.at(OLDER_ADAPTER), {"", "OEM", "FATData", "NICCIM", "NCSI"}), Names{});
    const std::vector<sim::Call> calls = service.calls();
    EXPECT_EQ(std::set(calls.begin(), calls.end()).size(), calls.size()) << "nothing is asked twice";
    EXPECT_STREQ(all.SerialNumber, "KZ50217001");
    EXPECT_STREQ(all.NCSIVersion, "1.0.1");
    EXPECT_EQ(all.PXEBIOSVersion, std::string(27, 'v'));
    EXPECT_EQ(all.BandcoreOnDieTemperature, 57);
    EXPECT_EQ(all.PersonalityManagementWord, 0x1Cu);
    EXPECT_EQ(all.MaxSupportedController, 16);
    EXPECT_EQ(all.FATDataValid, 1);

    EXPECT_TRUE(MAL_isControllerAlive(tag(OLDER_ADAPTER)));
    EXPECT_FALSE(MAL_isControllerAlive(tag(DEAD_ADAPTER)));
}

TEST_F(MalReads, AControllerThatTellsLess)
{
    service.at(OLDER_ADAPTER).set("Description", "");
    service.at(OLDER_ADAPTER).set("IPLFileName", "");
    hideName("BIOSVersion");
    hideName("OEM");
    MAL_ControllerProperties all{};
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), 0u);
    EXPECT_STREQ(all.BIOSVersion, "Not Available");
    EXPECT_STREQ(all.Description, "Not Available");  // of the same list
    EXPECT_STREQ(all.IPLFileName, "");
    EXPECT_STREQ(all.Manufacturer, "Dovove");

    for (const char* name : {"ModelNumber", "BandcoreOnDieTemperature", "FFVName", "PersonalityManagementWord",
                             "OEMSerialNumber", "FATDataValid", "MaxSupportedController", "NCSIVersion"}) {
        service.removeAllFaults();
        failAsBusy(name);
        EXPECT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), 64u) << name;
    }

    setMalService(nullptr);
    all = untouchedRecord<MAL_ControllerProperties>();
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), 0u);
    for (const char* text :
         {all.Manufacturer, all.PXEBIOSVersion, all.PCIExpressBusWidth, all.FFVName, all.NCSIVersion})
        EXPECT_STREQ(text, "Not Available");
    EXPECT_EQ(all.BandcoreOnDieTemperature | all.FATDataValid | all.MaxSupportedController | all.ControllerType[0], 0);
    EXPECT_TRUE(MAL_isControllerAlive(tag(DEAD_ADAPTER)));
}

TEST_F(MalReads, TheEventLogIsRefreshedWithItsFirstEntry)
{
    MAL_EventLogEntry entry{};
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 0, &entry), 0u);
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 1, &entry), 0u);
    EXPECT_EQ(unreadProperties(service.at(OLDER_ADAPTER), {"EventLog/EventLogEntry1"}), Names{});
    EXPECT_EQ(service.takeChanges(), "RefreshEventLog()");
    EXPECT_EQ(entry.TimeStamp, 1700000460);
    EXPECT_STREQ(entry.Severity, "Warning");

    EXPECT_EQ(MAL_ClearEventLog(tag(OLDER_ADAPTER)), 0u);
    EXPECT_EQ(service.takeChanges(), "RefreshEventLog() ClearEventLog()");
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 0, &entry), 114u);
}

TEST_F(MalReads, ANicFunction)
{
    auto all = untouchedRecord<MAL_NicPhysicalProperties>();
    ASSERT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), 0u);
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
    EXPECT_EQ(hexText(all.pciConfig, 5) + hexText(all.pciConfig + 63, 2) + hexText(all.pciConfig + 255, 1),
              "1ffd1007043f40ff");

    ASSERT_EQ(MAL_GetNicPhysicalPropertiesForDiscovery(tag(SRIOV_NIC), &all), 0u);
    EXPECT_EQ(malMacText(all.MACAddress) + malMacText(all.PermanentMACAddress), "06-aa-00-00-00-2102-d0-f0-53-00-21");
    EXPECT_EQ(all.SRIOVState, 1);
    EXPECT_EQ(all.pci.DeviceID, 0x720u);
}

TEST_F(MalReads, ANicFunctionThatTellsLess)
{
    for (const char* name : {"PermanentMACAddress", "FactoryDefaultMACAddress", "VLANPriority", "vNICName", "GateWay"})
        hideName(name);
    failAsBusy("IfName");
    MAL_NicPhysicalProperties all{};
    ASSERT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), 0u);
    EXPECT_STREQ(all.LogicalLinkStatus, "n/a");
    EXPECT_EQ(malMacText(all.PermanentMACAddress), "02-d0-f0-51-00-14");
    EXPECT_EQ(malMacText(all.FactoryDefaultMACAddress), "ff-ff-ff-ff-ff-ff");
    EXPECT_EQ(all.boot.VLANId, -1);
    EXPECT_EQ(all.vnic.vNICEnabled, 0);
    EXPECT_STREQ(all.cim.IPv6Address.text, "");

    setMalService(nullptr);
    all = untouchedRecord<MAL_NicPhysicalProperties>();
    EXPECT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), 0u);
    EXPECT_EQ(MAL_GetNicPhysicalPropertiesForDiscovery(tag(NIC), &all), 114u);
    EXPECT_EQ(MAL_GetGroup_NetworkBootConfiguration(tag(NIC), &all.boot), 114u);
    EXPECT_EQ((std::array{all.SRIOVState, all.boot.NetworkBootState, all.boot.VLANPriority, all.vnic.MaxBandwidth}),
              (std::array{2, 2, -1, 0}));
    EXPECT_EQ(malMacText(all.boot.VolatileMACAddress), "ff-ff-ff-ff-ff-ff");
    EXPECT_STREQ(all.boot.NetworkBootMethod, "");
    EXPECT_EQ(all.pci.VendorID, uint32_t{UNTOUCHED});
    char link[MAL_TEXT_SIZE];
    EXPECT_EQ(MAL_GetLogicalLinkStatus(tag(NIC), link), 114u);
    EXPECT_STREQ(link, "n/a");
}

TEST_F(MalReads, DumpsThatAreShortOrTooLong)
{
    static const service::Action odd(
        "PCI", "DumpOddly", {"Offset", "Length"}, [](service::Node&, const service::Slots& slots) {
            return service::CallResult(0,
                                       slots[0] == "64" ? "a1 a2" : hexText(std::string(70, '\x0b').data(), 70, " "));
        });
    auto bytes = untouchedRecord<std::array<uint8_t, MAL_PCI_CONFIG_BYTES>>();
    EXPECT_EQ(MAL_Dump_PciConfigRegion(tag(NIC), "DumpOddly", bytes.data()), 0u);
    EXPECT_EQ(hexText(&bytes[63], 4) + hexText(&bytes[127], 2), "0ba1a255550b");

    service.injectFault({.verb = "status", .status = 5});
    EXPECT_EQ(MAL_Dump_PciConfigRegion(tag(NIC), "DumpOddly", bytes.data()), 5u);
}

TEST_F(MalReads, APort)
{
    auto all = untouchedRecord<MAL_PortProperties>();
    ASSERT_EQ(MAL_GetPortPhysicalProperties(tag(SECOND_PORT), &all), 0u);
    EXPECT_EQ((std::array{all.BeaconState, all.PortNumber, all.PortState, int32_t(all.PHYType)}),
              (std::array{0, 1, 1, 0x14}));
    EXPECT_EQ(std::string(all.PhysicalLinkStatus) + all.PortName + all.InterfaceType + all.FCoELinkSpeed + all.FCoEWWPN,
              "Up1SFP_PLUS_10GB_TYPEN/A00:00:00:00:00:00:00:00");
    EXPECT_EQ(all.pageA0[63], 0xA001003Fu);
    EXPECT_EQ(all.pageA2[0], 0xA2010000u);

    char link[MAL_TEXT_SIZE];
    for (const auto& [word, status, expected] : {std::tuple{"DISABLED", 0u, 0},
                                                 {"Enabled", 0u, 1},
                                                 {"not supported", 0u, 2},
                                                 {"", 0u, 2},
                                                 {"Testing", 114u, 9}}) {
        service.at(PORT).set("PortState", word);
        int32_t state = 9;
        EXPECT_EQ(MAL_GetPhysicalLinkStatus(tag(PORT), link, &state), status) << word;
        EXPECT_EQ(state, expected) << word;
    }
    EXPECT_STREQ(link, "Up");

    setMalService(nullptr);
    EXPECT_EQ(MAL_GetGroup_PortDiscoveryAndConfiguration(tag(PORT), &all), 0u);
    EXPECT_EQ(all.BeaconState, 2);
    EXPECT_EQ(MAL_GetPortPhysicalProperties(tag(PORT), &all), 114u);
    EXPECT_EQ(MAL_GetPhysicalLinkStatus(tag(PORT), link, &all.PortState), 114u);
}

TEST_F(MalReads, ProductData)
{
    std::vector<uint8_t> data(4096);
    const auto read = [&](auto reader, const char* node, uint32_t length) {
        const RM_STATUS status = reader(tag(node), data.data(), &length);
        return std::pair(status, length);
    };
    EXPECT_EQ(read(MAL_GetVPD, NIC, 1023), std::pair(7u, 1023u));
    EXPECT_EQ(read(MAL_GetFRUVPD, NEWEST_ADAPTER, 1535), std::pair(7u, 1535u));
    EXPECT_TRUE(service.calls().empty());
    EXPECT_EQ(read(MAL_GetFRUVPD, OLDER_ADAPTER, 1536).first, 251u);

    for (const auto& [reader, node, group, text, last] :
         {std::tuple{&MAL_GetVPD, NIC, "VPD", "SN\x0aKZ5021700", 0x78},
          {&MAL_GetFRUVPD, NEWEST_ADAPTER, "FRUVPD", "11.4.204.20", 0}}) {
        const auto [status, length] = read(reader, node, 4096);
        ASSERT_EQ(status, 0u);
        EXPECT_THAT(std::string(data.begin(), data.begin() + length), testing::HasSubstr(text));
        EXPECT_EQ(data[length - 1], last);
        EXPECT_EQ(unreadProperties(service.at(node), {group}), Names{});
    }

    for (int i = 0; i < 9; ++i)
        service.at(NIC).set("VPD/VPDData" + std::to_string(i), std::string(255, 'a'));
    EXPECT_EQ(read(MAL_GetVPD, NIC, 1100), std::pair(7u, 1024u));
    EXPECT_EQ(hexText(&data[126], 3), "aa0aaa");
}

TEST_F(MalReads, VirtualFunctions)
{
    uint32_t block[1 + 5] = {2};  // the count, and three addresses
    auto* list = reinterpret_cast<MalSriovVfList*>(block);
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), 7u);
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), 0u);
    EXPECT_EQ(list->count, 3u);
    EXPECT_EQ(malMacText(list->entries[2].bytes), "06-bb-00-00-00-05");

    const HBA_NAME last = {{6, 0xBB, 0, 0, 0, 5}};
    auto function = untouchedRecord<MalVfProperties>();
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), {{6, 0xBB, 0, 0, 0, 3}}, &function), 260u);
    hideName("NICLogicalHBA2");
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), 114u);
    EXPECT_EQ(list->count, 0u);
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), last, &function), 0u);
    EXPECT_EQ(function.VLANID, 305);
    EXPECT_EQ(function.TxRate, 10000u);
    EXPECT_EQ(function.firstIndicator | function.secondIndicator | function.thirdIndicator, 0);

    hideName("LinkStatus");
    hideName("TxRate");
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), {{6, 0xBB, 0, 0, 0, 1}}, &function), 114u);
    EXPECT_STREQ(function.LinkStatus, "Unknown");
    EXPECT_EQ(function.VLANID, -1);
    hideName("MACAddress");
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), {}, &function), 260u);
}
