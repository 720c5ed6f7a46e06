// Contains the list of the transceivers that are certified for the D_Port test.
#include <algorithm>

#include "rmapi/diag/DPort.h"

namespace {

struct CertifiedPart {
    std::string_view vendor, part;  // a transceiver matches if its texts begin with these texts
    std::string_view revision;      // the oldest certified revision
    uint8_t identification = 0;     // the certified TransceiverLabel::identification; 0 if any value is certified
};

constexpr CertifiedPart CERTIFIED_PARTS[] = {
    {"DOVOVE OPTICS", "DO-8G-SR", "A"},   {"DOVOVE OPTICS", "DO-10G-SR", "A"}, {"DOVOVE OPTICS", "DO-16G-SR", "A"},
    {"DOVOVE OPTICS", "DO-16G-LR", "B"},  {"DOVOVE OPTICS", "DO-32G-SR", "A"}, {"DOVOVE OPTICS", "DO-32G-LR", "B"},
    {"DOVOVE OPTICS", "DO-64G-SR", "A"},  {"DOVOVE OPTICS", "DO-64G-LR", "A"}, {"VELTRUNE", "VT-1600S", "C2", 0x0A},
    {"VELTRUNE", "VT-1600S", "C2", 0x0C}, {"VELTRUNE", "VT-3200S", "B"},       {"VELTRUNE", "VT-6400S", "A"},
    {"ORSAVIL", "OV16-", "2", 0x0D},      {"ORSAVIL", "OV32-", "1"},
};

// Many vendors sell these parts under their own names. Such a part is certified if its vendor text is one of the
// LABELS.
constexpr std::string_view LABELLED_PARTS[] = {"ZQ-16S", "ZQ-16L", "ZQ-32S", "ZQ-32L", "ZQ-64S", "ZQ-64L"};
constexpr std::string_view LABELS[] = {"DOVOVE CERTIFIED", "DOVOVE.CERTIFIED"};

}  // namespace

bool isCertifiedForDPort(const TransceiverLabel& label)
{
    bool isTooOld = false;
    for (const CertifiedPart& row : CERTIFIED_PARTS) {
        if (!label.vendor.starts_with(row.vendor) || !label.part.starts_with(row.part))
            continue;
        // Only the first character of a revision is compared.
        if (label.revision.substr(0, 1) < row.revision.substr(0, 1))
            isTooOld = true;
        else if (row.identification == 0 || row.identification == label.identification)
            return true;
    }
    // If CERTIFIED_PARTS requires a later revision, the transceiver is not certified, even if its vendor text is in
    // LABELS.
    return !isTooOld && std::ranges::count(LABELS, label.vendorText) &&
           std::ranges::any_of(LABELLED_PARTS, [&](std::string_view part) { return label.part.starts_with(part); });
}
