#include "rmapi/diag/dumps/DumpFileSet.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "rmapi/adapters/boards/Families.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpWriters.h"

// Does the work of Dump_CreateDumpFiles(). Also stores the path of the files without the extension in `basePath`.
static RM_STATUS createAndLockDumpFiles(const std::string& id, FILE** text, FILE** records, FILE** chipLog,
                                        FILE** image, uint32_t family, bool textOnly, std::string& basePath)
{
    std::vector<const char*> extensions;
    std::vector<FILE**> streams;
    // Adds a file to `extensions` and `streams` if the dump needs this file.
    const auto addFile = [&](bool isNeeded, DumpFileKind kind, FILE** stream) {
        if (!isNeeded)
            return;
        extensions.push_back(DUMP_EXTENSIONS[kind]);
        streams.push_back(stream);
        if (stream)
            *stream = nullptr;
    };
    constexpr bool ALWAYS = true;
    const bool hasRecords = !supportsFirmwareDumps(family) && !textOnly && gDumpType != DUMP_FOR_TEMPERATURE;
    addFile(ALWAYS, DUMP_TEXT, text);
    addFile(hasRecords, DUMP_RECORDS, records);
    addFile(isTamrelBoard(family), DUMP_CHIP_LOG, chipLog);  // dumps with textOnly are never created for this family
    addFile(supportsFirmwareDumps(family) && !textOnly, DUMP_OBJECT_IMAGE, image);

    std::vector<FILE*> files;
    // The caller may pass a null pointer for the stream of a file, but only if the dump does not need this file.
    const bool lacksStream = std::ranges::count(streams, nullptr) > 0;
    if (lacksStream || createDumpFiles(prependHostName(id) + "_", extensions, basePath, files))
        return RM_STATUS_ERROR_CREATE_DUMP;
    for (size_t i = 0; i < files.size(); ++i) {
        tryLock(fileno(files[i]), F_WRLCK);  // hides the file from CRM_GetDumpFileNames() until it is complete
        *streams[i] = files[i];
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

// Closes the files. If a file is incomplete, removes all files, except a saved image and a text about a temperature
// event. Always removes an empty image.
RM_STATUS DumpFileSet::closeAndRemoveIncompleteFiles(bool writesEndMarks)
{
    if (writesEndMarks)
        Dump_TerminateDumpFiles(text, records, chipLog, m_family);
    const bool isImageUnsaved = image && !m_isImageSaved;
    bool hasFailed = isImageUnsaved && ftell(image) > 0;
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
