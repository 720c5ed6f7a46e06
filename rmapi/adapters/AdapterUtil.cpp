/*
 * Gathers small helpers for other adapter code: status translation, tests of port names, host
 * addresses and user ids, parsing of VPD text, and byte order changes. None of them keeps state
 * between calls, but the sense data conversion depends on the global gHostEndian. The VPD search
 * cuts its text piece by piece with cutPiece and turns the pieces into numbers with readByte,
 * which uses HexToInt. SwapScsiSenseBlock leaves the reversal of its two numbers to SwapDataBlock.
 */
#include "rmapi/adapters/AdapterUtil.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>

#include "MakerIds.h"
#include "RmHost.h"
#include "common/Bytes.h"
#include "platform/kdl/Kdl.h"
#include "rmapi/adapters/Mailbox.h"
#include "rmapi/remote/AddressTable.h"

// ---- DH-CHAP

void mapDhchapStatus(uint32_t* status)
{
    static constexpr struct {
        uint32_t driver;
        RM_STATUS status;
    } STATUSES[] = {
        {0x0000, 0},  {0x8001, 70}, {0x8002, 87}, {0x8003, 88}, {0x8004, 71}, {0x8005, 72}, {0x8006, 73}, {0x8007, 74},
        {0x8008, 75}, {0x8009, 76}, {0x800A, 77}, {0x800B, 78}, {0x800C, 79}, {0x800D, 80}, {0x800E, 81}, {0x800F, 82},
        {0x8010, 83}, {0x8011, 84}, {0x8030, 85}, {0x8031, 86}, {0x8032, 93}, {0x8033, 95}, {0x8034, 94}, {0x8040, 96},
    };
    // A code without a row becomes RM_STATUS_ERROR, so a status must be mapped only once: 0x8001
    // gives 70, but mapping 70 again gives the error.
    const auto* row = std::find_if(std::begin(STATUSES), std::end(STATUSES),
                                   [=](const auto& candidate) { return candidate.driver == *status; });
    *status = row == std::end(STATUSES) ? RM_STATUS(RM_STATUS_ERROR) : row->status;
}

// ---- Whose port, which host, which user

bool IsDovovePort(const HBA_NAME* port)
{
    // In names of this form the company id follows the first 16 bits: 24:00:AA:BB:CC and so on
    // gives 0xAABBCC.
    return (port->wwn[2] << 16 | port->wwn[3] << 8 | port->wwn[4]) == MAKER_COMPANY_ID;
}

bool IsDovoveHBA(const HBA_NAME*)
{
    return true;
}

bool IsProxyLocalhost(HBA_NAME host)
{
    static constexpr uint8_t LOCALHOST[] = {127, 0, 0, 1};
    RM_IP_INFO info{};
    return findIpAddress(host, &info) == RM_STATUS_OK && memcmp(info.address, LOCALHOST, sizeof LOCALHOST) == 0;
}

bool IsPrivilegedUser()
{
    // A set-user-ID program started by an ordinary user does not count as privileged, which
    // geteuid would allow.
    return getuid() == 0;
}

// ---- Vital product data

int TVXKDLGetVPD(int board, void* record, uint32_t)
{
    return GetVPDInfo(board, static_cast<KdlVpdInfo*>(record));
}

int HexToInt(char digit)
{
    // Relies on the ASCII order of digits, capitals and small letters, so 'c' gives 99 - 97 + 10 =
    // 12. The caller must have checked the digit.
    if (digit <= '9')
        return digit - '0';
    return digit > 'Z' ? digit - 'a' + 10 : digit - 'A' + 10;
}

// Cuts the text up to the delimiter, or all of it, off and drops the delimiter.
static std::string_view cutPiece(std::string_view& text, char delimiter)
{
    const std::string_view piece = text.substr(0, text.find(delimiter));
    // Without a delimiter the piece is the whole text, and the minimum keeps the cut inside it:
    // for "0X05" that is min(5, 4), which leaves the text empty.
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
}

// The last two of the hexadecimal digits that the text begins with.
static uint8_t readByte(std::string_view text)
{
    uint8_t value = 0;
    // Older digits are shifted out of the byte: "2FF" passes through 0x02 and 0x2F to 0xFF. A text
    // without leading digits gives 0.
    for (size_t i = 0; i < text.size() && isxdigit(static_cast<unsigned char>(text[i])); ++i)
        value = uint8_t(value << 4 | HexToInt(text[i]));
    return value;
}

int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t value)
{
    constexpr size_t LIMIT = 256;
    std::string_view text(programTypes, strnlen(programTypes, LIMIT));
    // Whatever stands before the first 'T' belongs to no entry.
    cutPiece(text, 'T');
    while (!text.empty()) {  // an entry, such as "2:0X01,0X05 "
        std::string_view entry = cutPiece(text, 'T');
        if (readByte(cutPiece(entry, ':')) != type)
            continue;
        while (!entry.empty()) {
            std::string_view number = cutPiece(entry, ',');
            // With the prefix left on, readByte would stop at the 'X' and give 0 for "0X05".
            number.remove_prefix(number.starts_with("0X") ? 2 : 0);
            if (readByte(number) == value)
                return 0;
        }
        // The first entry of the type decides; a later one of the same type is not searched.
        return 1;
    }
    return 1;
}

// ---- Byte order

int SwapDataBlock(void* destination, const void* source, uint32_t size)
{
    constexpr size_t WORD = sizeof(uint32_t);
    const size_t count = size / WORD;
    // Loading one way and storing the other reverses each word on any host. One to three bytes
    // left at the end are not written.
    for (size_t i = 0; i < count; ++i)
        storeBe(static_cast<uint8_t*>(destination) + WORD * i,
                loadLe<uint32_t>(static_cast<const uint8_t*>(source) + WORD * i));
    return int(count);
}

void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size)
{
    constexpr uint32_t SENSE_SIZE = 18;
    constexpr uint32_t INFORMATION = 3;
    constexpr uint32_t COMMAND_INFORMATION = 8;
    if (gHostEndian) {
        memmove(destination, source, std::min(size, SENSE_SIZE));
        return;
    }
    uint8_t sense[SENSE_SIZE];
    memcpy(sense, source, SENSE_SIZE);
    // The two numbers are swapped separately because the single byte at offset 7 lies between them
    // and must stay.
    SwapDataBlock(sense + INFORMATION, sense + INFORMATION, sizeof(uint32_t));
    SwapDataBlock(sense + COMMAND_INFORMATION, sense + COMMAND_INFORMATION, sizeof(uint32_t));
    memcpy(destination, sense, SENSE_SIZE);
}

int GetWinDriverNameByBoard(int, char*)
{
    return 1;
}
