#include "simulation/cnaservice/Tree.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <stdexcept>

#include "common/TextPieces.h"
#include "simulation/adapters/Scenario.h"

namespace service {

// ---- Names

// A name such as "Target5" consists of a type and an instance number.
static std::string_view getNodeTypeFromName(std::string_view name)
{
    return name.substr(0, name.find_last_not_of("0123456789") + 1);
}

// Returns the number at the end of a name, for example 5 for "Target5".
static uint32_t parseInstanceNumber(std::string_view name)
{
    uint32_t instance = 0;
    std::from_chars(name.data() + getNodeTypeFromName(name).size(), name.data() + name.size(), instance);
    return instance;
}

static std::string_view removeFirstName(std::string_view& path)
{
    return takeToken(path, '/');
}

static std::string_view removeLastName(std::string_view& path)
{
    const std::string_view name = path.substr(path.rfind('/') + 1);
    path.remove_suffix(std::min(name.size() + 1, path.size()));
    return name;
}

bool equalsIgnoringCase(std::string_view one, std::string_view other)
{
    return std::ranges::equal(one, other, [](unsigned char a, unsigned char b) { return tolower(a) == tolower(b); });
}

std::vector<std::string> splitList(std::string_view list, char separator)
{
    std::vector<std::string> items;
    if (list.empty())
        return items;
    size_t begin = 0;
    while (begin <= list.size()) {
        const size_t end = std::min(list.find(separator, begin), list.size());
        items.emplace_back(list.substr(begin, end - begin));
        begin = end + 1;
    }
    return items;
}

// ---- Nodes

Node::Node(Tree& tree, Node* parent, std::string_view name)
    : m_tree(tree), m_parent(parent), m_name(name), m_tag(int32_t(tree.m_byTag.size()))
{
    tree.m_byTag.push_back(this);
}

Node::~Node()
{
    m_tree.m_byTag[size_t(m_tag)] = nullptr;  // no other node gets this tag
    for (const auto& [type, children] : m_children)
        for (const Node* child : children)
            delete child;
}

Node* Tree::findByTag(int32_t tag) const
{
    return size_t(tag) < m_byTag.size() ? m_byTag[size_t(tag)] : nullptr;
}

std::string_view Node::type() const
{
    return getNodeTypeFromName(m_name);
}

uint32_t Node::instance() const
{
    return parseInstanceNumber(m_name);
}

Node& Node::ancestor(std::string_view type) const
{
    for (Node* node = m_parent; node; node = node->m_parent)
        if (node->type() == type)
            return *node;
    throw std::out_of_range("no " + std::string(type) + " above " + m_name);
}

const std::vector<Node*>& Node::childrenOfType(std::string_view type) const
{
    static const std::vector<Node*> NO_NODES;
    const auto found = m_children.find(type);
    return found == m_children.end() ? NO_NODES : found->second;
}

Node* Node::child(std::string_view name) const
{
    const std::vector<Node*>& children = childrenOfType(getNodeTypeFromName(name));
    // The children of a type are sorted by the number in their name.
    const auto found = std::ranges::lower_bound(children, parseInstanceNumber(name), {}, &Node::instance);
    return found != children.end() && (*found)->m_name == name ? *found : nullptr;
}

Node* Node::find(std::string_view path) const
{
    Node* node = const_cast<Node*>(this);
    while (node && !path.empty())
        node = node->child(removeFirstName(path));
    return node;
}

Node& Node::at(std::string_view path) const
{
    if (Node* node = find(path))
        return *node;
    throw std::out_of_range("no " + std::string(path) + " in \"" + m_name + "\"");
}

Node& Node::findOrCreateNode(std::string_view path)
{
    if (path.empty())
        return *this;
    const std::string_view name = removeFirstName(path);  // `path` now contains only the names after this one
    Node* node = child(name);
    if (!node) {
        node = new Node(m_tree, this, name);
        std::vector<Node*>& children = m_children[std::string(node->type())];
        children.insert(std::ranges::upper_bound(children, node->instance(), {}, &Node::instance), node);
    }
    return node->findOrCreateNode(path);
}

Node& Node::add(std::string_view type)
{
    // The children are sorted by their numbers. The new child gets the number after the last one.
    const std::vector<Node*>& others = childrenOfType(type);
    return findOrCreateNode(std::string(type) + std::to_string(others.empty() ? 0 : others.back()->instance() + 1));
}

void Node::remove(Node& child)
{
    if (std::erase(m_children[std::string(child.type())], &child))
        delete &child;
}

void Node::removeChildrenOfType(std::string_view type)
{
    while (!childrenOfType(type).empty())
        remove(*childrenOfType(type).back());
}

Node* Node::findChildWithProperty(std::string_view type, std::string_view property, std::string_view value) const
{
    for (Node* node : childrenOfType(type))
        if (node->text(property) == value)
            return node;
    return nullptr;
}

// ---- Properties

const std::string* Node::property(std::string_view path) const
{
    const std::string_view name = removeLastName(path);  // `path` now leads to the node that has the property
    const Node* node = find(path);
    if (!node)
        return nullptr;
    const auto found = node->m_properties.find(name);
    return found == node->m_properties.end() ? nullptr : &found->second;
}

const std::string& Node::text(std::string_view path) const
{
    static const std::string NO_TEXT;
    const std::string* value = property(path);
    return value ? *value : NO_TEXT;
}

uint64_t Node::number(std::string_view path) const
{
    uint64_t value;
    return sim::parseNumber(text(path), value) ? value : 0;
}

bool Node::flag(std::string_view path) const
{
    const std::string& value = text(path);
    // "CEE" is a value of the property "DCBXMode". The management service treats this property as a flag: its other
    // value, "CIN", means false.
    return equalsIgnoringCase(value, "yes") || equalsIgnoringCase(value, "enabled") ||
           equalsIgnoringCase(value, "true") || equalsIgnoringCase(value, "CEE");
}

void Node::set(std::string_view path, std::string_view value)
{
    const std::string_view name = removeLastName(path);  // `path` now leads to the node that has the property
    findOrCreateNode(path).m_properties[std::string(name)] = value;
}

void Node::setNumber(std::string_view path, uint64_t value)
{
    set(path, std::to_string(value));
}

void Node::setHex(std::string_view path, uint64_t value)
{
    char text[24];
    snprintf(text, sizeof text, "0x%lx", value);
    set(path, text);
}

void Node::copyPropertiesAndChildrenFrom(const Node& other)
{
    for (const auto& [name, value] : other.m_properties)
        m_properties[name] = value;
    for (const auto& [type, children] : other.m_children)
        for (const Node* child : children)
            findOrCreateNode(child->m_name).copyPropertiesAndChildrenFrom(*child);
}

// A kind is a named set of default values. The description of the tree defines it, for example "kind log-module".
void Node::copyDefaultValuesOfKind(std::string_view kind)
{
    copyPropertiesAndChildrenFrom(m_tree.kinds().at(kind));
}

}  // namespace service
