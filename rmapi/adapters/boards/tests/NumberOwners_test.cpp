// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/adapters/boards/NumberOwners.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <utility>

#include "common/locks/Semaphores.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/testing/AdapterChanges.h"
#include "simulation/testing/LocalAdapters.h"

// The driver numbers all ports again when it is loaded. These tests check whether the library, which keeps running,
// still finds the right port.
class NumberOwners : public StartedAdapterTest {
protected:
    // Loads the driver again. Returns true if the library then finds port1 by its original name, under its original
    // number.
    bool isPort1FoundAfterDriverReload() const
    {
        sim::reloadDriver();
        return RizGetBoardNumber(&nameOfPort1) == boardOfPort1;
    }

    sim::Port &port1 = port(DIREZOV_G6), &port2 = port(DIREZOV_G5);
    const HBA_NAME nameOfPort1 = wwpnOf(port1);  // the original name and number of port1
    const int boardOfPort1 = port1->board;
};

TEST_F(NumberOwners, DoesNotFindPortIfAnotherPortHasItsNumber)
{
    // port1 and sameAdapter belong to one adapter, because they have the same serial number. AllPortsLock acquires all
    // ports of an adapter. It fails if the given port is not found, but not if another one is not found.
    sim::Port& sameAdapter = port(PELLIX);
    copyText(sameAdapter->serialNumber, port1->serialNumber);

    // When the library starts, the driver does not list the last port of the host yet. So the board map does not
    // contain this port.
    const int portCount = int(RizGetDovoveBoardCount());
    sim::Port& addedLater = *simulatedAdapters().findPortByBoard(portCount - 1);
    sim::injectFault({.call = "InitDiagEnv", .result = portCount - 1});  // returns the number of ports
    initializeLocalAdapters();

    // While another port has the number of port1, port1 must not be found. Otherwise commands for port1 would reach the
    // other port.
    for (sim::Port* otherPort : {&port2, &addedLater}) {
        const auto exchangeNumbers = [&] { std::swap(port1->board, (*otherPort)->board); };
        exchangeNumbers();
        EXPECT_FALSE(isPort1FoundAfterDriverReload());
        EXPECT_EQ(AdapterLock(boardOfPort1).status(), RM_STATUS_ERROR_INVALID_HANDLE)
            << "callers that have looked up the number before must not get the other port";
        EXPECT_FALSE(AllPortsLock(nameOfPort1)) << "port1 is not found";
        EXPECT_TRUE(AllPortsLock(wwpnOf(sameAdapter)))
            << "the other port of the adapter must remain usable, although port1 is not found";

        exchangeNumbers();  // port1 has its own number again
        EXPECT_TRUE(isPort1FoundAfterDriverReload());
        EXPECT_TRUE(AdapterLock(boardOfPort1));
    }
}

TEST_F(NumberOwners, DoesNotConfusePortWithVirtualPortOfSameName)
{
    // port1 is no longer in use, and a virtual machine has taken over its WWPN. So sysfs contains this name twice.
    sim::VirtualPort virtualPort{};
    std::ranges::copy(port1->wwpn, virtualPort.wwpn);
    {
        const std::lock_guard lock(port2);
        ASSERT_TRUE(sim::addVirtualPort(port2, virtualPort));
    }
    initializeLocalAdapters();
    EXPECT_EQ(RizGetBoardNumber(&nameOfPort1), boardOfPort1);

    // The library must still notice that port2 now has the number of port1.
    std::swap(port1->board, port2->board);
    EXPECT_FALSE(isPort1FoundAfterDriverReload());
}

TEST_F(NumberOwners, FindsRenamedPortByItsOriginalName)
{
    // The board map still contains the original name of the port, so the library must find the port by this name. The
    // second new name is also the name of port2.
    const uint64_t nameOfPort2 = loadBe<uint64_t>(port2->wwpn);
    for (const uint64_t newName : {uint64_t{1}, nameOfPort2, uint64_t{3}}) {
        SCOPED_TRACE(testing::Message() << "new name " << std::hex << newName);
        changeWwpnInFlash(port1, newName);
        EXPECT_TRUE(isPort1FoundAfterDriverReload());
        EXPECT_EQ(loadBe<uint64_t>(port1->wwpn), newName);
    }

    // After the adapter was removed and inserted again, only its original name identifies it.
    constexpr uint64_t ANOTHER_NEW_NAME = 4;
    replugAdapter(port1);
    changeWwpnInFlash(port1, ANOTHER_NEW_NAME);
    EXPECT_FALSE(isPort1FoundAfterDriverReload()) << "this could be another adapter in the same slot";
    changeWwpnInFlash(port1, loadBe<uint64_t>(nameOfPort1.wwn));
    EXPECT_TRUE(isPort1FoundAfterDriverReload());
}

TEST_F(NumberOwners, KeepsLastResultWhileDriverDoesNotReply)
{
    // The driver does not reply, so the last result remains valid: the port is found. The driver needs half a second to
    // report a failure. So after the first failure, the library must pause for some seconds before it calls the driver
    // again. AdapterLock also looks for the port.
    const int fault = sim::injectFault({.board = boardOfPort1,
                                        .call = "KDL_GetDrvInfo",
                                        .times = sim::ALL_CALLS,
                                        .result = KDL_FAILED,
                                        .delayMs = 500});
    EXPECT_TRUE(isPort1FoundAfterDriverReload());
    sim::resetCallCounts();
    EXPECT_TRUE(AdapterLock(boardOfPort1));
    EXPECT_EQ(sim::callCount(boardOfPort1), 0u);
    sim::removeFault(fault);

    // The driver replies again, and the library finds out that the number now belongs to another port. This result also
    // remains valid while the driver does not reply.
    std::swap(port1->board, port2->board);
    EXPECT_FALSE(isPort1FoundAfterDriverReload());
    sim::injectFault({.board = boardOfPort1, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_FALSE(isPort1FoundAfterDriverReload());
}

TEST_F(NumberOwners, FindsPortWhileSysfsHasNoPorts)
{
    // The sysfs of the simulated host does not list any ports. So the library cannot notice that two ports have
    // exchanged their numbers, and still finds port1 under its old number.
    const char *ports = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(ports, hidden);
    initializeLocalAdapters();
    std::swap(port1->board, port2->board);
    EXPECT_TRUE(isPort1FoundAfterDriverReload());

    // The ports have their original numbers, and sysfs shows them again.
    std::swap(port1->board, port2->board);
    std::filesystem::rename(hidden, ports);
    EXPECT_TRUE(isPort1FoundAfterDriverReload());

    // Now the library must notice that the ports have exchanged their numbers.
    std::swap(port1->board, port2->board);
    EXPECT_FALSE(isPort1FoundAfterDriverReload());
}

TEST_F(NumberOwners, FindsPortsWithExchangedNamesWhenSysfsIsUpToDate)
{
    // The two ports exchange their names. The board map still contains the original names, so the library must find
    // port1 by nameOfPort1.
    const HBA_NAME nameOfPort2 = wwpnOf(port2);
    const auto writeSysfsName = [](const sim::Port& port, const HBA_NAME& newName) {
        std::ofstream("/sys/class/fc_host/host" + std::to_string(port->scsiHost) + "/port_name")
            << "0x" << std::hex << loadBe<uint64_t>(newName.wwn) << '\n';
    };
    changeWwpnInFlash(port1, loadBe<uint64_t>(nameOfPort2.wwn));
    changeWwpnInFlash(port2, loadBe<uint64_t>(nameOfPort1.wwn));
    sim::reloadDriver();

    // While sysfs still contains the original names, the ports may also have exchanged their board numbers. To be safe,
    // the library must not find port1.
    writeSysfsName(port1, nameOfPort1);
    writeSysfsName(port2, nameOfPort2);
    EXPECT_EQ(RizGetBoardNumber(&nameOfPort1), -1);

    // Now sysfs shows that only the names were exchanged. After a failed search, the library waits before it searches
    // again. If it never finds port1, the test ends at its time limit.
    writeSysfsName(port1, nameOfPort2);
    writeSysfsName(port2, nameOfPort1);
    while (RizGetBoardNumber(&nameOfPort1) != boardOfPort1)
        std::this_thread::yield();
}

TEST_F(NumberOwners, FindsOtherPortsWhileOnePortDoesNotReply)
{
    // A thread looks up port1, and has to wait until the driver replies.
    const HBA_NAME nameOfPort2 = wwpnOf(port2);
    sim::reloadDriver();
    sim::HeldCall heldCall({.board = boardOfPort1, .call = "KDL_GetDrvInfo"});
    std::thread waitingThread([&] { EXPECT_EQ(RizGetBoardNumber(&nameOfPort1), boardOfPort1); });
    heldCall.waitUntilCallIsMade();

    // While this thread is waiting, port2 can be found at once.
    EXPECT_EQ(RizGetBoardNumber(&nameOfPort2), port2->board);

    heldCall.release();
    waitingThread.join();
}
