// Byte order of what travels between hosts: numbers are big-endian there and in host order in memory; names, addresses
// and texts are the same in both.
#pragma once

#include "RmApi.h"

// How many 32-bit words at the start of the payload IssueMgmtCmd converts for an opcode. The request's builder converts
// everything behind them.
RM_API void getSwapCounts(uint16_t opcode, uint32_t* requestWords, uint32_t* replyWords);

enum SwapDirection { SWAP_TO_SEND = 0, SWAP_RECEIVED = 1 };

// Converts an attribute block of this size in place. Only its whole entries are converted; their number becomes the
// block's count and is returned.
RM_API uint32_t swapAttrBlock(RM_AttributeBlock* block, uint32_t size, int direction);

// The same for the second version of the blocks, whose tags need the kind of block to be understood.
enum SwapBlockKind {
    SWAP_ADAPTER_ATTRIBUTES = 512,
    SWAP_PORT_ATTRIBUTES = 768,
    SWAP_PORT_STATISTICS = 1024,
};
RM_API uint32_t swapAttrBlock2(RM_AttributeBlock* block, uint32_t size, int direction, uint32_t kind);
