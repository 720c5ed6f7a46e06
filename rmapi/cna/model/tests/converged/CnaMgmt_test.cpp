// run: simhost --scenario converged.scn
// Tests how the library creates the objects for converged adapters, and how it finds them by names and board numbers.
#include "rmapi/cna/model/CnaMgmt.h"

#include <gmock/gmock.h>

#include <fstream>

#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/model/tests/converged/Asking.h"

using namespace converged;
using testing::HasSubstr;

namespace {

constexpr HBA_NAME CURRENT_MAC = {{0x06, 0xAA, 0, 0, 0, 0x21}};  // the current address of SRIOV_NIC
constexpr char FIRST_NIC_NODE[] = "Bandcore1/NICPhysicalHBA0";
constexpr size_t INSTANCE_BYTE = 6;  // position of the initiator's number in the name of an iSCSI function

class Construction : public ModelTest {
protected:
    static std::string readLog()
    {
        char folder[256] = "";
        getOptDirPath(folder);
        std::ifstream file(std::string(folder) + "/logs/cnaboardmgmt.log");
        return joinAsText(file.rdbuf());
    }

    // Replaces the product data of a function by these keywords and values.
    void setProductData(const char* function, const std::vector<std::pair<std::string, std::string>>& keywords)
    {
        std::string entries;
        for (const auto& [keyword, value] : keywords)
            entries += keyword + char(value.size()) + value;
        const std::string vpd = std::string("\x82\1\0x\x90", 5) + char(entries.size()) + '\0' + entries + '\x78';
        service::Node& node = service.at(function).at("VPD");
        node.set("VPDData0", hexText(vpd.data(), vpd.size()));
        node.set("VPDData1", "");
        node.set("VPDData2", "");
    }
};

}  // namespace

TEST_F(Construction, InitiatorsAndNicFunctionsHaveConsecutiveBoardNumbers)
{
    // Add a second initiator to the iSCSI function.
    service.at(ISCSI).findOrCreate("LogicalHBA4").mergeKind("initiator");
    rebuildModel();
    HBA_NAME secondInitiator = ISCSI_FUNCTION;
    secondInitiator.wwn[INSTANCE_BYTE] = 1;

    const std::pair<HBA_NAME, int> boards[] = {
        {ISCSI_FUNCTION, 256}, {secondInitiator, 257}, {FIRST_NIC, 258},   {SECOND_NIC, 259},
        {THIRD_NIC, 260},      {ROCE_NIC, 261},        {::SRIOV_NIC, 262}, {FCOE_FUNCTION, port(0x0714)->board}};
    for (const auto& [name, board] : boards) {
        HBA_NAME found{};
        EXPECT_EQ(RizGetBoardNumber(&name), board);
        EXPECT_EQ(RizGetCNAHbaName(board, &found), RM_STATUS_OK);
        EXPECT_EQ(found, name) << board;
    }

    // A function is also found by its current MAC address. There is no board number 265.
    EXPECT_EQ(RizGetBoardNumber(&CURRENT_MAC), 262);
    EXPECT_EQ(RizGetCNAHbaName(265, &secondInitiator), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(readCapability(FIRST_NIC, FEATURE_CNA_ISCSI_PHY_COUNT), 2u);
}

TEST_F(Construction, FindsTheTagsOfFunctionsAndPorts)
{
    // Add a second initiator to the iSCSI function.
    const int32_t secondTag = service.at(ISCSI).findOrCreate("LogicalHBA4").tag();
    rebuildModel();
    HBA_NAME secondInitiator = ISCSI_FUNCTION;
    secondInitiator.wwn[INSTANCE_BYTE] = 1;
    const int32_t older = service.tag(OLDER_ADAPTER), iscsi = service.tag(ISCSI);
    const struct {
        HBA_NAME name;
        uint32_t index;  // selects an initiator, if `name` is the name of the iSCSI function
        RM_STATUS status;
        int32_t controllerTag, functionTag, initiatorTag;
        uint32_t newIndex;  // the number of initiators, or the old value
    } rows[] = {
        {THIRD_NIC, 9, RM_STATUS_OK, older, service.tag(converged::NIC), 0, 9},
        {ISCSI_FUNCTION, 0, RM_STATUS_OK, older, iscsi, service.tag(INITIATOR), 2},
        {ISCSI_FUNCTION, 1, RM_STATUS_OK, older, iscsi, secondTag, 2},
        {ISCSI_FUNCTION, 2, RM_STATUS_ERROR_ILLEGAL_INDEX, older, iscsi, 0, 2},
        {secondInitiator, 9, RM_STATUS_OK, older, iscsi, secondTag, 9},
        {FCOE_FUNCTION, 0, RM_STATUS_ERROR_NOT_SUPPORTED, 0, 0, 0, 0},
        {FC_PORT, 0, RM_STATUS_ERROR, 0, 0, 0, 0},
    };
    for (const auto& row : rows) {
        uint32_t asic = 0, physical = 0, logical = 0, index = row.index;
        const RM_STATUS status = RizGetCNATags(row.name, &asic, &physical, &logical, &index);
        EXPECT_THAT(
            (std::array{status, asic, physical, logical, index}),
            testing::ElementsAre(row.status, row.controllerTag, row.functionTag, row.initiatorTag, row.newIndex));
    }

    // The tags of the ports.
    for (const auto& [name, path] :
         {std::pair{FCOE_FUNCTION, PORT}, {THIRD_NIC, PORT}, {ISCSI_FUNCTION, SECOND_PORT}}) {
        uint32_t adapter = 0, port = 0;
        EXPECT_EQ(RizGetCNAPortDiscoConfigTagsByBoardNum(RizGetBoardNumber(&name), &adapter, &port), RM_STATUS_OK);
        EXPECT_EQ(int32_t(adapter), older);
        EXPECT_EQ(int32_t(port), service.tag(path));
    }
}

TEST_F(Construction, CallsByNameReachTheNamedFunction)
{
    // Only iSCSI functions have a quality of service.
    service.at(INITIATOR).setNumber("iSCSIQoS/MaxBytesPerSecond", 11);
    CRM_iSCSI_QoS qos{};
    EXPECT_EQ(CRM_iSCSI_GetQoS(ISCSI_FUNCTION, &qos), RM_STATUS_OK);
    EXPECT_EQ(qos.MaxBytesPerSecond, 11);
    for (const HBA_NAME& other : {SECOND_NIC, FCOE_FUNCTION, FC_PORT})
        EXPECT_EQ(CRM_iSCSI_GetQoS(other, &qos), RM_STATUS_ERROR_ILLEGAL_MAC);

    // Only iSCSI and NIC functions have product data in the management service. The data begins with the byte 0x82.
    for (const auto& [name, status] : {std::pair{ISCSI_FUNCTION, RM_STATUS_OK},
                                       {FIRST_NIC, RM_STATUS_OK},
                                       {FCOE_FUNCTION, RM_STATUS_ERROR_ILLEGAL_MAC},
                                       {FC_PORT, RM_STATUS_ERROR_ILLEGAL_MAC}}) {
        std::vector<uint8_t> data(1024);
        auto length = uint32_t(data.size());
        EXPECT_EQ(CRM_NIC_iSCSI_GetVPD(name, data.data(), &length), status);
        EXPECT_EQ(data[0], status == RM_STATUS_OK ? 0x82 : 0);
    }
}

TEST_F(Construction, FindsTheOtherFunctionsOfAnAdapter)
{
    // List the functions of the same port. The first list is too small.
    HBA_NAME names[3] = {}, found{};
    uint32_t count = 2;
    EXPECT_EQ(RizCNAGetFunctionsOnPort(FCOE_FUNCTION, names, &count), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(RizCNAGetFunctionsOnPort(FCOE_FUNCTION, names, &count), RM_STATUS_OK);
    EXPECT_THAT(names, testing::ElementsAre(FIRST_NIC, THIRD_NIC, FCOE_FUNCTION));

    // Find the function with the PCI function number 0, and the FCoE function. ROCE_NIC belongs to an adapter without
    // FCoE.
    EXPECT_EQ(RizGetFunction0(ISCSI_FUNCTION, &found), RM_STATUS_OK);
    EXPECT_EQ(found, FIRST_NIC);
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), RM_STATUS_OK);
    EXPECT_EQ(found, FCOE_FUNCTION);
    EXPECT_EQ(RizGetFcoeWwpn(ROCE_NIC, &found), RM_STATUS_ERROR);
    EXPECT_EQ(RizIsFCoEMapped(port(0x0714)->board), 1);

    // A function is found by its current and by its permanent MAC address.
    for (const HBA_NAME& address : {CURRENT_MAC, ::SRIOV_NIC}) {
        found = {};
        EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&found, address), RM_STATUS_OK);
        EXPECT_EQ(found, ::SRIOV_NIC);
        EXPECT_TRUE(hasFeature(address, FEATURE_MORVANE));
    }
    EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&found, FC_PORT), RM_STATUS_ERROR);

    // Read the PCI IDs of the iSCSI function.
    PciIds ids{.singleFunction = 9};
    ASSERT_TRUE(getOrReadPciIds(RizGetBoardNumber(&ISCSI_FUNCTION), ids));
    EXPECT_EQ(std::tuple(ids.device, ids.vendor, ids.subsystem, ids.subsystemVendor, ids.revision, ids.singleFunction),
              std::tuple(0x0712, 0xFD1F, 0xE722, 0xFD0F, 0x12, 0));

    // After all objects have been created again, the FCoE function is found again.
    ASSERT_EQ(RizInitCNAMgmt(1), RM_STATUS_OK);
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), RM_STATUS_OK);
}

TEST_F(Construction, FindsAnFcoePortByItsFactoryName)
{
    // Change the current name of the port. Its factory name remains the same.
    port(0x0714)->wwpn[7] = 0x77;
    rebuildModel();
    HBA_NAME found{};
    EXPECT_EQ(RizGetFcoeWwpn(FIRST_NIC, &found), RM_STATUS_OK);
    EXPECT_EQ(found, wwpnOf(port(0x0714)));
}

TEST_F(Construction, IfTwoFunctionsHaveTheSameNameTheFirstIsFound)
{
    // The third NIC function has the same address as the first.
    service.at(converged::NIC).set("PermanentMACAddress", "02-d0-f0-51-00-10");
    rebuildModel();
    EXPECT_EQ(readAttributeText(FIRST_NIC, NicPortText803), "enp33s0f0");
}

TEST_F(Construction, DeviceIdsDetermineTheFamily)
{
    // The description of the adapter also contains the generation. The library must not have read this description yet.
    controllersAreReadFirst = false;
    service.at(PORT).set("FCoEWWPN", "");
    const struct {
        uint16_t iscsiDevice, nicDevice, nicVendor;
        const char* hardwareVersion;
        const char* model;
        bool isMorvane, isDirezov, isFirstGeneration;
    } rows[] = {
        // The iSCSI function is created first, so its device ID decides.
        {0x0712, 0x0700, 0xFD1F, "E3 B2", "VTe77745", false, false, true},
        {0x0702, 0x0710, 0xFD1F, "E2 B2", "VTe74745", false, false, false},
        {0x0722, 0x0710, 0xFD1F, "E4 B2", "VTe79744", true, false, false},
        // If the vendor ID of the NIC function is 0xFD0F, these device IDs of the NIC function decide instead.
        {0x0712, 0x0720, 0xFD0F, "E4 B2", "VTe77745", false, false, false},
        {0x0712, 0xE228, 0xFD0F, "0x12", "VTe77745", false, true, false},
        {0x0712, 0xE228, 0xFD1F, "E3 B2", "VTe77745", false, false, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        service.at(ISCSI).setHex("PCI/DeviceID", row.iscsiDevice);
        service.at(FIRST_NIC_NODE).setHex("PCI/DeviceID", row.nicDevice);
        service.at(FIRST_NIC_NODE).setHex("PCI/VendorID", row.nicVendor);
        rebuildModel();
        EXPECT_EQ(readAttributeText(FIRST_NIC, HardwareVersion), row.hardwareVersion);
        EXPECT_EQ(readAttributeText(FIRST_NIC, Model), row.model);
        EXPECT_EQ(is_Morvane(SECOND_NIC), row.isMorvane);
        EXPECT_EQ(is_Direzov_CNA(SECOND_NIC), row.isDirezov);
        EXPECT_EQ(RizIsBC2(FIRST_NIC), row.isFirstGeneration);
    }
}

TEST_F(Construction, ProductDataHasPriorityOverTheService)
{
    // Only the product data of the first NIC function counts. The service has a valid serial number.
    setProductData("Bandcore3/NICPhysicalHBA0", {{"V1", "Fast"}, {"V2", "KZ9"}, {"SN", "S1"}});
    setProductData(converged::SRIOV_NIC, {{"V2", "second"}});
    rebuildModel();
    EXPECT_THAT(readLog(),
                HasSubstr("[InitNICMgmt]Replace current model: KZ14102\n             with VPD model:        KZ9"));
    EXPECT_EQ(RizRefreshCNAAttrs(ROCE_NIC, CNA_GROUP_ADAPTER), RM_STATUS_OK);
    EXPECT_EQ(readAttributeText(ROCE_NIC, Model), "KZ9");
    EXPECT_EQ(readAttributeText(ROCE_NIC, ModelDescription), "Fast");
    EXPECT_EQ(readAttributeText(ROCE_NIC, SerialNumber), "KZ50217003");

    // The serial number "0" is replaced by that of the product data. It is cut to the size of the buffer.
    service.at(NEWEST_ADAPTER).set("SerialNumber", "0");
    rebuildModel();
    char serial[3];
    EXPECT_EQ(RizGetVpdSerialNumber(::SRIOV_NIC, serial, sizeof serial), RM_STATUS_OK);
    EXPECT_STREQ(serial, "S1");
    EXPECT_EQ(RizGetVpdSerialNumber(ROCE_NIC, serial, 2), RM_STATUS_OK);
    EXPECT_STREQ(serial, "S");

    // These bytes are not valid product data: the entry "V2" has a length of 255, but only one byte follows.
    service.at("Bandcore3/NICPhysicalHBA0").set("VPD/VPDData0", "5632ff41");
    rebuildModel();
    EXPECT_EQ(readAttributeText(ROCE_NIC, Model), "KZ14102");
}

TEST_F(Construction, ControllersWithTheSameSerialNumberAreOneCard)
{
    // At first, the controllers have different serial numbers.
    EXPECT_EQ(readAttributeText(ROCE_NIC, AdapterIdString), STATUS_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizGetAsicNumber(ROCE_NIC), 0u);

    // Then two controllers have the same serial number.
    service::Node& newest = service.at(NEWEST_ADAPTER);
    newest.set("SerialNumber", "KZ50217001");
    service.at(PORT).set("PortName", "7");
    rebuildModel();
    EXPECT_EQ(readAttributeText(FIRST_NIC, AdapterIdString), "17");
    EXPECT_EQ(readAttributeText(ROCE_NIC, AdapterIdString), "12");
    EXPECT_EQ(RizGetAsicNumber(ROCE_NIC), 1u);
    EXPECT_EQ(RizGetAsicNumber(FCOE_FUNCTION), 2u);

    // If a serial number is missing, the library takes the next one. The last is made from a MAC address.
    const std::pair<const char*, const char*> fallbacks[] = {{"SerialNumber", "OEM-7731"},
                                                             {"OEM/OEMSerialNumber", "DV-4402"},
                                                             {"OEM/DovoveSerialNumber", "TSN-2D0F0530020"}};
    for (const auto& [missing, serial] : fallbacks) {
        newest.set(missing, "n/a");
        rebuildModel();
        EXPECT_EQ(readAttributeText(ROCE_NIC, SerialNumber), serial);
    }

    // A single controller does not need a serial number of its own.
    service.root().remove(service.at(OLDER_ADAPTER));
    service.root().remove(service.at(DEAD_ADAPTER));
    rebuildModel();
    EXPECT_EQ(readAttributeText(ROCE_NIC, SerialNumber), "N/A");
}

TEST_F(Construction, ContinuesAfterAFailedStep)
{
    // The ports and the iSCSI functions cannot be listed. The NIC functions are created nevertheless.
    service.injectFault({.verb = "list", .name = "PortDiscoveryAndConfiguration"});
    service.injectFault({.verb = "list", .name = "iSCSIPhysicalHBA"});
    rebuildModel();
    EXPECT_EQ(RizGetBoardNumber(&FIRST_NIC), 256);
    EXPECT_EQ(readAttributeText(FIRST_NIC, Model), STATUS_ERROR) << "the function has no port";
    constexpr uint32_t HAS_LOOPBACK = 447;  // this capability has no name in RmAttributes.h
    EXPECT_EQ(readCapability(FIRST_NIC, HAS_LOOPBACK), 1u);
    EXPECT_THAT(readLog(), HasSubstr("(MAL_GID_iSCSIPhysicalHBA)failed. Error= 114\n .BladeTag= "));

    // All calls to the service fail. The FCoE port of the inventory still has its capabilities.
    service.injectFault({});
    rebuildModel();
    EXPECT_EQ(RizGetBoardNumber(&FIRST_NIC), -1);
    EXPECT_TRUE(hasFeature(FCOE_FUNCTION, FEATURE_CNA_FCOE));
}

TEST_F(Construction, WritesAllObjectsToTheLog)
{
    // This address becomes the lowest one of the adapter.
    service.at(converged::NIC).set("PermanentMACAddress", "02-d0-f0-51-00-0f");
    rebuildModel();
    const std::string all = readLog();
    for (const std::string& part : {
             joinAsText("CNA port count (iSCSI+NIC)   : 8\nFCoE port count              : 1\n"
                        "iSCSI count                  : 1\nNIC count                    : 7\n"),
             joinAsText("Bandcore tag    : 0x", std::hex, service.tag(NEWEST_ADAPTER), "\nManufacturer    : Dovove\n"),
             joinAsText("BaseMACAddr     : 02d0f051000f\n"),
             joinAsText("PersonalityManagementWord : 1c\n"),
             joinAsText("  LDTO           : 19\n  DefaultETO     : 5a\n"),
             joinAsText("  Bus            : 21 ,Device: 0 ,Function: 3\n"),
             joinAsText("    Virtual Board #: 0x100\n    HBA Name(Log)  : 02:d0:f0:51:00:13:00:00\n"),
             joinAsText("  m_vNIC_Name    : backup\n"),
             joinAsText("  FCoEWWPN  : 10:00:02:d0:f0:50:00:00\n"),
             joinAsText("Physical Port: 0   NIC count: 2\n"),
             joinAsText("first:257 .second: 02:d0:f0:51:00:10:00:00\n"),
             joinAsText(" .second: 06-aa-00-00-00-21\n"),
         })
        EXPECT_NE(all.find(part), std::string::npos) << part;
}
