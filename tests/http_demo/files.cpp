// Hooked files of the demo: what a request's body goes into, or its reply comes from, without any page.

#include "tests/http_demo/answers.h"

#include <chrono>
#include <cstring>
#include <map>
#include <string>
#include <thread>

using namespace http;

namespace demo {

namespace {

struct Transfer {
    std::string data;
    size_t read = 0;
    uint64_t left = 0;
};

int echo_files, slow_files, big_files, upload_files;
uint64_t uploaded_bytes, uploaded_sum;
bool upload_complete;

Transfer& transferOf(intptr_t handle) {
    return *reinterpret_cast<Transfer*>(handle);
}

int closeTransfer(EwsContext*, intptr_t handle, int) {
    delete &transferOf(handle);
    return 0;
}

int readTransfer(EwsContext*, intptr_t handle, uint8_t* buffer, uint32_t size) {
    Transfer& transfer = transferOf(handle);
    size_t count = transfer.data.copy(reinterpret_cast<char*>(buffer), size, transfer.read);
    transfer.read += count;
    return static_cast<int>(count);
}

// /files/echo: the body of the request comes back.
std::map<EwsContext*, std::string> echoes;

const FileSystem echo_system = {
    .get =
        [](EwsContext* context, void*, const FileParameters*) {
            auto* transfer = new Transfer{std::move(echoes[context])};
            echoes.erase(context);
            return reinterpret_cast<intptr_t>(transfer);
        },
    .put = [](EwsContext*, const FileParameters*) { return reinterpret_cast<intptr_t>(new Transfer); },
    .read = readTransfer,
    .write =
        [](EwsContext*, intptr_t handle, const uint8_t* data, uint32_t length) {
            transferOf(handle).data.append(reinterpret_cast<const char*>(data), length);
            return static_cast<int>(length);
        },
    .close =
        [](EwsContext* context, intptr_t handle, int aborting) {
            if (!aborting && ewsContextSendReply(context, "/files/echo") == 0)
                echoes[context] = std::move(transferOf(handle).data);
            return closeTransfer(context, handle, aborting);
        },
};

// /files/slow?MILLISECONDS: the reply takes its time, in another thread.
const FileSystem slow_system = {
    .get = [](EwsContext* context, void*, const FileParameters* parameters) -> intptr_t {
        if (ewsContextIsResuming(context)) return reinterpret_cast<intptr_t>(new Transfer{"At last.\n"});
        ewsSuspend(context);
        std::thread([context, wait = parameters->word] {
            std::this_thread::sleep_for(std::chrono::milliseconds(wait));
            ewsResume(context);
        }).detach();
        return 0;
    },
    .read = readTransfer,
    .close = closeTransfer,
};

// /files/big?MEGABYTES
const FileSystem big_system = {
    .get =
        [](EwsContext*, void*, const FileParameters* parameters) {
            return reinterpret_cast<intptr_t>(
                new Transfer{{}, 0, static_cast<uint64_t>(parameters->word) << 20});
        },
    .read =
        [](EwsContext*, intptr_t handle, uint8_t* buffer, uint32_t size) {
            Transfer& transfer = transferOf(handle);
            size = static_cast<uint32_t>(std::min<uint64_t>(size, transfer.left));
            std::memset(buffer, 'x', size);
            transfer.left -= size;
            return static_cast<int>(size);
        },
    .close = closeTransfer,
};

// Files that the upload page sends: only their size and the sum of their bytes are kept.
const FileSystem upload_system = {
    .write =
        [](EwsContext*, intptr_t, const uint8_t* data, uint32_t length) {
            uploaded_bytes += length;
            for (uint32_t i = 0; i < length; ++i)
                uploaded_sum += data[i];
            return static_cast<int>(length);
        },
    .close =
        [](EwsContext*, intptr_t, int aborting) {
            upload_complete = !aborting;
            return 0;
        },
};

} // namespace

intptr_t acceptUpload(EwsContext*, const UploadedFile& file, int* file_system) {
    if (std::strcmp(file.url, "/upload.html") != 0 || !*file.name) return 0;
    uploaded_bytes = uploaded_sum = 0;
    upload_complete = false;
    *file_system = upload_files;
    return 1;
}

std::string uploadSummary() {
    return std::to_string(uploaded_bytes) + " bytes, sum " + std::to_string(uploaded_sum) +
           (upload_complete ? ", complete\n" : ", broken off\n");
}

void registerFiles() {
    echo_files = ewsFileSystemRegister(echo_system);
    slow_files = ewsFileSystemRegister(slow_system);
    big_files = ewsFileSystemRegister(big_system);
    upload_files = ewsFileSystemRegister(upload_system);
}

const char* filesHook(EwsContext* context, const char* path) {
    countRequest();
    char query[32] = "";
    ewsCGIQueryString(context, query, sizeof query);
    FileParameters parameters{.word = std::atol(query), .name = path, .type = "text/plain"};
    if (std::strcmp(path, "/files/echo") == 0) {
        parameters.type = ""; // as the request's
        ewsContextSetFile(context, echo_files, parameters);
    } else if (std::strcmp(path, "/files/slow") == 0) {
        ewsContextSetFile(context, slow_files, parameters);
    } else if (std::strcmp(path, "/files/big") == 0) {
        parameters.name = "big.txt";
        parameters.length = static_cast<int64_t>(parameters.word) << 20;
        ewsContextSetFile(context, big_files, parameters);
    } else if (std::strcmp(path, "/old.html") == 0) {
        ewsContextSendRedirect(context, "/index.html?from=old page");
    } else {
        return nullptr;
    }
    return path;
}

} // namespace demo
