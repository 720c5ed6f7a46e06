// CTest runs this file on a simulated host: --scenario odd_targets.scn
#include "RmNames.h"
#include "rmapi/reports/tests/FirstDhchap.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfStorage : public ReportTest {
protected:
    // The adapter and the targets of this port have unusual texts and sizes. See simulation/scenarios/odd_targets.scn.
    sim::Port& unusualPort = port(DIREZOV_G5);

    // DH-CHAP uses this name for the fabric, in place of the name of a target.
    static constexpr HBA_NAME FABRIC = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    static constexpr char UNUSUAL_PORT_NAME[] = "10:00:02:D0:F0:30:00:00";
};

TEST_F(ReportOfStorage, ShowsSizesOfLunsUpToFourTerabytes)
{
    // The first target has four LUNs. The scenario (odd_targets.scn) defines their numbers of blocks, from 2094080 to
    // 8589934592. The report also contains the LUNs of other targets, which do not matter here.
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", {"FcpLun", "LunCapacity", "BlockSize"}),
                testing::IsSupersetOf(
                    {"00 00 00 00 00 00 00 00|1022.50 MB|512 Bytes", "00 01 00 00 00 00 00 00|1.00 GB|512 Bytes",
                     "00 02 00 00 00 00 00 00|2.00 TB|512 Bytes", "00 03 00 00 00 00 00 00|4.00 TB|512 Bytes"}));
}

TEST_F(ReportOfStorage, ShowsNoSizeOfLargeLunIfLongScsiCommandFails)
{
    // The report reads the size of a LUN of more than 2 TB with a long SCSI command, which always fails here. So the
    // fourth LUN (4 TB) has no size.
    constexpr uint32_t ALWAYS = 0, FAILURE = 1;
    sim::injectFault({.call = "SendFcpCmd", .times = ALWAYS, .result = FAILURE});
    EXPECT_THAT(
        createReport(CSV).findCells("LUNInformation row", {"FcpLun", "LunCapacity", "BlockSize"}),
        testing::IsSupersetOf({"00 01 00 00 00 00 00 00|1.00 GB|512 Bytes", "00 03 00 00 00 00 00 00|n/a|n/a"}));
}

TEST_F(ReportOfStorage, StaysValidWithUnusualTexts)
{
    // The adapter has a model name with quotes, markup, a control character, an invalid character and a line break. The
    // CSV document shows the text up to the line break. The XML document omits or replaces some characters.
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_EQ(csv.findItems("AdapterInformation row").at(0).join({"Manufacturer", "Model", "SerialNumber"}),
              "Dovove|a,b\"c<d&e\x01"
              "f\xE9g|KZ30217001");
    EXPECT_EQ(xml.findItems("/AdapterInformation").at(0).join({"Manufacturer", "Model", "SerialNumber"}),
              "Dovove|a,bcdef?g h|KZ30217001");

    // The name of the first LUN's vendor contains such characters, too.
    EXPECT_EQ(csv.findItems("LUNInformation row").at(0).join({"VendorName", "Revision"}), "a,\"<&\x01\xE9|1.0 ");
    EXPECT_EQ(xml.findItems("/LUN").at(0).join({"VendorName", "Revision"}), "a,? |1.0 ");

    // The product data contain three additional entries. Their names "9 ", "9 " and "<\xE9" are not valid or not unique
    // as names of XML attributes, so they are changed.
    EXPECT_EQ(xml.findItems("/VPD").at(0).join({"SN", "V2", "_9_", "_9__2", "_"}),
              "KZ30217001|a,bcdef?g h|first|second|third");
    EXPECT_THAT(csv.findCells("VPD row").at(0), HasSubstr("|first|second|third"));
}

TEST_F(ReportOfStorage, ShowsDhchapSettingsOnlyForFabric)
{
    // The port has two targets, but the documents contain only its settings for the fabric, whose name consists of
    // bytes 0xFF. These settings are the defaults.
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_THAT(
        csv.findCells("DHCHAP row", {"PortWWN", "TargetWWN", "Mode", "Timeout", "DHPriority", "HashPriority"}),
        ElementsAre(UNUSUAL_PORT_NAME +
                    std::string("|FF:FF:FF:FF:FF:FF:FF:FF|disabled|45| 2048 : 1536 : 1280 : 1024 : Null|sha1 : md5")));
    EXPECT_THAT(xml.findCells("/DHCHAP/ConfigurationData", {"TimeOut", "Re-authenticate", "Re-authinterval"}),
                ElementsAre("45|disabled|"));

    // In this scenario, a target has the name that stands for the fabric. The list of targets must not show this name.
    EXPECT_THAT(csv.findCells("TargetInformation row", {"TargetPortWWN"}), Contains("Not Available"));
}

TEST_F(ReportOfStorage, ShowsDhchapSettingsOfBothVersionsButNoSecret)
{
    // The first port has settings of the type _RM_DHCHAP_CONFIG_V2, and a secret.
    constexpr uint32_t LIST_VERSION = 1, ENTRIES = 1;
    uint32_t listMemory[16] = {LIST_VERSION, ENTRIES};  // the header, and space for one entry
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(listMemory);
    list->entries[0] = {.localEntity = wwpnOf(unusualPort),
                        .remoteEntity = FABRIC,
                        .timeout = 30,
                        .mode = DHCHAP_ENABLED,
                        .typePriority = {1},
                        .hashPriority = {DHCHAP_MD5, DHCHAP_SHA1},
                        .groupPriority = {DHCHAP_GROUP_1024, DHCHAP_GROUP_1536},
                        .reauthInterval = 10};
    ASSERT_EQ(RM_SetAuthenticationConfigV2({}, wwpnOf(unusualPort), list), RM_STATUS_OK);
    constexpr uint32_t SECRET_LENGTH = 18;
    const _RM_DHCHAP_SECRETS_V2 secrets = {.localEntity = wwpnOf(unusualPort),
                                           .remoteEntity = FABRIC,
                                           .localSecret = {SECRET_LENGTH, DHCHAP_SECRET_TEXT, "never-shown-secret"},
                                           .remoteSecret = {0, DHCHAP_SECRET_NONE}};
    ASSERT_EQ(RM_SetAuthenticationSecret({}, wwpnOf(unusualPort), &secrets), RM_STATUS_OK);

    // Another port has settings of the older type _RM_DHCHAP_CONFIG. No simulated adapter supports this type. Therefore
    // the tests replace RM_GetAuthenticationConfig() by a function that returns the settings in dhchapV1Config (see
    // FirstDhchap.h).
    dhchapV1Config = _RM_DHCHAP_CONFIG{.localEntity = wwpnOf(port(PELLIX)),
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

    // The documents always show both hash functions, the preferred one first, although the second port uses only SHA1.
    // The first port has not tried to authenticate itself yet (INACTIVE). The state of the second port cannot be read,
    // because its adapter is older (UNKNOWN).
    const Items settings = xml.findItems("/DHCHAP/ConfigurationData");
    ASSERT_THAT(settings, SizeIs(2));
    EXPECT_THAT(settings[0].listFrom("TargetWWN"),
                ElementsAre("TargetWWN=FF:FF:FF:FF:FF:FF:FF:FF", "Mode=enabled", "TimeOut=30", "BiDirectional=disabled",
                            "Re-authenticate=enabled", "Re-authinterval=10 Minutes", "DHPriority= 1024 : 1536",
                            "HashPriority=md5 : sha1", "AuthenticationState=INACTIVE"));
    EXPECT_THAT(settings[1].listFrom("TargetWWN"),
                ElementsAre("TargetWWN=FF:FF:FF:FF:FF:FF:FF:FF", "Mode=passive", "TimeOut=20", "BiDirectional=enabled",
                            "Re-authenticate=disabled", "Re-authinterval=", "DHPriority= 1280 : Null",
                            "HashPriority=sha1 : md5", "AuthenticationState=UNKNOWN"));
    EXPECT_THAT(csv.findCells("DHCHAP row", {"Mode"}), ElementsAre("enabled", "passive"));
    EXPECT_THAT(csv.text + xml.text, Not(HasSubstr("never-shown"))) << "the secret must not be shown";
}

TEST_F(ReportOfStorage, ShowsNewNamesAsPendingBeforeRestart)
{
    // The port gets new names. It would use them only after a restart, and this test does not restart it.
    const HBA_NAME wwpn = {{0x10, 0, 2, 0xD0, 0xF0, 0x77, 0, 1}}, wwnn = {{0x20, 0, 2, 0xD0, 0xF0, 0x77, 0, 1}};
    RM_WWN_STATUS names;
    const auto changeNames = [&] {
        return RM_ChangeWWN({}, wwpnOf(unusualPort), wwpn, wwnn, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &names);
    };
    // The library can still be busy with reading the names of the ports. Then the change has to be repeated.
    RM_STATUS status = changeNames();
    while (status == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        status = changeNames();
    }
    ASSERT_EQ(status, RM_STATUS_OK);

    // The new names are pending. The port still uses its old name.
    EXPECT_EQ(createReport(CSV)
                  .findItems("WWNManagement row")
                  .at(0)
                  .join({"CurrentWWPN", "PendingWWPN", "PendingWWNN", "VolatileWWPN"}),
              UNUSUAL_PORT_NAME + std::string("|10:00:02:D0:F0:77:00:01|20:00:02:D0:F0:77:00:01|None"));
}

TEST_F(ReportOfStorage, ShowsLoopInXmlDocument)
{
    // An arbitrated loop connects the port with one other port. Each entry has the loop address of a port.
    EXPECT_THAT(createReport(XML).findCells("/LoopMap/Entry"), ElementsAre("EF|Not Local Adapter", "E8|Local Adapter"));
}
