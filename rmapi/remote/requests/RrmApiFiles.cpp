#include "rmapi/remote/requests/RrmApiFiles.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "RmFirmware.h"
#include "common/FilesLinks.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/ct/HostTurn.h"
#include "rmapi/remote/transport/AddressTable.h"

enum RequestCode : uint16_t {
    REQUEST_DOWNLOAD = 0x123,
    REQUEST_DOWNLOAD_AS_TEST = 0x12C,
    REQUEST_SEND_FILE = 0x133,
    REQUEST_QUERY_ADAPTER = 0x151,
    REQUEST_ECHO = 0x1FF,
    REQUEST_REGISTER_HOST = 0x460,
    REQUEST_HOST_ADDRESSES = 0x461,
};

// The traces around an exchange, each under bits of its own.
struct ExchangeTrace {
    const char* name;
    uint32_t before, after;
    int blanks = 2;
};

static RM_STATUS issueTraced(CtExchange& exchange, const ExchangeTrace& texts, HBA_NAME host, HBA_NAME port,
                             uint32_t timeoutSeconds)
{
    trace(texts.before, "\n%s: Before call IssueMgmtCmd: rSize=%08x", texts.name, CT_REPLY_SIZE);
    const RM_STATUS status = exchange.issue(host, port, timeoutSeconds);
    trace(texts.after, "\n%s:%*sAfter call IssueMgmtCmd: rSize=%08x", texts.name, texts.blanks, "",
          exchange.announced());
    return status;
}

// ---- Echo

static uint8_t patternByte(const RM_TestRecord& record, uint32_t position)
{
    enum { INDEX_WORDS = 0, INDEX_BYTES = 1, FIXED_WORD = 2 };
    const bool inWord = position < uint32_t(record.length) / 4 * 4;
    const uint32_t shift = position % 4 * 8;
    switch (record.patternKind) {
        case INDEX_WORDS:
            return inWord ? uint8_t(position / 4 >> shift) : 0;
        case INDEX_BYTES:
            return uint8_t(position);
        case FIXED_WORD:
            return inWord ? uint8_t(record.patternWord >> shift) : 0;
        default:
            return 0;
    }
}

RM_STATUS RRM_Test(HBA_NAME host, HBA_NAME port, RM_TestRecord* record)
{
    constexpr uint32_t PATTERN = 16;                           // in the payload
    constexpr uint32_t ECHOED = CT_GS3_HEADER_SIZE + PATTERN;  // in request and reply

    trace(TRACE_ENTRY, "\n\nRRM_Test:");
    if (record->length < 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t length = uint32_t(record->length);
    const uint32_t requestSize = ECHOED + length;
    CtExchange exchange(REQUEST_ECHO, requestSize, CT_REPLY_SIZE, CT_GS3, nullptr);
    ByteWriter& payload = exchange.payload(4);
    payload.u32be(length);
    payload.u32be(record->compareLength);
    payload.u32be(uint32_t(record->sequence));
    record->sequence = int32_t(uint32_t(record->sequence) + 1);
    for (uint32_t i = 0; i < length && payload.ok(); ++i)
        payload.u8(patternByte(*record, i));

    const RM_STATUS status = issueTraced(exchange, {"RRM_Test", TRACE_DETAIL, TRACE_DETAIL}, host, port, 2);
    if (status != RM_STATUS_OK) {
        LogMessage2(LogFp, "\nRRM_Test: IssueMgmtCmd status error: rmStatus=%x", status);
        return status;
    }

    ByteReader reply = exchange.reply(ECHOED);
    const uint32_t compared = uint32_t(std::min<size_t>({length, record->compareLength, reply.left()}));
    for (uint32_t i = 0; i < compared; ++i) {
        if (reply.u8() == uint8_t(~patternByte(*record, i)))
            continue;
        LogMessage2(LogFp,
                    "\nCT_Test: Data Error: Logging entire Command and Response"
                    "\nFirst Data Error at Data Offset %04x, Buffer Offset %04x",
                    i, i + ECHOED);
        LogWords(LogFp, exchange.request(), requestSize, "TEST:Command");
        LogWords(LogFp, exchange.reply(0).take(exchange.received()), exchange.received(), "TEST:Response");
        break;
    }
    return RM_STATUS_OK;
}

RM_STATUS RRM_QueryHBA(HBA_NAME host, HBA_NAME port)
{
    trace(TRACE_ENTRY, "\n\nRRM_QueryHBA:");
    CtExchange exchange(REQUEST_QUERY_ADAPTER, CT_REQUEST_SIZE, CT_REPLY_SIZE, CT_GS3, nullptr);
    exchange.address(host, port);
    const RM_STATUS status = issueTraced(exchange, {"RRM_QueryHBA", TRACE_DETAIL, TRACE_DETAIL}, host, port, 2);
    if (status != RM_STATUS_OK)
        LogMessage2(LogFp, "\nRRM_QueryHBA: IssueMgmtCmd status error: rmStatus=%08x", status);
    return status;  // whatever the agent says about the adapter, it can be reached
}

// ---- Files

// Opens a file of the repository; path: where it is, as far as that fits.
static FILE* OpenLocalFile(const char* name, char path[256])
{
    const int length = snprintf(path, 256, "%s%s", clientRepository, name);
    // It goes to another host: a member's link must not make root send what the member may not read.
    Descriptor opened = length < 256 ? openRegularFile(path, false) : Descriptor();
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

// A file of the repository that is being sent.
class LocalFile {
public:
    explicit LocalFile(const char* name) : m_file(OpenLocalFile(name, m_path)) {}
    ~LocalFile();
    LocalFile(const LocalFile&) = delete;
    LocalFile& operator=(const LocalFile&) = delete;

    explicit operator bool() const { return m_file; }
    // The next part of the file, full unless the file ends. False when it cannot be read.
    bool read(std::string& part, size_t size);

private:
    char m_path[256];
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
    if (failed || tracing(TRACE_REPOSITORY))
        rm_fprintf(LogFp, INFO04_FILE_READ, int(size), int(part.size()), feof(m_file) != 0, failed);
    if (failed)
        rm_fprintf(LogFp, "\nRRM_SendSoftwareResource: File Read Error!");
    return !failed;
}

enum FragmentFlags : uint32_t { FRAGMENT = 0x1, LAST_FRAGMENT = 0x2 };

static RM_STATUS sendFilePart(CtExchange& exchange, const char* traceName, HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t PORT = 24;
    exchange.payload(PORT).raw(port);
    if (RM_STATUS status = issueTraced(exchange, {traceName, TRACE_DETAIL, TRACE_DETAIL, 1}, host, port, 5))
        return status;
    return exchange.vendorRefusal();
}

// How file names travel: behind their length and a block of zeros, both of which the length counts, with their NUL.
static constexpr uint32_t NAME_BLOCK = 32;

static void writeFileName(ByteWriter& payload, const std::string& name)
{
    payload.u32be(uint32_t(NAME_BLOCK + name.size() + 1));
    payload.zeros(NAME_BLOCK - 4);
    payload.bytes(name.c_str(), name.size() + 1);
}

static RM_STATUS announceFile(HBA_NAME host, HBA_NAME port, const std::string& name)
{
    constexpr uint32_t NAME = 32;
    CtExchange exchange(REQUEST_SEND_FILE, uint32_t(CT_GS3_HEADER_SIZE + NAME + NAME_BLOCK + name.size() + 1),
                        CT_REPLY_SIZE, CT_GS3, nullptr);
    writeFileName(exchange.payload(NAME), name);
    return sendFilePart(exchange, "RRM_SendSoftwareResource(1)", host, port);
}

static constexpr uint32_t FRAGMENT_DATA = 32;
static constexpr uint32_t FRAGMENT_SIZE = CT_REPLY_SIZE - CT_GS3_HEADER_SIZE - FRAGMENT_DATA;

static RM_STATUS sendFragment(HBA_NAME host, HBA_NAME port, uint16_t number, const std::string& data, bool last)
{
    const uint32_t size = uint32_t(CT_GS3_HEADER_SIZE + FRAGMENT_DATA + data.size());
    CtExchange exchange(REQUEST_SEND_FILE, size, CT_REPLY_SIZE, CT_GS3, nullptr);
    exchange.payload(4).u32be(last ? FRAGMENT | LAST_FRAGMENT : FRAGMENT);
    exchange.payload(8).u32be(number);
    exchange.payload(FRAGMENT_DATA).bytes(data.data(), data.size());
    trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: fragNum:%d. cSize=0x%08x=%08d. rdSize=0x%08x=%08d", number, size,
          int(size), uint32_t(data.size()), int(data.size()));
    if (last)
        trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: CCW_LAST_FRAG !!!!!");
    return sendFilePart(exchange, "RRM_SendSoftwareResource(2)", host, port);
}

static RM_STATUS sendContent(HBA_NAME host, HBA_NAME port, LocalFile& file)
{
    unsigned long sent = 0;
    std::string part;
    for (uint16_t number = 1;; ++number) {
        if (!file.read(part, FRAGMENT_SIZE))
            return RM_STATUS_ERROR_READING_RESOURCE;
        const bool last = part.size() < FRAGMENT_SIZE;
        sent += part.size();
        if (last)
            trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: File Read Complete: rdFileSize=0x%08lx=%08ld.", sent,
                  long(sent));
        else
            trace(TRACE_DETAIL, "\nRRM_SendSoftwareResource: rdFileSize=0x%08lx =%08ld. rdSize=0x%08lx=%08ld", sent,
                  long(sent), (unsigned long)part.size(), long(part.size()));
        const RM_STATUS status = sendFragment(host, port, number, part, last);
        if (last || status != RM_STATUS_OK)
            return status;
    }
}

RM_STATUS RRM_SendSoftwareResource(HBA_NAME host, HBA_NAME port, const char* remoteName, const char* localName, void*)
{
    trace(TRACE_ENTRY, "\n\nRRM_SendSoftwareResource:");
    LocalFile file(localName);
    if (!file)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    RM_IP_INFO address;
    if (RM_STATUS status = findIpAddress(host, &address))
        return status;
    constexpr std::chrono::hours NOBODY_WAITS_SO_LONG(1000);
    const HostTurn turn(address, NOBODY_WAITS_SO_LONG, HostTurn::FILE_TRANSFER);
    const RM_STATUS status = announceFile(host, port, remoteName);
    return status == RM_STATUS_OK ? sendContent(host, port, file) : status;
}

// ---- Firmware

// Without the flag for chips.
static RM_STATUS adapterRefusal(uint8_t vendorByte)
{
    switch (vendorByte) {
        case ADAPTER_DOWNLOAD_FAILED:
            return RM_STATUS_ERROR_FIRMWARE_DOWNLOAD;
        case ADAPTER_WRONG_IMAGE_TYPE:
            return RM_STATUS_ERROR_RSC_TYPE;
        case ADAPTER_MAILBOX_BUSY:
            return RM_STATUS_ERROR_MAILBOX_BUSY;
        case ADAPTER_MAILBOX_TIMEOUT:
            return RM_STATUS_ERROR_MAILBOX_TIMEOUT;
        case ADAPTER_MAILBOX_FAILED:
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        case ADAPTER_REBOOT_NEEDED:
            return RM_STATUS_ERROR_REBOOT_REQUIRED;
        default:
            return RM_STATUS_ERROR;
    }
}

static RM_STATUS downloadRefusal(const CtExchange& exchange, uint32_t flags)
{
    constexpr uint8_t STATUS_FOLLOWS = 0x17;
    if (exchange.accepted())
        return RM_STATUS_OK;
    if (exchange.reason() != CT_REASON_VENDOR || exchange.explanation() != 0)
        return RM_STATUS_ERROR;
    if (!(flags & DOWNLOAD_TO_CHIP))
        return adapterRefusal(exchange.vendorUnique());
    return exchange.refusal(exchange.vendorUnique() == STATUS_FOLLOWS ? exchange.reply(CT_GS3_REPLY_DATA).u32be() : 0);
}

RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw)
{
    constexpr uint32_t NAME = 24;
    constexpr uint8_t OPTION = 0x40;

    trace(TRACE_ENTRY, "\n\nRRM_DownloadFirmware: pResourceName=%s, Ccw=%08x", resource, ccw);
    const std::string name = resource;
    CtExchange exchange(REQUEST_DOWNLOAD, uint32_t(CT_GS3_HEADER_SIZE + NAME + NAME_BLOCK + name.size() + 1),
                        CT_REPLY_SIZE, CT_GS3, nullptr);
    if (ccw & DOWNLOAD_WITH_OPTION)
        exchange.addOptions(OPTION);
    exchange.address(host, port, ccw);
    writeFileName(exchange.payload(NAME), name);

    const RM_STATUS status = issueTraced(exchange, {"RRM_DownloadFirmware", TRACE_ADAPTER, TRACE_ADAPTER}, host, port,
                                         ccw & DOWNLOAD_TO_CHIP ? 30 : 5);
    if (status != RM_STATUS_OK) {
        LogMessage2(LogFp, "\nRRM_DownloadFirmware:IssueMgmtCmd error: rmStatus=%08x\n", status);
        return status;
    }
    return downloadRefusal(exchange, ccw);
}

static void logRefusedTest(const CtExchange& exchange, RM_STATUS status)
{
    if (exchange.reason() == CT_REASON_UNKNOWN_COMMAND)
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware: reject error: unsupported command\n");
    else if (exchange.reason() == CT_REASON_VENDOR)
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware: reject error: rmStatus=%08x\n", status);
    else
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware: reject error: unknown reason\n");
}

RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw, uint32_t* handle)
{
    constexpr uint32_t TERMINATOR = 4;

    trace(TRACE_ENTRY, "\n\nRRM_DiagDownloadFirmware: pResourceName=%s", resource);
    const size_t length = strlen(resource);
    CtExchange exchange(REQUEST_DOWNLOAD_AS_TEST, uint32_t(CT_GS3_HEADER_SIZE + 32 + length + TERMINATOR),
                        CT_REPLY_SIZE, CT_GS3, nullptr);
    exchange.address(host, port);
    ByteWriter& payload = exchange.payload(24);
    payload.u32be(ccw);
    payload.u32be(uint32_t(length));
    payload.bytes(resource, length);

    RM_STATUS status = issueTraced(exchange, {"RRM_DiagDownloadFirmware", TRACE_ADAPTER, TRACE_ADAPTER}, host, port, 5);
    if (status != RM_STATUS_OK) {
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware:IssueMgmtCmd error: rmStatus=%08x\n", status);
        return status;
    }
    if (exchange.rejected()) {
        status = exchange.extendedRefusal();
        logRefusedTest(exchange, status);
        return status;
    }
    return exchange.readNumber(CT_GS3_REPLY_DATA, handle);
}

// ---- Hosts

// To a host that is known by its address, not by an adapter. 0 only when it accepted.
static RM_STATUS askHost(CtExchange& exchange, const char* name, const RM_IP_INFO& address)
{
    HBA_NAME host;
    if (int failed = IPAddrTbl_AddIpAddress(&host, address))
        return RM_STATUS(failed);
    RM_STATUS status = issueTraced(exchange, {name, TRACE_REMOTE, TRACE_DETAIL}, host, {}, 30);
    if (status != RM_STATUS_OK) {
        trace(TRACE_REMOTE, "\n%s: IssueMgmtCmd status error: rmStatus=%08x", name, status);
        return status;
    }
    status = exchange.extendedRefusal();
    if (status != RM_STATUS_OK)
        trace(TRACE_REMOTE, "\n%s failed. Status=%d\n", name, int(status));
    return status;
}

RM_STATUS RRM_RegisterWithManagementHost(const char* thisHost, uint8_t unregister, void*, RM_IP_INFO host)
{
    constexpr size_t NAME_SIZE = 64;

    trace(TRACE_ENTRY, "\nRRM_RegisterWithManagementHost %s ", unregister ? "(unregister):" : ":");
    CtExchange exchange(REQUEST_REGISTER_HOST, 316, CT_REPLY_SIZE, CT_GS4, nullptr);
    exchange.payload(8).u8(unregister != 0);
    exchange.payload(12).bytes(thisHost, strnlen(thisHost, NAME_SIZE));
    return askHost(exchange, "RRM_RegisterWithManagementHost", host);
}

RM_STATUS RRM_GetHostIpAddrs(uint32_t* count, RM_IP_INFO* addresses, RM_IP_INFO host)
{
    constexpr uint32_t LIST = CT_GS4_REPLY_DATA + 8;

    trace(TRACE_ENTRY, "\nRRM_GetHostIpAddrs");
    CtExchange exchange(REQUEST_HOST_ADDRESSES, 248, CT_REPLY_SIZE, CT_GS4, nullptr);
    if (RM_STATUS status = askHost(exchange, "RRM_GetHostIpAddrs", host))
        return status;
    if (!count || !addresses)
        return RM_STATUS_OK;

    ByteReader reply = exchange.reply(LIST);
    const uint32_t found = reply.u32be();
    const uint8_t* list = found > reply.left() / sizeof(RM_IP_INFO) ? nullptr : reply.take(found * sizeof(RM_IP_INFO));
    if (!list)
        return RM_STATUS_ERROR_BAD_DATA;
    const uint32_t room = *count;
    *count = found;
    if (found > room)
        return RM_STATUS_ERROR_MORE_DATA;
    memcpy(addresses, list, found * sizeof(RM_IP_INFO));
    return RM_STATUS_OK;
}
