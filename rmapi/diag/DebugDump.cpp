#include "rmapi/diag/DebugDump.h"

#include <algorithm>

#include "common/FormattedText.h"
#include "rmapi/adapters/flash/RegionMailbox.h"
#include "rmapi/config/links/Transceivers.h"

constexpr uint32_t MAX_REGION_WORDS = 256;

// Returns a specific status only for a region that was never written.
static RM_STATUS convertRegionReadFailure(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED ? status : RM_STATUS_ERROR;
}

static void printWordsAndBytes(const uint32_t* words, uint32_t size)
{
    DumpWords(words, size / 4);
    DumpBytes(words, size);
}

// ---- Memory

static RM_STATUS printAdapterMemory(int board, uint32_t address, uint32_t words)
{
    uint32_t data[(sizeof(SliMailbox) - SliMailbox::DATA_START) / 4];
    words = std::min<uint32_t>(words, std::size(data));  // the reply contains at most this many words
    RegionMailbox mailbox;
    if (const RM_STATUS failed = convertRegionStatus(mailbox.readMemory(board, address, words), mailbox))
        return failed;
    memcpy(data, mailbox.data(), sizeof data);
    rm_printf("\n\nDump:");
    constexpr size_t WORDS_READ = 4;  // the word of the mailbox in which the adapter reports how much it has read
    const uint32_t wordsRead = mailbox.word(WORDS_READ);  // may be less than requested
    DumpWords(data, std::min(wordsRead, words));
    return RM_STATUS_OK;
}

// ---- Regions

static RM_STATUS printRegion(int board, uint32_t region, uint32_t words)
{
    uint32_t data[MAX_REGION_WORDS] = {};
    uint32_t size = words * 4;
    if (const RM_STATUS failed = BFS_ReadConfigRegion(board, int(region), size, &size, data))
        return convertRegionReadFailure(failed);
    // For a region with port names, also print the names that the adapter returns for the command READ_NV_PARMS.
    const bool isNameRegion = region == REGION_NV_PARAMS || region == REGION_FACTORY_ADDRESS_SLI4;
    NvParams names;
    const bool hasNames = isNameRegion && BFS_ReadNvParms(board, &names) == RM_STATUS_OK;

    rm_printf("\n\nDump:");
    if (isNameRegion)
        rm_printf("\n\nDUMP Type 2:");
    printWordsAndBytes(data, size);
    if (hasNames) {
        memcpy(data, &names, sizeof names);
        rm_printf("\n\nREAD_NV_PARMS:");
        printWordsAndBytes(data, sizeof names);
    }
    return RM_STATUS_OK;
}

// Prints all regions of the flash. Returns the status of the last region, whether or not the others could be read.
RM_STATUS BFS_SecretCommandDumpCfg(int board)
{
    constexpr int LAST_REGION = REGION_FACTORY_ADDRESS_SLI4;
    RM_STATUS status = RM_STATUS_OK;
    for (int region = 0; region <= LAST_REGION; ++region) {
        uint32_t data[MAX_REGION_WORDS] = {};
        uint32_t size = sizeof data;
        status = BFS_ReadConfigRegion(board, region, size, &size, data);
        rm_printf("\n\nRegion %d", region);
        if (status == RM_STATUS_OK)
            printWordsAndBytes(data, size);
    }
    return status;
}

// ---- The transceiver

static void printTransceiverSummary(const RM_SFF_SUMMARY& summary)
{
    if (summary.SerialIdValid) {
        rm_printf("\n Identifier:    %xh", summary.Identifier);
        rm_printf("\n ExtIdentifier: %xh", summary.ExtIdentifier);
        rm_printf("\n Connector:     %xh", summary.Connector);
        rm_printf("\n Wavelength:    %d nm", summary.Wavelength);
    }
    if (summary.DiagnosticsValid) {
        const PosixLocaleScope decimalPoints;  // prints "." in numbers, whatever the language of the user is
        rm_printf("\n Temperature:   %6.2f C", summary.Temperature);
        rm_printf("\n Vcc:           %6.2f V", summary.Vcc);
        rm_printf("\n TxBiasCurrent: %6.2f mA", summary.TxBiasCurrent);
        rm_printf("\n TxPower:       %6.2f mW", summary.TxPower);
        rm_printf("\n RxPower:       %6.2f mW", summary.RxPower);
    }
    if (summary.VendorValid) {
        rm_printf("\n VendorName:    %s", summary.VendorName);
        rm_printf("\n VendorOui:     %02x-%02x-%02x", summary.VendorOui[0], summary.VendorOui[1], summary.VendorOui[2]);
        rm_printf("\n VendorPN:      %s", summary.VendorPN);
        rm_printf("\n VendorRev:     %s", summary.VendorRev);
        rm_printf("\n VendorSN:      %s", summary.VendorSN);
        rm_printf("\n DateCode:      %s", summary.DateCode);
    }
}

static RM_STATUS printTransceiver(int board)
{
    RM_SFF_DATA data{};
    if (const RM_STATUS failed = BFS_ReadLmsd(board, data.pageA0, data.pageA2, &data.summary))
        return failed;
    rm_printf("\n\nDump:");
    if (data.summary.SerialIdValid)
        DumpBytesAscii(data.pageA0, sizeof data.pageA0);
    if (data.summary.DiagnosticsValid)
        DumpBytesAscii(data.pageA2, sizeof data.pageA2);
    printTransceiverSummary(data.summary);
    return RM_STATUS_OK;
}

// ---- The commands

// Prints memory, a region or transceiver data. The command is "secret" because it is not documented for users.
RM_STATUS BFS_SecretCommandDump(int board, uint32_t kind, uint32_t id, uint32_t words)
{
    switch (kind) {
        case SECRET_MEMORY:
            return printAdapterMemory(board, id, words);
        case SECRET_REGION:
            return printRegion(board, id, std::min(words, MAX_REGION_WORDS));
        case SECRET_TRANSCEIVER:
            return printTransceiver(board);
        default:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
}

// Runs a debug command that is not documented for users, and is therefore called "secret".
RM_STATUS CRM_SecretCommand(int board, uint32_t command, uint32_t kind, uint32_t id, uint32_t words)
{
    if (command == SECRET_DUMP)
        return BFS_SecretCommandDump(board, kind, id, words);
    return command == SECRET_DUMP_ALL_REGIONS ? BFS_SecretCommandDumpCfg(board) : RM_STATUS_ERROR_PARAM_VALUE;
}
