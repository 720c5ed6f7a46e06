// Writes the sections of a dump that show the configuration regions of an older adapter. The regions are in its flash.
#include <algorithm>

#include "common/Bytes.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"

constexpr char HEADING[] = "Config Region Data";

static std::string formatRegionTitle(int region)
{
    static constexpr struct Title {
        int region;
        const char* text;
    } TITLES[] = {
        {0, "Non-volatile Params"},
        {4, "Wake-up Params"},
        {5, "PCI Config, Default"},
        {6, "PCI Config, Alternate 1"},
        {7, "PCI Config, Alternate 2"},
        {8, "Boot Params, x86, Basic"},
        {9, "Boot Params, x86, Extended"},
        {10, "Boot Params, EFI"},
        {14, "VPD"},
        {15, "Diagnostic Trace"},
        {17, "Physical Environment NV Params"},
        {21, "Saved Wakeup Params"},
        {32, "IEEE Address"},
    };
    const Title* title = std::ranges::find(TITLES, region, &Title::region);
    return formatText("Config Region %d: %s", region, title == std::end(TITLES) ? "reserved" : title->text);
}

// ---- The wake-up record (region 4)

RM_STATUS Dump_ConfigRegion_4_Decoded(FILE* text, const char*, const void* region, uint32_t size)
{
    static constexpr struct {
        const char* label;
        int words = 2;
    } FIELDS[] = {{"Initial Load"}, {"Flags", 1}, {"Boot Bios ID"}, {"SLI-1 ID"},
                  {"SLI-2 ID"},     {"SLI-3 ID"}, {"SLI-4 ID"},     {"E-Rom ID"}};
    ByteReader in(region, size);
    std::string value;
    for (const auto& [label, words] : FIELDS) {
        value += formatText("%s%-12s:", value.empty() ? "" : "\n ", label);
        for (int word = 0; word < words; ++word)
            value += formatText(" %08x", in.u32le());
    }
    return writeDumpSection({HEADING, formatRegionTitle(REGION_WAKEUP).c_str(), SID_CONFIG_REGION}, value, text);
}

// ---- Product data (region 14)
//
// The region is a list of items in the format of the PCI standard: a tag (1 byte), the length (2 bytes) and the data.

namespace {

enum ProductDataTag : uint8_t { NAME = 0x82, READ_ONLY = 0x90, WRITABLE = 0x91 };
constexpr size_t KEYWORD_SIZE = 2;

// Reads the next bytes from `in`, and returns a reader for these bytes. If `in` has fewer than `size` bytes, the result
// has fewer bytes, too.
ByteReader takeBytes(ByteReader& in, size_t size)
{
    size = std::min(size, in.remaining());
    return {in.take(size), size};
}

// Reads a text. If `in` has fewer than `size` bytes, the text consists of the remaining bytes.
std::string takeText(ByteReader& in, size_t size)
{
    return in.text(std::min(size, in.remaining()));
}

std::string formatReadOnlyVpdKeywords(ByteReader in)
{
    constexpr char CHECKSUM_KEYWORD[] = "RV";  // the last keyword of the list
    std::string lines;
    for (;;) {
        const std::string keyword = in.text(KEYWORD_SIZE);
        if (keyword.empty() || keyword == CHECKSUM_KEYWORD)
            return lines;
        const uint8_t size = in.u8();
        lines += "\n " + keyword + ": " + takeText(in, size);
    }
}

// Formats a keyword and its value from the writable part of the product data (VPD): an item with the tag WRITABLE. The
// value consists of bytes, not of text.
std::string formatWritableVpdKeywordAndValue(ByteReader& in)
{
    const std::string keyword = in.text(KEYWORD_SIZE);
    const size_t size = in.u8();
    if (!in.ok())
        return "";
    std::string line = "\n " + keyword + ": ";
    for (ByteReader bytes = takeBytes(in, size); bytes.remaining() > 0;)
        line += formatText("%02x ", bytes.u8());
    return line;
}

std::string formatProductData(ByteReader in)
{
    ByteReader firstItem = in;  // a copy, so that the loop below also begins at the first item
    if (firstItem.u8() != NAME)
        return "Bad VPD Data";
    for (std::string value;;) {
        const uint8_t tag = in.u8();
        const uint16_t size = in.u16le();
        if (!in.ok() || (tag != NAME && tag != READ_ONLY && tag != WRITABLE))
            return value;
        // A read-only item is a list of keywords, and `size` says where the list ends. A writable item is expected to
        // have exactly one keyword, which contains its own size.
        if (tag == NAME)
            value += "Name: " + takeText(in, size);
        else if (tag == READ_ONLY)
            value += formatReadOnlyVpdKeywords(takeBytes(in, size));
        else
            value += formatWritableVpdKeywordAndValue(in);
    }
}

}  // namespace

// Writes the decoded contents of region 14, the product data (VPD).
RM_STATUS Dump_ConfigRegion_14_Decoded(FILE* text, const char*, const void* region, uint32_t size)
{
    return writeDumpSection({HEADING, formatRegionTitle(REGION_VPD).c_str(), SID_CONFIG_REGION},
                            formatProductData({region, size}), text);
}

// ---- All regions

// Writes one region. Returns the status of the last write.
RM_STATUS Dump_ConfigRegion(int board, FILE* text, FILE* records, int region, const char* title)
{
    constexpr uint32_t WORDS_PER_LINE = 8, MAX_WORDS = 250;  // a dump omits the rest of a larger region
    trace(TRACE_DUMP, "\nEPT: Dump_ConfigRegion: Board=%d, Region=%d", board, region);
    uint32_t words[MAX_WORDS] = {};
    uint32_t size = sizeof words;
    if (const RM_STATUS failed = BFS_ReadConfigRegion(board, region, size, &size, words))
        return failed;
    trace(TRACE_DUMP, "\n RetByteCount=%x", size);
    size = std::min<uint32_t>(size, sizeof words);

    std::string value;
    for (uint32_t i = 0; i < size / 4; ++i)
        value += formatText("%s%08x, ", i > 0 && i % WORDS_PER_LINE == 0 ? "\n " : "", words[i]);
    RM_STATUS status = Dump_WriteStringToTxtFile(text, value.c_str(), HEADING, title);
    if (records)
        status = Dump_WriteHostBlockToDmpFile(records, words, size, SID_CONFIG_REGION, HEADING, title, NO_SWAP);
    if (region == REGION_WAKEUP)
        return Dump_ConfigRegion_4_Decoded(text, title, words, size);
    return region == REGION_VPD ? Dump_ConfigRegion_14_Decoded(text, title, words, size) : status;
}

// Writes all regions that can be read. Returns the status of the last region, whether or not the other regions could be
// read.
RM_STATUS Dump_ConfigRegions(int board, FILE* text, FILE* records)
{
    RM_STATUS status = RM_STATUS_OK;
    if (Options.debugMode & DEBUG_NO_REGION_DUMP)
        return status;
    for (int region = 0; region <= REGION_FACTORY_ADDRESS_SLI4; ++region)
        status = Dump_ConfigRegion(board, text, records, region, formatRegionTitle(region).c_str());
    return status;
}
