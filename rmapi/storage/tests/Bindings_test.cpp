// run: simhost
#include "rmapi/storage/Bindings.h"

#include <gmock/gmock.h>
#include <sys/mount.h>

#include <filesystem>

#include "common/Files.h"
#include "common/Settings.h"
#include "platform/adapters/Bindings.h"
#include "platform/testing/StorageTest.h"
#include "rmapi/config/driver/DriverParams.h"

namespace fs = std::filesystem;

using testing::ElementsAre;

namespace {

using BindingList = ListWithRoom<RM_BindingList, 300>;

class BindingTest : public StorageTest {
protected:
    sim::Port& m_port = port(0xF400);
    HBA_NAME m_name = nameOf(m_port);
    LocalAdapter m_adapter{m_name};
};

}  // namespace

TEST_F(BindingTest, PersistentOnesAreListed)
{
    const sim::Target& target = sim::targets(m_port)[1];
    sim::Binding byPort{.by = sim::BindBy::Wwpn, .scsiId = 1};
    std::copy_n(target.wwpn, 8, byPort.wwpn);
    ASSERT_EQ(sim::addBinding(m_port, byPort), sim::BindResult::Done);
    sim::addBinding(m_port, {.by = sim::BindBy::Wwnn, .scsiId = 5, .wwnn = {9, 9}});
    sim::addBinding(m_port, {.by = sim::BindBy::FcId, .scsiId = 6, .fcId = 0x010203});
    sim::addBinding(m_port, {.by = sim::BindBy::Other, .scsiId = 7, .fcId = 0x040506});

    BindingList list;
    list->NumberOfEntries = 3;
    EXPECT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), 7u);
    EXPECT_EQ(list->NumberOfEntries, 4u);
    EXPECT_EQ(list->entries[2].Type, 1u);
    EXPECT_EQ(list->entries[3].Type, 0u) << "no room for it";
    ASSERT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), 0u);
    EXPECT_EQ(list->entries[0].Type, 2u);
    EXPECT_EQ(list->entries[0].wwpn, nameOf(target.wwpn));
    EXPECT_EQ(list->entries[0].targetID, 1u);
    EXPECT_EQ(list->entries[1].Type, 4u);
    EXPECT_EQ(list->entries[1].wwnn, (HBA_NAME{{9, 9}}));
    EXPECT_EQ(list->entries[2].d_id, 0x010203u);
    EXPECT_EQ(list->entries[3].Type, 32u);
    EXPECT_EQ(list->entries[3].d_id, 0x040506u);

    // More than the driver's usual list holds.
    for (uint32_t id = 8; sim::bindings(m_port).size() < sim::MAX_BINDINGS; ++id)
        sim::addBinding(m_port, {.by = sim::BindBy::FcId, .scsiId = id, .fcId = id});
    list->NumberOfEntries = 300;
    EXPECT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), 0u);
    EXPECT_EQ(list->NumberOfEntries, sim::MAX_BINDINGS);
    sim::inject({.call = "GetFcpBindList", .times = 1, .result = 1});
    EXPECT_EQ(GetCurrentPersistentBindings(m_name, m_adapter.handle(), list), 1u);
}

TEST_F(BindingTest, EachAddedOneHasItsOwnResult)
{
    const HBA_NAME known = target(m_port, 1);
    BindingList list;
    list->NumberOfEntries = 9;
    const RM_NodeInfoEntry entries[] = {
        {.Type = 2, .targetID = 1, .wwpn = known},      {.Type = 8, .targetID = 20},
        {.Type = 2, .targetID = 21, .wwpn = known},     {.Type = 1, .targetID = 0, .d_id = 0x010203},
        {.Type = 1, .targetID = 22, .d_id = 0x010203},  {.Type = 4, .targetID = 23, .wwnn = {{9}}},
        {.Type = 32, .targetID = 24, .d_id = 0x010204}, {.Type = 1, .targetID = 25, .d_id = 0x010205},
        {.Type = 1, .targetID = 26, .d_id = 0x010206},
    };
    std::copy(std::begin(entries), std::end(entries), list->entries);
    for (RM_NodeInfoEntry* entry = list->entries; entry < list->entries + 9; ++entry)
        entry->nodeState = 0xEE;
    sim::inject({.call = "AddBind", .skip = 6, .times = 1, .result = 1, .status = EIO});
    sim::inject({.call = "AddBind", .skip = 6, .times = 1, .result = 1, .status = EPERM});
    ASSERT_EQ(SetPersistentBindingsImmediate(m_name, list), 0u);
    std::vector<uint32_t> results;
    for (const RM_NodeInfoEntry* entry = list->entries; entry < list->entries + 9; ++entry)
        results.push_back(entry->nodeState);
    EXPECT_THAT(results, ElementsAre(0, 225, 227, 224, 0, 0, 0, 226, 1));

    std::vector<uint32_t> added;
    for (const sim::Binding& binding : sim::bindings(m_port))
        added.push_back(static_cast<uint32_t>(binding.by) << 8 | binding.scsiId);
    EXPECT_THAT(added, ElementsAre(0x201, 0x300 | 22, 0x100 | 23, 0x400 | 24));
    EXPECT_EQ(SetPersistentBindingsImmediate({{0x10, 0, 1}}, list), 5u);
}

TEST_F(BindingTest, ThoseOfTheHbaApi)
{
    uint32_t capability = 0;
    EXPECT_EQ(Riz_GetBindingCapability(m_adapter.handle(), m_name, &capability), 0u);
    EXPECT_EQ(capability & BIND_TO_WWPN, uint32_t{BIND_TO_WWPN});
    HBA_FCPBINDING2 binding{.NumberOfEntries = 1, .entry = {}};
    binding.entry[0].type = HBA_BIND_TO_D_ID;
    binding.entry[0].FcpId.FcId = 0x010203;
    binding.entry[0].ScsiId.ScsiTargetNumber = 9;
    EXPECT_EQ(Riz_SetPersistentBindingV2(m_adapter.handle(), m_name, &binding), 0u);
    binding.entry[0] = {};
    EXPECT_EQ(Riz_GetPersistentBindingV2(m_adapter.handle(), m_name, &binding), 0u);
    EXPECT_EQ(binding.entry[0].FcpId.FcId, 0x010203u);
    EXPECT_EQ(Riz_RemovePersistentBinding(m_adapter.handle(), m_name, &binding), 0u);
    EXPECT_EQ(sim::bindings(m_port).size(), 0u);
    EXPECT_EQ(Riz_SetPersistentBindingV2(m_adapter.handle(), m_name, &binding), 0u);
    EXPECT_EQ(Riz_RemoveAllPersistentBindings(m_adapter.handle(), m_name), 0u);
    EXPECT_EQ(sim::bindings(m_port).size(), 0u);
}

TEST_F(BindingTest, NumbersThatBindingsMayUse)
{
    RM_BindingRange range{1, 1, 1, 1, 1, 1, 1};
    ASSERT_EQ(GetRangeValue(m_name, m_adapter.handle(), &range), 0u);
    EXPECT_EQ(memcmp(&range, (const uint32_t[]){0, 0, 0, 254, 0, 0, 0}, sizeof range), 0);
    EXPECT_NE(GetRangeValue({{0x10, 0, 1}}, 0, &range), 0u);
}

// ---- The driver's configuration file

namespace {

class BindingFileTest : public BindingTest {
protected:
    BindingFileTest()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        strcpy(m_port->driverVersion, "7.4.1");
        link("frfc/frfc.conf");
        write(lines(1, 2));
        fs::remove(OLD);
    }

    static void link(const char* target)
    {
        fs::remove(FRFC_CONF_FILE);
        fs::create_symlink(target, FRFC_CONF_FILE);
    }
    static void write(const std::string& text) { ASSERT_TRUE(replaceFile(FRFC_CONF_FILE, text, 0644)); }
    static std::string content(const char* path = FRFC_CONF_FILE)
    {
        std::string text;
        EXPECT_TRUE(readWholeFile(path, text)) << path;
        return text;
    }

    // The lines of this port among others that look like them.
    std::string lines(int automap, int method) const
    {
        const std::string key = "frfc" + std::to_string(adapters[m_port->board].driverInstance);
        const std::string comment = "# int " + key + "_automap = 7; " + std::string(200, '#') + key + "_automap = 8;\n";
        return comment + "int frfc99_automap = 1;\nint " + key + "_automap_late = 1;\nint " + key +
               "_automap = " + std::to_string(automap) + ";\nint " + key +
               "_fcp_bind_method = " + std::to_string(method) + ";\nint " + key + "_automap = 9;\n";
    }

    RM_STATUS set(uint32_t flags) { return SetLinuxBindingSupport(m_adapter.handle(), m_name, flags); }

    static constexpr char OLD[] = "/etc/frfc/frfc.conf.old";
};

}  // namespace

TEST_F(BindingFileTest, ASettingHoldsAfterTheNextStartOfTheDriver)
{
    const struct {
        uint32_t flags;
        int automap, method;
    } ROWS[] = {{0x1001, 1, 3}, {0x2, 0, 2}, {0x1004, 1, 1}, {0x4000, 0, 4}, {0x1000, 1, 4}, {0, 0, 4}};
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.flags);
        const std::string before = content();
        ASSERT_EQ(set(row.flags), 0u);
        EXPECT_EQ(content(), lines(row.automap, row.method));
        EXPECT_EQ(content(OLD), before);
    }

    write("int frfc_automap = 0;\nint frfc_fcp_bind_method = 1;\n");
    sim::reloadDriver();
    uint32_t flags = 0;
    EXPECT_EQ(GetCurrentBindingSupport(m_name, m_adapter.handle(), &flags), 0u);
    EXPECT_EQ(flags, uint32_t{BIND_TO_WWNN});
    const std::string key = "int frfc" + std::to_string(adapters[m_port->board].driverInstance);
    write(key + "_automap = 0;\n" + key + "_fcp_bind_method = 1;\n");
    ASSERT_EQ(set(BIND_AUTOMAP | BIND_TO_D_ID), 0u);
    sim::reloadDriver();
    EXPECT_EQ(GetCurrentBindingSupport(m_name, m_adapter.handle(), &flags), 0u);
    EXPECT_EQ(flags, uint32_t{BIND_AUTOMAP | BIND_TO_D_ID});
}

TEST_F(BindingFileTest, WhatCannotBeSetLeavesTheFile)
{
    for (uint32_t flags : {0x1003, 0x2000, 0x6, 0x8})
        EXPECT_EQ(set(flags), 4u) << flags;
    EXPECT_EQ(SetLinuxBindingSupport(0, {{0x10, 0, 1}}, 0), 3u);
    EXPECT_EQ(content(), lines(1, 2));
    EXPECT_FALSE(fs::exists(OLD));

    // A file system without room for a second copy.
    fs::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);
    link("full/frfc.conf");
    write(lines(1, 2));
    EXPECT_EQ(set(0x1001), 1u);
    EXPECT_EQ(content(), lines(1, 2));
    umount("/etc/full");
    EXPECT_EQ(set(0x1001), 1u) << "no file";

    fs::remove(FRFC_CONF_FILE);
    write(lines(1, 2));
    EXPECT_EQ(set(0x1001), 1u) << "no link";
    EXPECT_EQ(content(), lines(1, 2));
}

TEST_F(BindingFileTest, AMissingLineIsNotAdded)
{
    const std::string key = "int frfc" + std::to_string(adapters[m_port->board].driverInstance);
    write(key + "_fcp_bind_method = 2;\n");
    EXPECT_EQ(set(0x1001), 1u);
    EXPECT_EQ(content(), key + "_fcp_bind_method = 3;\n");
}
