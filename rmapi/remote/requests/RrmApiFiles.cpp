#include "rmapi/remote/requests/RrmApiFiles.h"

#include <cstdio>
#include <string>

#include "common/Log.h"
#include "common/Settings.h"
#include "common/security/FirmwareFiles.h"
#include "rmapi/remote/ct/HostTurn.h"
#include "rmapi/remote/requests/ExchangeTraces.h"
#include "rmapi/remote/requests/FileNameBlock.h"
#include "rmapi/remote/transport/AddressTable.h"

enum : uint16_t { REQUEST_SEND_FILE = 0x133 };

constexpr int PATH_SIZE = 256;

// Opens a file of the local repository, and writes its path into `path`. If this fails, logs the failure and returns
// null.
static FILE* OpenLocalFile(const char* name, char path[PATH_SIZE])
{
    // Members of the management groups can create links in the repository. With a link to a file that only root may
    // read, a member could let root send this file.
    constexpr bool FOLLOWS_FOREIGN_LINKS = false;
    const int length = snprintf(path, PATH_SIZE, "%s%s", clientRepository, name);
    Descriptor opened = length < PATH_SIZE ? openFirmwareFile(path, FOLLOWS_FOREIGN_LINKS) : Descriptor();
    FILE* file = opened ? fdopen(opened.get(), "rb") : nullptr;
    if (file) {
        opened.release();
        trace(TRACE_REPOSITORY, INFO01_FILE_OPEN_OK, path);
        return file;
    }
    rm_printf(ERR01_FILE_OPEN_ERR, path);
    rm_fprintf(LogFp, ERR01_FILE_OPEN_ERR, path);
    return nullptr;
}

namespace {

// The file that is being sent. It is in the local repository.
class LocalFile {
public:
    explicit LocalFile(const char* name) : m_file(OpenLocalFile(name, m_path)) {}
    ~LocalFile();
    LocalFile(const LocalFile&) = delete;
    LocalFile& operator=(const LocalFile&) = delete;

    explicit operator bool() const { return m_file; }
    // Reads the next `size` bytes of the file, or fewer at its end. Returns false if the file cannot be read.
    bool read(std::string& part, size_t size);

private:
    char m_path[PATH_SIZE];
    FILE* const m_file;
};

}  // namespace

LocalFile::~LocalFile()
{
    if (!m_file)
        return;
    if (fclose(m_file) != 0)
        rm_fprintf(LogFp, ERR03_FILE_CLOSE_ERR, m_path);
    else
        trace(TRACE_REPOSITORY, INFO03_FILE_CLOSE_OK, m_path);
}

bool LocalFile::read(std::string& part, size_t size)
{
    part.resize(size);
    part.resize(fread(part.data(), 1, size, m_file));
    const bool failed = ferror(m_file);
    if (failed || isTracing(TRACE_REPOSITORY))
        rm_fprintf(LogFp, INFO04_FILE_READ, int(size), int(part.size()), feof(m_file) != 0, failed);
    if (failed)
        rm_fprintf(LogFp, "\nRRM_SendSoftwareResource: File Read Error!");
    return !failed;
}

enum FragmentFlags : uint32_t { FRAGMENT = 0x1, LAST_FRAGMENT = 0x2 };

// Sends one request of a file transfer. Returns the status that the agent reports.
static RM_STATUS sendFileTransferRequest(CtExchange& exchange, const char* traceName, HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t PORT = 24;  // offset in the payload
    constexpr uint32_t TIMEOUT_SECONDS = 5;
    exchange.getPayloadWriterAt(PORT).raw(port);
    const ExchangeTrace traces = {
        .name = traceName, .flagsBefore = TRACE_DETAIL, .flagsAfter = TRACE_DETAIL, .blanksAfterName = 1};
    if (RM_STATUS status = sendWithTraces(exchange, traces, host, port, TIMEOUT_SECONDS))
        return status;
    return exchange.getStatusFromVendorByte();
}

// Sends the first request of a file transfer. It contains the name that the file gets on the remote host.
static RM_STATUS startSendingFile(HBA_NAME host, HBA_NAME port, const std::string& name)
{
    constexpr uint32_t NAME_BLOCK = 32;  // offset in the payload
    CtExchange exchange(REQUEST_SEND_FILE, uint32_t(CT_GS3_HEADER_SIZE + NAME_BLOCK + getFileNameBlockSize(name)),
                        CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    writeFileName(exchange.getPayloadWriterAt(NAME_BLOCK), name);
    return sendFileTransferRequest(exchange, "RRM_SendSoftwareResource(1)", host, port);
}

static constexpr uint32_t FRAGMENT_DATA = 32;  // offset in the payload
static constexpr uint32_t FRAGMENT_SIZE = CT_REPLY_SIZE - CT_GS3_HEADER_SIZE - FRAGMENT_DATA;

static RM_STATUS sendFileFragment(HBA_NAME host, HBA_NAME port, uint16_t number, const std::string& data, bool isLast)
{
    const uint32_t size = uint32_t(CT_GS3_HEADER_SIZE + FRAGMENT_DATA + data.size());
    CtExchange exchange(REQUEST_SEND_FILE, size, CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    constexpr uint32_t FLAGS = 4, FRAGMENT_NUMBER = 8;  // offsets in the payload
    exchange.getPayloadWriterAt(FLAGS).u32be(isLast ? FRAGMENT | LAST_FRAGMENT : FRAGMENT);
    exchange.getPayloadWriterAt(FRAGMENT_NUMBER).u32be(number);
    exchange.getPayloadWriterAt(FRAGMENT_DATA).bytes(data.data(), data.size());
    trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: fragNum:%d. cSize=0x%08x=%08d. rdSize=0x%08x=%08d", number, size,
          int(size), uint32_t(data.size()), int(data.size()));
    if (isLast)
        trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: CCW_LAST_FRAG !!!!!");
    return sendFileTransferRequest(exchange, "RRM_SendSoftwareResource(2)", host, port);
}

static RM_STATUS sendFileContent(HBA_NAME host, HBA_NAME port, LocalFile& file)
{
    unsigned long sent = 0;
    std::string part;
    for (uint16_t number = 1;; ++number) {
        if (!file.read(part, FRAGMENT_SIZE))
            return RM_STATUS_ERROR_READING_RESOURCE;
        const bool isLast = part.size() < FRAGMENT_SIZE;
        sent += part.size();
        if (isLast)
            trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: File Read Complete: rdFileSize=0x%08lx=%08ld.", sent,
                  long(sent));
        else
            trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: rdFileSize=0x%08lx =%08ld. rdSize=0x%08lx=%08ld", sent,
                  long(sent), (unsigned long)part.size(), long(part.size()));
        const RM_STATUS status = sendFileFragment(host, port, number, part, isLast);
        if (isLast || status != RM_STATUS_OK)
            return status;
    }
}

RM_STATUS RRM_SendSoftwareResource(HBA_NAME host, HBA_NAME port, const char* remoteName, const char* localName,
                                   void* /* unused */)
{
    trace(TRACE_ENTRY, "\n\nRRM_SendSoftwareResource:");
    LocalFile file(localName);
    if (!file)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    RM_IP_INFO address;
    if (RM_STATUS status = findIpAddress(host, &address))
        return status;
    // Two threads must not send files to the same host at the same time (see HostTurn.h). So wait until other transfers
    // have finished, however long this takes.
    constexpr std::chrono::hours NO_TIME_LIMIT(1000);
    const HostTurn turn(address, NO_TIME_LIMIT, HostTurn::FILE_TRANSFER);
    const RM_STATUS status = startSendingFile(host, port, remoteName);
    return status == RM_STATUS_OK ? sendFileContent(host, port, file) : status;
}
