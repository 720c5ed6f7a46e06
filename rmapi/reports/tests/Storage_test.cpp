// run: simhost --scenario odd_targets.scn
#include "RmNames.h"
#include "rmapi/reports/tests/FirstDhchap.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfStorage : public ReportTest {
protected:
    sim::Port& oddPort = port(0xE200);  // its adapter and targets have unusual texts and sizes
    static constexpr HBA_NAME FABRIC = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    static constexpr char ODD_PORT_NAME[] = "10:00:02:D0:F0:30:00:00";
};

TEST_F(ReportOfStorage, ShowsSizesOfLunsUpToFourTerabytes)
{
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", {"FcpLun", "LunCapacity", "BlockSize"}),
                testing::IsSupersetOf(
                    {"00 00 00 00 00 00 00 00|1022.50 MB|512 Bytes", "00 01 00 00 00 00 00 00|1.00 GB|512 Bytes",
                     "00 02 00 00 00 00 00 00|2.00 TB|512 Bytes", "00 03 00 00 00 00 00 00|4.00 TB|512 Bytes"}));
}

TEST_F(ReportOfStorage, ShowsNoSizeOfLargeLunIfLongScsiCommandFails)
{
    // This call of the driver library fails. It sends the long command that reads the size of LUNs of more than 2 TB.
    sim::injectFault({.call = "SendFcpCmd", .times = 0, .result = 1});
    EXPECT_THAT(
        createReport(CSV).findCells("LUNInformation row", {"FcpLun", "LunCapacity", "BlockSize"}),
        testing::IsSupersetOf({"00 01 00 00 00 00 00 00|1.00 GB|512 Bytes", "00 03 00 00 00 00 00 00|n/a|n/a"}));
}

TEST_F(ReportOfStorage, StaysValidWithUnusualTexts)
{
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_EQ(csv.findItems("AdapterInformation row").at(0).join({"Manufacturer", "Model", "SerialNumber"}),
              "Dovove|a,b\"c<d&e\x01"
              "f\xE9g|KZ30217001");
    EXPECT_EQ(xml.findItems("/AdapterInformation").at(0).join({"Manufacturer", "Model", "SerialNumber"}),
              "Dovove|a,bcdef?g h|KZ30217001");
    EXPECT_EQ(csv.findItems("LUNInformation row").at(0).join({"VendorName", "Revision"}), "a,\"<&\x01\xE9|1.0 ");
    EXPECT_EQ(xml.findItems("/LUN").at(0).join({"VendorName", "Revision"}), "a,? |1.0 ");
    EXPECT_EQ(xml.findItems("/VPD").at(0).join({"SN", "V2", "_9_", "_9__2", "_"}),
              "KZ30217001|a,bcdef?g h|first|second|third");
    EXPECT_THAT(csv.findCells("VPD row").at(0), HasSubstr("|first|second|third"));
}

TEST_F(ReportOfStorage, ShowsDhchapSettingsOnlyForFabric)
{
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_THAT(
        csv.findCells("DHCHAP row", {"PortWWN", "TargetWWN", "Mode", "Timeout", "DHPriority", "HashPriority"}),
        ElementsAre(ODD_PORT_NAME +
                    std::string("|FF:FF:FF:FF:FF:FF:FF:FF|disabled|45| 2048 : 1536 : 1280 : 1024 : Null|sha1 : md5")));
    EXPECT_THAT(xml.findCells("/DHCHAP/ConfigurationData", {"TimeOut", "Re-authenticate", "Re-authinterval"}),
                ElementsAre("45|disabled|"));
    EXPECT_THAT(csv.findCells("TargetInformation row", {"TargetPortWWN"}), Contains("Not Available"));
}

TEST_F(ReportOfStorage, ShowsDhchapSettingsOfBothVersionsButNoSecret)
{
    // The first port has settings of version 2, and a secret.
    uint32_t buffer[16] = {1, 1};  // the version of the list, and the number of entries
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(buffer);
    list->entries[0] = {.localEntity = wwpnOf(oddPort),
                        .remoteEntity = FABRIC,
                        .timeout = 30,
                        .mode = DHCHAP_ENABLED,
                        .typePriority = {1},
                        .hashPriority = {DHCHAP_MD5, DHCHAP_SHA1},
                        .groupPriority = {DHCHAP_GROUP_1024, DHCHAP_GROUP_1536},
                        .reauthInterval = 10};
    ASSERT_EQ(RM_SetAuthenticationConfigV2({}, wwpnOf(oddPort), list), RM_STATUS_OK);
    const _RM_DHCHAP_SECRETS_V2 secrets = {.localEntity = wwpnOf(oddPort),
                                           .remoteEntity = FABRIC,
                                           .localSecret = {18, DHCHAP_SECRET_TEXT, "never-shown-secret"},
                                           .remoteSecret = {0, DHCHAP_SECRET_NONE}};
    ASSERT_EQ(RM_SetAuthenticationSecret({}, wwpnOf(oddPort), &secrets), RM_STATUS_OK);

    // Another port has settings of version 1.
    dhchapV1Config = _RM_DHCHAP_CONFIG{.localEntity = wwpnOf(port(0xF100)),
                                       .remoteEntity = FABRIC,
                                       .timeout = 20,
                                       .mode = DHCHAP_PASSIVE,
                                       .flags = DHCHAP_BIDIRECTIONAL,
                                       .typePriority = {1},
                                       .hashPriority = {DHCHAP_SHA1},
                                       .groupPriority = {DHCHAP_GROUP_1280, DHCHAP_GROUP_NULL},
                                       .reauthInterval = 0};
    const Document csv = createReport(CSV), xml = createReport(XML);
    dhchapV1Config.reset();

    EXPECT_THAT(
        xml.findCells("/DHCHAP/ConfigurationData"),
        ElementsAre("FF:FF:FF:FF:FF:FF:FF:FF|enabled|30|disabled|enabled|10 Minutes| 1024 : 1536|md5 : sha1|INACTIVE",
                    "FF:FF:FF:FF:FF:FF:FF:FF|passive|20|enabled|disabled|| 1280 : Null|sha1 : md5|UNKNOWN"));
    EXPECT_THAT(csv.findCells("DHCHAP row", {"Mode"}), ElementsAre("enabled", "passive"));
    EXPECT_THAT(csv.text + xml.text, Not(HasSubstr("never-shown")));
}

TEST_F(ReportOfStorage, ShowsPendingNameUntilRestart)
{
    const HBA_NAME wwpn = {{0x10, 0, 2, 0xD0, 0xF0, 0x77, 0, 1}}, wwnn = {{0x20, 0, 2, 0xD0, 0xF0, 0x77, 0, 1}};
    RM_WWN_STATUS names;
    const auto changeNames = [&] {
        return RM_ChangeWWN({}, wwpnOf(oddPort), wwpn, wwnn, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &names);
    };
    // The library can still be busy with reading the names of the ports.
    RM_STATUS status = changeNames();
    while (status == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        status = changeNames();
    }
    ASSERT_EQ(status, RM_STATUS_OK);

    EXPECT_EQ(createReport(CSV)
                  .findItems("WWNManagement row")
                  .at(0)
                  .join({"CurrentWWPN", "PendingWWPN", "PendingWWNN", "VolatileWWPN"}),
              ODD_PORT_NAME + std::string("|10:00:02:D0:F0:77:00:01|20:00:02:D0:F0:77:00:01|None"));
}

TEST_F(ReportOfStorage, ShowsLoopInXmlDocument)
{
    EXPECT_THAT(createReport(XML).findCells("/LoopMap/Entry"), ElementsAre("EF|Not Local Adapter", "E8|Local Adapter"));
}
