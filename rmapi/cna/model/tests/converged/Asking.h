// Single values of the model, so that a test can compare them in one line.
#pragma once

#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/ModelTest.h"

// A failure reads "status 251"; an output that was left alone, "untouched".
inline std::string text(HBA_NAME function, uint32_t tag, uint32_t bufferSize = 256)
{
    char value[257] = "untouched";
    const RM_STATUS status = RizGetCNAAttrString(function, tag, value, bufferSize);
    return status ? joinAsText("status ", status) : value;
}

inline std::string readAttributeNumber(HBA_NAME function, uint32_t tag)
{
    constexpr uint32_t UNTOUCHED = 0x55555555;
    uint32_t value = UNTOUCHED;
    const RM_STATUS status = RizGetCNAAttrInt32(function, tag, &value);
    return status ? joinAsText("status ", status) : value == UNTOUCHED ? "untouched" : std::to_string(value);
}

inline uint32_t readCapability(HBA_NAME function, uint32_t tag)
{
    uint32_t value = 0;
    EXPECT_EQ(_IntGetHBAFeature(function, tag, &value), 0u) << tag;
    return value;
}
