// Builds the block with the statistics of a port. Version 2 of this block has other tags, and fewer counters.
#include "common/Bytes.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/model/CnaMgmt.h"

namespace {
constexpr uint16_t NO_TAG = 0;

template <typename Record>
struct Counter {
    // The tags in versions 1 and 2 of the block. The tag is NO_TAG if a version does not have the counter.
    uint16_t tags[2];
    uint64_t (*value)(const Record& record);
    // A member of the record that is true if the record contains the counter. Null if it always contains the counter.
    bool Record::*validFlag = nullptr;
};
enum Version { VERSION_1, VERSION_2 };
}  // namespace

template <auto MEMBER, typename Record>
static uint64_t getMemberAsUint64(const Record& record)
{
    return uint64_t(record.*MEMBER);
}

// Converts a counter of 4-byte words to kilobytes. A negative number means that the driver does not have this counter,
// and is returned unchanged.
template <auto WORDS>
static uint64_t convertWordsToKilobytes(const HBA_PORTSTATISTICS& record)
{
    constexpr int64_t WORDS_PER_KILOBYTE = 256;
    const int64_t words = record.*WORDS;
    return uint64_t(words < 0 ? words : words / WORDS_PER_KILOBYTE);
}

using PortCounters = HBA_PORTSTATISTICS;
using AdapterCounters = AddlHbaStatistics;

static constexpr Counter<PortCounters> PORT_COUNTERS[] = {
    {{SecondsSinceLastReset, 1}, getMemberAsUint64<&PortCounters::SecondsSinceLastReset>},
    {{TxFrames, 6}, getMemberAsUint64<&PortCounters::TxFrames>},
    {{RxFrames, 7}, getMemberAsUint64<&PortCounters::RxFrames>},
    {{TxWords, 8}, getMemberAsUint64<&PortCounters::TxWords>},
    {{RxWords, 9}, getMemberAsUint64<&PortCounters::RxWords>},
    {{LIPCount, 12}, getMemberAsUint64<&PortCounters::LIPCount>},
    {{NOSCount, 13}, getMemberAsUint64<&PortCounters::NOSCount>},
    {{ErrorFrames, 14}, getMemberAsUint64<&PortCounters::ErrorFrames>},
    {{DumpedFrames, 15}, getMemberAsUint64<&PortCounters::DumpedFrames>},
    {{LinkFailures, 16}, getMemberAsUint64<&PortCounters::LinkFailureCount>},
    {{LossOfSync, 17}, getMemberAsUint64<&PortCounters::LossOfSyncCount>},
    {{LossOfSignal, 18}, getMemberAsUint64<&PortCounters::LossOfSignalCount>},
    {{PrimSeqProtErrs, 19}, getMemberAsUint64<&PortCounters::PrimitiveSeqProtocolErrCount>},
    {{InvalidTxWords, 20}, getMemberAsUint64<&PortCounters::InvalidTxWordCount>},
    {{InvalidCRCs, 21}, getMemberAsUint64<&PortCounters::InvalidCRCCount>},
};

static constexpr Counter<AdapterCounters> EXCHANGE_COUNTERS[] = {
    {{ExCountOrig, 2}, getMemberAsUint64<&AdapterCounters::exchangesOriginated>, &AdapterCounters::hasCounters},
    {{ExCountResp, 3}, getMemberAsUint64<&AdapterCounters::exchangesResponded>, &AdapterCounters::hasCounters},
    {{TxSequences, 4}, getMemberAsUint64<&AdapterCounters::sequencesSent>, &AdapterCounters::hasCounters},
    {{RxSequences, 5}, getMemberAsUint64<&AdapterCounters::sequencesReceived>, &AdapterCounters::hasCounters},
    {{LinkStatusCount84, NO_TAG},
     getMemberAsUint64<&AdapterCounters::linkStatusCount84>,
     &AdapterCounters::hasLinkCounters},
    {{LinkStatusCount88, NO_TAG},
     getMemberAsUint64<&AdapterCounters::linkStatusCount88>,
     &AdapterCounters::hasLinkCounters},
};

// These counters count the same data as TxWords and RxWords, but in kilobytes.
static constexpr Counter<PortCounters> KILOBYTE_COUNTERS[] = {
    {{TxKBCount, 10}, convertWordsToKilobytes<&PortCounters::TxWords>},
    {{RxKBCount, 11}, convertWordsToKilobytes<&PortCounters::RxWords>},
};

static constexpr Counter<AdapterCounters> EXTENDED_COUNTERS[] = {
    {{LinkTransitions, 22}, getMemberAsUint64<&AdapterCounters::linkTransitions>, &AdapterCounters::hasLinkTransitions},
    {{ActiveRPIs, 23}, getMemberAsUint64<&AdapterCounters::activeRpis>, &AdapterCounters::hasCounters},
    {{ActiveXRIs, 24}, getMemberAsUint64<&AdapterCounters::activeXris>, &AdapterCounters::hasCounters},
    {{ReceiveP_BSY, 25}, getMemberAsUint64<&AdapterCounters::pBsyReceived>, &AdapterCounters::hasCounters},
    {{ReceiveF_BSY, 26}, getMemberAsUint64<&AdapterCounters::fBsyReceived>, &AdapterCounters::hasCounters},
    {{PrimitiveSeqTimeouts, 27},
     getMemberAsUint64<&AdapterCounters::primitiveSeqTimeouts>,
     &AdapterCounters::hasLinkCounters},
    {{ElasticBufOverruns, 28},
     getMemberAsUint64<&AdapterCounters::elasticBufOverruns>,
     &AdapterCounters::hasLinkCounters},
    {{ArbitrationTimeouts, 29},
     getMemberAsUint64<&AdapterCounters::arbitrationTimeouts>,
     &AdapterCounters::hasLinkCounters},
};

// Appends the counters of a table. Leaves out the counter with the tag `excludedTag`: buildPortStatistics() excludes
// ErrorFrames for some ports.
template <typename Record, size_t N>
static void appendCounters(AttributeWriter& block, const Record& record, Version version,
                           const Counter<Record> (&counters)[N], uint16_t excludedTag = NO_TAG)
{
    for (const Counter<Record>& counter : counters) {
        const uint16_t tag = counter.tags[version];
        const bool isValid = !counter.validFlag || record.*counter.validFlag;
        if (tag != NO_TAG && tag != excludedTag && isValid)
            block.addNumber64(tag, counter.value(record));
    }
}

// Reads the counters of the HBA API. `handle` receives the handle of the port in the HBA API. `caller` and `version`
// determine only the text of the trace.
static RM_STATUS readPortCounters(const HBA_NAME& port, const char* caller, Version version, HBA_HANDLE& handle,
                                  PortCounters& counters)
{
    const char* separator = version == VERSION_1 ? " " : "";  // "releaseHbaSemaphore (3)" or "releaseHbaSemaphore(3)"
    HbaApiPort api(port, caller, separator);
    if (const RM_STATUS failed = api.status())
        return failed;
    handle = api.handle();
    return api.read(counters);
}

// Appends the counters that follow PORT_COUNTERS in the block: EXCHANGE_COUNTERS, KILOBYTE_COUNTERS, and
// EXTENDED_COUNTERS if the caller needs them.
static void appendExchangeAndKilobyteCounters(AttributeWriter& block, const PortCounters& counters,
                                              const AdapterCounters& adapterCounters, Version version, bool extended)
{
    appendCounters(block, adapterCounters, version, EXCHANGE_COUNTERS);
    appendCounters(block, counters, version, KILOBYTE_COUNTERS);
    if (extended)
        appendCounters(block, adapterCounters, version, EXTENDED_COUNTERS);
}

void appendStatistics(AttributeWriter& block, const PortCounters& counters, const AdapterCounters& adapterCounters)
{
    constexpr bool EXTENDED = true;
    appendCounters(block, counters, VERSION_1, PORT_COUNTERS);
    appendExchangeAndKilobyteCounters(block, counters, adapterCounters, VERSION_1, EXTENDED);
}

// Appends the counters that the HBA API does not report. Reads these counters from the adapter. Returns false if this
// fails: then the block ends with the counters of the HBA API.
static bool appendAdapterCounters(AttributeWriter& block, const HBA_NAME& port, HBA_HANDLE handle,
                                  const PortCounters& counters, Version version, bool extended)
{
    constexpr int MUST_ACQUIRE_SEMAPHORE = 0;
    AdapterCounters adapterCounters;
    if (!block.ok() || getAddlHbaStatistics(&port, handle, &adapterCounters, MUST_ACQUIRE_SEMAPHORE) != RM_STATUS_OK)
        return false;
    appendExchangeAndKilobyteCounters(block, counters, adapterCounters, version, extended);
    return true;
}

static void appendFecRegisters(AttributeWriter& block, const HBA_NAME& port)
{
    static constexpr uint16_t TAGS[] = {FecRegister01, FecRegister02, FecRegister03, FecRegister04,
                                        FecRegister05, FecRegister06, FecRegister07, FecRegister08,
                                        FecRegister09, FecRegister10, FecRegister11, FecRegister12,
                                        FecRegister13, FecRegister14, FecRegister15, FecRegister16};
    constexpr size_t REPLY_SIZE = 144, COUNTER_OFFSET = 72;
    uint8_t reply[REPLY_SIZE] = {};
    if (!block.ok() || RizGetFECRegisters(port, reply) != RM_STATUS_OK)
        return;
    ByteReader in(reply, sizeof reply);
    in.seek(COUNTER_OFFSET);
    block.addNumber64(FecWideCounter, in.u64le());
    for (const uint16_t tag : TAGS)
        block.addNumber32(tag, in.u32le());
}

// Appends the counters CnaStat1060 to CnaStat1064 of a converged adapter. Only the management service knows what they
// count.
static void appendConvergedCounters(AttributeWriter& block, const HBA_NAME& port)
{
    for (const uint16_t tag : {CnaStat1060, CnaStat1061, CnaStat1062, CnaStat1063, CnaStat1064}) {
        uint32_t value = 0;
        // In the data of converged adapters, CnaStat1063 has 64 bits, and the other counters have 32 bits.
        if (tag == CnaStat1063)
            appendAvailableAttributes(block, port, CONVERGED_DATA, {tag});
        else if (RizGetCNAAttrInt32(port, tag, &value) == RM_STATUS_OK)
            block.addNumber64(tag, value);
    }
}

// Builds version 1 of the block with the statistics. AttributeBlocks.h explains the parameters.
RM_STATUS buildPortStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                              int extended)
{
    if (lacksFeature(*port, FEATURE_STATISTICS))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    PortKind kind;
    if (const RM_STATUS failed = readPortKindAndRefreshAttributes(*port, CNA_GROUP_ALL, kind))
        return failed;
    const bool hasConvergedCounters = hasFeature(*port, FEATURE_EXTENDED_CNA_COUNTERS);

    CallerBlockWriter block(entries, count, used, size);
    if (!isNicOrIscsi(kind)) {
        PortCounters counters{};
        HBA_HANDLE handle = 0;
        if (const RM_STATUS failed = readPortCounters(*port, __func__, VERSION_1, handle, counters))
            return failed;
        // If the port has converged counters, leave out ErrorFrames.
        appendCounters(block, counters, VERSION_1, PORT_COUNTERS,
                       hasConvergedCounters ? uint16_t{ErrorFrames} : NO_TAG);
        const bool hasExtendedCounters = extended == 1;
        if (!appendAdapterCounters(block, *port, handle, counters, VERSION_1, hasExtendedCounters))
            return block.finalStatus();
    }
    if (hasFeature(*port, FEATURE_ZEVUDE))
        appendFecRegisters(block, *port);
    if (hasConvergedCounters)
        appendConvergedCounters(block, *port);
    return block.finalStatus();
}

// Builds version 2 of the block with the statistics. buildPortStatistics() builds version 1.
RM_STATUS buildPortStatistics2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                               int extended)
{
    PortCounters counters{};
    HBA_HANDLE handle = 0;
    if (const RM_STATUS failed = readPortCounters(*port, __func__, VERSION_2, handle, counters))
        return failed;
    CallerBlockWriter block(entries, count, used, size);
    appendCounters(block, counters, VERSION_2, PORT_COUNTERS);
    const bool hasExtendedCounters = extended == 1;
    appendAdapterCounters(block, *port, handle, counters, VERSION_2, hasExtendedCounters);
    return block.finalStatus();
}
