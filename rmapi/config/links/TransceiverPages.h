// Decodes the two pages (A0 and A2) that describe a transceiver. SFF-8472 defines the pages of an SFP. SFF-8636 defines
// the page of a QSFP, which has only page A0.
#pragma once

#include "RmParams.h"

// Offsets of the 16-bit numbers. For an SFP, the wavelength is in page A0, and all other numbers are in page A2, which
// also begins with the thresholds.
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

// Sets isQsfp, marks page A0 as missing if its texts are garbled, and fills missing pages with zeros. The pages must
// still have the byte order in which they were read.
void identifyAndCleanPages(TransceiverPages& pages);
// Fills the summary from the pages. identifyAndCleanPages() must have been called before, and the numbers must have the
// byte order of the host.
void decodePages(const TransceiverPages& pages, RM_SFF_SUMMARY& summary);
