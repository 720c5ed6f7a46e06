// CTest runs this file on a simulated host: --net jni-fip=10.87.0.1
// docs/testing.md explains this option.
//
// With FIP, an FCoE port finds its switch. The FIP settings are the parameters ("cin" in Java), and a connect list. Its
// first entry ("cee") contains the fabric and the switch that the port may use.
#include "RmFcoe.h"
#include "jni/cna/tests/CnaTest.h"

using testing::_;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr HBA_NAME FABRIC = {{0x10, 1, 2, 3, 4, 5, 6, 0xF7}}, SWITCH = {{0x20, 9, 8, 7, 6, 5, 4, 0xF3}};

// Flags of an entry in the connect list
constexpr int NAMES_GIVEN = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME, VLAN_IS_VALID = 0x20;

class Fip : public CnaTest {
protected:
    static constexpr char ENTRY[] = "entry of the connect list", PARAMETERS[] = "parameters";

    Fip() : CnaTest("jni-fip=10.87.0.2") {}

    // Returns new FIP settings: the parameters (cin), and an entry of the connect list (cee). Both are marked as
    // changed, so natives write both.
    static Java createChangedSettings()
    {
        return createObject("JxFcoeFipInfo")
            .set("ceeChangedFlag", true)
            .set("cinChangedFlag", true)
            .set("version", 1)
            .set("ceeVersion", 1)
            .set("fcMap", 0x123)              // only the lowest byte counts
            .set("cinVlanId", 0x10000 + 301)  // only the lower 16 bits count
            .set("ceeVlanId", 402)
            .set("ceeVlanIDValid", 1)
            .set("ceeFlags", NAMES_GIVEN)
            .set("fabricName", FABRIC)
            .set("switchName", SWITCH);
    }
    Java writeSettings(const Java& settings) const { return callNative("JniSetFip", {host, FCOE_FUNCTION, settings}); }
    // Returns which parts have been written since the last call.
    Titles takeWrittenParts() const
    {
        return takeRequests({{opcodes::SET_FCOE_CONNECT_LIST, ENTRY}, {opcodes::SET_FIP_SETTINGS, PARAMETERS}});
    }

    // Returns the entry in the connect list of the port, without the use of a native.
    static RM_FCF_CONNECT_ENTRY readStoredEntry(HBA_NAME host, HBA_NAME port)
    {
        std::vector<uint8_t> buffer(sizeof(RM_FCF_CONNECT_LIST) + sizeof(RM_FCF_CONNECT_ENTRY));
        auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(buffer.data());
        EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(host, port, list), RM_STATUS_OK);
        return list->entries[0];
    }

    Java changeDumpDirectory(const std::string& path) const
    {
        return callNative("JniChangeCIMDumpDirectory", {host, FC_PORT, path});
    }
};

}  // namespace

TEST_F(Fip, WritesAndReadsFipSettingsOfLocalAndRemotePort)
{
    const struct {
        const char* title;
        HBA_NAME host, port;
    } rows[] = {{"local port", LOCAL_HOST, wwpnOf(port(BRONDEL_FCOE))}, {"remote port", host, FCOE_FUNCTION}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);

        // The port stores the settings of createChangedSettings(). The Java object contains only the last byte of the
        // FC-MAP (23). The first two bytes are always 0E FC.
        ASSERT_EQ(callNative("JniSetFip", {row.host, row.port, createChangedSettings()}), RM_STATUS_OK);
        RM_FCOE_FIP_PARAMS params{};
        ASSERT_EQ(RM_CNA_FCOE_GetFIPParams(row.host, row.port, &params), RM_STATUS_OK);
        EXPECT_EQ(params.version, 1);
        EXPECT_THAT(params.FCMap, ElementsAre(0x0E, 0xFC, 0x23));
        EXPECT_EQ(params.VLanValid, 1);
        EXPECT_EQ(params.VLanId, 301);
        const RM_FCF_CONNECT_ENTRY entry = readStoredEntry(row.host, row.port);
        EXPECT_EQ(entry.vlan_id, 402);
        EXPECT_EQ(entry.fabric_name, FABRIC);
        EXPECT_EQ(entry.switch_name, SWITCH);

        // JniGetFip() must read the same settings. They have two parts: the parameters, and an entry of the connect
        // list.
        const Java info = createObject("JxFcoeFipInfo");
        EXPECT_EQ(callNative("JniGetFip", {row.host, row.port, info}), RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("SetFcoeFipInfo"), (JavaList{1, 1,    // versions of both parts
                                                                  0x23,    // last byte of the FC-MAP
                                                                  301, 1,  // VLAN of the parameters, which is valid
                                                                  402, 1,  // VLAN of the entry, which is valid
                                                                  FABRIC, SWITCH, entry.flags}));  // from the entry

        // Write the settings back, with a VLAN that is not valid. The other flags of the entry remain. Java calls the
        // entry "cee".
        constexpr int NOT_VALID = 2;  // any number except 1
        info.set("ceeChangedFlag", true).set("ceeVlanIDValid", NOT_VALID);
        EXPECT_EQ(callNative("JniSetFip", {row.host, row.port, info}), RM_STATUS_OK);
        EXPECT_EQ(readStoredEntry(row.host, row.port).flags & (NAMES_GIVEN | VLAN_IS_VALID), uint32_t(NAMES_GIVEN))
            << "only the flag of the VLAN must be gone";
    }
}

TEST_F(Fip, WritesOnlyChangedPartsAndNothingAfterException)
{
    // The settings consist of two parts: the entry of the connect list, which Java calls "cee", and the parameters,
    // which Java calls "cin". Mark only one of the two parts as changed.
    EXPECT_EQ(writeSettings(createChangedSettings().set("ceeChangedFlag", false)), RM_STATUS_OK);
    EXPECT_THAT(takeWrittenParts(), ElementsAre(PARAMETERS));
    EXPECT_EQ(writeSettings(createChangedSettings().set("cinChangedFlag", false)), RM_STATUS_OK);
    EXPECT_THAT(takeWrittenParts(), ElementsAre(ENTRY));

    // Both parts are marked as changed, and each call into Java throws an exception in turn. Nothing is written, and
    // the exception is printed.
    const Java info = createChangedSettings();
    const auto expectFailureWithoutWrite = [&](const std::string& failedCall, const Java& result) {
        SCOPED_TRACE("exception in " + failedCall);
        EXPECT_EQ(result, BRIDGE_EXCEPTION);
        EXPECT_THAT(takeWrittenParts(), IsEmpty());
    };
    testing::internal::CaptureStderr();
    const Java resultWithoutException =
        repeatWithEachJavaCallFailing([&] { return writeSettings(info); }, expectFailureWithoutWrite);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("getFcMap was made to fail"));
    EXPECT_EQ(resultWithoutException, RM_STATUS_OK);
    EXPECT_THAT(takeWrittenParts(), ElementsAre(ENTRY, PARAMETERS));

    // The natives for FIP return the same code for a missing method as for an exception. Other natives have a special
    // code for a missing method.
    hideJavaClassOrMethod("JxFcoeFipInfo.getCINVlanIDValid");
    EXPECT_EQ(writeSettings(info), BRIDGE_EXCEPTION);
    hideJavaClassOrMethod("JxFcoeFipInfo");
    EXPECT_EQ(writeSettings(info), BRIDGE_NO_CLASS);
}

TEST_F(Fip, FailureOfConnectListDoesNotAffectParameters)
{
    // The FIP settings consist of the parameters and of the connect list, which has one entry. The remote host refuses
    // to write the connect list. The native must still write the parameters. The statuses of the refusals are
    // arbitrary.
    constexpr int ENTRY_NOT_WRITTEN = 100;
    constexpr RM_STATUS REFUSAL_OF_ENTRY = 4, REFUSAL_OF_PARAMETERS = 5;
    ASSERT_EQ(writeSettings(createChangedSettings()), RM_STATUS_OK);
    forgetReceivedRequests();
    agent.refuse(opcodes::SET_FCOE_CONNECT_LIST, REFUSAL_OF_ENTRY);
    EXPECT_EQ(writeSettings(createChangedSettings()), ENTRY_NOT_WRITTEN);
    EXPECT_THAT(takeWrittenParts(), ElementsAre(ENTRY, PARAMETERS));

    // The remote host refuses to write both parts. The native returns the status of the parameters.
    agent.refuse(opcodes::SET_FIP_SETTINGS, REFUSAL_OF_PARAMETERS);
    EXPECT_EQ(writeSettings(createChangedSettings()), REFUSAL_OF_PARAMETERS);

    // Read the settings. First the remote host refuses only to send the connect list, and then also the parameters.
    // Java must receive the parameters from the first call, and nothing from the second.
    constexpr RM_STATUS REFUSAL_OF_LIST = 6, REFUSAL_TO_READ_PARAMETERS = 3;
    constexpr HBA_NAME NO_NAME = {};
    const Java info = createObject("JxFcoeFipInfo");
    agent.refuse(opcodes::FCOE_CONNECT_LIST, REFUSAL_OF_LIST);
    EXPECT_EQ(callNative("JniGetFip", {host, FCOE_FUNCTION, info}), REFUSAL_OF_LIST);
    agent.refuse(opcodes::FIP_SETTINGS, REFUSAL_TO_READ_PARAMETERS);
    EXPECT_EQ(callNative("JniGetFip", {host, FCOE_FUNCTION, info}), REFUSAL_TO_READ_PARAMETERS);
    // createChangedSettings() has set these parameters. All values of the connect list are 0.
    const JavaList parametersOnly = {
        1,        // version of the parameters
        0,        // version of the connect list
        0x23,     // last byte of the FC-MAP
        301,      // VLAN of the parameters
        1,        // this VLAN is valid
        0,        // VLAN of the entry
        0,        // this VLAN is not valid
        NO_NAME,  // fabric of the entry
        NO_NAME,  // switch of the entry
        0,        // flags of the entry
    };
    const JavaList oneCall(1, parametersOnly);
    EXPECT_EQ(info.recordedCalls("SetFcoeFipInfo"), Java(oneCall));

    // The remote host accepts all requests again. So a change must succeed.
    agent.replyNormally();
    EXPECT_EQ(writeSettings(createChangedSettings().set("ceeVlanId", 403)), RM_STATUS_OK);
    EXPECT_EQ(readStoredEntry(host, FCOE_FUNCTION).vlan_id, 403);
}

TEST_F(Fip, ReportsWhyDumpDirectoryIsNotChanged)
{
    // The native accepts paths of up to 255 characters. It sends the longest path completely. The simulated remote host
    // then refuses to change its directory, because it does not support this.
    const std::string longestPath = "/" + std::string(254, 'd');
    EXPECT_EQ(changeDumpDirectory(longestPath + "d"), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_THAT(agent.receivedRequests(), IsEmpty());
    EXPECT_NE(changeDumpDirectory(longestPath), RM_STATUS_OK) << "the remote host does not support this change";
    EXPECT_THAT(agent.receivedRequests(), ElementsAre(testing::HasSubstr(longestPath + '\0')));

    // If Java throws an exception, the native sends no request. It also prints the exception. The test captures this
    // text, so that it does not appear in the output of the test.
    const auto expectFailureWithoutRequest = [&](const std::string& failedCall, const Java& result) {
        SCOPED_TRACE("exception in " + failedCall);
        EXPECT_EQ(result, BRIDGE_EXCEPTION);
        EXPECT_THAT(agent.receivedRequests(), IsEmpty());
    };
    forgetReceivedRequests();
    testing::internal::CaptureStderr();
    repeatWithEachJavaCallFailing([&] { return changeDumpDirectory("/tmp"); }, expectFailureWithoutRequest);
    testing::internal::GetCapturedStderr();

    // If the remote host refuses the change, the native returns the status of this refusal.
    constexpr RM_STATUS REFUSAL = 6;  // can be any status
    agent.refuse(opcodes::SET_DUMP_FOLDER, REFUSAL);
    EXPECT_EQ(changeDumpDirectory("/tmp"), REFUSAL);

    // The local host does not support this change.
    EXPECT_EQ(callNative("JniChangeCIMDumpDirectory", {LOCAL_HOST, wwpnOf(port(BRONDEL_FCOE)), "/tmp"}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}
