// Defines XmlElement, which describes an element in the XML document of a report. Also defines the elements that all
// kinds of ports share.
#pragma once

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/subjects/Dcb.h"
#include "rmapi/reports/subjects/Nics.h"
#include "rmapi/reports/subjects/ProductData.h"
#include "rmapi/reports/subjects/Registers.h"

namespace report {

// The document contains this element once for each record at the end of `path` that meets `condition`.
struct XmlElement {
    const char* name;  // IN_PARENT if the attributes and children belong to the parent element
    View attributes = {};
    std::initializer_list<XmlElement> children = {};
    RecordPath path = {};
    Condition condition = nullptr;

    constexpr XmlElement named(const char* newName) const { return {newName, attributes, children, path, condition}; }
    constexpr XmlElement when(Condition newCondition) const { return {name, attributes, children, path, newCondition}; }
};

inline constexpr const char* IN_PARENT = nullptr;

inline constexpr XmlElement FillPortDiagnosticsXML = {"PCIRegisters", PciRegisters, {}, {List::pciData}};

inline constexpr XmlElement FillTranceiverDataXML = {
    "TranceiverData",
    {},
    {{"ModelAttributes", {{TRANCIEVERDATA, "Vendor", "Revision"}}},
     {"DiagnosticData", {{TRANCIEVERDATA, "Temperature", "RxInputPower"}}}},
    {List::transceiver}};

inline constexpr XmlElement FillCEEXML = {"DCB",
                                          {},
                                          {{IN_PARENT,
                                            CnaCeeAttributes,
                                            {{IN_PARENT, CeeFeatures}, {"PG", {sPriorityGroup}, {}, {List::groups}}},
                                            {},
                                            isDcbShownInReport}},
                                          {List::cnaCeeInfo}};

inline constexpr XmlElement FillNicAttribXML = {
    "NIC", {macAddress, {NIC_ADAPTER, "DriverName", "SubsystemVendorId"}}, {{IN_PARENT, NicSettings}}};

}  // namespace report
