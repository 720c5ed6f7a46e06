// CTest runs this file on a simulated host: --clock-speed 20
#include "rmapi/fabric/Fabric.h"

#include <gmock/gmock.h>

#include <string>
#include <thread>
#include <vector>

#include "MakerIds.h"
#include "common/HexText.h"
#include "common/locks/Semaphores.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

using FabricTest = StartedAdapterTest;

static constexpr HBA_NAME NODE = {{0x20, 0, 0xAA, 0xBB, 0xCC, 1, 2, 3}};
static constexpr HBA_NAME UNUSED_HOST = {};
static constexpr int ANY_BOARD = -1;      // for sim::callCount()
static constexpr uint32_t ALL_CALLS = 0;  // for sim::Fault::times

// The tests replace the replies of the simulated fabric to these commands, by objects of the type sim::CtHandler.
static constexpr uint16_t READ_NODE_NAME = 0x139, READ_FABRIC_OBJECTS = 0x103, TRACE_ROUTE = 0x400;

static constexpr sim::CtReject ACCEPTED = {};

// Writes the symbolic name of a node to a reply: its length, and the text without a terminating zero.
static void writeName(ByteWriter& reply, std::string_view name)
{
    reply.u8(uint8_t(name.size()));
    reply.bytes(name.data(), name.size());
}

// Returns the first port in the list of the HBA API. Skips ports that the driver library does not list.
static sim::Port& findFirstPortOfHbaApi()
{
    sim::Store& store = *sim::Store::get();
    int index = 0;
    while ((*store.findPortByHbaIndex(index))->board < 0)
        ++index;
    return *store.findPortByHbaIndex(index);
}

// ---- Names of nodes

// This must be the first test. On a slow machine, another test may make an adapter look slow, and this would change the
// order in which the library tries the adapters.
TEST_F(FabricTest, TriesSlowAdapterLastForOneMinute)
{
    // All adapters can read the name of the node. So the library uses the first adapter that is not slow.
    int usedBoard = -1;
    const sim::CtHandler names(sim::CT_NAME_SERVER, READ_NODE_NAME,
                               [&](sim::Port& port, ByteReader&, ByteWriter& reply) {
                                   usedBoard = port->board;
                                   writeName(reply, "a node");
                                   return ACCEPTED;
                               });
    const auto readNameAndGetUsedBoard = [&] {
        char name[256];
        EXPECT_EQ(GetSymbolicNodeName(UNUSED_HOST, NODE, name), RM_STATUS_OK);
        return usedBoard;
    };

    // An adapter counts as slow if an attempt through it takes more than two seconds. So the library uses the second
    // adapter, and then does not try the first one again.
    const int first = findFirstPortOfHbaApi()->board;
    sim::injectFault({.board = first, .times = ALL_CALLS, .delayMs = 5000});
    const int second = readNameAndGetUsedBoard();
    EXPECT_NE(second, first);
    sim::resetCallCounts();
    EXPECT_EQ(readNameAndGetUsedBoard(), second);
    EXPECT_EQ(sim::callCount(first), 0u) << "the slow adapter must not be used again";

    // The first adapter is fast again, and the HBA API is reloaded, as any part of a program may do. The library still
    // remembers the slow adapter.
    sim::removeAllFaults();
    HBA_FreeLibrary();
    HBA_LoadLibrary();
    EXPECT_EQ(readNameAndGetUsedBoard(), second);

    // After a minute, the library uses the first adapter again. The clock of the simulated host runs 20 times as fast,
    // so this minute takes only three seconds.
    std::this_thread::sleep_for(std::chrono::seconds(60));
    sim::resetCallCounts();
    EXPECT_EQ(readNameAndGetUsedBoard(), first);
    EXPECT_EQ(sim::callCount(second), 0u) << "the other adapter is not needed";

    // One call to the first adapter is slow. So the second adapter is used. Then the second adapter becomes slow too.
    sim::injectFault({.board = first, .delayMs = 5000});
    EXPECT_EQ(readNameAndGetUsedBoard(), second);
    sim::injectFault({.board = second, .times = ALL_CALLS, .delayMs = 3000});
    const int third = readNameAndGetUsedBoard();
    EXPECT_NE(third, second);
    sim::resetCallCounts();
    EXPECT_EQ(readNameAndGetUsedBoard(), third);
    EXPECT_EQ(sim::callCount(second), 0u) << "the slow adapter must not be used again";
}

TEST_F(FabricTest, RequestsWaitForASlowAdapterAfterTheHbaApiIsReloaded)
{
    // Only one adapter can read the name of the node.
    const int slowBoard = port(DIREZOV_G6)->board;
    const sim::CtHandler names(
        sim::CT_NAME_SERVER, READ_NODE_NAME, [&](sim::Port& port, ByteReader&, ByteWriter& reply) {
            writeName(reply, "a node");
            return port->board == slowBoard ? ACCEPTED : sim::CtReject{sim::CT_UNABLE_TO_PERFORM};
        });

    // The HBA API is reloaded. Then it returns no adapters until they have been counted. Another thread counts them,
    // and waits for a call to the slow adapter.
    const char* const slowCall = "HBA_GetAdapterName";
    sim::injectFault({.board = slowBoard, .call = slowCall, .delayMs = 10'000, .callTakesEffect = true});
    HBA_FreeLibrary();
    HBA_LoadLibrary();
    std::thread countingThread(GetNumberOfHbaAdapters);
    while (sim::callCount(slowBoard, slowCall) == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    // The request must not skip the slow adapter.
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName(UNUSED_HOST, NODE, name), RM_STATUS_OK);
    countingThread.join();
}

TEST_F(FabricTest, TriesNextPortAfterReject)
{
    // The fabric rejects the first two requests, and accepts the third one. It returns the longest possible name.
    const std::string longestName(255, 'x');
    std::vector<int> boards;  // through which the requests were sent
    const sim::CtHandler names(sim::CT_NAME_SERVER, READ_NODE_NAME,
                               [&](sim::Port& port, ByteReader& request, ByteWriter& reply) {
                                   EXPECT_EQ(request.raw<HBA_NAME>(), NODE);
                                   boards.push_back(port->board);
                                   if (boards.size() < 3)
                                       return sim::CtReject{sim::CT_UNABLE_TO_PERFORM};
                                   writeName(reply, longestName);
                                   return ACCEPTED;
                               });
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName(UNUSED_HOST, NODE, name), RM_STATUS_OK);
    EXPECT_EQ(name, longestName);
    ASSERT_EQ(boards.size(), 3u);
    EXPECT_NE(boards[0], boards[1]);
    EXPECT_NE(boards[1], boards[2]);
}

TEST_F(FabricTest, ReportsErrorForNodeWithoutName)
{
    // The fabric does not have this node. So it rejects the request from all ports.
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName(UNUSED_HOST, NODE, name), RM_STATUS_ERROR_LINK_UNAVAILABLE);

    // The node has an empty name.
    const sim::CtHandler names(sim::CT_NAME_SERVER, READ_NODE_NAME, [&](sim::Port&, ByteReader&, ByteWriter& reply) {
        writeName(reply, "");
        return ACCEPTED;
    });
    EXPECT_EQ(GetSymbolicNodeName(UNUSED_HOST, NODE, name), RM_STATUS_ERROR);
}

TEST_F(FabricTest, RecognisesNodesByCompanyIdOrSymbolicName)
{
    // The first four bits of a node name are its format, which determines the position of the company id. These
    // functions return names of format 1 or 2, and of format 5.
    const auto formatName = [](uint64_t firstTwoBytes, uint64_t companyId) {
        HBA_NAME node;
        storeBe<uint64_t>(node.wwn, firstTwoBytes << 48 | companyId << 24 | 0x123456);
        return node;
    };
    const auto formatRegisteredName = [](uint64_t companyId) {
        HBA_NAME node;
        storeBe<uint64_t>(node.wwn, 5ull << 60 | companyId << 36 | 0x123456789);
        return node;
    };

    // The company id in the node name is sufficient. No request is sent. The first digit of 0x1000 and 0x2FFF is the
    // format. The other digits do not matter.
    constexpr uint32_t IDS[] = MAKER_COMPANY_IDS;
    for (const uint32_t id : IDS) {
        EXPECT_EQ(IsDovoveNodeName(UNUSED_HOST, formatName(0x1000, id)), RM_STATUS_OK) << std::hex << id;
        EXPECT_EQ(IsDovoveNodeName(UNUSED_HOST, formatName(0x2FFF, id)), RM_STATUS_OK) << std::hex << id;
    }
    EXPECT_EQ(IsDovoveNodeName(UNUSED_HOST, formatRegisteredName(MAKER_COMPANY_ID)), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "HBA_SendCTPassThru"), 0u);

    // This company id belongs to another maker, and the node has no symbolic name.
    EXPECT_EQ(IsDovoveNodeName(UNUSED_HOST, formatRegisteredName(MAKER_COMPANY_ID + 1)),
              RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // For other company ids, the symbolic name decides.
    std::string symbolicName = "a dOvOvE adapter";
    const sim::CtHandler names(sim::CT_NAME_SERVER, READ_NODE_NAME, [&](sim::Port&, ByteReader&, ByteWriter& reply) {
        writeName(reply, symbolicName);
        return ACCEPTED;
    });
    EXPECT_EQ(IsDovoveNodeName(UNUSED_HOST, NODE), RM_STATUS_OK);
    symbolicName = "another adapter";
    EXPECT_EQ(IsDovoveNodeName(UNUSED_HOST, NODE), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

// ---- Ports. GetFabricObject() sends its request through the port with a given name.

TEST_F(FabricTest, FindsPortByPortNameAndNodeName)
{
    // GetFabricObject() sends its request through the local port that has this port name or node name.
    sim::Port& port = this->port(DIREZOV_G6);
    _RM_PRIORITY_LEVEL_LIST list{};
    EXPECT_EQ(GetFabricObject(wwpnOf(port), &list), RM_STATUS_OK);
    EXPECT_EQ(GetFabricObject(loadLe<HBA_NAME>(port->wwnn), &list), RM_STATUS_OK);
    // Each of the two calls has sent its request through this port.
    EXPECT_EQ(sim::callCount(port->board, "SendCTPassThru"), 2u);

    // No local port has this name.
    EXPECT_EQ(GetFabricObject(NODE, &list), RM_STATUS_ERROR_INVALID_HANDLE);

    sim::setLink(port, sim::LinkState::Down);
    EXPECT_EQ(GetFabricObject(loadLe<HBA_NAME>(port->wwnn), &list), RM_STATUS_ERROR_LINK_DOWN);
}

TEST_F(FabricTest, ReadsStaleAttributesAgain)
{
    // One of the calls reports once that its data are stale. Then the library refreshes the data, and repeats the call.
    sim::Port& port = this->port(DIREZOV_G6);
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
    // The first adapter is busy. So a request that needs this adapter fails.
    sim::Port& first = findFirstPortOfHbaApi();
    const AdapterLock lock(first->board);
    ASSERT_TRUE(lock);
    _RM_PRIORITY_LEVEL_LIST list{};
    EXPECT_EQ(GetFabricObject(wwpnOf(first), &list), RM_STATUS_ERROR_HBA_BUSY);

    // The name of a storage system can be read through any adapter. So another adapter is used.
    HBA_NAME storageNode;
    {
        std::lock_guard guard(first);
        storageNode = loadLe<HBA_NAME>(sim::targets(first)[0].wwnn);
    }
    char name[256];
    EXPECT_EQ(GetSymbolicNodeName(UNUSED_HOST, storageNode, name), RM_STATUS_OK);
    EXPECT_STREQ(name, "Storage port 0");
    EXPECT_EQ(sim::callCount(first->board, "HBA_SendCTPassThru"), 0u) << "the busy adapter must send no request";
}

// ---- Priority levels

TEST_F(FabricTest, ReadsPriorityLevels)
{
    // The reply consists of the number of entries, and the entries. The first word of an entry contains its tag and its
    // length in bytes, including this word.
    constexpr auto startEntry = [](uint32_t tag, uint32_t length) { return tag << 16 | length; };
    constexpr uint32_t HEAD = startEntry(1, 12);    // the value has two words, which the library ignores
    constexpr uint32_t SUPPORT = startEntry(2, 8);  // the value is SUPPORTED or NOT_SUPPORTED
    constexpr uint32_t SUPPORTED = 1 << 24, NOT_SUPPORTED = 0;
    constexpr uint32_t LEVEL = startEntry(3, 8);  // the value is a level(); its lower half does not matter
    constexpr uint32_t UNKNOWN_TAG = startEntry(4, 8), WRONG_LENGTH = startEntry(2, 12),
                       UNALIGNED_LENGTH = startEntry(2, 7), LENGTH_0 = startEntry(3, 0);
    const auto level = [](uint32_t number) { return number << 16; };
    const struct {
        const char* title;
        std::vector<uint32_t> reply;
        RM_STATUS expectedStatus;
        std::vector<uint16_t> expectedLevels;
    } cases[] = {
        {.title = "two levels",
         .reply = {4, HEAD, 0, 0, SUPPORT, SUPPORTED, LEVEL, level(5), LEVEL, level(0x1234) | 0xFFFF},
         .expectedStatus = RM_STATUS_OK,
         .expectedLevels = {5, 0x1234}},
        {.title = "more levels than the list can contain, which are 3",
         .reply = {5, SUPPORT, SUPPORTED, LEVEL, level(1), LEVEL, level(2), LEVEL, level(3), LEVEL, level(4)},
         .expectedStatus = RM_STATUS_OK,
         .expectedLevels = {1, 2, 3}},
        {.title = "levels are not supported",
         .reply = {3, SUPPORT, NOT_SUPPORTED, LEVEL, level(1)},
         .expectedStatus = RM_STATUS_OK,
         .expectedLevels = {}},
        {.title = "levels are first supported, and then not supported",
         .reply = {4, SUPPORT, SUPPORTED, LEVEL, level(1), SUPPORT, NOT_SUPPORTED, LEVEL, level(1)},
         .expectedStatus = RM_STATUS_OK,
         .expectedLevels = {}},
        {.title = "a level before the entry that says whether levels are supported",
         .reply = {2, LEVEL, level(1), SUPPORT, SUPPORTED},
         .expectedStatus = RM_STATUS_OK,
         .expectedLevels = {}},
        {.title = "no entries", .reply = {0}, .expectedStatus = RM_STATUS_OK, .expectedLevels = {}},
        {.title = "fewer entries than the count",
         .reply = {0xFFFFFFFF, SUPPORT, SUPPORTED, LEVEL, level(1)},
         .expectedStatus = RM_STATUS_ERROR,
         .expectedLevels = {1}},
        {.title = "an entry without its value",
         .reply = {2, SUPPORT, SUPPORTED, LEVEL},
         .expectedStatus = RM_STATUS_ERROR,
         .expectedLevels = {}},
        {.title = "no count", .reply = {}, .expectedStatus = RM_STATUS_ERROR, .expectedLevels = {}},
        {.title = "an unknown tag",
         .reply = {1, UNKNOWN_TAG, 0},
         .expectedStatus = RM_STATUS_ERROR,
         .expectedLevels = {}},
        {.title = "a wrong length",
         .reply = {1, WRONG_LENGTH, SUPPORTED, 0},
         .expectedStatus = RM_STATUS_ERROR,
         .expectedLevels = {}},
        {.title = "a length that is not a multiple of 4",
         .reply = {1, UNALIGNED_LENGTH, SUPPORTED},
         .expectedStatus = RM_STATUS_ERROR,
         .expectedLevels = {}},
        {.title = "the length 0", .reply = {1, LENGTH_0}, .expectedStatus = RM_STATUS_ERROR, .expectedLevels = {}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        const sim::CtHandler objects(sim::CT_FABRIC_OBJECTS, READ_FABRIC_OBJECTS,
                                     [&](sim::Port&, ByteReader&, ByteWriter& reply) {
                                         for (const uint32_t word : row.reply)
                                             reply.u32be(word);
                                         return ACCEPTED;
                                     });
        _RM_PRIORITY_LEVEL_LIST list{.levelCount = 7};  // GetFabricObject() must replace this number
        EXPECT_EQ(GetFabricObject(wwpnOf(port(DIREZOV_G6)), &list), int(row.expectedStatus));
        ASSERT_LE(list.levelCount, std::size(list.levels));
        EXPECT_THAT(std::vector(list.levels, list.levels + list.levelCount), ElementsAreArray(row.expectedLevels));
    }
}

TEST_F(FabricTest, ReportsSwitchWithoutPriorityLevels)
{
    // The switch rejects the request for the priority levels. Only the reason CT_NOT_SUPPORTED means that the switch
    // has no priority levels.
    constexpr struct {
        uint8_t rejectReason;
        RM_STATUS expectedStatus;
    } ROWS[] = {
        {sim::CT_NOT_SUPPORTED, RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH},
        {sim::CT_UNABLE_TO_PERFORM, RM_STATUS_ERROR},
    };
    for (const auto& row : ROWS) {
        const sim::CtHandler objects(
            sim::CT_FABRIC_OBJECTS, READ_FABRIC_OBJECTS,
            [&](sim::Port&, ByteReader&, ByteWriter&) { return sim::CtReject{row.rejectReason}; });
        _RM_PRIORITY_LEVEL_LIST list{.levelCount = 7};  // GetFabricObject() must replace this number
        EXPECT_EQ(GetFabricObject(wwpnOf(port(DIREZOV_G6)), &list), int(row.expectedStatus))
            << "reason " << int(row.rejectReason);
        EXPECT_EQ(list.levelCount, 0u);
    }
}

// ---- Routes

class TraceRouteTest : public StartedAdapterTest {
protected:
    TraceRouteTest() : m_port(port(DIREZOV_G6))
    {
        std::lock_guard guard(m_port);
        m_destination = loadLe<HBA_NAME>(sim::targets(m_port)[0].wwpn);
    }

    int traceRoute()
    {
        constexpr uint32_t TOKEN = 0x01020304;
        return FCTraceRoute(wwpnOf(m_port), m_destination, TOKEN, &m_results);
    }

    // Creates the function that replies for the fabric. The reply says that the route has `hops` hops, but contains
    // only the first `sentHops` of them.
    static sim::CtFunction createReply(uint32_t status, uint32_t hops, uint32_t sentHops)
    {
        return [=](sim::Port&, ByteReader&, ByteWriter& reply) {
            constexpr size_t UNUSED_BYTES = 24;
            constexpr uint32_t ENTRIES_PER_HOP = 3;
            reply.zeros(UNUSED_BYTES);
            reply.u32be(status);
            reply.u32be(hops);
            for (uint32_t entry = 0; entry < ENTRIES_PER_HOP * sentHops; ++entry) {
                reply.u64be(0x2000000000000000 + entry);  // name of a port
                reply.u32be(entry);
            }
            return ACCEPTED;
        };
    }

    sim::Port& m_port;
    HBA_NAME m_destination;
    _RM_DiagResultsFTR m_results{};
};

TEST_F(TraceRouteTest, ReadsHopsInOrder)
{
    // The simulated fabric fills each entry with the number of its hop and the number of the entry. These are 1 and 2
    // here, so the value is 0x102.
    m_port.changeSetting("fabric.hops", "2");
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_DONE);
    ASSERT_EQ(m_results.HopCount, 2u);
    EXPECT_THAT(m_results.hops[1].entries[2].port.wwn, ElementsAre(0x20, 0, 0xA5, 0xA5, 0, 0, 1, 2));
    EXPECT_EQ(m_results.hops[1].entries[2].value, 0x102u);

    // The record has space for only 20 of 25 hops. The last one has the number 19 (0x13), and its first entry has the
    // number 0. So the value is 0x1300.
    m_port.changeSetting("fabric.hops", "25");
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_INCOMPLETE);
    EXPECT_EQ(m_results.HopCount, 20u);
    EXPECT_EQ(m_results.hops[19].entries[0].value, 0x1300u);
}

TEST_F(TraceRouteTest, SendsRequestInExpectedFormat)
{
    // The simulated fabric stores the request, and then rejects it.
    std::string sentRequest;
    const sim::CtHandler routes(sim::CT_FABRIC_TRACE, TRACE_ROUTE, [&](sim::Port&, ByteReader& request, ByteWriter&) {
        const size_t size = request.remaining();
        sentRequest = hexText(request.take(size), size);
        return sim::CtReject{sim::CT_UNABLE_TO_PERFORM};
    });
    m_destination = {{0x50, 1, 2, 3, 4, 5, 6, 7}};
    traceRoute();
    const std::string tagAndLengthOfName = "00020008";
    EXPECT_EQ(sentRequest, std::string("00000001")                              // always 1
                               + tagAndLengthOfName + hexText(m_port->wwpn, 8)  // the source
                               + tagAndLengthOfName + "5001020304050607"        // the destination
                               + "01020304"                                     // token
                               + "00000000000000000000000000000000"             // unused
                               + "00000014");  // the maximum number of hops, which is 20
}

TEST_F(TraceRouteTest, ReportsMissingHops)
{
    // The fabric reports a very large number of hops, but sends only three.
    constexpr uint32_t SUCCESS = 0, REPORTED_HOPS = UINT32_MAX, SENT_HOPS = 3;
    const sim::CtHandler routes(sim::CT_FABRIC_TRACE, TRACE_ROUTE, createReply(SUCCESS, REPORTED_HOPS, SENT_HOPS));
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_INCOMPLETE);
    EXPECT_EQ(m_results.HopCount, SENT_HOPS);
}

TEST_F(TraceRouteTest, ReturnsReasonOfEachFailure)
{
    // The fabric accepts the request, but then reports a failure. The results from 34 to 39 have no names, because
    // their meaning is unknown. The library only passes them on to its caller.
    constexpr uint32_t REPORTED_HOPS = 1, SENT_HOPS = 1;
    const struct {
        uint32_t fabricStatus;
        int expectedResult;
    } failures[] = {
        {1, TRACE_ROUTE_NOT_SUPPORTED},
        {2, 34},
        {3, 35},
        {4, 36},
        {5, 36},
        {6, 37},
        {7, 38},
        {8, TRACE_ROUTE_FAILED},
        {9, 39},
        {10, 39},
        {11, TRACE_ROUTE_FAILED},  // an unknown status
    };
    for (const auto& row : failures) {
        const sim::CtHandler routes(sim::CT_FABRIC_TRACE, TRACE_ROUTE,
                                    createReply(row.fabricStatus, REPORTED_HOPS, SENT_HOPS));
        EXPECT_EQ(traceRoute(), row.expectedResult) << "status " << row.fabricStatus;
    }

    // The fabric rejects the request.
    constexpr uint8_t NO_ROUTE = 0xF4;
    const struct {
        const char* title;
        sim::CtReject reject;
        int expectedResult;
    } rejects[] = {
        {"not supported", {sim::CT_NOT_SUPPORTED}, TRACE_ROUTE_NOT_SUPPORTED},
        {"unable to perform", {sim::CT_UNABLE_TO_PERFORM}, TRACE_ROUTE_REFUSED},
        {"unable to perform, because there is no route", {sim::CT_UNABLE_TO_PERFORM, NO_ROUTE}, TRACE_ROUTE_NO_ROUTE},
        {"another reason", {sim::CT_LOGICAL_ERROR}, TRACE_ROUTE_INCOMPLETE},
    };
    for (const auto& row : rejects) {
        const sim::CtHandler routes(sim::CT_FABRIC_TRACE, TRACE_ROUTE,
                                    [&](sim::Port&, ByteReader&, ByteWriter&) { return row.reject; });
        EXPECT_EQ(traceRoute(), row.expectedResult) << row.title;
    }

    // No local port has the name of the source.
    EXPECT_EQ(FCTraceRoute(NODE, m_destination, 0, &m_results), TRACE_ROUTE_NO_PORT);

    // The port is busy.
    {
        const AdapterLock lock(m_port->board);
        EXPECT_EQ(traceRoute(), TRACE_ROUTE_BUSY);
    }

    sim::setLink(m_port, sim::LinkState::Down);
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_FAILED);

    // The HBA API does not list the port.
    _gBoardNumberMap[m_port->board].hbaapi_boardNumber = -1;
    EXPECT_EQ(traceRoute(), TRACE_ROUTE_NOT_IN_HBA_API);
}
