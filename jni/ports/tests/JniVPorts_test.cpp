// run: simhost
#include <future>
#include <thread>

#include "RmVirtualPorts.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

constexpr HBA_NAME WWPN = {{0x28, 1, 2, 3, 4, 5, 6, 7}}, WWNN = {{0x29, 1, 2, 3, 4, 5, 6, 8}};

class Vports : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_NO_OBJECT = 1003;  // the result of a native if an object is null

    static Java createOrder(bool isGenerated, const std::string& text = "guest")
    {
        return createObject("VportCreateInfo")
            .set("autoCreate", isGenerated)
            .set("vportWwpn", WWPN)
            .set("vportWwnn", WWNN)
            .set("vportName", text);
    }
    Java create(const Java& info) const { return callNative("JniCreateVport", {LOCAL_HOST, name, info}); }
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

    sim::Port& adapter = port(0xF400);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(Vports, CreatesReadsAndDeletesVirtualPorts)
{
    // Create a port with names of the caller, and a port with generated names.
    const Java withGivenNames = createOrder(false, std::string(120, 'n')), withGeneratedNames = createOrder(true);
    HBA_NAME nextWwpn, nextWwnn;
    ASSERT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, name, &nextWwpn, &nextWwnn), RM_STATUS_OK);
    ASSERT_EQ(create(withGivenNames), RM_STATUS_OK);
    ASSERT_EQ(create(withGeneratedNames), RM_STATUS_OK);
    EXPECT_EQ(withGivenNames.lastArguments("setVportCreateInfo"), (JavaList{WWPN, WWNN, 1, 1, 1, 1, 1, 1, 1, 1}));
    EXPECT_EQ(withGeneratedNames.lastArguments("setVportCreateInfo"),
              (JavaList{nextWwpn, nextWwnn, 1, 1, 1, 1, 1, 1, 1, 1}));
    EXPECT_EQ(countVirtualPorts(), 2);

    const Java info = createObject("VportInfo");
    ASSERT_EQ(callNative("JniGetVportInfo", {LOCAL_HOST, name, WWPN, info}), RM_STATUS_OK);
    EXPECT_EQ(info.lastArguments("SetVportInfo"), (JavaList{0x14151617, std::string(99, 'n'), true}));

    // A second port with the same names is refused.
    const Java duplicate = createOrder(false);
    EXPECT_EQ(create(duplicate), RM_STATUS_ERROR_VPORT_EXISTS);
    EXPECT_EQ(duplicate.lastArguments("setVportCreateInfo"), (JavaList{WWPN, WWNN, 0, 0, 0, 0, 0, 0, 0, 0}));

    EXPECT_EQ(callNative("JniDeleteVport", {LOCAL_HOST, name, WWPN}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetVportInfo", {LOCAL_HOST, name, WWPN, info}), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_TRUE(hasVirtualPort(nextWwpn));
    EXPECT_EQ(countVirtualPorts(), 1);
}

TEST_F(Vports, ReportsChecklistInJavaOrder)
{
    // The bit of RM_VportReadiness for each argument. The adapter lacks one condition after the other.
    const int bits[] = {2, 0, 1, 3, 4, 5, 6, 7};
    for (size_t index = 0; index < std::size(bits); ++index) {
        adapter.changeSetting("npiv-lacks", std::to_string(1 << bits[index]));
        JavaList expected{1, 1, 1, 1, 1, 1, 1, 1, 0, 0};
        expected[index] = 0;
        const Java attributes = createObject("HbaAttributes");
        ASSERT_EQ(callNative("JniGetNpivSupport", {LOCAL_HOST, name, attributes}), RM_STATUS_OK);
        EXPECT_EQ(attributes.lastArguments("SetNpivSupport"), expected);
    }
}

TEST_F(Vports, KeepsPortWithoutLoginOnlyIfFabricIsReady)
{
    constexpr char FAILED[] = "3", LOGGING_IN[] = "7";

    // The fabric supports virtual ports, and has resources for another virtual port. So the new virtual port is kept.
    adapter.changeSetting("virtual-port-state", FAILED);
    EXPECT_EQ(create(createOrder(false)), RM_STATUS_ERROR_VPORT_FAILED);
    EXPECT_EQ(callNative("JniDeleteVport", {LOCAL_HOST, name, WWPN}), RM_STATUS_OK);

    // While the virtual port is logging in, the fabric loses its support for virtual ports, or its resources. So the
    // virtual port is deleted.
    constexpr int FABRIC_SUPPORTS = VPORT_READY_FABRIC_SUPPORTS, FABRIC_RESOURCES = VPORT_READY_FABRIC_RESOURCES;
    adapter.changeSetting("virtual-port-login-reads", "1000");
    for (const int lacking : {FABRIC_SUPPORTS, FABRIC_RESOURCES}) {
        adapter.changeSetting("npiv-lacks", "0");
        adapter.changeSetting("virtual-port-login-state", LOGGING_IN);
        const auto fabric = std::async(std::launch::async, [&] {
            for (int i = 0; i < 3000 && !hasVirtualPort(WWPN); ++i)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            adapter.changeSetting("npiv-lacks", std::to_string(lacking));
            adapter.changeSetting("virtual-port-login-state", FAILED);
        });
        const Java info = createOrder(false);
        EXPECT_EQ(create(info), RM_STATUS_ERROR_VPORT_FAILED);
        EXPECT_EQ(info["fabricSupports"], lacking != FABRIC_SUPPORTS);
        EXPECT_EQ(info["fabricHasResources"], lacking != FABRIC_RESOURCES);
        EXPECT_FALSE(hasVirtualPort(WWPN));
    }
}

TEST_F(Vports, CreatesNoPortIfJavaCannotReceiveItsName)
{
    EXPECT_EQ(create(createOrder(true).set("vportWwpn", nullptr)), BRIDGE_NO_OBJECT);
    EXPECT_EQ(countVirtualPorts(), 0);
}

TEST_F(Vports, FailedChangeIsReportedAndCanBeRepeated)
{
    for (const bool isGenerated : {false, true})
        sim::testWriteFailures({.write = [&] { return create(createOrder(isGenerated)); },
                                .isDone = [&] { return countVirtualPorts() == 1; }});
    sim::testWriteFailures({.prepare =
                                [&] {
                                    RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION, .wwpn = WWPN, .wwnn = WWNN};
                                    RM_VPCreate(LOCAL_HOST, name, &record, "");
                                },
                            .write =
                                [&] {
                                    return callNative("JniDeleteVport", {LOCAL_HOST, name, WWPN});
                                },
                            .isDone = [&] { return !hasVirtualPort(WWPN); }});
}
