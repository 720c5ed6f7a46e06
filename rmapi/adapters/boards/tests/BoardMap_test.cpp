// run: simhost
// run: threads
#include "rmapi/adapters/boards/BoardMap.h"

#include <semaphore.h>

#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/Families.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class BoardMapTest : public AdapterTest {
protected:
    template <typename Check>
    static void forEachBoard(Check check)
    {
        for (int i = 0; i < store().portCount(); ++i)
            if (sim::Port& port = store().port(i); port->board >= 0)
                check(port);
    }

    static HBA_NAME foreignPort()
    {
        for (int i = 0; i < store().portCount(); ++i)
            if (store().port(i)->board < 0)
                return wwpnOf(store().port(i));
        throw std::runtime_error("the driver library knows all ports");
    }
};

static int semaphoreValue(int board)
{
    char name[32];
    snprintf(name, sizeof name, "/RizHbaSem_%03d", board);
    sem_t* semaphore = sem_open(name, 0);
    int value = -1;
    if (semaphore != SEM_FAILED) {
        sem_getvalue(semaphore, &value);
        sem_close(semaphore);
    }
    return value;
}

// The scenario lists the adapters in the HBA API the other way round than in the driver library, and among them one
// that the driver library does not know.
TEST_F(BoardMapTest, NameLeadsToBoardHandleAndSemaphore)
{
    ASSERT_GT(startLocalAdapters(), 10);
    forEachBoard([](const sim::Port& port) {
        SCOPED_TRACE(port->board);
        const HBA_NAME name = wwpnOf(port);
        const int board = RizGetBoardNumber(&name);
        ASSERT_EQ(board, port->board);
        EXPECT_EQ(RizBrdNumToHbaApiBrdNum(board), port->hbaIndex);
        EXPECT_EQ(RizHbaApiBrdNumToBrdNum(port->hbaIndex), board);
        EXPECT_EQ(AdapterFamily(board), GetAdapterFamily(board));
        HBA_NAME found;
        EXPECT_EQ(RizGetWwpn(board, &found), 0);
        EXPECT_EQ(found, name);
        char serial[64];
        EXPECT_EQ(GetSerialNumUsingBoardNum(board, serial), 0);
        EXPECT_STREQ(serial, port->serialNumber);

        const LocalAdapterHandle adapter(name);
        HBA_PORTATTRIBUTES attributes{};
        ASSERT_TRUE(adapter);
        ASSERT_EQ(HBA_GetAdapterPortAttributes(adapter.handle(), 0, &attributes), HBA_STATUS_OK);
        EXPECT_EQ(toHbaName(attributes.PortWWN), name);
        EXPECT_TRUE(LocalAdapterHandle(RizHbaNameToHbaApiBrdNum(&name)));

        EXPECT_EQ(semaphoreValue(port->board), 1);
        const AdapterLock lock(board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(semaphoreValue(port->board), 0);
    });
    const HBA_NAME foreign = foreignPort();
    EXPECT_EQ(RizGetBoardNumber(&foreign), -1);
    EXPECT_FALSE(LocalAdapterHandle(foreign));
    EXPECT_EQ(acquireHbaSemaphore(foreign), RM_STATUS_ERROR);
}

// The vendor's library may have one handle for all, which ends at its first close or at its last.
TEST_F(BoardMapTest, AnAdapterIsOpenUntilItsLastUserClosesIt)
{
    startLocalAdapters();
    const sim::Port& adapter = port(0xE300);
    const HBA_NAME name = wwpnOf(adapter);
    const auto isOpen = [](HBA_HANDLE handle) {
        HBA_ADAPTERATTRIBUTES attributes;
        return HBA_GetAdapterAttributes(handle, &attributes) != HBA_STATUS_ERROR_INVALID_HANDLE;
    };
    for (const char* handles : {"", "counted", "own"}) {
        SCOPED_TRACE(handles);
        adapter.changeSetting("hba.handles", handles);
        HBA_HANDLE outermost, inner;
        {
            const LocalAdapterHandle outer(name);
            outermost = outer.handle();
            for (int i = 0; i < 2; ++i) {
                inner = LocalAdapterHandle(name).handle();
                EXPECT_EQ(inner == outermost, adapter.setting("hba.handles") != "own");
                EXPECT_TRUE(isOpen(outermost));
            }
        }
        EXPECT_FALSE(isOpen(outermost) || isOpen(inner));
    }
}

TEST_F(BoardMapTest, OldDataOfTheHbaApiAreRefreshed)
{
    const sim::Port& two = port(0xFE00);
    sim::injectFault(
        {.board = two->board, .call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    sim::injectFault({.board = two->board, .call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    startLocalAdapters();
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(two->board), two->hbaIndex);
    EXPECT_EQ(sim::callCount(two->board, "HBA_RefreshInformation"), 2u);
}

TEST_F(BoardMapTest, WhatFailsTwiceIsReadOnceMore)
{
    const sim::Port& two = port(0xFE00);
    const struct {
        const char* call;
        int32_t result;
    } rows[] = {
        {"KDL_GetDrvInfo", KDL_FAILED},
        {"KDL_GetDrvInfo", KDL_OK},  // an answer without content
        {"HBA_OpenAdapter", HBA_STATUS_ERROR},
        {"HBA_GetAdapterPortAttributes", HBA_STATUS_ERROR_BUSY},
        {"HBA_GetAdapterPortAttributes", HBA_STATUS_OK},
        {"HBA_GetAdapterAttributes", HBA_STATUS_ERROR},
        {"HBA_GetAdapterAttributes", HBA_STATUS_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.call << " " << row.result);
        sim::injectFault({.board = two->board, .call = row.call, .times = 2, .result = row.result});
        startLocalAdapters();
        const HBA_NAME name = wwpnOf(two);
        char serial[64];
        EXPECT_EQ(RizGetBoardNumber(&name), two->board);
        EXPECT_EQ(RizBrdNumToHbaApiBrdNum(two->board), two->hbaIndex);
        EXPECT_EQ(GetSerialNumUsingBoardNum(two->board, serial), 0);
        EXPECT_STREQ(serial, two->serialNumber);
        EXPECT_TRUE(AdapterLock(two->board));
    }
}

// The library of the HBA API keeps such an entry for as long as it is loaded.
TEST_F(BoardMapTest, AnAdapterWithoutANameIsFoundInItsSecondEntry)
{
    const sim::Port& two = port(0xFE00);
    HBA_FreeLibrary();
    sim::injectFault({.board = two->board, .call = "HBA_GetAdapterName", .result = HBA_STATUS_ERROR});
    startLocalAdapters();
    forEachBoard([](const sim::Port& port) {
        const LocalAdapterHandle adapter(wwpnOf(port));
        HBA_PORTATTRIBUTES attributes{};
        ASSERT_TRUE(adapter) << port->board;
        ASSERT_EQ(HBA_GetAdapterPortAttributes(adapter.handle(), 0, &attributes), HBA_STATUS_OK);
        EXPECT_EQ(toHbaName(attributes.PortWWN), wwpnOf(port));
    });
    EXPECT_NE(RizBrdNumToHbaApiBrdNum(two->board), two->hbaIndex);
    HBA_FreeLibrary();
}

TEST_F(BoardMapTest, AnEnumerationThatFailsIsMadeAgain)
{
    const int boards = startLocalAdapters();
    sim::injectFault({.call = "InitDiagEnv", .times = 2, .result = -1});
    EXPECT_EQ(startLocalAdapters(), boards);
    sim::injectFault({.call = "InitDiagEnv", .times = 3, .result = -1});
    EXPECT_EQ(startLocalAdapters(), -1);
    EXPECT_EQ(RizGetDovoveBoardCount(), 0u);
    sim::resetCallCounts();
    sim::injectFault({.call = "InitDiagEnv", .result = 0});  // a host without adapters
    EXPECT_EQ(startLocalAdapters(), 0);
    EXPECT_EQ(sim::callCount(-1, "InitDiagEnv"), 1u);
}

TEST_F(BoardMapTest, APortThatTheHbaApiDoesNotTellHasItsSemaphore)
{
    const sim::Port& silent = port(0xFE00);
    sim::injectFault({.board = silent->board, .call = "HBA_OpenAdapter", .times = 0, .result = HBA_STATUS_ERROR});
    startLocalAdapters();
    forEachBoard([&](const sim::Port& port) {
        const AdapterLock lock(port->board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(semaphoreValue(port->board), 0) << port->board;
    });
}

// Threads may still work while the library is closed and starts again.
TEST_F(BoardMapTest, APortThatIsHeldDuringAStartCanBeReleased)
{
    startLocalAdapters();
    const sim::Port& held = port(0xE300);
    ASSERT_EQ(acquireHbaSemaphoreByBoardNumber(held->board), 0u);
    closeHbaSemaphore();
    std::thread start([] { createHbaSemaphore(); });
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(held->board), 0u);
    start.join();
    EXPECT_EQ(semaphoreValue(held->board), 1);
}

TEST_F(BoardMapTest, APortThatTheHbaApiCannotOpenKeepsItsNameAndBoard)
{
    const sim::Port& closed = port(0xE300);
    sim::injectFault({.board = closed->board, .call = "HBA_OpenAdapter", .times = 0, .result = 1});
    startLocalAdapters();
    const HBA_NAME name = wwpnOf(closed);
    EXPECT_EQ(RizGetBoardNumber(&name), closed->board);
    EXPECT_EQ(RizGetHbaApiBoardNumber(&name), -1);
    EXPECT_EQ(findHbaByWwn(&name), 0u);
    const HBA_NAME other = wwpnOf(port(0xE260));
    EXPECT_TRUE(LocalAdapterHandle(other));
}

TEST_F(BoardMapTest, ABoardWithoutANameIsNotFoundByTheZeroName)
{
    const int board = port(0xE300)->board;
    sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
    startLocalAdapters();
    const HBA_NAME zero{};
    HBA_NAME name;
    EXPECT_EQ(RizGetWwpn(board, &name), 0);
    EXPECT_EQ(name, zero);
    EXPECT_EQ(RizGetBoardNumber(&zero), -1);
    EXPECT_EQ(RizGetHbaApiBoardNumber(&zero), -1);
}

TEST_F(BoardMapTest, TheMapIsBuiltOnceAndHasRoomFor256Boards)
{
    const int boards = startLocalAdapters();
    EXPECT_EQ(RizInitBoardMap(1), 0);
    EXPECT_EQ(RizGetDovoveBoardCount(), uint32_t(boards));

    RizResetBoardMap();
    EXPECT_EQ(RizGetDovoveBoardCount(), 0u);
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(0), -1);
    RizInitBoardMap(300);
    EXPECT_EQ(RizGetDovoveBoardCount(), 256u);
    EXPECT_EQ(AdapterFamily(255), 0u);
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(-1), -1);
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(256), -1);
    HBA_NAME name;
    EXPECT_EQ(RizGetWwpn(-1, &name), 1);
    EXPECT_EQ(RizGetWwpn(256, &name), 2);  // what the inventory answers
    char serial[64];
    EXPECT_EQ(GetSerialNumUsingBoardNum(256, serial), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(GetSerialNumUsingBoardNum(0, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(BoardMapTest, InstancesAreCountedBeforeTheyAreListed)
{
    const uint32_t boards = uint32_t(startLocalAdapters());
    std::vector<uint32_t> list(boards, 999);
    uint32_t count = boards - 1;
    EXPECT_EQ(GetAllLocalHBAInstances(&count, list.data()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, boards);
    EXPECT_EQ(list[0], 999u);
    EXPECT_EQ(GetAllLocalHBAInstances(&count, list.data()), 0u);
    for (uint32_t i = 0; i < boards; ++i)
        EXPECT_EQ(list[i], i);
    EXPECT_EQ(GetAllLocalHBAInstances(nullptr, list.data()), RM_STATUS_ERROR);
}

TEST_F(BoardMapTest, AdaptersAreFoundByNodeName)
{
    startLocalAdapters();
    const sim::Port& wanted = port(0xE300);
    const HBA_NAME node = loadLe<HBA_NAME>(wanted->wwnn);
    const LocalAdapterHandle adapter(findHbaByWwn(&node, 0));
    ASSERT_TRUE(adapter);
    HBA_ADAPTERATTRIBUTES attributes{};
    ASSERT_EQ(HBA_GetAdapterAttributes(adapter.handle(), &attributes), HBA_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.NodeWWN), node);
    EXPECT_EQ(semaphoreValue(wanted->board), 1);

    fillSemaphoreTable({});  // no adapter can be locked now, so none may be asked
    EXPECT_EQ(findHbaByWwn(&node, 0), 0u);
}

TEST_F(BoardMapTest, TheMapCanBePrinted)
{
    const int boards = startLocalAdapters();
    const sim::Port& first = store().port(0);
    testing::internal::CaptureStdout();
    EXPECT_EQ(PrintRizBoardTable(), uint32_t(boards));
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_EQ(printed.find("_gBoardNumberMap[" + std::to_string(boards) + "]:\n\t_gBoardNumberMap[0]:\n"), 0u);
    char name[64];
    const uint8_t* wwpn = first->wwpn;
    snprintf(name, sizeof name, ".wwpn = %02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x\n", wwpn[0], wwpn[1], wwpn[2], wwpn[3],
             wwpn[4], wwpn[5], wwpn[6], wwpn[7]);
    EXPECT_NE(printed.find(name), std::string::npos);
}
