#include "rmapi/firmware/checks/ImageFile.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstring>

#include "common/security/FirmwareFiles.h"

// ---- File names

namespace {

struct Extension {
    std::string_view lowerCase, upperCase;
    FileKind kind;

    bool isPartOf(std::string_view path) const
    {
        return path.find(lowerCase) != path.npos || path.find(upperCase) != path.npos;
    }
    bool isEndOf(std::string_view path) const { return path.ends_with(lowerCase) || path.ends_with(upperCase); }
};
constexpr Extension EXTENSIONS[] = {{".all", ".ALL", KIND_ALL}, {".prg", ".PRG", KIND_PRG}, {".dwc", ".DWC", KIND_DWC},
                                    {".bwc", ".BWC", KIND_BWC}, {".fwc", ".FWC", KIND_FWC}, {".ufi", ".UFI", KIND_UFI},
                                    {".grp", ".GRP", KIND_GRP}};

template <typename Test>
FileKind findFirstMatchingFileKind(Test test)
{
    const auto found = std::ranges::find_if(EXTENSIONS, test);
    return found == std::end(EXTENSIONS) ? KIND_NONE : found->kind;
}

}  // namespace

FileKind fileKindByExtension(std::string_view path)
{
    return findFirstMatchingFileKind([&](const Extension& extension) { return extension.isEndOf(path); });
}

FileKind findFileKindByAnyExtensionInPath(std::string_view path)
{
    return findFirstMatchingFileKind([&](const Extension& extension) { return extension.isPartOf(path); });
}

bool containsExtension(std::string_view path, FileKind kind)
{
    return findFirstMatchingFileKind([&](const Extension& extension) {
               return extension.kind == kind && extension.isPartOf(path);
           }) != KIND_NONE;
}

const char* getImageKindName(uint32_t kind)
{
    switch (kind) {
        case FILE_TYPE_AWC:
            return "AWC";
        case FILE_TYPE_DWC:
            return "DWC";
        case FILE_TYPE_BWC:
            return "BWC";
        case FILE_TYPE_FWC:
            return "FWC";
        default:
            return nullptr;
    }
}

// ---- Copy in memory

static bool copyFileContent(const Descriptor& from, const Descriptor& to)
{
    constexpr size_t MAX_FILE_SIZE = 256 << 20;
    char piece[1 << 16];
    size_t copiedSize = 0;
    for (;;) {
        const ssize_t bytesRead = read(from.get(), piece, sizeof piece);
        if (bytesRead <= 0)  // the end of the file, or a failure; the copy is later read from its start
            return bytesRead == 0 && lseek(to.get(), 0, SEEK_SET) == 0;
        copiedSize += bytesRead;
        if (copiedSize > MAX_FILE_SIZE || !writeAll(to.get(), {piece, size_t(bytesRead)}))
            return false;
    }
}

// Opens a copy of the file in memory. Another process cannot change this copy during a download.
ImageFile openImageFile(const char* path)
{
    // The path may contain symbolic links of other users (see FilesLinks.h), because the function only reads the file.
    constexpr bool FOLLOWS_FOREIGN_LINKS = true;
    const Descriptor file = openFirmwareFile(path, FOLLOWS_FOREIGN_LINKS);
    Descriptor copy(file ? memfd_create("image", MFD_CLOEXEC) : -1);
    ImageFile image(copy && copyFileContent(file, copy) ? fdopen(copy.get(), "rb") : nullptr, fclose);
    if (image)
        copy.release();  // the stream closes the descriptor
    return image;
}

// ---- Parts of a file

bool seekTo(FILE* file, uint64_t offset)
{
    return fseeko(file, static_cast<off_t>(offset), SEEK_SET) == 0;
}

uint64_t getReadPosition(FILE* file)
{
    return static_cast<uint64_t>(ftello(file));
}

uint32_t readHeader(FILE* file, Aif_header& header)
{
    return readImageWords(file, &header, sizeof header);
}

uint32_t readHeader(FILE* file, Image_header& header)
{
    return ReadPRGImageHeader(file, reinterpret_cast<uint8_t*>(&header));
}

uint32_t checkMinFileLength(FILE* file, uint64_t length)
{
    if (!seekTo(file, length - 1))
        return IMAGE_FILE_ERROR;
    return fgetc(file) == EOF ? IMAGE_END_OF_FILE : 0;
}

uint32_t checkFileChecksum(FILE* file, uint64_t offset, uint64_t size)
{
    const uint64_t words = size / 4;
    // ValidateFileChecksum() always reads at least one word, so it cannot check a part without words.
    if (words == 0 || words > UINT_MAX)
        return IMAGE_CHECKSUM_UNREADABLE;
    const auto indexOfLastWord = static_cast<unsigned>(words - 1);
    return seekTo(file, offset) ? ValidateFileChecksum(file, indexOfLastWord) : IMAGE_FILE_ERROR;
}

bool hasGoodChecksum(const Image_header& header)
{
    uint32_t words[sizeof header / 4];
    memcpy(words, &header, sizeof words);
    // The checksum includes all words from the second to the last one.
    const uint32_t* lastWord = std::end(words) - 1;
    return ValidateChecksum(words + 1, lastWord) == 0;
}

// ---- Images and programs in a file

bool ImageWalker::next(AbsoluteImage& image)
{
    image = {.offset = m_next};
    // If the file ends in the header, readHeader() fails, but has read the words before the end.
    const uint32_t failed = seekTo(m_file, m_next) ? readHeader(m_file, image.header) : IMAGE_FILE_ERROR;
    const bool beginsLikeImage = image.header.compress_br == NOP_IMAGE_TYPE;  // each image begins with this word
    if (!failed && beginsLikeImage) {
        // image.size() includes header.rwsize. But the next image begins as if rwsize were 0. The reason is unknown.
        m_next += image.size(m_checksumKind) - image.header.rwsize;
        return true;
    }
    if (failed == IMAGE_END_OF_FILE)
        m_endReason = beginsLikeImage ? HEADER_CUT_SHORT : FILE_ENDS;
    else
        m_endReason = failed ? UNREADABLE : NO_IMAGE;
    return false;
}

ProgramWalker findProgramsInImage(FILE* file, const AbsoluteImage& dwcImage)
{
    // An additional word may precede the first program. In the additional word, a bit is set that is never set in the
    // length of a program.
    uint32_t firstWord = 0;
    const bool hasAdditionalWord = seekTo(file, dwcImage.bodyOffset()) &&
                                   readImageWords(file, &firstWord, sizeof firstWord) == 0 && firstWord & NO_LENGTH_BIT;
    const uint64_t firstProgram = dwcImage.bodyOffset() + (hasAdditionalWord ? sizeof firstWord : 0);
    const uint64_t end = dwcImage.bodyOffset() + dwcImage.bodySize();
    return {file, firstProgram, end};
}
