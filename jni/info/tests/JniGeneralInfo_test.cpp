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
    static JavaList getExpectedArguments(const RM_SFF_DATA& data)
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

    const HBA_NAME localPort = wwpnOf(port(0xF400));
};

TEST_F(GeneralInfo, ReadsTransceiversOfPortAndTrunk)
{
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    ASSERT_EQ(RM_GetSffData(LOCAL_HOST, localPort, &data, &size), RM_STATUS_OK);
    const Java module = createObject("HbaDigitalDiagnostics");
    ASSERT_EQ(callNative("JniGetSffData", {LOCAL_HOST, localPort, module, false}), RM_STATUS_OK);
    EXPECT_THAT(module["vendorName"].text(), HasSubstr("DOVOVE OPTICS"));
    EXPECT_EQ(module.lastArguments("SetDigitalDiagnostics"), getExpectedArguments(data));

    // A port of a trunk has two transceivers.
    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, localPort, TRUNK_TWO_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, localPort), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetSffData", {LOCAL_HOST, localPort, module, false}), RM_STATUS_ERROR_TRUNKING_ENABLED);
    const Java lanes = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetTrunkedSffData", {LOCAL_HOST, localPort, lanes, true}), RM_STATUS_OK);
    ASSERT_EQ(lanes.size(), 2);
    EXPECT_NE(lanes[0]["serialNumber"], lanes[1]["serialNumber"]);
    EXPECT_EQ(callNative("JniGetTrunkedSffData", {HBA_NAME{{HOST_CIM}}, localPort, lanes, false}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(lanes.size(), 2);
}

TEST_F(GeneralInfo, ReadsOldTransceiverRecordAndEmptyTrunk)
{
    const sim::TestAgent agent("jni-general=10.74.0.2");
    const Java module = createObject("HbaDigitalDiagnostics");

    // Version 1 of the record lacks two fields, for which Java receives 0.
    for (const auto& [version, expectedValue] : {std::pair{"01000000", 0}, {"02000000", 5}}) {
        agent.sendOrder(
            formatAcceptOrder("1fe", "00000000 00000000 000003b4" + (version + formatHex(std::string(944, 5)))));
        ASSERT_EQ(callNative("JniGetSffData", {agent.host(), FC_PORT, module, false}), RM_STATUS_OK);
        const Java arguments = module.lastArguments("SetDigitalDiagnostics");
        EXPECT_EQ(Java(JavaList{arguments[10], arguments[20]}), JavaList(2, expectedValue)) << version;
    }

    // The native fails if the trunk has no ports.
    agent.sendOrder("normal");
    agent.sendOrder(formatLongAcceptOrder("761", formatHex(std::string(8 + sizeof(RM_TRUNK_INFO), 0))));
    RM_TRUNK_INFO trunk{};
    ASSERT_EQ(RM_GetTrunkInfo(agent.host(), FC_PORT, &trunk), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetTrunkedSffData", {agent.host(), FC_PORT, createObject("ArrayList"), false}),
              RM_STATUS_ERROR);
}

TEST_F(GeneralInfo, ReadsTargetCountersAndClearsPhyCounters)
{
    const sim::TestAgent agent("jni-general=10.74.0.2", "", "converged.scn");
    const auto read = [&](int status) {
        const Java holder = createObject("HbaPortStatistics");
        EXPECT_EQ(callNative("JniGetPortStatistics", {agent.host(), FC_PORT, holder, false}), status);
        const Java allFeatures = holder.lastArguments("SetHbaPortStatistics");
        const JavaList each = allFeatures == nullptr ? JavaList(49) : allFeatures.elements();
        return Java(JavaList(each.begin() + 29, each.begin() + 44));  // the arguments for target mode
    };
    EXPECT_EQ(read(RM_STATUS_OK), JavaList(15, 0));

    // Put the port into target mode. In the remote host, the wide counters have the values 0x100000001, 0x100000002 and
    // so on, and the narrow counters 101, 102 and so on.
    agent.sendOrder("target-mode " + hexText(&FC_PORT, sizeof FC_PORT));
    constexpr int64_t WIDE = 0x100000001, WRITES = 16 * WIDE + 120, READS = 16 * WIDE + 376;
    EXPECT_EQ(read(RM_STATUS_OK), (JavaList{WRITES, READS, WIDE >> 10, WIDE >> 10, WRITES + READS + WIDE + 32, 110, 104,
                                            103, 109, 105, 111, 112, 115, 113, 114}));

    // 5000 bytes read and 3000 bytes written are reported as 4 and 2 KB.
    agent.sendOrder(formatAcceptOrder("106", formatHex(std::string(32 + 280, 0)) + "0000000000001388 0000000000000bb8" +
                                                 formatHex(std::string(88, 0))));
    EXPECT_EQ(read(RM_STATUS_OK), (JavaList{0, 0, 2, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));

    // If only the counters for target mode cannot be read, Java receives nothing.
    agent.sendOrder("heal 106");
    agent.sendOrder("refuse 106 1 0 0");
    const Java untouched = createObject("HbaPortStatistics");
    EXPECT_NE(callNative("JniGetPortStatistics", {agent.host(), FC_PORT, untouched, false}), RM_STATUS_OK);
    EXPECT_EQ(untouched.lastArguments("SetHbaPortStatistics"), nullptr);

    // Clear the counters of a PHY (the chip for a copper cable).
    const auto clear = [&](HBA_NAME port) { return callNative("JniClear10GBaseTCounters", {agent.host(), port}); };
    const auto frames = [&] {
        const Java holder = createObject("HbaPortStatistics");
        EXPECT_EQ(callNative("JniGetPortStatistics", {agent.host(), SRIOV_NIC, holder, false}), RM_STATUS_OK);
        return holder["cnaStat1063"];
    };
    EXPECT_EQ(clear(FC_PORT), RM_STATUS_ERROR_NOT_SUPPORTED) << "this port has no such PHY";
    sim::testRequestFailures(agent, "11f", [&] { return clear(SRIOV_NIC); });
    EXPECT_EQ(frames(), 5000000022);
    EXPECT_EQ(clear(SRIOV_NIC), RM_STATUS_OK);
    EXPECT_EQ(frames(), 0);
}

TEST_F(GeneralInfo, ReadsCapabilities)
{
    const Java feature = createObject("HbaFeature"), allFeatures = createObject("HbaFeature");
    constexpr int UNKNOWN_FEATURE = FEATURE_COUNT, SUPPORTED_FEATURE = 300;
    EXPECT_EQ(callNative("JniGetHbaFeature", {LOCAL_HOST, localPort, feature, UNKNOWN_FEATURE}),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(feature.lastArguments("setHbaFeature"), nullptr);
    EXPECT_EQ(callNative("JniGetHbaFeature", {LOCAL_HOST, localPort, feature, SUPPORTED_FEATURE}), RM_STATUS_OK);
    EXPECT_EQ(feature["feature"], 1);

    uint8_t values[FEATURE_COUNT] = {};
    ASSERT_EQ(RM_GetHBAFeatureList(LOCAL_HOST, localPort, FEATURE_COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetHbaFeatureList", {LOCAL_HOST, localPort, allFeatures}), RM_STATUS_OK);
    EXPECT_EQ(allFeatures["features"], JavaList(values, values + FEATURE_COUNT));
}

TEST_F(GeneralInfo, ReportsProgressOfReportToOtherThread)
{
    const TestFolder folder;
    sim::HeldCall call({.call = "HBA_GetPortStatistics"});  // holds the report at its first port
    auto report = std::async(std::launch::async, [&] {
        return callNative("JniGetReport", {folder.path("a"), "xml"}).number();
    });
    call.waitUntilMade();
    int64_t maxPortsLeft = callNative("JniGetReportingStatus").number();
    call.release();
    while (report.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        maxPortsLeft = std::max(maxPortsLeft, callNative("JniGetReportingStatus").number());
    EXPECT_EQ(report.get(), 0);
    EXPECT_THAT(maxPortsLeft, testing::AllOf(testing::Gt(0), testing::Le(3)));
    EXPECT_EQ(callNative("JniGetReportingStatus"), 0);
    EXPECT_THAT(folder.read("a"), testing::StartsWith("<"));

    // Any format except "xml" results in a plain text.
    EXPECT_EQ(callNative("JniGetReport", {folder.path("b"), "XML"}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetReport", {folder.path("c"), nullptr}), RM_STATUS_OK);
    EXPECT_NE(folder.read("b")[0], '<');
    EXPECT_NE(folder.read("c")[0], '<');
    EXPECT_EQ(callNative("JniGetReport", {folder.path("none/d"), "xml"}), RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(GeneralInfo, FormatsAddresses)
{
    std::vector<uint8_t> bytes = {192, 168, 1, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7};
    const auto formatAddress = [&](int version) {
        return callNative("JniGetIpAddrString",
                          {createObject("IPInfo").set("ipAddress", bytes).set("ipVersion", version)});
    };
    constexpr int IPV4 = 4, IPV6 = 1;  // Java uses these numbers
    EXPECT_EQ(formatAddress(IPV4), "192.168.1.10");
    EXPECT_EQ(formatAddress(IPV6), "c0a8:10a::7");
    failCall("getPort");
    EXPECT_EQ(formatAddress(IPV4), "");
}

TEST_F(GeneralInfo, SleepsForMilliseconds)
{
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(callNative("JniRizSleep", {250}), RM_STATUS_OK);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(250));
}
