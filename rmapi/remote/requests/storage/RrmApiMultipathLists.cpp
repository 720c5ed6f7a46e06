// The lists of a multipath driver. Of the caller's record only its head and the entries that its count gives room for
// are touched, although an empty list travels with one entry.
#include <algorithm>

#include "rmapi/remote/requests/storage/MultipathRequest.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"

namespace {

// A caller's list, as bytes.
class CallersList {
public:
    template <typename List>
    CallersList(List& list, uint32_t List::*count)
        : m_bytes(reinterpret_cast<uint8_t*>(&list)),
          m_count(list.*count),
          m_room(m_count),
          m_head(offsetof(List, entries)),
          m_entry(sizeof *list.entries)
    {
    }

    uint32_t count() const { return m_count; }
    uint32_t room() const { return m_room; }
    uint64_t sizeWith(uint32_t entries) const { return m_head + uint64_t(entries) * m_entry; }
    uint64_t sizeOnWire(uint32_t entries) const { return sizeWith(std::max(entries, 1u)); }

    // A request shows the head and the first entry.
    void put(MultipathRequest& request, uint32_t offset) const
    {
        request.writeWords(offset, m_bytes, sizeWith(std::min(m_room, 1u)));
    }

    // Takes the whole words that came, up to the limit, to this place. Returns their size, also of those without room.
    size_t take(ByteReader reply, uint64_t place, size_t limit = SIZE_MAX)
    {
        const size_t size = std::min(reply.remaining(), limit) & ~(sizeof(uint32_t) - 1);
        for (uint64_t at = place; at < std::min(place + size, sizeWith(m_room)); at += sizeof(uint32_t))
            storeLe(m_bytes + at, reply.u32be());
        return size;
    }

    // Takes a list that comes in one reply. With too little room its first entries are there, and its count.
    RM_STATUS takeWhole(const ByteReader& reply)
    {
        const uint32_t count = ByteReader(reply).u32be();
        const uint64_t size = sizeWith(std::min(count, m_room));
        if (size > reply.remaining())
            return RM_STATUS_ERROR_BAD_DATA;
        take(reply, 0, size_t(size));
        return count > m_room ? MPL_BUFFER_TOO_SMALL : RM_STATUS_OK;
    }

private:
    uint8_t* const m_bytes;
    const uint32_t& m_count;
    const uint32_t m_room;
    const uint32_t m_head, m_entry;
};

// ---- Lists that come in chunks. A request has the offset of its chunk at 4; the reply repeats it, with the chunk
// from 8.

constexpr uint32_t CHUNK_OFFSET = 4, CHUNK_DATA = 8;

constexpr MultipathRow chunked(const char* name, uint16_t opcode, uint32_t size)
{
    MultipathRow row = rowWithMaxReply(name, opcode, size, CT_REPLY_SIZE, QUICK);
    row.request.style.traceFormats.badLength = nullptr;  // fetchChunk tells more
    return row;
}

constexpr MultipathRow ROUTES = chunked("RRM_MpGetRouteList", 0x190, 268);
constexpr MultipathRow PATHS = chunked("RRM_MpGetPathList", 0, 344);

// For a reply that holds so many bytes behind this offset, as far as one can.
MultipathRow withRoomFor(MultipathRow row, uint32_t offset, uint64_t size)
{
    row.request.replyCapacity = row.maxReplyLength = uint32_t(std::min<uint64_t>(CT_GS3_HEADER_SIZE + offset + size, CT_REPLY_SIZE));
    return row;
}

RM_STATUS fetchChunk(MultipathRequest& request, const MultipathRow& row, uint64_t offset)
{
    request.word(CHUNK_OFFSET, uint32_t(offset));
    if (const RM_STATUS failed = request.send())
        return failed;
    if (const RM_STATUS failed = request.sendAndCheckRowLength()) {
        trace(TRACE_MULTIPATH, "\n%s: error: bad response size actual =%08x; size expect =%08x", row.request.traceName,
              request.exchange().replyLength(), row.maxReplyLength);
        return failed;
    }
    return RM_STATUS_OK;
}

bool echoes(const MultipathRequest& request, uint64_t offset)
{
    return request.replyAt(CHUNK_OFFSET).u32be() == offset;
}

// Chunks end anywhere, also within an entry.
RM_STATUS readFurtherChunks(const MultipathRow& chunks, const HBA_NAME& host, const HBA_NAME& port, CallersList& list,
                            uint64_t received)
{
    const uint64_t total = list.sizeOnWire(list.count());
    while (received < total) {
        const MultipathRow row = withRoomFor(chunks, CHUNK_DATA, total - received);
        MultipathRequest request(row, host, port);
        if (const RM_STATUS failed = fetchChunk(request, row, received))
            return failed;
        const size_t size = echoes(request, received) ? list.take(request.replyAt(CHUNK_DATA), received) : 0;
        if (size == 0)
            return RM_STATUS_ERROR_BAD_DATA;
        received += size;
    }
    return received == total ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
}

// rejectTellsCount: a refusal for too little room begins like the list.
RM_STATUS readChunks(const MultipathRow& chunks, const HBA_NAME& host, const HBA_NAME& port, CallersList list,
                     bool rejectTellsCount)
{
    const MultipathRow row = withRoomFor(chunks, CHUNK_DATA, list.sizeOnWire(list.room()));
    MultipathRequest request(row, host, port);
    list.put(request, CHUNK_DATA);
    const RM_STATUS failed = fetchChunk(request, row, 0);
    const ByteReader data = request.replyAt(CHUNK_DATA);
    const bool hasHead = data.remaining() >= list.sizeWith(0);
    if (failed == MPL_BUFFER_TOO_SMALL && rejectTellsCount && hasHead)
        list.take(data, 0, size_t(list.sizeWith(1)));
    if (failed)
        return failed;
    if (!hasHead)
        return RM_STATUS_ERROR_BAD_DATA;

    const size_t received = list.take(data, 0);
    if (list.count() > list.room())
        return MPL_BUFFER_TOO_SMALL;
    return echoes(request, 0) ? readFurtherChunks(chunks, host, port, list, received) : RM_STATUS_ERROR_BAD_DATA;
}

RM_STATUS remoteMpGetPathList(const HBA_NAME& host, const HBA_NAME& port, _RM_MPL_PATH_LIST* list, uint16_t opcode)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    MultipathRow row = PATHS;
    row.request.opcode = opcode;
    return readChunks(row, host, port, {*list, &_RM_MPL_PATH_LIST::pathCount}, true);
}

enum : uint16_t {
    PATHS_OF_ROUTE = 0x193,
    FREE_PATHS_OF_DEVICE = 0x194,
    FREE_PATHS = 0x196,
    EXPORTED_PATHS = 0x1A2,
    EXPORTED_PATHS_OF_DEVICE = 0x1AD,
};

}  // namespace

RM_STATUS RRM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    return readChunks(ROUTES, host, port, {*list, &_RM_MPL_ROUTE_LIST::routeCount}, false);
}

RM_STATUS RRM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return remoteMpGetPathList(host, port, list, PATHS_OF_ROUTE);
}

RM_STATUS RRM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector)
{
    return remoteMpGetPathList(host, port, list, selector ? FREE_PATHS_OF_DEVICE : EXPORTED_PATHS_OF_DEVICE);
}

RM_STATUS RRM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return remoteMpGetPathList(host, port, list, FREE_PATHS);
}

RM_STATUS RRM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return remoteMpGetPathList(host, port, list, EXPORTED_PATHS);
}

// ---- Lists that come in one reply. They stand at offset 4, both ways.

constexpr uint32_t LIST = 4;

static RM_STATUS readInOneReply(const MultipathRow& row, const HBA_NAME& host, const HBA_NAME& port, CallersList& list)
{
    MultipathRequest request(row, host, port);
    list.put(request, LIST);
    const RM_STATUS failed = request.sendAndReadStatus();
    return failed ? failed : list.takeWhole(request.replyAt(LIST));
}

RM_STATUS RRM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    constexpr MultipathRow FREE_ROUTES = rowWithMaxReply("RRM_MpGetFreeRouteList", 0x192, 264, CT_REPLY_SIZE, QUICK);
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    CallersList routes(*list, &_RM_MPL_ROUTE_LIST::routeCount);
    return readInOneReply(withRoomFor(FREE_ROUTES, LIST, routes.sizeOnWire(routes.room())), host, port, routes);
}

RM_STATUS RRM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list)
{
    constexpr uint32_t SHORTEST = 112, LONGEST = 16384;
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    CallersList ports(*list, &_RM_MPL_PORT_LIST::count);
    const uint64_t room = CT_GS3_HEADER_SIZE + LIST + ports.sizeOnWire(ports.room());
    if (room > LONGEST) {
        trace(TRACE_MULTIPATH, "\nRRM_mplGetPortList: bad port count; =%d", int(list->count));
        return RM_STATUS_ERROR;
    }
    const RequestRow request = rowWithMaxReply("RRM_mplGetPortList", 0x1A6, 196, uint32_t(room), SLOW).request;
    return readInOneReply({request, SHORTEST, LONGEST, NO_OFFSET}, host, port, ports);
}

// The request always offers room for all types there can be.
RM_STATUS RRM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types)
{
    constexpr uint32_t SHORTEST = 356;
    constexpr RequestRow CONTROL_TYPES = rowWithMaxReply("RRM_MpGetControlType", 0x198, 356, 1596, QUICK).request;
    MultipathRequest request({CONTROL_TYPES, SHORTEST, UINT32_MAX, NO_OFFSET}, host, port);
    if (request.status() == RM_STATUS_ERROR_BUFFER_ALLOC)
        trace(TRACE_MULTIPATH, "\nRRM_MpGetControlType: error: malloc.\n");
    if (const RM_STATUS failed = request.require(types).word(LIST, MPL_MAX_CONTROL_TYPES).status())
        return failed;
    const RM_STATUS failed = request.sendAndReadStatus();
    if (!request.hasReply()) {
        trace(TRACE_MULTIPATH, "\nRRM_MpGetControlType: error: bad response");
        return RM_STATUS_ERROR_BAD_DATA;
    }
    // One beyond the last there can be has no place in the reply: it did not come.
    return failed ? failed : CallersList(*types, &_RM_MPL_CONTROL_TYPES::count).takeWhole(request.replyAt(LIST));
}
