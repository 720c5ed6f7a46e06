// What the two pages of a transceiver mean: SFF-8472 for an SFP, SFF-8636 for a QSFP, which has all in page A0.
#pragma once

#include "RmParams.h"

// Where the numbers of 16 bits stand. Of an SFP only the wavelength is in page A0.
namespace sfp {
constexpr uint8_t WAVELENGTH = 60, THRESHOLDS_END = 40;
constexpr uint8_t TEMPERATURE = 96, VOLTAGE = 98, BIAS = 100, TX_POWER = 102, RX_POWER = 104;
}  // namespace sfp
namespace qsfp {
constexpr uint8_t WAVELENGTH = 186, TEMPERATURE = 22, VOLTAGE = 26, BIAS = 42, RX_POWER = 34;
}

struct TransceiverPages {
    struct Page {
        uint8_t bytes[SFF_PAGE_SIZE] = {};
        bool isMissing = true;
    };
    Page a0, a2;
    bool isQsfp = false;
};

// Of pages as they were read: tells the kind of module, drops a page A0 whose texts are garbled, and clears what is
// missing.
void identifyAndCleanPages(TransceiverPages& pages);
// Of pages that were judged and brought into host order.
void decodePages(const TransceiverPages& pages, RM_SFF_SUMMARY& summary);
