#include "rmapi/reports/writers/XmlWriter.h"

#include <bit>

namespace report {

// ---- Texts

namespace {
struct Utf8Character {
    char32_t code;
    size_t length;  // in bytes
};
}  // namespace

// Decodes the first character of a UTF-8 text. Returns nothing if the text starts with bytes that are not valid UTF-8.
static std::optional<Utf8Character> decodeFirstUtf8Character(std::string_view text)
{
    // The smallest character code for each length in bytes. A smaller code needs fewer bytes, so it is not valid in a
    // character of this length.
    constexpr char32_t MIN_CODE_OF_LENGTH[] = {0, 0, 0x80, 0x800, 0x10000}, MAX_CODE = 0x10FFFF;
    // All bytes after the first consist of the bits 10, and six bits of the character code.
    constexpr uint8_t MARKER_MASK = 0xC0, NEXT_BYTE_MARKER = 0x80, CODE_MASK = 0x3F;
    const uint8_t first = uint8_t(text[0]);
    const size_t length = size_t(std::countl_one(first));
    if (length == 0)
        return Utf8Character{first, 1};
    if (length == 1 || length >= std::size(MIN_CODE_OF_LENGTH) || length > text.size())
        return std::nullopt;
    char32_t code = first & (0x7F >> length);  // the bits of the first byte that follow its marker
    for (const char byte : text.substr(1, length - 1)) {
        if ((byte & MARKER_MASK) != NEXT_BYTE_MARKER)
            return std::nullopt;
        code = code << 6 | (byte & CODE_MASK);
    }
    const bool isSurrogate = code >= 0xD800 && code <= 0xDFFF;
    if (code < MIN_CODE_OF_LENGTH[length] || code > MAX_CODE || isSurrogate)
        return std::nullopt;
    return Utf8Character{code, length};
}

static bool isAllowedInXml(char32_t code)
{
    if (code < ' ')
        return code == '\t' || code == '\n' || code == '\r';
    return code != 0xFFFE && code != 0xFFFF;  // Unicode has no characters with these codes
}

// Removes the characters that a text of the document must not contain. Despite its name, this function is not only for
// names.
std::string getXMLFormatName(std::string_view text)
{
    // The characters with a meaning in XML, and the byte 0xCC. The reason for removing this byte is not known.
    constexpr std::string_view REMOVED_BYTES = "<>&\"'\xCC";
    std::string kept(text), clean;
    std::erase_if(kept, [&](char byte) { return REMOVED_BYTES.find(byte) != std::string_view::npos; });
    // Invalid UTF-8 bytes become "?". Characters that XML does not allow are left out.
    for (text = kept; !text.empty();) {
        const auto character = decodeFirstUtf8Character(text);
        if (!character)
            clean += '?';
        else if (isAllowedInXml(character->code))
            clean += text.substr(0, character->length);
        text.remove_prefix(character ? character->length : 1);
    }
    return clean;
}

static bool canStartXmlName(char character)
{
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z') || character == '_';
}

// Converts a text to a valid name of an element or attribute. Replaces invalid characters by "_", and adds "_" before a
// first character such as a digit.
static std::string makeXmlName(std::string_view text)
{
    std::string name = getXMLFormatName(text);  // removes the characters that are not even allowed in a text
    for (char& character : name)
        if (!canStartXmlName(character) && (character < '0' || character > '9') && character != '-' && character != '.')
            character = '_';
    return canStartXmlName(name[0]) ? name : '_' + name;
}

// ---- The tree

// XML does not allow all characters. makeXmlName() and getXMLFormatName() replace or remove those that are not allowed.
CAttribute::CAttribute(std::string_view name, std::string_view value)
    : m_name(makeXmlName(name)), m_value(getXMLFormatName(value))
{
}

CNode::CNode(std::string_view name) : m_name(makeXmlName(name)) {}

void CNode::addAttribute(CAttribute attribute)
{
    // m_lastSuffixes contains each name that is in use, with the last number that was appended to it. A host can send
    // several values with the same name, for example in its product data.
    const std::string originalName = attribute.getName();
    while (!m_lastSuffixes.emplace(attribute.getName(), 1).second)
        attribute =
            CAttribute(originalName + '_' + std::to_string(++m_lastSuffixes[originalName]), attribute.getValue());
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
