// The summary of a transceiver, in a line that tests compare.
#pragma once

#include <gtest/gtest.h>

#include <iomanip>

#include "RmParams.h"
#include "common/HexText.h"

inline std::string described(const RM_SFF_SUMMARY& of)
{
    return (testing::Message() << hexText(&of, 7) << " " << of.Wavelength << " " << std::setprecision(4)
                               << of.Temperature << " " << of.Vcc << " " << of.TxBiasCurrent << " " << of.RxPower << " "
                               << hexText(of.VendorOui, 3) << " " << of.VendorName << "|" << of.VendorRev << "|"
                               << of.DateCode)
        .GetString();
}
