#include "rmapi/cna/model/CnaMgmt.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/LetterCase.h"
#include "rmapi/cna/model/CnaAdapter.h"

// ---- Create the objects

CRizCNAMgmt::CRizCNAMgmt(CRizFeatureList* owner, const char* logPath) : m_pFeatureList(owner)
{
    if (logPath)
        m_pLog = std::make_unique<HBAFeatureLogFile>(logPath);
    if (m_pLog && !m_pLog->isLogValid())
        m_pLog.reset();
    if (m_pLog)
        m_pLog->writeHeader("CNA Board Management");
    m_pFeatureList->InitFeatureList();
    {
        std::lock_guard lock(m_Lock);
        InitBandcoreMgmt();  // fills m_CnaAdapterList
        for (const auto& adapter : m_CnaAdapterList) {
            adapter->Init(&m_NextBoardNum);
            m_NICCount += adapter->m_NICFunctionCount;
            m_iSCSICount += adapter->m_LogicalHBACount;
            m_FCoECount += adapter->m_FCoEFunctionCount;
        }
        if (m_CnaAdapterList.size() > 1)
            GroupAdaptersByCard();
    }
    WriteDebug();
}

CRizCNAMgmt::~CRizCNAMgmt() = default;

static uint64_t convertHbaNameToMapKey(const HBA_NAME& name)
{
    return loadLe<uint64_t>(name.wwn);
}

// The next three methods add a PCI function to a map. If the map already has the name, address or number, it keeps the
// earlier function.
void CRizCNAMgmt::AddFunctionUnderName(HBA_NAME name, CnaFunction& function)
{
    CnaHbaNameMap.emplace(convertHbaNameToMapKey(name), &function);
}

void CRizCNAMgmt::AddFunctionUnderCurrentMAC(CnaFunction& function)
{
    CnaTempMACMap.emplace(convertHbaNameToMapKey(function.m_CurrentMAC), &function);
}

void CRizCNAMgmt::AddFunctionUnderBoardNumber(uint32_t board, CnaFunction& function)
{
    CnaBoardNumMap.emplace(board, &function);
}

// Creates a serial number for a controller that has none: "TSN-2D0F0530020", for example, from the MAC address
// 02-d0-f0-53-00-20 of its first function. The serial number must be unique, because controllers with the same serial
// number count as one card.
static void setSerialNumberFromMacAddress(CnaAdapter& adapter)
{
    // m_LogicalHBACount is the number of iSCSI initiators. If there are any, the adapter has an iSCSI function.
    if (adapter.m_NICFunctionCount == 0 && adapter.m_LogicalHBACount == 0)
        return;
    std::string digits =
        adapter.m_NICFunctionCount ? adapter.m_NICs.front()->m_MACAddress : adapter.m_iSCSIs.front()->getMACAddress();
    std::erase(digits, '-');
    digits.erase(0, digits.find_first_not_of('0'));
    adapter.m_SerialNumber = "TSN-" + upperCase(digits);
}

void CRizCNAMgmt::GroupAdaptersByCard()
{
    // Each CnaAdapter is a controller. Controllers with the same serial number are on the same card. A controller that
    // only has a placeholder such as "N/A" gets a serial number of its own. Otherwise all such controllers would seem
    // to be on the same card.
    for (const auto& adapter : m_CnaAdapterList) {
        if (isPlaceholderText(adapter->m_SerialNumber)) {
            setSerialNumberFromMacAddress(*adapter);
        } else if (std::ranges::count(m_CnaAdapterList, adapter->m_SerialNumber, &CnaAdapter::m_SerialNumber) > 1) {
            for (const auto& port : adapter->m_Ports)
                adapter->m_PortNames += port->m_PortNameText;
            addAdapterToCard(m_AsicContainerMap, *adapter);
        }
    }
    assignAsicNumbers(m_AsicContainerMap);
}

// Writes all converged adapters, with their ports and functions, to the log.
void CRizCNAMgmt::WriteDebug()
{
    HBAFeatureLogFile* log = m_pLog.get();
    logEntry(log, "Is CNA Board map initialized : ", m_bInit,
             "\nCNA port count (iSCSI+NIC)   : ", m_NextBoardNum - FIRST_CNA_BOARD,
             "\nFCoE port count              : ", m_FCoECount, "\niSCSI count                  : ", m_iSCSICount,
             "\nNIC count                    : ", m_NICCount, "\nCNA Count                    : ", m_CnaCount);
    for (const auto& adapter : m_CnaAdapterList) {
        adapter->WriteDebug(log);
        for (const auto& port : *adapter->GetPortList())
            logEntry(log, "Physical Port: ", copyUnderLock(adapter.get(), port->m_PortNumber),
                     "   NIC count: ", port->m_NICCount);
    }
    logComment(log, "FC/FCoE devices dump...");
    for (const HbaPort* port : *m_pFeatureList->GetHbaPortList())
        logEntry(log, *port);
    logComment(log, "Done FC/FCoE devices.");

    const auto dump = [&](const char* title, const auto& functions, auto describe) {
        logComment(log, title, " dump...");
        for (const auto& [key, function] : functions)
            logEntry(log, "first:", key, " .second: ", describe(*function));
    };
    const auto nameOf = [](const CnaFunction& function) {
        const HBA_NAME name = function.Name();
        return Convert::toString(&name);
    };
    dump("CnaHbaNameMap", CnaHbaNameMap, nameOf);
    dump("CnaBoardNumMap", CnaBoardNumMap, nameOf);
    dump("CnaTempMACMap", CnaTempMACMap,
         [](const CnaFunction& function) { return copyUnderLock(function.m_pAdapter, function.m_MACAddress); });
}

// ---- Find objects

template <typename Key>
static CnaFunction* findFunctionByKey(const std::map<Key, CnaFunction*>& functions, Key key)
{
    const auto found = functions.find(key);
    return found == functions.end() ? nullptr : found->second;
}

static CnaAdapter* getAdapter(const CnaFunction* function)
{
    return function ? function->m_pAdapter : nullptr;
}

static CnaPort* getPort(const CnaFunction* function)
{
    return function ? function->m_pPort : nullptr;
}

CnaFunction* CRizCNAMgmt::GetCnaFunction(HBA_NAME function)
{
    return findFunctionByKey(CnaHbaNameMap, convertHbaNameToMapKey(function));
}

CnaFunction* CRizCNAMgmt::GetCnaFunction(unsigned int board)
{
    return findFunctionByKey(CnaBoardNumMap, board);
}

CnaFunction* CRizCNAMgmt::GetCnaFunctionFromCurrentMAC(HBA_NAME mac)
{
    return findFunctionByKey(CnaTempMACMap, convertHbaNameToMapKey(mac));
}

CnaAdapter* CRizCNAMgmt::GetCnaAdapter(HBA_NAME function)
{
    return getAdapter(GetCnaFunction(function));
}

CnaAdapter* CRizCNAMgmt::GetCnaAdapter(int board)
{
    const CnaFunction* functionWithBoardNumber = GetCnaFunction(unsigned(board));
    return getAdapter(functionWithBoardNumber);
}

CnaPort* CRizCNAMgmt::GetCnaPort(HBA_NAME function)
{
    return getPort(GetCnaFunction(function));
}

CnaPort* CRizCNAMgmt::GetCnaPort(unsigned int board)
{
    return getPort(GetCnaFunction(board));
}

HBA_NAME CRizCNAMgmt::ConvertCurrentMACToFunctionName(HBA_NAME name)
{
    const CnaFunction* function = GetCnaFunctionFromCurrentMAC(name);
    return function ? function->Name() : name;
}

CnaFunction* findConvergedFunction(HBA_NAME function)
{
    CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    return model ? model->GetCnaFunction(function) : nullptr;
}

CnaAdapter* findConvergedAdapter(HBA_NAME function)
{
    return getAdapter(findConvergedFunction(function));
}

// ---- Board numbers, names and tags

// Finds the initiator whose member `field` has the value `key`.
template <typename Key>
static const iSCSILogicalHBA* findInitiator(const iSCSI& function, Key iSCSILogicalHBA::*field, const Key& key)
{
    for (const iSCSILogicalHBA& logical : function.m_LogicalHBAs)
        if (logical.*field == key)
            return &logical;
    return nullptr;
}

RM_STATUS CRizCNAMgmt::GetBoardNum(HBA_NAME name, uint32_t* board)
{
    const CnaFunction* function = GetCnaFunction(name);
    if (const auto* nic = dynamic_cast<const NIC*>(function)) {
        *board = nic->m_VirtualBoardNum;
        return RM_STATUS_OK;
    }
    if (const auto* fcoe = dynamic_cast<const FCoE*>(function)) {
        *board = uint32_t(fcoe->m_BoardNum);
        return RM_STATUS_OK;
    }
    // The initiators of an iSCSI function have board numbers of their own.
    const auto* iscsi = dynamic_cast<const iSCSI*>(function);
    const iSCSILogicalHBA* initiator = iscsi ? findInitiator(*iscsi, &iSCSILogicalHBA::m_HbaName, name) : nullptr;
    if (!initiator)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *board = initiator->m_VirtualBoardNum;
    return RM_STATUS_OK;
}

// Finds the name of the function that has this board number. The name of a NIC or iSCSI function begins with its MAC
// address.
RM_STATUS CRizCNAMgmt::GetAddress(uint32_t board, HBA_NAME* name)
{
    const CnaFunction* function = GetCnaFunction(board);
    if (!function)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const auto* iscsi = dynamic_cast<const iSCSI*>(function);
    if (!iscsi) {
        *name = function->Name();
        return RM_STATUS_OK;
    }
    // The initiators of an iSCSI function have board numbers of their own.
    const iSCSILogicalHBA* initiator = findInitiator(*iscsi, &iSCSILogicalHBA::m_VirtualBoardNum, board);
    if (!initiator)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *name = initiator->m_HbaName;
    return RM_STATUS_OK;
}

// Finds the tag of the initiator that `index` selects. Then replaces `index` by the number of initiators.
static RM_STATUS findInitiatorTagAndCountInitiators(const iSCSI& function, uint32_t* tag, uint32_t* index)
{
    constexpr uint32_t MAX_INITIATORS = 16;
    if (!tag || !index)
        return RM_STATUS_ERROR;
    const auto count = uint32_t(function.m_LogicalHBAs.size());
    const uint32_t initiator = *index;
    *index = count;
    if (initiator >= std::min(count, MAX_INITIATORS))
        return RM_STATUS_ERROR_ILLEGAL_INDEX;
    *tag = function.m_LogicalHBAs[initiator].m_LogicalTag;
    return RM_STATUS_OK;
}

// Finds the tags of a PCI function and of its adapter. For an iSCSI function, also finds the tag of an initiator: the
// name of an initiator selects this initiator, and the name of the function selects an initiator by `initiatorIndex`.
RM_STATUS CRizCNAMgmt::GetTags(HBA_NAME name, uint32_t* adapterTag, uint32_t* functionTag, uint32_t* initiatorTag,
                               uint32_t* initiatorIndex)
{
    const CnaFunction* function = GetCnaFunction(name);
    if (!getAdapter(function))
        return RM_STATUS_ERROR;
    if (function->GetCNAType() == CNA_FCOE)  // an FCoE function has no tag of its own, only its port has one
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    const auto* iscsi = dynamic_cast<const iSCSI*>(function);
    const bool isSelectedByIndex = iscsi && name == iscsi->Name();
    if (iscsi && !isSelectedByIndex) {
        const iSCSILogicalHBA* named = findInitiator(*iscsi, &iSCSILogicalHBA::m_HbaName, name);
        if (!named)
            return RM_STATUS_ERROR_NOT_SUPPORTED;
        if (!initiatorTag)
            return RM_STATUS_ERROR;
        *initiatorTag = named->m_LogicalTag;
    }
    *adapterTag = uint32_t(function->m_pAdapter->GetHandle());
    *functionTag = uint32_t(function->GetHandle());
    if (!isSelectedByIndex)
        return RM_STATUS_OK;
    return findInitiatorTagAndCountInitiators(*iscsi, initiatorTag, initiatorIndex);
}

static RM_STATUS getAdapterAndPortTags(const CnaFunction* function, uint32_t* adapter, uint32_t* port)
{
    if (!getAdapter(function) || !getPort(function))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *adapter = uint32_t(function->m_pAdapter->GetHandle());
    *port = uint32_t(function->m_pPort->GetHandle());
    return RM_STATUS_OK;
}

// Finds the tags of the adapter and of the physical port to which a function belongs. "DiscoConfig" stands for
// "PortDiscoveryAndConfiguration", the type of a port's node in the management service.
RM_STATUS CRizCNAMgmt::GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port)
{
    return getAdapterAndPortTags(GetCnaFunction(function), adapter, port);
}

// Finds the tags of the adapter and of the physical port to which the function with this board number belongs.
RM_STATUS CRizCNAMgmt::GetPortDiscoConfigTags(uint32_t board, uint32_t* adapter, uint32_t* port)
{
    return getAdapterAndPortTags(GetCnaFunction(board), adapter, port);
}

RM_STATUS CRizCNAMgmt::GetSerialNumber(HBA_NAME name, char* text, uint32_t size)
{
    if (!text)
        return RM_STATUS_ERROR_INVALID_ARG;
    const CnaFunction* function = GetCnaFunction(name);
    if (!function)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    snprintf(text, size, "%s", function->m_SerialNumber.c_str());
    return RM_STATUS_OK;
}

RM_STATUS CRizCNAMgmt::GetCnaFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count)
{
    const CnaPort* port = GetCnaPort(function);
    if (!functions || !count || !port)
        return RM_STATUS_ERROR;
    const uint32_t capacity = *count;
    *count = uint32_t(port->m_Functions.size());
    if (capacity < port->m_Functions.size())
        return RM_STATUS_ERROR_MORE_DATA;
    std::ranges::transform(port->m_Functions, functions, &CnaFunction::Name);
    return RM_STATUS_OK;
}
