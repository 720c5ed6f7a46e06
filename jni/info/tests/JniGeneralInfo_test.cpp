// run: simhost --net jni-general=10.74.0.1 --scenario trunks.scn
#include <gmock/gmock.h>

#include <future>

#include "RmAttributes.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "common/HexText.h"
#include "jni/info/tests/LongAccept.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"
#include "simulation/testing/TestAgent.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

class GeneralInfo : public LoadedJavaTest {
protected:
    static JavaList argumentsFor(const RM_SFF_DATA& data)
    {
        const RM_SFF_SUMMARY& module = data.summary;
        return {module.VendorName,
                module.VendorSN,
                module.DateCode,
                module.VendorPN,
                module.VendorRev,
                JavaList{module.VendorOui[0], module.VendorOui[1], module.VendorOui[2]},
                data.pageA0[0],
                data.pageA0[1],
                data.pageA0[2],
                module.Wavelength,
                module.FcSpeeds,
                module.TxPower,
                module.RxPower,
                module.Vcc,
                module.Temperature,
                module.TxBiasCurrent,
                true,
                true,
                true,
                2,
                data.pageA0[36]};
    }

    const HBA_NAME first = wwpnOf(port(0xF400));
};

TEST_F(GeneralInfo, ATransceiverAndThoseOfATrunk)
{
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    ASSERT_EQ(RM_GetSffData(LOCAL_HOST, first, &data, &size), 0u);
    const Java module = createObject("HbaDigitalDiagnostics");
    ASSERT_EQ(callNative("JniGetSffData", {LOCAL_HOST, first, module, false}), 0);
    EXPECT_THAT(module["vendorName"].text(), HasSubstr("DOVOVE OPTICS"));
    EXPECT_EQ(module.lastArguments("SetDigitalDiagnostics"), argumentsFor(data));

    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, first, 1), 0u);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, first), 0u);
    EXPECT_EQ(callNative("JniGetSffData", {LOCAL_HOST, first, module, false}), 118);
    const Java lanes = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetTrunkedSffData", {LOCAL_HOST, first, lanes, true}), 0);
    ASSERT_EQ(lanes.size(), 2);
    EXPECT_NE(lanes[0]["serialNumber"], lanes[1]["serialNumber"]);
    EXPECT_EQ(callNative("JniGetTrunkedSffData", {HBA_NAME{{HOST_CIM}}, first, lanes, false}), 2);
    EXPECT_EQ(lanes.size(), 2);
}

TEST_F(GeneralInfo, AnOldRecordOfATransceiverAndATrunkWithoutPorts)
{
    const sim::TestAgent agent("jni-general=10.74.0.2");
    const Java module = createObject("HbaDigitalDiagnostics");
    for (const auto& [version, extended] : {std::pair{"01000000", 0}, {"02000000", 5}}) {
        agent.sendOrder(
            formatAcceptOrder("1fe", "00000000 00000000 000003b4" + (version + formatHex(std::string(944, 5)))));
        ASSERT_EQ(callNative("JniGetSffData", {agent.host(), FC_PORT, module, false}), 0);
        const Java arguments = module.lastArguments("SetDigitalDiagnostics");
        EXPECT_EQ(Java(JavaList{arguments[10], arguments[20]}), JavaList(2, extended)) << version;
    }

    agent.sendOrder("normal");
    agent.sendOrder(formatLongAcceptOrder("761", formatHex(std::string(8 + sizeof(RM_TRUNK_INFO), 0))));
    RM_TRUNK_INFO trunk{};
    ASSERT_EQ(RM_GetTrunkInfo(agent.host(), FC_PORT, &trunk), 0u);
    EXPECT_EQ(callNative("JniGetTrunkedSffData", {agent.host(), FC_PORT, createObject("ArrayList"), false}), 1);
}

TEST_F(GeneralInfo, CountersOfAPortInTargetModeAndOfAPhy)
{
    const sim::TestAgent agent("jni-general=10.74.0.2", "", "converged.scn");
    const auto read = [&](int status) {
        const Java holder = createObject("HbaPortStatistics");
        EXPECT_EQ(callNative("JniGetPortStatistics", {agent.host(), FC_PORT, holder, false}), status);
        const Java all = holder.lastArguments("SetHbaPortStatistics");
        const JavaList each = all == nullptr ? JavaList(49) : all.elements();
        return Java(JavaList(each.begin() + 29, each.begin() + 44));
    };
    EXPECT_EQ(read(0), JavaList(15, 0));

    // The agent's wide counters count up from 0x100000001, its narrow ones from 101.
    agent.sendOrder("target-mode " + hexText(&FC_PORT, sizeof FC_PORT));
    constexpr int64_t WIDE = 0x100000001, WRITES = 16 * WIDE + 120, READS = 16 * WIDE + 376;
    EXPECT_EQ(read(0), (JavaList{WRITES, READS, WIDE >> 10, WIDE >> 10, WRITES + READS + WIDE + 32, 110, 104, 103, 109,
                                 105, 111, 112, 115, 113, 114}));
    // 5000 bytes read and 3000 written.
    agent.sendOrder(formatAcceptOrder("106", formatHex(std::string(32 + 280, 0)) + "0000000000001388 0000000000000bb8" +
                                                 formatHex(std::string(88, 0))));
    EXPECT_EQ(read(0), (JavaList{0, 0, 2, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    agent.sendOrder("heal 106");
    agent.sendOrder("refuse 106 1 0 0");
    const Java untouched = createObject("HbaPortStatistics");
    EXPECT_NE(callNative("JniGetPortStatistics", {agent.host(), FC_PORT, untouched, false}), 0);
    EXPECT_EQ(untouched.lastArguments("SetHbaPortStatistics"), nullptr);

    const auto clear = [&](HBA_NAME port) { return callNative("JniClear10GBaseTCounters", {agent.host(), port}); };
    const auto frames = [&] {
        const Java holder = createObject("HbaPortStatistics");
        EXPECT_EQ(callNative("JniGetPortStatistics", {agent.host(), SRIOV_NIC, holder, false}), 0);
        return holder["cnaStat1063"];
    };
    EXPECT_EQ(clear(FC_PORT), 2) << "it has no such PHY";
    sim::testRequestFailures(agent, "11f", [&] { return clear(SRIOV_NIC); });
    EXPECT_EQ(frames(), 5000000022);
    EXPECT_EQ(clear(SRIOV_NIC), 0);
    EXPECT_EQ(frames(), 0);
}

TEST_F(GeneralInfo, CapabilitiesOneByOneAndAllAtOnce)
{
    const Java one = createObject("HbaFeature"), all = createObject("HbaFeature");
    EXPECT_EQ(callNative("JniGetHbaFeature", {LOCAL_HOST, first, one, 512}), 4);
    EXPECT_EQ(one.lastArguments("setHbaFeature"), nullptr);
    EXPECT_EQ(callNative("JniGetHbaFeature", {LOCAL_HOST, first, one, 300}), 0);
    EXPECT_EQ(one["feature"], 1);

    uint8_t values[512] = {};
    ASSERT_EQ(RM_GetHBAFeatureList(LOCAL_HOST, first, 512, values), 0u);
    EXPECT_EQ(callNative("JniGetHbaFeatureList", {LOCAL_HOST, first, all}), 0);
    EXPECT_EQ(all["features"], JavaList(values, values + 512));
}

TEST_F(GeneralInfo, AnotherThreadFollowsAReport)
{
    const TestFolder folder;
    sim::HeldCall call({.call = "HBA_GetPortStatistics"});
    auto written = std::async(std::launch::async, [&] {
        return callNative("JniGetReport", {folder.path("a"), "xml"}).number();
    });
    call.waitUntilMade();
    int64_t most = callNative("JniGetReportingStatus").number();
    call.release();
    while (written.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        most = std::max(most, callNative("JniGetReportingStatus").number());
    EXPECT_EQ(written.get(), 0);
    EXPECT_THAT(most, testing::AllOf(testing::Gt(0), testing::Le(3)));
    EXPECT_EQ(callNative("JniGetReportingStatus"), 0);
    EXPECT_THAT(folder.read("a"), testing::StartsWith("<"));

    EXPECT_EQ(callNative("JniGetReport", {folder.path("b"), "XML"}), 0);
    EXPECT_EQ(callNative("JniGetReport", {folder.path("c"), nullptr}), 0);
    EXPECT_NE(folder.read("b")[0], '<');
    EXPECT_NE(folder.read("c")[0], '<');
    EXPECT_EQ(callNative("JniGetReport", {folder.path("none/d"), "xml"}), 200);
}

TEST_F(GeneralInfo, TextsOfAddresses)
{
    std::vector<uint8_t> bytes = {192, 168, 1, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7};
    const auto text = [&](int version) {
        return callNative("JniGetIpAddrString",
                          {createObject("IPInfo").set("ipAddress", bytes).set("ipVersion", version)});
    };
    EXPECT_EQ(text(4), "192.168.1.10");
    EXPECT_EQ(text(1), "c0a8:10a::7");
    failCall("getPort");
    EXPECT_EQ(text(4), "");
}

TEST_F(GeneralInfo, ASleepIsGivenInMilliseconds)
{
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(callNative("JniRizSleep", {250}), 0);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(250));
}
