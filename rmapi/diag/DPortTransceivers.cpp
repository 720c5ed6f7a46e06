// The transceivers that are certified for the D_Port test.
#include <algorithm>

#include "rmapi/diag/DPort.h"

namespace {

struct Certified {
    std::string_view vendor, part;  // how they begin
    std::string_view revision;      // the first that passed
    uint8_t identification = 0;     // 0: any
};

constexpr Certified CERTIFIED[] = {
    {"DOVOVE OPTICS", "DO-8G-SR", "A"},   {"DOVOVE OPTICS", "DO-10G-SR", "A"}, {"DOVOVE OPTICS", "DO-16G-SR", "A"},
    {"DOVOVE OPTICS", "DO-16G-LR", "B"},  {"DOVOVE OPTICS", "DO-32G-SR", "A"}, {"DOVOVE OPTICS", "DO-32G-LR", "B"},
    {"DOVOVE OPTICS", "DO-64G-SR", "A"},  {"DOVOVE OPTICS", "DO-64G-LR", "A"}, {"VELTRUNE", "VT-1600S", "C2", 0x0A},
    {"VELTRUNE", "VT-1600S", "C2", 0x0C}, {"VELTRUNE", "VT-3200S", "B"},       {"VELTRUNE", "VT-6400S", "A"},
    {"ORSAVIL", "OV16-", "2", 0x0D},      {"ORSAVIL", "OV32-", "1"},
};

// Parts that are sold under many names: the certified ones say so in their vendor's text.
constexpr std::string_view LABELLED_PARTS[] = {"ZQ-16S", "ZQ-16L", "ZQ-32S", "ZQ-32L", "ZQ-64S", "ZQ-64L"};
constexpr std::string_view LABELS[] = {"DOVOVE CERTIFIED", "DOVOVE.CERTIFIED"};

}  // namespace

bool isCertifiedForDPort(const TransceiverLabel& label)
{
    bool isTooOld = false;
    for (const Certified& row : CERTIFIED) {
        if (!label.vendor.starts_with(row.vendor) || !label.part.starts_with(row.part))
            continue;
        if (label.revision.substr(0, 1) < row.revision.substr(0, 1))
            isTooOld = true;
        else if (row.identification == 0 || row.identification == label.identification)
            return true;
    }
    return !isTooOld && std::ranges::count(LABELS, label.vendorText) &&
           std::ranges::any_of(LABELLED_PARTS, [&](std::string_view part) { return label.part.starts_with(part); });
}
