// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/adapters/boards/BoardMap.h"

#include <gmock/gmock.h>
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
    // Calls check(port) for each port that the driver library lists.
    template <typename Check>
    static void forEachBoard(Check check)
    {
        for (int i = 0; i < simulatedAdapters().portCount(); ++i)
            if (sim::Port& port = simulatedAdapters().port(i); port->board >= 0)
                check(port);
    }

    // Returns the name of a port that only the HBA API lists. The board map does not contain this port.
    static HBA_NAME findPortOutsideBoardMap()
    {
        for (int i = 0; i < simulatedAdapters().portCount(); ++i)
            if (simulatedAdapters().port(i)->board < 0)
                return wwpnOf(simulatedAdapters().port(i));
        throw std::runtime_error("the driver library lists all ports");
    }
};

// Returns 1 if the semaphore of the port is free, 0 if a process holds it, and -1 if it does not exist.
static int readSemaphore(int board)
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

TEST_F(BoardMapTest, FindsEachPortByItsNameAndNumbers)
{
    // In this scenario, the driver library and the HBA API list the ports in a different order. The HBA API also lists
    // a port that the driver library does not list.
    ASSERT_GT(initializeLocalAdapters(), 10);
    forEachBoard([](const sim::Port& port) {
        SCOPED_TRACE(port->board);
        const HBA_NAME name = wwpnOf(port);

        const int board = RizGetBoardNumber(&name);
        ASSERT_EQ(board, port->board);
        EXPECT_EQ(RizBrdNumToHbaApiBrdNum(board), port->hbaIndex);
        EXPECT_EQ(RizHbaApiBrdNumToBrdNum(port->hbaIndex), board);
        EXPECT_EQ(AdapterFamily(board), GetAdapterFamily(board)) << "GetAdapterFamily() reads it from the adapter";
        HBA_NAME found;
        EXPECT_EQ(RizGetWwpn(board, &found), RM_STATUS_OK);
        EXPECT_EQ(found, name);
        char serial[64];
        EXPECT_EQ(GetSerialNumUsingBoardNum(board, serial), RM_STATUS_OK);
        EXPECT_STREQ(serial, port->serialNumber);

        // The port can be opened in the HBA API, which then returns the data of this port.
        const LocalAdapterHandle adapter(name);
        HBA_PORTATTRIBUTES attributes{};
        ASSERT_TRUE(adapter);
        ASSERT_EQ(HBA_GetAdapterPortAttributes(adapter.handle(), 0, &attributes), HBA_STATUS_OK);
        EXPECT_EQ(toHbaName(attributes.PortWWN), name);
        // In spite of its name, this function also opens the port, and returns a handle.
        EXPECT_TRUE(LocalAdapterHandle(RizHbaNameToHbaApiBrdNum(&name)));

        // The port has a semaphore, which can be acquired. Its value is 1 while it is free, and 0 while it is held.
        EXPECT_EQ(readSemaphore(port->board), 1);
        const AdapterLock lock(board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphore(port->board), 0);
    });

    // The port that only the HBA API lists is not in the board map.
    const HBA_NAME outsideBoardMap = findPortOutsideBoardMap();
    EXPECT_EQ(RizGetBoardNumber(&outsideBoardMap), -1);
    EXPECT_FALSE(LocalAdapterHandle(outsideBoardMap));
    EXPECT_EQ(acquireHbaSemaphore(outsideBoardMap), RM_STATUS_ERROR);
}

TEST_F(BoardMapTest, KeepsAdapterOpenUntilItsLastUserClosesIt)
{
    // If several users open the same adapter, some vendor libraries return the same handle to all of them. This handle
    // becomes invalid at the first close call, or only at the last one. Other libraries return a new handle to each
    // user.
    constexpr const char *VALID_UNTIL_FIRST_CLOSE = "", *VALID_UNTIL_LAST_CLOSE = "counted", *NEW_HANDLE = "own";
    initializeLocalAdapters();
    const sim::Port& adapter = port(DIREZOV_G6);
    const HBA_NAME name = wwpnOf(adapter);
    const auto isOpen = [](HBA_HANDLE handle) {
        HBA_ADAPTERATTRIBUTES attributes;
        return HBA_GetAdapterAttributes(handle, &attributes) != HBA_STATUS_ERROR_INVALID_HANDLE;
    };
    for (const char* handles : {VALID_UNTIL_FIRST_CLOSE, VALID_UNTIL_LAST_CLOSE, NEW_HANDLE}) {
        SCOPED_TRACE(testing::Message() << "kind of handles: \"" << handles << "\"");
        adapter.changeSetting("hba.handles", handles);
        HBA_HANDLE outerHandle, innerHandle;
        {
            const LocalAdapterHandle outerUser(name);
            outerHandle = outerUser.handle();

            // A second user opens the adapter, and closes it at once. This happens twice. The handle of the first user
            // must remain valid.
            for (int i = 0; i < 2; ++i) {
                innerHandle = LocalAdapterHandle(name).handle();
                EXPECT_EQ(innerHandle == outerHandle, handles != NEW_HANDLE);
                EXPECT_TRUE(isOpen(outerHandle));
            }
        }

        // No user is left, so the adapter must be closed.
        EXPECT_FALSE(isOpen(outerHandle));
        EXPECT_FALSE(isOpen(innerHandle));
    }
}

TEST_F(BoardMapTest, RefreshesStaleDataOfHbaApi)
{
    // Two functions of the HBA API report once that their data are stale. The library refreshes the data after each of
    // these reports.
    const sim::Port& port = this->port(CASKEL);
    sim::injectFault(
        {.board = port->board, .call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    sim::injectFault({.board = port->board, .call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    initializeLocalAdapters();
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(port->board), port->hbaIndex);
    EXPECT_EQ(sim::callCount(port->board, "HBA_RefreshInformation"), 2u);
}

TEST_F(BoardMapTest, RepeatsFailedCallsUntilThirdAttempt)
{
    // When the map is built, one of these calls fails twice, and succeeds at the third attempt. In the rows with the
    // result OK, the call reports success, but returns no data.
    const sim::Port& port = this->port(CASKEL);
    const struct {
        const char* call;
        int32_t result;
    } cases[] = {
        {"KDL_GetDrvInfo", KDL_FAILED},
        {"KDL_GetDrvInfo", KDL_OK},
        {"HBA_OpenAdapter", HBA_STATUS_ERROR},
        {"HBA_GetAdapterPortAttributes", HBA_STATUS_ERROR_BUSY},
        {"HBA_GetAdapterPortAttributes", HBA_STATUS_OK},
        {"HBA_GetAdapterAttributes", HBA_STATUS_ERROR},
        {"HBA_GetAdapterAttributes", HBA_STATUS_OK},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.call << " returns " << row.result);
        sim::injectFault({.board = port->board, .call = row.call, .times = 2, .result = row.result});
        initializeLocalAdapters();

        // The board map must contain all data of the port.
        const HBA_NAME name = wwpnOf(port);
        char serial[64];
        EXPECT_EQ(RizGetBoardNumber(&name), port->board);
        EXPECT_EQ(RizBrdNumToHbaApiBrdNum(port->board), port->hbaIndex);
        EXPECT_EQ(GetSerialNumUsingBoardNum(port->board, serial), RM_STATUS_OK);
        EXPECT_STREQ(serial, port->serialNumber);
        EXPECT_TRUE(AdapterLock(port->board));
    }
}

TEST_F(BoardMapTest, FindsAdapterInItsSecondEntry)
{
    // The HBA API cannot read the name of one adapter when it is loaded. Later, it adds a second entry for this
    // adapter. Only the second entry can be used.
    const sim::Port& listedTwice = port(CASKEL);
    HBA_FreeLibrary();  // initializeLocalAdapters() loads the library again
    sim::injectFault({.board = listedTwice->board, .call = "HBA_GetAdapterName", .result = HBA_STATUS_ERROR});
    initializeLocalAdapters();
    forEachBoard([](const sim::Port& port) {
        const LocalAdapterHandle adapter(wwpnOf(port));
        HBA_PORTATTRIBUTES attributes{};
        ASSERT_TRUE(adapter) << port->board;
        ASSERT_EQ(HBA_GetAdapterPortAttributes(adapter.handle(), 0, &attributes), HBA_STATUS_OK);
        EXPECT_EQ(toHbaName(attributes.PortWWN), wwpnOf(port));
    });
    EXPECT_NE(RizBrdNumToHbaApiBrdNum(listedTwice->board), listedTwice->hbaIndex) << "must be the second entry";
    HBA_FreeLibrary();  // removes the additional entry, so that the other tests do not find it
}

TEST_F(BoardMapTest, RepeatsEnumerationAfterFailure)
{
    // InitDiagEnv() returns the list of adapters. The library calls this function up to three times.
    constexpr int FAILURE = -1, NO_ADAPTERS = 0, ANY_BOARD = -1;
    const int boards = initializeLocalAdapters();

    // The third attempt succeeds.
    sim::injectFault({.call = "InitDiagEnv", .times = 2, .result = FAILURE});
    EXPECT_EQ(initializeLocalAdapters(), boards);

    // All three attempts fail.
    sim::injectFault({.call = "InitDiagEnv", .times = 3, .result = FAILURE});
    EXPECT_EQ(initializeLocalAdapters(), FAILURE);
    EXPECT_EQ(RizGetDovoveBoardCount(), 0u);

    // The host has no adapters. This is not a failure, so there is only one attempt.
    sim::resetCallCounts();
    sim::injectFault({.call = "InitDiagEnv", .result = NO_ADAPTERS});
    EXPECT_EQ(initializeLocalAdapters(), 0);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "InitDiagEnv"), 1u);
}

TEST_F(BoardMapTest, CreatesSemaphoreOfPortThatHbaApiCannotOpen)
{
    // The HBA API cannot open one adapter. All ports must still have a semaphore. Its value is 0 while it is held.
    const sim::Port& closed = port(CASKEL);
    sim::injectFault(
        {.board = closed->board, .call = "HBA_OpenAdapter", .times = sim::ALL_CALLS, .result = HBA_STATUS_ERROR});
    initializeLocalAdapters();
    forEachBoard([&](const sim::Port& port) {
        const AdapterLock lock(port->board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphore(port->board), 0) << port->board;
    });
}

TEST_F(BoardMapTest, ReleasesPortThatIsHeldDuringStart)
{
    // This thread holds a port.
    initializeLocalAdapters();
    const sim::Port& held = port(DIREZOV_G6);
    ASSERT_EQ(acquireHbaSemaphoreByBoardNumber(held->board), RM_STATUS_OK);

    // Another thread starts the library again while this thread releases the port. If the semaphore then does not have
    // the value 1, nobody can acquire the port any more.
    closeHbaSemaphore();
    std::thread start([] { createHbaSemaphore(); });
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(held->board), RM_STATUS_OK);
    start.join();
    EXPECT_EQ(readSemaphore(held->board), 1);
}

TEST_F(BoardMapTest, FindsBoardNumberOfPortThatHbaApiCannotOpen)
{
    // The HBA API cannot open this adapter. So only the driver library has a number for its port.
    const sim::Port& closed = port(DIREZOV_G6);
    sim::injectFault(
        {.board = closed->board, .call = "HBA_OpenAdapter", .times = sim::ALL_CALLS, .result = HBA_STATUS_ERROR});
    initializeLocalAdapters();
    constexpr HBA_HANDLE NO_HANDLE = 0;
    const HBA_NAME name = wwpnOf(closed);
    EXPECT_EQ(RizGetBoardNumber(&name), closed->board);
    EXPECT_EQ(RizGetHbaApiBoardNumber(&name), -1);
    EXPECT_EQ(findHbaByWwn(&name), NO_HANDLE);

    // The other adapters can still be opened.
    const HBA_NAME other = wwpnOf(port(DIREZOV_FCOE));
    EXPECT_TRUE(LocalAdapterHandle(other));
}

TEST_F(BoardMapTest, DoesNotFindPortByZeroName)
{
    // The driver does not report the name of this port. So the board map contains a zero name for it. A search for the
    // zero name must not find this port.
    const int board = port(DIREZOV_G6)->board;
    sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    initializeLocalAdapters();
    const HBA_NAME zero{};
    HBA_NAME name;
    EXPECT_EQ(RizGetWwpn(board, &name), RM_STATUS_OK);
    EXPECT_EQ(name, zero);
    EXPECT_EQ(RizGetBoardNumber(&zero), -1);
    EXPECT_EQ(RizGetHbaApiBoardNumber(&zero), -1);
}

TEST_F(BoardMapTest, IsBuiltOnceAndContainsAtMost256Boards)
{
    constexpr int MAX_COUNT = 256, TOO_MANY = 300, FIRST_INVALID_BOARD = 256, LAST_BOARD = 255;

    // The map already exists, so RizInitBoardMap() does not change it.
    const int boards = initializeLocalAdapters();
    EXPECT_EQ(RizInitBoardMap(1), RM_STATUS_OK);
    EXPECT_EQ(RizGetDovoveBoardCount(), uint32_t(boards));

    // After a reset, the map is empty.
    RizResetBoardMap();
    EXPECT_EQ(RizGetDovoveBoardCount(), 0u);
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(0), -1);

    // The host has more boards than the map can contain.
    RizInitBoardMap(TOO_MANY);
    EXPECT_EQ(RizGetDovoveBoardCount(), uint32_t(MAX_COUNT));
    EXPECT_EQ(AdapterFamily(LAST_BOARD), 0u) << "there is no such adapter";

    // These numbers are not in the map.
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(-1), -1);
    EXPECT_EQ(RizBrdNumToHbaApiBrdNum(FIRST_INVALID_BOARD), -1);
    HBA_NAME name;
    EXPECT_EQ(RizGetWwpn(-1, &name), RM_STATUS_ERROR);
    EXPECT_EQ(RizGetWwpn(FIRST_INVALID_BOARD, &name), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "numbers from 256 belong to converged adapters, and this host has none";
    char serial[64];
    EXPECT_EQ(GetSerialNumUsingBoardNum(FIRST_INVALID_BOARD, serial), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(GetSerialNumUsingBoardNum(0, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(BoardMapTest, ListsBoardNumbersOfAllPorts)
{
    constexpr uint32_t UNCHANGED = 999;
    const uint32_t boards = uint32_t(initializeLocalAdapters());
    std::vector<uint32_t> list(boards, UNCHANGED);

    // The list is too small by one entry. The function stores the right size in count.
    uint32_t count = boards - 1;
    EXPECT_EQ(GetAllLocalHBAInstances(&count, list.data()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, boards);
    EXPECT_EQ(list[0], UNCHANGED);

    // With the right size, the function returns the board numbers. They begin with 0.
    EXPECT_EQ(GetAllLocalHBAInstances(&count, list.data()), RM_STATUS_OK);
    for (uint32_t i = 0; i < boards; ++i)
        EXPECT_EQ(list[i], i);
    EXPECT_EQ(GetAllLocalHBAInstances(nullptr, list.data()), RM_STATUS_ERROR);
}

TEST_F(BoardMapTest, FindsAdapterByNodeName)
{
    // findHbaByWwn() finds an adapter by its node name, and opens the adapter in the HBA API. To read the node names,
    // it acquires the semaphore of one port after the other.
    constexpr int FIND_BY_NODE_NAME = 0;
    initializeLocalAdapters();
    const sim::Port& wanted = port(DIREZOV_G6);
    const HBA_NAME node = loadLe<HBA_NAME>(wanted->wwnn);
    const LocalAdapterHandle adapter(findHbaByWwn(&node, FIND_BY_NODE_NAME));
    ASSERT_TRUE(adapter);
    HBA_ADAPTERATTRIBUTES attributes{};
    ASSERT_EQ(HBA_GetAdapterAttributes(adapter.handle(), &attributes), HBA_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.NodeWWN), node);
    EXPECT_EQ(readSemaphore(wanted->board), 1) << "the port must be released";

    // The table of semaphores is empty, so no port can be acquired. The function must not send commands to a port that
    // it has not acquired. So it cannot find the adapter.
    constexpr HBA_HANDLE NO_HANDLE = 0;
    openSemaphoresOfPorts({});
    EXPECT_EQ(findHbaByWwn(&node, FIND_BY_NODE_NAME), NO_HANDLE);
}

TEST_F(BoardMapTest, PrintsNumberAndNameOfEachPort)
{
    // The function prints the number of ports, and then several lines for each port.
    const int boards = initializeLocalAdapters();
    const sim::Port& first = simulatedAdapters().port(0);
    testing::internal::CaptureStdout();
    EXPECT_EQ(PrintRizBoardTable(), uint32_t(boards));
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_THAT(printed,
                testing::StartsWith("_gBoardNumberMap[" + std::to_string(boards) + "]:\n\t_gBoardNumberMap[0]:\n"));
    char name[64];
    const uint8_t* wwpn = first->wwpn;
    snprintf(name, sizeof name, ".wwpn = %02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x\n", wwpn[0], wwpn[1], wwpn[2], wwpn[3],
             wwpn[4], wwpn[5], wwpn[6], wwpn[7]);
    EXPECT_THAT(printed, testing::HasSubstr(name));
}
