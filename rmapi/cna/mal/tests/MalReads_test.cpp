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

static constexpr char NODE_ITSELF[] = "";                  // the path from a node to itself, for listUnreadProperties()
static const std::string ONLY_ONES = "ff-ff-ff-ff-ff-ff";  // the library returns this if it cannot read a MAC address

TEST_F(MalReads, ReadsAllPropertiesOfAController)
{
    // Only the low byte of the property "BandcoreOnDieTemperature" is the temperature. The text of "PXEBIOSVersion" is
    // too long for its member, so it must be cut.
    constexpr int32_t TEMPERATURE = 57, HIGH_BYTE = 0x100;
    constexpr size_t MAX_VERSION_LENGTH = 27;  // the member has 28 bytes, with the final zero
    service.at(OLDER_ADAPTER).setNumber("BandcoreOnDieTemperature", HIGH_BYTE | TEMPERATURE);
    service.at(OLDER_ADAPTER).set("PXEBIOSVersion", std::string(40, 'v'));
    auto all = createRecordFilledWith0x55<MAL_ControllerProperties>();
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_OK);

    // Each property of the controller has been read, and no property has been read twice.
    EXPECT_EQ(listUnreadProperties(service.at(OLDER_ADAPTER), {NODE_ITSELF, "OEM", "FATData", "NICCIM", "NCSI"}),
              Names{});
    const std::vector<sim::Call> calls = service.calls();
    EXPECT_EQ(std::set(calls.begin(), calls.end()).size(), calls.size()) << "a request was sent twice";

    EXPECT_STREQ(all.SerialNumber, "KZ50217001");
    EXPECT_STREQ(all.NCSIVersion, "1.0.1");
    EXPECT_EQ(all.PXEBIOSVersion, std::string(MAX_VERSION_LENGTH, 'v'));
    EXPECT_EQ(all.BandcoreOnDieTemperature, TEMPERATURE);
    EXPECT_EQ(all.PersonalityManagementWord, 0x1Cu);
    EXPECT_EQ(all.MaxSupportedController, 16);
    EXPECT_EQ(all.FATDataValid, MAL_ENABLED);

    EXPECT_TRUE(MAL_isControllerAlive(tag(OLDER_ADAPTER)));
    EXPECT_FALSE(MAL_isControllerAlive(tag(DEAD_ADAPTER)));
}

TEST_F(MalReads, UnreadablePropertiesOfAControllerHaveDefaultValues)
{
    // The library reads the texts of a controller in several groups. BIOSVersion cannot be read, so the empty texts of
    // its group also become "Not Available". In the other groups, an empty text remains empty. The missing node "OEM"
    // does not cause a failure.
    service.at(OLDER_ADAPTER).set("Description", "");
    service.at(OLDER_ADAPTER).set("IPLFileName", "");
    hideNameFromClients("BIOSVersion");
    hideNameFromClients("OEM");
    MAL_ControllerProperties all{};
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_OK);
    EXPECT_STREQ(all.BIOSVersion, "Not Available");
    EXPECT_STREQ(all.Description, "Not Available") << "an empty text in the group of BIOSVersion";
    EXPECT_STREQ(all.IPLFileName, "") << "an empty text in a group whose texts can all be read";
    EXPECT_STREQ(all.Manufacturer, "Dovove");

    // The adapter is busy when one of these properties is read. Unlike a missing property, this is a failure, because
    // the caller can read the properties again later.
    for (const char* name : {"ModelNumber", "BandcoreOnDieTemperature", "FFVName", "PersonalityManagementWord",
                             "OEMSerialNumber", "FATDataValid", "MaxSupportedController", "NCSIVersion"}) {
        service.removeAllFaults();
        makePropertyBusy(name);
        EXPECT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_ERROR_HBA_BUSY) << name;
    }

    // Without the service, all members have default values.
    setMalService(nullptr);
    all = createRecordFilledWith0x55<MAL_ControllerProperties>();
    ASSERT_EQ(MAL_GetBCProperties(tag(OLDER_ADAPTER), &all), RM_STATUS_OK);
    const std::pair<const char*, const char*> texts[] = {{"Manufacturer", all.Manufacturer},
                                                         {"PXEBIOSVersion", all.PXEBIOSVersion},
                                                         {"PCIExpressBusWidth", all.PCIExpressBusWidth},
                                                         {"FFVName", all.FFVName},
                                                         {"NCSIVersion", all.NCSIVersion}};
    for (const auto& [member, text] : texts)
        EXPECT_STREQ(text, "Not Available") << member;
    EXPECT_EQ(all.BandcoreOnDieTemperature, 0);
    EXPECT_EQ(all.FATDataValid, MAL_DISABLED);
    EXPECT_EQ(all.MaxSupportedController, 0);
    EXPECT_STREQ(all.ControllerType, "");
    EXPECT_TRUE(MAL_isControllerAlive(tag(DEAD_ADAPTER))) << "a controller is alive unless the service denies this";
}

TEST_F(MalReads, ReadingTheFirstEntryRefreshesTheEventLog)
{
    // Read two entries of the simulated log. All properties of the second entry have been read, and `entry` contains
    // them.
    MAL_EventLogEntry entry{};
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 0, &entry), RM_STATUS_OK);
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 1, &entry), RM_STATUS_OK);
    EXPECT_EQ(listUnreadProperties(service.at(OLDER_ADAPTER), {"EventLog/EventLogEntry1"}), Names{});
    EXPECT_EQ(entry.TimeStamp, 1700000460);
    EXPECT_STREQ(entry.Severity, "Warning");

    // Only the first call has made the service read the log from the adapter again.
    EXPECT_EQ(service.takeWritesAndActions(), "RefreshEventLog()");

    // MAL_ClearEventLog() also makes the service read the log again, before it clears the log. Then the log has no
    // first entry.
    EXPECT_EQ(MAL_ClearEventLog(tag(OLDER_ADAPTER)), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "RefreshEventLog() ClearEventLog()");
    EXPECT_EQ(MAL_GetEventLogEntry(tag(OLDER_ADAPTER), 0, &entry), RM_STATUS_ERROR_MAL);
}

TEST_F(MalReads, ReadsAllPropertiesOfANicFunction)
{
    auto all = createRecordFilledWith0x55<MAL_NicPhysicalProperties>();
    ASSERT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), RM_STATUS_OK);

    // The library must have read each property of the NIC function.
    EXPECT_EQ(listUnreadProperties(service.at(NIC),
                                   {NODE_ITSELF, "PCI", "Driver", "vNIC", "CIM", "NetworkBootConfiguration"}),
              Names{});

    EXPECT_STREQ(all.IfName, "backup-network0");
    EXPECT_EQ(formatMacAddress(all.FactoryDefaultMACAddress), "02-d0-f0-5f-00-14");
    EXPECT_EQ(formatMacAddress(all.boot.VolatileMACAddress), "06-cc-00-00-00-01");
    EXPECT_EQ(formatIpv4Address(all.cim.IPv4Address), "192.168.14.5");
    EXPECT_EQ(formatIpv6Address(all.cim.IPv6Gateway.bytes), "fd10:0000:0000:0000:0000:0000:0000:0001");
    EXPECT_EQ(all.pci.BusNumber, 0x21u);
    EXPECT_EQ(all.vnic.MaxBandwidth, 400);
    EXPECT_EQ(all.boot.VLANId, 17);
    EXPECT_EQ(all.MaxMTUSize, 9000);

    // The PCI configuration space begins with the IDs of the vendor and the device. Most other bytes contain their own
    // offset, which shows whether the blocks are in the right order.
    constexpr size_t BLOCK_SIZE = 64, LAST_BYTE = 255;
    EXPECT_EQ(hexText(all.pciConfig, 2), "1ffd") << "the vendor";
    EXPECT_EQ(hexText(all.pciConfig + 2, 2), "1007") << "the device";
    EXPECT_EQ(all.pciConfig[4], 4);
    EXPECT_EQ(all.pciConfig[BLOCK_SIZE - 1], BLOCK_SIZE - 1);
    EXPECT_EQ(all.pciConfig[BLOCK_SIZE], BLOCK_SIZE);
    EXPECT_EQ(all.pciConfig[LAST_BYTE], LAST_BYTE);

    // MAL_GetNicPhysicalPropertiesForDiscovery() reads fewer properties: those of the NIC function's own node, and the
    // PCI properties. Read them for another NIC function. They must replace the values of the first one.
    ASSERT_EQ(MAL_GetNicPhysicalPropertiesForDiscovery(tag(SRIOV_NIC), &all), RM_STATUS_OK);
    EXPECT_EQ(formatMacAddress(all.MACAddress), "06-aa-00-00-00-21");
    EXPECT_EQ(formatMacAddress(all.PermanentMACAddress), "02-d0-f0-53-00-21");
    EXPECT_EQ(all.SRIOVState, MAL_ENABLED);
    EXPECT_EQ(all.pci.DeviceID, 0x720u);
}

TEST_F(MalReads, UnreadablePropertiesOfANicFunctionHaveDefaultValues)
{
    // Five properties are missing, and the adapter is busy when the name of the interface is read.
    // MAL_GetNicPhysicalProperties() never reports a failure.
    for (const char* name : {"PermanentMACAddress", "FactoryDefaultMACAddress", "VLANPriority", "vNICName", "GateWay"})
        hideNameFromClients(name);
    makePropertyBusy("IfName");
    MAL_NicPhysicalProperties all{};
    ASSERT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), RM_STATUS_OK);
    EXPECT_STREQ(all.LogicalLinkStatus, "n/a") << "is read after IfName";
    EXPECT_EQ(formatMacAddress(all.PermanentMACAddress), "02-d0-f0-51-00-14") << "must be the current address";
    EXPECT_EQ(formatMacAddress(all.FactoryDefaultMACAddress), ONLY_ONES) << "must be the default value";
    EXPECT_EQ(all.boot.VLANId, -1) << "is read together with VLANPriority";
    EXPECT_EQ(all.vnic.vNICEnabled, MAL_DISABLED) << "a vNIC whose name cannot be read counts as disabled";
    EXPECT_STREQ(all.cim.IPv6Address.text, "") << "is not read after the failure for GateWay";

    // Without the service, only MAL_GetNicPhysicalProperties() succeeds.
    setMalService(nullptr);
    all = createRecordFilledWith0x55<MAL_NicPhysicalProperties>();
    EXPECT_EQ(MAL_GetNicPhysicalProperties(tag(NIC), &all), RM_STATUS_OK);
    EXPECT_EQ(MAL_GetNicPhysicalPropertiesForDiscovery(tag(NIC), &all), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_GetGroup_NetworkBootConfiguration(tag(NIC), &all.boot), RM_STATUS_ERROR_MAL);

    // After all three calls, the members have default values, except the PCI properties, which are not changed.
    EXPECT_EQ(all.SRIOVState, MAL_STATE_UNKNOWN);
    EXPECT_EQ(all.boot.NetworkBootState, MAL_STATE_UNKNOWN);
    EXPECT_EQ(all.boot.VLANPriority, -1);
    EXPECT_EQ(all.vnic.MaxBandwidth, 0);
    EXPECT_EQ(formatMacAddress(all.boot.VolatileMACAddress), ONLY_ONES);
    EXPECT_STREQ(all.boot.NetworkBootMethod, "");
    EXPECT_EQ(all.pci.VendorID, uint32_t{UNTOUCHED});

    char link[MAL_TEXT_SIZE];
    EXPECT_EQ(MAL_GetLogicalLinkStatus(tag(NIC), link), RM_STATUS_ERROR_MAL);
    EXPECT_STREQ(link, "n/a");
}

TEST_F(MalReads, AcceptsBlocksOfConfigurationSpaceWithAWrongLength)
{
    // The library reads the configuration space in blocks of 64 bytes. This additional action of the simulated service
    // returns only 2 bytes for the second block, and 70 bytes for all others.
    static const service::Action dumpWithWrongLengths(
        "PCI", "DumpOddly", {"Offset", "Length"}, [](service::Node&, const service::Arguments& arguments) {
            const std::string tooLong(70, '\x0b');
            const bool isSecondBlock = arguments[0] == "64";
            return service::CallResult(service::DONE,
                                       isSecondBlock ? "a1 a2" : hexText(tooLong.data(), tooLong.size(), " "));
        });
    auto bytes = createRecordFilledWith0x55<std::array<uint8_t, MAL_PCI_CONFIG_BYTES>>();
    EXPECT_EQ(MAL_Dump_PciConfigRegion(tag(NIC), "DumpOddly", bytes.data()), RM_STATUS_OK);

    // Missing bytes keep their value (0x55), and bytes after the end of a block are ignored.
    EXPECT_EQ(hexText(&bytes[63], 1), "0b") << "the last byte of the first block";
    EXPECT_EQ(hexText(&bytes[64], 3), "a1a255") << "the beginning of the second block";
    EXPECT_EQ(hexText(&bytes[127], 1), "55") << "the last byte of the second block";
    EXPECT_EQ(hexText(&bytes[128], 1), "0b") << "the first byte of the third block";

    // The action succeeds, but its result cannot be read.
    constexpr uint32_t SERVICE_FAILURE = 5;
    service.injectFault({.verb = "status", .status = SERVICE_FAILURE});
    EXPECT_EQ(MAL_Dump_PciConfigRegion(tag(NIC), "DumpOddly", bytes.data()), SERVICE_FAILURE);
}

TEST_F(MalReads, ReadsThePropertiesAndTheStateOfAPort)
{
    auto all = createRecordFilledWith0x55<MAL_PortProperties>();
    ASSERT_EQ(MAL_GetPortPhysicalProperties(tag(SECOND_PORT), &all), RM_STATUS_OK);
    EXPECT_EQ(all.BeaconState, MAL_DISABLED);
    EXPECT_EQ(all.PortNumber, 1);
    EXPECT_EQ(all.PortState, MAL_ENABLED);
    EXPECT_EQ(all.PHYType, 0x14u);
    EXPECT_STREQ(all.PhysicalLinkStatus, "Up");
    EXPECT_STREQ(all.PortName, "1");
    EXPECT_STREQ(all.InterfaceType, "SFP_PLUS_10GB_TYPE");
    EXPECT_STREQ(all.FCoELinkSpeed, "N/A");
    EXPECT_STREQ(all.FCoEWWPN, "00:00:00:00:00:00:00:00");

    // The simulated data of the transceiver. Each word consists of the page, the port number and the index of the word.
    EXPECT_EQ(all.pageA0[63], 0xA001003Fu);
    EXPECT_EQ(all.pageA2[0], 0xA2010000u);

    // The service reports the state as a text, in upper or lower case. "Not supported" is the valid reply of a port
    // without a state. "Testing" is unknown, so the call fails, and `state` keeps its value.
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

    // Without the service, nothing can be read. Only MAL_GetGroup_PortDiscoveryAndConfiguration() still succeeds, and
    // returns default values.
    setMalService(nullptr);
    EXPECT_EQ(MAL_GetGroup_PortDiscoveryAndConfiguration(tag(PORT), &all), RM_STATUS_OK);
    EXPECT_EQ(all.BeaconState, MAL_STATE_UNKNOWN);
    EXPECT_EQ(MAL_GetPortPhysicalProperties(tag(PORT), &all), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_GetPhysicalLinkStatus(tag(PORT), link, &all.PortState), RM_STATUS_ERROR_MAL);
}

TEST_F(MalReads, ReadsProductData)
{
    std::vector<uint8_t> data(4096);
    // Reads product data with MAL_GetVPD() or MAL_GetFRUVPD(). `length` is the size of the buffer. Returns the status
    // and the new value of `length`.
    using Reader = RM_STATUS (*)(int32_t node, uint8_t * data, uint32_t * length);
    const auto read = [&](Reader reader, const char* node, uint32_t length) {
        const RM_STATUS status = reader(tag(node), data.data(), &length);
        return std::pair(status, length);
    };

    // The service is not called if the buffer is smaller than the minimum.
    constexpr uint32_t MIN_VPD_SIZE = 1024, MIN_FRU_SIZE = 1536;
    EXPECT_EQ(read(MAL_GetVPD, NIC, MIN_VPD_SIZE - 1), std::pair(RM_STATUS_ERROR_MORE_DATA, MIN_VPD_SIZE - 1));
    EXPECT_EQ(read(MAL_GetFRUVPD, NEWEST_ADAPTER, MIN_FRU_SIZE - 1),
              std::pair(RM_STATUS_ERROR_MORE_DATA, MIN_FRU_SIZE - 1));
    EXPECT_TRUE(service.calls().empty());
    EXPECT_EQ(read(MAL_GetFRUVPD, OLDER_ADAPTER, MIN_FRU_SIZE).first, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        << "only the newest adapter has this data";

    // The data must consist of all properties of one node.
    constexpr uint8_t VPD_END_TAG = 0x78;
    const struct {
        Reader reader;
        const char *owner, *node;
        const char* part;  // a text in the data
        uint8_t lastByte;
    } cases[] = {
        {MAL_GetVPD, NIC, "VPD", "SN\x0aKZ5021700", VPD_END_TAG},  // a keyword, its length and its value
        {MAL_GetFRUVPD, NEWEST_ADAPTER, "FRUVPD", "11.4.204.20", 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.node);
        const auto [status, length] = read(row.reader, row.owner, uint32_t(data.size()));
        ASSERT_EQ(status, RM_STATUS_OK);
        EXPECT_THAT(std::string(data.begin(), data.begin() + length), testing::HasSubstr(row.part));
        EXPECT_EQ(data[length - 1], row.lastByte);
        EXPECT_EQ(listUnreadProperties(service.at(row.owner), {row.node}), Names{});
    }

    // Now each of the 9 properties contains 255 times the digit "a". These are 127 bytes 0xAA, and the byte 0x0A for
    // the last digit. The buffer only has space for 8 properties, so the call fails at the last one.
    constexpr uint32_t PROPERTY_SIZE = 128;
    for (int i = 0; i < 9; ++i)
        service.at(NIC).set("VPD/VPDData" + std::to_string(i), std::string(255, 'a'));
    EXPECT_EQ(read(MAL_GetVPD, NIC, 1100), std::pair(RM_STATUS_ERROR_MORE_DATA, 8 * PROPERTY_SIZE));
    EXPECT_EQ(hexText(&data[PROPERTY_SIZE - 2], 3), "aa0aaa")
        << "the last two bytes of a property, and the first byte of the next one";
}

TEST_F(MalReads, ReadsVirtualFunctionsByTheirAddresses)
{
    constexpr HBA_NAME UNKNOWN_ADDRESS = {{6, 0xBB, 0, 0, 0, 3}}, FIRST_ADDRESS = {{6, 0xBB, 0, 0, 0, 1}},
                       LAST_ADDRESS = {{6, 0xBB, 0, 0, 0, 5}};

    // The first word is the capacity of the list. The first call fails, and replaces the capacity by the required
    // number of entries. So the second call succeeds.
    constexpr size_t COUNT_WORDS = 1, WORDS_OF_THREE_ADDRESSES = 5;  // three addresses have 18 bytes
    uint32_t memory[COUNT_WORDS + WORDS_OF_THREE_ADDRESSES] = {2};
    auto* list = reinterpret_cast<MalSriovVfList*>(memory);
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 3u);
    EXPECT_EQ(formatMacAddress(list->entries[2].bytes), "06-bb-00-00-00-05");

    // No virtual function has this address.
    auto function = createRecordFilledWith0x55<MalVfProperties>();
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), UNKNOWN_ADDRESS, &function),
              RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION);

    // If the service cannot find one of the virtual functions, the library cannot list them, but it can still read the
    // properties of another virtual function.
    hideNameFromClients("NICLogicalHBA2");
    EXPECT_EQ(MAL_EnumNIC_SRIOV_VFs(tag(SRIOV_NIC), list), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(list->count, 0u);
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), LAST_ADDRESS, &function), RM_STATUS_OK);
    EXPECT_EQ(function.VLANID, 305);
    EXPECT_EQ(function.TxRate, 10000u);
    // The meaning of the indicators is not known. They are always 0.
    EXPECT_EQ(function.firstIndicator, 0);
    EXPECT_EQ(function.secondIndicator, 0);
    EXPECT_EQ(function.thirdIndicator, 0);

    // The link status and the transmission rate cannot be read. The VLAN ID also has its default value -1, because the
    // library reads it together with the rate.
    hideNameFromClients("LinkStatus");
    hideNameFromClients("TxRate");
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), FIRST_ADDRESS, &function), RM_STATUS_ERROR_MAL);
    EXPECT_STREQ(function.LinkStatus, "Unknown");
    EXPECT_EQ(function.VLANID, -1);

    // The addresses of the virtual functions cannot be read. So no function is found, not even with the address 0.
    constexpr HBA_NAME ZERO_ADDRESS{};
    hideNameFromClients("MACAddress");
    EXPECT_EQ(MAL_GetNIC_SRIOV_VFProps(tag(SRIOV_NIC), ZERO_ADDRESS, &function), RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION);
}
