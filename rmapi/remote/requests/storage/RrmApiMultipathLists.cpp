// Requests for the lists of a multipath driver.
//
// A list is always sent with at least one entry. But the caller's list may have no memory for this entry. So never read
// or write more entries than its capacity.
#include <algorithm>

#include "rmapi/remote/requests/storage/MultipathRequest.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"

namespace {

// Reads and writes the caller's list as bytes, so that the same code works for all types of lists.
class CallersList {
public:
    template <typename List>
    CallersList(List& list, uint32_t List::*count)
        : m_bytes(reinterpret_cast<uint8_t*>(&list)),
          m_count(list.*count),
          m_capacity(m_count),
          m_headerSize(offsetof(List, entries)),
          m_entrySize(sizeof *list.entries)
    {
    }

    uint32_t count() const { return m_count; }
    uint32_t capacity() const { return m_capacity; }
    uint64_t getSizeForEntries(uint32_t entries) const { return m_headerSize + uint64_t(entries) * m_entrySize; }
    uint64_t getWireSizeForEntries(uint32_t entries) const { return getSizeForEntries(std::max(entries, 1u)); }

    // Writes the header of the caller's list, and the first entry if the list has space for one. The header contains
    // the capacity. It can also select what to read, for example the route whose paths are needed.
    void writeHeaderAndFirstEntry(MultipathRequest& request, uint32_t offset) const
    {
        request.writeRecordAsWords(offset, m_bytes, getSizeForEntries(std::min(m_capacity, 1u)));
    }

    // Copies the complete words of the reply to this position in the list, up to `limit` bytes. Skips words that do not
    // fit, but counts them in the returned size.
    size_t copyWords(ByteReader reply, uint64_t position, size_t limit = SIZE_MAX)
    {
        const size_t size = std::min(reply.remaining(), limit) & ~(sizeof(uint32_t) - 1);
        for (uint64_t at = position; at < std::min(position + size, getSizeForEntries(m_capacity));
             at += sizeof(uint32_t))
            storeLe(m_bytes + at, reply.u32be());
        return size;
    }

    // Copies a list that is complete in one reply. If the caller's list is too small, copies as many entries as fit,
    // sets its count to the needed capacity, and returns MPL_BUFFER_TOO_SMALL.
    RM_STATUS copyWholeList(const ByteReader& reply)
    {
        const uint32_t count = ByteReader(reply).u32be();
        const uint64_t size = getSizeForEntries(std::min(count, m_capacity));
        if (size > reply.remaining())
            return RM_STATUS_ERROR_BAD_DATA;
        copyWords(reply, 0, size_t(size));
        return count > m_capacity ? MPL_BUFFER_TOO_SMALL : RM_STATUS_OK;
    }

private:
    uint8_t* const m_bytes;
    const uint32_t& m_count;
    const uint32_t m_capacity;
    const uint32_t m_headerSize, m_entrySize;
};

// ---- Lists that are received in chunks
//
// A chunk is a part of the list. The request and the reply contain the position of the chunk in the list, in bytes.

constexpr uint32_t CHUNK_POSITION_OFFSET = 4, CHUNK_DATA_OFFSET = 8;  // offsets in the payload

constexpr MultipathFormat makeFormatForListInChunks(const char* name, uint16_t opcode, uint32_t size)
{
    MultipathFormat format = makeFormatWithMaxReply(name, opcode, size, CT_REPLY_SIZE, QUICK);
    // requestListChunk() writes a more detailed trace line instead.
    format.request.style.traceFormats.badLength = nullptr;
    return format;
}

constexpr MultipathFormat ROUTES = makeFormatForListInChunks("RRM_MpGetRouteList", 0x190, 268);
constexpr uint16_t NO_OPCODE = 0;  // remoteMpGetPathList() sets the opcode
constexpr MultipathFormat PATHS = makeFormatForListInChunks("RRM_MpGetPathList", NO_OPCODE, 344);

// Returns a copy of the format whose reply can contain `size` bytes of data after this offset of the payload. But no
// reply can be longer than CT_REPLY_SIZE.
MultipathFormat makeFormatWithReplyCapacity(MultipathFormat format, uint32_t offset, uint64_t size)
{
    format.request.replyCapacity = format.maxReplyLength =
        uint32_t(std::min<uint64_t>(CT_GS3_HEADER_SIZE + offset + size, CT_REPLY_SIZE));
    return format;
}

// Requests the chunk that begins at this offset of the list, and checks the length of the reply. The caller then reads
// the chunk from the reply.
RM_STATUS requestListChunk(MultipathRequest& request, const MultipathFormat& format, uint64_t offset)
{
    request.writeWord(CHUNK_POSITION_OFFSET, uint32_t(offset));
    if (const RM_STATUS failed = request.send())
        return failed;
    if (const RM_STATUS failed = request.checkReplyLength()) {
        trace(TRACE_MULTIPATH, "\n%s: error: bad response size actual =%08x; size expect =%08x",
              format.request.traceName, request.exchange().replyLength(), format.maxReplyLength);
        return failed;
    }
    return RM_STATUS_OK;
}

// Returns true if the reply contains the requested chunk, and not another one.
bool hasRequestedChunk(const MultipathRequest& request, uint64_t offset)
{
    return request.readReplyPayloadFrom(CHUNK_POSITION_OFFSET).u32be() == offset;
}

// Reads all chunks after the first one. A chunk can end in the middle of an entry.
RM_STATUS readFurtherListChunks(const MultipathFormat& listFormat, const HBA_NAME& host, const HBA_NAME& port,
                                CallersList& list, uint64_t received)
{
    const uint64_t total = list.getWireSizeForEntries(list.count());
    while (received < total) {
        const MultipathFormat chunkFormat =
            makeFormatWithReplyCapacity(listFormat, CHUNK_DATA_OFFSET, total - received);
        MultipathRequest request(chunkFormat, host, port);
        if (const RM_STATUS failed = requestListChunk(request, chunkFormat, received))
            return failed;
        const size_t size = hasRequestedChunk(request, received)
                                ? list.copyWords(request.readReplyPayloadFrom(CHUNK_DATA_OFFSET), received)
                                : 0;
        if (size == 0)
            return RM_STATUS_ERROR_BAD_DATA;
        received += size;
    }
    return received == total ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
}

// Reads a whole list. If the caller's list is too small, the driver rejects the first request with
// MPL_BUFFER_TOO_SMALL. If sendsNeededCapacity is true, this reply also contains the header, with the needed capacity,
// and the first entry.
RM_STATUS readListInChunks(const MultipathFormat& listFormat, const HBA_NAME& host, const HBA_NAME& port,
                           CallersList list, bool sendsNeededCapacity)
{
    const MultipathFormat chunkFormat =
        makeFormatWithReplyCapacity(listFormat, CHUNK_DATA_OFFSET, list.getWireSizeForEntries(list.capacity()));
    MultipathRequest request(chunkFormat, host, port);
    // The header of the caller's list can select what to read, for example the route whose paths are needed.
    list.writeHeaderAndFirstEntry(request, CHUNK_DATA_OFFSET);
    const RM_STATUS failed = requestListChunk(request, chunkFormat, 0);
    const ByteReader data = request.readReplyPayloadFrom(CHUNK_DATA_OFFSET);
    const bool hasListHeader = data.remaining() >= list.getSizeForEntries(0);
    if (failed) {
        const auto sizeWithFirstEntry = size_t(list.getSizeForEntries(1));
        if (failed == MPL_BUFFER_TOO_SMALL && sendsNeededCapacity && hasListHeader)
            list.copyWords(data, 0, sizeWithFirstEntry);
        return failed;
    }
    if (!hasListHeader)
        return RM_STATUS_ERROR_BAD_DATA;

    // Copy the header, which contains the count, and as many entries as fit.
    const size_t received = list.copyWords(data, 0);
    if (list.count() > list.capacity())
        return MPL_BUFFER_TOO_SMALL;
    if (!hasRequestedChunk(request, 0))
        return RM_STATUS_ERROR_BAD_DATA;
    return readFurtherListChunks(listFormat, host, port, list, received);
}

// Reads a list of paths. The opcode says which paths, for example FREE_PATHS.
RM_STATUS remoteMpGetPathList(const HBA_NAME& host, const HBA_NAME& port, _RM_MPL_PATH_LIST* list, uint16_t opcode)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    MultipathFormat format = PATHS;
    format.request.opcode = opcode;
    // If the caller's list is too small, the agent sends the needed capacity.
    constexpr bool SENDS_NEEDED_CAPACITY = true;
    return readListInChunks(format, host, port, {*list, &_RM_MPL_PATH_LIST::pathCount}, SENDS_NEEDED_CAPACITY);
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
    // If the caller's list is too small, the agent does not send the needed capacity.
    constexpr bool SENDS_NEEDED_CAPACITY = false;
    return readListInChunks(ROUTES, host, port, {*list, &_RM_MPL_ROUTE_LIST::routeCount}, SENDS_NEEDED_CAPACITY);
}

// Lists the paths of a route. The field list->routeId selects the route.
RM_STATUS RRM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return remoteMpGetPathList(host, port, list, PATHS_OF_ROUTE);
}

// Lists the paths to a storage device: the exported paths if `selector` is 0, and otherwise the free paths.
RM_STATUS RRM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector)
{
    return remoteMpGetPathList(host, port, list, selector ? FREE_PATHS_OF_DEVICE : EXPORTED_PATHS_OF_DEVICE);
}

// Lists the paths that neither the multipath driver nor the operating system uses.
RM_STATUS RRM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return remoteMpGetPathList(host, port, list, FREE_PATHS);
}

// Lists the paths that the operating system uses without the multipath driver.
RM_STATUS RRM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return remoteMpGetPathList(host, port, list, EXPORTED_PATHS);
}

// ---- Lists that are complete in one reply

constexpr uint32_t LIST_OFFSET = 4;  // offset in the payload of the request and of the reply

static RM_STATUS readListInOneReply(const MultipathFormat& format, const HBA_NAME& host, const HBA_NAME& port,
                                    CallersList& list)
{
    MultipathRequest request(format, host, port);
    // The header contains the capacity of the list. Agents expect an entry after the header.
    list.writeHeaderAndFirstEntry(request, LIST_OFFSET);
    const RM_STATUS failed = request.sendAndCheckReplyLength();
    return failed ? failed : list.copyWholeList(request.readReplyPayloadFrom(LIST_OFFSET));
}

// Lists the routes that the multipath driver calls "free" (see RmMultipath.h).
RM_STATUS RRM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    // The numbers are the opcode and the size of the request. CT_REPLY_SIZE is the limit for any reply. Below,
    // makeFormatWithReplyCapacity() reduces this limit to the size of the caller's list.
    constexpr MultipathFormat FREE_ROUTES =
        makeFormatWithMaxReply("RRM_MpGetFreeRouteList", 0x192, 264, CT_REPLY_SIZE, QUICK);
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    CallersList routes(*list, &_RM_MPL_ROUTE_LIST::routeCount);
    return readListInOneReply(
        makeFormatWithReplyCapacity(FREE_ROUTES, LIST_OFFSET, routes.getWireSizeForEntries(routes.capacity())), host,
        port, routes);
}

// Lists the ports that the multipath driver uses.
RM_STATUS RRM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list)
{
    constexpr uint32_t MIN_REPLY_LENGTH = 112, MAX_REPLY_LENGTH = 16384;
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    CallersList ports(*list, &_RM_MPL_PORT_LIST::count);
    const uint64_t replyCapacity = CT_GS3_HEADER_SIZE + LIST_OFFSET + ports.getWireSizeForEntries(ports.capacity());
    if (replyCapacity > MAX_REPLY_LENGTH) {
        trace(TRACE_MULTIPATH, "\nRRM_mplGetPortList: bad port count; =%d", int(list->count));
        return RM_STATUS_ERROR;
    }
    constexpr uint16_t OPCODE = 0x1A6;
    constexpr uint32_t REQUEST_SIZE = 196;
    MultipathFormat format =
        makeFormatWithMaxReply("RRM_mplGetPortList", OPCODE, REQUEST_SIZE, uint32_t(replyCapacity), SLOW);
    // The reply may be longer than its buffer: if the remote host has more ports, copyWholeList() copies as many as
    // fit.
    format.minReplyLength = MIN_REPLY_LENGTH;
    format.maxReplyLength = MAX_REPLY_LENGTH;
    return readListInOneReply(format, host, port, ports);
}

// Lists the control types, which say how a route can use its paths.
//
// The other requests for lists contain the capacity of the caller's list. This request always contains
// MPL_MAX_CONTROL_TYPES instead.
RM_STATUS RRM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types)
{
    constexpr uint16_t OPCODE = 0x198;
    constexpr uint32_t REQUEST_SIZE = 356, REPLY_CAPACITY = 1596, MIN_REPLY_LENGTH = 356;
    MultipathFormat format =
        makeFormatWithMaxReply("RRM_MpGetControlType", OPCODE, REQUEST_SIZE, REPLY_CAPACITY, QUICK);
    format.minReplyLength = MIN_REPLY_LENGTH;
    format.maxReplyLength = UINT32_MAX;
    MultipathRequest request(format, host, port);
    if (request.status() == RM_STATUS_ERROR_BUFFER_ALLOC)  // the constructor allocates the buffers
        trace(TRACE_MULTIPATH, "\nRRM_MpGetControlType: error: malloc.\n");
    request.markFailedIfNull(types);
    if (const RM_STATUS failed = request.writeWord(LIST_OFFSET, MPL_MAX_CONTROL_TYPES).status())
        return failed;
    const RM_STATUS failed = request.sendAndCheckReplyLength();
    if (!request.hasReply()) {
        trace(TRACE_MULTIPATH, "\nRRM_MpGetControlType: error: bad response");
        return RM_STATUS_ERROR_BAD_DATA;
    }
    if (failed)
        return failed;
    // The reply has space for MPL_MAX_CONTROL_TYPES entries. If the agent sends a larger count, copyWholeList() fails.
    CallersList list(*types, &_RM_MPL_CONTROL_TYPES::count);
    return list.copyWholeList(request.readReplyPayloadFrom(LIST_OFFSET));
}
