// Reads a description of converged adapters, and creates their tree of nodes (see Tree.h). The comments at the top of
// simulation/scenarios/converged.tree explain the format of the description.
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "simulation/adapters/Store.h"
#include "simulation/cnaservice/Changes.h"

namespace service {

static constexpr size_t INDENT = 4;  // number of blanks for each level of the tree
static constexpr int MAX_DEPTH = 8;  // how deep included files can be nested; prevents an endless recursion

static void readFile(Tree& tree, const std::filesystem::path& file, int depth);

static std::string_view trim(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Removes a word and the spaces after it from the beginning of the line. Returns false if the line begins with other
// text.
static bool removeKeyword(std::string_view& line, std::string_view word)
{
    if (!line.starts_with(std::string(word) + " "))
        return false;
    line = trim(line.substr(word.size()));
    return true;
}

// Reads one line. `openNodes` contains the root, and then the last node of each level of indentation.
static void parseLineIntoTree(std::string_view line, std::vector<Node*>& openNodes, const std::filesystem::path& folder,
                              int depth)
{
    const size_t indent = line.find_first_not_of(' ');
    if (indent % INDENT != 0 || indent / INDENT >= openNodes.size())
        throw std::runtime_error("the indentation fits no node");
    openNodes.resize(indent / INDENT + 1);
    Node& node = *openNodes.back();
    line = trim(line);

    if (const size_t sign = line.find('='); sign != line.npos)
        node.set(trim(line.substr(0, sign)), trim(line.substr(sign + 1)));
    else if (removeKeyword(line, "like"))
        node.copyDefaultValuesOfKind(line);
    else if (indent == 0 && removeKeyword(line, "kind"))
        openNodes.push_back(&node.tree().kinds().findOrCreateNode(line));
    else if (indent == 0 && removeKeyword(line, "include"))
        readFile(node.tree(), folder / line, depth + 1);
    else if (line.find(' ') == line.npos)
        openNodes.push_back(&node.findOrCreateNode(line));
    else
        throw std::runtime_error("expected a node or NAME = VALUE");
}

static void readFile(Tree& tree, const std::filesystem::path& file, int depth)
{
    std::ifstream in(file);
    if (!in)
        throw std::runtime_error("cannot read " + file.string());
    if (depth > MAX_DEPTH)
        throw std::runtime_error("files include each other");
    std::vector<Node*> openNodes{&tree.root()};
    std::string line;
    for (int number = 1; std::getline(in, line); ++number) {
        line.erase(std::min(line.find('#'), line.size()));
        try {
            if (!trim(line).empty())
                parseLineIntoTree(line, openNodes, file.parent_path(), depth);
        } catch (const std::exception& failure) {
            throw std::runtime_error(file.string() + ":" + std::to_string(number) + ": " + failure.what());
        }
    }
}

std::unique_ptr<Tree> readAdapterTree(const std::string& file)
{
    constexpr int NOT_INCLUDED = 0;  // the depth of a file that no other file includes
    auto tree = std::make_unique<Tree>();
    readFile(*tree, file, NOT_INCLUDED);
    negotiateDcbAndLogInToTargets(
        tree->root());  // adds what the adapters of the tree determine at their start, such as DCB settings
    return tree;
}

std::unique_ptr<Tree> readAdapterTreeOfHost()
{
    const std::string file = sim::Store::get() ? sim::Store::get()->setting("service-tree") : "";
    return file.empty() ? std::make_unique<Tree>() : readAdapterTree(file);
}

}  // namespace service
