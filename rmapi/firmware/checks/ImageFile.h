// Reads firmware files for the older adapters (SLI-3).
//
// A relative image is a single program. An absolute image consists of a header, a body and a checksum word, which is
// missing in some files (see GetFileChecksumType()). There are four kinds of absolute images:
//
// - AWC images contain the kernel.
// - DWC images contain programs. An additional word may precede the first program.
// - BWC images contain boot code.
// - FWC images contain other firmware, which only one family needs.
//
// A .all file consists of several absolute images, and a checksum word for the whole file.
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
// Returns the kind of a file by its extension. The extension must be in lower-case or in upper-case letters, but not in
// both.
FileKind fileKindByExtension(std::string_view path);
// Like fileKindByExtension(), but the extension may be anywhere in the path. If the path contains several extensions,
// the order in the table EXTENSIONS decides.
FileKind findFileKindByAnyExtensionInPath(std::string_view path);
// Returns whether the path contains the extension of this kind. The extension may be anywhere in the path.
bool containsExtension(std::string_view path, FileKind kind);

constexpr size_t SHORTEST_IMAGE_PATH = 4, LONGEST_IMAGE_PATH = 255;
constexpr int WITH_CHECKSUMS = 1;  // a result of GetFileChecksumType()

using ImageFile = std::unique_ptr<FILE, int (*)(FILE*)>;
// Copies a file to memory and opens the copy, so that a download writes exactly the data that it has checked. Returns
// null if the path is not a regular file, or if the file is larger than 256 MB.
ImageFile openImageFile(const char* path);

bool seekTo(FILE* file, uint64_t offset);
uint64_t getReadPosition(FILE* file);
// Calls read() and then restores the read position of the file. Returns the result of read(), or IMAGE_FILE_ERROR if
// the position cannot be restored.
template <typename Read>
uint32_t readKeepingPosition(FILE* file, Read read)
{
    const uint64_t position = getReadPosition(file);
    const uint32_t result = read();
    return seekTo(file, position) ? result : IMAGE_FILE_ERROR;
}

// Reads a header at the read position of the file. Returns 0, IMAGE_END_OF_FILE if the file is too short, or
// IMAGE_FILE_ERROR if it cannot be read.
uint32_t readHeader(FILE* file, Aif_header& header);  // fills the missing words with 0 if the file is too short
uint32_t readHeader(FILE* file, Image_header& header);
// Checks that the file has at least this length. Returns the same codes as readHeader(). Changes the read position.
uint32_t checkMinFileLength(FILE* file, uint64_t length);
// Returns 0 if the checksum of this part of the file is correct. If the size is not a multiple of 4, ignores the last
// bytes. Changes the read position.
uint32_t checkFileChecksum(FILE* file, uint64_t offset, uint64_t size);
bool hasGoodChecksum(const Image_header& header);

// Returns for example "AWC" for FILE_TYPE_AWC, and null for a value that is not in AifKind.
const char* getImageKindName(uint32_t kind);

struct AbsoluteImage {
    uint64_t offset;
    Aif_header header;

    uint32_t kind() const { return header.zinit_br; }  // this field contains an AifKind, unless the file is damaged
    bool hasKernel() const { return kind() == FILE_TYPE_AWC; }
    bool hasPrograms() const { return kind() == FILE_TYPE_DWC; }
    bool hasBootCode() const { return kind() == FILE_TYPE_BWC; }
    uint64_t bodyOffset() const { return offset + sizeof header; }
    uint64_t bodySize() const { return uint64_t{header.rosize} + header.rwsize; }
    uint64_t size(int checksumKind) const
    {
        return sizeof header + bodySize() + (checksumKind == WITH_CHECKSUMS ? 4 : 0);
    }
};
// Returns the image to which the header belongs. The read position of the file must be at the first byte after the
// header.
inline AbsoluteImage imageFromHeader(FILE* file, const Aif_header& header)
{
    return {getReadPosition(file) - sizeof header, header};
}

// Finds the absolute images of a file, one after the other. After next(), the read position of the file is after the
// header of the image.
class ImageWalker {
public:
    // The reason why there are no more images
    enum EndReason {
        FILE_ENDS,
        HEADER_CUT_SHORT,  // the file ends in the header of an image
        NO_IMAGE,          // the data that follow are not an image
        UNREADABLE,
    };

    ImageWalker(FILE* file, int checksumKind) : m_file(file), m_checksumKind(checksumKind) {}
    // Returns false if there are no more images. Then endReason() returns the reason, and `image` contains the data
    // that follow the last image.
    bool next(AbsoluteImage& image);
    EndReason endReason() const { return m_endReason; }
    uint64_t lengthOfAllImages() const { return m_next; }  // the length of all images that next() has found
    // Checks the checksum of all images together, which is in the word after the last image.
    uint32_t checkChecksumOfAllImages() const { return checkFileChecksum(m_file, 0, m_next + sizeof(uint32_t)); }

private:
    FILE* m_file;
    int m_checksumKind;
    uint64_t m_next = 0;
    EndReason m_endReason = FILE_ENDS;
};

// Finds the programs in a DWC image, one after the other (see ProgramWalker).
ProgramWalker findProgramsInImage(FILE* file, const AbsoluteImage& dwcImage);
