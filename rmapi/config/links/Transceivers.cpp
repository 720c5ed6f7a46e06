// Reads the memory pages of a transceiver. The family of the adapter determines which command reads the pages, and in
// which byte order they arrive.
#include "rmapi/config/links/Transceivers.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/config/links/TransceiverPages.h"
#include "rmapi/config/links/Trunks.h"
#include "rmapi/fcoechip/ChipCommands.h"

// ---- Byte order. gHostEndian is 0 if this host is little-endian, and 1 if it is big-endian. At present, all supported
// hosts are little-endian.

// Swaps the two bytes of each 16-bit number at these offsets.
static void swapBytesOfNumbers(uint8_t* page, std::initializer_list<size_t> offsets)
{
    for (const size_t offset : offsets)
        std::swap(page[offset], page[offset + 1]);
}

// Reverses the bytes of each 32-bit word. `readFailed` is not 0 if the page could not be read.
static void reverseBytesOfWordsIfPageWasRead(int readFailed, uint8_t* page)
{
    if (!readFailed)
        SwapDataBlock(page, page, SFF_PAGE_SIZE);
}

// Converts the numbers in the pages of an SFP, which are big-endian, to the byte order of the host.
void BFS_ProcessLmsdByteOrder_Tamrel(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2)
{
    const bool isBigEndianHost = gHostEndian != 0;
    if (isBigEndianHost)
        return;
    if (!a0Failed)
        swapBytesOfNumbers(pageA0, {sfp::WAVELENGTH});
    if (a2Failed)
        return;
    for (size_t threshold = 0; threshold < sfp::THRESHOLDS_END; threshold += sizeof(uint16_t))
        swapBytesOfNumbers(pageA2, {threshold});
    swapBytesOfNumbers(pageA2, {sfp::TEMPERATURE, sfp::VOLTAGE, sfp::BIAS, sfp::TX_POWER, sfp::RX_POWER});
}

// Like BFS_ProcessLmsdByteOrder_Tamrel(), for the pages of an older adapter. On a little-endian host, the bytes of each
// 32-bit word arrive in reverse order.
void BFS_ProcessLmsdByteOrder_Normal(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2)
{
    const bool isBigEndianHost = gHostEndian != 0;
    if (isBigEndianHost)
        return;
    reverseBytesOfWordsIfPageWasRead(a0Failed, pageA0);
    reverseBytesOfWordsIfPageWasRead(a2Failed, pageA2);
    // Now the pages contain big-endian numbers. Convert them to little-endian numbers.
    BFS_ProcessLmsdByteOrder_Tamrel(a0Failed, a2Failed, pageA0, pageA2);
}

// Converts the numbers of a QSFP to the byte order of the host. A QSFP has all numbers in page A0. a0Failed is not 0 if
// this page could not be read.
void BFS_ProcessLmsdByteOrder_Qsfp(int a0Failed, uint8_t* pageA0)
{
    const bool isBigEndianHost = gHostEndian != 0;
    if (!isBigEndianHost && !a0Failed)
        swapBytesOfNumbers(pageA0, {qsfp::WAVELENGTH, qsfp::TEMPERATURE, qsfp::VOLTAGE, qsfp::BIAS, qsfp::RX_POWER});
}

// Returns true for converged adapters whose transceivers are read by the management service.
static bool areTransceiversReadByManagementService(uint32_t family)
{
    return isBandcoreBoard(family) || isDirezovNICBoard(family);
}

// A big-endian host receives the bytes of each 32-bit word in reverse order. Restores their order. No such host is
// supported at present.
static void restoreOrderOfWordsOnBigEndianHost(TransceiverPages& pages)
{
    const bool isBigEndianHost = gHostEndian != 0;
    if (!isBigEndianHost)
        return;
    reverseBytesOfWordsIfPageWasRead(pages.a0.isMissing, pages.a0.bytes);
    reverseBytesOfWordsIfPageWasRead(pages.a2.isMissing, pages.a2.bytes);
}

// Converts the numbers in the pages to the byte order of the host. The family of the adapter determines their present
// byte order.
static void convertPagesToHostByteOrder(uint32_t family, TransceiverPages& pages)
{
    auto& [a0, a2, isQsfp] = pages;
    if (isTamrelBoard(family)) {
        // The numbers are big-endian.
        BFS_ProcessLmsdByteOrder_Tamrel(a0.isMissing, a2.isMissing, a0.bytes, a2.bytes);
    } else if (isDirezovFCBoard(family) || isDirezovFCoEBoard(family) || isZevudeBoard(family)) {
        // The numbers are little-endian, like the numbers of all supported hosts.
        restoreOrderOfWordsOnBigEndianHost(pages);
    } else if (areTransceiversReadByManagementService(family)) {
        // The management service returns the pages as 32-bit words. The numbers in the pages are big-endian. In a QSFP,
        // they are at other offsets than in an SFP.
        restoreOrderOfWordsOnBigEndianHost(pages);
        if (isQsfp)
            BFS_ProcessLmsdByteOrder_Qsfp(a0.isMissing, a0.bytes);
        else
            BFS_ProcessLmsdByteOrder_Tamrel(a0.isMissing, a2.isMissing, a0.bytes, a2.bytes);
    } else {
        // The numbers are big-endian, but the bytes of each 32-bit word are in reverse order.
        BFS_ProcessLmsdByteOrder_Normal(a0.isMissing, a2.isMissing, a0.bytes, a2.bytes);
    }
}

// ---- Reading

// Reads pages A0 and A2 with `readPage`, which reads one page: readPage(address, &length, bytes). If a page is
// incomplete, it counts as missing.
template <typename ReadPage>
static TransceiverPages readBothTransceiverPages(ReadPage readPage)
{
    TransceiverPages pages;
    constexpr int ADDRESS_OF_PAGE_A0 = 0xA0, ADDRESS_OF_PAGE_A2 = 0xA2;
    for (const auto& [address, page] : {std::pair{ADDRESS_OF_PAGE_A0, &pages.a0}, {ADDRESS_OF_PAGE_A2, &pages.a2}}) {
        uint32_t length = SFF_PAGE_SIZE;
        page->isMissing = readPage(address, &length, page->bytes) != RM_STATUS_OK || length < SFF_PAGE_SIZE;
    }
    return pages;
}

// Reads pages A0 and A2 of the port's transceiver. The command depends on the family of the adapter.
static TransceiverPages readTransceiverPagesOfBoard(int board)
{
    const uint32_t family = AdapterFamily(board);
    if (!isTamrelBoard(family) && !areTransceiversReadByManagementService(family)) {
        return readBothTransceiverPages([=](int address, uint32_t* length, uint8_t* bytes) {
            return BFS_GenericDumpV2(board, KDL_DUMP_TRANSCEIVER, address, SFF_PAGE_SIZE, length, bytes);
        });
    }
    TransceiverPages pages;
    const RM_STATUS status = isTamrelBoard(family) ? CRM_GetTamrelSfpData(board, pages.a0.bytes, pages.a2.bytes)
                                                   : CRM_GetDrusselSfpData(board, pages.a0.bytes, pages.a2.bytes);
    pages.a0.isMissing = pages.a2.isMissing = status != RM_STATUS_OK;
    return pages;
}

// Decodes the pages into the summary, and copies them to the caller's buffers. Returns RM_STATUS_ERROR if both pages
// are missing.
static RM_STATUS copyAndDecodeTransceiverPages(int board, TransceiverPages pages, uint8_t* pageA0, uint8_t* pageA2,
                                               RM_SFF_SUMMARY& summary)
{
    if (pages.a0.isMissing && pages.a2.isMissing)
        return RM_STATUS_ERROR;
    detectQsfpAndClearUnreadablePages(pages);
    convertPagesToHostByteOrder(AdapterFamily(board), pages);
    if (!pages.a0.isMissing)
        memcpy(pageA0, pages.a0.bytes, SFF_PAGE_SIZE);
    if (!pages.a2.isMissing)
        memcpy(pageA2, pages.a2.bytes, SFF_PAGE_SIZE);
    decodeTransceiverPages(pages, summary);
    return RM_STATUS_OK;
}

// Reads the pages of a port's transceiver, and decodes them into the summary.
RM_STATUS BFS_ReadLmsd(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary)
{
    // Some modules only report that their speeds are in another byte. This function does not read the other byte, but
    // reports two fixed speeds.
    constexpr uint8_t SPEEDS_IN_OTHER_BYTE = 0x02, SPEED_16G = 0x20, SPEED_32G = 0x08;
    if (const RM_STATUS failed =
            copyAndDecodeTransceiverPages(board, readTransceiverPagesOfBoard(board), pageA0, pageA2, *summary))
        return failed;
    if (summary->SerialIdValid && !summary->Qsfp && summary->FcSpeeds == SPEEDS_IN_OTHER_BYTE)
        summary->FcSpeeds |= SPEED_16G | SPEED_32G;
    return RM_STATUS_OK;
}

// Reads and decodes the pages of one lane's transceiver. A lane is one link of a port that uses several links.
RM_STATUS BFS_ReadLmsdV2(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary, int lane)
{
    const TransceiverPages pages = readBothTransceiverPages([=](int address, uint32_t* length, uint8_t* bytes) {
        return BFS_GenericDumpV3(board, KDL_DUMP_TRANSCEIVER, address, lane, SFF_PAGE_SIZE, length, bytes);
    });
    return copyAndDecodeTransceiverPages(board, pages, pageA0, pageA2, *summary);
}

// Reads the pages of a converged adapter's transceiver from the management service.
RM_STATUS CRM_GetDrusselSfpData(int board, uint8_t* pageA0, uint8_t* pageA2)
{
    HBA_NAME function;
    if (const int failed = RizGetWwpn(board, &function))
        return RM_STATUS(failed);
    uint32_t adapterTag = 0, portTag = 0;
    if (const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(function, &adapterTag, &portTag))
        return failed;
    MAL_PortProperties properties{};
    if (const RM_STATUS failed = MAL_GetPortPhysicalProperties(int32_t(portTag), &properties))
        return failed;
    memcpy(pageA0, properties.pageA0, SFF_PAGE_SIZE);
    memcpy(pageA2, properties.pageA2, SFF_PAGE_SIZE);
    return RM_STATUS_OK;
}

// ---- Records

// Prepares the record before a transceiver is read, and finds the board of the port. `call` is the name of the calling
// function, for the log.
static RM_STATUS setSffDataVersionAndFindBoard(HBA_NAME port, RM_SFF_DATA& data, uint32_t capacity, int& board,
                                               const char* call)
{
    data.version = SFF_DATA_VERSION;
    if (capacity < sizeof data) {
        trace(TRACE_DETAIL, "%s: : not enough memory allocated for buffer passed in.", call);
        return RM_STATUS_ERROR_SMALL_BUFFER;
    }
    board = RizGetBoardNumber(&port);
    if (board >= 0)
        return RM_STATUS_OK;
    LogMessage2(LogFp, "%s : bad status back from attempt to get HBA board number.", call);
    return RM_STATUS_ERROR_INVALID_HANDLE;
}

// Returns true if the port uses a trunk (several links that work as one port). Returns false if it does not, or if the
// trunk cannot be read.
static bool isTrunked(HBA_NAME port)
{
    int active = 0;
    RM_TRUNK_INFO trunk{};
    // CRM_GetTrunkInfo() also fails if the links of the adapter do not form valid trunks.
    return CRM_IsTrunkingActive(port, &active) == RM_STATUS_OK && active &&
           CRM_GetTrunkInfo(port, &trunk) == RM_STATUS_OK;
}

RM_STATUS CRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size)
{
    if (lacksFeature(port, FEATURE_TRANSCEIVER))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (isTrunked(port))
        return RM_STATUS_ERROR_TRUNKING_ENABLED;
    int board = 0;
    if (const RM_STATUS failed = setSffDataVersionAndFindBoard(port, *data, *size, board, __func__))
        return failed;
    const RM_STATUS status = BFS_ReadLmsd(board, data->pageA0, data->pageA2, &data->summary);
    *size = status ? 0 : sizeof *data;
    if (status)
        trace(TRACE_DETAIL, "CRM_GetSffData: bad status back from dump link module data.");
    return status;
}

RM_STATUS CRM_GetTrunkedSffData(HBA_NAME port, uint32_t lane, RM_SFF_DATA* data, uint32_t* size)
{
    if (lacksFeature(port, FEATURE_TRANSCEIVER))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    int board = 0;
    if (const RM_STATUS failed = setSffDataVersionAndFindBoard(port, *data, *size, board, __func__))
        return failed;
    const RM_STATUS status = BFS_ReadLmsdV2(board, data->pageA0, data->pageA2, &data->summary, int(lane));
    *size = sizeof *data;  // also after a failure, unlike in CRM_GetSffData()
    if (status)
        trace(TRACE_DETAIL, "CRM_GetTrunkedSffData: bad status back from dump link module data.");
    return status;
}
