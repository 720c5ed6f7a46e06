// Decodes the memory pages that describe a transceiver. An SFP has two pages, A0 and A2, which SFF-8472 defines. A QSFP
// has only page A0, which SFF-8636 defines.
#pragma once

#include "RmParams.h"

// Offsets of the 16-bit numbers in the pages. An SFP has its wavelength in page A0, and all other numbers in page A2,
// which begins with the thresholds for alarms.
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

// Sets `isQsfp`, and fills missing pages with zeros. Page A0 also counts as missing if several of its texts cannot be
// printed. Call this function before you convert the byte order of the pages.
void detectQsfpAndClearUnreadablePages(TransceiverPages& pages);
// Copies the values in the pages to the summary. Call detectQsfpAndClearUnreadablePages() first, and then convert the
// numbers in the pages to the byte order of the host.
void decodeTransceiverPages(const TransceiverPages& pages, RM_SFF_SUMMARY& summary);
