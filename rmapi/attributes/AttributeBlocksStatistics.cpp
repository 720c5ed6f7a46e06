// The counters of a port. Both versions of the block hold the same ones, under tags of their own.
#include "common/Bytes.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/model/CnaMgmt.h"

namespace {
template <typename Record>
struct Counter {
    uint16_t tags[2];  // of version 1 and 2; 0: the version has it not
    uint64_t (*value)(const Record& record);
    bool Record::*flag = nullptr;  // false: it could not be read
};
enum Version { VERSION_1, VERSION_2 };
}  // namespace

template <auto MEMBER, typename Record>
static uint64_t counter(const Record& record)
{
    return uint64_t(record.*MEMBER);
}

// Counters that the driver does not keep are negative, in kilobytes too.
template <auto WORDS>
static uint64_t kilobytes(const HBA_PORTSTATISTICS& record)
{
    constexpr int64_t WORDS_PER_KILOBYTE = 256;
    const int64_t words = record.*WORDS;
    return uint64_t(words < 0 ? words : words / WORDS_PER_KILOBYTE);
}

using Port = HBA_PORTSTATISTICS;
using Adapter = AddlHbaStatistics;

static constexpr Counter<Port> PORT_COUNTERS[] = {
    {{SecondsSinceLastReset, 1}, counter<&Port::SecondsSinceLastReset>},
    {{TxFrames, 6}, counter<&Port::TxFrames>},
    {{RxFrames, 7}, counter<&Port::RxFrames>},
    {{TxWords, 8}, counter<&Port::TxWords>},
    {{RxWords, 9}, counter<&Port::RxWords>},
    {{LIPCount, 12}, counter<&Port::LIPCount>},
    {{NOSCount, 13}, counter<&Port::NOSCount>},
    {{ErrorFrames, 14}, counter<&Port::ErrorFrames>},
    {{DumpedFrames, 15}, counter<&Port::DumpedFrames>},
    {{LinkFailures, 16}, counter<&Port::LinkFailureCount>},
    {{LossOfSync, 17}, counter<&Port::LossOfSyncCount>},
    {{LossOfSignal, 18}, counter<&Port::LossOfSignalCount>},
    {{PrimSeqProtErrs, 19}, counter<&Port::PrimitiveSeqProtocolErrCount>},
    {{InvalidTxWords, 20}, counter<&Port::InvalidTxWordCount>},
    {{InvalidCRCs, 21}, counter<&Port::InvalidCRCCount>},
};

static constexpr Counter<Adapter> EXCHANGE_COUNTERS[] = {
    {{ExCountOrig, 2}, counter<&Adapter::exchangesOriginated>, &Adapter::hasCounters},
    {{ExCountResp, 3}, counter<&Adapter::exchangesResponded>, &Adapter::hasCounters},
    {{TxSequences, 4}, counter<&Adapter::sequencesSent>, &Adapter::hasCounters},
    {{RxSequences, 5}, counter<&Adapter::sequencesReceived>, &Adapter::hasCounters},
    {{LinkStatusCount84, 0}, counter<&Adapter::linkStatusCount84>, &Adapter::hasLinkCounters},
    {{LinkStatusCount88, 0}, counter<&Adapter::linkStatusCount88>, &Adapter::hasLinkCounters},
};

static constexpr Counter<Port> KILOBYTES[] = {
    {{TxKBCount, 10}, kilobytes<&Port::TxWords>},
    {{RxKBCount, 11}, kilobytes<&Port::RxWords>},
};

static constexpr Counter<Adapter> EXTENDED_COUNTERS[] = {
    {{LinkTransitions, 22}, counter<&Adapter::linkTransitions>, &Adapter::hasLinkTransitions},
    {{ActiveRPIs, 23}, counter<&Adapter::activeRpis>, &Adapter::hasCounters},
    {{ActiveXRIs, 24}, counter<&Adapter::activeXris>, &Adapter::hasCounters},
    {{ReceiveP_BSY, 25}, counter<&Adapter::pBsyReceived>, &Adapter::hasCounters},
    {{ReceiveF_BSY, 26}, counter<&Adapter::fBsyReceived>, &Adapter::hasCounters},
    {{PrimitiveSeqTimeouts, 27}, counter<&Adapter::primitiveSeqTimeouts>, &Adapter::hasLinkCounters},
    {{ElasticBufOverruns, 28}, counter<&Adapter::elasticBufOverruns>, &Adapter::hasLinkCounters},
    {{ArbitrationTimeouts, 29}, counter<&Adapter::arbitrationTimeouts>, &Adapter::hasLinkCounters},
};

template <typename Record, size_t N>
static void appendCounters(AttributeWriter& block, const Record& record, Version version,
                           const Counter<Record> (&counters)[N], uint16_t withoutTag = 0)
{
    for (const Counter<Record>& counter : counters)
        if (const uint16_t tag = counter.tags[version];
            tag != withoutTag && tag != 0 && (!counter.flag || record.*counter.flag))
            block.number64(tag, counter.value(record));
}

static RM_STATUS readPort(const HBA_NAME& port, const char* caller, const char* gap, HBA_HANDLE& handle, Port& counters)
{
    HbaApiPort api(port, caller, gap);
    if (const RM_STATUS failed = api.status())
        return failed;
    handle = api.handle();
    return api.read(counters);
}

static void appendOwnCounters(AttributeWriter& block, const Port& counters, const Adapter& own, Version version,
                              bool extended)
{
    appendCounters(block, own, version, EXCHANGE_COUNTERS);
    appendCounters(block, counters, version, KILOBYTES);
    if (extended)
        appendCounters(block, own, version, EXTENDED_COUNTERS);
}

void appendStatistics(AttributeWriter& block, const Port& counters, const Adapter& own)
{
    appendCounters(block, counters, VERSION_1, PORT_COUNTERS);
    appendOwnCounters(block, counters, own, VERSION_1, true);
}

// False when the adapter does not tell its own counters: the block then ends here.
static bool appendAdapterCounters(AttributeWriter& block, const HBA_NAME& port, HBA_HANDLE handle, const Port& counters,
                                  Version version, bool extended)
{
    Adapter own;
    if (!block.ok() || getAddlHbaStatistics(&port, handle, &own, 0) != RM_STATUS_OK)
        return false;
    appendOwnCounters(block, counters, own, version, extended);
    return true;
}

static void appendFecRegisters(AttributeWriter& block, const HBA_NAME& port)
{
    static constexpr uint16_t TAGS[] = {FecRegister01, FecRegister02, FecRegister03, FecRegister04,
                                        FecRegister05, FecRegister06, FecRegister07, FecRegister08,
                                        FecRegister09, FecRegister10, FecRegister11, FecRegister12,
                                        FecRegister13, FecRegister14, FecRegister15, FecRegister16};
    uint8_t answer[144] = {};
    if (!block.ok() || RizGetFECRegisters(port, answer) != RM_STATUS_OK)
        return;
    ByteReader in(answer, sizeof answer);
    in.seek(72);
    block.number64(FecWideCounter, in.u64le());
    for (const uint16_t tag : TAGS)
        block.number32(tag, in.u32le());
}

static void appendConvergedCounters(AttributeWriter& block, const HBA_NAME& port)
{
    for (const uint16_t tag : {CnaStat1060, CnaStat1061, CnaStat1062, CnaStat1063, CnaStat1064}) {
        uint32_t value = 0;
        if (tag == CnaStat1063)  // the only one that the model keeps in 64 bits
            appendAvailableAttributes(block, port, CONVERGED_MODEL, {tag});
        else if (RizGetCNAAttrInt32(port, tag, &value) == RM_STATUS_OK)
            block.number64(tag, value);
    }
}

RM_STATUS buildPortStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                              int extended)
{
    uint32_t hasStatistics = 0;
    if (_IntGetHBAFeature(*port, FEATURE_STATISTICS, &hasStatistics) == RM_STATUS_OK && hasStatistics == 0)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    PortKind kind;
    if (const RM_STATUS failed = readPortKindAndRefresh(*port, CNA_GROUP_ALL, kind))
        return failed;
    const bool hasConvergedCounters = hasFeature(*port, FEATURE_EXTENDED_CNA_COUNTERS);

    CallerBlockWriter block(entries, count, used, size);
    if (!isNicOrIscsi(kind)) {
        Port counters{};
        HBA_HANDLE handle = 0;
        if (const RM_STATUS failed = readPort(*port, __func__, " ", handle, counters))
            return failed;
        appendCounters(block, counters, VERSION_1, PORT_COUNTERS, hasConvergedCounters ? ErrorFrames : 0);
        if (!appendAdapterCounters(block, *port, handle, counters, VERSION_1, extended == 1))
            return block.finalStatus();
    }
    if (hasFeature(*port, FEATURE_ZEVUDE))
        appendFecRegisters(block, *port);
    if (hasConvergedCounters)
        appendConvergedCounters(block, *port);
    return block.finalStatus();
}

RM_STATUS buildPortStatistics2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                               int extended)
{
    Port counters{};
    HBA_HANDLE handle = 0;
    if (const RM_STATUS failed = readPort(*port, __func__, "", handle, counters))
        return failed;
    CallerBlockWriter block(entries, count, used, size);
    appendCounters(block, counters, VERSION_2, PORT_COUNTERS);
    appendAdapterCounters(block, *port, handle, counters, VERSION_2, extended == 1);
    return block.finalStatus();
}
