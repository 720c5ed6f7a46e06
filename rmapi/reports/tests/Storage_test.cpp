// run: simhost --scenario odd_targets.scn
#include "RmNames.h"
#include "rmapi/reports/tests/FirstDhchap.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfStorage : public ReportTest {
protected:
    sim::Port& odd = port(0xE200);
    static constexpr HBA_NAME FABRIC = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    static constexpr char ODD[] = "10:00:02:D0:F0:30:00:00";
};

TEST_F(ReportOfStorage, SizesUpToFourTerabytes)
{
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", {"FcpLun", "LunCapacity", "BlockSize"}),
                testing::IsSupersetOf(
                    {"00 00 00 00 00 00 00 00|1022.50 MB|512 Bytes", "00 01 00 00 00 00 00 00|1.00 GB|512 Bytes",
                     "00 02 00 00 00 00 00 00|2.00 TB|512 Bytes", "00 03 00 00 00 00 00 00|4.00 TB|512 Bytes"}));
}

TEST_F(ReportOfStorage, ASizeThatOnlyTheLongCommandTellsIsUnknownWithoutIt)
{
    sim::injectFault({.call = "SendFcpCmd", .times = 0, .result = 1});
    EXPECT_THAT(
        createReport(CSV).findCells("LUNInformation row", {"FcpLun", "LunCapacity", "BlockSize"}),
        testing::IsSupersetOf({"00 01 00 00 00 00 00 00|1.00 GB|512 Bytes", "00 03 00 00 00 00 00 00|n/a|n/a"}));
}

TEST_F(ReportOfStorage, OddTextsSpoilNoNeighbour)
{
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_EQ(csv.findItems("AdapterInformation row").at(0)({"Manufacturer", "Model", "SerialNumber"}),
              "Dovove|a,b\"c<d&e\x01"
              "f\xE9g|KZ30217001");
    EXPECT_EQ(xml.findItems("/AdapterInformation").at(0)({"Manufacturer", "Model", "SerialNumber"}),
              "Dovove|a,bcdef?g h|KZ30217001");
    EXPECT_EQ(csv.findItems("LUNInformation row").at(0)({"VendorName", "Revision"}), "a,\"<&\x01\xE9|1.0 ");
    EXPECT_EQ(xml.findItems("/LUN").at(0)({"VendorName", "Revision"}), "a,? |1.0 ");
    EXPECT_EQ(xml.findItems("/VPD").at(0)({"SN", "V2", "_9_", "_9__2", "_"}), "KZ30217001|a,bcdef?g h|first|second|third");
    EXPECT_THAT(csv.findCells("VPD row").at(0), HasSubstr("|first|second|third"));
}

TEST_F(ReportOfStorage, DhchapShowsForTheFabricAlone)
{
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_THAT(
        csv.findCells("DHCHAP row", {"PortWWN", "TargetWWN", "Mode", "Timeout", "DHPriority", "HashPriority"}),
        ElementsAre(ODD +
                    std::string("|FF:FF:FF:FF:FF:FF:FF:FF|disabled|45| 2048 : 1536 : 1280 : 1024 : Null|sha1 : md5")));
    EXPECT_THAT(xml.findCells("/DHCHAP/ConfigurationData", {"TimeOut", "Re-authenticate", "Re-authinterval"}),
                ElementsAre("45|disabled|"));
    EXPECT_THAT(csv.findCells("TargetInformation row", {"TargetPortWWN"}), Contains("Not Available"));
}

TEST_F(ReportOfStorage, DhchapOfBothVersionsShowsAsItWasSetButNoSecret)
{
    uint32_t room[16] = {1, 1};  // a list of one entry
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(room);
    list->entries[0] = {wwpnOf(odd), FABRIC, 30, 2, 0, {1}, {1, 2}, {2, 4}, 10};
    ASSERT_EQ(RM_SetAuthenticationConfigV2({}, wwpnOf(odd), list), 0u);
    const _RM_DHCHAP_SECRETS_V2 secrets = {
        wwpnOf(odd), FABRIC, {18, DHCHAP_SECRET_TEXT, "never-shown-secret"}, {0, DHCHAP_SECRET_NONE}};
    ASSERT_EQ(RM_SetAuthenticationSecret({}, wwpnOf(odd), &secrets), 0u);
    dhchapV1Config = {wwpnOf(port(0xF100)), FABRIC, 20, 3, 1, {1}, {2}, {3, 1}, 0};
    const Document csv = createReport(CSV), xml = createReport(XML);
    dhchapV1Config.reset();

    EXPECT_THAT(
        xml.findCells("/DHCHAP/ConfigurationData"),
        ElementsAre("FF:FF:FF:FF:FF:FF:FF:FF|enabled|30|disabled|enabled|10 Minutes| 1024 : 1536|md5 : sha1|INACTIVE",
                    "FF:FF:FF:FF:FF:FF:FF:FF|passive|20|enabled|disabled|| 1280 : Null|sha1 : md5|UNKNOWN"));
    EXPECT_THAT(csv.findCells("DHCHAP row", {"Mode"}), ElementsAre("enabled", "passive"));
    EXPECT_THAT(csv.text + xml.text, Not(HasSubstr("never-shown")));
}

TEST_F(ReportOfStorage, APendingNameShowsAsPending)
{
    const HBA_NAME wwpn = {{0x10, 0, 2, 0xD0, 0xF0, 0x77, 0, 1}}, wwnn = {{0x20, 0, 2, 0xD0, 0xF0, 0x77, 0, 1}};
    RM_WWN_STATUS names;
    RM_STATUS status;
    while ((status = RM_ChangeWWN({}, wwpnOf(odd), wwpn, wwnn, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &names)) == 97)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ASSERT_EQ(status, 0u);
    EXPECT_EQ(createReport(CSV).findItems("WWNManagement row").at(0)({"CurrentWWPN", "PendingWWPN", "PendingWWNN", "VolatileWWPN"}),
              ODD + std::string("|10:00:02:D0:F0:77:00:01|20:00:02:D0:F0:77:00:01|None"));
}

TEST_F(ReportOfStorage, ALoopShowsInTheXml)
{
    EXPECT_THAT(createReport(XML).findCells("/LoopMap/Entry"), ElementsAre("EF|Not Local Adapter", "E8|Local Adapter"));
}
