// run: simhost --scenario converged.scn --speed 300
#include "rmapi/diag/dumps/DumpsConverged.h"

#include <csignal>
#include <thread>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "simulation/testing/ModelTest.h"

class ConvergedDumps : public ModelTest, public DumpFiles {
protected:
    static constexpr HBA_NAME DEAD_NIC = {{0x02, 0xD0, 0xF0, 0x54, 0, 0x30}};
    static constexpr char CORE[] = "RetrieveCobalinkCoreDump";
};

TEST_F(ConvergedDumps, AFunctionGetsATextAndAControllerItsData)
{
    ASSERT_EQ(RM_GenerateDump(LOCAL_HOST, FCOE_FUNCTION), 0u);
    EXPECT_EQ(listExtensions(), ".txt");
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".txt"),
                           {" Port WWPN/MAC: 10:00:02:d0:f0:50:00:00\n", "HBA Information: Adapter WWN",
                            "Driver Parameters: Table", "DIZA Report:"}));
    clearDumps();
    ASSERT_EQ(RM_GenerateEfdDump(LOCAL_HOST, FIRST_NIC, 1, 0), 0u);
    EXPECT_EQ(readSingleDumpFile(".efd"), "RAM log of KZ50217001\n");
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".txt"),
                           {"Driver Version\n Driver Name: ", "CNA Information: Adapter Model\n Model: KZ",
                            " Port WWPN/MAC: 02-d0-f0-51-00-10\n", " Adapter Serial Number: KZ50217001\n",
                            "DIZA Report:\n\nTotal Reported Nodes: 0\n\nDump File End\n"}));
    EXPECT_EQ(RM_RetrieveFATDump2(LOCAL_HOST, FIRST_NIC), 0u);
    EXPECT_EQ(readSingleDumpFile(".fat"), "FAT data of KZ50217001\n");
    EXPECT_FALSE(service.at("Bandcore1/FATData").flag("FATDataValid"));
    EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, ISCSI_FUNCTION), 0u);
    EXPECT_EQ(listDumpFiles().size(), 4u);
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, ISCSI_FUNCTION), 0u);
    EXPECT_EQ(listExtensions(), "");

    service.reset();
    service.at(converged::OLDER_ADAPTER).set("SerialNumber", "../x");
    EXPECT_EQ(RM_RetrieveFATDump(LOCAL_HOST), 0u);
    EXPECT_EQ(listExtensions(), ".fat.efd");
    EXPECT_THAT(listDumpFiles(), testing::Each(testing::HasSubstr("_NO_SERIAL_NUM_")));
    EXPECT_EQ(RM_RetrieveFATDump2(LOCAL_HOST, FC_PORT), 2u);
    EXPECT_EQ(RM_RetrieveFATDump2(LOCAL_HOST, {{0x10, 0, 9}}), 122u);
}

TEST_F(ConvergedDumps, DataThatWereNotSavedAreNotCleared)
{
    service.injectFault({.verb = "do", .name = "RetrieveFATData"});
    EXPECT_NE(RM_RetrieveFATDump2(LOCAL_HOST, FIRST_NIC), 0u);
    EXPECT_TRUE(service.at("Bandcore1/FATData").flag("FATDataValid"));
}

TEST_F(ConvergedDumps, OnlyAWholeCoreGetsItsName)
{
    for (const auto& [code, status] : {std::pair{6, 4u}, {239, 247u}, {1, 114u}}) {
        service.injectFault({.verb = "do", .name = CORE, .times = 1, .code = code});
        EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, nullptr), status);
    }
    service.injectFault({.verb = "status", .times = 1});  // the file is there, but not known to be whole
    EXPECT_NE(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, nullptr), 0u);
    EXPECT_EQ(listExtensions(), ".part");
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, "live"), 0u);
    EXPECT_EQ(readSingleDumpFile(".core"), "live core of KZ50217001\n");
}

TEST_F(ConvergedDumps, ADeadControllerIsFoundByItsAddresses)
{
    // The model has not learnt the addresses of a controller that was dead when it was built.
    service.injectFault({.verb = "get", .name = "MACAddress"});
    service.injectFault({.verb = "get", .name = "PermanentMACAddress"});
    rebuildModel();
    service.removeAllFaults();
    const std::pair<HBA_NAME, RM_STATUS> cases[] = {
        {DEAD_NIC, 0}, {{{0x02, 0xD0, 0xF0, 0x54, 0, 0x31}}, 0}, {{{0x06, 0xAA, 0, 0, 0, 0x30}}, 122}};
    for (const auto& [name, status] : cases)
        EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, name, "dead"), status);
    EXPECT_EQ(LRM_GenerateCoreDump(cases[2].first, "dead"), 249u);
    ASSERT_EQ(listExtensions(), ".core.core");
    EXPECT_EQ(readDumpFile(listDumpFiles()[0]), "dead core of KZ50217004\n");
}

TEST_F(ConvergedDumps, ADumpOfADeadControllerStopsTheAgentsWatcher)
{
    // A daemon of the agent's name that has no handler.
    ASSERT_EQ(system("cp /bin/sleep /tmp/zadovaziro; /tmp/zadovaziro 1000000 &"), 0);
    const auto comesTo = [](bool runs) {
        for (int i = 0; i < 3000 && (GetAdmServerPid() > 0) != runs; ++i)
            sleep(1);
        return (GetAdmServerPid() > 0) == runs;
    };
    ASSERT_TRUE(comesTo(true));
    EXPECT_EQ(RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, "live"), 0u);
    EXPECT_GT(GetAdmServerPid(), 0);
    RM_GenerateCoreDump(LOCAL_HOST, FIRST_NIC, "dead");
    EXPECT_TRUE(comesTo(false));
}

TEST_F(ConvergedDumps, TheWatcherDumpsWhatIsDeadTwiceOnce)
{
    constexpr int CONTROLLERS = 3;
    const auto watchUntil = [&](int looks) {
        service.clearCalls();
        g_bStopAutoDumpFlag = 0;
        const std::jthread watcher(Dump_BCAutoDump);
        while (std::ranges::count(service.calls(), sim::Call{"get ControllerStatus"}) < looks * CONTROLLERS)
            sleep(1);
        raise(SIGUSR2);
    };
    // From the second look on nothing is known of them, which counts as alive.
    service.injectFault({.verb = "get", .name = "ControllerStatus", .skip = CONTROLLERS});
    watchUntil(3);
    EXPECT_EQ(listExtensions(), "");
    service.removeAllFaults();
    watchUntil(5);
    EXPECT_EQ(readSingleDumpFile(".core"), "core of KZ50217004\n");

    setMalService(nullptr);
    signal(SIGUSR2, SIG_DFL);
    Dump_BCAutoDump();
    raise(SIGUSR2);
}

TEST_F(ConvergedDumps, WhatTheFirmwareLogsIsReadAndChanged)
{
    RM_EVENTLOG_CONFIG_ALL config{};
    ASSERT_EQ(RM_Get_BC_EventLogConfigDataAll(LOCAL_HOST, FIRST_NIC, &config), 0u);
    RM_EVENTLOG_MODULE link = config.modules[1];
    EXPECT_EQ(link.destinations[1].PCIFunctionMask, 0x5Au);  // eight functions in this generation
    link.destinations[1].traceLevel = 4;
    EXPECT_EQ(RM_Set_BC_EventLogConfigDataModule(LOCAL_HOST, FIRST_NIC, &link), 0u);
    EXPECT_EQ(RM_Set_BC_EventLogTraceLevel(LOCAL_HOST, FIRST_NIC, 8, 1, 0, 0, 0), 0u);
    const service::Node& module = service.at("Bandcore1/ExtFATData/ExtFATModule2");
    EXPECT_EQ(module.text("ExtFATMode0/TraceLevel") + " " + module.text("ExtFATMode1/TraceLevel"), "32 4");
    EXPECT_EQ(RM_Set_BC_EventLogTraceLevel(LOCAL_HOST, FIRST_NIC, 8, 0, 0, 0, 0), 21u);
    EXPECT_EQ(RM_Set_BC_DefaultLoggingConfig(LOCAL_HOST, FIRST_NIC), 0u);
    EXPECT_EQ(RM_Set_BC_DefaultLoggingConfig(LOCAL_HOST, FC_PORT), 2u);
}

TEST_F(ConvergedDumps, AVNTagFileMustHaveALikelyLength)
{
    rmvntagconfigInfo info{.kind = RM_VNTAG_CONFIG_FILE, .path = "/tmp/tags"};
    EXPECT_EQ(RM_SetVNTagConfigInfo(LOCAL_HOST, FIRST_NIC, &info), 200u);
    for (const size_t size : {119, 120, 16320, 16321}) {
        std::ofstream(info.path) << std::string(size, 'x');
        const RM_STATUS passedOn = RizCNASetVNTagConfigInfo(FIRST_NIC, &info);
        EXPECT_EQ(RM_SetVNTagConfigInfo(LOCAL_HOST, FIRST_NIC, &info), size % 2 ? 428 : passedOn);
    }
    info.kind = 2;
    EXPECT_EQ(RM_SetVNTagConfigInfo(LOCAL_HOST, FIRST_NIC, &info), 4u);
}
