#pragma once

// A queue of small work orders and the task that carries them out one after the other.

#include <cstdint>
#include <initializer_list>

namespace vireo {

struct UThreadInfo;
using UtilityHandler = void (*)(const intptr_t* entry);

UThreadInfo* utilityInit(UtilityHandler handler, int entries, int words);       // it holds one entry less
int utilityProducer(UThreadInfo* queue, std::initializer_list<intptr_t> entry); // 0, or 1 when it is full
int utilityCancel(UThreadInfo* queue, intptr_t first_word); // withdraws what is queued with that word
void utilityConsumer(UThreadInfo* queue);                   // the task's entry function: never returns

} // namespace vireo
