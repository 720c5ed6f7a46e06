// run: simhost
// run: threads
#include "rmapi/adapters/boards/NumberOwners.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <utility>

#include "common/locks/Semaphores.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/AdapterChanges.h"
#include "simulation/testing/LocalAdapters.h"

class NumberOwners : public StartedAdapterTest {
protected:
    // Loads the driver again. Returns true if the port is then found by its original name and has its original number.
    bool isFoundAfterDriverReload() const
    {
        sim::reloadDriver();
        return RizGetBoardNumber(&name) == board;
    }

    sim::Port &port1 = port(0xE300), &port2 = port(0xE200);
    const HBA_NAME name = wwpnOf(port1);  // the original name and number of port1
    const int board = port1->board;
};

TEST_F(NumberOwners, DoesNotFindPortIfAnotherPortHasItsNumber)
{
    // Two ports have the same serial number, so they belong to one adapter. The last port of the host is not in the
    // board map yet, because it is added later.
    sim::Port& sameAdapter = port(0xF100);
    copyText(sameAdapter->serialNumber, port1->serialNumber);
    const int lastBoard = int(RizGetDovoveBoardCount()) - 1;
    sim::Port& addedLater = *store().findPortByBoard(lastBoard);
    sim::injectFault({.call = "InitDiagEnv", .result = lastBoard});
    startLocalAdapters();

    for (sim::Port* otherPort : {&port2, &addedLater}) {
        std::swap(port1->board, (*otherPort)->board);
        EXPECT_FALSE(isFoundAfterDriverReload());
        EXPECT_EQ(AdapterLock(board).status(), RM_STATUS_ERROR_INVALID_HANDLE)
            << "callers that have looked up the number before must not get the other port";
        EXPECT_FALSE(AllPortsLock(name));
        EXPECT_TRUE(AllPortsLock(wwpnOf(sameAdapter))) << "the other port of the adapter must remain usable";

        std::swap(port1->board, (*otherPort)->board);
        EXPECT_TRUE(isFoundAfterDriverReload());
        EXPECT_TRUE(AdapterLock(board));
    }
}

TEST_F(NumberOwners, FindsRenamedPortByItsOriginalName)
{
    // One of the new names has belonged to another port.
    const uint64_t nameOfPort2 = loadBe<uint64_t>(port2->wwpn);
    for (const uint64_t newName : {uint64_t{1}, nameOfPort2, uint64_t{3}}) {
        renamePort(port1, newName);
        EXPECT_TRUE(isFoundAfterDriverReload()) << newName;
        EXPECT_EQ(loadBe<uint64_t>(port1->wwpn), newName);
    }

    // After the adapter was removed and inserted again, only its original name identifies it.
    replugAdapter(port1);
    renamePort(port1, 4);
    EXPECT_FALSE(isFoundAfterDriverReload()) << "this could be another adapter in the same slot";
    renamePort(port1, loadBe<uint64_t>(name.wwn));
    EXPECT_TRUE(isFoundAfterDriverReload());
}

TEST_F(NumberOwners, KeepsLastResultWhileDriverDoesNotReply)
{
    // After a check without a reply, the next call does not wait for the driver again.
    const int fault =
        sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED, .delayMs = 500});
    EXPECT_TRUE(isFoundAfterDriverReload());
    sim::resetCallCounts();
    EXPECT_TRUE(AdapterLock(board));
    EXPECT_EQ(sim::callCount(board), 0u);
    sim::removeFault(fault);

    // The number now belongs to another port. This result, too, remains valid without a reply.
    std::swap(port1->board, port2->board);
    EXPECT_FALSE(isFoundAfterDriverReload());
    sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    EXPECT_FALSE(isFoundAfterDriverReload());
}

TEST_F(NumberOwners, FindsPortWhileSysfsHasNoPorts)
{
    const char *ports = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(ports, hidden);
    startLocalAdapters();
    std::swap(port1->board, port2->board);
    EXPECT_TRUE(isFoundAfterDriverReload()) << "without sysfs, the exchange of the numbers cannot be noticed";

    std::swap(port1->board, port2->board);
    std::filesystem::rename(hidden, ports);
    EXPECT_TRUE(isFoundAfterDriverReload());
    std::swap(port1->board, port2->board);
    EXPECT_FALSE(isFoundAfterDriverReload()) << "with sysfs, the exchange must be noticed";
}

TEST_F(NumberOwners, FindsPortsWithExchangedNamesWhenSysfsIsUpToDate)
{
    const HBA_NAME nameOfPort2 = wwpnOf(port2);
    const auto writeSysfsName = [](const sim::Port& port, const HBA_NAME& name) {
        std::ofstream("/sys/class/fc_host/host" + std::to_string(port->scsiHost) + "/port_name")
            << "0x" << std::hex << loadBe<uint64_t>(name.wwn) << '\n';
    };
    renamePort(port1, loadBe<uint64_t>(nameOfPort2.wwn));
    renamePort(port2, loadBe<uint64_t>(name.wwn));
    sim::reloadDriver();

    // With the old names in sysfs, it seems that the ports have exchanged their numbers, and not their names.
    writeSysfsName(port1, name);
    writeSysfsName(port2, nameOfPort2);
    EXPECT_EQ(RizGetBoardNumber(&name), -1);

    // The test ends when the port is found.
    writeSysfsName(port1, nameOfPort2);
    writeSysfsName(port2, name);
    while (RizGetBoardNumber(&name) != board)
        std::this_thread::yield();
}

TEST_F(NumberOwners, FindsOtherPortsWhileOnePortDoesNotReply)
{
    const HBA_NAME nameOfPort2 = wwpnOf(port2);
    sim::reloadDriver();
    sim::HeldCall heldCall({.board = board, .call = "KDL_GetDrvInfo"});
    std::thread waitingThread([&] { EXPECT_EQ(RizGetBoardNumber(&name), board); });
    heldCall.waitUntilMade();

    EXPECT_EQ(RizGetBoardNumber(&nameOfPort2), port2->board);

    heldCall.release();
    waitingThread.join();
}
