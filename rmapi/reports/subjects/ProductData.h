// Reads the vital product data (VPD) of an adapter, and the data of the transceiver of a port.
#pragma once

#include "RmParams.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

// ---- Vital product data

// The CSV document shows the values in the order of the adapter, so a value can be below a wrong title. The texts of a
// report must not change.
inline constexpr Field VPD_TITLES[] = {{"ProductName"}, {"PN"}, {"SN"}, {"V0"}, {"V1"}, {"V2"}, {"V4"}};
inline constexpr View VPDHeader = {adapterName, portWwn, VPD_TITLES};
inline constexpr Fields vpdValues = Fields(LABELLED).repeatedForEach(List::vpdEntries);

void HBAINFO_GetVPD(_FCPORT& port, _HOSTINFO& host);

// ---- Transceivers

Text formatCelsius(Value value);
Text formatVolts(Value value);
Text formatMilliamperes(Value value);
Text formatMilliwatts(Value value);

inline constexpr Field TRANCIEVERDATA[] = {
    {"Vendor", MEMBER(RM_SFF_SUMMARY, VendorName)},
    {"IdentifierType", MEMBER(RM_SFF_SUMMARY, Identifier), {"%xh"}},
    {"ExtIdentifier", MEMBER(RM_SFF_SUMMARY, ExtIdentifier), {"%xh"}},
    {"Connector", MEMBER(RM_SFF_SUMMARY, Connector), {"%xh"}},
    {"WaveLength", MEMBER(RM_SFF_SUMMARY, Wavelength), {"%d nm"}},
    {"Date", MEMBER(RM_SFF_SUMMARY, DateCode)},
    {"SerialNumber", MEMBER(RM_SFF_SUMMARY, VendorSN)},
    {"PartNumber", MEMBER(RM_SFF_SUMMARY, VendorPN)},
    {"Revision", MEMBER(RM_SFF_SUMMARY, VendorRev)},
    {"Temperature", MEMBER(RM_SFF_SUMMARY, Temperature), formattedBy(formatCelsius)},
    {"SupplyVoltage", MEMBER(RM_SFF_SUMMARY, Vcc), formattedBy(formatVolts)},
    {"TxBiasCurrent", MEMBER(RM_SFF_SUMMARY, TxBiasCurrent), formattedBy(formatMilliamperes), "TXBiasCurrent"},
    {"TxOutputPower", MEMBER(RM_SFF_SUMMARY, TxPower), formattedBy(formatMilliwatts), "TXOutputPower"},
    {"RxInputPower", MEMBER(RM_SFF_SUMMARY, RxPower), formattedBy(formatMilliwatts), "RXInputPower"},
};
inline constexpr View TrancvrHeader = {adapterName, portWwn, TRANCIEVERDATA};

// Returns whether at least one field of the transceiver could be read.
bool hasTransceiverData(const Record& transceiver);

void HBAINFO_GetTranceiverData(Port& port, _HOSTINFO& host);

}  // namespace report
