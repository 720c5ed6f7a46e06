// Converged adapters, as their management service presents them: a tree of nodes that have properties. All values of
// properties are texts.
//
// A description such as simulation/scenarios/converged.tree contains the nodes. Changes.h contains the functions that
// change them. Nodes and properties whose names begin with "." are not visible to clients of the service. They
// describe the environment of the adapters, such as link partners and storage systems.
//
// The classes do no locking. If several threads use a tree, the caller must lock it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace service {

class Tree;

// A node of the tree. Its name consists of a type and, if a parent can have several nodes of this type, a number:
// "Discovery", "Target5". A path consists of such names with "/" between them. If a node is const, its own properties
// and the list of its children cannot be changed, but its children can.
class Node {
public:
    using Properties = std::map<std::string, std::string, std::less<>>;

    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;
    ~Node();

    const std::string& name() const { return m_name; }
    std::string_view type() const;
    uint32_t instance() const;
    int32_t tag() const { return m_tag; }  // unique in the tree, and never reused; the root has 0
    Node* parent() const { return m_parent; }
    // Returns the nearest ancestor of this type. Throws std::out_of_range if there is none.
    Node& ancestor(std::string_view type) const;
    Tree& tree() const { return m_tree; }

    // ---- Children

    Node* find(std::string_view path) const;    // returns null if there is no such node
    Node& at(std::string_view path) const;      // throws std::out_of_range if there is no such node
    Node& findOrCreate(std::string_view path);  // creates the nodes of the path that do not exist yet
    // Returns the children of a type, sorted by number. The list changes when children are added or removed.
    const std::vector<Node*>& childrenOfType(std::string_view type) const;
    Node& add(std::string_view type);  // adds a node with the next free number
    void remove(Node& child);
    void removeAll(std::string_view type);
    // Returns the first child of this type whose property has this value, or null.
    Node* findWith(std::string_view type, std::string_view property, std::string_view value) const;

    // ---- Properties. A property that does not exist has the value "", 0 or false.

    const Properties& properties() const { return m_properties; }
    bool hasProperty(std::string_view path) const { return property(path) != nullptr; }
    const std::string& text(std::string_view path) const;
    uint64_t number(std::string_view path) const;  // decimal, or hexadecimal after "0x"
    bool flag(std::string_view path) const;        // true for "yes", "enabled", "true" and "CEE", ignoring case
    void set(std::string_view path, std::string_view value);
    void setNumber(std::string_view path, uint64_t value);
    void setHex(std::string_view path, uint64_t value);

    // Copies all properties and children from another node, or from the kind with this name in the description.
    // Existing values are replaced.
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
    std::map<std::string, std::vector<Node*>, std::less<>> m_children;  // by type; owned by this node
};

class Tree {
public:
    Tree() : m_root(*this, nullptr, "") {}

    Node& root() { return m_root; }
    Node& kinds() { return m_root.findOrCreate(".kinds"); }
    Node* findByTag(int32_t tag) const;  // returns null if the node has been removed

private:
    friend class Node;
    std::vector<Node*> m_byTag;
    Node m_root;
};

bool equalsIgnoringCase(std::string_view one, std::string_view other);
std::vector<std::string> splitList(std::string_view list, char separator);  // keeps empty items

// Reads a tree from a description. Throws std::runtime_error with the file, the line and the reason if the description
// is not valid.
std::unique_ptr<Tree> readTree(const std::string& file);
// Reads the description that the scenario of this host names in its setting "service-tree". Returns an empty tree if
// there is no such setting.
std::unique_ptr<Tree> readHostTree();

}  // namespace service
