// run: simhost --speed 20
#include "rmapi/fabric/Fabric.h"

#include <gmock/gmock.h>

#include <string>
#include <thread>
#include <vector>

#include "MakerIds.h"
#include "common/locks/Semaphores.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

using FabricTest = StartedAdapterTest;

static constexpr HBA_NAME NODE = {{0x20, 0, 0xAA, 0xBB, 0xCC, 1, 2, 3}};

static void answerWithName(ByteWriter& answer, std::string_view name)
{
    answer.u8(uint8_t(name.size()));
    answer.bytes(name.data(), name.size());
}

// Of those that the driver library knows.
static sim::Port& firstOfHbaApi()
{
    sim::Store& store = *sim::Store::get();
    int index = 0;
    while ((*store.findPortByHbaIndex(index))->board < 0)
        ++index;
    return *store.findPortByHbaIndex(index);
}

// ---- Names of nodes

// The first test, since a machine that stalls can make an adapter of another one slow.
TEST_F(FabricTest, AnAdapterThatTakesLongToRefuseComesLastForAWhile)
{
    const int first = firstOfHbaApi()->board;
    int asked = -1;
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port& port, ByteReader&, ByteWriter& answer) {
        asked = port->board;
        answerWithName(answer, "a node");
        return sim::CtReject{};
    });
    const auto ask = [&] {
        char name[256];
        EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), 0);
        return asked;
    };
    sim::injectFault({.board = first, .times = 0, .delayMs = 5000});
    const int second = ask();
    EXPECT_NE(second, first);
    sim::resetCallCounts();
    EXPECT_EQ(ask(), second);
    EXPECT_EQ(sim::callCount(first), 0u) << "nobody waits for it again";

    sim::removeAllFaults();
    HBA_FreeLibrary();  // as any part of the program may
    HBA_LoadLibrary();
    EXPECT_EQ(ask(), second);
    std::this_thread::sleep_for(std::chrono::seconds(60));
    sim::resetCallCounts();
    EXPECT_EQ(ask(), first) << "another fabric may have another name for the node";
    EXPECT_EQ(sim::callCount(second), 0u) << "nobody waits for who is not needed";

    sim::injectFault({.board = first, .delayMs = 5000});  // once
    EXPECT_EQ(ask(), second);
    sim::injectFault({.board = second, .times = 0, .delayMs = 3000});
    const int third = ask();
    EXPECT_NE(third, second);
    sim::resetCallCounts();
    EXPECT_EQ(ask(), third);
    EXPECT_EQ(sim::callCount(second), 0u) << "nobody waits for the busy adapter again";
}

TEST_F(FabricTest, RequestsWaitForASlowAdapterAfterTheHbaApiIsReloaded)
{
    const int slow = port(0xE300)->board;
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port& port, ByteReader&, ByteWriter& answer) {
        answerWithName(answer, "a node");
        return sim::CtReject{port->board == slow ? uint8_t(0) : sim::CT_UNABLE_TO_PERFORM};
    });
    sim::injectFault({.board = slow, .call = "HBA_GetAdapterName", .delayMs = 10'000, .takesEffect = true});
    HBA_FreeLibrary();
    HBA_LoadLibrary();
    std::thread counting(GetNumberOfHbaAdapters);
    while (sim::callCount(slow, "HBA_GetAdapterName") == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), 0);
    counting.join();
}

TEST_F(FabricTest, AnotherPortIsAskedAfterAReject)
{
    std::vector<int> boards;
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139,
                               [&](sim::Port& port, ByteReader& request, ByteWriter& answer) {
                                   EXPECT_EQ(request.raw<HBA_NAME>(), NODE);
                                   boards.push_back(port->board);
                                   if (boards.size() < 3)
                                       return sim::CtReject{sim::CT_UNABLE_TO_PERFORM};
                                   answerWithName(answer, std::string(255, 'x'));
                                   return sim::CtReject{};
                               });
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), 0);
    EXPECT_EQ(std::string(name), std::string(255, 'x'));
    ASSERT_EQ(boards.size(), 3u);
    EXPECT_NE(boards[0], boards[1]);
    EXPECT_NE(boards[1], boards[2]);
}

TEST_F(FabricTest, NodesWithoutAName)
{
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_ERROR_LINK_UNAVAILABLE);  // all ports were refused
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port&, ByteReader&, ByteWriter& answer) {
        answerWithName(answer, "");
        return sim::CtReject{};
    });
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_ERROR);
}

TEST_F(FabricTest, NodesOfTheMaker)
{
    constexpr uint32_t IDS[] = MAKER_COMPANY_IDS;
    for (uint64_t id : IDS) {
        for (uint64_t form : {0x1000ull, 0x2FFFull}) {
            HBA_NAME node;
            storeBe<uint64_t>(node.wwn, form << 48 | id << 24 | 0x123456);
            EXPECT_EQ(IsDovoveNodeName({}, node), 0) << std::hex << id;
        }
    }
    HBA_NAME registered;
    storeBe<uint64_t>(registered.wwn, 5ull << 60 | uint64_t(MAKER_COMPANY_ID) << 36 | 0x123456789);
    EXPECT_EQ(IsDovoveNodeName({}, registered), 0);
    EXPECT_EQ(sim::callCount(-1, "HBA_SendCTPassThru"), 0u);  // the names told it

    storeBe<uint64_t>(registered.wwn, 5ull << 60 | uint64_t(MAKER_COMPANY_ID + 1) << 36 | 0x123456789);
    EXPECT_EQ(IsDovoveNodeName({}, registered), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    std::string symbolicName = "a dOvOvE adapter";
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port&, ByteReader&, ByteWriter& answer) {
        answerWithName(answer, symbolicName);
        return sim::CtReject{};
    });
    EXPECT_EQ(IsDovoveNodeName({}, NODE), 0);
    symbolicName = "another adapter";
    EXPECT_EQ(IsDovoveNodeName({}, NODE), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

// ---- Ports

TEST_F(FabricTest, ThePortIsFoundByItsNames)
{
    sim::Port& port = this->port(0xE300);
    _RM_PRIORITY_LEVEL_LIST list{};
    EXPECT_EQ(GetFabricObject(wwpnOf(port), &list), 0);
    EXPECT_EQ(GetFabricObject(loadLe<HBA_NAME>(port->wwnn), &list), 0);
    EXPECT_EQ(sim::callCount(port->board, "SendCTPassThru"), 2u);

    EXPECT_EQ(GetFabricObject(NODE, &list), RM_STATUS_ERROR_INVALID_HANDLE);
    sim::setLink(port, sim::LinkState::Down);
    EXPECT_EQ(GetFabricObject(loadLe<HBA_NAME>(port->wwnn), &list), RM_STATUS_ERROR_LINK_DOWN);
}

TEST_F(FabricTest, StaleAttributesAreReadOnceMore)
{
    sim::Port& port = this->port(0xE300);
    for (const char* call : {"HBA_GetAdapterAttributes", "HBA_GetAdapterPortAttributes"}) {
        SCOPED_TRACE(call);
        sim::resetCallCounts();
        sim::injectFault({.board = port->board, .call = call, .result = HBA_STATUS_ERROR_STALE_DATA});
        _RM_PRIORITY_LEVEL_LIST list{};
        EXPECT_EQ(GetFabricObject(wwpnOf(port), &list), 0);
        EXPECT_EQ(sim::callCount(port->board, "HBA_RefreshInformation"), 1u);
        EXPECT_EQ(sim::callCount(port->board, call), 2u);
    }
}

TEST_F(FabricTest, BusyAdaptersArePassedOver)
{
    sim::Port& first = firstOfHbaApi();
    const AdapterLock lock(first->board);
    ASSERT_TRUE(lock);
    _RM_PRIORITY_LEVEL_LIST list{};
    EXPECT_EQ(GetFabricObject(wwpnOf(first), &list), RM_STATUS_ERROR_HBA_BUSY);

    char name[256];
    HBA_NAME storage;
    {
        std::lock_guard guard(first);
        storage = loadLe<HBA_NAME>(sim::targets(first)[0].wwnn);
    }
    EXPECT_EQ(GetSymbolicNodeName({}, storage, name), 0);
    EXPECT_STREQ(name, "Storage port 0");
    EXPECT_EQ(sim::callCount(first->board, "HBA_SendCTPassThru"), 0u);
}

// ---- Priority levels

TEST_F(FabricTest, PriorityLevels)
{
    constexpr uint32_t HEAD[] = {1 << 16 | 12, 0, 0};
    constexpr uint32_t SUPPORTED = 2 << 16 | 8, LEVEL = 3 << 16 | 8;
    constexpr uint32_t YES = 1 << 24, NO = 0;
    const struct {
        const char* what;
        std::vector<uint32_t> reply;  // entry count and entries
        int status;
        std::vector<uint16_t> levels;
    } cases[] = {
        {"two", {4, HEAD[0], 0, 0, SUPPORTED, YES, LEVEL, 5 << 16, LEVEL, 0x1234FFFF}, 0, {5, 0x1234}},
        {"more than there is room for",
         {5, SUPPORTED, YES, LEVEL, 1 << 16, LEVEL, 2 << 16, LEVEL, 3 << 16, LEVEL, 4 << 16},
         0,
         {1, 2, 3}},
        {"not supported", {3, SUPPORTED, NO, LEVEL, 1 << 16}, 0, {}},
        {"taken back", {4, SUPPORTED, YES, LEVEL, 1 << 16, SUPPORTED, NO, LEVEL, 1 << 16}, 0, {}},
        {"before it is known whether they count", {2, LEVEL, 1 << 16, SUPPORTED, YES}, 0, {}},
        {"none", {0}, 0, {}},
        {"a count above the reply", {0xFFFFFFFF, SUPPORTED, YES, LEVEL, 1 << 16}, 1, {1}},
        {"an entry that is cut", {2, SUPPORTED, YES, LEVEL}, 1, {}},
        {"no count", {}, 1, {}},
        {"an unknown tag", {1, 4 << 16 | 8, 0}, 1, {}},
        {"a wrong length", {1, 2 << 16 | 12, YES, 0}, 1, {}},
        {"a broken length", {1, 2 << 16 | 7, YES}, 1, {}},
        {"a length without a value", {1, 3 << 16}, 1, {}},
    };
    for (const auto& [what, reply, status, levels] : cases) {
        SCOPED_TRACE(what);
        const auto answerWith = [&reply = reply](sim::Port&, ByteReader&, ByteWriter& answer) {
            for (uint32_t word : reply)
                answer.u32be(word);
            return sim::CtReject{};
        };
        const sim::CtHandler objects(sim::CT_FABRIC_OBJECTS, 0x103, answerWith);
        _RM_PRIORITY_LEVEL_LIST list{.levelCount = 7};
        EXPECT_EQ(GetFabricObject(wwpnOf(port(0xE300)), &list), status);
        EXPECT_THAT(std::vector(list.levels, list.levels + std::min(list.levelCount, 3u)), ElementsAreArray(levels));
    }
}

TEST_F(FabricTest, SwitchesWithoutPriorityLevels)
{
    for (const auto& [reason, status] : {std::pair{0x0B, 376}, {0x09, 1}}) {
        const auto refuse = [reason = reason](sim::Port&, ByteReader&, ByteWriter&) {
            return sim::CtReject{uint8_t(reason)};
        };
        const sim::CtHandler objects(sim::CT_FABRIC_OBJECTS, 0x103, refuse);
        _RM_PRIORITY_LEVEL_LIST list{.levelCount = 7};
        EXPECT_EQ(GetFabricObject(wwpnOf(port(0xE300)), &list), status);
        EXPECT_EQ(list.levelCount, 0u);
    }
}

// ---- Routes

class TraceRouteTest : public StartedAdapterTest {
protected:
    TraceRouteTest() : m_port(port(0xE300))
    {
        std::lock_guard guard(m_port);
        m_destination = loadLe<HBA_NAME>(sim::targets(m_port)[0].wwpn);
    }

    int traceRoute() { return FCTraceRoute(wwpnOf(m_port), m_destination, 0x01020304, &m_results); }

    // Lets the fabric answer with a status and a number of hops of which only some are in the reply.
    static sim::CtFunction answerWith(uint32_t status, uint32_t hops, uint32_t sentHops)
    {
        return [=](sim::Port&, ByteReader&, ByteWriter& answer) {
            answer.zeros(24);
            answer.u32be(status);
            answer.u32be(hops);
            for (uint32_t entry = 0; entry < 3 * sentHops; ++entry) {
                answer.u64be(0x2000000000000000 + entry);
                answer.u32be(entry);
            }
            return sim::CtReject{};
        };
    }

    sim::Port& m_port;
    HBA_NAME m_destination;
    _RM_DiagResultsFTR m_results{};
};

TEST_F(TraceRouteTest, HopsAreTakenInOrder)
{
    m_port.changeSetting("fabric.hops", "2");
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_DONE);
    ASSERT_EQ(m_results.HopCount, 2u);
    EXPECT_THAT(m_results.hops[1].entries[2].port.wwn, ElementsAre(0x20, 0, 0xA5, 0xA5, 0, 0, 1, 2));
    EXPECT_EQ(m_results.hops[1].entries[2].value, 0x102u);

    m_port.changeSetting("fabric.hops", "25");
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_INCOMPLETE);
    EXPECT_EQ(m_results.HopCount, 20u);
    EXPECT_EQ(m_results.hops[19].entries[0].value, 0x1300u);
}

TEST_F(TraceRouteTest, RequestOnTheWire)
{
    std::vector<uint8_t> sent;
    const auto record = [&](sim::Port&, ByteReader& request, ByteWriter&) {
        const size_t size = request.remaining();
        const uint8_t* from = request.take(size);
        sent.assign(from, from + size);
        return sim::CtReject{sim::CT_UNABLE_TO_PERFORM};
    };
    const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, record);
    m_destination = {{0x50, 1, 2, 3, 4, 5, 6, 7}};
    traceRoute();
    std::vector<uint8_t> expected = {0, 0, 0, 1, 0, 2, 0, 8};
    expected.insert(expected.end(), m_port->wwpn, m_port->wwpn + 8);
    expected.insert(expected.end(), {0, 2, 0, 8, 0x50, 1, 2, 3, 4, 5, 6, 7, 1, 2, 3, 4});
    expected.insert(expected.end(), 16, 0);
    expected.insert(expected.end(), {0, 0, 0, 20});
    EXPECT_THAT(sent, ElementsAreArray(expected));
}

TEST_F(TraceRouteTest, MoreHopsAnnouncedThanSent)
{
    const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, answerWith(0, 0xFFFFFFFF, 3));
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_INCOMPLETE);
    EXPECT_EQ(m_results.HopCount, 3u);
}

TEST_F(TraceRouteTest, ReasonsToFail)
{
    const int ofStatus[] = {33, 34, 35, 36, 36, 37, 38, 27, 39, 39, 27};
    for (uint32_t status = 1; status <= std::size(ofStatus); ++status) {
        const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, answerWith(status, 1, 1));
        EXPECT_EQ(traceRoute(), ofStatus[status - 1]) << status;
    }
    const struct {
        sim::CtReject reject;
        int result;
    } rejects[] = {{{0x0B}, 33}, {{0x09}, 40}, {{0x09, 0xF4}, 41}, {{0x03}, 1}};
    for (const auto& [reject, result] : rejects) {
        const auto refuse = [reject = reject](sim::Port&, ByteReader&, ByteWriter&) { return reject; };
        const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, refuse);
        EXPECT_EQ(traceRoute(), result);
    }
    EXPECT_EQ(FCTraceRoute(NODE, m_destination, 0, &m_results), 31);
    {
        const AdapterLock lock(m_port->board);
        EXPECT_EQ(traceRoute(), 28);
    }
    sim::setLink(m_port, sim::LinkState::Down);
    EXPECT_EQ(traceRoute(), 27);
    _gBoardNumberMap[m_port->board].hbaapi_boardNumber = -1;
    EXPECT_EQ(traceRoute(), 32);
}
