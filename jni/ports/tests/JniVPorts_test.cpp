// CTest runs this file on a simulated host.
#include <future>
#include <thread>

#include "RmVirtualPorts.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

// The names of the virtual port that the tests create
constexpr HBA_NAME WWPN = {{0x28, 1, 2, 3, 4, 5, 6, 7}}, WWNN = {{0x29, 1, 2, 3, 4, 5, 6, 8}};

constexpr bool GIVEN_NAMES = false, GENERATED_NAMES = true;
constexpr bool ALL_MET = true, NONE_MET = false;  // whether the conditions for a new virtual port are met

class Vports : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_NO_OBJECT = 1003;  // the result of a native if an object is null

    // Creates the Java object for a new virtual port. The port gets the names WWPN and WWNN, or names that the driver
    // generates.
    static Java createSettings(bool hasGeneratedNames, const std::string& text = "guest")
    {
        return createObject("VportCreateInfo")
            .set("autoCreate", hasGeneratedNames)
            .set("vportWwpn", WWPN)
            .set("vportWwnn", WWNN)
            .set("vportName", text);
    }
    Java create(const Java& settings) const { return callNative("JniCreateVport", {LOCAL_HOST, name, settings}); }
    // After create(), the Java object must contain the names of the port, and for each of eight conditions whether it
    // is met. For example, the fabric must support virtual ports.
    static JavaList getExpectedResult(HBA_NAME wwpn, HBA_NAME wwnn, bool areAllConditionsMet)
    {
        const Java isMet = areAllConditionsMet;
        return {wwpn, wwnn, isMet, isMet, isMet, isMet, isMet, isMet, isMet, isMet};
    }
    Java remove(HBA_NAME virtualPort) const { return callNative("JniDeleteVport", {LOCAL_HOST, name, virtualPort}); }

    bool hasVirtualPort(HBA_NAME virtualPort) const
    {
        RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION};
        return RM_VPGetAttributes(LOCAL_HOST, name, virtualPort, &record) == RM_STATUS_OK;
    }
    Java countVirtualPorts() const
    {
        const Java holder = createObject("GenericInt");
        EXPECT_EQ(callNative("JniGetVportCount", {LOCAL_HOST, name, holder}), RM_STATUS_OK);
        return holder["value"];
    }

    sim::Port& adapter = port(ZEVUDE);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(Vports, CreatesReadsAndDeletesVirtualPorts)
{
    // Read which names the driver will generate next.
    HBA_NAME nextWwpn, nextWwnn;
    ASSERT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, name, &nextWwpn, &nextWwnn), RM_STATUS_OK);

    // Create a port with names of the caller, and a port with generated names. The last three characters of the first
    // text do not fit.
    const std::string longestText(99, 'n');
    const Java withGivenNames = createSettings(GIVEN_NAMES, longestText + "nnn");
    const Java withGeneratedNames = createSettings(GENERATED_NAMES);
    ASSERT_EQ(create(withGivenNames), RM_STATUS_OK);
    ASSERT_EQ(create(withGeneratedNames), RM_STATUS_OK);
    // Java receives the names of each new port, and whether the eight conditions for a new virtual port are met.
    EXPECT_EQ(withGivenNames.lastArguments("setVportCreateInfo"), getExpectedResult(WWPN, WWNN, ALL_MET));
    EXPECT_EQ(withGeneratedNames.lastArguments("setVportCreateInfo"), getExpectedResult(nextWwpn, nextWwnn, ALL_MET));
    EXPECT_EQ(countVirtualPorts(), 2);

    // Read the attributes of the first port. Its text has been cut off.
    const int fcId = int(adapter->fcId) + 1;  // the fabric address of the first virtual port
    constexpr bool DRIVER_FLAG = true;        // only the driver defines what this flag means
    const Java info = createObject("VportInfo");
    ASSERT_EQ(callNative("JniGetVportInfo", {LOCAL_HOST, name, WWPN, info}), RM_STATUS_OK);
    EXPECT_EQ(info.lastArguments("SetVportInfo"), (JavaList{fcId, longestText, DRIVER_FLAG}));

    // A second port with the same names is refused, before the conditions are checked.
    const Java duplicate = createSettings(GIVEN_NAMES);
    EXPECT_EQ(create(duplicate), RM_STATUS_ERROR_VPORT_EXISTS);
    EXPECT_EQ(duplicate.lastArguments("setVportCreateInfo"), getExpectedResult(WWPN, WWNN, NONE_MET));

    // Delete the first port. The other port must remain.
    EXPECT_EQ(remove(WWPN), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetVportInfo", {LOCAL_HOST, name, WWPN, info}), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_TRUE(hasVirtualPort(nextWwpn));
    EXPECT_EQ(countVirtualPorts(), 1);
}

TEST_F(Vports, ReportsChecklistInJavaOrder)
{
    // Java receives one value for each of the eight conditions. These are the conditions in their Java order. The
    // numbers are the bits by which the driver reports them.
    const std::pair<const char*, int> conditions[] = {{"the adapter supports virtual ports", 0x04},
                                                      {"the driver enables virtual ports", 0x01},
                                                      {"the interface allows virtual ports", 0x02},
                                                      {"the adapter has resources", 0x08},
                                                      {"the port has a link", 0x10},
                                                      {"the port is connected to a fabric", 0x20},
                                                      {"the fabric supports virtual ports", 0x40},
                                                      {"the fabric has resources", 0x80}};
    // In each round, a different condition is not met. Java also receives two values that are always 0.
    for (size_t index = 0; index < std::size(conditions); ++index) {
        const auto& [title, bit] = conditions[index];
        SCOPED_TRACE(title);
        adapter.changeSetting("npiv-lacks", std::to_string(bit));
        JavaList expected{1, 1, 1, 1, 1, 1, 1, 1, 0, 0};
        expected[index] = 0;
        const Java attributes = createObject("HbaAttributes");
        ASSERT_EQ(callNative("JniGetNpivSupport", {LOCAL_HOST, name, attributes}), RM_STATUS_OK);
        EXPECT_EQ(attributes.lastArguments("SetNpivSupport"), expected);
    }
}

TEST_F(Vports, KeepsPortWithoutLoginOnlyIfFabricIsReady)
{
    constexpr char FAILED[] = "3", LOGGING_IN[] = "7";  // states that the simulated driver reports for a virtual port

    // The login of the new virtual port fails. The fabric is ready for virtual ports, so the native must keep this
    // port, which can log in later.
    adapter.changeSetting("virtual-port-state", FAILED);
    EXPECT_EQ(create(createSettings(GIVEN_NAMES)), RM_STATUS_ERROR_VPORT_FAILED);
    EXPECT_EQ(remove(WWPN), RM_STATUS_OK);  // only succeeds if the native has kept the port

    // While the virtual port is logging in, the fabric loses its support for virtual ports, or its resources. So the
    // native deletes the virtual port.
    const struct {
        const char* title;
        int lackingCondition;
        bool fabricSupports, fabricHasResources;
    } rows[] = {{"no support", VPORT_READY_FABRIC_SUPPORTS, false, true},
                {"no resources", VPORT_READY_FABRIC_RESOURCES, true, false}};
    // The login now ends only after 1000 reads of the port's attributes, so that the other thread has enough time to
    // change the fabric. Until then, the port has the state "virtual-port-login-state".
    adapter.changeSetting("virtual-port-login-reads", "1000");
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        adapter.changeSetting("npiv-lacks", "0");
        adapter.changeSetting("virtual-port-login-state", LOGGING_IN);

        // Another thread changes the fabric as soon as the virtual port exists.
        const auto fabric = std::async(std::launch::async, [&] {
            for (int i = 0; i < 3000 && !hasVirtualPort(WWPN); ++i)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            adapter.changeSetting("npiv-lacks", std::to_string(row.lackingCondition));
            adapter.changeSetting("virtual-port-login-state", FAILED);
        });
        const Java settings = createSettings(GIVEN_NAMES);
        EXPECT_EQ(create(settings), RM_STATUS_ERROR_VPORT_FAILED);
        EXPECT_EQ(settings["fabricSupports"], row.fabricSupports);
        EXPECT_EQ(settings["fabricHasResources"], row.fabricHasResources);
        EXPECT_FALSE(hasVirtualPort(WWPN)) << "the native must have deleted the virtual port";
    }
}

TEST_F(Vports, CreatesNoPortIfJavaCannotReceiveItsName)
{
    // The native would store the generated WWPN in the Java object `vportWwpn`, which is null here. So the native must
    // not create the virtual port.
    EXPECT_EQ(create(createSettings(GENERATED_NAMES).set("vportWwpn", nullptr)), BRIDGE_NO_OBJECT);
    EXPECT_EQ(countVirtualPorts(), 0);
}

TEST_F(Vports, FailedChangeIsReportedAndCanBeRepeated)
{
    // Create a virtual port. testWriteFailures() repeats the change. Each time, a different call into Java or to the
    // adapter fails. `isDone` returns whether the change was made.
    for (const bool hasGeneratedNames : {GIVEN_NAMES, GENERATED_NAMES}) {
        SCOPED_TRACE(hasGeneratedNames ? "generated names" : "given names");
        sim::testWriteFailures({.write = [&] { return create(createSettings(hasGeneratedNames)); },
                                .isDone = [&] { return countVirtualPorts() == 1; }});
    }

    // Delete a virtual port. Again, a different call fails each time.
    const auto createVirtualPort = [&] {
        RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION, .wwpn = WWPN, .wwnn = WWNN};
        RM_VPCreate(LOCAL_HOST, name, &record, "");
    };
    sim::testWriteFailures({.prepare = createVirtualPort,
                            .write = [&] { return remove(WWPN); },
                            .isDone = [&] { return !hasVirtualPort(WWPN); }});
}
