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

static void writeName(ByteWriter& answer, std::string_view name)
{
    answer.u8(uint8_t(name.size()));
    answer.bytes(name.data(), name.size());
}

// The first adapter of the HBA API that the driver library also contains.
static sim::Port& findFirstAdapter()
{
    sim::Store& store = *sim::Store::get();
    int index = 0;
    while ((*store.findPortByHbaIndex(index))->board < 0)
        ++index;
    return *store.findPortByHbaIndex(index);
}

// ---- Names of nodes

// This must be the first test. On a slow machine, another test may make an adapter look slow, and this would change the
// order.
TEST_F(FabricTest, TriesSlowAdapterLastForOneMinute)
{
    const int first = findFirstAdapter()->board;
    int usedBoard = -1;
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port& port, ByteReader&, ByteWriter& answer) {
        usedBoard = port->board;
        writeName(answer, "a node");
        return sim::CtReject{};
    });
    const auto readName = [&] {
        char name[256];
        EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_OK);
        return usedBoard;
    };
    sim::injectFault({.board = first, .times = 0, .delayMs = 5000});
    const int second = readName();
    EXPECT_NE(second, first);
    sim::resetCallCounts();
    EXPECT_EQ(readName(), second);
    EXPECT_EQ(sim::callCount(first), 0u) << "the slow adapter must not be used again";

    sim::removeAllFaults();
    HBA_FreeLibrary();  // any part of a program may reload the HBA API
    HBA_LoadLibrary();
    EXPECT_EQ(readName(), second);
    std::this_thread::sleep_for(std::chrono::seconds(60));
    sim::resetCallCounts();
    EXPECT_EQ(readName(), first) << "after a minute, the first adapter must be used again";
    EXPECT_EQ(sim::callCount(second), 0u) << "the other adapter is not needed";

    sim::injectFault({.board = first, .delayMs = 5000});  // only the next call is slow
    EXPECT_EQ(readName(), second);
    sim::injectFault({.board = second, .times = 0, .delayMs = 3000});
    const int third = readName();
    EXPECT_NE(third, second);
    sim::resetCallCounts();
    EXPECT_EQ(readName(), third);
    EXPECT_EQ(sim::callCount(second), 0u) << "the busy adapter must not be used again";
}

TEST_F(FabricTest, RequestsWaitForASlowAdapterAfterTheHbaApiIsReloaded)
{
    const int slow = port(0xE300)->board;
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port& port, ByteReader&, ByteWriter& answer) {
        writeName(answer, "a node");
        return sim::CtReject{port->board == slow ? uint8_t(0) : sim::CT_UNABLE_TO_PERFORM};
    });
    sim::injectFault({.board = slow, .call = "HBA_GetAdapterName", .delayMs = 10'000, .takesEffect = true});
    HBA_FreeLibrary();
    HBA_LoadLibrary();
    std::thread counting(GetNumberOfHbaAdapters);
    while (sim::callCount(slow, "HBA_GetAdapterName") == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_OK);
    counting.join();
}

TEST_F(FabricTest, TriesNextPortAfterReject)
{
    std::vector<int> boards;
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139,
                               [&](sim::Port& port, ByteReader& request, ByteWriter& answer) {
                                   EXPECT_EQ(request.raw<HBA_NAME>(), NODE);
                                   boards.push_back(port->board);
                                   if (boards.size() < 3)
                                       return sim::CtReject{sim::CT_UNABLE_TO_PERFORM};
                                   writeName(answer, std::string(255, 'x'));
                                   return sim::CtReject{};
                               });
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_OK);
    EXPECT_EQ(std::string(name), std::string(255, 'x'));
    ASSERT_EQ(boards.size(), 3u);
    EXPECT_NE(boards[0], boards[1]);
    EXPECT_NE(boards[1], boards[2]);
}

TEST_F(FabricTest, ReportsErrorForNodeWithoutName)
{
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_ERROR_LINK_UNAVAILABLE)
        << "the fabric rejects the request from all ports";
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port&, ByteReader&, ByteWriter& answer) {
        writeName(answer, "");
        return sim::CtReject{};
    });
    EXPECT_EQ(GetSymbolicNodeName({}, NODE, name), RM_STATUS_ERROR);
}

TEST_F(FabricTest, RecognisesNodesOfMaker)
{
    constexpr uint32_t IDS[] = MAKER_COMPANY_IDS;
    // The company id in the node name is sufficient.
    for (uint64_t id : IDS) {
        for (uint64_t form : {0x1000ull, 0x2FFFull}) {
            HBA_NAME node;
            storeBe<uint64_t>(node.wwn, form << 48 | id << 24 | 0x123456);
            EXPECT_EQ(IsDovoveNodeName({}, node), RM_STATUS_OK) << std::hex << id;
        }
    }
    HBA_NAME registered;
    storeBe<uint64_t>(registered.wwn, 5ull << 60 | uint64_t(MAKER_COMPANY_ID) << 36 | 0x123456789);
    EXPECT_EQ(IsDovoveNodeName({}, registered), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(-1, "HBA_SendCTPassThru"), 0u);  // no request was necessary

    storeBe<uint64_t>(registered.wwn, 5ull << 60 | uint64_t(MAKER_COMPANY_ID + 1) << 36 | 0x123456789);
    EXPECT_EQ(IsDovoveNodeName({}, registered), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // For other company ids, the symbolic name decides.
    std::string symbolicName = "a dOvOvE adapter";
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x139, [&](sim::Port&, ByteReader&, ByteWriter& answer) {
        writeName(answer, symbolicName);
        return sim::CtReject{};
    });
    EXPECT_EQ(IsDovoveNodeName({}, NODE), RM_STATUS_OK);
    symbolicName = "another adapter";
    EXPECT_EQ(IsDovoveNodeName({}, NODE), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

// ---- Ports

TEST_F(FabricTest, FindsPortByPortNameAndNodeName)
{
    sim::Port& port = this->port(0xE300);
    _RM_PRIORITY_LEVEL_LIST list{};
    EXPECT_EQ(GetFabricObject(wwpnOf(port), &list), RM_STATUS_OK);
    EXPECT_EQ(GetFabricObject(loadLe<HBA_NAME>(port->wwnn), &list), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(port->board, "SendCTPassThru"), 2u);

    EXPECT_EQ(GetFabricObject(NODE, &list), RM_STATUS_ERROR_INVALID_HANDLE);
    sim::setLink(port, sim::LinkState::Down);
    EXPECT_EQ(GetFabricObject(loadLe<HBA_NAME>(port->wwnn), &list), RM_STATUS_ERROR_LINK_DOWN);
}

TEST_F(FabricTest, ReadsStaleAttributesAgain)
{
    sim::Port& port = this->port(0xE300);
    for (const char* call : {"HBA_GetAdapterAttributes", "HBA_GetAdapterPortAttributes"}) {
        SCOPED_TRACE(call);
        sim::resetCallCounts();
        sim::injectFault({.board = port->board, .call = call, .result = HBA_STATUS_ERROR_STALE_DATA});
        _RM_PRIORITY_LEVEL_LIST list{};
        EXPECT_EQ(GetFabricObject(wwpnOf(port), &list), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(port->board, "HBA_RefreshInformation"), 1u);
        EXPECT_EQ(sim::callCount(port->board, call), 2u);
    }
}

TEST_F(FabricTest, SkipsBusyAdapters)
{
    sim::Port& first = findFirstAdapter();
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
    EXPECT_EQ(GetSymbolicNodeName({}, storage, name), RM_STATUS_OK);
    EXPECT_STREQ(name, "Storage port 0");
    EXPECT_EQ(sim::callCount(first->board, "HBA_SendCTPassThru"), 0u);
}

// ---- Priority levels

TEST_F(FabricTest, ReadsPriorityLevels)
{
    constexpr uint32_t HEAD[] = {1 << 16 | 12, 0, 0};
    constexpr uint32_t SUPPORTED = 2 << 16 | 8, LEVEL = 3 << 16 | 8;
    constexpr uint32_t YES = 1 << 24, NO = 0;
    const struct {
        const char* description;
        std::vector<uint32_t> reply;  // entry count and entries
        int status;
        std::vector<uint16_t> levels;
    } cases[] = {
        {"two", {4, HEAD[0], 0, 0, SUPPORTED, YES, LEVEL, 5 << 16, LEVEL, 0x1234FFFF}, 0, {5, 0x1234}},
        {"more than the list can contain",
         {5, SUPPORTED, YES, LEVEL, 1 << 16, LEVEL, 2 << 16, LEVEL, 3 << 16, LEVEL, 4 << 16},
         0,
         {1, 2, 3}},
        {"not supported", {3, SUPPORTED, NO, LEVEL, 1 << 16}, 0, {}},
        {"first supported, then not supported",
         {4, SUPPORTED, YES, LEVEL, 1 << 16, SUPPORTED, NO, LEVEL, 1 << 16},
         0,
         {}},
        {"a level before the entry that says whether levels are supported", {2, LEVEL, 1 << 16, SUPPORTED, YES}, 0, {}},
        {"none", {0}, 0, {}},
        {"a count above the reply", {0xFFFFFFFF, SUPPORTED, YES, LEVEL, 1 << 16}, 1, {1}},
        {"an entry that is cut", {2, SUPPORTED, YES, LEVEL}, 1, {}},
        {"no count", {}, 1, {}},
        {"an unknown tag", {1, 4 << 16 | 8, 0}, 1, {}},
        {"a wrong length", {1, 2 << 16 | 12, YES, 0}, 1, {}},
        {"a broken length", {1, 2 << 16 | 7, YES}, 1, {}},
        {"a length without a value", {1, 3 << 16}, 1, {}},
    };
    for (const auto& [description, reply, status, levels] : cases) {
        SCOPED_TRACE(description);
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

TEST_F(FabricTest, ReportsSwitchWithoutPriorityLevels)
{
    constexpr int NOT_SUPPORTED = 0x0B, OTHER_REASON = 0x09;  // reasons for a reject
    for (const auto& [reason, status] : {std::pair{NOT_SUPPORTED, int(RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH)},
                                         {OTHER_REASON, int(RM_STATUS_ERROR)}}) {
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

    // Lets the fabric reply with a status and a number of hops. The reply contains only the first sentHops of them.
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

TEST_F(TraceRouteTest, ReadsHopsInOrder)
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

TEST_F(TraceRouteTest, SendsRequestInExpectedFormat)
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

TEST_F(TraceRouteTest, ReportsMissingHops)
{
    const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, answerWith(0, 0xFFFFFFFF, 3));
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_INCOMPLETE);
    EXPECT_EQ(m_results.HopCount, 3u);
}

TEST_F(TraceRouteTest, ConvertsEachFailure)
{
    // The results for the statuses 1 to 11 of the fabric
    const int results[] = {33, 34, 35, 36, 36, 37, 38, TRACE_ROUTE_FAILED, 39, 39, TRACE_ROUTE_FAILED};
    for (uint32_t status = 1; status <= std::size(results); ++status) {
        const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, answerWith(status, 1, 1));
        EXPECT_EQ(traceRoute(), results[status - 1]) << status;
    }

    // Rejects: reason and explanation
    const struct {
        sim::CtReject reject;
        int result;
    } rejects[] = {{{0x0B}, TRACE_ROUTE_NOT_SUPPORTED},
                   {{0x09}, TRACE_ROUTE_REFUSED},
                   {{0x09, 0xF4}, TRACE_ROUTE_NO_ROUTE},
                   {{0x03}, TRACE_ROUTE_INCOMPLETE}};
    for (const auto& [reject, result] : rejects) {
        const auto refuse = [reject = reject](sim::Port&, ByteReader&, ByteWriter&) { return reject; };
        const sim::CtHandler routes(sim::CT_FABRIC_TRACE, 0x400, refuse);
        EXPECT_EQ(traceRoute(), result);
    }

    // Unknown source, busy port, link down, port unknown to the HBA API
    EXPECT_EQ(FCTraceRoute(NODE, m_destination, 0, &m_results), TRACE_ROUTE_NO_PORT);
    {
        const AdapterLock lock(m_port->board);
        EXPECT_EQ(traceRoute(), TRACE_ROUTE_BUSY);
    }
    sim::setLink(m_port, sim::LinkState::Down);
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_FAILED);
    _gBoardNumberMap[m_port->board].hbaapi_boardNumber = -1;
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_NOT_IN_HBA_API);
}
