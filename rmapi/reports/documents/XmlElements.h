// An element of the XML document as data, and the elements that ports of all kinds share.
#pragma once

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/subjects/Dcb.h"
#include "rmapi/reports/subjects/Nics.h"
#include "rmapi/reports/subjects/ProductData.h"
#include "rmapi/reports/subjects/Registers.h"

namespace report {

// There is one for each record of the path that meets the condition.
struct XmlElement {
    const char* name;  // INSIDE: attributes and children go to the element around it
    View attributes = {};
    std::initializer_list<XmlElement> children = {};
    RecordPath path = {};
    Condition condition = nullptr;

    constexpr XmlElement named(const char* other) const { return {other, attributes, children, path, condition}; }
    constexpr XmlElement when(Condition holds) const { return {name, attributes, children, path, holds}; }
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
                                            showsDcb}},
                                          {List::cnaCeeInfo}};

inline constexpr XmlElement FillNicAttribXML = {
    "NIC", {macAddress, {NIC_ADAPTER, "DriverName", "SubsystemVendorId"}}, {{IN_PARENT, NicSettings}}};

}  // namespace report
