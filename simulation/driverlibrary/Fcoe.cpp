// Simulates the driver calls for FCoE ports. Settings of a port in the scenario:
//   forwarders      number of Fibre Channel forwarders (FCFs) that the port finds while its link is up
//   qos-link-speed  the port's share of the link, in units of 10 Mbit/s
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

constexpr uint8_t VERSION = 1;
constexpr uint8_t MAX_CONNECT_ENTRIES = 1;  // the connect list is empty, or has a single entry
// Flags of the connect list: the forwarder must belong to the fabric, or to the switch, that the list names.
constexpr uint16_t MATCH_FABRIC = 0x08, MATCH_SWITCH = 0x10;

struct FcoeState {
    KdlFipParams fip;  // its version is 0 until a program sets the parameters
    KdlFcfConnectList connect;
};

// Locks the port, and runs work(port, state). Returns a failure if the port is not an FCoE port, or if the caller's
// record is null or has a wrong version.
template <typename Record, typename Work>
int runOnFcoePort(int board, const char* call, Record* record, Work work)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        if (port->protocol != Protocol::Fcoe)
            return KDL_NOT_SUPPORTED;
        if (!record || record->version != VERSION)
            return KDL_FAILED;
        return work(port, port.record<FcoeState>("fcoe"));
    });
}

// Creates a forwarder with invented values. The forwarders 0 and 1 belong to one fabric, 2 and 3 to another one, and so
// on.
KdlFcf makeFcoeForwarder(uint8_t number)
{
    constexpr uint16_t STATE_OF_FIRST = 3, STATE_OF_OTHERS = 1;  // the meaning of these numbers is unknown
    KdlFcf fcf{.fabric = {{0x10, 0, 0x02, 0xFA, 0xB0, 0, 0, uint8_t(0x10 + number / 2)}},
               .switchName = {{0x20, 0, 0x02, 0xFA, 0xB0, 0, 1, number}},
               .mac = {0x02, 0xFA, 0xB0, 0, 2, number},
               .state = number == 0 ? STATE_OF_FIRST : STATE_OF_OTHERS,
               .fcMap = {0x0E, 0xFC, number},
               .keepAlive = 8000u + number,
               .priority = 128u + number};
    std::ranges::fill(fcf.data, uint8_t(0xD0 + number));
    return fcf;
}

// Returns whether the port may log in through this forwarder. An empty connect list allows all forwarders. Otherwise
// the forwarder must match the only entry of the list.
bool isFcoeForwarderAllowed(const KdlFcf& fcf, const KdlFcfConnectList& connect)
{
    const bool matchesFabric = !(connect.flags & MATCH_FABRIC) || connect.fabric == fcf.fabric;
    const bool matchesSwitch = !(connect.flags & MATCH_SWITCH) || connect.switchName == fcf.switchName;
    return connect.count == 0 || (matchesFabric && matchesSwitch);
}

}  // namespace

// Returns the parameters of the FCoE Initialization Protocol (FIP).
int KDL_FCoEGetParams(int board, KdlFipParams* params)
{
    constexpr KdlFipParams FACTORY_PARAMS = {.version = VERSION, .fcMap = {0x0E, 0xFC, 0x00}};
    return runOnFcoePort(board, __func__, params, [&](Port&, FcoeState& state) {
        *params = state.fip.version ? state.fip : FACTORY_PARAMS;
        return KDL_OK;
    });
}

// Sets the parameters of the FCoE Initialization Protocol (FIP).
int KDL_FCoESetParams(int board, const KdlFipParams* params)
{
    constexpr uint16_t HIGHEST_VLAN = 4095;
    return runOnFcoePort(board, __func__, params, [&](Port&, FcoeState& state) {
        if (params->vlanValid && params->vlan > HIGHEST_VLAN)
            return KDL_FAILED;
        state.fip = *params;
        return KDL_OK;
    });
}

int KDL_FCoEGetFCFConnectList(int board, KdlFcfConnectList* list)
{
    return runOnFcoePort(board, __func__, list, [&](Port&, FcoeState& state) {
        // Before the call, list->count is the number of entries that the caller can receive.
        if (list->count < state.connect.count)
            return KDL_MORE_DATA;
        *list = state.connect;
        list->version = VERSION;
        list->capacity = MAX_CONNECT_ENTRIES;
        return KDL_OK;
    });
}

int KDL_FCoESetFCFConnectList(int board, const KdlFcfConnectList* list)
{
    return runOnFcoePort(board, __func__, list, [&](Port&, FcoeState& state) {
        if (list->count > MAX_CONNECT_ENTRIES)
            return KDL_FAILED;
        // An empty list deletes the stored connect list. The other members of an empty list have no meaning, so they
        // are not stored.
        state.connect = list->count ? *list : KdlFcfConnectList{};
        return KDL_OK;
    });
}

int KDL_FCoEGetFCFList(int board, KdlFcfList* list)
{
    return runOnFcoePort(board, __func__, list, [&](Port& port, FcoeState& state) {
        // Without a link, the port finds no forwarders.
        const auto count = port->link == LinkState::Up ? uint8_t(port.getNumericSetting("forwarders", 2)) : uint8_t{0};
        std::vector<KdlFcf> all;
        for (uint8_t number = 0; number < count; ++number)
            all.push_back(makeFcoeForwarder(number));
        // `active` says whether the port may log in through at least one of the forwarders.
        list->active =
            std::ranges::any_of(all, [&](const KdlFcf& fcf) { return isFcoeForwarderAllowed(fcf, state.connect); });
        return fillList(*list, all);
    });
}

int KDL_GetQoSLinkSpeed(int board, KdlQosLinkSpeed* speed)
{
    constexpr uint16_t NO_LIMIT = 0xFFFF;
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (port->protocol != Protocol::Fcoe)
            return KDL_NOT_SUPPORTED;
        if (!speed)
            return KDL_FAILED;
        fillWithMeaninglessBytes(*speed);  // the real driver sets only the member `speed`
        speed->speed = uint16_t(port.getNumericSetting("qos-link-speed", NO_LIMIT));
        return KDL_OK;
    });
}
