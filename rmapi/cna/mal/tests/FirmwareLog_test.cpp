#include "rmapi/cna/mal/FirmwareLog.h"

#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using namespace converged;

namespace {

constexpr uint32_t KEEP = MAL_LOG_UNCHANGED;  // the library does not write a mask that has this value
constexpr char NO_REQUESTS[] = "";
constexpr int32_t LEVEL_OFF = 1, UNKNOWN_LEVEL = 12;  // trace levels

// A status, and the changes that the library has requested from the service.
using Result = std::pair<RM_STATUS, std::string>;

// Each module of the firmware writes its log to several destinations, such as "RAM" or "UART". For each destination, it
// has a mask of ports, a mask of PCI functions, and a trace level.
class FirmwareLog : public MalOperations {
protected:
    // Returns the status, and the requests that the service has received.
    Result writeModuleSettings(EventLogModuleConfig module, int maskMode = MASK_OF_8_FUNCTIONS)
    {
        const RM_STATUS status = SetBcEventLogConfigDataModule(controller, &module, maskMode);
        return {status, service.takeWritesAndActions()};
    }

    // Returns the settings that `all` contains for one destination of a module. Example: "Link RAM: ports 3, functions
    // 200, level 11".
    std::string formatDestination(uint32_t moduleIndex, uint32_t destinationIndex)
    {
        const EventLogModuleConfig& module = all.modules[moduleIndex];
        const RM_EVENTLOG_DEST& entry = module.destinations[destinationIndex];
        return (testing::Message() << module.ModuleString << " " << entry.Mode << ": ports " << entry.PortMask
                                   << ", functions " << entry.PCIFunctionMask << ", level " << entry.traceLevel)
            .GetString();
    }
    static constexpr uint32_t TO_UART = 0x1, TO_RAM = 0x2;  // the bits of RM_EVENTLOG_CONFIG_ALL::destinations
    enum ModuleIndex : uint32_t { KERNEL, LINK, ISCSI_MODULE };
    enum DestinationIndex : uint32_t { UART, RAM };

    const int32_t controller = tag(OLDER_ADAPTER);
    EventLogConfigAll all{};
    TestFolder folder;
};

}  // namespace

TEST_F(FirmwareLog, ReadsTheConfigurationOfAllModules)
{
    // The masks of the module "iSCSI" for the destination "RAM" also have bits for a fifth port and a ninth function,
    // which no adapter has.
    service::Node& logging = service.at(OLDER_ADAPTER).at("ExtFATData");
    logging.set("ExtFATModule7/ExtFATMode1/PortMask", "0x1e");
    logging.set("ExtFATModule7/ExtFATMode1/PCIFunctionMask", "0x1fe");

    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(all.MaxLogEntries, 2048u);
    EXPECT_EQ(all.LogEntrySize, 96u);
    EXPECT_EQ(all.modeCount, 2u);
    EXPECT_EQ(all.moduleCount, 3u);
    EXPECT_EQ(all.destinations, TO_UART | TO_RAM);
    EXPECT_STREQ(all.LoggingType, "Circular");
    EXPECT_EQ(formatDestination(LINK, UART), "Link UART: ports 1, functions 3, level 7");
    EXPECT_EQ(formatDestination(ISCSI_MODULE, RAM), "iSCSI RAM: ports 14, functions 254, level 10")
        << "bits for ports and functions that do not exist must be removed";

    // For adapters with only 4 PCI functions, the library returns the lowest 4 bits of the function mask: 10 instead of
    // 0x5A.
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_4_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(formatDestination(LINK, RAM), "Link RAM: ports 2, functions 10, level 10");

    // The service reports a trace level that the library does not support, for the module "Link" (ExtFATModule2) and
    // the destination "UART" (ExtFATMode0).
    logging.set("ExtFATModule2/ExtFATMode0/TraceLevel", "2");
    EXPECT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_ERROR);
    EXPECT_EQ(GetBcEventLogConfigDataAll(controller, nullptr, MASK_OF_8_FUNCTIONS), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(FirmwareLog, ReadsNoMoreThanTheRecordCanHold)
{
    // The service reports 6 destinations, 70 modules, and names with 40 characters.
    service::Node& logging = service.at(OLDER_ADAPTER).at("ExtFATData");
    logging.removeChildrenOfType("ExtFATModule");
    logging.set("SupportedModes", "nvram, ram,TFTP,A,B,C");
    for (int i = 0; i < 70; ++i) {
        service::Node& module = logging.add("ExtFATModule");
        module.copyDefaultValuesOfKind("log-module");
        module.set("ModuleString", std::string(40, 'm'));
        // By default, a module has settings for two destinations. Add two others.
        for (const char* addedMode : {"ExtFATMode2", "ExtFATMode3"})
            module.findOrCreateNode(addedMode).copyPropertiesAndChildrenFrom(module.at("ExtFATMode1"));
    }

    // The record has space for 4 destinations, 64 modules, and names with 32 characters.
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(all.modeCount, 4u);
    EXPECT_EQ(all.moduleCount, 64u);
    EXPECT_EQ(all.destinations, TO_RAM) << "the other reported destinations have no bit";
    EXPECT_EQ(copyFieldText(all.modules[63].ModuleString), std::string(32, 'm'));

    // The library must find the module again by its shortened name, and write its settings. The function mask is the
    // first setting that it writes.
    const auto [status, requests] = writeModuleSettings(all.modules[63]);
    EXPECT_EQ(status, RM_STATUS_OK);
    EXPECT_THAT(requests, testing::StartsWith("PCIFunctionMask"));
}

TEST_F(FirmwareLog, WritesTheFirstTwoDestinationsOfAModule)
{
    // The members are a port mask, a function mask, a trace level and a name. The last two destinations are ignored.
    // KEEP does not change the port mask of "Uart".
    EventLogModuleConfig module = {{{3, 200, 11, "ram"}, {KEEP, 9, 2, "Uart"}, {1, 1, 3, "NVRAM"}, {1, 1, 3, "TFTP"}},
                                   "Link"};
    ASSERT_EQ(SetBcEventLogConfigDataModule(controller, &module, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_STREQ(module.destinations[0].Mode, "RAM") << "names become upper case";

    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(formatDestination(LINK, UART), "Link UART: ports 1, functions 9, level 2");
    EXPECT_EQ(formatDestination(LINK, RAM), "Link RAM: ports 3, functions 200, level 11");
    EXPECT_EQ(formatDestination(KERNEL, RAM), "Kernel RAM: ports 15, functions 255, level 10")
        << "another module must not change";
}

TEST_F(FirmwareLog, WritesOnlyValidSettings)
{
    // The library converts level 6 to level 8 of the service. Only the destinations before the unknown name "DISK" are
    // written.
    EXPECT_EQ(writeModuleSettings({{{2, 16, 6, "RAM"}, {99, 999, 77, "DISK"}, {1, 1, 1, "UART"}}, "Link"}),
              Result(RM_STATUS_OK, "PCIFunctionMask=0x10 PortMask=0x2 TraceLevel=8"));

    // Masks with the value KEEP are not written. Level 0 does not change the trace level.
    EXPECT_EQ(writeModuleSettings({{{KEEP, KEEP, 0, "RAM"}}, "Link"}), Result(RM_STATUS_OK, NO_REQUESTS));

    // The mask 16 selects the fifth function, which an adapter with 4 functions does not have, or the fifth port, which
    // no adapter has.
    const Result invalid(RM_STATUS_ERROR_PARAM_VALUE, NO_REQUESTS);
    EXPECT_EQ(writeModuleSettings({{{2, 16, 6, "RAM"}}, "Link"}, MASK_OF_4_FUNCTIONS), invalid);
    EXPECT_EQ(writeModuleSettings({{{1, 1, 6, "RAM"}, {16, 1, 6, "UART"}}, "Link"}), invalid);

    // The first destination must exist. "DISK" is unknown, and "NVRAM" is a destination that this module does not have.
    EXPECT_EQ(writeModuleSettings({{{1, 1, 6, "DISK"}}, "Link"}), invalid);
    EXPECT_EQ(writeModuleSettings({{{1, 1, 6, "NVRAM"}}, "Link"}), invalid);

    // No module has the name "link" or an empty name. There is only "Link", with a capital letter.
    EXPECT_EQ(writeModuleSettings({{{1, 1, 6, "RAM"}}, "link"}), invalid);
    EXPECT_EQ(writeModuleSettings({{{1, 1, 6, "RAM"}}, ""}), invalid);

    // The trace level of the second destination is unknown, so nothing is written, not even for the first destination.
    EXPECT_EQ(writeModuleSettings({{{1, 1, 6, "RAM"}, {1, 1, UNKNOWN_LEVEL, "UART"}}, "Link"}),
              Result(RM_STATUS_ERROR, NO_REQUESTS));
}

TEST_F(FirmwareLog, SetsTheTraceLevelOfAllModules)
{
    // The last four parameters select the destinations. At least one of them must not be 0.
    constexpr int32_t ANY_LEVEL = 5;
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, ANY_LEVEL, 0, 0, 0, 0), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, UNKNOWN_LEVEL, 1, 0, 0, 0), RM_STATUS_ERROR);

    // The service has other numbers for the levels 0 to 11 of the library. Level -1 means the same as level 0, which
    // the service calls -1. LEVEL_OFF (1) has an action of its own.
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, -1, 1, 0, 0, 7), RM_STATUS_OK);
    EXPECT_EQ(SetBcEventLogTraceLevel(controller, LEVEL_OFF, 0, 1, 1, 0), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "EnableLoggingOnAllModules(-1,Yes,No,No,Yes) DisableLoggingOnAllModules(No,Yes,Yes,No)");

    // Set each level of the library, and read it again. The list contains the same levels as numbers of the service.
    // Check the destination "RAM" (ExtFATMode1) of the module "iSCSI" (ExtFATModule7).
    int32_t level = 0;
    for (const char* serviceLevel : {"-1", "255", "0", "1", "4", "5", "8", "16", "32", "48", "64", "128"}) {
        SCOPED_TRACE(testing::Message() << "level " << level);
        ASSERT_EQ(SetBcEventLogTraceLevel(controller, level, 0, 1, 0, 0), RM_STATUS_OK);
        EXPECT_EQ(service.at(OLDER_ADAPTER).text("ExtFATData/ExtFATModule7/ExtFATMode1/TraceLevel"), serviceLevel);
        ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
        EXPECT_EQ(all.modules[ISCSI_MODULE].destinations[RAM].traceLevel, uint32_t(level));
        ++level;
    }

    // Restore the default settings. By default, a module writes about all ports (mask 15) and all PCI functions (mask
    // 255), with the trace level 10.
    EXPECT_EQ(SetBcDefaultLoggingConfig(controller), RM_STATUS_OK);
    ASSERT_EQ(GetBcEventLogConfigDataAll(controller, &all, MASK_OF_8_FUNCTIONS), RM_STATUS_OK);
    EXPECT_EQ(formatDestination(LINK, RAM), "Link RAM: ports 15, functions 255, level 10");
}

TEST_F(FirmwareLog, SavesLogsAndCoreDumpsToFiles)
{
    // Save a log of the firmware. The simulated adapter has no log in the DDR memory.
    constexpr int UNKNOWN_SNAPSHOT_MODE = 3;
    const std::string file = folder.path("dump");
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_RAM, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(file), "RAM log of KZ50217001\n");
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_DDR, file.c_str()), RM_STATUS_ERROR_NO_ENTITY);

    // The file cannot be created, or an argument is not valid.
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_FLASH, "/nowhere/dump"), RM_STATUS_ERROR_CREATE_DUMP);
    EXPECT_EQ(GenerateEfdDump(controller, UNKNOWN_SNAPSHOT_MODE, file.c_str()), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(GenerateEfdDump(controller, SNAPSHOT_FLASH, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    char tooSmall[5];  // the longest name, "FLASH", needs 6 bytes with its final zero
    EXPECT_EQ(Dmp_CopyToMal_SnapshotMode(tooSmall, sizeof tooSmall, SNAPSHOT_RAM), RM_STATUS_ERROR_INVALID_ARG);

    // Save a core dump, even of a controller that is dead. The service receives the reason for the dump as a text.
    constexpr char NO_REASON[] = "", CONTROLLER_IS_DEAD[] = "dead";
    EXPECT_EQ(GenerateCoreDump(controller, NO_REASON, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(GenerateCoreDump(tag(DEAD_ADAPTER), CONTROLLER_IS_DEAD, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(file), "dead core of KZ50217004\n");
    EXPECT_EQ(GenerateCoreDump(controller, NO_REASON, nullptr), RM_STATUS_ERROR_DUMP_FAILED);

    // The action fails, and the service records one of its own codes, which the library converts. Code 0 counts as a
    // success, although the action has failed.
    const struct {
        int32_t serviceCode;
        RM_STATUS status;
    } cases[] = {
        {0, RM_STATUS_OK},
        {6, RM_STATUS_ERROR_INVALID_ARG},
        {17, RM_STATUS_ERROR_INVALID_ARG},
        {239, RM_STATUS_ERROR_REBOOT_REQUIRED},
        {319, RM_STATUS_ERROR_CREATE_DUMP},
        {500, RM_STATUS_ERROR_MAL},  // any other code
    };
    for (const auto& [serviceCode, status] : cases) {
        failNextAction(serviceCode);
        EXPECT_EQ(GenerateCoreDump(controller, NO_REASON, file.c_str()), status) << serviceCode;
    }
}

TEST_F(FirmwareLog, ReportsEachFailedCall)
{
    // Runs each operation several times. Each time, a different call to the management service fails. The operation
    // must report this failure.
    constexpr int32_t LEVEL = 5;
    constexpr int YES = 1, NO = 0;  // whether a destination is selected; at least one must be selected
    const std::string file = folder.path("dump");
    // Each destination has a port mask, a function mask, a trace level and a name.
    EventLogModuleConfig module = {{{3, 200, 11, "RAM"}, {2, 9, 2, "UART"}}, "Link"};
    testWithEachCallFailing({
        {"configure module", [&] { return SetBcEventLogConfigDataModule(controller, &module, MASK_OF_8_FUNCTIONS); }},
        {"switch logs on", [&] { return SetBcEventLogTraceLevel(controller, LEVEL, YES, YES, NO, NO); }},
        {"switch logs off", [&] { return SetBcEventLogTraceLevel(controller, LEVEL_OFF, YES, YES, NO, NO); }},
        {"restore defaults", [&] { return SetBcDefaultLoggingConfig(controller); }},
        {"save log", [&] { return GenerateEfdDump(controller, SNAPSHOT_FLASH, file.c_str()); }},
        {"save core dump", [&] { return GenerateCoreDump(controller, "", file.c_str()); }},
    });
}
