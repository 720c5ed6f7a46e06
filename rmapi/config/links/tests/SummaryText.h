// Formats the summary of a transceiver as a text, which tests can compare.
#pragma once

#include <gtest/gtest.h>

#include <iomanip>

#include "RmParams.h"
#include "common/HexText.h"

// Lists the flags that are set, for example "serial-id vendor ". They say which parts of the summary are filled in.
inline std::string listFlags(const RM_SFF_SUMMARY& summary)
{
    const auto format = [](const char* name, uint8_t flag) {
        if (flag == 0)
            return std::string();
        return flag == 1 ? name + std::string(" ") : name + ("=" + std::to_string(flag) + " ");
    };
    return format("serial-id", summary.SerialIdValid) + format("diagnostics", summary.DiagnosticsValid) +
           format("vendor", summary.VendorValid) + format("QSFP", summary.Qsfp);
}

inline std::string formatSummary(const RM_SFF_SUMMARY& summary)
{
    testing::Message text;
    text << "flags: " << listFlags(summary) << "\n"
         << "identifier: " << int(summary.Identifier) << ", " << int(summary.ExtIdentifier) << "\n"
         << "connector: " << int(summary.Connector) << "\n"
         << "wavelength: " << summary.Wavelength << " nm\n"
         << std::setprecision(4)  //
         << "temperature: " << summary.Temperature << " C\n"
         << "voltage: " << summary.Vcc << " V\n"
         << "bias current: " << summary.TxBiasCurrent << " mA\n"
         << "received power: " << summary.RxPower << " mW\n"
         << "vendor: " << hexText(summary.VendorOui, 3) << " " << summary.VendorName << "|" << summary.VendorRev << "|"
         << summary.DateCode << "\n";
    return text.GetString();
}
