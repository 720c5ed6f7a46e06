// run: simhost
#include <functional>

#include "platform/testing/StorageTest.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/storage/Luns.h"

namespace {

constexpr uint32_t HIGH_LUN = 300;

struct Entry {
    uint64_t lun;
    int state, priority;

    bool operator==(const Entry&) const = default;
};
using Entries = std::vector<Entry>;

void PrintTo(const Entry& entry, std::ostream* out)
{
    *out << entry.lun << ": " << entry.state << '/' << entry.priority;
}

class OasTest : public StorageTest {
protected:
    // What the driver has in one of its lists.
    Entries list(int which)
    {
        ListWithRoom<RM_OAS_LUN_LIST_V2> luns;
        luns->count = 8;
        EXPECT_EQ(RIZ_GetOASLunListV2(m_name, m_name, m_target, which, luns), 0u);
        Entries entries;
        for (const RM_OAS_LUN_ENTRY_V2* entry = luns->entries; entry < luns->entries + luns->count; ++entry)
            entries.push_back({entry->lun, entry->state, entry->priority});
        return entries;
    }

    void put(uint32_t which, uint64_t lun, uint8_t state, uint8_t priority)
    {
        const OASSetRecord record{.version = 1, .state = state, .priority = priority, .reserved = {}, .lun = lun};
        ASSERT_EQ(KDL_SetOASLunV2(m_port->board, &m_name, &m_target, which, &record), 0);
    }

    RM_STATUS setState(uint32_t lun, int state, int option)
    {
        return RIZ_SetOASLunState(m_name, m_name, m_target, lun, state, option);
    }
    RM_STATUS setInfo(uint32_t lun, uint8_t state, uint8_t priority, int option)
    {
        const RM_OAS_LUN_INFO info{.version = 1, .priority = priority, .reserved = {}, .lun = lun, .state = state};
        return RIZ_SetOASLunInfo(m_name, m_name, m_target, option, &info);
    }

    sim::Port& m_port = port(0xE300);
    HBA_NAME m_name = nameOf(m_port);
    HBA_NAME m_target = addTarget(m_port, {{.number = 0}, {.number = 1}, {.number = 2}, {.number = HIGH_LUN}});
};

}  // namespace

TEST_F(OasTest, ListsTellHowLongTheyAre)
{
    put(KDL_OAS_CURRENT, 1, 1, 5);
    put(KDL_OAS_CURRENT, HIGH_LUN, 0, 6);
    ListWithRoom<RM_OAS_LUN_LIST> first;
    EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, first), 7u);
    ASSERT_EQ(first->count, 2u);
    EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, first), 0u);
    const RM_OAS_LUN_ENTRY* entry = first->entries;
    EXPECT_EQ(uint64_t{entry[0].lun}, 1u);
    EXPECT_EQ(entry[0].state, 1);
    EXPECT_EQ(uint64_t{entry[1].lun}, HIGH_LUN);
    EXPECT_EQ(memcmp(entry[1].fcpLun, "\x41\x2C\0\0\0\0\0", 8), 0);

    EXPECT_EQ(list(OAS_CURRENT), (Entries{{1, 1, 5}, {HIGH_LUN, 0, 6}}));
    sim::inject({.call = "KDL_GetDrvInfo", .result = 1});  // which is asked again
    EXPECT_EQ(list(OAS_CONFIGURED), Entries{});
}

TEST_F(OasTest, ChangesOneLunWhereItIsTold)
{
    EXPECT_EQ(setState(1, 1, OAS_DRIVER_ONLY), 0u);
    EXPECT_EQ(setInfo(2, 1, 3, OAS_CONFIGURATION_ONLY), 0u);
    EXPECT_EQ(list(OAS_CURRENT), (Entries{{1, 1, 0}}));
    EXPECT_EQ(list(OAS_CONFIGURED), (Entries{{2, 1, 3}}));

    EXPECT_EQ(setInfo(1, 1, 4, OAS_BOTH), 0u);
    EXPECT_EQ(setState(2, 0, OAS_BOTH), 0u);
    EXPECT_EQ(list(OAS_CURRENT), (Entries{{1, 1, 4}, {2, 0, 0}}));
    EXPECT_EQ(list(OAS_CONFIGURED), (Entries{{1, 1, 4}, {2, 0, 3}}));
}

TEST_F(OasTest, WhenOneWriteFailsBothListsStayAsTheyWere)
{
    const char* const STATE = "KDL_SetOASLun";
    const char* const INFO = "KDL_SetOASLunV2";
    const struct {
        const char* call;
        uint32_t skip;  // 0: the driver's list, 1: the configured one
        int result;
        bool executed;
        RM_STATUS status;
    } ROWS[] = {
        {STATE, 0, 1, false, 1},  {STATE, 0, 5, false, 27}, {STATE, 1, 15, false, 22}, {STATE, 1, 33, false, 23},
        {INFO, 0, 1, false, 1},   {INFO, 0, 5, false, 27},  {INFO, 0, 17, true, 22},   {INFO, 0, 18, true, 27},
        {INFO, 1, 15, false, 22}, {INFO, 1, 17, false, 22}, {INFO, 1, 33, false, 23},
    };
    put(KDL_OAS_CURRENT, 1, 0, 2);
    put(KDL_OAS_CURRENT, HIGH_LUN, 1, 5);
    put(KDL_OAS_CONFIGURED, HIGH_LUN, 1, 7);
    const Entries current = list(OAS_CURRENT), configured = list(OAS_CONFIGURED);
    for (const auto& row : ROWS) {
        for (const uint8_t state : {0, 1}) {
            SCOPED_TRACE(std::string(row.call) + ' ' + std::to_string(row.skip) + ' ' + std::to_string(row.result));
            const int fault = sim::inject(
                {.call = row.call, .skip = row.skip, .times = 1, .result = row.result, .execute = row.executed});
            EXPECT_EQ(row.call == STATE ? setState(HIGH_LUN, state, OAS_BOTH) : setInfo(HIGH_LUN, state, 9, OAS_BOTH),
                      row.status);
            sim::withdraw(fault);
            EXPECT_EQ(list(OAS_CURRENT), current);
            EXPECT_EQ(list(OAS_CONFIGURED), configured);
        }
    }

    // One that the driver did not have is off again.
    sim::inject({.call = INFO, .skip = 1, .times = 1, .result = 1});
    EXPECT_EQ(setInfo(2, 1, 9, OAS_BOTH), 1u);
    EXPECT_EQ(list(OAS_CURRENT).back(), (Entry{2, 0, 0}));
    EXPECT_EQ(list(OAS_CONFIGURED), configured);
}

TEST_F(OasTest, SwitchesAllLunsOff)
{
    const std::function<RM_STATUS(int)> calls[] = {
        [&](int option) { return setState(OAS_ALL_LUNS, 0, option); },
        [&](int option) { return setInfo(OAS_ALL_LUNS, 0, 0, option); },
    };
    const char* const writes[] = {"KDL_SetOASLun", "KDL_SetOASLunV2"};
    for (int version : {0, 1}) {
        for (uint32_t which : {KDL_OAS_CURRENT, KDL_OAS_CONFIGURED})
            for (uint8_t lun : {0, 1, 2})
                put(which, lun, lun != 1, 0);
        sim::resetCallCounts();
        EXPECT_EQ(calls[version](OAS_CONFIGURATION_ONLY), 0u);
        EXPECT_EQ(sim::callCount(m_port->board, writes[version]), 2u) << "not the one that was off";
        EXPECT_EQ(list(OAS_CURRENT), (Entries{{0, 1, 0}, {1, 0, 0}, {2, 1, 0}}));
        EXPECT_EQ(list(OAS_CONFIGURED), (Entries{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}));

        // One that fails does not keep the others on.
        sim::inject({.call = writes[version], .times = 1, .result = 33});
        EXPECT_EQ(calls[version](OAS_BOTH), 1u);
        EXPECT_EQ(list(OAS_CURRENT), (Entries{{0, 1, 0}, {1, 0, 0}, {2, 0, 0}}));
        sim::inject({.call = writes[version], .times = 1, .result = 33});
        EXPECT_EQ(calls[version](OAS_DRIVER_ONLY), 23u);
        EXPECT_EQ(calls[version](OAS_DRIVER_ONLY), 0u);
        EXPECT_EQ(list(OAS_CURRENT), (Entries{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}));
    }
}

TEST_F(OasTest, WhatIsRefusedChangesNothing)
{
    put(KDL_OAS_CURRENT, 1, 1, 0);
    const auto expect = [&](RM_STATUS status, const char* why) {
        ListWithRoom<RM_OAS_LUN_LIST> luns;
        luns->count = 8;
        EXPECT_EQ(setState(1, 0, OAS_BOTH), status) << why;
        EXPECT_EQ(setInfo(1, 0, 0, OAS_BOTH), status) << why;
        EXPECT_EQ(setState(OAS_ALL_LUNS, 0, OAS_BOTH), status) << why;
        EXPECT_EQ(setInfo(OAS_ALL_LUNS, 0, 0, OAS_DRIVER_ONLY), status) << why;
        EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, luns), status) << why;
    };
    sim::inject({.call = "KDL_GetDrvInfo", .times = 0, .result = 1});
    expect(1, "no driver information");
    sim::withdrawAll();
    sim::inject({.call = "KDL_GetOASLunList", .times = 0, .result = 1});
    expect(1, "the list cannot be read");
    sim::withdrawAll();
    m_port.changeSetting("oas", "0");
    expect(23, "switched off");
    m_port.changeSetting("oas", "1");
    std::swap(m_target.wwn[7], m_target.wwn[6]);
    expect(27, "unknown target");
    std::swap(m_target.wwn[7], m_target.wwn[6]);
    m_port->features &= ~KDL_FEATURE_OAS;
    sim::resetCallCounts();
    expect(251, "not offered");
    EXPECT_EQ(sim::callCount(m_port->board, "KDL_GetOASLunList"), 0u);
    m_port->features |= KDL_FEATURE_OAS;

    for (const int option : {-1, 3}) {
        EXPECT_EQ(setState(1, 0, option), 4u);
        EXPECT_EQ(setInfo(OAS_ALL_LUNS, 0, 0, option), 4u);
    }
    EXPECT_EQ(setState(OAS_ALL_LUNS, 1, OAS_BOTH), 4u);
    EXPECT_EQ(setInfo(OAS_ALL_LUNS, 1, 0, OAS_BOTH), 4u);
    const HBA_NAME stranger{{0x10, 0, 1}};
    EXPECT_EQ(RIZ_SetOASLunState(stranger, m_name, m_target, 1, 0, OAS_BOTH), 5u);
    EXPECT_EQ(RIZ_SetOASLunState(m_name, stranger, m_target, 1, 0, OAS_BOTH), 22u);
    EXPECT_EQ(list(OAS_CURRENT), (Entries{{1, 1, 0}}));
}
