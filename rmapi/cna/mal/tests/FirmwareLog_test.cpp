#include "rmapi/cna/mal/FirmwareLog.h"

#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using namespace converged;

namespace {

constexpr uint32_t KEEP = MAL_LOG_UNCHANGED;
constexpr char NO_REQUESTS[] = "";

// A status, and the changes that the library has requested from the service.
using Result = std::pair<RM_STATUS, std::string>;

class FirmwareLog : public MalOperations {
protected:
    Result configureModule(EventLogModuleConfig module, int maskMode = MASK_OF_8_FUNCTIONS)
    {
        const RM_STATUS status = SetBcEventLogConfigDataModule(controller, &module, maskMode);
        return {status, service.takeChanges()};
    }

    // Returns the name of a module and the settings of one of its destinations:
    // "module destination port-mask function-mask trace-level".
    std::string format(uint32_t moduleIndex, uint32_t destinationIndex)
    {
        const EventLogModuleConfig& module = all.modules[moduleIndex];
        const RM_EVENTLOG_DEST& entry = module.destinations[destinationIndex];
        return (testing::Message() << module.ModuleString << " " << entry.Mode << " " << entry.PortMask << " "
                                   << entry.PCIFunctionMask << " " << entry.traceLevel)
            .GetString();
    }

    const int32_t controller = tag(OLDER_ADAPTER);
    EventLogConfigAll all{};
    TestFolder folder;
};

}  // namespace

TEST_F(FirmwareLog, ReadsTheConfigurationOfAllModules)
{
    // These masks have bits for ports and functions that do not exist. The library removes them.
    service::Node& logging = service.at(OLDER_ADAPTER).at("ExtFATData");
    logging.set("ExtFATModule7/ExtFATMode1/PortMask", "0x1e");
    logging.set("ExtFATModule7/ExtFATMode1/PCIFunctionMask", "0x1fe");
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ((std::array{all.MaxLogEntries, all.LogEntrySize, all.modeCount, all.moduleCount, all.destinations}),
              (std::array{2048u, 96u, 2u, 3u, 3u}));
    EXPECT_STREQ(all.LoggingType, "Circular");
    EXPECT_EQ(format(1, 0), "Link UART 1 3 7");
    EXPECT_EQ(format(2, 1), "iSCSI RAM 14 254 10");

    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_4_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(format(1, 1), "Link RAM 2 10 10");

    // The service reports an unknown trace level.
    logging.set("ExtFATModule2/ExtFATMode0/TraceLevel", "2");
    EXPECT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_ERROR);
    EXPECT_EQ(GetBcEventLogConfigDataAll(controller, nullptr, MASK_OF_8_FUNCTIONS), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(FirmwareLog, ReadsNoMoreThanTheRecordCanHold)
{
    // The service reports 6 destinations, 70 modules, and names that are too long.
    service::Node& logging = service.at(OLDER_ADAPTER).at("ExtFATData");
    logging.removeAll("ExtFATModule");
    logging.set("SupportedModes", "nvram, ram,TFTP,A,B,C");
    for (int i = 0; i < 70; ++i) {
        service::Node& module = logging.add("ExtFATModule");
        module.mergeKind("log-module");
        module.set("ModuleString", std::string(40, 'm'));
        for (const char* addedMode : {"ExtFATMode2", "ExtFATMode3"})
            module.findOrCreate(addedMode).mergeFrom(module.at("ExtFATMode1"));
    }

    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ((std::array{all.modeCount, all.moduleCount, all.destinations}), (std::array{4u, 64u, 2u}));
    EXPECT_EQ(malFieldText(all.modules[63].ModuleString), std::string(32, 'm'));

    // A module with such a name can be written.
    const auto [status, requests] = configureModule(all.modules[63]);
    EXPECT_EQ(status, RM_STATUS_OK);
    EXPECT_THAT(requests, testing::StartsWith("PCIFunctionMask"));
}

TEST_F(FirmwareLog, WritesTheFirstTwoDestinationsOfAModule)
{
    EventLogModuleConfig module = {{{3, 200, 11, "ram"}, {KEEP, 9, 2, "Uart"}, {1, 1, 3, "NVRAM"}, {1, 1, 3, "TFTP"}},
                                   "Link"};
    ASSERT_EQ(SetBcEventLogConfigDataModule(controller, &module, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_STREQ(module.destinations[0].Mode, "RAM") << "names become upper case";

    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(format(1, 0), "Link UART 1 9 2");
    EXPECT_EQ(format(1, 1), "Link RAM 3 200 11");
    EXPECT_EQ(format(0, 1), "Kernel RAM 15 255 10") << "another module must not change";
}

// The numbers of a destination are the port mask, the function mask and the trace level.
TEST_F(FirmwareLog, WritesOnlyValidSettings)
{
    // The settings after an unknown destination are ignored.
    EXPECT_EQ(configureModule({{{2, 16, 6, "RAM"}, {99, 999, 77, "DISK"}, {1, 1, 1, "UART"}}, "Link"}),
              Result(RM_STATUS_OK, "PCIFunctionMask=0x10 PortMask=0x2 TraceLevel=8"));
    EXPECT_EQ(configureModule({{{KEEP, KEEP, 0, "RAM"}}, "Link"}), Result(RM_STATUS_OK, NO_REQUESTS));

    // Masks with bits for functions or ports that do not exist.
    const Result invalid(RM_STATUS_ERROR_PARAM_VALUE, NO_REQUESTS);
    EXPECT_EQ(configureModule({{{2, 16, 6, "RAM"}}, "Link"}, MASK_OF_4_FUNCTIONS), invalid);
    EXPECT_EQ(configureModule({{{1, 1, 6, "RAM"}, {16, 1, 6, "UART"}}, "Link"}), invalid);

    // An unknown destination, and one that this module does not have.
    EXPECT_EQ(configureModule({{{1, 1, 6, "DISK"}}, "Link"}), invalid);
    EXPECT_EQ(configureModule({{{1, 1, 6, "NVRAM"}}, "Link"}), invalid);

    // Names of modules that do not exist.
    EXPECT_EQ(configureModule({{{1, 1, 6, "RAM"}}, "link"}), invalid);
    EXPECT_EQ(configureModule({{{1, 1, 6, "RAM"}}, ""}), invalid);

    // The trace level 12 does not exist.
    EXPECT_EQ(configureModule({{{1, 1, 6, "RAM"}, {1, 1, 12, "UART"}}, "Link"}), Result(RM_STATUS_ERROR, NO_REQUESTS));
}

TEST_F(FirmwareLog, SetsTheTraceLevelOfAllModules)
{
    constexpr int32_t LEVEL_OFF = 1, UNKNOWN_LEVEL = 12;

    // At least one of the four flags must be set. Each flag that is not 0 becomes "Yes".
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, 5, 0, 0, 0, 0), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, UNKNOWN_LEVEL, 1, 0, 0, 0), RM_STATUS_ERROR);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, -1, 1, 0, 0, 7), RM_STATUS_OK);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, LEVEL_OFF, 0, 1, 1, 0), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(),
              "EnableLoggingOnAllModules(-1,Yes,No,No,Yes) DisableLoggingOnAllModules(No,Yes,Yes,No)");

    // The trace levels 0 to 11 of the library correspond to these levels of the service.
    uint32_t level = 0;
    for (const char* serviceLevel : {"-1", "255", "0", "1", "4", "5", "8", "16", "32", "48", "64", "128"}) {
        ASSERT_EQ(SetBcEventLogTraceLevel(controller, int32_t(level), 0, 1, 0, 0), RM_STATUS_OK);
        EXPECT_EQ(service.at(OLDER_ADAPTER).text("ExtFATData/ExtFATModule7/ExtFATMode1/TraceLevel"), serviceLevel);
        ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
        EXPECT_EQ(all.modules[2].destinations[1].traceLevel, level);
        ++level;
    }

    EXPECT_EQ(SetBcDefaultLoggingConfig(controller), RM_STATUS_OK);
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(format(1, 1), "Link RAM 15 255 10");
}

TEST_F(FirmwareLog, SavesLogsAndCoreDumpsToFiles)
{
    constexpr int UNKNOWN_SNAPSHOT_MODE = 3;
    const std::string file = folder.path("dump");

    // Save a log of the firmware.
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_RAM, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(contentOf(file), "RAM log of KZ50217001\n");
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_DDR, file.c_str()), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_FLASH, "/nowhere/dump"), RM_STATUS_ERROR_CREATE_DUMP);
    EXPECT_EQ(GenerateEfdDump(controller, UNKNOWN_SNAPSHOT_MODE, file.c_str()), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_FLASH, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    char tooSmall[5];
    EXPECT_EQ(Dmp_CopyToMal_SnapshotMode(tooSmall, sizeof tooSmall, SNAPSHOT_RAM), RM_STATUS_ERROR_INVALID_ARG);

    // Save a core dump, even of a controller that is dead.
    EXPECT_EQ(GenerateCoreDump(controller, "", file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(GenerateCoreDump(tag(DEAD_ADAPTER), "dead", file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(contentOf(file), "dead core of KZ50217004\n");
    EXPECT_EQ(GenerateCoreDump(controller, "", nullptr), RM_STATUS_ERROR_DUMP_FAILED);

    // The codes of the service, and the status that the library returns for each.
    const struct {
        int32_t serviceCode;
        RM_STATUS status;
    } cases[] = {
        {0, RM_STATUS_OK},
        {6, RM_STATUS_ERROR_INVALID_ARG},
        {17, RM_STATUS_ERROR_INVALID_ARG},
        {239, RM_STATUS_ERROR_REBOOT_REQUIRED},
        {319, RM_STATUS_ERROR_CREATE_DUMP},
        {500, RM_STATUS_ERROR_MAL},
    };
    for (const auto& [serviceCode, status] : cases) {
        failNextAction(serviceCode);
        EXPECT_EQ(GenerateCoreDump(controller, "", file.c_str()), status) << serviceCode;
    }
}

// Repeats each operation, and lets another call to the service fail each time.
TEST_F(FirmwareLog, ReportsEachFailedCall)
{
    constexpr int32_t LEVEL_OFF = 1;
    const std::string file = folder.path("dump");
    EventLogModuleConfig module = {{{3, 200, 11, "RAM"}, {2, 9, 2, "UART"}}, "Link"};
    testWithEachCallFailing({
        {"module", [&] { return SetBcEventLogConfigDataModule(controller, &module, MASK_OF_8_FUNCTIONS); }},
        {"on", [&] { return SetBcEventLogTraceLevel(controller, 5, 1, 1, 0, 0); }},
        {"off", [&] { return SetBcEventLogTraceLevel(controller, LEVEL_OFF, 1, 1, 0, 0); }},
        {"defaults", [&] { return SetBcDefaultLoggingConfig(controller); }},
        {"log", [&] { return GenerateEfdDump(controller, SNAPSHOT_FLASH, file.c_str()); }},
        {"core", [&] { return GenerateCoreDump(controller, "", file.c_str()); }},
    });
}
