#include "rmapi/adapters/flash/LoadList.h"

#include <algorithm>
#include <vector>

#include "rmapi/adapters/commands/Mailbox.h"

namespace {

enum Outcome : uint32_t { FILLED = 0, EMPTY_CHAIN = 1, END_OF_CHAIN = 2 };

// The format of a linked list in the adapter's memory. Its last node points to the head.
struct Chain {
    uint32_t head;       // address in the adapter's memory
    uint32_t nodeWords;  // size of a node in 32-bit words
    uint32_t idWord;     // index of the word in which the program id begins
    bool inFlash;        // in the list in flash, nodes without a program id are unused, and are skipped
};
constexpr Chain FLASH = {FLASH_LIST_HEAD, 6, 4, true};
constexpr Chain RAM = {0x794, 9, 7, false};
constexpr uint32_t MAX_NODE_WORDS = 9;  // the largest value of nodeWords

// Reads the nodes of a list one after the other. Invalid data in the memory can cause a loop. Therefore the walk ends
// when it reaches a node for the second time.
class Walk {
public:
    Walk(int board, const Chain& chain, uint32_t cursor = 0) : m_board(board), m_chain(chain), m_cursor(cursor) {}

    // Reads the next program, also with its description if withDescription is true. Returns an Outcome, or an error if
    // the adapter's memory cannot be read.
    uint32_t next(LoadListEntry* entry, bool withDescription = true);
    uint32_t cursor() const { return m_cursor; }  // pass this value to another Walk, which then continues the list

private:
    // Stores the address of a node that the walk has reached. Returns false if the walk must end: the node was already
    // visited, or the list is too long.
    bool visit(uint32_t node)
    {
        constexpr size_t MAX_CHAIN_LENGTH = 256;
        if (m_visited.size() == MAX_CHAIN_LENGTH ||
            std::find(m_visited.begin(), m_visited.end(), node) != m_visited.end())
            return false;
        m_visited.push_back(node);
        return true;
    }

    int m_board;
    const Chain& m_chain;
    uint32_t m_cursor;  // address of the next node; 0 before the first call of next()
    std::vector<uint32_t> m_visited;
};

uint32_t Walk::next(LoadListEntry* entry, bool withDescription)
{
    // At the first call, find the first node. The head of an empty list contains 0 or its own address.
    if (m_cursor == 0) {
        if (const int failed = DumpMemory(m_board, &m_cursor, m_chain.head, 1))
            return static_cast<uint32_t>(failed);
        if (m_cursor == 0)
            m_cursor = m_chain.head;
        if (m_cursor == m_chain.head)
            return EMPTY_CHAIN;
    }

    // Read the next node that contains a program. The last node points to the head of the list. In a damaged list, the
    // walk ends at a node that was already visited.
    while (m_cursor != m_chain.head && visit(m_cursor)) {
        uint32_t node[MAX_NODE_WORDS];
        if (const int failed = DumpMemory(m_board, node, m_cursor, m_chain.nodeWords))
            return static_cast<uint32_t>(failed);
        m_cursor = node[0] ? node[0] : m_chain.head;
        const uint32_t* id = node + m_chain.idWord;
        // In the list in RAM, each node is a program, even if it has no id.
        const bool hasNoId = id[0] == 0 || id[0] == 0xFFFFFFFF;
        const bool isUnused = m_chain.inFlash && hasNoId;
        if (isUnused)
            continue;
        std::copy_n(node, std::size(entry->words), entry->words);
        entry->id = {id[0], id[1]};
        return withDescription ? static_cast<uint32_t>(GetProgramDescription(m_board, m_chain.inFlash, entry)) : 0;
    }
    m_cursor = m_chain.head;
    return END_OF_CHAIN;
}

uint32_t readProgramLoadList(int board, const Chain& chain, LoadList* list)
{
    Walk walk(board, chain);
    list->count = 0;
    while (list->count < LOAD_LIST_ENTRIES) {
        const uint32_t outcome = walk.next(&list->entries[list->count]);
        if (outcome != FILLED)
            return outcome == END_OF_CHAIN ? 0 : outcome;
        ++list->count;
    }
    return 0;
}

uint32_t readNextLoadListEntry(int board, const Chain& chain, LoadListEntry* entry, uint32_t* cursor)
{
    Walk walk(board, chain, *cursor);
    const uint32_t outcome = walk.next(entry);
    *cursor = walk.cursor();
    return outcome;
}

}  // namespace

uint32_t ReadFlashLoadList(int board, LoadList* list)
{
    return readProgramLoadList(board, FLASH, list);
}

uint32_t ReadRamLoadList(int board, LoadList* list)
{
    return readProgramLoadList(board, RAM, list);
}

uint32_t readFlashProgramIds(int board, std::vector<ProgramId>& ids)
{
    Walk walk(board, FLASH);
    ids.clear();
    for (;;) {
        LoadListEntry entry;
        constexpr bool WITHOUT_DESCRIPTION = false;
        const uint32_t outcome = walk.next(&entry, WITHOUT_DESCRIPTION);
        if (outcome != FILLED)
            return outcome == END_OF_CHAIN ? 0 : outcome;
        ids.push_back(entry.id);
    }
}

// Reads the next program in the list of programs in flash.
uint32_t GetNextFlashEntry(int board, LoadListEntry* entry, uint32_t* cursor)
{
    return readNextLoadListEntry(board, FLASH, entry, cursor);
}

// Reads the next program in the list of programs in the RAM of the adapter.
uint32_t GetNextRamEntry(int board, LoadListEntry* entry, uint32_t* cursor)
{
    return readNextLoadListEntry(board, RAM, entry, cursor);
}
