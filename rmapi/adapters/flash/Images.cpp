#include "rmapi/adapters/flash/Images.h"

#include <algorithm>
#include <bit>
#include <string_view>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/outofservice/Restarts.h"

// ---- Words of a file

uint32_t readImageWords(FILE* file, void* words, size_t size)
{
    const size_t read = fread(words, 1, size, file);
    memset(static_cast<uint8_t*>(words) + read, 0, size - read);
    SwapDataBlock(words, words, static_cast<uint32_t>(size));  // the file contains big-endian words
    if (read == size)
        return 0;
    return feof(file) ? IMAGE_END_OF_FILE : IMAGE_FILE_ERROR;
}

static bool readImageWord(FILE* file, uint32_t& word)
{
    return readImageWords(file, &word, sizeof word) == 0;
}

// Returns IMAGE_ABSOLUTE if the image contains the whole flash of an adapter, and IMAGE_RELATIVE if it contains single
// programs. An absolute image begins with an Aif_header, whose first word is NOP_IMAGE_TYPE.
uint32_t GetImageType(FILE* file)
{
    const off_t position = ftello(file);
    uint32_t first = 0;
    rewind(file);
    if (!readImageWord(file, first) || fseeko(file, position, SEEK_SET) != 0)
        return IMAGE_FILE_ERROR;
    return first == NOP_IMAGE_TYPE ? IMAGE_ABSOLUTE : IMAGE_RELATIVE;
}

// In spite of its name, this function returns a family of adapters: the one for which an absolute image was built.
uint32_t GetAbsImageType(FILE* file, uint8_t* variant)
{
    // The second highest byte of the kernel's program id identifies the family. Families.h explains the family codes.
    constexpr struct {
        uint8_t id;
        uint32_t family;
    } FAMILIES[] = {
        {0x00, 0x1AE5}, {0x0A, 0x1AE5}, {0x10, 0xF700}, {0x1A, 0xF700}, {0x18, 0xF0E1}, {0x20, 0xF800}, {0x28, 0xF015},
        {0x30, 0xF085}, {0x38, 0xF0F5}, {0x40, 0xF900}, {0x4A, 0xF900}, {0x48, 0xF011}, {0x50, 0xF095}, {0x51, 0xF095},
        {0x58, 0xFE05}, {0x60, 0xF980}, {0x6A, 0xF980}, {0x70, 0xF098}, {0x71, 0xF098}, {0x72, 0xF180}, {0x78, 0xF100},
        {0x80, 0xFA00}, {0x8A, 0xFA00}, {0x90, 0xF0A5}, {0x91, 0xF0A5}, {0xA0, 0xFB00}, {0xA1, 0xFB00}, {0xA8, 0xF0D1},
        {0xB0, 0xF0A1}, {0xB1, 0xF0A1}, {0xC0, 0xFD00}, {0xCA, 0xFD00}, {0xCB, 0xFD00}, {0xD0, 0xF0D5}, {0xD1, 0xF0D5},
        {0xE0, 0xFE00}, {0xEA, 0xFE00}, {0xEB, 0xFE00}, {0xF0, 0xF0E5}, {0xF1, 0xF0E5},
    };
    uint32_t word = 0;
    if (fseeko(file, KERNEL_ID_OFFSET, SEEK_SET) != 0 || !readImageWord(file, word))
        return IMAGE_FILE_ERROR;
    const uint8_t id = static_cast<uint8_t>(word >> 16);
    // Some Ombrel and Caskel models accept only images with these ids. So the caller also receives the id.
    constexpr uint8_t OMBREL_VARIANT = 0xC0, CASKEL_VARIANT = 0xE0;
    if (variant && (id == OMBREL_VARIANT || id == CASKEL_VARIANT))
        *variant = id;
    for (const auto& row : FAMILIES) {
        if (row.id == id)
            return row.family;
    }
    return word;  // the family is unknown
}

uint32_t ReadPRGImageHeader(FILE* file, uint8_t header[48])
{
    constexpr int WORDS = sizeof(Image_header) / 4;
    constexpr uint32_t INVALID_ARGUMENT = 1;
    if (!file || !header)
        return INVALID_ARGUMENT;
    memset(header, 0, sizeof(Image_header));
    trace(TRACE_ENTRY, "[ReadPRGImageHeader]Dump PRG Header:");
    for (int i = 0; i < WORDS; ++i) {
        uint32_t word = 0;
        if (!readImageWord(file, word))
            return feof(file) ? IMAGE_END_OF_FILE : IMAGE_FILE_ERROR;
        storeLe(header + 4 * i, word);
        trace(TRACE_ENTRY, "Word %d: 0x%x", i, word);
    }
    return 0;
}

ProgramWalker::ProgramWalker(FILE* file, uint64_t start, uint64_t end) : m_file(file), m_next(start), m_end(0)
{
    if (fseeko(file, 0, SEEK_END) == 0) {
        const off_t fileSize = std::max<off_t>(ftello(file), 0);  // ftello() returns -1 after a failure
        m_end = std::min(end, static_cast<uint64_t>(fileSize));
    } else {
        m_failure = IMAGE_FILE_ERROR;
    }
}

// Reads the header of the next program. If there is none, the length in the header is 0. Returns 0, IMAGE_FILE_ERROR,
// or IMAGE_END_OF_FILE for an invalid length.
uint32_t ProgramWalker::read(Image_header& header)
{
    header = {};
    // After the last program, the file can contain some unused bytes. If they are too few for the length of a program,
    // there is no next program.
    if (m_next >= m_end || m_end - m_next < sizeof header.length)
        return 0;
    if (fseeko(m_file, static_cast<off_t>(m_next), SEEK_SET) != 0 ||
        ReadPRGImageHeader(m_file, reinterpret_cast<uint8_t*>(&header)) == IMAGE_FILE_ERROR)
        return IMAGE_FILE_ERROR;
    if (header.length & NO_LENGTH_BIT)  // erased or unused space, and not a program
        header.length = 0;
    const bool isTooShort = header.length < sizeof header;
    const bool isTooLong = header.length > m_end - m_next;
    return header.length && (isTooShort || isTooLong) ? IMAGE_END_OF_FILE : 0;
}

bool ProgramWalker::next(Image_header& header)
{
    if (!m_failure)
        m_failure = read(header);
    if (m_failure || header.length == 0)
        return false;
    m_offset = m_next;
    m_next += header.length;
    return true;
}

// ---- Checksums

// Only files with the ending "aif" or "AIF" contain no checksums. The ending begins after the first dot. "Aif" is not
// recognized.
int GetFileChecksumType(const char* name)
{
    enum { CHECKSUMS = 1, NO_CHECKSUMS = 2 };
    const std::string_view text = name;
    const size_t dot = text.find('.');
    const std::string_view kind = dot == text.npos ? "" : text.substr(dot + 1);
    return kind == "aif" || kind == "AIF" ? NO_CHECKSUMS : CHECKSUMS;
}

namespace {

class Checksum {
public:
    void add(uint32_t word) { m_register = std::rotl(m_register, 1) ^ word; }
    // Returns the checksum of the words so far: the word that makes m_register 0. If the last word was already the
    // right checksum, returns 0.
    uint32_t getDifference() const { return std::rotl(m_register, 1); }

private:
    uint32_t m_register = 0xAAAAAAAA;
};

}  // namespace

// Reads lastIndex + 1 words of the file. Returns 0 if the last word is the right checksum of the words before it.
uint32_t ValidateFileChecksum(FILE* file, unsigned lastIndex)
{
    const off_t position = ftello(file);
    Checksum checksum;
    uint32_t block[4096];
    for (uint64_t left = uint64_t{lastIndex} + 1; left;) {
        const size_t count = static_cast<size_t>(std::min<uint64_t>(left, std::size(block)));
        if (readImageWords(file, block, count * sizeof block[0]))
            return IMAGE_CHECKSUM_UNREADABLE;
        for (size_t i = 0; i < count; ++i)
            checksum.add(block[i]);
        left -= count;
    }
    if (fseeko(file, position, SEEK_SET) != 0)
        return IMAGE_FILE_ERROR;
    return checksum.getDifference();
}

// Checks the words from *first to *last. Returns 0 if *last is the right checksum of the words before it.
uint32_t ValidateChecksum(const uint32_t* first, const uint32_t* last)
{
    Checksum checksum;
    for (const uint32_t* word = first; word <= last; ++word)
        checksum.add(*word);
    return checksum.getDifference();
}

// ---- Other functions

// Copies words of 4 bytes, and reverses the bytes of each word. The length is in bytes.
void SwapBytes(const uint8_t* source, uint8_t* destination, unsigned short length)
{
    SwapDataBlock(destination, source, length);
}

// Brings the adapter back online, after a process had exclusive access to it.
void setOnline(int board)
{
    returnAdapterToDriver(board);
}
