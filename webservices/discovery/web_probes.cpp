#include "webservices/discovery/discovery.h"

#include "web/access.h"
#include "web/extensions.h"

#include <cstring>
#include <utility>

namespace vireo {

using namespace http;

namespace {

constexpr size_t longest_body = 65536;

struct Exchange {
    std::string text; // the question, then the answer
    size_t sent = 0;
};
Exchange& exchange(intptr_t handle) {
    return *reinterpret_cast<Exchange*>(handle);
}

struct FinishedAnswer final : ConnectionPart {
    std::string text;
};

intptr_t beginQuestion(EwsContext*, const FileParameters*) {
    return reinterpret_cast<intptr_t>(new Exchange);
}
intptr_t beginAnswer(EwsContext* context, void*, const FileParameters*) {
    return reinterpret_cast<intptr_t>(
        new Exchange{std::exchange(ofConnection<FinishedAnswer>(context).text, {})});
}

int take(EwsContext*, intptr_t handle, const uint8_t* data, uint32_t length) {
    std::string& text = exchange(handle).text;
    if (text.size() + length > longest_body) return -1;
    text.append(reinterpret_cast<const char*>(data), length);
    return static_cast<int>(length);
}
int give(EwsContext*, intptr_t handle, uint8_t* buffer, uint32_t size) {
    Exchange& answer = exchange(handle);
    const size_t count = answer.text.copy(reinterpret_cast<char*>(buffer), size, answer.sent);
    answer.sent += count;
    return static_cast<int>(count);
}

int endExchange(EwsContext* context, intptr_t handle, int aborting) {
    const std::unique_ptr<Exchange> ended(&exchange(handle));
    if (!aborting && ewsContextSendReply(context, discovery_endpoint) == 0) // else the answer has been given
        ofConnection<FinishedAnswer>(context).text = answerToWebProbe(ended->text);
    return 0;
}

class WebProbes final : public WebExtension {
public:
    void start() override {
        files = ewaExtAppRegister(
            takeProbes,
            {.get = beginAnswer, .put = beginQuestion, .read = give, .write = take, .close = endExchange});
    }

private:
    static const char* takeProbes(EwsContext* context, const char* path) {
        if (std::strcmp(path, discovery_endpoint) != 0) return nullptr;
        if (ewsContextMethod(context) != Method::post)
            ewsContextSendError(context, ews_http_status_405);
        else if (ewsContextSetFile(context, files, {.name = path, .type = "application/soap+xml"}) != 0)
            ewsContextSendError(context, ews_http_status_500);
        return path;
    }
    static inline int files = 0;
};

} // namespace

int takeWebProbes() {
    addWebExtension(*new WebProbes);
    return 0;
}

} // namespace vireo
