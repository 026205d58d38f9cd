// Queues, semaphores, tasks and mutexes in both conventions: what differs is only the answer.

#include "older_api/qv_os.h"

#include "platform/errors.h"
#include "platform/heap.h"

#include <initializer_list>

namespace vireo {

namespace {

constexpr int layer_no_memory = 0x00110001, layer_bad_length = 0x00410001, layer_unavailable = 0x003D0002;
constexpr int ng_failed = 101, ng_bad_length = 36, ng_receive_timed_out = 79;

struct Translation {
    int layer_error;
    uint32_t result;
};

// The result code for what the layer below said in `errno`.
QvResult answer(bool done, std::initializer_list<Translation> translations) {
    if (done) return qv_ok;
    for (const Translation& row : translations)
        if (errno == row.layer_error) return row.result;
    return qv_failed;
}

// The same with `errno`. `otherwise` 0 leaves it as it is.
int ngAnswer(bool done, int otherwise, std::initializer_list<Translation> translations = {}) {
    if (done) return 0;
    for (const Translation& row : translations) {
        if (errno != row.layer_error) continue;
        errno = static_cast<int>(row.result);
        return -1;
    }
    if (otherwise) errno = otherwise;
    return -1;
}

// `semTake` says by its result alone that the semaphore was deleted.
bool taken(int result) {
    if (result == error_semaphore_deleted) errno = result;
    return result == 0;
}

// Deleting no queue at all is no fault to the layer below, but one here.
bool destroyQueue(MsgQ* queue) {
    if (!queue) errno = error_no_such_process;
    return queue && msgQDelete(queue) == 0;
}

} // namespace

void* qvOSMalloc(size_t size) {
    return malloc(size);
}
void* qvOSCalloc(size_t count, size_t size) {
    return calloc(count, size);
}
void* qvOSRealloc(void* block, size_t size) {
    return realloc(block, size);
}
void qvOSFree(void* block) {
    free(block);
}

// --------------------------------------------------------------------------------------------------- result codes

QvResult qvOSMsgQCreate(MsgQ** queue, int message_size, int messages) {
    *queue = msgQCreate(messages, message_size, 0);
    return answer(*queue, {{layer_no_memory, qv_no_memory}, {error_no_memory, qv_no_memory}});
}
QvResult qvOSMsgQDestroy(MsgQ* queue) {
    return answer(destroyQueue(queue), {{error_no_such_process, qv_invalid_queue}});
}
QvResult qvOSMsgQSend(MsgQ* queue, const void* buffer, int length) {
    return answer(msgQSend(queue, buffer, length, wait_forever, message_normal) >= 0,
                  {{layer_unavailable, qv_would_block}, {layer_bad_length, qv_bad_length}});
}
static QvResult receive(MsgQ* queue, void* buffer, int size, int* received, int ticks) {
    const int count = msgQReceive(queue, buffer, size, ticks);
    if (count >= 0) *received = count;
    return answer(count >= 0, {{error_time_out, qv_timed_out},
                               {layer_unavailable, qv_would_block},
                               {layer_bad_length, qv_bad_length}});
}
QvResult qvOSMsgQReceive(MsgQ* queue, void* buffer, int size, int* received) {
    return receive(queue, buffer, size, received, wait_forever);
}
QvResult qvOSMsgQTimedSend(MsgQ* queue, const void* buffer, int length, const qvTimeout_t* time_out) {
    return answer(msgQSend(queue, buffer, length, vireoConvertTimeoutToTicks(time_out), message_normal) >= 0,
                  {{error_time_out, qv_timed_out},
                   {layer_unavailable, qv_would_block},
                   {layer_bad_length, qv_bad_length}});
}
QvResult qvOSMsgQTimedReceive(MsgQ* queue, void* buffer, int size, int* received, const qvTimeout_t* time_out) {
    return receive(queue, buffer, size, received, vireoConvertTimeoutToTicks(time_out));
}
QvResult qvOSMsgQCount(MsgQ* queue, int* messages) {
    *messages = msgQNumMsgs(queue);
    return answer(*messages >= 0, {});
}

static Semaphore* createSemaphore(int kind, int initial) {
    if (kind == qv_binary) return semBCreate(0, initial);
    if (kind == qv_counting) return semCCreate(0, initial);
    return nullptr;
}
QvResult qvOSSemCreate(Semaphore** semaphore, int kind, int initial) {
    return answer(*semaphore = createSemaphore(kind, initial), {});
}
QvResult qvOSSemDestroy(Semaphore* semaphore) {
    return answer(semDelete(semaphore) == 0, {});
}
QvResult qvOSSemPost(Semaphore* semaphore) {
    return answer(semGive(semaphore) == 0, {});
}
QvResult qvOSSemWait(Semaphore* semaphore) {
    return answer(taken(semTake(semaphore, wait_forever)), {});
}
QvResult qvOSSemTryWait(Semaphore* semaphore) {
    return answer(taken(semTake(semaphore, 0)),
                  {{error_time_out, qv_would_block}, {layer_unavailable, qv_would_block}});
}
QvResult qvOSSemTimedWait(Semaphore* semaphore, const qvTimeout_t* time_out) {
    return answer(taken(semTake(semaphore, vireoConvertTimeoutToTicks(time_out))),
                  {{error_time_out, qv_timed_out}});
}

QvResult qvOSThreadCreate(TaskId* task, const char* name, int priority, int stack_size, QvThreadEntry entry,
                          intptr_t argument) {
    const TaskId id = taskSpawn(name, priority, 0, stack_size, entry, argument);
    *task = id == -1 ? 0 : id;
    return answer(id != -1, {});
}
void qvOSThreadExit() {
    exit(0);
}
TaskId qvOSThreadSelf() {
    return taskIdSelf();
}
QvResult qvOSThreadDelay(const qvTimeout_t* time) {
    return answer(taskDelay(vireoConvertTimeoutToTicks(time)) == 0, {});
}

QvResult qvOSThreadMutexCreate(Semaphore** mutex) {
    return answer(*mutex = semMCreate(0), {});
}
QvResult qvOSThreadMutexDestroy(Semaphore** mutex) {
    return answer(semDelete(*mutex) == 0, {});
}
QvResult qvOSThreadMutexLock(Semaphore** mutex) {
    return answer(taken(semTake(*mutex, wait_forever)), {});
}
QvResult qvOSThreadMutexUnlock(Semaphore** mutex) {
    return answer(semGive(*mutex) == 0, {});
}
QvResult qvOSThreadMutexTryLock(Semaphore** mutex) {
    return answer(taken(semTake(*mutex, 0)),
                  {{error_time_out, qv_held_elsewhere}, {layer_unavailable, qv_held_elsewhere}});
}

// ---------------------------------------------------------------------------------------------------- with errno

int qvNgOSMsgQCreate(MsgQ** queue, int message_size, int messages) {
    *queue = msgQCreate(messages, message_size, 0);
    return ngAnswer(*queue, ng_failed,
                    {{layer_no_memory, error_no_memory}, {error_no_memory, error_no_memory}});
}
int qvNgOSMsgQDestroy(MsgQ* queue) {
    return ngAnswer(destroyQueue(queue), 0, {{error_no_such_process, error_bad_descriptor}});
}
int qvNgOSMsgQSend(MsgQ* queue, const void* buffer, int length) {
    return ngAnswer(msgQSend(queue, buffer, length, wait_forever, message_normal) >= 0, 0,
                    {{layer_unavailable, error_again}, {layer_bad_length, ng_bad_length}});
}
int qvNgOSMsgQReceive(MsgQ* queue, void* buffer, int size) {
    const int count = msgQReceive(queue, buffer, size, wait_forever);
    if (count >= 0) return count;
    return ngAnswer(false, 0, {{layer_unavailable, error_again}, {layer_bad_length, error_invalid}});
}
int qvNgOSMsgQTimedSend(MsgQ* queue, const void* buffer, int length, const timeval* time_out) {
    return ngAnswer(msgQSend(queue, buffer, length, vireoNgConvertTimeoutToTicks(time_out), message_normal) >=
                        0,
                    0, {{error_time_out, error_timed_out}, {layer_bad_length, ng_bad_length}});
}
int qvNgOSMsgQTimedReceive(MsgQ* queue, void* buffer, int size, const timeval* time_out) {
    const int count = msgQReceive(queue, buffer, size, vireoNgConvertTimeoutToTicks(time_out));
    if (count >= 0) return count;
    return ngAnswer(false, 0, {{error_time_out, ng_receive_timed_out}, {layer_bad_length, ng_bad_length}});
}
int qvNgOSMsgQCount(MsgQ* queue) {
    const int messages = msgQNumMsgs(queue);
    return messages >= 0 ? messages : ngAnswer(false, ng_failed);
}

int qvNgOSSemCreate(Semaphore** semaphore, int kind, int initial) {
    return ngAnswer(*semaphore = createSemaphore(kind, initial), ng_failed);
}
int qvNgOSSemDestroy(Semaphore* semaphore) {
    return ngAnswer(semDelete(semaphore) == 0, ng_failed);
}
int qvNgOSSemPost(Semaphore* semaphore) {
    return ngAnswer(semGive(semaphore) == 0, ng_failed);
}
int qvNgOSSemWait(Semaphore* semaphore) {
    return ngAnswer(taken(semTake(semaphore, wait_forever)), ng_failed);
}
int qvNgOSSemTryWait(Semaphore* semaphore) {
    return ngAnswer(taken(semTake(semaphore, 0)), ng_failed,
                    {{error_time_out, error_again}, {layer_unavailable, error_again}});
}
int qvNgOSSemTimedWait(Semaphore* semaphore, const timeval* time_out) {
    return ngAnswer(taken(semTake(semaphore, vireoNgConvertTimeoutToTicks(time_out))), ng_failed,
                    {{error_time_out, error_timed_out}});
}

int qvNgOSThreadCreate(TaskId* task, const char* name, int priority, int stack_size, QvThreadEntry entry,
                       intptr_t argument) {
    return ngAnswer(qvOSThreadCreate(task, name, priority, stack_size, entry, argument) == qv_ok, ng_failed);
}
void qvNgOSThreadExit() {
    exit(0);
}
TaskId qvNgOSThreadSelf() {
    return taskIdSelf();
}
int qvNgOSThreadDelay(const timeval* time) {
    return ngAnswer(taskDelay(vireoNgConvertTimeoutToTicks(time)) == 0, ng_failed);
}
int qvNgOSThreadMutexCreate(Semaphore** mutex) {
    return ngAnswer(*mutex = semMCreate(0), ng_failed);
}
int qvNgOSThreadMutexDestroy(Semaphore** mutex) {
    return ngAnswer(semDelete(*mutex) == 0, ng_failed);
}
int qvNgOSThreadMutexLock(Semaphore** mutex) {
    return ngAnswer(taken(semTake(*mutex, wait_forever)), ng_failed);
}
int qvNgOSThreadMutexUnlock(Semaphore** mutex) {
    return ngAnswer(semGive(*mutex) == 0, ng_failed);
}
int qvNgOSThreadMutexTryLock(Semaphore** mutex) {
    return ngAnswer(taken(semTake(*mutex, 0)), ng_failed,
                    {{error_time_out, error_busy}, {layer_unavailable, error_busy}});
}

} // namespace vireo
