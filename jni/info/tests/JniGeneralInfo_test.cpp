// CTest runs this file on a simulated host: --net jni-general=10.74.0.1 --scenario trunks.scn
// The network "jni-general" connects this host with the remote host of the tests (see docs/testing.md).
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
    // The last argument of many natives says whether Java calls them on a new thread. It does not change their results.
    static constexpr bool NEW_THREAD = true, ANY_THREAD = false;

    // Returns what Java must receive for the data of a transceiver.
    static JavaList getExpectedArguments(const RM_SFF_DATA& data)
    {
        constexpr size_t EXTENDED_COMPLIANCE = 36;  // offset in the first page of the transceiver
        const RM_SFF_SUMMARY& module = data.summary;
        const JavaList vendorId = {module.VendorOui[0], module.VendorOui[1], module.VendorOui[2]};
        return {
            // texts of the vendor
            module.VendorName,
            module.VendorSN,
            module.DateCode,
            module.VendorPN,
            module.VendorRev,
            vendorId,
            // identifier, extended identifier and connector
            data.pageA0[0],
            data.pageA0[1],
            data.pageA0[2],
            // properties and measured values
            module.Wavelength,
            module.FcSpeeds,
            module.TxPower,
            module.RxPower,
            module.Vcc,
            module.Temperature,
            module.TxBiasCurrent,
            // whether the identification, the measured values and the data of the vendor are valid
            true,
            true,
            true,
            // version of the record, and a value that only this version has
            2,
            data.pageA0[EXTENDED_COMPLIANCE],
        };
    }

    const HBA_NAME localPort = wwpnOf(port(ZEVUDE));
};

TEST_F(GeneralInfo, ReadsTransceiversOfPortAndTrunk)
{
    // Java receives the same data as a caller of the management API.
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    ASSERT_EQ(RM_GetSffData(LOCAL_HOST, localPort, &data, &size), RM_STATUS_OK);
    const Java module = createObject("HbaDigitalDiagnostics");
    ASSERT_EQ(callNative("JniGetSffData", {LOCAL_HOST, localPort, module, ANY_THREAD}), RM_STATUS_OK);
    EXPECT_THAT(module["vendorName"].text(), HasSubstr("DOVOVE OPTICS"));
    EXPECT_EQ(module.lastArguments("SetDigitalDiagnostics"), getExpectedArguments(data));

    // Two links of the port work as a trunk. So the port has two transceivers. JniGetSffData() fails for such a port,
    // and JniGetTrunkedSffData() reads both transceivers.
    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, localPort, TRUNK_TWO_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, localPort), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetSffData", {LOCAL_HOST, localPort, module, ANY_THREAD}),
              RM_STATUS_ERROR_TRUNKING_ENABLED);
    const Java modules = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetTrunkedSffData", {LOCAL_HOST, localPort, modules, NEW_THREAD}), RM_STATUS_OK);
    ASSERT_EQ(modules.size(), 2);
    EXPECT_NE(modules[0]["serialNumber"], modules[1]["serialNumber"]);

    // All four links of the adapter work as a trunk, and belong to its first port.
    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, localPort, TRUNK_FOUR_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, localPort), RM_STATUS_OK);
    const Java allModules = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetTrunkedSffData", {LOCAL_HOST, localPort, allModules, NEW_THREAD}), RM_STATUS_OK);
    EXPECT_EQ(allModules.size(), 4);

    // The native fails for a CIM host. It must not change the list.
    constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    EXPECT_EQ(callNative("JniGetTrunkedSffData", {CIM_HOST, localPort, modules, ANY_THREAD}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(modules.size(), 2);
}

TEST_F(GeneralInfo, AcceptsOldTransceiverRecordButNoEmptyTrunk)
{
    // The remote host sends a record of version 1 or 2. All its other bytes are 5. Version 1 lacks the speed code and
    // byte 36 of the first page, so Java receives 0 for these two values.
    constexpr uint32_t UNUSED = 0, RECORD_SIZE = 948;
    const sim::TestAgent agent("jni-general=10.74.0.2");
    const Java module = createObject("HbaDigitalDiagnostics");
    const struct {
        std::string version;  // with the lowest byte first
        int expectedValue;
    } rows[] = {{"01000000", 0}, {"02000000", 5}};
    for (const auto& row : rows) {
        SCOPED_TRACE("version " + row.version);
        const std::string record = row.version + formatHex(std::string(RECORD_SIZE - 4, 5));
        agent.sendOrder(
            formatOrderToReplyWithPayload(opcodes::TRANSCEIVER, formatWords({UNUSED, UNUSED, RECORD_SIZE}) + record));
        ASSERT_EQ(callNative("JniGetSffData", {agent.host(), FC_PORT, module, ANY_THREAD}), RM_STATUS_OK);
        EXPECT_EQ(module["speedCode"], row.expectedValue);
        EXPECT_EQ(module["pageByte36"], row.expectedValue);
    }

    // The remote host reports a trunk without ports. The management API accepts this reply. But the native method must
    // fail, because such a trunk has no transceivers. The reply to this request has a longer header.
    constexpr size_t BYTES_BEFORE_RECORD = 8;
    const std::string emptyReply(BYTES_BEFORE_RECORD + sizeof(RM_TRUNK_INFO), 0);
    agent.replyNormally();
    agent.sendOrder(formatLongAcceptOrder(opcodes::TRUNKS, formatHex(emptyReply)));
    RM_TRUNK_INFO trunk{};
    ASSERT_EQ(RM_GetTrunkInfo(agent.host(), FC_PORT, &trunk), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetTrunkedSffData", {agent.host(), FC_PORT, createObject("ArrayList"), ANY_THREAD}),
              RM_STATUS_ERROR);
}

TEST_F(GeneralInfo, ReadsAdditionalCountersAndClearsPhyCounters)
{
    // In target mode, a port offers storage to other hosts, and has 15 additional counters. The last part of this test
    // reads and clears the counters of a PHY.
    const sim::TestAgent agent("jni-general=10.74.0.2", "", "converged.scn");
    const auto readTargetCounters = [&] {
        constexpr int FIRST = 29, COUNT = 15;  // index of the first additional counter, and their number
        const Java holder = createObject("HbaPortStatistics");
        EXPECT_EQ(callNative("JniGetPortStatistics", {agent.host(), FC_PORT, holder, ANY_THREAD}), RM_STATUS_OK);
        const JavaList all = holder.lastArguments("SetHbaPortStatistics").elements();
        return Java(JavaList(all.begin() + FIRST, all.begin() + FIRST + COUNT));
    };

    // At first, the port is not in target mode. So Java receives 0 for each additional counter.
    EXPECT_EQ(readTargetCounters(), JavaList(15, 0));

    // Put the port into target mode. The remote host sends 39 wide counters: counter i has the value WIDE + i. Java
    // receives the sum of the counters 0 to 15 (write commands), and of the counters 16 to 31 (read commands). The host
    // also sends narrow counters with the values 101 to 116, of which Java receives ten.
    agent.sendOrder("target-mode " + hexText(&FC_PORT, sizeof FC_PORT));
    constexpr int64_t WIDE = 0x100000001, SUM_FROM_0_TO_15 = 120, SUM_FROM_16_TO_31 = 376;
    constexpr int64_t WRITES = 16 * WIDE + SUM_FROM_0_TO_15, READS = 16 * WIDE + SUM_FROM_16_TO_31;
    constexpr int64_t OTHER_COMMANDS = WIDE + 32;  // counter 32
    constexpr int64_t KILOBYTES = WIDE / 1024;     // counters 34 and 35, which count bytes; the result is rounded down
    EXPECT_EQ(readTargetCounters(), (JavaList{WRITES, READS,                    // commands
                                              KILOBYTES, KILOBYTES,             // written and read
                                              WRITES + READS + OTHER_COMMANDS,  // all commands
                                              110, 104,                         // full buffers, queue overflows
                                              103, 109, 105,                    // dropped, aborted, outstanding
                                              111, 112, 115,  // SCSI errors: status, full queue, sense
                                              113, 114}));    // SCSI residuals: over, under

    // The remote host has read 5000 bytes and written 3000 bytes. Java receives 4 and 2 KB.
    constexpr size_t BYTES_BEFORE_RECORD = 32;
    constexpr size_t BYTES_BEFORE_TOTALS = BYTES_BEFORE_RECORD + 280, BYTES_AFTER_TOTALS = 88;
    const std::string bytesRead = formatWords({0, 5000}), bytesWritten = formatWords({0, 3000});
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::COMSTAR_STATISTICS, formatHex(std::string(BYTES_BEFORE_TOTALS, 0)) + bytesRead + bytesWritten +
                                         formatHex(std::string(BYTES_AFTER_TOTALS, 0))));
    EXPECT_EQ(readTargetCounters(), (JavaList{0, 0, 2, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));

    // The remote host refuses to send the counters for target mode. Java must receive no counters at all.
    agent.replyNormallyTo(opcodes::COMSTAR_STATISTICS);
    constexpr char REASON_EXPLANATION_AND_STATUS[] = " 1 0 0";
    agent.sendOrder(std::string("refuse ") + opcodes::COMSTAR_STATISTICS + REASON_EXPLANATION_AND_STATUS);
    const Java untouched = createObject("HbaPortStatistics");
    EXPECT_NE(callNative("JniGetPortStatistics", {agent.host(), FC_PORT, untouched, ANY_THREAD}), RM_STATUS_OK);
    EXPECT_EQ(untouched.lastArguments("SetHbaPortStatistics"), nullptr);

    // A port with a copper cable has a PHY, whose counters can be cleared. JniGetPortStatistics() reads these counters,
    // too.
    const auto clearCounters = [&](HBA_NAME port) {
        return callNative("JniClear10GBaseTCounters", {agent.host(), port});
    };
    const auto readPhyCounter = [&] {
        const Java holder = createObject("HbaPortStatistics");
        EXPECT_EQ(callNative("JniGetPortStatistics", {agent.host(), SRIOV_NIC, holder, ANY_THREAD}), RM_STATUS_OK);
        return holder["cnaStat1063"];
    };
    EXPECT_EQ(clearCounters(FC_PORT), RM_STATUS_ERROR_NOT_SUPPORTED) << "this port has no PHY";
    sim::testRequestFailures(agent, opcodes::CLEAR_PHY_COUNTERS, [&] { return clearCounters(SRIOV_NIC); });
    constexpr int64_t FIRST_VALUE = 5000000022;  // the value of this counter on the simulated host
    EXPECT_EQ(readPhyCounter(), FIRST_VALUE) << "a failed native must not clear the counter";
    EXPECT_EQ(clearCounters(SRIOV_NIC), RM_STATUS_OK);
    EXPECT_EQ(readPhyCounter(), 0);
}

TEST_F(GeneralInfo, ReadsCapabilities)
{
    // JniGetHbaFeature() reads a single capability. For an unknown number, Java receives nothing.
    constexpr int UNKNOWN_FEATURE = FEATURE_COUNT, SUPPORTED_FEATURE = 300;
    const Java feature = createObject("HbaFeature");
    EXPECT_EQ(callNative("JniGetHbaFeature", {LOCAL_HOST, localPort, feature, UNKNOWN_FEATURE}),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(feature.lastArguments("setHbaFeature"), nullptr);
    EXPECT_EQ(callNative("JniGetHbaFeature", {LOCAL_HOST, localPort, feature, SUPPORTED_FEATURE}), RM_STATUS_OK);
    EXPECT_EQ(feature["feature"], 1);

    // JniGetHbaFeatureList() reads all capabilities. Java receives the same list as a caller of the management API.
    uint8_t values[FEATURE_COUNT] = {};
    ASSERT_EQ(RM_GetHBAFeatureList(LOCAL_HOST, localPort, FEATURE_COUNT, values), RM_STATUS_OK);
    const Java allFeatures = createObject("HbaFeature");
    EXPECT_EQ(callNative("JniGetHbaFeatureList", {LOCAL_HOST, localPort, allFeatures}), RM_STATUS_OK);
    EXPECT_EQ(allFeatures["features"], JavaList(values, values + FEATURE_COUNT));
}

TEST_F(GeneralInfo, ReportsProgressOfReportToOtherThread)
{
    // Another thread writes a report about all ports. It has to wait at the first port until this thread has read the
    // number of remaining ports.
    const TestFolder folder;
    sim::HeldCall call({.call = "HBA_GetPortStatistics"});
    auto report = std::async(std::launch::async, [&] {
        return callNative("JniGetReport", {folder.path("a"), "xml"}).number();
    });
    call.waitUntilCallIsMade();
    int64_t maxPortsLeft = callNative("JniGetReportingStatus").number();

    // The host has three ports. So the number of remaining ports is never greater than three, and becomes 0 at the end.
    call.release();
    while (report.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        maxPortsLeft = std::max(maxPortsLeft, callNative("JniGetReportingStatus").number());
    EXPECT_EQ(report.get(), RM_STATUS_OK);
    EXPECT_THAT(maxPortsLeft, testing::AllOf(testing::Gt(0), testing::Le(3)));
    EXPECT_EQ(callNative("JniGetReportingStatus"), 0);
    EXPECT_THAT(folder.read("a"), testing::StartsWith("<"));

    // Any format except "xml" results in a plain text.
    EXPECT_EQ(callNative("JniGetReport", {folder.path("b"), "XML"}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetReport", {folder.path("c"), nullptr}), RM_STATUS_OK);
    EXPECT_NE(folder.read("b")[0], '<');
    EXPECT_NE(folder.read("c")[0], '<');
    EXPECT_EQ(callNative("JniGetReport", {folder.path("none/d"), "xml"}), RM_STATUS_ERROR_OPENING_RESOURCE)
        << "this folder does not exist";
}

TEST_F(GeneralInfo, FormatsAddresses)
{
    // The same bytes can be read as an IPv4 address, which has four bytes, or as an IPv6 address.
    constexpr int IPV4 = 4, IPV6 = 1;  // Java uses these numbers
    const std::vector<uint8_t> bytes = {192, 168, 1, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7};
    const auto formatAddress = [&](int version) {
        return callNative("JniGetIpAddrString",
                          {createObject("IPInfo").set("ipAddress", bytes).set("ipVersion", version)});
    };
    EXPECT_EQ(formatAddress(IPV4), "192.168.1.10");
    EXPECT_EQ(formatAddress(IPV6), "c0a8:10a::7");

    // After a Java exception, the native returns an empty text.
    makeCallFail("getPort");
    EXPECT_EQ(formatAddress(IPV4), "");
}

TEST_F(GeneralInfo, SleepsForMilliseconds)
{
    constexpr int MILLISECONDS = 250;
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(callNative("JniRizSleep", {MILLISECONDS}), RM_STATUS_OK);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(MILLISECONDS));
}
