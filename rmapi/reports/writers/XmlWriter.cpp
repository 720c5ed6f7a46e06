#include "rmapi/reports/writers/XmlWriter.h"

#include <bit>

namespace report {

// ---- Texts

namespace {
struct Character {
    char32_t code;
    size_t length;
};
}  // namespace

// Nothing when the text does not begin with UTF-8.
static std::optional<Character> firstCharacter(std::string_view text)
{
    constexpr char32_t LEAST_OF_LENGTH[] = {0, 0, 0x80, 0x800, 0x10000}, LAST = 0x10FFFF;
    const uint8_t first = uint8_t(text[0]);
    const size_t length = size_t(std::countl_one(first));
    if (length == 0)
        return Character{first, 1};
    if (length == 1 || length >= std::size(LEAST_OF_LENGTH) || length > text.size())
        return std::nullopt;
    char32_t code = first & 0x7F >> length;
    for (const char byte : text.substr(1, length - 1)) {
        if ((byte & 0xC0) != 0x80)
            return std::nullopt;
        code = code << 6 | (byte & 0x3F);
    }
    const bool isSurrogate = code >= 0xD800 && code <= 0xDFFF;
    if (code < LEAST_OF_LENGTH[length] || code > LAST || isSurrogate)
        return std::nullopt;
    return Character{code, length};
}

static bool isAllowed(char32_t code)
{
    return code < ' ' ? code == '\t' || code == '\n' || code == '\r' : code != 0xFFFE && code != 0xFFFF;
}

std::string getXMLFormatName(std::string_view text)
{
    constexpr std::string_view LEFT_OUT = "<>&\"'\xCC";
    std::string kept(text), clean;
    std::erase_if(kept, [&](char byte) { return LEFT_OUT.find(byte) != std::string_view::npos; });
    for (text = kept; !text.empty();) {
        const auto character = firstCharacter(text);
        if (!character)
            clean += '?';
        else if (isAllowed(character->code))
            clean += text.substr(0, character->length);
        text.remove_prefix(character ? character->length : 1);
    }
    return clean;
}

static bool beginsName(char character)
{
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z') || character == '_';
}

static std::string nameFrom(std::string_view text)
{
    std::string name = getXMLFormatName(text);
    for (char& character : name)
        if (!beginsName(character) && (character < '0' || character > '9') && character != '-' && character != '.')
            character = '_';
    return beginsName(name[0]) ? name : '_' + name;
}

// ---- The tree

CAttribute::CAttribute(std::string_view name, std::string_view value)
    : m_name(nameFrom(name)), m_value(getXMLFormatName(value))
{
}

CNode::CNode(std::string_view name) : m_name(nameFrom(name)) {}

void CNode::addAttribute(CAttribute attribute)
{
    const std::string stem = attribute.getName();
    while (!m_lastSuffixes.emplace(attribute.getName(), 1).second)
        attribute = CAttribute(stem + '_' + std::to_string(++m_lastSuffixes[stem]), attribute.getValue());
    m_attributes.push_back(std::move(attribute));
}

const CNode* CNode::getChildNode(size_t index) const
{
    return index < m_children.size() ? m_children[index].get() : nullptr;
}

const CAttribute* CNode::getAttribute(size_t index) const
{
    return index < m_attributes.size() ? &m_attributes[index] : nullptr;
}

CNode& CXMLWriter::CreateNode(std::string_view name, CNode& parent)
{
    return parent.addChildNode(std::make_unique<CNode>(name));
}

void CXMLWriter::AddAttribute(CNode& node, std::string_view name, std::string_view value)
{
    node.addAttribute(name, value);
}

// ---- Writing

void CXMLWriter::WriteAttribute(const CAttribute& attribute)
{
    WriteToFile(' ' + attribute.getName() + "=\"" + attribute.getValue() + '"');
}

void CXMLWriter::WriteNode(const CNode& node)
{
    WriteToFile('<' + node.getName());
    for (size_t i = 0; i < node.getAttributeCount(); ++i)
        WriteAttribute(*node.getAttribute(i));
    if (node.getChildNodeCount() == 0)
        return WriteToFile("/>\n");
    WriteToFile(">\n");
    for (size_t i = 0; i < node.getChildNodeCount(); ++i)
        WriteNode(*node.getChildNode(i));
    WriteToFile("</" + node.getName() + ">\n");
}

}  // namespace report
