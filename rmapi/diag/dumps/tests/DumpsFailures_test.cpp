// run: simhost --speed 300
#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>
#include <utime.h>

#include <future>

#include "common/locks/Semaphores.h"
#include "rmapi/diag/dumps/DumpFileSet.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/Sweep.h"

namespace {

// The dump directory while it has little room.
struct SmallFileSystem {
    explicit SmallFileSystem(const char* size) { EXPECT_EQ(mount("tmpfs", DUMP_PATH_DEFAULT, "tmpfs", 0, size), 0); }
    ~SmallFileSystem() { EXPECT_EQ(umount(DUMP_PATH_DEFAULT), 0); }
};
const std::string FILLING(1 << 20, 'x');

// Hears of the port's dumps and its heat.
class Client {
public:
    explicit Client(sim::Port& port) : m_port(port)
    {
        for (const uint32_t type : {PORT_EVENT_DUMP, PORT_EVENT_TEMPERATURE, PORT_EVENT_RSCN})
            EXPECT_EQ(m_registrations.add(sim::wwpnOf(port), type), 0u);
    }
    // The texts of all events until now: the driver brings them in their order, an RSCN last.
    std::string hears()
    {
        sim::notifyChange(m_port, sim::Change::Targets, 1);
        std::string texts;
        for (;;) {
            const std::optional<ReceivedEvent> told = waitForEvent(std::chrono::hours(3));
            if (!told || told->type == PORT_EVENT_RSCN)
                return told ? texts : "nothing came";
            texts += told->as().text + std::string("\n");
        }
    }

private:
    sim::Port& m_port;
    Registrations m_registrations;
};

}  // namespace

class DumpFailures : public DumpTest {
protected:
    static void startAfresh()
    {
        store().reset();
        clearDumps();
    }
};

TEST_F(DumpFailures, AnOlderPortEndsOnline)
{
    for (const uint16_t kind : {0xF100, 0xFE05}) {
        const sim::Port& adapter = port(kind);
        sim::testWithEachCallFailing({.prepare = startAfresh,
                                      .operation = [&] { return generateDump(adapter); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_TRUE(isOnline(adapter));
                                              EXPECT_TRUE(AdapterLock(adapter->board));
                                              EXPECT_FALSE(kind == 0xFE05 && sim::fcoeChipOf(adapter).isInMaintenance);
                                              EXPECT_TRUE(outcome.status ||
                                                          readSingleDumpFile(".dmp").ends_with('\x82'));
                                          },
                                      .sampleAbove = 8});
    }
    const sim::Port& adapter = port(0xF100);
    sim::injectFault({.call = "KDL_SetDumpEnv", .skip = 4, .times = 3, .result = -1});
    sim::injectFault({.call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(generateDump(adapter), 12u);
}

TEST_F(DumpFailures, TheDriversDumpLeavesAnOlderPortToItsDriverOrOnline)
{
    for (const uint16_t kind : {0xFE00, 0xF100}) {
        sim::Port& adapter = port(kind);
        const bool isPellix = kind == 0xF100;  // off line from the start, and left to its driver before the information
        sim::testWithEachCallFailing(
            {.prepare =
                 [&] {
                     startAfresh();
                     if (isPellix)
                         sim::setEnvironment(adapter, sim::AdapterState::Offline);
                 },
             .operation = [&] { return generateDriverDump(adapter); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     const bool isLeft = sim::environmentOf(adapter) == sim::AdapterState::WarmStart;
                     EXPECT_TRUE(isOnline(adapter) || (isLeft && (isPellix || outcome.status == 0)));
                     EXPECT_TRUE(AdapterLock(adapter->board));
                     EXPECT_TRUE(readSingleDumpFile(".dmp").ends_with('\x82'));
                 },
             .sampleAbove = 8,
             .filter = [](const sim::Call& call) { return call.command < 0; }});
    }
}

TEST_F(DumpFailures, TheDriversDumpResetsTheChipOnEveryWayOut)
{
    const sim::Port& adapter = port(0xFE05);
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = 1});
    EXPECT_EQ(generateDriverDump(adapter), 1u);
    EXPECT_FALSE(sim::fcoeChipOf(adapter).isInMaintenance);
    EXPECT_EQ(sim::fcoeChipOf(adapter).resets, 1u);
}

TEST_F(DumpFailures, AWaitingDumpIsInAFileOrStillOnTheAdapter)
{
    const sim::Port& adapter = port(0xF400);
    const auto isWhole = [](const std::string& name) {
        return readDumpFile(name).ends_with(std::string("\xD5\xD5\xD5\xD5\x82\0\0\0", 8));
    };
    for (const auto operation : {generateDump, generateDriverDump})
        sim::testWithEachCallFailing({.prepare =
                                          [&] {
                                              startAfresh();
                                              crashFirmware(adapter, 4000);
                                          },
                                      .operation = [&] { return operation(adapter); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_TRUE(std::ranges::any_of(listDumpFiles(".bin"), isWhole) ||
                                                          (outcome.status && hasWaitingDump(adapter)));
                                              EXPECT_TRUE(outcome.status || !hasWaitingDump(adapter));
                                              EXPECT_TRUE(AllPortsLock(wwpnOf(adapter)));
                                          },
                                      .sampleAbove = 4});
}

TEST_F(DumpFailures, WhatKeepsFailingIsTriedOnce)
{
    constexpr int DELETE_OBJECT = 0x1AE;
    const sim::Port& adapter = port(0xF400);
    sim::injectFault({.call = "KDL_SetDumpEnv", .result = KDL_ENV_FIRMWARE_DUMP});
    EXPECT_EQ(generateDump(adapter), 37u);
    EXPECT_EQ(listExtensions(), ".txt");

    crashFirmware(adapter, 4000);
    sim::injectFault({.command = DELETE_OBJECT, .times = 0, .result = 2, .status = 1, .responseStatus = 1});
    for (const auto operation : {generateDump, generateDriverDump}) {
        clearDumps();
        EXPECT_NE(operation(adapter), 0u);
        EXPECT_EQ(listExtensions(), ".bin.txt");
    }
}

TEST_F(DumpFailures, OnAFullFileSystemOneOlderDumpGoesAndNoneIsAnnounced)
{
    for (const uint16_t kind : {0xF400, 0xF100}) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        const bool hasObject = kind == 0xF400;
        sim::Port& adapter = port(kind);
        const std::string id = hasObject ? adapter->serialNumber : formatPortDumpId(wwpnOf(adapter));
        const SmallFileSystem room("size=256k");
        for (time_t i = 0; i < DEFAULT_RETENTION_COUNT; ++i)
            for (const char* extension : {".txt", hasObject ? ".bin" : ".dmp"}) {
                const std::string name = "old_" + id + "_" + std::to_string(i) + extension;
                writeDumpFile(name, "whole");
                const utimbuf times{i, i};
                ASSERT_EQ(utime(getDumpPath(name).c_str(), &times), 0);
            }
        writeDumpFile("others", FILLING);
        Names left = listDumpFiles();
        std::erase_if(left, [&](const std::string& name) { return name.starts_with("old_" + id + "_0."); });
        if (hasObject)
            crashFirmware(adapter, 100'000);

        Client client(adapter);
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(generateDump(adapter), 179u);
            EXPECT_TRUE(isOnline(adapter));
            EXPECT_EQ(generateDriverDump(adapter), 179u);
        }
        for (int i = 0; i < 4; ++i)
            sim::notifyChange(adapter, sim::Change::Dump);
        EXPECT_EQ(client.hears(), "");
        EXPECT_EQ(listDumpFiles(), left);
        EXPECT_TRUE(!hasObject || hasWaitingDump(adapter));

        writeDumpFile("more", FILLING);
        sim::notifyChange(adapter, sim::Change::Temperature, 1);
        EXPECT_EQ(client.hears(), "CRITICAL temperature event\n");
        EXPECT_EQ(listDumpFiles(".txt").size(), DEFAULT_RETENTION_COUNT - 1);
    }
}

TEST_F(DumpFailures, AClientHearsOfADumpThatIsThere)
{
    constexpr int DELETE_OBJECT = 0x1AE;
    const std::string collected =
        std::string("Driver Initiated dump has been collected at ") + DUMP_PATH_DEFAULT + "\n";
    const struct {
        const char* room;
        std::vector<size_t> dumps;
        bool isDeletable;
        std::string told, files;
        bool waits;
    } cases[] = {
        {"size=256k", {4000}, false, collected, ".bin.txt", true},
        {"size=64k", {4000, 100'000}, true, collected, ".bin.txt", true},
        {"size=16k", {15'000}, true, "", ".bin", false},  // the text finds no room, and the adapter has deleted its own
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.room);
        store().reset();
        sim::Port& adapter = port(0xF400);
        const SmallFileSystem room(each.room);
        for (const size_t size : each.dumps)
            crashFirmware(adapter, size);
        if (!each.isDeletable)
            sim::injectFault({.command = DELETE_OBJECT, .times = 0, .result = 2, .status = 1, .responseStatus = 1});
        Client client(adapter);
        sim::notifyChange(adapter, sim::Change::Dump);
        EXPECT_EQ(client.hears(), each.told);
        EXPECT_EQ(listExtensions(), each.files);
        EXPECT_EQ(hasWaitingDump(adapter), each.waits);
        sim::removeAllFaults();
    }
}

TEST_F(DumpFailures, NobodyHearsOfADumpOnceAnEndHasBegun)
{
    sim::Port& adapter = port(0xF400);
    crashFirmware(adapter, 4000);
    Client client(adapter);
    UncutWork::forbidNewWork();
    sim::notifyChange(adapter, sim::Change::Dump);
    EXPECT_EQ(client.hears(), "");
    EXPECT_EQ(listExtensions(), ".bin.txt");
    UncutWork::allowNewWork();
}

TEST_F(DumpFailures, AnImageIsNotKeptBesideABrokenText)
{
    DumpFileSet set(0xF400);
    ASSERT_EQ(set.create("S1", false), 0u);
    const Descriptor full(open("/dev/full", O_WRONLY));
    ASSERT_GE(dup2(full.get(), fileno(set.text)), 0);
    EXPECT_EQ(Dump_WritePureStringToTxtFileNoLegend(set.text, "information"), 179u);
    fputs("image", set.image);
    EXPECT_EQ(set.saveImage(), 179u);
    EXPECT_EQ(set.finish(), 179u);
    EXPECT_EQ(listExtensions(), "");
}

TEST_F(DumpFailures, ABusyAdapterIsLeftAlone)
{
    const sim::Port& adapter = port(0xFE00);
    const AdapterLock held(adapter->board);
    EXPECT_EQ(generateDump(adapter), 64u);
    EXPECT_EQ(listExtensions(), "");
    EXPECT_EQ(generateDriverDump(adapter), 64u);
    EXPECT_EQ(readSingleDumpFile(".dmp"), std::string("\x80\0\0\0\x82", 5));
    EXPECT_EQ(sim::callCount(adapter->board, "KDL_SetDumpEnv"), 0u);
}

TEST_F(DumpFailures, TheInformationWaitsForAnotherDump)
{
    constexpr char INFORMATION[] = "HBA_GetAdapterAttributes";
    const sim::Port& adapter = port(0xFE00);
    sim::HeldCall first({.call = INFORMATION});
    std::future<RM_STATUS> dumped = std::async(std::launch::async, [&] { return generateDriverDump(adapter); });
    first.waitUntilMade();
    std::optional<AdapterLock> other(adapter->board);
    sim::HeldCall second({.call = INFORMATION});
    first.release();
    second.waitUntilMade();
    other.reset();
    second.release();
    EXPECT_EQ(dumped.get(), 0u);
}
