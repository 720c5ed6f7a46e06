// CTest runs this file on a simulated host: --clock-speed 50 --scenario pairs.scn
// These tests start the library while an adapter does not reply for a moment. After that, each function must return and
// write the same as after a start without failures.
//
// The usual tests let only some calls to the adapter fail. The tests whose names begin with DISABLED_ let each call
// fail once. They take minutes, so they run only on request. To run them, start the test program with simhost, the
// options above, --gtest_also_run_disabled_tests and --gtest_filter='*LibraryStart*Each*/e200'. This filter selects the
// adapter DIREZOV_G5, whose code is 0xE200 (see AdapterKinds.h).
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "RmAttributes.h"
#include "RmBoot.h"
#include "RmDiag.h"
#include "RmNames.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "RmProductData.h"
#include "RmServices.h"
#include "common/Files.h"
#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/Sweep.h"

namespace {

// Maps the name of a function to its status and its data in hexadecimal digits, and the name of an adapter's file to
// its content.
using Results = std::map<std::string, std::string>;

// Calls a function that fills a record, and adds the status and the record to `results`.
template <typename Record, typename Call>
void callAndAddResult(Results& results, const std::string& name, Call call)
{
    Record record{};
    const RM_STATUS status = call(&record);
    results[name] = std::to_string(status) + ":" + hexText(&record, sizeof record);
}

struct LargeBlock {
    uint32_t words[4096];
};

// RM_ChangeWWN() changes the names of a port in the background. So callers must repeat the call until it returns the
// result of the change. Before that, it returns RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS.
template <typename Call>
RM_STATUS repeatUntilNamesAreChanged(Call call)
{
    while (true) {
        const RM_STATUS status = call();
        if (status != RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            return status;
        std::this_thread::sleep_for(std::chrono::milliseconds(25));
    }
}

// Reads nearly everything that can be read from a port. callAndAddResult() creates each record, and the lambda fills
// it.
void readSettingsAndAddResults(Results& results, const HBA_NAME& port)
{
    const auto readBlock = [&](const char* name, auto* call) {
        callAndAddResult<LargeBlock>(results, name, [&](LargeBlock* block) {
            uint32_t size = sizeof *block;
            return call(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
        });
    };
    readBlock("HBA attributes", RM_GetHBAAttributes);
    readBlock("port attributes", RM_GetPortAttributes);
    readBlock("discovery attributes", RM_GetDiscoveryAttributes);
    constexpr uint32_t FEATURE_LIST_SIZE = 512;
    callAndAddResult<std::array<uint8_t, FEATURE_LIST_SIZE>>(results, "features", [&](auto* list) {
        return RM_GetHBAFeatureList(LOCAL_HOST, port, FEATURE_LIST_SIZE, list->data());
    });
    for (uint32_t kind : {WWN_READ_NON_VOLATILE, WWN_READ_FACTORY, WWN_READ_CURRENT})
        callAndAddResult<std::array<HBA_NAME, 2>>(results, "names " + std::to_string(kind), [&](auto* names) {
            RM_WWN_STATUS status;
            return RM_ReadWWN(LOCAL_HOST, port, kind, &(*names)[0], &(*names)[1], &status);
        });
    callAndAddResult<RM_BOOT_PARAMS_X86>(results, "x86",
                                         [&](auto* boot) { return RM_GetBootParamsX86(LOCAL_HOST, port, boot); });
    callAndAddResult<RM_BOOT_PARAMS_EFI_V2>(results, "EFI",
                                            [&](auto* boot) { return RM_GetBootParamsEFI_V2(LOCAL_HOST, port, boot); });
    constexpr uint32_t MAX_PARAMETERS = 9;
    callAndAddResult<std::array<RM_FwParam, MAX_PARAMETERS>>(results, "firmware parameters", [&](auto* params) {
        uint32_t count = MAX_PARAMETERS;
        return RM_GetFwParams(LOCAL_HOST, port, params->data(), &count);
    });
    callAndAddResult<RM_SFF_DATA>(results, "transceiver", [&](auto* data) {
        uint32_t size = sizeof *data;
        return RM_GetSffData(LOCAL_HOST, port, data, &size);
    });
    callAndAddResult<RM_TRUNK_INFO>(results, "trunk",
                                    [&](auto* info) { return RM_GetTrunkInfo(LOCAL_HOST, port, info); });
    callAndAddResult<std::array<uint8_t, RM_VPD_SIZE>>(results, "product data", [&](auto* data) {
        uint32_t length = data->size();
        return RM_GetVPD(LOCAL_HOST, port, data->data(), &length);
    });
    callAndAddResult<RM_BEACON_STATE>(results, "beacon",
                                      [&](auto* state) { return RM_DiagBeaconState(LOCAL_HOST, port, state); });
}

// Changes nearly everything that can be changed on a port, and adds the status of each change to `results`.
void changeSettingsAndAddResults(Results& results, const HBA_NAME& port)
{
    const auto addStatus = [&](const std::string& name, RM_STATUS status) { results[name] = std::to_string(status); };
    addStatus("set beacon", RM_DiagBeacon(LOCAL_HOST, port, RM_BEACON_ON));
    for (const char* name : {"FA-PWWN", "16G-FEC", "DYNAMIC-DPORT", "CGN-MODE", "TOPOLOGY"}) {
        constexpr uint32_t ANY_VALUE = 1;  // an adapter may refuse it, but must then always do so
        RM_FwParam param{.value = ANY_VALUE};
        copyText(param.name, name);
        addStatus(std::string("set ") + name, RM_SetFwParam(LOCAL_HOST, port, &param));
    }
    const RM_BOOT_PARAMS_X86 x86 = sampleX86();
    const RM_BOOT_PARAMS_EFI_V2 efi = sampleEfiV2();
    addStatus("set x86", RM_SetBootParamsX86(LOCAL_HOST, port, &x86));
    addStatus("set EFI", RM_SetBootParamsEFI_V2(LOCAL_HOST, port, &efi));
    addStatus("set EFI without NVMe", RM_SetBootParamsEFI(LOCAL_HOST, port, &efi.Efi));
    constexpr uint8_t ENABLED = 1;
    addStatus("enable boot BIOS", RM_SetBootBiosState(LOCAL_HOST, port, ENABLED));
    addStatus("set trunk", RM_SetTrunkMode(LOCAL_HOST, port, TRUNK_TWO_LINKS));
    addStatus("change names", repeatUntilNamesAreChanged([&] {
                  constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
                  RM_WWN_STATUS status;
                  return RM_ChangeWWN(LOCAL_HOST, port, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &status);
              }));
    addStatus("dump", RM_GenerateDump(LOCAL_HOST, port));
}

// Adds the state and all files of the simulated adapter to `results`.
void addAdapterFiles(Results& results, const sim::Port& port)
{
    results["state of the adapter"] = hexText(&port.state(), sizeof port.state());
    const std::string folder = std::string(sim::STORE_DIR) + "/" + std::to_string(port.index());
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        std::string content;
        if (entry.is_regular_file() && readWholeFile(entry.path().c_str(), content))
            results[entry.path().filename()] = hexText(content.data(), content.size());
    }
}

class LibraryStart : public AdapterTest, public testing::WithParamInterface<uint16_t> {
protected:
    // Restores the original state of the host, and unloads the HBA API, as in a new process.
    void resetHost()
    {
        simulatedAdapters().restoreInitialState();
        for (const std::string& name : listDirectory(DUMP_PATH_DEFAULT))
            std::filesystem::remove_all(std::string(DUMP_PATH_DEFAULT) + "/" + name);
        std::filesystem::remove(RESULTS_FILE);
        HBA_FreeLibrary();
    }

    // Calls many functions of the library in a child process. So the state of this process does not change, and it can
    // start the library again as if for the first time.
    Results collectResults()
    {
        EXPECT_TRUE(runInOtherProcess([&] {
            Results results;
            readSettingsAndAddResults(results, wwpnOf(port));
            changeSettingsAndAddResults(results, wwpnOf(port));
            addAdapterFiles(results, port);
            std::ofstream file(RESULTS_FILE);
            for (const auto& [name, content] : results)
                file << name << '\t' << content << '\n';
            return bool(file.flush());
        }));
        Results results;
        std::ifstream file(RESULTS_FILE);
        for (std::string name, content; std::getline(file, name, '\t') && std::getline(file, content);)
            results[name] = content;
        for (const std::string& name : listDirectory(DUMP_PATH_DEFAULT))
            results["dump files"] += name.substr(name.rfind('.'));
        return results;
    }

    // Compares the results with those after a start without failures. Returns a text that describes the differences.
    // The text is empty if there are none.
    std::string findDifferencesFromNormalStart(const Results& results)
    {
        constexpr size_t DIGITS_BEFORE = 8, SHOWN_DIGITS = 40;
        std::string differences;
        for (const auto& [name, expected] : resultsWithoutFailures) {
            const auto found = results.find(name);
            const std::string actual = found == results.end() ? "nothing" : found->second;
            if (actual == expected)
                continue;
            // Shows only the text around the first difference, because the contents can be very long.
            const size_t position = size_t(std::ranges::mismatch(expected, actual).in1 - expected.begin());
            const size_t start = position < DIGITS_BEFORE ? 0 : position - DIGITS_BEFORE;
            differences += name + " differs at " + std::to_string(position) + ": " +
                           actual.substr(start, SHOWN_DIGITS) + " instead of " + expected.substr(start, SHOWN_DIGITS) +
                           "\n";
        }
        if (results.size() != resultsWithoutFailures.size())
            differences +=
                std::to_string(results.size()) + " results instead of " + std::to_string(resultsWithoutFailures.size());
        return differences;
    }

    // Starts the library several times. Each time, another call to the adapter fails once. Each start must succeed, and
    // the library must then work as after a start without failures. `interval` N tests each Nth call. Calls with the
    // name `excluded` never fail.
    void testStartWithFailures(sim::AdapterCalls::Failure failure, size_t interval, std::string_view excluded = "")
    {
        sim::AdapterCalls calls(std::move(failure));
        size_t callNumber = 0;
        sim::testWithEachCallFailing({
            .prepare = [this] { resetHost(); },
            .operation = [] { return initializeLocalAdapters() > 0 ? RM_STATUS_OK : RM_STATUS_ERROR; },
            .check =
                [this](const sim::Outcome& outcome) {
                    EXPECT_EQ(outcome.status, RM_STATUS_OK);
                    EXPECT_EQ(findDifferencesFromNormalStart(collectResults()), "");
                },
            .sources = {&calls},
            .filter =
                [&](const sim::Call& call) {
                    const bool concernsPort = call.board == port->board || call.board < 0;
                    if (!concernsPort || call.name == excluded)
                        return false;
                    return callNumber++ % interval == 0;
                },
        });
    }

    // Lets a call report that the adapter is busy. The functions of the driver library and of the HBA API report this
    // in different ways.
    static sim::Fault reportBusy(const sim::Call& call)
    {
        constexpr int MAILBOX_BUSY = 0xFD;
        const bool isMailboxCommand = call.command >= 0;
        if (isMailboxCommand)
            return {.result = call.name == "IssueMbox" ? 1 : MAILBOX_BUSY, .status = MAILBOX_BUSY};
        if (call.name == "InitDiagEnv")
            return {.result = -1};
        if (call.name.starts_with("HBA_"))
            return {.result = int(HBA_STATUS_ERROR_BUSY)};
        return {.result = 1};
    }
    // Lets a call succeed without writing any data. Only InitDiagEnv() must fail: it returns the number of ports, and
    // the library would rightly accept the result 0.
    static sim::Fault replyWithoutData(const sim::Call& call)
    {
        return {.result = call.name == "InitDiagEnv" ? -1 : 0};
    }

    // Intervals for testStartWithFailures(). A test with EACH_CALL takes minutes, so it is disabled. EACH_29TH_CALL
    // starts the library fewer times, and therefore is fast enough for a test that always runs.
    static constexpr size_t EACH_CALL = 1, EACH_29TH_CALL = 29;

    static constexpr int SECOND_PORT = 1;
    const sim::Port& port = AdapterTest::port(GetParam(), SECOND_PORT);

    LibraryStart()
    {
        getInstallDirPath(gInstallDir);
        getOptDirPath(gOptDir);
        initDirPaths();
        if (!resultsWithoutFailures.empty())
            return;
        resetHost();
        initializeLocalAdapters();
        resultsWithoutFailures = collectResults();
    }

private:
    // The results of collectResults() after a start without failures. All tests of one kind of adapter share them.
    static inline std::map<uint16_t, Results> resultsOfKinds;
    Results& resultsWithoutFailures = resultsOfKinds[GetParam()];
    static constexpr char RESULTS_FILE[] = "/tmp/results";
};

}  // namespace

TEST_P(LibraryStart, SucceedsWhileTheAdapterIsOverheated)
{
    // The library starts while the adapter is too hot. In this state, the adapter refuses all mailbox commands.
    // Therefore all functions of the driver library that send mailbox commands fail.
    constexpr const char* MAILBOX_CALLS[] = {"IssueMbox", "KDL_IssueMboxWithRetry", "KDL_IssueMboxWithRetryV2",
                                             "KDL_IssueMboxWithRetryEx", "KDL_IssueDumpMBox"};
    constexpr int MAILBOX_OVERHEATED = 0xFA;
    resetHost();
    for (const char* call : MAILBOX_CALLS)
        sim::injectFault({.board = port->board,
                          .call = call,
                          .times = sim::ALL_CALLS,
                          .result = KDL_OVERHEATED,
                          .status = MAILBOX_OVERHEATED});
    initializeLocalAdapters();

    // The adapter has cooled down. Now the library must work as after a normal start.
    sim::removeAllFaults();
    EXPECT_EQ(findDifferencesFromNormalStart(collectResults()), "");
}

TEST_P(LibraryStart, SucceedsWithoutTheProductData)
{
    // The library starts while the adapter refuses the two commands that read its product data.
    constexpr int DUMP_MEMORY = 0x17, READ_OBJECT = 0x1AB;
    constexpr int UNSPECIFIED_FAILURE = 1;
    resetHost();
    for (const int command : {DUMP_MEMORY, READ_OBJECT})
        sim::injectFault({.board = port->board,
                          .command = command,
                          .times = sim::ALL_CALLS,
                          .result = KDL_MAILBOX_FAILED,
                          .status = UNSPECIFIED_FAILURE});
    initializeLocalAdapters();

    // The adapter now returns its product data. After a refusal, the library waits 5 seconds until it reads them again.
    // Then it must work as after a normal start.
    constexpr std::chrono::seconds LONGER_THAN_THIS_WAIT(6);
    sim::removeAllFaults();
    std::this_thread::sleep_for(LONGER_THAN_THIS_WAIT);
    EXPECT_EQ(findDifferencesFromNormalStart(collectResults()), "");
}

TEST_P(LibraryStart, SucceedsIfSomeCallsFailOnce)
{
    // To save time, only each 29th call is tested.
    testStartWithFailures(sim::AdapterCalls::createGeneralFailure, EACH_29TH_CALL);
}

TEST_P(LibraryStart, DISABLED_SucceedsIfEachCallFailsOnce)
{
    // This test takes minutes, so it runs only on request.
    testStartWithFailures(sim::AdapterCalls::createGeneralFailure, EACH_CALL);
}

TEST_P(LibraryStart, DISABLED_SucceedsIfTheAdapterIsBusyDuringEachCall)
{
    // This test takes minutes, so it runs only on request.
    testStartWithFailures(reportBusy, EACH_CALL);
}

TEST_P(LibraryStart, DISABLED_SucceedsIfEachCallReturnsNoDataOnce)
{
    // This test takes minutes, so it runs only on request. HBA_GetAdapterName() must always return its data. Without a
    // name, the HBA API mistakes the adapter for the previous one.
    constexpr char EXCLUDED[] = "HBA_GetAdapterName";
    testStartWithFailures(replyWithoutData, EACH_CALL, EXCLUDED);
}

INSTANTIATE_TEST_SUITE_P(Kinds, LibraryStart,
                         testing::Values(DRAXIL, PELLIX, SILVAR, CASKEL, DIREZOV_G5, DIREZOV_G6, DIREZOV_FCOE,
                                         BRONDEL_FCOE, ZEVUDE, ZEVUDE_PLUS),
                         [](const auto& info) { return (testing::Message() << std::hex << info.param).GetString(); });
