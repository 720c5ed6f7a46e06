// An element of the XML document as data, and the elements that ports of all kinds share.
#pragma once

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/sections/Dcb.h"
#include "rmapi/reports/sections/Nics.h"
#include "rmapi/reports/sections/ProductData.h"
#include "rmapi/reports/sections/Registers.h"

namespace report {

// There is one for each record of the path that meets the condition.
struct XmlElement {
    const char* name;  // INSIDE: attributes and children go to the element around it
    View attributes = {};
    std::initializer_list<XmlElement> children = {};
    Path path = {};
    Condition condition = nullptr;

    constexpr XmlElement named(const char* other) const { return {other, attributes, children, path, condition}; }
    constexpr XmlElement when(Condition holds) const { return {name, attributes, children, path, holds}; }
};

inline constexpr const char* INSIDE = nullptr;

inline constexpr XmlElement FillPortDiagnosticsXML = {"PCIRegisters", PciRegisters, {}, {List::pciData}};

inline constexpr XmlElement FillTranceiverDataXML = {
    "TranceiverData",
    {},
    {{"ModelAttributes", {{TRANCIEVERDATA, "Vendor", "Revision"}}},
     {"DiagnosticData", {{TRANCIEVERDATA, "Temperature", "RxInputPower"}}}},
    {List::transceiver}};

inline constexpr XmlElement FillCEEXML = {
    "DCB",
    {},
    {{INSIDE, CnaCeeAttributes, {{INSIDE, CeeFeatures}, {"PG", {sPriorityGroup}, {}, {List::groups}}}, {}, showsDcb}},
    {List::cnaCeeInfo}};

inline constexpr XmlElement FillNicAttribXML = {
    "NIC", {macAddress, {NIC_ADAPTER, "DriverName", "SubsystemVendorId"}}, {{INSIDE, NicSettings}}};

}  // namespace report
