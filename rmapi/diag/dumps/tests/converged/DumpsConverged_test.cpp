// CTest runs this file on a simulated host: --scenario converged.scn --clock-speed 300
#include "rmapi/diag/dumps/DumpsConverged.h"

#include <csignal>
#include <thread>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/cna/mal/FirmwareLog.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "simulation/testing/ModelTest.h"

class ConvergedDumps : public ModelTest, public DumpFiles {
protected:
    static constexpr HBA_NAME DEAD_NIC = {{0x02, 0xD0, 0xF0, 0x54, 0, 0x30}};  // its controller is dead
    static constexpr char CREATE_CORE_DUMP[] = "RetrieveCobalinkCoreDump";     // a request to the management service

    // Returns whether the first controller still stores data about a failure.
    bool hasFatData() { return service.at("Bandcore1/FATData").flag("FATDataValid"); }

    // Runs Dump_BCAutoDump() until it has read the state of each controller `checks` times.
    void runAutomaticDumps(int checks)
    {
        constexpr int CONTROLLERS = 3;
        service.clearCalls();
        g_bStopAutoDumpFlag = 0;
        const std::jthread thread(Dump_BCAutoDump);
        while (std::ranges::count(service.calls(), sim::Call{"get ControllerStatus"}) < checks * CONTROLLERS)
            sleep(1);
        raise(SIGUSR2);  // the handler of this signal sets a flag, which ends the thread
    }
};

TEST_F(ConvergedDumps, HaveFilesThatTheirKindNeeds)
{
    // A dump of a single function only has a text.
    ASSERT_EQ(RM_GenerateDump(LOCAL_HOST, FCOE_FUNCTION), RM_STATUS_OK);
    EXPECT_EQ(listExtensions(), ".txt");
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".txt"),
                           {" Port WWPN/MAC: 10:00:02:d0:f0:50:00:00\n", "HBA Information: Adapter WWN",
                            "Driver Parameters: Table", "DIZA Report:"}));

    // An EFD dump has the log of the controller's processor, and a text.
    constexpr uint32_t UNUSED = 0;
    clearDumps();
    ASSERT_EQ(RM_GenerateEfdDump(LOCAL_HOST, FIRST_NIC, SNAPSHOT_RAM, UNUSED), RM_STATUS_OK);
    EXPECT_EQ(readSingleDumpFile(".efd"), "RAM log of KZ50217001\n");
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".txt"),
                           {"Driver Version\n Driver Name: ", "CNA Information: Adapter Model\n Model: KZ",
                            " Port WWPN/MAC: 02-d0-f0-51-00-10\n", " Adapter Serial Number: KZ50217001\n",
                            "DIZA Report:\n\nTotal Reported Nodes: 0\n\nDump File End\n"}));

    // A FAT dump contains data about a failure. After the dump, the controller no longer stores these data.
    EXPECT_EQ(RM_RetrieveFATDump2(LOCAL_HOST, FIRST_NIC), RM_STATUS_OK);
    EXPECT_EQ(readSingleDumpFile(".fat"), "FAT data of KZ50217001\n");
    EXPECT_FALSE(hasFatData());

    // All files of a controller can be deleted by the name of any of its functions. The fourth file is the text of a
    // new dump.
    EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, ISCSI_FUNCTION), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles().size(), 4u);
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, ISCSI_FUNCTION), RM_STATUS_OK);
    EXPECT_EQ(listExtensions(), "");

    // A serial number with a "/" could lead out of the directory, so the file names contain "NO_SERIAL_NUM" instead.
    service.reset();
    service.at(converged::OLDER_ADAPTER).set("SerialNumber", "../x");
    EXPECT_EQ(RM_RetrieveFATDump(LOCAL_HOST), RM_STATUS_OK);
    EXPECT_EQ(listExtensions(), ".fat.efd");
    EXPECT_THAT(listDumpFiles(), testing::Each(testing::HasSubstr("_NO_SERIAL_NUM_")));

    // The call fails for a Fibre Channel port, and for an unknown port, which counts as a port of a remote host.
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 9}};
    EXPECT_EQ(RM_RetrieveFATDump2(LOCAL_HOST, FC_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_RetrieveFATDump2(LOCAL_HOST, UNKNOWN_PORT), RM_STATUS_ERROR_LOCAL_ONLY);
}

TEST_F(ConvergedDumps, ControllerKeepsDataThatCouldNotBeSaved)
{
    // The management service cannot read the data about a failure. So there is no dump, and the data must not be
    // deleted.
    service.injectFault({.verb = "do", .name = "RetrieveFATData"});
    EXPECT_NE(RM_RetrieveFATDump2(LOCAL_HOST, FIRST_NIC), RM_STATUS_OK);
    EXPECT_TRUE(hasFatData());
}

TEST_F(ConvergedDumps, OnlyCompleteCoreDumpGetsItsFinalName)
{
    const char* const NO_OPTIONS = nullptr;

    // The management service cannot create the dump, and reports the reason by a number.
    constexpr int INVALID_ARGUMENT = 6, REBOOT_REQUIRED = 239, OTHER_ERROR = 1;
    const struct {
        int serviceError;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.serviceError = INVALID_ARGUMENT, .expectedStatus = RM_STATUS_ERROR_INVALID_ARG},
        {.serviceError = REBOOT_REQUIRED, .expectedStatus = RM_STATUS_ERROR_REBOOT_REQUIRED},
        {.serviceError = OTHER_ERROR, .expectedStatus = RM_STATUS_ERROR_MAL},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "the service reports error " << row.serviceError);
        service.injectFault({.verb = "do", .name = CREATE_CORE_DUMP, .times = 1, .code = row.serviceError});
        EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, NO_OPTIONS), row.expectedStatus);
    }

    // The file exists, but the service does not report whether it is complete. So the file keeps its temporary name.
    service.injectFault({.verb = "status", .times = 1});
    EXPECT_NE(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, NO_OPTIONS), RM_STATUS_OK);
    EXPECT_EQ(listExtensions(), ".part");

    // Now the service reports that the dump is complete. So the file gets its final name.
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, "live"), RM_STATUS_OK);
    EXPECT_EQ(readSingleDumpFile(".core"), "live core of KZ50217001\n");
}

TEST_F(ConvergedDumps, FindDeadControllerByItsMacAddresses)
{
    // One controller was already dead when the library created its list of adapters, so the list lacks its MAC
    // addresses. The library must request them from the management service again.
    service.injectFault({.verb = "get", .name = "MACAddress"});
    service.injectFault({.verb = "get", .name = "PermanentMACAddress"});
    rebuildModel();
    service.removeAllFaults();

    // A core dump can be requested by the address of each NIC function of this controller: DEAD_NIC and
    // SECOND_DEAD_NIC.
    constexpr HBA_NAME SECOND_DEAD_NIC = {{0x02, 0xD0, 0xF0, 0x54, 0, 0x31}};
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, DEAD_NIC, "dead"), RM_STATUS_OK);
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, SECOND_DEAD_NIC, "dead"), RM_STATUS_OK);

    // No controller has this address. RM_GenerateCoreDump() assumes that the address belongs to a remote host, on which
    // core dumps are not possible.
    constexpr HBA_NAME UNKNOWN_NIC = {{0x06, 0xAA, 0, 0, 0, 0x30}};
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, UNKNOWN_NIC, "dead"), RM_STATUS_ERROR_LOCAL_ONLY);
    EXPECT_EQ(LRM_GenerateCoreDump(UNKNOWN_NIC, "dead"), RM_STATUS_ERROR_INVALID_WWN);

    // The two successful calls have created a dump each.
    ASSERT_EQ(listExtensions(), ".core.core");
    EXPECT_EQ(readDumpFile(listDumpFiles()[0]), "dead core of KZ50217004\n");
}

TEST_F(ConvergedDumps, DumpOfDeadControllerStopsAutomaticDumpsOfAgent)
{
    // When a user requests a dump of a dead controller, the library first sends SIGUSR2 to the agent, to stop its
    // automatic dumps. In this test, the process "sleep" runs under the name of the agent, and the signal ends it.
    //
    // The library does not check whether the controller is dead.
    ASSERT_EQ(system("cp /bin/sleep /tmp/zadovaziro; /tmp/zadovaziro 1000000 &"), 0);
    const auto isAgentRunning = [] { return GetAdmServerPid() > 0; };
    constexpr bool RUNNING = true, ENDED = false;
    const auto waitUntilAgentIs = [&](bool expectedState) {
        // The clock of this host runs 300 times faster, so the wait takes at most 10 seconds.
        constexpr int MAX_SECONDS = 3000;
        for (int i = 0; i < MAX_SECONDS && isAgentRunning() != expectedState; ++i)
            sleep(1);
        return isAgentRunning() == expectedState;
    };
    ASSERT_TRUE(waitUntilAgentIs(RUNNING));

    // A dump of a live controller must not send the signal SIGUSR2 to the agent.
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, "live"), RM_STATUS_OK);
    EXPECT_TRUE(isAgentRunning());

    // For a dead controller, the signal is sent before the dump. So the status of the dump does not matter.
    RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, "dead");
    EXPECT_TRUE(waitUntilAgentIs(ENDED)) << "the agent has not received the signal";
}

TEST_F(ConvergedDumps, AutomaticDumpNeedsTwoFailedChecksAndIsNotRepeated)
{
    // The library checks the states of all controllers again and again. It creates a dump if a controller is dead in
    // two successive checks. runAutomaticDumps() returns after the given number of checks.

    // The first check finds a dead controller. In the next checks, no states can be read. A controller without a state
    // counts as alive, so no dump is created.
    constexpr uint32_t READS_OF_FIRST_CHECK = 3;
    service.injectFault({.verb = "get", .name = "ControllerStatus", .skip = READS_OF_FIRST_CHECK});
    runAutomaticDumps(3);
    EXPECT_EQ(listExtensions(), "");

    // The controller is dead in all checks. Its dump is created only once.
    service.removeAllFaults();
    runAutomaticDumps(5);
    EXPECT_EQ(readSingleDumpFile(".core"), "core of KZ50217004\n");

    // runAutomaticDumps() ends the checks by SIGUSR2. Without the management service, Dump_BCAutoDump() returns at
    // once. It must still install the handler for SIGUSR2, or the signal would end this process.
    setMalService(nullptr);
    signal(SIGUSR2, SIG_DFL);
    Dump_BCAutoDump();
    raise(SIGUSR2);
}

TEST_F(ConvergedDumps, EventLogSettingsCanBeReadAndChanged)
{
    // Each module that writes the event log has settings for each destination of the log, for example a mask with a bit
    // for each PCI function.
    RM_EVENTLOG_CONFIG_ALL config{};
    ASSERT_EQ(RM_Get_BC_EventLogConfigDataAll(LOCAL_HOST, FIRST_NIC, &config), RM_STATUS_OK);
    RM_EVENTLOG_MODULE module = config.modules[1];
    EXPECT_EQ(module.destinations[1].PCIFunctionMask, 0x5Au);

    // The first call changes the trace level of one module, for its second destination.
    module.destinations[1].traceLevel = 4;
    EXPECT_EQ(RM_Set_BC_EventLogConfigDataModule(LOCAL_HOST, FIRST_NIC, &module), RM_STATUS_OK);

    // The second call changes the trace level of all modules, for their first destination (the UART).
    constexpr uint32_t LEVEL = 8, YES = 1, NO = 0;
    EXPECT_EQ(RM_Set_BC_EventLogTraceLevel(LOCAL_HOST, FIRST_NIC, LEVEL, YES, NO, NO, NO), RM_STATUS_OK);

    // Both changes are stored. The firmware uses its own numbers for the levels: 8 is stored as 32.
    const service::Node& storedModule = service.at("Bandcore1/ExtFATData/ExtFATModule2");
    EXPECT_EQ(storedModule.text("ExtFATMode0/TraceLevel"), "32");
    EXPECT_EQ(storedModule.text("ExtFATMode1/TraceLevel"), "4");

    // At least one destination must be selected.
    EXPECT_EQ(RM_Set_BC_EventLogTraceLevel(LOCAL_HOST, FIRST_NIC, LEVEL, NO, NO, NO, NO), RM_STATUS_ERROR_PARAM_VALUE);

    // The default settings can be restored, but not for a Fibre Channel port, which has no such settings.
    EXPECT_EQ(RM_Set_BC_DefaultLoggingConfig(LOCAL_HOST, FIRST_NIC), RM_STATUS_OK);
    EXPECT_EQ(RM_Set_BC_DefaultLoggingConfig(LOCAL_HOST, FC_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(ConvergedDumps, VNTagFileMustHaveValidSize)
{
    // A VN-Tag file is a configuration file for converged adapters. VN-Tags mark the frames of virtual interfaces.
    // RM_SetVNTagConfigInfo() accepts files from 120 to 16320 bytes.
    rmvntagconfigInfo info{.kind = RM_VNTAG_CONFIG_FILE, .path = "/tmp/tags"};
    EXPECT_EQ(RM_SetVNTagConfigInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_OPENING_RESOURCE)
        << "there is no such file";

    // A file with a valid size is sent to the management service, whose status is returned.
    const struct {
        size_t size;
        bool isValid;
    } rows[] = {
        {.size = 119, .isValid = false},
        {.size = 120, .isValid = true},
        {.size = 16320, .isValid = true},
        {.size = 16321, .isValid = false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.size << " bytes");
        std::ofstream(info.path) << std::string(row.size, 'x');
        const RM_STATUS statusOfService = RizCNASetVNTagConfigInfo(FIRST_NIC, &info);
        EXPECT_EQ(RM_SetVNTagConfigInfo(LOCAL_HOST, FIRST_NIC, &info),
                  row.isValid ? statusOfService : RM_STATUS_ERROR_INVALID_FILE);
    }

    constexpr uint8_t UNKNOWN_KIND = 2;
    info.kind = UNKNOWN_KIND;
    EXPECT_EQ(RM_SetVNTagConfigInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_INVALID_ARG);
}
