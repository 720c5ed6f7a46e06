// Reads the vital product data (VPD) of an adapter, and converts them into entries.
//
// The raw data consist of resources in the format of the PCI standard: a tag of 1 byte, a length of 2 bytes, and the
// content, which can be a list of keywords.
//
// An entry has a keyword of 2 bytes, a length of 1 byte, and a text. A zero byte ends the list.
#include "rmapi/adapters/boards/ProductData.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "common/Bytes.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/cna/iscsi/Iscsi.h"

// ---- Conversion of raw data into entries

namespace {

enum Resource : uint8_t { IDENTIFIER = 0x82, READ_ONLY = 0x90, READ_WRITE = 0x91 };

class VpdConverter {
public:
    VpdConverter(const uint8_t* data, size_t size) : m_in(data, size) {}

    std::vector<uint8_t> convertToEntries()
    {
        while (convertResource()) {
        }
        return m_out;
    }

private:
    // The functions convert...() return false at the end of the raw data.
    bool convertResource()
    {
        const uint8_t tag = m_in.u8();
        const uint16_t length = m_in.u16le();
        if (!m_in.ok())
            return false;
        switch (tag) {
            case IDENTIFIER:
                // The key of an entry is usually a keyword of two bytes. The identifier has no keyword, so its key is
                // its tag, written twice.
                add({IDENTIFIER, IDENTIFIER}, m_in.text(length), uint8_t(length));
                return m_in.ok();
            case READ_ONLY:
                return convertKeywords(m_in.position() + length);
            case READ_WRITE:
                return convertFirstKeyword();
            default:  // an end tag, or data that convertFirstKeyword() has not converted
                return false;
        }
    }

    bool convertKeywords(size_t end)
    {
        while (m_in.position() < end) {
            const auto keyword = m_in.raw<Keyword>();
            if (!m_in.ok() || keyword.text[0] == 0 || (keyword.text[0] == 'R' && keyword.text[1] == 'V'))
                break;  // RV is the checksum, and only unused bytes follow
            const uint8_t length = m_in.u8();
            add(keyword, m_in.text(length), length);
        }
        m_in.seek(end);
        return m_in.ok();
    }

    // Converts only the first keyword of the writable data, into hexadecimal digits. A second keyword ends the
    // conversion, because convertResource() finds an unknown tag in its place.
    bool convertFirstKeyword()
    {
        constexpr size_t CHARACTERS_PER_BYTE = 3;  // two digits and a blank
        constexpr size_t MAX_BYTES = 255 / CHARACTERS_PER_BYTE;
        const auto keyword = m_in.raw<Keyword>();
        const uint8_t length = m_in.u8();
        const uint8_t* data = m_in.take(length);
        if (!data)
            return false;
        std::string text = hexText(data, std::min<size_t>(length, MAX_BYTES), " ");
        if (length)
            text += ' ';
        add(keyword, text, uint8_t(text.size()));
        return true;
    }

    struct Keyword {
        uint8_t text[2];
    };

    void add(Keyword keyword, std::string text, uint8_t length)
    {
        if (!m_in.ok())  // the raw data end in the middle of this entry
            return;
        // The text must not be empty, because a length of 0 would look like the end of the list.
        text.resize(std::max<uint8_t>(length, 1));
        m_out.insert(m_out.end(), {keyword.text[0], keyword.text[1], uint8_t(text.size())});
        m_out.insert(m_out.end(), text.begin(), text.end());
    }

    ByteReader m_in;
    std::vector<uint8_t> m_out;
};

}  // namespace

// Restores the byte order if an adapter returns the data as 32-bit numbers: the first tag is then at the end of the
// first number.
static void correctVpdByteOrder(uint8_t* data, uint32_t length)
{
    if (length >= 4 && data[0] != IDENTIFIER && data[3] == IDENTIFIER)
        SwapDataBlock(data, data, length);
}

// Replaces the raw data in the buffer by a list of entries. If the list is shorter, `length` keeps its value, and zeros
// follow the list.
static RM_STATUS convertVpdToEntries(uint8_t* data, uint32_t& length, uint32_t capacity)
{
    if (length > RM_VPD_SIZE)
        return RM_STATUS_ERROR_PARAM_VALUE;
    correctVpdByteOrder(data, length);
    if (length == 0 || data[0] != IDENTIFIER)
        return RM_STATUS_ERROR_INVALID_TAG;
    std::vector<uint8_t> entries = VpdConverter(data, length).convertToEntries();
    entries.push_back(0);  // without this zero, a reader would continue beyond the end of a full buffer
    if (entries.size() > std::min<uint32_t>(capacity, RM_VPD_SIZE))
        return RM_STATUS_ERROR_SMALL_BUFFER;
    std::fill_n(data, length, 0);
    std::copy(entries.begin(), entries.end(), data);
    length = std::max(length, uint32_t(entries.size() - 1));
    return RM_STATUS_OK;
}

RM_STATUS CRM_ConvertVPD(uint8_t* data, int length)
{
    // The raw data fill the whole buffer, so their length is also its capacity.
    const auto capacity = uint32_t(length);
    uint32_t dataLength = capacity;  // the caller does not need the new length, because a zero byte ends the list
    return convertVpdToEntries(data, dataLength, capacity);
}

const uint8_t* GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data, uint32_t dataSize)
{
    constexpr uint32_t KEY_SIZE = 2, HEADER_SIZE = 3;
    constexpr uint32_t MIN_KEY_BUFFER = 4, MIN_DATA_SIZE = 256;  // the caller's buffers also contain a final zero
    const uint8_t* header = position;                            // the key and the length
    if (keySize < MIN_KEY_BUFFER || dataSize < MIN_DATA_SIZE || header[0] == 0 || header[KEY_SIZE] == 0)
        return nullptr;
    const uint8_t length = header[KEY_SIZE];
    std::fill_n(key, keySize, 0);
    std::fill_n(data, dataSize, 0);
    std::copy_n(header, KEY_SIZE, key);
    std::copy_n(position + HEADER_SIZE, length, data);
    return position + HEADER_SIZE + length;
}

// ---- Reading

static RM_STATUS readVpdRegionThroughDriver(int board, uint8_t* data, uint32_t& length)
{
    constexpr int TRIES = 3;
    constexpr uint32_t PAUSE = 200'000;          // in microseconds
    constexpr uint32_t ANY_PORT = 0, START = 0;  // the port number does not matter for a region
    constexpr uint16_t NO_MAILBOX_STATUS = 0;
    for (int i = 0; i < TRIES; ++i) {
        if (i > 0)
            riz_usleep(PAUSE);
        std::fill_n(data, RM_VPD_SIZE, 0);
        length = RM_VPD_SIZE;
        const int result = KDL_IssueDumpMBox(board, KDL_DUMP_REGION, ANY_PORT, REGION_VPD, START, data, &length);
        updateReasonForNoReplyToLastCommand(result, NO_MAILBOX_STATUS);
        if (result == KDL_OK)
            return RM_STATUS_OK;
    }
    length = 0;
    return RM_STATUS_ERROR;
}

static RM_STATUS readRawVpd(const HBA_NAME& port, int board, uint8_t* data, uint32_t& length)
{
    constexpr uint32_t BYTES_TO_READ = 1000;  // only for SLI-3 adapters, which return at most 1024 bytes of a region
    const bool isNicOrIscsi = board >= MAX_BOARDS;
    if (isNicOrIscsi)
        return CRM_NIC_iSCSI_GetVPD(port, data, &length);
    const uint32_t family = AdapterFamily(board);
    if (isBandcoreFCoEBoard(family))
        return readVpdRegionThroughDriver(board, data, length);
    if (isDirezovFCoEBoard(family))
        return FFS_ReadVPD(board, "/vpd/fcoe_pf.vpd", data, RM_VPD_SIZE, &length);
    if (isDirezovFCBoard(family) || isZevudeBoard(family))
        return FFS_ReadVPD(board, "/vpd/fc_pf.vpd", data, RM_VPD_SIZE, &length);

    // An adapter that has stopped because it is too hot would not reply to the next command.
    uint32_t temperature = 0;
    if (GetBoardTemp(board, &temperature) == RM_STATUS_ERROR_HBA_OVERHEAT)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    trace(TRACE_ADAPTER, "EPT: CRM_GetVPD: Board=%d, Region=14", board);
    return BFS_ReadConfigRegion(board, REGION_VPD, BYTES_TO_READ, &length, data);
}

// Reads the vital product data (VPD) of a port, and converts them into a list of entries.
RM_STATUS GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    std::fill_n(buffer, *length, 0);

    uint8_t raw[RM_VPD_SIZE] = {};
    uint32_t rawLength = sizeof raw;
    if (const RM_STATUS failed = readRawVpd(port, board, raw, rawLength)) {
        // Some read operations set rawLength to 0 when they fail. Then the caller also receives the length 0.
        if (rawLength == 0)
            *length = 0;
        return failed;
    }
    if (rawLength > *length)
        return RM_STATUS_ERROR_MORE_DATA;
    std::copy_n(raw, rawLength, buffer);
    const uint32_t capacity = *length;
    *length = rawLength;
    return convertVpdToEntries(buffer, *length, capacity);  // also updates *length
}
