// Formats the summary of a transceiver as one line, which tests can compare.
#pragma once

#include <gtest/gtest.h>

#include <iomanip>

#include "RmParams.h"
#include "common/HexText.h"

inline std::string formatSummary(const RM_SFF_SUMMARY& summary)
{
    return (testing::Message() << hexText(&summary, 7) << " " << summary.Wavelength << " " << std::setprecision(4)
                               << summary.Temperature << " " << summary.Vcc << " " << summary.TxBiasCurrent << " "
                               << summary.RxPower << " " << hexText(summary.VendorOui, 3) << " " << summary.VendorName
                               << "|" << summary.VendorRev << "|" << summary.DateCode)
        .GetString();
}
