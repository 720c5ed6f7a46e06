// Reads single attributes and capabilities of converged functions, in a form that a test can compare in one line.
#pragma once

#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/ModelTest.h"

// The functions below return these texts instead of a value if the library returns a failure, or if it returns
// RM_STATUS_OK without writing a value.
constexpr char STATUS_ERROR[] = "status 1", STATUS_NOT_SUPPORTED[] = "status 2";
constexpr char STATUS_HW_FW_NOT_SUPPORTED[] = "status 251";
constexpr char UNCHANGED[] = "unchanged";

inline std::string readAttributeText(HBA_NAME function, uint32_t tag, uint32_t bufferSize = 256)
{
    char value[257] = "unchanged";
    const RM_STATUS status = RizGetCNAAttrString(function, tag, value, bufferSize);
    return status ? joinAsText("status ", status) : value;
}

inline std::string readAttributeNumber(HBA_NAME function, uint32_t tag)
{
    constexpr uint32_t INITIAL_VALUE = 0x55555555;
    uint32_t value = INITIAL_VALUE;
    if (const RM_STATUS failed = RizGetCNAAttrInt32(function, tag, &value))
        return joinAsText("status ", failed);
    return value == INITIAL_VALUE ? UNCHANGED : std::to_string(value);
}

inline uint32_t readCapability(HBA_NAME function, uint32_t tag)
{
    uint32_t value = 0;
    EXPECT_EQ(_IntGetHBAFeature(function, tag, &value), RM_STATUS_OK) << tag;
    return value;
}
