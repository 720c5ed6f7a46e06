#include "rmapi/attributes/AttributeSources.h"

#include <sys/utsname.h>

#include <cstdlib>

#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/models/AdapterModel.h"

// ---- Sources that find values by their tag

const AttributeSource CONVERGED_DATA = {RizGetCNAAttrString, RizGetCNAAttrInt32, RizGetCNAAttrInt64};
const AttributeSource INVENTORY = {RizGetFCAttrStringByWwn, RizGetFCAttrInt32ByWwn, RizGetFCAttrInt64ByWwn};

static RM_AttributeType getAttributeType(uint16_t tag)
{
#define RETURN_TYPE(name, number, type) \
    case number:                        \
        return RM_ATTRIBUTE_##type;
    switch (tag) {
        RM_HBA_ATTRIBUTES(RETURN_TYPE)
        RM_PORT_ATTRIBUTES(RETURN_TYPE)
        RM_STATISTICS_ATTRIBUTES(RETURN_TYPE)
        default:
            return RM_ATTRIBUTE_TEXT;
    }
#undef RETURN_TYPE
}

static void appendAttributeIfAvailable(AttributeWriter& block, const HBA_NAME& port, const AttributeSource& source,
                                       uint16_t tag)
{
    char text[256] = "";
    uint32_t number = 0;
    uint64_t number64 = 0;
    switch (getAttributeType(tag)) {
        case RM_ATTRIBUTE_U32:
            if (source.number32(port, tag, &number) == RM_STATUS_OK)
                block.addNumber32(tag, number);
            return;
        case RM_ATTRIBUTE_U64:
            if (source.number64(port, tag, &number64) == RM_STATUS_OK)
                block.addNumber64(tag, number64);
            return;
        case RM_ATTRIBUTE_TEXT:
            if (source.text(port, tag, text, sizeof text) == RM_STATUS_OK)
                appendValue(block, tag, text);
            return;
        case RM_ATTRIBUTE_BYTES8: {
            constexpr uint16_t SIZE = 8;
            // source.text() also reads values that are not texts, such as addresses, and writes their 8 bytes to the
            // buffer.
            if (source.text(port, tag, text, sizeof text) == RM_STATUS_OK)
                block.addBytes(tag, text, SIZE);
            return;
        }
        case RM_ATTRIBUTE_BYTES32:
            return;  // no source has values of this type
    }
}

void appendAvailableAttributes(AttributeWriter& block, const HBA_NAME& port, const AttributeSource& source,
                               std::initializer_list<uint16_t> tags)
{
    for (const uint16_t tag : tags)
        if (block.ok())
            appendAttributeIfAvailable(block, port, source, tag);
}

void appendMacAddress(AttributeWriter& block, const HBA_NAME& function)
{
    constexpr size_t TEXT_LENGTH = 17, PAIR_WIDTH = 3;  // the text looks like 00-11-22-33-44-55
    char text[256] = "";
    if (RizGetCNAAttrString(function, MacAddressText, text, sizeof text) != RM_STATUS_OK ||
        strnlen(text, sizeof text) < TEXT_LENGTH || text[2] != '-')
        return;
    uint8_t address[8] = {};  // the attribute has 8 bytes: the MAC address, and two zeros
    for (size_t i = 0; i * PAIR_WIDTH < TEXT_LENGTH; ++i) {
        const char pair[PAIR_WIDTH] = {text[i * PAIR_WIDTH], text[i * PAIR_WIDTH + 1]};
        address[i] = uint8_t(strtoul(pair, nullptr, 16));
    }
    appendValue(block, MacAddress, address);
}

void appendHostName(AttributeWriter& block, uint16_t tag)
{
    utsname host;
    block.addText(tag, uname(&host) == 0 ? host.nodename : "DEFAULT HostName");
}

void appendExtendedAttributeSupport(AttributeWriter& block, const HBA_NAME& port)
{
    enum : uint32_t { BASIC = 1, EXTENDED = 2 };
    block.addNumber32(ExtendedAttrSupport, hasFeature(port, FEATURE_EXTENDED_CNA_COUNTERS) ? EXTENDED : BASIC);
}

// ---- Data of an adapter

RM_STATUS readFcPort(const HBA_NAME& port, const char* caller, bool needsPortState, FcPort& fc)
{
    HbaApiPort api(port, caller);
    if (const RM_STATUS failed = api.status())
        return failed;
    fc.closedHandle = api.handle();  // only for traces: the handle is closed when this function returns
    if (const RM_STATUS failed = api.read(fc.adapter))
        return failed;
    if (const RM_STATUS failed = api.read(fc.port))
        return failed;

    fc.board = RizGetBoardNumber(&port);
    if (fc.board >= 0) {
        fc.family = AdapterFamily(fc.board);
        fc.isOverheated = GetBoardTemp(fc.board, &fc.temperature) == RM_STATUS_ERROR_HBA_OVERHEAT;
    }
    if (needsPortState)
        updateFCPortState(port, &fc.port.PortState);
    fc.hasIds = getOrReadPciIds(fc.board, fc.ids);
    return RM_STATUS_OK;
}

uint32_t getAdapterFamilyCode(const FcPort& fc, PortKind kind)
{
    // For an FCoE function, the PCI device id is also the code of the family. Do not use fc.family for such a function:
    // it is 0 for some device ids.
    return kind == PortKind::Fcoe ? getBoardPciInfo(fc.board).device : fc.family;
}

uint32_t getTargetMode(const FcPort& fc)
{
    return fc.board < 0 ? 0 : uint32_t(IsTargetModeUsingBoardNum(fc.board));
}

RM_STATUS appendSerialNumberAndModel(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc)
{
    constexpr uint32_t TEXT_SIZE = 256;
    char vpdModel[TEXT_SIZE] = "";
    RizGetFCAttrStringByWwn(port, VpdModelName, vpdModel, sizeof vpdModel);
    const bool hasVpdModel = *vpdModel;

    // Without a model name in the VPD, the HBA API may report wrong texts. Then the texts come from a table, and
    // ModelDescription contains the description of the family. Programs may rely on this text. The table does not
    // contain the old families, so their texts always come from the HBA API.
    AdapterModelDesc modelTexts{
        .deviceId = fc.ids.device,
        .vendorId = fc.ids.vendor,
        .subDeviceId = fc.ids.subsystem,
        .subVendorId = fc.ids.subsystemVendor,
        .modelSize = TEXT_SIZE,
        .familyDescSize = TEXT_SIZE,
        .modelDescSize = TEXT_SIZE,
        .baseModelSize = TEXT_SIZE,
    };
    if (!hasVpdModel && !fc.hasIds)
        return RM_STATUS_ERROR;  // the adapter does not reply, so the text of the HBA API may be wrong
    constexpr uint8_t FOUND = 0;
    const bool usesTable = !hasVpdModel && GetAdapterModelAndDesc(&modelTexts) == FOUND;

    appendAvailableAttributes(block, port, INVENTORY, {SerialNumber});
    appendValue(block, Model, usesTable ? modelTexts.model : fc.adapter.Model);
    appendValue(block, ModelDescription, usesTable ? modelTexts.familyDesc : fc.adapter.ModelDescription);
    return RM_STATUS_OK;
}
