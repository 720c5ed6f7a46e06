// The one walk through a file for the older adapters: its absolute images, and the programs in them.
//
// An image is a header, a body and, unless the file's name says otherwise, a checksum word. A .all file is a chain of
// them with one more checksum behind it. The body of a DWC image is programs, perhaps behind one pad word.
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
// By a name's ending, in small or in capital letters; and by the first kind whose ending stands anywhere in it.
FileKind fileKindByExtension(std::string_view path);
FileKind findFileKindInPath(std::string_view path);
bool containsExtension(std::string_view path, FileKind kind);

constexpr size_t SHORTEST_IMAGE_PATH = 4, LONGEST_IMAGE_PATH = 255;
constexpr int WITH_CHECKSUMS = 1;  // of GetFileChecksumType

using ImageFile = std::unique_ptr<FILE, int (*)(FILE*)>;
// Over a copy that nobody else can change, so that what was checked is what is written. None for anything but a regular
// file, and for one above 256 MB.
ImageFile openImageFile(const char* path);

bool seekTo(FILE* file, uint64_t offset);
uint64_t positionOf(FILE* file);
// What read() gives, with the file's position as it was before; IMAGE_FILE_ERROR when that cannot be.
template <typename Read>
uint32_t readKeepingPosition(FILE* file, Read read)
{
    const uint64_t position = positionOf(file);
    const uint32_t result = read();
    return seekTo(file, position) ? result : IMAGE_FILE_ERROR;
}

// These give 0, IMAGE_END_OF_FILE or IMAGE_FILE_ERROR, and move the position.
uint32_t readHeader(FILE* file, Aif_header& header);  // what is missing is zero
uint32_t readHeader(FILE* file, Image_header& header);
uint32_t checkMinLength(FILE* file, uint64_t length);  // it is at least so long
// 0 when the whole words of these bytes are good; as ValidateFileChecksum.
uint32_t checkChecksum(FILE* file, uint64_t offset, uint64_t size);
bool hasGoodChecksum(const Image_header& header);

const char* imageKindName(uint32_t kind);  // "AWC" for FILE_TYPE_AWC; null for a word that is no AifKind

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
// The one whose header was just read.
inline AbsoluteImage imageFromHeader(FILE* file, const Aif_header& header)
{
    return {positionOf(file) - sizeof header, header};
}

// Goes along the images from the begin of a file. Each leaves the position behind its header.
class ImageWalker {
public:
    enum End { FILE_ENDS, HEADER_CUT_SHORT, NO_IMAGE, UNREADABLE };

    ImageWalker(FILE* file, int checksumKind) : m_file(file), m_checksumKind(checksumKind) {}
    // With false the image holds what stands in place of one, and end() tells what that is.
    bool next(AbsoluteImage& image);
    End end() const { return m_end; }
    uint64_t chainLength() const { return m_next; }  // the length of the chain so far
    uint32_t checkChainChecksum() const { return checkChecksum(m_file, 0, m_next + 4); }

private:
    FILE* m_file;
    int m_checksumKind;
    uint64_t m_next = 0;
    End m_end = FILE_ENDS;
};

ProgramWalker programsOf(FILE* file, const AbsoluteImage& dwc);
