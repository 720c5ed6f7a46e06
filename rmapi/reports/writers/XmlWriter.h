// Writes a tree of elements to an XML file, without indentation. Characters that are not allowed in a text are removed,
// and not escaped.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "rmapi/reports/writers/Output.h"

namespace report {

// Returns the text without these characters, and replaces each byte that is not valid UTF-8 by "?":
// - < > & " ' because they have a meaning in XML
// - the byte 0xCC, for an unknown reason
// - characters that XML does not allow
std::string getXMLFormatName(std::string_view text);

class CAttribute {
public:
    CAttribute(std::string_view name, std::string_view value);

    const std::string& getName() const { return m_name; }
    const std::string& getValue() const { return m_value; }

private:
    std::string m_name, m_value;
};

class CNode {
public:
    explicit CNode(std::string_view name);
    CNode(const CNode&) = delete;
    CNode& operator=(const CNode&) = delete;

    // Attributes of one element must have different names. So this function appends "_2" to a name that is already in
    // use, then "_3", and so on.
    void addAttribute(CAttribute attribute);
    void addAttribute(std::string_view name, std::string_view value) { addAttribute(CAttribute(name, value)); }
    CNode& addChildNode(std::unique_ptr<CNode> node) { return *m_children.emplace_back(std::move(node)); }

    const std::string& getName() const { return m_name; }
    size_t getChildNodeCount() const { return m_children.size(); }
    size_t getAttributeCount() const { return m_attributes.size(); }
    // These functions return null if the index is too large.
    const CNode* getChildNode(size_t index) const;
    const CAttribute* getAttribute(size_t index) const;

private:
    std::string m_name;
    std::vector<CAttribute> m_attributes;
    // The names of all attributes, each with the last number that addAttribute() has appended to it. The number is 1 if
    // there is only one attribute with this name.
    std::map<std::string, unsigned> m_lastSuffixes;
    std::vector<std::unique_ptr<CNode>> m_children;
};

class CXMLWriter {
public:
    CXMLWriter() = default;  // writes to standard output
    explicit CXMLWriter(const char* fileName) : m_output(fileName) {}

    CNode& CreateRootNode(std::string_view name) { return *(m_root = std::make_unique<CNode>(name)); }
    static CNode& CreateNode(std::string_view name, CNode& parent);
    static void AddAttribute(CNode& node, std::string_view name, std::string_view value);
    static void DeleteNode(std::unique_ptr<CNode>& node) { node.reset(); }

    void Open() { m_output.open(); }  // if the file cannot be opened, the other functions write nothing
    void WriteHeader() { WriteToFile("<?xml version=\"1.0\"?>\n"); }
    void WriteComment(const std::string& text) { WriteToFile("<!--" + text + "-->\n"); }
    void WriteRootNodeOpenTag(const CNode& node) { WriteToFile('<' + node.getName() + '>'); }
    void WriteRootNodeCloseTag(const CNode& node) { WriteToFile("</" + node.getName() + '>'); }
    void WriteNode(const CNode& node);
    void WriteAttribute(const CAttribute& attribute);
    void WriteToFile(std::string_view text) { m_output.write(text); }
    void Close() { m_output.close(); }
    RM_STATUS status() const { return m_output.status(); }

private:
    Output m_output;
    std::unique_ptr<CNode> m_root;
};

}  // namespace report
