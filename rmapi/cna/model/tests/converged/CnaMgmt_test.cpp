// CTest runs this file on a simulated host: --scenario converged.scn
// Tests how the library creates the objects for converged adapters, and how it finds them by names and board numbers.
#include "rmapi/cna/model/CnaMgmt.h"

#include <gmock/gmock.h>

#include <fstream>

#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/model/tests/converged/ReadAttributes.h"

using namespace converged;
using testing::HasSubstr;

namespace {

constexpr HBA_NAME CURRENT_MAC = {{0x06, 0xAA, 0, 0, 0, 0x21}};  // the current address of SRIOV_NIC
constexpr char FIRST_NIC_NODE[] = "Bandcore1/NICPhysicalHBA0", ROCE_NIC_NODE[] = "Bandcore3/NICPhysicalHBA0";

class Construction : public ModelTest {
protected:
    // Returns the content of the log that the library writes when it creates the objects for the adapters, their ports
    // and their functions.
    static std::string readLog()
    {
        char folder[256] = "";
        getOptDirPath(folder);
        std::ifstream file(std::string(folder) + "/logs/cnaboardmgmt.log");
        return joinAsText(file.rdbuf());
    }

    // Adds a second initiator to the iSCSI function in the simulated service, and makes the library read all adapters
    // again. Returns the tag of the new initiator.
    int32_t addSecondInitiator()
    {
        service::Node& initiator = service.at(ISCSI).findOrCreateNode("LogicalHBA4");
        initiator.copyDefaultValuesOfKind("initiator");
        rebuildModel();
        return initiator.tag();
    }
    // The first initiator has the same name as the iSCSI function. In the name of each other initiator, the byte after
    // the MAC address is the index of the initiator.
    static constexpr HBA_NAME SECOND_INITIATOR = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x13, 1}};

    // Replaces the product data of a function by these keywords and values.
    void setProductData(const char* function, const std::vector<std::pair<std::string, std::string>>& keywords)
    {
        std::string entries;
        for (const auto& [keyword, value] : keywords)
            entries += keyword + char(value.size()) + value;
        const std::string name("\x82\x01\x00x", 4);  // tag, length, and the name "x"
        const std::string keywordList = '\x90' + std::string{char(entries.size()), '\0'} + entries;
        const std::string vpd = name + keywordList + '\x78';  // the last byte is the end tag

        // The service offers the data in several properties.
        service::Node& node = service.at(function).at("VPD");
        node.set("VPDData0", hexText(vpd.data(), vpd.size()));
        node.set("VPDData1", "");
        node.set("VPDData2", "");
    }
};

}  // namespace

TEST_F(Construction, InitiatorsAndNicFunctionsHaveConsecutiveBoardNumbers)
{
    // The board numbers of converged functions begin with 256. Only FCoE functions have lower board numbers, which come
    // from the driver.
    addSecondInitiator();
    const struct {
        const char* title;
        HBA_NAME name;
        int board;
    } functions[] = {
        {"first initiator", ISCSI_FUNCTION, 256},
        {"second initiator", SECOND_INITIATOR, 257},
        {"first NIC", FIRST_NIC, 258},
        {"second NIC", SECOND_NIC, 259},
        {"third NIC", THIRD_NIC, 260},
        {"RoCE", ROCE_NIC, 261},
        {"SR-IOV", ::SRIOV_NIC, 262},  // the name of a function; converged::SRIOV_NIC is the path of its node
        {"FCoE", FCOE_FUNCTION, port(BRONDEL_FCOE)->board},
    };
    HBA_NAME found{};
    for (const auto& row : functions) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(RizGetBoardNumber(&row.name), row.board);
        found = {};
        EXPECT_EQ(RizGetCNAHbaName(row.board, &found), RM_STATUS_OK);
        EXPECT_EQ(found, row.name);
    }

    // The function SRIOV_NIC is also found by its current MAC address.
    EXPECT_EQ(RizGetBoardNumber(&CURRENT_MAC), 262);

    constexpr int UNKNOWN_BOARD = 265;
    EXPECT_EQ(RizGetCNAHbaName(UNKNOWN_BOARD, &found), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(readCapability(FIRST_NIC, FEATURE_CNA_ISCSI_PHY_COUNT), 2u) << "the number of initiators";
}

TEST_F(Construction, FindsTheTagsOfFunctionsAndPorts)
{
    // The caller selects an initiator by its name, or by the name of the iSCSI function and an index. The call then
    // replaces the index by the number of initiators, which is 2.
    constexpr uint32_t UNUSED_INDEX = 9;
    const int32_t secondInitiator = addSecondInitiator();
    const int32_t adapter = service.tag(OLDER_ADAPTER), nic = service.tag(converged::NIC), iscsi = service.tag(ISCSI);
    const struct {
        const char* title;
        HBA_NAME name;
        uint32_t index = UNUSED_INDEX;
        uint32_t newIndex = UNUSED_INDEX;
        RM_STATUS status = RM_STATUS_OK;
        int32_t adapterTag = 0, functionTag = 0, initiatorTag = 0;  // 0 if the call must not write the tag
    } rows[] = {
        {.title = "NIC", .name = THIRD_NIC, .adapterTag = adapter, .functionTag = nic},
        {.title = "first initiator by index",
         .name = ISCSI_FUNCTION,
         .index = 0,
         .newIndex = 2,
         .adapterTag = adapter,
         .functionTag = iscsi,
         .initiatorTag = service.tag(INITIATOR)},
        {.title = "second initiator by index",
         .name = ISCSI_FUNCTION,
         .index = 1,
         .newIndex = 2,
         .adapterTag = adapter,
         .functionTag = iscsi,
         .initiatorTag = secondInitiator},
        {.title = "missing initiator",
         .name = ISCSI_FUNCTION,
         .index = 2,
         .newIndex = 2,
         .status = RM_STATUS_ERROR_ILLEGAL_INDEX,
         .adapterTag = adapter,
         .functionTag = iscsi},
        {.title = "second initiator by name",
         .name = SECOND_INITIATOR,
         .adapterTag = adapter,
         .functionTag = iscsi,
         .initiatorTag = secondInitiator},
        {.title = "FCoE", .name = FCOE_FUNCTION, .index = 0, .newIndex = 0, .status = RM_STATUS_ERROR_NOT_SUPPORTED},
        {.title = "Fibre Channel port", .name = FC_PORT, .index = 0, .newIndex = 0, .status = RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        uint32_t adapterTag = 0, functionTag = 0, initiatorTag = 0, index = row.index;
        EXPECT_EQ(RizGetCNATags(row.name, &adapterTag, &functionTag, &initiatorTag, &index), row.status);
        EXPECT_EQ(int32_t(adapterTag), row.adapterTag);
        EXPECT_EQ(int32_t(functionTag), row.functionTag);
        EXPECT_EQ(int32_t(initiatorTag), row.initiatorTag);
        EXPECT_EQ(index, row.newIndex);
    }

    // Find the tags of the ports to which the functions belong.
    const struct {
        const char* title;
        HBA_NAME function;
        const char* port;
    } ports[] = {{"FCoE", FCOE_FUNCTION, PORT}, {"NIC", THIRD_NIC, PORT}, {"iSCSI", ISCSI_FUNCTION, SECOND_PORT}};
    for (const auto& row : ports) {
        SCOPED_TRACE(row.title);
        const int board = RizGetBoardNumber(&row.function);
        uint32_t adapterTag = 0, portTag = 0;
        EXPECT_EQ(RizGetCNAPortDiscoConfigTagsByBoardNum(board, &adapterTag, &portTag), RM_STATUS_OK);
        EXPECT_EQ(int32_t(adapterTag), adapter);
        EXPECT_EQ(int32_t(portTag), service.tag(row.port));
    }
}

TEST_F(Construction, OnlyIscsiFunctionsHaveQosAndFcoeFunctionsHaveNoProductData)
{
    // Only iSCSI functions have settings for the quality of service (QoS). Write a limit for ISCSI_FUNCTION, and read
    // the limit again.
    service.at(INITIATOR).setNumber("iSCSIQoS/MaxBytesPerSecond", 11);
    CRM_iSCSI_QoS qos{};
    EXPECT_EQ(CRM_iSCSI_GetQoS(ISCSI_FUNCTION, &qos), RM_STATUS_OK);
    EXPECT_EQ(qos.MaxBytesPerSecond, 11);
    for (const HBA_NAME& other : {SECOND_NIC, FCOE_FUNCTION, FC_PORT})
        EXPECT_EQ(CRM_iSCSI_GetQoS(other, &qos), RM_STATUS_ERROR_ILLEGAL_MAC) << formatWwn(other);

    // Only iSCSI and NIC functions have product data in the management service.
    constexpr uint8_t FIRST_BYTE = 0x82, NO_DATA = 0;  // of product data
    const struct {
        const char* title;
        HBA_NAME name;
        RM_STATUS status;
        uint8_t firstByte;
    } rows[] = {
        {"iSCSI", ISCSI_FUNCTION, RM_STATUS_OK, FIRST_BYTE},
        {"NIC", FIRST_NIC, RM_STATUS_OK, FIRST_BYTE},
        {"FCoE", FCOE_FUNCTION, RM_STATUS_ERROR_ILLEGAL_MAC, NO_DATA},
        {"Fibre Channel port", FC_PORT, RM_STATUS_ERROR_ILLEGAL_MAC, NO_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        std::vector<uint8_t> data(1024);
        auto length = uint32_t(data.size());
        EXPECT_EQ(CRM_NIC_iSCSI_GetVPD(row.name, data.data(), &length), row.status);
        EXPECT_EQ(data[0], row.firstByte);
    }
}

TEST_F(Construction, FindsRelatedFunctionsAndReadsTheirPciIds)
{
    // List the three functions on the port of the FCoE function. The first call fails, because `count` is too small. It
    // stores the required number, which the second call uses.
    HBA_NAME names[3] = {}, found{};
    uint32_t count = 2;
    EXPECT_EQ(RizCNAGetFunctionsOnPort(FCOE_FUNCTION, names, &count), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(RizCNAGetFunctionsOnPort(FCOE_FUNCTION, names, &count), RM_STATUS_OK);
    EXPECT_THAT(names, testing::ElementsAre(FIRST_NIC, THIRD_NIC, FCOE_FUNCTION));

    // Find the function with the PCI function number 0.
    EXPECT_EQ(RizGetFunction0(ISCSI_FUNCTION, &found), RM_STATUS_OK);
    EXPECT_EQ(found, FIRST_NIC);

    // Find the FCoE function. ROCE_NIC belongs to an adapter without FCoE.
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), RM_STATUS_OK);
    EXPECT_EQ(found, FCOE_FUNCTION);
    EXPECT_EQ(RizGetFcoeWwpn(ROCE_NIC, &found), RM_STATUS_ERROR);

    // The driver also reports this FCoE function, as the port BRONDEL_FCOE. The library must know that both are the
    // same.
    EXPECT_EQ(RizIsFCoEMapped(port(BRONDEL_FCOE)->board), 1);

    // CURRENT_MAC and SRIOV_NIC are the current and the permanent MAC address of the same function. The library must
    // find the function by both addresses. Its adapter belongs to the Morvane family.
    for (const HBA_NAME& address : {CURRENT_MAC, ::SRIOV_NIC}) {
        SCOPED_TRACE(formatWwn(address));
        found = {};
        EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&found, address), RM_STATUS_OK);
        EXPECT_EQ(found, ::SRIOV_NIC);
        EXPECT_TRUE(hasFeature(address, FEATURE_MORVANE));
    }
    EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&found, FC_PORT), RM_STATUS_ERROR);

    PciIds ids{.singleFunction = 9};  // the call must overwrite this value
    ASSERT_TRUE(getOrReadPciIds(RizGetBoardNumber(&ISCSI_FUNCTION), ids));
    EXPECT_EQ(ids.device, 0x0712);
    EXPECT_EQ(ids.vendor, 0xFD1F);
    EXPECT_EQ(ids.subsystem, 0xE722);
    EXPECT_EQ(ids.subsystemVendor, 0xFD0F);
    EXPECT_EQ(ids.revision, 0x12);
    EXPECT_EQ(ids.singleFunction, 0);

    // Create all objects again. The FCoE function must also be found among the new objects.
    constexpr uint8_t RECREATE = 1;
    ASSERT_EQ(RizInitCNAMgmt(RECREATE), RM_STATUS_OK);
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), RM_STATUS_OK);
}

TEST_F(Construction, FindsAnFcoePortByItsFactoryName)
{
    // The management service only reports the factory name of an FCoE port. After the current name of the port has
    // changed, the library must still find the port.
    port(BRONDEL_FCOE)->wwpn[7] = 0x77;
    rebuildModel();
    HBA_NAME found{};
    EXPECT_EQ(RizGetFcoeWwpn(FIRST_NIC, &found), RM_STATUS_OK);
    EXPECT_EQ(found, wwpnOf(port(BRONDEL_FCOE)));
}

TEST_F(Construction, IfTwoFunctionsHaveTheSameNameTheFirstIsFound)
{
    // Give the third NIC function the address of the first. The name of the interface shows which function is found:
    // "enp33s0f0" belongs to the first function.
    service.at(converged::NIC).set("PermanentMACAddress", "02-d0-f0-51-00-10");
    rebuildModel();
    constexpr uint32_t INTERFACE_NAME = NicPortText803;
    EXPECT_EQ(readAttributeText(FIRST_NIC, INTERFACE_NAME), "enp33s0f0");
}

TEST_F(Construction, DeviceIdsDetermineTheFamily)
{
    // The library finds the generation in the description of the adapter, or by the device IDs of the functions if it
    // does not have the description yet. This is the case in this test.
    readsControllersBeforePorts = false;
    service.at(PORT).set("FCoEWWPN", "");  // because an FCoE function would change the model

    // Device IDs of adapters of the second to the fourth generation, and of the Direzov family
    constexpr uint16_t ISCSI_2 = 0x0702, ISCSI_3 = 0x0712, ISCSI_4 = 0x0722;
    constexpr uint16_t NIC_2 = 0x0700, NIC_3 = 0x0710, NIC_4 = 0x0720, NIC_DIREZOV = 0xE228;
    constexpr uint16_t OLD_VENDOR = 0xFD1F, NEW_VENDOR = 0xFD0F;
    enum Family { MORVANE, DIREZOV, OTHER_FAMILY };
    const struct {
        uint16_t iscsiDevice, nicDevice, nicVendor = OLD_VENDOR;
        // For example "E3 B2": the generation (3) and the revision of the function (B2). For a Direzov adapter, only
        // the revision.
        const char* hardwareVersion;
        const char* model;  // the usual model of the generation: VTe74745 (2), VTe77745 (3) or VTe79744 (4)
        Family family = OTHER_FAMILY;
        bool isNicOfSecondGeneration = false;  // depends only on nicDevice, and not on the generation of the adapter
    } rows[] = {
        // The iSCSI function is created first, so its device ID decides the generation, the model and the family.
        {.iscsiDevice = ISCSI_3,
         .nicDevice = NIC_2,
         .hardwareVersion = "E3 B2",
         .model = "VTe77745",
         .isNicOfSecondGeneration = true},
        {.iscsiDevice = ISCSI_2, .nicDevice = NIC_3, .hardwareVersion = "E2 B2", .model = "VTe74745"},
        {.iscsiDevice = ISCSI_4,
         .nicDevice = NIC_3,
         .hardwareVersion = "E4 B2",
         .model = "VTe79744",
         .family = MORVANE},

        // The NIC function is created afterwards. With the new vendor ID, NIC_4 only changes the generation, and
        // NIC_DIREZOV also changes the family.
        {.iscsiDevice = ISCSI_3,
         .nicDevice = NIC_4,
         .nicVendor = NEW_VENDOR,
         .hardwareVersion = "E4 B2",
         .model = "VTe77745"},
        {.iscsiDevice = ISCSI_3,
         .nicDevice = NIC_DIREZOV,
         .nicVendor = NEW_VENDOR,
         .hardwareVersion = "0x12",
         .model = "VTe77745",
         .family = DIREZOV},
        {.iscsiDevice = ISCSI_3, .nicDevice = NIC_DIREZOV, .hardwareVersion = "E3 B2", .model = "VTe77745"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << "iSCSI device " << row.iscsiDevice << ", NIC device "
                                        << row.nicDevice << ", NIC vendor " << row.nicVendor);
        service.at(ISCSI).setHex("PCI/DeviceID", row.iscsiDevice);
        service.at(FIRST_NIC_NODE).setHex("PCI/DeviceID", row.nicDevice);
        service.at(FIRST_NIC_NODE).setHex("PCI/VendorID", row.nicVendor);
        rebuildModel();
        EXPECT_EQ(readAttributeText(FIRST_NIC, HardwareVersion), row.hardwareVersion);
        EXPECT_EQ(readAttributeText(FIRST_NIC, Model), row.model);
        // The family belongs to the whole adapter, so another function of the adapter must have it, too.
        EXPECT_EQ(is_Morvane(SECOND_NIC), row.family == MORVANE);
        EXPECT_EQ(is_Direzov_CNA(SECOND_NIC), row.family == DIREZOV);
        EXPECT_EQ(RizIsBC2(FIRST_NIC), row.isNicOfSecondGeneration);
    }
}

TEST_F(Construction, ProductDataReplacesTheModelButNotAValidSerialNumber)
{
    // The keywords V1, V2 and SN stand for the description, the model and the serial number. The library only uses the
    // product data of ROCE_NIC, the first NIC function of its adapter. It ignores the serial number "S1", because the
    // service reports a valid one.
    constexpr HBA_NAME SECOND_NIC_OF_ADAPTER = ::SRIOV_NIC;
    const auto& secondNicNode = converged::SRIOV_NIC;  // the path of the same function in the service
    setProductData(ROCE_NIC_NODE, {{"V1", "Fast"}, {"V2", "KZ9"}, {"SN", "S1"}});
    setProductData(secondNicNode, {{"V2", "second"}});
    rebuildModel();
    EXPECT_THAT(readLog(), HasSubstr("[InitNICMgmt]Replace current model: KZ14102\n"
                                     "             with VPD model:        KZ9"));
    EXPECT_EQ(RizRefreshCNAAttrs(ROCE_NIC, CNA_GROUP_ADAPTER), RM_STATUS_OK);
    EXPECT_EQ(readAttributeText(ROCE_NIC, Model), "KZ9");
    EXPECT_EQ(readAttributeText(ROCE_NIC, ModelDescription), "Fast");
    EXPECT_EQ(readAttributeText(ROCE_NIC, SerialNumber), "KZ50217003");

    // The service reports the serial number "0", which counts as missing. So the library uses the serial number of the
    // product data.
    service.at(NEWEST_ADAPTER).set("SerialNumber", "0");
    rebuildModel();
    char serial[sizeof "S1"];
    EXPECT_EQ(RizGetVpdSerialNumber(SECOND_NIC_OF_ADAPTER, serial, sizeof serial), RM_STATUS_OK);
    EXPECT_STREQ(serial, "S1");
    EXPECT_EQ(RizGetVpdSerialNumber(ROCE_NIC, serial, 2), RM_STATUS_OK);
    EXPECT_STREQ(serial, "S") << "must be cut to the size of the buffer";

    // These bytes are not valid product data: the entry "V2" has a length of 255, but only one byte follows. So the
    // model of the service is used.
    service.at(ROCE_NIC_NODE).set("VPD/VPDData0", "5632ff41");
    rebuildModel();
    EXPECT_EQ(readAttributeText(ROCE_NIC, Model), "KZ14102");
}

TEST_F(Construction, ControllersWithTheSameSerialNumberAreOneCard)
{
    // A card can have several controllers, which are also called ASICs. In this test, FIRST_NIC and FCOE_FUNCTION
    // belong to the older controller, and ROCE_NIC belongs to the newest one.
    //
    // At first, the controllers have different serial numbers, so each card has only one. Such a controller has the
    // ASIC number 0, and no identifier.
    EXPECT_EQ(readAttributeText(ROCE_NIC, AdapterIdString), STATUS_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizGetAsicNumber(ROCE_NIC), 0u);

    // Now the two controllers have the same serial number, so they are on the same card. An identifier consists of the
    // names of the ports, for example "17" for the ports 1 and 7. The PCI function 0 of the newest controller is on
    // port 1, and that of the older controller on port 7. The lower port determines the ASIC with the number 1.
    constexpr char SERIAL_NUMBER_OF_OLDER_ADAPTER[] = "KZ50217001";
    service::Node& newest = service.at(NEWEST_ADAPTER);
    newest.set("SerialNumber", SERIAL_NUMBER_OF_OLDER_ADAPTER);
    service.at(PORT).set("PortName", "7");
    rebuildModel();
    EXPECT_EQ(readAttributeText(FIRST_NIC, AdapterIdString), "17");
    EXPECT_EQ(readAttributeText(ROCE_NIC, AdapterIdString), "12");
    EXPECT_EQ(RizGetAsicNumber(ROCE_NIC), 1u);
    EXPECT_EQ(RizGetAsicNumber(FCOE_FUNCTION), 2u);

    // The service reports three serial numbers for an adapter, and the library uses the first valid one. If all three
    // are missing, it makes a serial number from the MAC address of the first function.
    const struct {
        const char *missingProperty, *serialNumber;
    } fallbacks[] = {
        {"SerialNumber", "OEM-7731"},
        {"OEM/OEMSerialNumber", "DV-4402"},
        {"OEM/DovoveSerialNumber", "TSN-2D0F0530020"},
    };
    for (const auto& row : fallbacks) {
        newest.set(row.missingProperty, "n/a");
        rebuildModel();
        EXPECT_EQ(readAttributeText(ROCE_NIC, SerialNumber), row.serialNumber) << "without " << row.missingProperty;
    }

    // The host has only one controller now. The library does not make a serial number for it, because there is no other
    // controller from which it must be distinguished.
    service.root().remove(service.at(OLDER_ADAPTER));
    service.root().remove(service.at(DEAD_ADAPTER));
    rebuildModel();
    EXPECT_EQ(readAttributeText(ROCE_NIC, SerialNumber), "N/A");
}

TEST_F(Construction, ContinuesAfterAFailedStep)
{
    // The ports and the iSCSI functions cannot be listed. The NIC functions are created nevertheless, and FIRST_NIC has
    // the first board number. It has no port, so its attributes cannot be read. But the capabilities of its adapter are
    // known.
    service.injectFault({.verb = "list", .name = "PortDiscoveryAndConfiguration"});
    service.injectFault({.verb = "list", .name = "iSCSIPhysicalHBA"});
    rebuildModel();
    EXPECT_EQ(RizGetBoardNumber(&FIRST_NIC), 256);
    EXPECT_EQ(readAttributeText(FIRST_NIC, Model), STATUS_ERROR);
    constexpr uint32_t HAS_LOOPBACK = 447;  // this capability has no name in RmAttributes.h
    EXPECT_EQ(readCapability(FIRST_NIC, HAS_LOOPBACK), 1u);
    const std::string status = std::to_string(RM_STATUS_ERROR_MAL);
    EXPECT_THAT(readLog(), HasSubstr("(MAL_GID_iSCSIPhysicalHBA)failed. Error= " + status + "\n .BladeTag= "));

    // All calls to the management service fail, so no function is created. But the driver still reports the FCoE port,
    // and this port has its capabilities.
    service.injectFault({});
    rebuildModel();
    EXPECT_EQ(RizGetBoardNumber(&FIRST_NIC), -1);
    EXPECT_TRUE(hasFeature(FCOE_FUNCTION, FEATURE_CNA_FCOE));
}

TEST_F(Construction, WritesAllObjectsToTheLog)
{
    // Give a NIC function a MAC address that is lower than all others of the adapter. The log must contain it as the
    // lowest address of the adapter.
    service.at(converged::NIC).set("PermanentMACAddress", "02-d0-f0-51-00-0f");
    rebuildModel();

    // The expected values describe the simulated adapters (see simulation/scenarios/converged*.tree). In the log, some
    // numbers are hexadecimal: for example, the time-out LDTO is 25, which the log shows as 19.
    const std::string log = readLog();
    const std::string newestAdapterTag = joinAsText(std::hex, service.tag(NEWEST_ADAPTER));
    const std::pair<const char*, std::string> parts[] = {
        {"numbers of functions",
         "CNA port count (iSCSI+NIC)   : 8\n"
         "FCoE port count              : 1\n"
         "iSCSI count                  : 1\n"
         "NIC count                    : 7\n"},
        {"an adapter", "Bandcore tag    : 0x" + newestAdapterTag + "\nManufacturer    : Dovove\n"},
        {"the lowest address of an adapter", "BaseMACAddr     : 02d0f051000f\n"},
        {"the word with its personality", "PersonalityManagementWord : 1c\n"},
        {"the time-outs of an iSCSI function", "  LDTO           : 19\n  DefaultETO     : 5a\n"},
        {"a PCI address", "  Bus            : 21 ,Device: 0 ,Function: 3\n"},
        {"an initiator", "    Virtual Board #: 0x100\n    HBA Name(Log)  : 02:d0:f0:51:00:13:00:00\n"},
        {"a virtual NIC", "  m_vNIC_Name    : backup\n"},
        {"a port with an FCoE function", "  FCoEWWPN  : 10:00:02:d0:f0:50:00:00\n"},
        {"the NIC functions of a port", "Physical Port: 0   NIC count: 2\n"},
        {"the list by board numbers", "first:257 .second: 02:d0:f0:51:00:10:00:00\n"},
        {"the list by current MAC addresses", " .second: 06-aa-00-00-00-21\n"},
    };
    for (const auto& [title, part] : parts)
        EXPECT_NE(log.find(part), std::string::npos) << "the log must contain " << title << ":\n" << part;
}
