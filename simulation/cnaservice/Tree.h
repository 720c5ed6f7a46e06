// The data of converged adapters, as their management service presents them: a tree of nodes with properties. The tree
// is read from a description, such as simulation/scenarios/converged.tree.
//
// Clients of the service cannot see nodes and properties whose names begin with ".". These describe the environment of
// the adapters, such as link partners.
//
// If several threads use a tree, the caller must lock it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace service {

class Tree;

// A node of the tree. Its name is its type, and a number if there can be several such nodes, for example "Target5". In
// a path, there is a "/" between the names.
//
// A const node does not protect its children from changes.
class Node {
public:
    using Properties = std::map<std::string, std::string, std::less<>>;

    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;
    ~Node();

    const std::string& name() const { return m_name; }
    std::string_view type() const;
    uint32_t instance() const;  // the number in the name, or 0
    // Returns a number that no other node of the tree has, not even after this node has been removed. The root has 0.
    int32_t tag() const { return m_tag; }
    Node* parent() const { return m_parent; }
    // Returns the nearest ancestor of this type. Throws std::out_of_range if there is none.
    Node& ancestor(std::string_view type) const;
    Tree& tree() const { return m_tree; }

    // ---- Children

    Node* find(std::string_view path) const;        // returns null if there is no such node
    Node& at(std::string_view path) const;          // throws std::out_of_range if there is no such node
    Node& findOrCreateNode(std::string_view path);  // creates all nodes of the path that do not exist yet
    // Returns the children of a type, sorted by the numbers in their names. Adding or removing children later changes
    // this list.
    const std::vector<Node*>& childrenOfType(std::string_view type) const;
    // Adds a child of this type. Its number is one higher than that of the last child of this type.
    Node& add(std::string_view type);
    void remove(Node& child);
    void removeChildrenOfType(std::string_view type);
    // Returns the first child of this type whose property has this value, or null if there is none.
    Node* findChildWithProperty(std::string_view type, std::string_view property, std::string_view value) const;

    // ---- Properties. A property that does not exist has the value "", 0 or false.

    const Properties& properties() const { return m_properties; }
    bool hasProperty(std::string_view path) const { return property(path) != nullptr; }
    const std::string& text(std::string_view path) const;
    uint64_t number(std::string_view path) const;  // decimal, or hexadecimal after "0x"
    // Returns true for "yes", "enabled" and "true", in upper or lower case. Also returns true for the DCBX mode "CEE",
    // because the management service treats this mode as a flag.
    bool flag(std::string_view path) const;
    void set(std::string_view path, std::string_view value);
    void setNumber(std::string_view path, uint64_t value);
    void setHex(std::string_view path, uint64_t value);

    // Copies all properties and children from another node. Properties and children that only this node has are kept.
    void copyPropertiesAndChildrenFrom(const Node& other);
    // Copies all properties and children of a kind, like copyPropertiesAndChildrenFrom(). A kind is a named set of
    // default values. The description of the tree defines it, for example "kind log-module".
    void copyDefaultValuesOfKind(std::string_view kind);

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
    // The children of this node. The key is their type. The node owns its children.
    std::map<std::string, std::vector<Node*>, std::less<>> m_children;
};

class Tree {
public:
    Tree() : m_root(*this, nullptr, "") {}

    Node& root() { return m_root; }
    Node& kinds() { return m_root.findOrCreateNode(".kinds"); }
    Node* findByTag(int32_t tag) const;  // returns null if the node has been removed

private:
    friend class Node;
    std::vector<Node*> m_byTag;
    Node m_root;
};

bool equalsIgnoringCase(std::string_view one, std::string_view other);
std::vector<std::string> splitList(std::string_view list, char separator);  // the result also contains empty items

// Reads a tree from a file. Throws std::runtime_error with the file, the line and the reason if the description in the
// file is not valid.
std::unique_ptr<Tree> readAdapterTree(const std::string& file);
// Reads the tree of this host. The setting "service-tree" of its scenario contains the name of the file. Without this
// setting, the function returns an empty tree.
std::unique_ptr<Tree> readAdapterTreeOfHost();

}  // namespace service
