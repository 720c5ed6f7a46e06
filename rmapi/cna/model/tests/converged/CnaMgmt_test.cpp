// run: simhost --scenario converged.scn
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

constexpr HBA_NAME GIVEN_MAC = {{0x06, 0xAA, 0, 0, 0, 0x21}};  // of SRIOV_NIC
constexpr char FIRST_NIC_NODE[] = "Bandcore1/NICPhysicalHBA0";

class Construction : public ModelTest {
protected:
    static std::string log()
    {
        char folder[256] = "";
        getOptDirPath(folder);
        std::ifstream file(std::string(folder) + "/logs/cnaboardmgmt.log");
        return joinAsText(file.rdbuf());
    }

    // Product data with these keywords and values in place of the node's own.
    void giveVpd(const char* function, const std::vector<std::pair<std::string, std::string>>& keywords)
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

TEST_F(Construction, InitiatorsAndNicsGetBoardNumbersInTurn)
{
    service.at(ISCSI).findOrCreate("LogicalHBA4").mergeKind("initiator");
    rebuildModel();
    HBA_NAME second = ISCSI_FUNCTION;
    second.wwn[6] = 1;
    const std::pair<HBA_NAME, int> boards[] = {
        {ISCSI_FUNCTION, 256}, {second, 257},   {FIRST_NIC, 258},   {SECOND_NIC, 259},
        {THIRD_NIC, 260},      {ROCE_NIC, 261}, {::SRIOV_NIC, 262}, {FCOE_FUNCTION, port(0x0714)->board}};
    for (const auto& [name, board] : boards) {
        HBA_NAME found{};
        EXPECT_EQ(RizGetBoardNumber(&name), board);
        EXPECT_EQ(RizGetCNAHbaName(board, &found), 0u);
        EXPECT_EQ(found, name) << board;
    }
    EXPECT_EQ(RizGetBoardNumber(&GIVEN_MAC), 262);
    EXPECT_EQ(RizGetCNAHbaName(265, &second), 2u);
    EXPECT_EQ(readCapability(FIRST_NIC, FEATURE_CNA_ISCSI_PHY_COUNT), 2u);
}

TEST_F(Construction, TagsLeadIntoTheTree)
{
    const int32_t secondTag = service.at(ISCSI).findOrCreate("LogicalHBA4").tag();
    rebuildModel();
    HBA_NAME second = ISCSI_FUNCTION;
    second.wwn[6] = 1;
    const int32_t older = service.tag(OLDER_ADAPTER), iscsi = service.tag(ISCSI);
    const struct {
        HBA_NAME name;
        uint32_t index;
        std::array<int32_t, 5> expected;  // status, the three tags, the index afterwards
    } rows[] = {
        {THIRD_NIC, 9, {0, older, service.tag(converged::NIC), 0, 9}},
        {ISCSI_FUNCTION, 0, {0, older, iscsi, service.tag(INITIATOR), 2}},
        {ISCSI_FUNCTION, 1, {0, older, iscsi, secondTag, 2}},
        {ISCSI_FUNCTION, 2, {6, older, iscsi, 0, 2}},
        {second, 9, {0, older, iscsi, secondTag, 9}},
        {FCOE_FUNCTION, 0, {2}},
        {FC_PORT, 0, {1}},
    };
    for (const auto& row : rows) {
        uint32_t asic = 0, physical = 0, logical = 0, index = row.index;
        const RM_STATUS status = RizGetCNATags(row.name, &asic, &physical, &logical, &index);
        EXPECT_THAT((std::array{status, asic, physical, logical, index}), testing::ElementsAreArray(row.expected));
    }
    for (const auto& [name, path] :
         {std::pair{FCOE_FUNCTION, PORT}, {THIRD_NIC, PORT}, {ISCSI_FUNCTION, SECOND_PORT}}) {
        uint32_t adapter = 0, port = 0;
        EXPECT_EQ(RizGetCNAPortDiscoConfigTagsByBoardNum(RizGetBoardNumber(&name), &adapter, &port), 0u);
        EXPECT_EQ(int32_t(adapter), older);
        EXPECT_EQ(int32_t(port), service.tag(path));
    }
}

TEST_F(Construction, CallsByNameReachTheirOwnNode)
{
    service.at(INITIATOR).setNumber("iSCSIQoS/MaxBytesPerSecond", 11);
    CRM_iSCSI_QoS qos{};
    EXPECT_EQ(CRM_iSCSI_GetQoS(ISCSI_FUNCTION, &qos), 0u);
    EXPECT_EQ(qos.MaxBytesPerSecond, 11);
    for (const HBA_NAME& other : {SECOND_NIC, FCOE_FUNCTION, FC_PORT})
        EXPECT_EQ(CRM_iSCSI_GetQoS(other, &qos), 106u);

    for (const auto& [name, status] :
         {std::pair{ISCSI_FUNCTION, 0u}, {FIRST_NIC, 0u}, {FCOE_FUNCTION, 106u}, {FC_PORT, 106u}}) {
        std::vector<uint8_t> data(1024);
        auto length = uint32_t(data.size());
        EXPECT_EQ(CRM_NIC_iSCSI_GetVPD(name, data.data(), &length), status);
        EXPECT_EQ(data[0], status ? 0 : 0x82);
    }
}

TEST_F(Construction, FunctionsKnowOneAnother)
{
    HBA_NAME names[3] = {}, found{};
    uint32_t count = 2;
    EXPECT_EQ(RizCNAGetFunctionsOnPort(FCOE_FUNCTION, names, &count), 7u);
    EXPECT_EQ(RizCNAGetFunctionsOnPort(FCOE_FUNCTION, names, &count), 0u);
    EXPECT_THAT(names, testing::ElementsAre(FIRST_NIC, THIRD_NIC, FCOE_FUNCTION));

    EXPECT_EQ(RizGetFunction0(ISCSI_FUNCTION, &found), 0u);
    EXPECT_EQ(found, FIRST_NIC);
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), 0u);
    EXPECT_EQ(found, FCOE_FUNCTION);
    EXPECT_EQ(RizGetFcoeWwpn(ROCE_NIC, &found), 1u);
    EXPECT_EQ(RizIsFCoEMapped(port(0x0714)->board), 1);
    for (const HBA_NAME& address : {GIVEN_MAC, ::SRIOV_NIC}) {
        found = {};
        EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&found, address), 0u);
        EXPECT_EQ(found, ::SRIOV_NIC);
        EXPECT_TRUE(hasFeature(address, FEATURE_MORVANE));
    }
    EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&found, FC_PORT), 1u);

    PciIds ids{.singleFunction = 9};
    ASSERT_TRUE(getOrReadPciIds(RizGetBoardNumber(&ISCSI_FUNCTION), ids));
    EXPECT_EQ(std::tuple(ids.device, ids.vendor, ids.subsystem, ids.subsystemVendor, ids.revision, ids.singleFunction),
              std::tuple(0x0712, 0xFD1F, 0xE722, 0xFD0F, 0x12, 0));

    ASSERT_EQ(RizInitCNAMgmt(1), 0u);  // a new model finds the FCoE port again
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), 0u);
}

TEST_F(Construction, AnFcoePortIsFoundByTheNameItWasDeliveredWith)
{
    port(0x0714)->wwpn[7] = 0x77;
    rebuildModel();
    HBA_NAME found{};
    EXPECT_EQ(RizGetFcoeWwpn(FIRST_NIC, &found), 0u);
    EXPECT_EQ(found, wwpnOf(port(0x0714)));
}

TEST_F(Construction, TheFirstFunctionOfANameKeepsIt)
{
    service.at(converged::NIC).set("PermanentMACAddress", "02-d0-f0-51-00-10");
    rebuildModel();
    EXPECT_EQ(text(FIRST_NIC, NicPortText803), "enp33s0f0");
}

TEST_F(Construction, DeviceIdsDecideTheFamily)
{
    controllersAreReadFirst = false;
    service.at(PORT).set("FCoEWWPN", "");
    const struct {
        uint16_t iscsi, nic, vendor;
        const char* revision;
        const char* model;
        bool isMorvane, isDirezov, isFirst;
    } rows[] = {
        {0x0712, 0x0700, 0xFD1F, "E3 B2", "VTe77745", false, false, true},  // iSCSI comes first
        {0x0702, 0x0710, 0xFD1F, "E2 B2", "VTe74745", false, false, false},
        {0x0722, 0x0710, 0xFD1F, "E4 B2", "VTe79744", true, false, false},
        {0x0712, 0x0720, 0xFD0F, "E4 B2", "VTe77745", false, false, false},  // the maker's own ids hold over it
        {0x0712, 0xE228, 0xFD0F, "0x12", "VTe77745", false, true, false},
        {0x0712, 0xE228, 0xFD1F, "E3 B2", "VTe77745", false, false, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        service.at(ISCSI).setHex("PCI/DeviceID", row.iscsi);
        service.at(FIRST_NIC_NODE).setHex("PCI/DeviceID", row.nic);
        service.at(FIRST_NIC_NODE).setHex("PCI/VendorID", row.vendor);
        rebuildModel();
        EXPECT_EQ(text(FIRST_NIC, HardwareVersion), row.revision);
        EXPECT_EQ(text(FIRST_NIC, Model), row.model);
        EXPECT_EQ(is_Morvane(SECOND_NIC), row.isMorvane);
        EXPECT_EQ(is_Direzov_CNA(SECOND_NIC), row.isDirezov);
        EXPECT_EQ(RizIsBC2(FIRST_NIC), row.isFirst);
    }
}

TEST_F(Construction, ProductDataCorrectTheService)
{
    giveVpd("Bandcore3/NICPhysicalHBA0", {{"V1", "Fast"}, {"V2", "KZ9"}, {"SN", "S1"}});
    giveVpd(converged::SRIOV_NIC, {{"V2", "second"}});
    rebuildModel();
    EXPECT_THAT(log(),
                HasSubstr("[InitNICMgmt]Replace current model: KZ14102\n             with VPD model:        KZ9"));
    EXPECT_EQ(RizRefreshCNAAttrs(ROCE_NIC, CNA_GROUP_ADAPTER), 0u);
    EXPECT_EQ(text(ROCE_NIC, Model), "KZ9");
    EXPECT_EQ(text(ROCE_NIC, ModelDescription), "Fast");
    EXPECT_EQ(text(ROCE_NIC, SerialNumber), "KZ50217003");

    service.at(NEWEST_ADAPTER).set("SerialNumber", "0");
    rebuildModel();
    char serial[3];
    EXPECT_EQ(RizGetVpdSerialNumber(::SRIOV_NIC, serial, sizeof serial), 0u);
    EXPECT_STREQ(serial, "S1");
    EXPECT_EQ(RizGetVpdSerialNumber(ROCE_NIC, serial, 2), 0u);
    EXPECT_STREQ(serial, "S");

    // Bytes that are no product data, and whose last entry would end behind them.
    service.at("Bandcore3/NICPhysicalHBA0").set("VPD/VPDData0", "5632ff41");
    rebuildModel();
    EXPECT_EQ(text(ROCE_NIC, Model), "KZ14102");
}

TEST_F(Construction, SerialNumbersAreMadeUpAndMakeCards)
{
    EXPECT_EQ(text(ROCE_NIC, AdapterIdString), "status 251");
    EXPECT_EQ(RizGetAsicNumber(ROCE_NIC), 0u);

    service::Node& newest = service.at(NEWEST_ADAPTER);
    newest.set("SerialNumber", "KZ50217001");
    service.at(PORT).set("PortName", "7");
    rebuildModel();
    EXPECT_EQ(text(FIRST_NIC, AdapterIdString), "17");
    EXPECT_EQ(text(ROCE_NIC, AdapterIdString), "12");
    EXPECT_EQ(RizGetAsicNumber(ROCE_NIC), 1u);
    EXPECT_EQ(RizGetAsicNumber(FCOE_FUNCTION), 2u);

    const std::pair<const char*, const char*> fallbacks[] = {{"SerialNumber", "OEM-7731"},
                                                             {"OEM/OEMSerialNumber", "DV-4402"},
                                                             {"OEM/DovoveSerialNumber", "TSN-2D0F0530020"}};
    for (const auto& [missing, serial] : fallbacks) {
        newest.set(missing, "n/a");
        rebuildModel();
        EXPECT_EQ(text(ROCE_NIC, SerialNumber), serial);
    }
    service.root().remove(service.at(OLDER_ADAPTER));
    service.root().remove(service.at(DEAD_ADAPTER));
    rebuildModel();
    EXPECT_EQ(text(ROCE_NIC, SerialNumber), "N/A");
}

TEST_F(Construction, AStepThatFailsStopsNoOther)
{
    service.injectFault({.verb = "list", .name = "PortDiscoveryAndConfiguration"});
    service.injectFault({.verb = "list", .name = "iSCSIPhysicalHBA"});
    rebuildModel();
    EXPECT_EQ(RizGetBoardNumber(&FIRST_NIC), 256);
    EXPECT_EQ(text(FIRST_NIC, Model), "status 1");  // it has no port
    EXPECT_EQ(readCapability(FIRST_NIC, 447), 1u);
    EXPECT_THAT(log(), HasSubstr("(MAL_GID_iSCSIPhysicalHBA)failed. Error= 114\n .BladeTag= "));

    service.injectFault({});
    rebuildModel();
    EXPECT_EQ(RizGetBoardNumber(&FIRST_NIC), -1);
    EXPECT_TRUE(hasFeature(FCOE_FUNCTION, FEATURE_CNA_FCOE));
}

TEST_F(Construction, TheLogShowsWhatWasFound)
{
    service.at(converged::NIC).set("PermanentMACAddress", "02-d0-f0-51-00-0f");
    rebuildModel();
    const std::string all = log();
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
