// Contains the list of the transceivers that are certified for the D_Port test.
#include <algorithm>

#include "rmapi/diag/DPort.h"

namespace {

constexpr uint8_t ANY_IDENTIFICATION = 0;

struct CertifiedPart {
    std::string_view vendor, part;                // a transceiver matches if its texts begin with these texts
    std::string_view revision;                    // the oldest certified revision
    uint8_t identification = ANY_IDENTIFICATION;  // the certified value of TransceiverIdentity::identification
};

constexpr CertifiedPart CERTIFIED_PARTS[] = {
    {"DOVOVE OPTICS", "DO-8G-SR", "A"},   {"DOVOVE OPTICS", "DO-10G-SR", "A"}, {"DOVOVE OPTICS", "DO-16G-SR", "A"},
    {"DOVOVE OPTICS", "DO-16G-LR", "B"},  {"DOVOVE OPTICS", "DO-32G-SR", "A"}, {"DOVOVE OPTICS", "DO-32G-LR", "B"},
    {"DOVOVE OPTICS", "DO-64G-SR", "A"},  {"DOVOVE OPTICS", "DO-64G-LR", "A"}, {"VELTRUNE", "VT-1600S", "C2", 0x0A},
    {"VELTRUNE", "VT-1600S", "C2", 0x0C}, {"VELTRUNE", "VT-3200S", "B"},       {"VELTRUNE", "VT-6400S", "A"},
    {"ORSAVIL", "OV16-", "2", 0x0D},      {"ORSAVIL", "OV32-", "1"},
};

// Many vendors sell these parts under their own names. So the field `vendor` can have any value, but the field
// `vendorText` must be one of the CERTIFICATION_TEXTS.
constexpr std::string_view PARTS_OF_ANY_VENDOR[] = {"ZQ-16S", "ZQ-16L", "ZQ-32S", "ZQ-32L", "ZQ-64S", "ZQ-64L"};
constexpr std::string_view CERTIFICATION_TEXTS[] = {"DOVOVE CERTIFIED", "DOVOVE.CERTIFIED"};

bool isCertifiedPartOfAnyVendor(const TransceiverIdentity& transceiver)
{
    return std::ranges::count(CERTIFICATION_TEXTS, transceiver.vendorText) &&
           std::ranges::any_of(PARTS_OF_ANY_VENDOR,
                               [&](std::string_view part) { return transceiver.part.starts_with(part); });
}

}  // namespace

bool isCertifiedForDPortTest(const TransceiverIdentity& transceiver)
{
    // A part can have several rows with different identifications. One row that accepts the transceiver is enough, even
    // if another row requires a later revision.
    bool isTooOld = false;
    for (const CertifiedPart& row : CERTIFIED_PARTS) {
        if (!transceiver.vendor.starts_with(row.vendor) || !transceiver.part.starts_with(row.part))
            continue;
        // Only the first character of a revision is compared.
        if (transceiver.revision.substr(0, 1) < row.revision.substr(0, 1))
            isTooOld = true;
        else if (row.identification == ANY_IDENTIFICATION || row.identification == transceiver.identification)
            return true;
    }
    // If CERTIFIED_PARTS requires a later revision, the list of parts of any vendor does not matter.
    return !isTooOld && isCertifiedPartOfAnyVendor(transceiver);
}
