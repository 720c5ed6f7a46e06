// Groups the ports of the inventory into adapters, and the adapters into cards.
#include <algorithm>
#include <string_view>
#include <utility>

#include "common/Bytes.h"
#include "common/HexText.h"
#include "rmapi/adapters/inventory/Cards.h"
#include "rmapi/adapters/inventory/InventoryContents.h"

HbaAdapter::HbaAdapter(const std::string& serialNumber, uint16_t pciBus)
{
    m_SerialNumber = serialNumber;
    m_PciBus = pciBus;
}

// ---- Adapters

// Creates the adapters. The FC ports with the same PCI bus and the same serial number belong to one adapter.
static void createAdaptersFromPorts(InventoryContents& contents)
{
    std::map<std::pair<uint32_t, std::string>, HbaAdapter*> adapters;
    for (HbaPort* port : contents.portList) {
        if (port->IsFcoe())
            continue;
        HbaAdapter*& adapter = adapters[{port->m_PciBus, port->m_SerialNumber}];
        if (!adapter) {
            contents.adapters.push_back(std::make_unique<HbaAdapter>(port->m_SerialNumber, uint16_t(port->m_PciBus)));
            adapter = contents.adapters.back().get();
        }
        adapter->m_Ports.insert(port);
        adapter->m_bHasDirezovFC |= port->m_PortType == PORT_TYPE_DIREZOV_FC;
        adapter->m_bHasZevude |= port->m_PortType == PORT_TYPE_ZEVUDE;
        port->m_pAdapter = adapter;
    }
}

// ---- Names and numbers of ports

static void readPortNamesAndNumbers(HbaAdapter& adapter)
{
    // GetOrReadShortPortNames() and GetOrReadOemIndicator() store these values, so that later calls do not send a
    // command to the adapter.
    if (adapter.m_bHasDirezovFC || adapter.m_bHasZevude) {
        adapter.GetOrReadShortPortNames();
        adapter.GetOrReadOemIndicator();
    }
    // SLI-3 adapters do not report the numbers of their ports, so the ports are counted.
    int32_t position = 0;
    for (HbaPort* port : adapter.m_Ports) {
        if (port->m_PortType == PORT_TYPE_SLI3)
            port->m_PhysicalPortNumber.getOrRead([=](int32_t& number) {
                number = position;
                return RM_STATUS_OK;
            });
        ++position;
    }
    // The adapters on a card are sorted by the names of their ports with PCI function 0.
    for (HbaPort* port : adapter.m_Ports) {
        if (port->m_PciFunc != 0)
            continue;
        int32_t letterOrNumber = -1;
        port->ReadPortLetterOrNumber(letterOrNumber);
        adapter.m_pFunction0Port = port;
        adapter.m_SortKey = uint32_t(letterOrNumber);  // as an unsigned number, -1 comes last
    }
}

// ---- Cards: adapters with the same serial number

bool isPlaceholderText(std::string_view text)
{
    constexpr std::string_view MISSING[] = {"", "Not Available", "not available", "na", "NA", "n/a", "N/A"};
    return std::find(std::begin(MISSING), std::end(MISSING), text) != std::end(MISSING);
}

// Returns a replacement for a missing serial number, which is made from the WWPN of a port.
static std::string makeSerialNumber(const HBA_NAME& name)
{
    constexpr size_t FORMAT_SIZE = 2;  // the first bytes define the format of the WWPN
    return "TSN-" + hexText(name.wwn + FORMAT_SIZE, sizeof name.wwn - FORMAT_SIZE);
}

void addAdapterToCard(Cards& cards, AdapterBase& adapter)
{
    auto& card = cards[adapter.m_SerialNumber];
    if (!card)
        card = std::make_unique<AsicContainerBase>(AsicContainerBase{adapter.m_SerialNumber, {}});
    card->m_Adapters.insert(&adapter);
    adapter.m_pAsicContainer = card.get();
}

// Each chip (ASIC) of a card counts as an adapter. So the number of an adapter is the number of its chip.
void assignAsicNumbers(const Cards& cards)
{
    for (const auto& [serialNumber, card] : cards) {
        int32_t number = 0;
        for (AdapterBase* adapter : card->m_Adapters)
            adapter->m_AsicNumber = ++number;
    }
}

// Adds the adapter to its card, but only if another adapter has the same serial number; see Cards.h.
static void addToCardIfCardHasSeveralAdapters(InventoryContents& contents, HbaAdapter& adapter)
{
    const auto adaptersOnCard =
        std::count_if(contents.adapters.begin(), contents.adapters.end(),
                      [&](const auto& other) { return other->m_SerialNumber == adapter.m_SerialNumber; });
    if (adaptersOnCard < 2)
        return;
    addAdapterToCard(contents.asicContainers, adapter);
}

void groupPortsIntoAdapters(InventoryContents& contents)
{
    createAdaptersFromPorts(contents);
    for (const auto& adapter : contents.adapters)
        readPortNamesAndNumbers(*adapter);
    // In this function, an adapter is one ASIC, and a card is a plug-in card with several ASICs. Serial numbers and
    // cards are only needed to distinguish several adapters.
    if (contents.adapters.size() < 2)
        return;
    for (const auto& adapter : contents.adapters) {
        if (!adapter->m_bHasDirezovFC)  // only adapters of this family are grouped into cards
            continue;
        if (!isPlaceholderText(adapter->m_SerialNumber))
            addToCardIfCardHasSeveralAdapters(contents, *adapter);
        else if (adapter->m_pFunction0Port)
            adapter->m_SerialNumber = makeSerialNumber(adapter->m_pFunction0Port->m_HbaName);
    }
    assignAsicNumbers(contents.asicContainers);
}
