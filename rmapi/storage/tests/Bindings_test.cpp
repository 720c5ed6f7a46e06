// CTest runs this file on a simulated host.
#include "rmapi/storage/Bindings.h"

#include <gmock/gmock.h>
#include <sys/mount.h>

#include <filesystem>

#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/config/driver/DriverParams.h"
#include "simulation/adapters/Bindings.h"
#include "simulation/testing/StorageTest.h"

namespace fs = std::filesystem;

using testing::ElementsAre;

namespace {

using BindingList = ListWithCapacity<RM_BindingList, 300>;

constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};

class BindingTest : public StorageTest {
protected:
    sim::Port& m_port = port(ZEVUDE);
    HBA_NAME m_name = wwpnOf(m_port);
    LocalAdapterHandle m_adapter{m_name};
};

}  // namespace

TEST_F(BindingTest, ListsPersistentBindings)
{
    // The port has one binding of each kind: by port name, by node name, by the address in the fabric, and by an
    // identifier that the driver chooses (BindBy::Other).
    constexpr uint32_t FIRST_ADDRESS = 0x010203, SECOND_ADDRESS = 0x040506;
    const sim::Target& target = sim::targets(m_port)[1];
    sim::Binding byWwpn{.by = sim::BindBy::Wwpn, .scsiId = 1};
    std::copy_n(target.wwpn, 8, byWwpn.wwpn);
    ASSERT_EQ(sim::addBinding(m_port, byWwpn), sim::BindResult::Done);
    sim::addBinding(m_port, {.by = sim::BindBy::Wwnn, .scsiId = 5, .wwnn = {9, 9}});
    sim::addBinding(m_port, {.by = sim::BindBy::FcId, .scsiId = 6, .fcId = FIRST_ADDRESS});
    sim::addBinding(m_port, {.by = sim::BindBy::Other, .scsiId = 7, .fcId = SECOND_ADDRESS});

    // The list has space for three of the four bindings.
    BindingList list;
    list->NumberOfEntries = 3;
    EXPECT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->NumberOfEntries, 4u);
    EXPECT_EQ(list->entries[2].Type, NODE_BY_D_ID);
    EXPECT_EQ(list->entries[3].Type, NODE_UNBOUND) << "the entry after the end of the list must not be written";

    // The failed call has set the right size, so the next call returns all bindings.
    ASSERT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), RM_STATUS_OK);
    EXPECT_EQ(list->entries[0].Type, NODE_BY_WWPN);
    EXPECT_EQ(list->entries[0].wwpn, nameFromBytes(target.wwpn));
    EXPECT_EQ(list->entries[0].targetID, 1u);
    EXPECT_EQ(list->entries[1].Type, NODE_BY_WWNN);
    EXPECT_EQ(list->entries[1].wwnn, (HBA_NAME{{9, 9}}));
    EXPECT_EQ(list->entries[2].d_id, FIRST_ADDRESS);
    EXPECT_EQ(list->entries[3].Type, NODE_BY_D_ID_AL_PA);
    EXPECT_EQ(list->entries[3].d_id, SECOND_ADDRESS);

    // The driver has more than 255 bindings. The first list that the function creates is too small for them, so the
    // function must create a larger one.
    constexpr uint32_t FIRST_UNUSED_ID = 8, ENOUGH_FOR_ALL = 300;
    for (uint32_t id = FIRST_UNUSED_ID; sim::bindings(m_port).size() < sim::MAX_BINDINGS; ++id)
        sim::addBinding(m_port, {.by = sim::BindBy::FcId, .scsiId = id, .fcId = id});
    list->NumberOfEntries = ENOUGH_FOR_ALL;
    EXPECT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), RM_STATUS_OK);
    EXPECT_EQ(list->NumberOfEntries, sim::MAX_BINDINGS);

    // The driver cannot return its bindings.
    sim::injectFault({.call = "GetFcpBindList", .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), RM_STATUS_ERROR);
}

TEST_F(BindingTest, ReportsResultOfEachAddedBinding)
{
    // The port has two targets, with the SCSI target numbers 0 and 1. This is the name of the second target.
    const HBA_NAME target1 = targetWwpn(m_port, 1);
    const struct {
        RM_NodeInfoEntry binding;
        RM_STATUS expectedResult;
    } rows[] = {
        {.binding = {.Type = NODE_BY_WWPN, .targetID = 1, .wwpn = target1}, .expectedResult = RM_STATUS_OK},
        {.binding = {.Type = NODE_UNMAPPED, .targetID = 20}, .expectedResult = RM_STATUS_ERROR_BIND_TYPE},
        // A target can have only one number, and a number can belong to only one target.
        {.binding = {.Type = NODE_BY_WWPN, .targetID = 21, .wwpn = target1},
         .expectedResult = RM_STATUS_ERROR_BOUND_ELSEWHERE},
        {.binding = {.Type = NODE_BY_D_ID, .targetID = 0, .d_id = 0x010203},
         .expectedResult = RM_STATUS_ERROR_SCSI_ID_BOUND},
        {.binding = {.Type = NODE_BY_D_ID, .targetID = 22, .d_id = 0x010203}, .expectedResult = RM_STATUS_OK},
        {.binding = {.Type = NODE_BY_WWNN, .targetID = 23, .wwnn = {{9}}}, .expectedResult = RM_STATUS_OK},
        {.binding = {.Type = NODE_BY_D_ID_AL_PA, .targetID = 24, .d_id = 0x010204}, .expectedResult = RM_STATUS_OK},
        // The driver refuses these bindings, because of the faults below. They cause its seventh and eighth call: there
        // is no call for the binding with the invalid type.
        {.binding = {.Type = NODE_BY_D_ID, .targetID = 25, .d_id = 0x010205},
         .expectedResult = RM_STATUS_ERROR_RESOURCE_ALLOCATION},
        {.binding = {.Type = NODE_BY_D_ID, .targetID = 26, .d_id = 0x010206}, .expectedResult = RM_STATUS_ERROR},
    };

    // All bindings are added with a single call. It stores the result of each binding in nodeState.
    constexpr uint32_t OLD_RESULT = 0xEE;
    BindingList list;
    list->NumberOfEntries = std::size(rows);
    std::vector<uint32_t> expectedResults;
    for (size_t i = 0; i < std::size(rows); ++i) {
        list->entries[i] = rows[i].binding;
        list->entries[i].nodeState = OLD_RESULT;
        expectedResults.push_back(rows[i].expectedResult);
    }

    // The seventh call fails with EIO, and the eighth with EPERM. The second fault also skips only six calls, because
    // it does not count the call that the first fault lets fail.
    constexpr uint32_t CALLS_BEFORE = 6;
    sim::injectFault({.call = "AddBind", .skip = CALLS_BEFORE, .times = 1, .result = KDL_FAILED, .status = EIO});
    sim::injectFault({.call = "AddBind", .skip = CALLS_BEFORE, .times = 1, .result = KDL_FAILED, .status = EPERM});
    ASSERT_EQ(SetPersistentBindingsImmediate(m_name, list), RM_STATUS_OK);
    std::vector<uint32_t> results;
    for (size_t i = 0; i < std::size(rows); ++i)
        results.push_back(list->entries[i].nodeState);
    EXPECT_EQ(results, expectedResults);

    // The driver has only the four bindings whose result is RM_STATUS_OK.
    std::vector<std::pair<sim::BindBy, uint32_t>> addedBindings;
    for (const sim::Binding& binding : sim::bindings(m_port))
        addedBindings.emplace_back(binding.by, binding.scsiId);
    EXPECT_THAT(addedBindings, ElementsAre(std::pair(sim::BindBy::Wwpn, 1), std::pair(sim::BindBy::FcId, 22),
                                           std::pair(sim::BindBy::Wwnn, 23), std::pair(sim::BindBy::Other, 24)));

    EXPECT_EQ(SetPersistentBindingsImmediate(UNKNOWN_PORT, list), RM_STATUS_ERROR_WWN_FORMAT);
}

TEST_F(BindingTest, HbaApiBindingsCanBeSetReadAndRemoved)
{
    // These functions return a status of the HBA API. The capability contains all methods by which the port can bind
    // targets. One of them is the port name.
    constexpr RM_STATUS SUCCESS = HBA_STATUS_OK;
    constexpr uint32_t ADDRESS = 0x010203;  // of the remote port in the fabric
    uint32_t capability = 0;
    EXPECT_EQ(Riz_GetBindingCapability(m_adapter.handle(), m_name, &capability), SUCCESS);
    EXPECT_EQ(capability & BIND_TO_WWPN, uint32_t{BIND_TO_WWPN});

    // One binding is set, read and removed. It uses another method: the address of the target.
    HBA_FCPBINDING2 binding{.NumberOfEntries = 1, .entry = {}};
    binding.entry[0].type = HBA_BIND_TO_D_ID;
    binding.entry[0].FcpId.FcId = ADDRESS;
    binding.entry[0].ScsiId.ScsiTargetNumber = 9;
    EXPECT_EQ(Riz_SetPersistentBindingV2(m_adapter.handle(), m_name, &binding), SUCCESS);
    binding.entry[0] = {};
    EXPECT_EQ(Riz_GetPersistentBindingV2(m_adapter.handle(), m_name, &binding), SUCCESS);
    EXPECT_EQ(binding.entry[0].FcpId.FcId, ADDRESS);
    EXPECT_EQ(Riz_RemovePersistentBinding(m_adapter.handle(), m_name, &binding), SUCCESS);
    EXPECT_EQ(sim::bindings(m_port).size(), 0u);

    // The binding is set again, and then all bindings are removed.
    EXPECT_EQ(Riz_SetPersistentBindingV2(m_adapter.handle(), m_name, &binding), SUCCESS);
    EXPECT_EQ(Riz_RemoveAllPersistentBindings(m_adapter.handle(), m_name), SUCCESS);
    EXPECT_EQ(sim::bindings(m_port).size(), 0u);
}

TEST_F(BindingTest, ReadsRangeOfTargetNumbers)
{
    // On Linux, a binding can use the SCSI target numbers from 0 to 254, and only the SCSI bus 0.
    constexpr RM_BindingRange EXPECTED = {.maxTarget = 254};  // all other numbers are 0
    RM_BindingRange range{1, 1, 1, 1, 1, 1, 1};
    ASSERT_EQ(GetRangeValue(m_name, m_adapter.handle(), &range), RM_STATUS_OK);
    EXPECT_EQ(range.maxTarget, EXPECTED.maxTarget);
    EXPECT_EQ(memcmp(&range, &EXPECTED, sizeof range), 0) << "one of the other numbers is not 0";

    constexpr HBA_HANDLE NO_HANDLE = 0;
    EXPECT_NE(GetRangeValue(UNKNOWN_PORT, NO_HANDLE, &range), RM_STATUS_OK);
}

// ---- The driver's configuration file

namespace {

// Values of the setting fcp_bind_method in the driver's configuration file.
enum BindMethod { METHOD_WWNN = 1, METHOD_WWPN = 2, METHOD_D_ID = 3, METHOD_AL_PA = 4 };

class BindingFileTest : public BindingTest {
protected:
    BindingFileTest()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        strcpy(m_port->driverVersion, "7.4.1");  // newer drivers do not read this configuration file
        linkFile("frfc/frfc.conf");              // the library changes the file only if its path is a symbolic link
        writeFile(createFileText(1, METHOD_WWPN));
        fs::remove(PREVIOUS_FILE);
    }

    // Makes the path of the configuration file a symbolic link to the target.
    static void linkFile(const char* target)
    {
        fs::remove(FRFC_CONF_FILE);
        fs::create_symlink(target, FRFC_CONF_FILE);
    }
    static void writeFile(const std::string& text) { ASSERT_TRUE(replaceFile(FRFC_CONF_FILE, text, 0644)); }
    static std::string readFile(const char* path = FRFC_CONF_FILE)
    {
        std::string text;
        EXPECT_TRUE(readWholeFile(path, text)) << path;
        return text;
    }

    // Returns how the settings of this port begin, such as "frfc0".
    std::string settingPrefix() const { return "frfc" + std::to_string(adapters[m_port->board].driverInstance); }

    // Returns the contents of a file that defines two settings of this port: automap and fcp_bind_method. The other
    // lines are similar, but must not be changed.
    std::string createFileText(int automap, int method) const
    {
        const std::string prefix = settingPrefix();
        // The comment is long. If the library read such a line in several pieces, it would take the last piece for a
        // setting.
        const std::string longFiller(200, '#');
        // clang-format off
        return "# int " + prefix + "_automap = 7; " + longFiller + prefix + "_automap = 8;\n" +
               "int frfc99_automap = 1;\n" +
               "int " + prefix + "_automap_late = 1;\n" +
               "int " + prefix + "_automap = " + std::to_string(automap) + ";\n" +
               "int " + prefix + "_fcp_bind_method = " + std::to_string(method) + ";\n" +
               "int " + prefix + "_automap = 9;\n";
        // clang-format on
    }

    RM_STATUS setBindingSupport(uint32_t flags) { return SetLinuxBindingSupport(m_adapter.handle(), m_name, flags); }

    static constexpr char PREVIOUS_FILE[] = "/etc/frfc/frfc.conf.old";
};

}  // namespace

TEST_F(BindingFileTest, DriverUsesNewSettingAfterRestart)
{
    // SetLinuxBindingSupport() converts the flags to two settings of this port, and writes them to the file. It keeps
    // the previous file under another name.
    const struct {
        uint32_t flags;
        int expectedAutomap, expectedMethod;
    } rows[] = {
        {.flags = BIND_AUTOMAP | BIND_TO_D_ID, .expectedAutomap = 1, .expectedMethod = METHOD_D_ID},
        {.flags = BIND_TO_WWPN, .expectedAutomap = 0, .expectedMethod = METHOD_WWPN},
        {.flags = BIND_AUTOMAP | BIND_TO_WWNN, .expectedAutomap = 1, .expectedMethod = METHOD_WWNN},
        {.flags = BIND_TO_AL_PA, .expectedAutomap = 0, .expectedMethod = METHOD_AL_PA},
        // The flags of the next two rows contain no method. So the method in the file must not change.
        {.flags = BIND_AUTOMAP, .expectedAutomap = 1, .expectedMethod = METHOD_AL_PA},
        {.flags = 0, .expectedAutomap = 0, .expectedMethod = METHOD_AL_PA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "flags 0x" << std::hex << row.flags);
        const std::string previousText = readFile();
        ASSERT_EQ(setBindingSupport(row.flags), RM_STATUS_OK);
        EXPECT_EQ(readFile(), createFileText(row.expectedAutomap, row.expectedMethod));
        EXPECT_EQ(readFile(PREVIOUS_FILE), previousText);
    }

    // The settings in this file are for all ports, because they do not contain the number of a port. The driver uses
    // them after its restart.
    writeFile("int frfc_automap = 0;\nint frfc_fcp_bind_method = 1;\n");
    sim::reloadDriver();
    uint32_t flags = 0;
    EXPECT_EQ(GetCurrentBindingSupport(m_name, m_adapter.handle(), &flags), RM_STATUS_OK);
    EXPECT_EQ(flags, uint32_t{BIND_TO_WWNN});

    // The settings in this file are only for this port. They are changed, and the driver uses the new ones after its
    // restart.
    writeFile("int " + settingPrefix() + "_automap = 0;\nint " + settingPrefix() + "_fcp_bind_method = 1;\n");
    ASSERT_EQ(setBindingSupport(BIND_AUTOMAP | BIND_TO_D_ID), RM_STATUS_OK);
    sim::reloadDriver();
    EXPECT_EQ(GetCurrentBindingSupport(m_name, m_adapter.handle(), &flags), RM_STATUS_OK);
    EXPECT_EQ(flags, uint32_t{BIND_AUTOMAP | BIND_TO_D_ID});
}

TEST_F(BindingFileTest, FailedChangeLeavesFileUnchanged)
{
    constexpr uint32_t NEW_FLAGS = BIND_AUTOMAP | BIND_TO_D_ID;
    const std::string oldText = createFileText(1, METHOD_WWPN);

    // The flags contain several methods or an unknown method, or the port is not on this host.
    constexpr uint32_t UNKNOWN_METHOD = 0x8;
    const uint32_t invalidFlags[] = {BIND_AUTOMAP | BIND_TO_D_ID | BIND_TO_WWPN, BIND_CONFIGURED,
                                     BIND_TO_WWPN | BIND_TO_WWNN, UNKNOWN_METHOD};
    for (const uint32_t flags : invalidFlags)
        EXPECT_EQ(setBindingSupport(flags), RM_STATUS_ERROR_INVALID_ARG) << "flags 0x" << std::hex << flags;
    constexpr HBA_HANDLE NO_HANDLE = 0;
    EXPECT_EQ(SetLinuxBindingSupport(NO_HANDLE, UNKNOWN_PORT, NEW_FLAGS), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(readFile(), oldText);
    EXPECT_FALSE(fs::exists(PREVIOUS_FILE));

    // The function needs a second copy of the file, but the file system has no space for it. The path of the
    // configuration file is now a link to /etc/full/frfc.conf.
    fs::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);
    linkFile("full/frfc.conf");
    writeFile(oldText);
    EXPECT_EQ(setBindingSupport(NEW_FLAGS), RM_STATUS_ERROR);
    EXPECT_EQ(readFile(), oldText);

    // The link now leads to a missing file.
    umount("/etc/full");
    EXPECT_EQ(setBindingSupport(NEW_FLAGS), RM_STATUS_ERROR);

    // The path is not a symbolic link, but the file itself. The library changes only a file behind a link.
    fs::remove(FRFC_CONF_FILE);
    writeFile(oldText);
    EXPECT_EQ(setBindingSupport(NEW_FLAGS), RM_STATUS_ERROR);
    EXPECT_EQ(readFile(), oldText);
}

TEST_F(BindingFileTest, DoesNotAddMissingSetting)
{
    // The library changes the line for the method, but does not add the missing line for automap. It returns an error,
    // because it could write only one of the two settings.
    const std::string prefix = "int " + settingPrefix();
    writeFile(prefix + "_fcp_bind_method = 2;\n");  // METHOD_WWPN
    EXPECT_EQ(setBindingSupport(BIND_AUTOMAP | BIND_TO_D_ID), RM_STATUS_ERROR);
    EXPECT_EQ(readFile(), prefix + "_fcp_bind_method = 3;\n");  // METHOD_D_ID
}
