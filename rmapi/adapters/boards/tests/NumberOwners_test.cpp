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
    // After the driver was loaded anew.
    bool findsOwn() const
    {
        sim::reloadDriver();
        return RizGetBoardNumber(&name) == board;
    }

    sim::Port &own = port(0xE300), &other = port(0xE200);
    const HBA_NAME name = wwpnOf(own);
    const int board = own->board;
};

// As it would be another port by now that is read and written.
TEST_F(NumberOwners, APortIsNotFoundWhenAnotherHasItsNumber)
{
    sim::Port& twin = port(0xF100);
    copyText(twin->serialNumber, own->serialNumber);
    const int last = int(RizGetDovoveBoardCount()) - 1;
    sim::Port& added = *store().findPortByBoard(last);
    sim::injectFault({.call = "InitDiagEnv", .result = last});  // it comes later
    startLocalAdapters();
    for (sim::Port* next : {&other, &added}) {
        std::swap(own->board, (*next)->board);
        EXPECT_FALSE(findsOwn());
        EXPECT_EQ(AdapterLock(board).status(), 3u) << "who had to wait for the port has found it before";
        EXPECT_FALSE(AllPortsLock(name));
        EXPECT_TRUE(AllPortsLock(wwpnOf(twin))) << "the adapter's other port can be used without it";
        std::swap(own->board, (*next)->board);
        EXPECT_TRUE(findsOwn());
        EXPECT_TRUE(AdapterLock(board));
    }
}

TEST_F(NumberOwners, ARenamedPortIsFoundByItsFormerName)
{
    const uint64_t others = loadBe<uint64_t>(other->wwpn);
    for (const uint64_t next : {uint64_t{1}, others, uint64_t{3}}) {
        renamePort(own, next);
        EXPECT_TRUE(findsOwn()) << next;
        EXPECT_EQ(loadBe<uint64_t>(own->wwpn), next);
    }
    replugAdapter(own);
    renamePort(own, 4);
    EXPECT_FALSE(findsOwn()) << "another adapter in its slot";
    renamePort(own, loadBe<uint64_t>(name.wwn));
    EXPECT_TRUE(findsOwn());
}

TEST_F(NumberOwners, WhatIsNotKnownYetIsAskedAgain)
{
    // A driver that is silent is not asked by each call, but after the next event.
    const int silence =
        sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED, .delayMs = 500});
    EXPECT_TRUE(findsOwn());
    sim::resetCallCounts();
    EXPECT_TRUE(AdapterLock(board));
    EXPECT_EQ(sim::callCount(board), 0u);
    sim::removeFault(silence);
    std::swap(own->board, other->board);
    EXPECT_FALSE(findsOwn());
    sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    EXPECT_FALSE(findsOwn()) << "less knowledge changes nothing";
}

TEST_F(NumberOwners, WithoutTheKernelNobodyIsRefused)
{
    const char *shown = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(shown, hidden);
    startLocalAdapters();
    std::swap(own->board, other->board);
    EXPECT_TRUE(findsOwn());
    std::swap(own->board, other->board);
    std::filesystem::rename(hidden, shown);
    EXPECT_TRUE(findsOwn());
    std::swap(own->board, other->board);
    EXPECT_FALSE(findsOwn()) << "it tells by now";
}

// Until then it looks as if they had exchanged their numbers.
TEST_F(NumberOwners, PortsThatExchangeTheirNamesAreFoundOnceTheKernelShowsIt)
{
    const HBA_NAME others = wwpnOf(other);
    const auto show = [](const sim::Port& port, const HBA_NAME& shown) {
        std::ofstream("/sys/class/fc_host/host" + std::to_string(port->scsiHost) + "/port_name")
            << "0x" << std::hex << loadBe<uint64_t>(shown.wwn) << '\n';
    };
    renamePort(own, loadBe<uint64_t>(others.wwn));
    renamePort(other, loadBe<uint64_t>(name.wwn));
    sim::reloadDriver();
    show(own, name);
    show(other, others);
    EXPECT_EQ(RizGetBoardNumber(&name), -1);
    show(own, others);
    show(other, name);
    while (RizGetBoardNumber(&name) != board)
        std::this_thread::yield();
}

TEST_F(NumberOwners, ASilentPortHoldsNoOtherUp)
{
    const HBA_NAME others = wwpnOf(other);
    sim::reloadDriver();
    sim::HeldCall question({.board = board, .call = "KDL_GetDrvInfo"});
    std::thread caller([&] { EXPECT_EQ(RizGetBoardNumber(&name), board); });
    question.waitUntilMade();
    EXPECT_EQ(RizGetBoardNumber(&others), other->board);
    question.release();
    caller.join();
}
