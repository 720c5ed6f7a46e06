#include "rmapi/diag/dumps/DumpFileSet.h"

#include <fcntl.h>
#include <unistd.h>

#include "rmapi/adapters/boards/Families.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpWriters.h"

// Does the work of Dump_CreateDumpFiles(). Also stores the path of the files without the extension in `basePath`. The
// pointer to a stream may be null if the dump does not need this file.
static RM_STATUS createAndLockDumpFiles(const std::string& id, FILE** text, FILE** records, FILE** chipLog,
                                        FILE** image, uint32_t family, bool textOnly, std::string& basePath)
{
    struct NeededFile {
        DumpFileKind kind;
        FILE** stream;
    };
    std::vector<NeededFile> neededFiles = {{DUMP_TEXT, text}};
    // A dump about a temperature event only consists of a text.
    const bool hasRecords = !supportsFirmwareDumps(family) && !textOnly && gDumpType != DUMP_FOR_TEMPERATURE;
    if (hasRecords)
        neededFiles.push_back({DUMP_RECORDS, records});
    if (isTamrelBoard(family))  // dumps with textOnly are never created for this family
        neededFiles.push_back({DUMP_CHIP_LOG, chipLog});
    if (supportsFirmwareDumps(family) && !textOnly)
        neededFiles.push_back({DUMP_OBJECT_IMAGE, image});

    bool lacksStream = false;
    std::vector<const char*> extensions;
    for (const auto& [kind, stream] : neededFiles) {
        extensions.push_back(DUMP_EXTENSIONS[kind]);
        if (stream)
            *stream = nullptr;
        else
            lacksStream = true;
    }
    std::vector<FILE*> files;
    if (lacksStream || createDumpFiles(prependHostName(id) + "_", extensions, basePath, files))
        return RM_STATUS_ERROR_CREATE_DUMP;
    for (size_t i = 0; i < files.size(); ++i) {
        tryLock(fileno(files[i]), F_WRLCK);  // hides the file from CRM_GetDumpFileNames() until it is complete
        *neededFiles[i].stream = files[i];
    }
    if (hasRecords) {
        const uint32_t firstWord = SID_BEGIN;
        Dump_WriteBufferToDmpFile(*records, &firstWord, sizeof firstWord, NO_SWAP);
    }
    return RM_STATUS_OK;
}

RM_STATUS Dump_CreateDumpFiles(const char* id, FILE** text, FILE** records, FILE** chipLog, FILE** image,
                               uint32_t family, bool textOnly)
{
    std::string basePath;
    return isPlainFileName(id) ? createAndLockDumpFiles(id, text, records, chipLog, image, family, textOnly, basePath)
                               : RM_STATUS_ERROR_CREATE_DUMP;
}

// Returns null for a dump about a temperature event: Dump_CreateDumpFiles() does not set this stream, so other programs
// may pass an uninitialized variable.
static FILE* getRecordsStreamIfInitialized(FILE* records)
{
    return gDumpType != DUMP_FOR_TEMPERATURE ? records : nullptr;
}

// Writes the line or the byte that ends each file.
RM_STATUS Dump_TerminateDumpFiles(FILE* text, FILE* records, FILE* chipLog, uint32_t family)
{
    constexpr char LAST_LINE[] = "Dump File End\n";
    Dump_WritePureStringToTxtFileNoLegend(text, LAST_LINE);
    if (isTamrelBoard(family))  // only these adapters have an FCoE chip
        Dump_WritePureStringToTxtFileNoLegend(chipLog, LAST_LINE);
    if (getRecordsStreamIfInitialized(records)) {
        fputc(SID_END, records);
        fflush(records);
    }
    return RM_STATUS_OK;
}

RM_STATUS Dump_CloseDumpFiles(FILE* text, FILE* records, FILE* chipLog, FILE* image, uint32_t)
{
    RM_STATUS status = RM_STATUS_OK;
    for (FILE* file : {text, getRecordsStreamIfInitialized(records), chipLog, image}) {
        if (!file)
            continue;
        // Other processes may read a file as soon as it is unlocked. So the file must be complete before that.
        const bool isWritten = fflush(file) == 0;
        tryLock(fileno(file), F_UNLCK);
        if (fclose(file) != 0 || !isWritten)
            status = RM_STATUS_ERROR_DUMP_NOT_CLOSED;
    }
    return status;
}

// ---- DumpFileSet

DumpFileSet::DumpFileSet(uint32_t family, FILE* callerStream)
    : text(callerStream), m_family(family), m_isCallerStream(callerStream)
{
}

RM_STATUS DumpFileSet::create(const std::string& id, bool textOnly)
{
    // If the caller has provided a stream for the text, the dump needs no files.
    return m_isCallerStream ? RM_STATUS_OK
                            : createAndLockDumpFiles(id, &text, &records, &chipLog, &image, m_family, textOnly, m_base);
}

RM_STATUS DumpFileSet::flushImageToDisk()
{
    // After a success, the caller deletes the dump on the adapter, so the image must be on the disk. For the text, it
    // is enough that no write has failed.
    if (fflush(image) != 0 || ferror(image) || ferror(text) || fsync(fileno(image)) != 0)
        return RM_STATUS_ERROR_WRITING_FILE;
    m_isImageSaved = ftell(image) > 0;  // the image is empty if the adapter stores no dump
    return RM_STATUS_OK;
}

// Closes the files, but not the stream of the caller. If a file is incomplete, removes all files, except a saved image
// and a text about a temperature event. Always removes an image that is not saved (see flushImageToDisk).
RM_STATUS DumpFileSet::closeAndRemoveIncompleteFiles(bool writesEndMarks)
{
    if (writesEndMarks)
        Dump_TerminateDumpFiles(text, records, chipLog, m_family);
    const bool isImageUnsaved = image && !m_isImageSaved;
    const bool isImageIncomplete = isImageUnsaved && ftell(image) > 0;  // an empty image is not a failure
    bool hasFailed = isImageIncomplete;
    for (FILE* file : {text, records, chipLog, image})
        hasFailed |= file && ferror(file);
    // Even an incomplete text about a temperature event is useful.
    const bool isTemperatureText = gDumpType == DUMP_FOR_TEMPERATURE && text && ftell(text) > 0;
    const bool isTextRemovable = text && !m_isCallerStream && !isTemperatureText;
    const bool hasRecords = records, hasChipLog = chipLog;
    const RM_STATUS closeStatus =
        Dump_CloseDumpFiles(m_isCallerStream ? nullptr : text, records, chipLog, image, m_family);
    text = records = chipLog = image = nullptr;
    const RM_STATUS status = hasFailed ? RM_STATUS_ERROR_WRITING_FILE : closeStatus;

    const auto removeFileIf = [&](bool condition, DumpFileKind kind) {
        if (condition)
            removeDumpFile(m_base + DUMP_EXTENSIONS[kind]);
    };
    const bool isIncomplete = status != RM_STATUS_OK;
    removeFileIf(isIncomplete && isTextRemovable, DUMP_TEXT);
    removeFileIf(isIncomplete && hasRecords, DUMP_RECORDS);
    removeFileIf(isIncomplete && hasChipLog, DUMP_CHIP_LOG);
    removeFileIf(isImageUnsaved, DUMP_OBJECT_IMAGE);
    return status;
}
