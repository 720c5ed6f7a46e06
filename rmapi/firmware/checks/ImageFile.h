// Reads firmware files for the older adapters.
//
// There are two kinds of files. A relative image is a single program. An absolute image is a header, a body and a
// checksum word, which is missing in files with some names (see GetFileChecksumType). The body of a DWC image consists
// of programs, sometimes after one pad word.
//
// A .all file is a chain of absolute images, with one more checksum word at the end.
#pragma once

#include <memory>
#include <string_view>

#include "rmapi/adapters/flash/Images.h"

enum FileKind {
    KIND_NONE = 0,
    KIND_ALL = 1,
    KIND_DWC = 2,
    KIND_BWC = 3,
    KIND_FWC = 4,
    KIND_PRG = 5,
    KIND_UFI = 10,
    KIND_GRP = 14,
};
// Returns the kind of a file by the end of its path. Extensions are in lower-case or in upper-case letters.
FileKind fileKindByExtension(std::string_view path);
// Returns the first kind, in the order of an internal list, whose extension is anywhere in the path.
FileKind findFileKindInPath(std::string_view path);
// Returns whether the extension of this kind is anywhere in the path.
bool containsExtension(std::string_view path, FileKind kind);

constexpr size_t SHORTEST_IMAGE_PATH = 4, LONGEST_IMAGE_PATH = 255;
constexpr int WITH_CHECKSUMS = 1;  // a value that GetFileChecksumType() returns

using ImageFile = std::unique_ptr<FILE, int (*)(FILE*)>;
// Copies a file to memory and opens the copy. Nobody else can change the copy, so a download writes exactly what was
// checked before. Returns null if the path is not a regular file, or if the file has more than 256 MB.
ImageFile openImageFile(const char* path);

bool seekTo(FILE* file, uint64_t offset);
uint64_t positionOf(FILE* file);
// Calls read() and then restores the position of the file. Returns the result of read(), or IMAGE_FILE_ERROR if the
// position cannot be restored.
template <typename Read>
uint32_t readKeepingPosition(FILE* file, Read read)
{
    const uint64_t position = positionOf(file);
    const uint32_t result = read();
    return seekTo(file, position) ? result : IMAGE_FILE_ERROR;
}

// These functions return 0, IMAGE_END_OF_FILE or IMAGE_FILE_ERROR, and change the position of the file.
uint32_t readHeader(FILE* file, Aif_header& header);  // sets the words behind the end of the file to 0
uint32_t readHeader(FILE* file, Image_header& header);
uint32_t checkMinLength(FILE* file, uint64_t length);  // IMAGE_END_OF_FILE if the file is shorter than length
// Checks the checksum of a part of the file. Returns 0 if it is correct, and otherwise the result of
// ValidateFileChecksum(). Ignores up to three bytes at the end that are not a whole word.
uint32_t checkChecksum(FILE* file, uint64_t offset, uint64_t size);
bool hasGoodChecksum(const Image_header& header);

// Returns for example "AWC" for FILE_TYPE_AWC, and null for a value that is not in AifKind.
const char* imageKindName(uint32_t kind);

struct AbsoluteImage {
    uint64_t offset;
    Aif_header header;

    uint64_t bodyOffset() const { return offset + sizeof header; }
    uint64_t bodySize() const { return uint64_t{header.rosize} + header.rwsize; }
    uint64_t size(int checksumKind) const
    {
        return sizeof header + bodySize() + (checksumKind == WITH_CHECKSUMS ? 4 : 0);
    }
};
// Returns the image whose header was just read from the file.
inline AbsoluteImage imageFromHeader(FILE* file, const Aif_header& header)
{
    return {positionOf(file) - sizeof header, header};
}

// Finds the absolute images of a file, one after the other. After next(), the position of the file is behind the header
// of the image.
class ImageWalker {
public:
    enum End { FILE_ENDS, HEADER_CUT_SHORT, NO_IMAGE, UNREADABLE };

    ImageWalker(FILE* file, int checksumKind) : m_file(file), m_checksumKind(checksumKind) {}
    // Returns false after the last image. Then image contains the data that follow the last image, and end() returns
    // why the search has ended.
    bool next(AbsoluteImage& image);
    End end() const { return m_end; }
    uint64_t chainLength() const { return m_next; }  // from the start of the file to the end of the last image
    uint32_t checkChainChecksum() const { return checkChecksum(m_file, 0, m_next + 4); }

private:
    FILE* m_file;
    int m_checksumKind;
    uint64_t m_next = 0;
    End m_end = FILE_ENDS;
};

// Returns a walker over the programs in a DWC image.
ProgramWalker programsOf(FILE* file, const AbsoluteImage& dwc);
