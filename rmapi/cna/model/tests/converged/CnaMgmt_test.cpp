// run: simhost --scenario converged.scn
#include "rmapi/cna/model/CnaMgmt.h"

#include <gmock/gmock.h>

#include <fstream>

#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/model/tests/converged/Asking.h"

using namespace converged;
using testing::HasSubstr;

namespace {

constexpr HBA_NAME THIRD_NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x14}};
constexpr HBA_NAME GIVEN_MAC = {{0x06, 0xAA, 0, 0, 0, 0x21}};  // of SRIOV_NIC
constexpr char FIRST_NIC_NODE[] = "Bandcore1/NICPhysicalHBA0";

class Construction : public ModelTest {
protected:
    static std::string log()
    {
        char folder[256] = "";
        getOptDirPath(folder);
        std::ifstream file(std::string(folder) + "/logs/cnaboardmgmt.log");
        return joined(file.rdbuf());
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
    service.at(ISCSI).make("LogicalHBA4").like("initiator");
    restart();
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
    EXPECT_EQ(capability(FIRST_NIC, FEATURE_CNA_ISCSI_PHY_COUNT), 2u);
}

TEST_F(Construction, TagsLeadIntoTheTree)
{
    const int32_t secondTag = service.at(ISCSI).make("LogicalHBA4").tag();
    restart();
    HBA_NAME second = ISCSI_FUNCTION;
    second.wwn[6] = 1;
    const int32_t older = service.tag(OLDER), iscsi = service.tag(ISCSI);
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
    ASSERT_TRUE(getPciIds(RizGetBoardNumber(&ISCSI_FUNCTION), ids));
    EXPECT_EQ(std::tuple(ids.device, ids.vendor, ids.subsystem, ids.subsystemVendor, ids.revision, ids.singleFunction),
              std::tuple(0x0712, 0xFD1F, 0xE722, 0xFD0F, 0x12, 0));

    ASSERT_EQ(RizInitCNAMgmt(1), 0u);  // a new model finds the FCoE port again
    EXPECT_EQ(RizGetFcoeWwpn(ISCSI_FUNCTION, &found), 0u);
}

TEST_F(Construction, AnFcoePortIsFoundByTheNameItWasDeliveredWith)
{
    port(0x0714)->wwpn[7] = 0x77;
    restart();
    HBA_NAME found{};
    EXPECT_EQ(RizGetFcoeWwpn(FIRST_NIC, &found), 0u);
    EXPECT_EQ(found, nameOf(port(0x0714)));
}
