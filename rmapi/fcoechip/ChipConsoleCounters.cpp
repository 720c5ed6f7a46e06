// The functions of the maintenance console that print the chip's counters (see ChipConsole.h).
#include <cinttypes>
#include <string>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/fcoechip/ChipCommands.h"
#include "rmapi/fcoechip/ChipConsole.h"

// The names of the counters, in the order in which the chip sends their values.
// clang-format off
constexpr const char* ASIC_COUNTERS[] = {
    "eq_cputx0_cecount", "eq_cputx0_dropacl", "eq_cputx0_dropovr", "eq_cputx0_droprunt", "eq_cputx0_poperr",
    "eq_cputx0_pusherr", "eq_cputx0_truncovr", "eq_cputx0_uecount", "eq_cputx1_cecount", "eq_cputx1_dropacl",
    "eq_cputx1_dropovr", "eq_cputx1_droprunt", "eq_cputx1_poperr", "eq_cputx1_pusherr", "eq_cputx1_truncovr",
    "eq_cputx1_uecount", "eq_eth0_dropovr", "eq_eth0_droprunt", "eq_eth0_truncovr", "eq_eth0a_cecount",
    "eq_eth0a_dropacl", "eq_eth0a_poperr", "eq_eth0a_pusherr", "eq_eth0a_uecount", "eq_eth0b_cecount",
    "eq_eth0b_dropacl", "eq_eth0b_poperr", "eq_eth0b_pusherr", "eq_eth0b_uecount", "eq_eth1_dropovr",
    "eq_eth1_droprunt", "eq_eth1_truncovr", "eq_eth1a_cecount", "eq_eth1a_dropacl", "eq_eth1a_poperr",
    "eq_eth1a_pusherr", "eq_eth1a_uecount", "eq_eth1b_cecount", "eq_eth1b_dropacl", "eq_eth1b_poperr",
    "eq_eth1b_pusherr", "eq_eth1b_uecount", "eq_fc0_cecount", "eq_fc0_dropacl", "eq_fc0_dropovr", "eq_fc0_droprunt",
    "eq_fc0_poperr", "eq_fc0_pusherr", "eq_fc0_truncovr", "eq_fc0_uecount", "eq_fc1_cecount", "eq_fc1_dropacl",
    "eq_fc1_dropovr", "eq_fc1_droprunt", "eq_fc1_poperr", "eq_fc1_pusherr", "eq_fc1_truncovr", "eq_fc1_uecount",
    "eq_fl_cecount", "eq_fl_uecount", "eq_pkt_buf_cecount", "eq_pkt_buf_uecount", "iq_cpurx0_cecount",
    "iq_cpurx0_n0_dropovr", "iq_cpurx0_n0_truncovr", "iq_cpurx0_n1_dropovr", "iq_cpurx0_n1_truncovr",
    "iq_cpurx0_poperr", "iq_cpurx0_pusherr", "iq_cpurx0_uecount", "iq_cpurx1_cecount", "iq_cpurx1_n0_dropovr",
    "iq_cpurx1_n0_truncovr", "iq_cpurx1_n1_dropovr", "iq_cpurx1_n1_truncovr", "iq_cpurx1_poperr", "iq_cpurx1_pusherr",
    "iq_cpurx1_uecount", "iq_cputx_cecount", "iq_cputx_dropovr", "iq_cputx_droprunt", "iq_cputx_poperr",
    "iq_cputx_pusherr", "iq_cputx_truncovr", "iq_cputx_uecount", "iq_eth0a_cecount", "iq_eth0a_n0_dropovr",
    "iq_eth0a_n0_truncovr", "iq_eth0a_n1_dropovr", "iq_eth0a_n1_truncovr", "iq_eth0a_poperr", "iq_eth0a_pusherr",
    "iq_eth0a_uecount", "iq_eth0b_cecount", "iq_eth0b_n0_dropovr", "iq_eth0b_n0_truncovr", "iq_eth0b_n1_dropovr",
    "iq_eth0b_n1_truncovr", "iq_eth0b_poperr", "iq_eth0b_pusherr", "iq_eth0b_uecount", "iq_eth1a_cecount",
    "iq_eth1a_n0_dropovr", "iq_eth1a_n0_truncovr", "iq_eth1a_n1_dropovr", "iq_eth1a_n1_truncovr", "iq_eth1a_poperr",
    "iq_eth1a_pusherr", "iq_eth1a_uecount", "iq_eth1b_cecount", "iq_eth1b_n0_dropovr", "iq_eth1b_n0_truncovr",
    "iq_eth1b_n1_dropovr", "iq_eth1b_n1_truncovr", "iq_eth1b_poperr", "iq_eth1b_pusherr", "iq_eth1b_uecount",
    "iq_fc0_cecount", "iq_fc0_n0_dropovr", "iq_fc0_n0_truncovr", "iq_fc0_n1_dropovr", "iq_fc0_n1_truncovr",
    "iq_fc0_poperr", "iq_fc0_pusherr", "iq_fc0_uecount", "iq_fc1_cecount", "iq_fc1_n0_dropovr", "iq_fc1_n0_truncovr",
    "iq_fc1_n1_dropovr", "iq_fc1_n1_truncovr", "iq_fc1_poperr", "iq_fc1_pusherr", "iq_fc1_uecount", "iq_fl_cecount",
    "iq_fl_uecount", "iq_n0_cecount", "iq_n0_dropacl", "iq_n0_dropovr", "iq_n0_droprunt", "iq_n0_poperr",
    "iq_n0_pusherr", "iq_n0_truncovr", "iq_n0_uecount", "iq_n1_cecount", "iq_n1_dropacl", "iq_n1_dropovr",
    "iq_n1_droprunt", "iq_n1_poperr", "iq_n1_pusherr", "iq_n1_truncovr", "iq_n1_uecount", "iq_pkt_buf_cecount",
    "iq_pkt_buf_uecount", "iq_rc_cecount", "iq_rc_uecount", "misc_mmem_cecount", "misc_mmem_uecount",
    "net_eg0_learn_req_drop", "net_eg0_pkt_drop_cmd", "net_eg0_pkt_drop_lifcfg_invalid",
    "net_eg0_pkt_drop_lifmap_no_hit", "net_eg0_pkt_drop_src_bind", "net_eg1_learn_req_drop", "net_eg1_pkt_drop_cmd",
    "net_eg1_pkt_drop_lifcfg_invalid", "net_eg1_pkt_drop_lifmap_no_hit", "net_eg1_pkt_drop_src_bind",
    "net_ig0_fwd_lookup_no_hit", "net_ig0_pkt_drop_fc_multicast", "net_ig0_pkt_drop_invalid_fc_lif",
    "net_ig0_pkt_null_pif", "net_ig1_fwd_lookup_no_hit", "net_ig1_pkt_drop_fc_multicast",
    "net_ig1_pkt_drop_invalid_fc_lif", "net_ig1_pkt_null_pif", "host10gbe_port0_rx_pause_cfc",
    "host10gbe_port0_rx_pause_pfc", "host10gbe_port0_tx_pause_cfc", "host10gbe_port0_tx_pause_pfc",
    "host10gbe_port1_rx_pause_cfc", "host10gbe_port1_rx_pause_pfc", "host10gbe_port1_tx_pause_cfc",
    "host10gbe_port1_tx_pause_pfc", "dce_port0_rx_pause_cfc", "dce_port0_rx_pause_pfc", "dce_port0_tx_pause_cfc",
    "dce_port0_tx_pause_pfc", "dce_port1_rx_pause_cfc", "dce_port1_rx_pause_pfc", "dce_port1_tx_pause_cfc",
    "dce_port1_tx_pause_pfc",
};
constexpr const char* ETHERNET_COUNTERS[] = {
    "tx_pkt_lt64", "tx_pkt_64", "tx_pkt_65", "tx_pkt_128", "tx_pkt_256", "tx_pkt_512", "tx_pkt_1024", "tx_pkt_1519",
    "tx_pkt_2048", "tx_pkt_4096", "tx_pkt_8192", "tx_pkt_gt9216", "tx_pkt_total", "tx_octet_sok", "tx_pkt_ok",
    "tx_ucast", "tx_mcast", "tx_bcast", "tx_vlan", "tx_pause", "tx_priority_pause", "tx_frame_error", "rx_pkt_lt64",
    "rx_pkt_64", "rx_pkt_65", "rx_pkt_128", "rx_pkt_256", "rx_pkt_512", "rx_pkt_1024", "rx_pkt_1519", "rx_pkt_2048",
    "rx_pkt_4096", "rx_pkt_8192", "rx_pkt_gt9216", "rx_pkt_total", "rx_octet_sok", "rx_pkt_ok", "rx_ucast", "rx_mcast",
    "rx_bcast", "rx_vlan", "rx_oversize", "rx_toolong", "rx_discard", "rx_undersize", "rx_fragment", "rx_crc_err",
    "rx_inrange_err", "rx_jabber", "rx_pause", "rx_priority_pause",
};
constexpr const char* FC_COUNTERS[] = {
    "rx_class_2_frames", "rx_class_3_frames", "rx_class_F_frames", "rx_class_other_frames", "tx_class_2_frames",
    "tx_class_3_frames", "tx_class_F_frames", "tx_class_other_frames", "rx_class_2_words", "rx_class_3_words",
    "rx_class_F_words", "rx_class_other_words", "tx_class_2_words", "tx_class_3_words", "tx_class_F_words",
    "tx_class_other_words", "rx_class_2_frames_bad", "rx_class_3_frames_bad", "rx_class_F_frames_bad",
    "rx_class_other_frames_bad", "tx_class_2_frames_bad", "tx_class_3_frames_bad", "tx_class_F_frames_bad",
    "tx_class_other_frames_bad",
};
constexpr const char* LIF_COUNTERS[] = {
    "eg_pkt_count", "ig_pkt_count", "eg_byte_count", "ig_byte_count", "eg_error_count", "ig_error_count",
    "eg_drop_count", "ig_drop_count",
};
// clang-format on

// Calls `printName` for the name of each counter, and prints the value of the counter after it.
template <size_t COUNTERS, size_t NAMES, typename PrintName>
static void printCounters(const ZozoviCounters<COUNTERS>& response, const char* const (&names)[NAMES],
                          PrintName printName)
{
    static_assert(NAMES <= COUNTERS);
    for (size_t position = 0; position < NAMES; ++position) {
        printName(names[position]);
        rm_printf("%" PRIu64, loadLe<uint64_t>(response.counters[position]));
    }
    rm_printf("\n");
}

// Returns a function that begins a line with the name of a counter, in a column of this width. printCounters() then
// prints the value of the counter.
static auto makeColumnPrinter(int width)
{
    return [width](const char* name) { rm_printf("\n %-*s: ", width, name); };
}

// Prints the ASIC counters, which are the counters of the whole chip.
RM_STATUS CRM_ZozoviTest_GetAsicStats(int board)
{
    constexpr int WIDTH = 32;
    rm_printf("\nIssuing GetAsicStats, Board=%d\n", board);
    ZozoviAsicStats statistics;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetAsicStats(board, &statistics))
        return failed;
    printCounters(statistics, ASIC_COUNTERS, makeColumnPrinter(WIDTH));
    return RM_STATUS_OK;
}

// Prints the counters of a logical interface (LIF).
RM_STATUS CRM_ZozoviTest_GetLifStats(int board, uint32_t lifId)
{
    constexpr uint32_t INTERFACES = 4;
    if (lifId >= INTERFACES)
        return RM_STATUS_ERROR_PARAM_VALUE;
    rm_printf("\nIssuing GetLifStats, Board=%d, LifId=%d\n", board, lifId);
    ZozoviLifStats statistics;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetLifStats(board, lifId, &statistics))
        return failed;
    printCounters(statistics, LIF_COUNTERS,
                  [](const std::string& name) { rm_printf("\n %-16s", (name + ":").c_str()); });
    return RM_STATUS_OK;
}

// Prints the counters of an Ethernet port (0 to 3) or a Fibre Channel port (4 and 5).
RM_STATUS CRM_ZozoviTest_GetPortStats(int board, uint32_t portId)
{
    constexpr uint32_t ETHERNET_PORTS = 4, PORTS = 6;
    constexpr int ETHERNET_WIDTH = 18, FC_WIDTH = 26;
    if (portId >= PORTS)
        return RM_STATUS_ERROR_PARAM_VALUE;
    rm_printf("\nIssuing GetPortStats, Board=%d, PortId=%d\n", board, portId);
    ZozoviPortStats statistics;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetPortStats(board, portId, &statistics))
        return failed;
    if (portId < ETHERNET_PORTS)
        printCounters(statistics, ETHERNET_COUNTERS, makeColumnPrinter(ETHERNET_WIDTH));
    else
        printCounters(statistics, FC_COUNTERS, makeColumnPrinter(FC_WIDTH));
    return RM_STATUS_OK;
}
