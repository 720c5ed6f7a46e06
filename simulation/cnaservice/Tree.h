// Converged adapters as their management service shows them: a tree of named nodes whose properties are texts.
//
// A description (simulation/scenarios/converged.tree) says what is in it, Changes.h how it changes. Nodes and
// properties whose names begin with "." are none of the service's: they are the world around the adapters, such as link
// partners and storage systems. Who shares a tree between threads brings the lock.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace service {

class Tree;

// A name is a type, followed by an instance number where there can be several: "Discovery", "Target5". A path is names
// with "/" between them. A node that is const keeps its own properties and children; what is below it can be changed.
class Node {
public:
    using Properties = std::map<std::string, std::string, std::less<>>;

    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;
    ~Node();

    const std::string& name() const { return m_name; }
    std::string_view type() const;
    uint32_t instance() const;
    int32_t tag() const { return m_tag; }  // 0 for the root; none is used twice
    Node* parent() const { return m_parent; }
    Node& ancestor(std::string_view type) const;  // the nearest ancestor of the type; throws without one
    Tree& tree() const { return m_tree; }

    // ---- Children

    Node* find(std::string_view path) const;                                // null when there is none
    Node& at(std::string_view path) const;                                  // throws then
    Node& findOrCreate(std::string_view path);                              // makes what is missing
    const std::vector<Node*>& childrenOfType(std::string_view type) const;  // by instance; changes with the node
    Node& add(std::string_view type);                                       // with the number behind the highest
    void remove(Node& child);
    void removeAll(std::string_view type);
    // The first of a type with this value of a property, or null.
    Node* findWith(std::string_view type, std::string_view property, std::string_view value) const;

    // ---- Properties, by their path. One that is not there reads as empty, 0 and false.

    const Properties& properties() const { return m_properties; }
    bool hasProperty(std::string_view path) const { return property(path) != nullptr; }
    const std::string& text(std::string_view path) const;
    uint64_t number(std::string_view path) const;  // decimal, or hexadecimal behind "0x"
    bool flag(std::string_view path) const;        // yes, enabled, true or CEE, in any case
    void set(std::string_view path, std::string_view value);
    void setNumber(std::string_view path, uint64_t value);
    void setHex(std::string_view path, uint64_t value);

    // Gets all properties and children of another node, or of a kind of the description; they hold over its own.
    void mergeFrom(const Node& other);
    void mergeKind(std::string_view kind);

private:
    friend class Tree;
    Node(Tree& tree, Node* parent, std::string_view name);
    Node* child(std::string_view name) const;
    const std::string* property(std::string_view path) const;

    Tree& m_tree;
    Node* const m_parent;
    const std::string m_name;
    const int32_t m_tag;
    Properties m_properties;
    std::map<std::string, std::vector<Node*>, std::less<>> m_children;  // by type; owned
};

class Tree {
public:
    Tree() : m_root(*this, nullptr, "") {}

    Node& root() { return m_root; }
    Node& kinds() { return m_root.findOrCreate(".kinds"); }
    Node* findByTag(int32_t tag) const;  // null once the node has been removed

private:
    friend class Node;
    std::vector<Node*> m_byTag;
    Node m_root;
};

bool equalsIgnoringCase(std::string_view one, std::string_view other);      // but for case
std::vector<std::string> splitList(std::string_view list, char separator);  // empty items too

// The tree of a description. Throws "FILE:LINE: what is wrong".
std::unique_ptr<Tree> readTree(const std::string& file);
// A fresh one of the description that the scenario of this host names ("service-tree"); an empty one without.
std::unique_ptr<Tree> readHostTree();

}  // namespace service
