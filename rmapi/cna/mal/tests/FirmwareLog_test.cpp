#include "rmapi/cna/mal/FirmwareLog.h"

#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using namespace converged;

namespace {

constexpr uint32_t KEEP = 0xFFFFFFFF;

class FirmwareLog : public MalOperations {
protected:
    // The status, and what was written.
    std::string write(EventLogModuleConfig module, int maskMode = 3)
    {
        const RM_STATUS status = SetBcEventLogConfigDataModule(controller, &module, maskMode);
        return std::to_string(status) + " " + service.takeChanges();
    }

    std::string shown(uint32_t module, uint32_t mode)
    {
        const RM_EVENTLOG_DEST& entry = all.modules[module].destinations[mode];
        return (testing::Message() << all.modules[module].ModuleString << " " << entry.Mode << " " << entry.PortMask
                                   << " " << entry.PCIFunctionMask << " " << entry.traceLevel)
            .GetString();
    }

    const int32_t controller = tag(OLDER_ADAPTER);
    EventLogConfigAll all{};
    TestFolder folder;
};

}  // namespace

TEST_F(FirmwareLog, AllModules)
{
    service::Node& logging = service.at(OLDER_ADAPTER).at("ExtFATData");
    logging.set("ExtFATModule7/ExtFATMode1/PortMask", "0x1e");
    logging.set("ExtFATModule7/ExtFATMode1/PCIFunctionMask", "0x1fe");
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, 3), 0u);
    EXPECT_EQ((std::array{all.MaxLogEntries, all.LogEntrySize, all.modeCount, all.moduleCount, all.destinations}),
              (std::array{2048u, 96u, 2u, 3u, 3u}));
    EXPECT_STREQ(all.LoggingType, "Circular");
    EXPECT_EQ(shown(1, 0), "Link UART 1 3 7");
    EXPECT_EQ(shown(2, 1), "iSCSI RAM 14 254 10");
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, 2), 0u);
    EXPECT_EQ(shown(1, 1), "Link RAM 2 10 10");

    logging.set("ExtFATModule2/ExtFATMode0/TraceLevel", "2");
    EXPECT_EQ(GetBcEventLogConfigDataAll(controller, &all, 3), 1u);
    EXPECT_EQ(GetBcEventLogConfigDataAll(controller, nullptr, 3), 4u);
}

TEST_F(FirmwareLog, CountsStayWithinTheRecord)
{
    service::Node& logging = service.at(OLDER_ADAPTER).at("ExtFATData");
    logging.removeAll("ExtFATModule");
    logging.set("SupportedModes", "nvram, ram,TFTP,A,B,C");
    for (int i = 0; i < 70; ++i) {
        service::Node& module = logging.add("ExtFATModule");
        module.mergeKind("log-module");
        module.set("ModuleString", std::string(40, 'm'));
        for (const char* more : {"ExtFATMode2", "ExtFATMode3"})
            module.findOrCreate(more).mergeFrom(module.at("ExtFATMode1"));
    }
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, 3), 0u);
    EXPECT_EQ((std::array{all.modeCount, all.moduleCount, all.destinations}), (std::array{4u, 64u, 2u}));
    EXPECT_EQ(malFieldText(all.modules[63].ModuleString), std::string(32, 'm'));
    EXPECT_THAT(write(all.modules[63]), testing::StartsWith("0 PCIFunctionMask"));
}

TEST_F(FirmwareLog, FourModesAreWrittenAndTwoReadBack)
{
    EventLogModuleConfig module = {{{3, 200, 11, "ram"}, {KEEP, 9, 2, "Uart"}, {1, 1, 3, "NVRAM"}, {1, 1, 3, "TFTP"}},
                                   "Link"};
    ASSERT_EQ(SetBcEventLogConfigDataModule(controller, &module, 3), 0u);
    EXPECT_STREQ(module.destinations[0].Mode, "RAM");
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, 3), 0u);
    EXPECT_EQ(shown(1, 0), "Link UART 1 9 2");
    EXPECT_EQ(shown(1, 1), "Link RAM 3 200 11");
    EXPECT_EQ(shown(0, 1), "Kernel RAM 15 255 10");
}

TEST_F(FirmwareLog, OnlyWhatIsValidIsWritten)
{
    EXPECT_EQ(write({{{2, 16, 6, "RAM"}, {99, 999, 77, "DISK"}, {1, 1, 1, "UART"}}, "Link"}),
              "0 PCIFunctionMask=0x10 PortMask=0x2 TraceLevel=8");
    EXPECT_EQ(write({{{KEEP, KEEP, 0, "RAM"}}, "Link"}), "0 ");
    EXPECT_EQ(write({{{2, 16, 6, "RAM"}}, "Link"}, 2), "21 ");
    EXPECT_EQ(write({{{1, 1, 6, "RAM"}, {16, 1, 6, "UART"}}, "Link"}), "21 ");
    EXPECT_EQ(write({{{1, 1, 6, "DISK"}}, "Link"}), "21 ");
    EXPECT_EQ(write({{{1, 1, 6, "NVRAM"}}, "Link"}), "21 ");
    EXPECT_EQ(write({{{1, 1, 6, "RAM"}}, "link"}), "21 ");
    EXPECT_EQ(write({{{1, 1, 6, "RAM"}}, ""}), "21 ");
    EXPECT_EQ(write({{{1, 1, 6, "RAM"}, {1, 1, 12, "UART"}}, "Link"}), "1 ");
}

TEST_F(FirmwareLog, LevelsOfAllModules)
{
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, 5, 0, 0, 0, 0), 21u);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, 12, 1, 0, 0, 0), 1u);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, -1, 1, 0, 0, 7), 0u);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, 1, 0, 1, 1, 0), 0u);
    EXPECT_EQ(service.takeChanges(),
              "EnableLoggingOnAllModules(-1,Yes,No,No,Yes) DisableLoggingOnAllModules(No,Yes,Yes,No)");

    uint32_t level = 0;
    for (const char* ofService : {"-1", "255", "0", "1", "4", "5", "8", "16", "32", "48", "64", "128"}) {
        ASSERT_EQ(SetBcEventLogTraceLevel(controller, int32_t(level), 0, 1, 0, 0), 0u);
        EXPECT_EQ(service.at(OLDER_ADAPTER).text("ExtFATData/ExtFATModule7/ExtFATMode1/TraceLevel"), ofService);
        ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, 3), 0u);
        EXPECT_EQ(all.modules[2].destinations[1].traceLevel, level++);
    }
    EXPECT_EQ(SetBcDefaultLoggingConfig(controller), 0u);
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, 3), 0u);
    EXPECT_EQ(shown(1, 1), "Link RAM 15 255 10");
}

TEST_F(FirmwareLog, Dumps)
{
    const std::string file = folder.path("dump");
    EXPECT_EQ(GenerateEfdDump(controller, 1, file.c_str()), 0u);
    EXPECT_EQ(contentOf(file), "RAM log of KZ50217001\n");
    EXPECT_EQ(GenerateEfdDump(controller, 2, file.c_str()), 108u);
    EXPECT_EQ(GenerateEfdDump(controller, 0, "/nowhere/dump"), 33u);
    EXPECT_EQ(GenerateEfdDump(controller, 3, file.c_str()), 4u);
    EXPECT_EQ(GenerateEfdDump(controller, 0, nullptr), 4u);
    char text[5];
    EXPECT_EQ(Dmp_CopyToMal_SnapshotMode(text, sizeof text, 1), 4u);

    EXPECT_EQ(GenerateCoreDump(controller, "", file.c_str()), 0u);
    EXPECT_EQ(GenerateCoreDump(tag(DEAD_ADAPTER), "dead", file.c_str()), 0u);
    EXPECT_EQ(contentOf(file), "dead core of KZ50217004\n");
    EXPECT_EQ(GenerateCoreDump(controller, "", nullptr), 37u);
    for (const auto& [code, status] : {std::pair{0, 0u}, {6, 4u}, {17, 4u}, {239, 247u}, {319, 33u}, {500, 114u}}) {
        failNextAction(code);
        EXPECT_EQ(GenerateCoreDump(controller, "", file.c_str()), status) << code;
    }
}

TEST_F(FirmwareLog, NoFailureIsLost)
{
    const std::string file = folder.path("dump");
    EventLogModuleConfig module = {{{3, 200, 11, "RAM"}, {2, 9, 2, "UART"}}, "Link"};
    testWithEachCallFailing({
        {"module", [&] { return SetBcEventLogConfigDataModule(controller, &module, 3); }},
        {"on", [&] { return SetBcEventLogTraceLevel(controller, 5, 1, 1, 0, 0); }},
        {"off", [&] { return SetBcEventLogTraceLevel(controller, 1, 1, 1, 0, 0); }},
        {"defaults", [&] { return SetBcDefaultLoggingConfig(controller); }},
        {"log", [&] { return GenerateEfdDump(controller, 0, file.c_str()); }},
        {"core", [&] { return GenerateCoreDump(controller, "", file.c_str()); }},
    });
}
