#include "kits/http/secondary.h"

#include "kits/http/kit.h"
#include "kits/http/url.h"

#include <algorithm>
#include <utility>

namespace http {

namespace {

Secondary* find(int handle) {
    auto found = kit().secondaries.find(handle);
    return found == kit().secondaries.end() ? nullptr : &found->second;
}

// Headers that speak of one connection only, and those that we write ourselves.
bool isOurs(std::string_view name) {
    static constexpr std::string_view names[] = {
        "Connection",        "Keep-Alive", "Proxy-Connection", "TE",
        "Transfer-Encoding", "Trailer",    "Upgrade",          "Expect"};
    return std::any_of(std::begin(names), std::end(names),
                       [&](std::string_view ours) { return sameText(ours, name); });
}

std::string headerLines(const Headers& headers, bool with_length) {
    std::string lines;
    for (const Headers::Header& header : headers.all())
        if (!isOurs(header.name) && (with_length || !sameText(header.name, "Content-Length")))
            lines.append(header.name).append(": ").append(header.value).append("\r\n");
    return lines;
}

std::string requestHead(EwsContext& context) {
    const RequestHead& head = context.head;
    std::string text(head.method);
    text.append(" ").append(encodeForHeader(context.forwarded_url)).append(" HTTP/1.1\r\n");
    if (!head.value("Host"))
        text.append("Host: ").append(kit().hooks.ewaNetLocalHostName(&context)).append("\r\n");
    if (head.framing.kind == Framing::chunked) text += "Transfer-Encoding: chunked\r\n";
    return text + headerLines(head, true) + "\r\n";
}

void appendChunk(std::string& out, std::string_view data) {
    char size[24];
    std::snprintf(size, sizeof size, "%zx\r\n", data.size());
    out.append(size).append(data).append("\r\n");
}

constexpr char last_chunk[] = "0\r\n\r\n";

// Hands on what the server takes.
void flush(EwsContext& context, Secondary& server) {
    while (!context.to_server.empty() && !server.full && server.open) {
        size_t length = context.to_server.size();
        int taken = kit().hooks.ewaSecondaryData(
            server.application, &context, reinterpret_cast<const uint8_t*>(context.to_server.data()), length);
        if (taken < 0) return closeSecondary(server);
        server.full = static_cast<size_t>(taken) < length;
        context.to_server.erase(0, static_cast<size_t>(taken));
    }
}

class ForwardedBody : public BodySink {
public:
    ForwardedBody(EwsContext& context, Secondary& server) : context(context), server(server) {}
    size_t take(std::string_view data) override {
        if (!context.to_server.empty()) return 0;
        if (context.head.framing.kind == Framing::chunked)
            appendChunk(context.to_server, data);
        else
            context.to_server = data;
        flush(context, server);
        return data.size();
    }
    bool close() override { return true; }

private:
    EwsContext& context;
    Secondary& server;
};

// The request gets the server for itself when all before it are done.
bool takeTurn(EwsContext& context, Secondary& server) {
    auto& waiting = server.waiting;
    if (std::find(waiting.begin(), waiting.end(), &context) == waiting.end()) waiting.push_back(&context);
    if (server.current || waiting.front() != &context) return false;
    waiting.pop_front();
    server.current = &context;
    server.head_text.clear();
    server.in_body = server.full = false;
    context.to_server = requestHead(context);
    return true;
}

// The server's connection was closed before it has answered. What can have had no effect is tried once more.
bool recover(EwsContext& context, bool nothing_sent) {
    bool repeatable = nothing_sent || (context.head.framing.kind == Framing::none &&
                                       (context.method == Method::get || context.method == Method::head));
    leaveSecondary(context);
    if (repeatable && !std::exchange(context.tried_again, true))
        context.runHooks();
    else
        context.fail(502);
    return true;
}

void startRelay(EwsContext& context, Secondary& server) {
    const ReplyHead& head = server.head;
    bool has_end = head.framing.kind == Framing::length || head.framing.kind == Framing::none;
    context.relay_chunked = !has_end && context.head.minor >= 1;
    if (!has_end && !context.relay_chunked) context.keep_alive = false;
    std::string& text = context.relayed;
    text = "HTTP/1.1 " + std::to_string(head.status) + " ";
    text.append(head.reason).append("\r\n").append(headerLines(head, has_end));
    if (context.relay_chunked) text += "Transfer-Encoding: chunked\r\n";
    context.refuseLongBody();
    if (!context.keep_alive)
        text += "Connection: close\r\n";
    else if (context.head.minor == 0)
        text += "Connection: keep-alive\r\n";
    text += "\r\n";
}

void endRelay(EwsContext& context) {
    if (context.relay_chunked) context.relayed += last_chunk;
    context.relay_done = true;
}

// Reads the reply's head off the front of `data`; false when it is malformed.
bool readReplyHead(Secondary& server, std::string_view& data) {
    constexpr size_t reply_head_limit = 4 * head_limit;
    size_t before = server.head_text.size();
    server.head_text += data;
    size_t end = findHeadEnd(server.head_text, before);
    if (end == 0) {
        data = {};
        return server.head_text.size() <= reply_head_limit;
    }
    data.remove_prefix(end - before);
    server.head_text.resize(end);
    if (!server.head.parse(std::move(server.head_text), server.current->isHead())) return false;
    server.head_text.clear();
    if (server.head.status < 200) return server.head.status != 101; // there is more to come
    server.in_body = true;
    server.body = BodyReader(server.head.framing);
    startRelay(*server.current, server);
    return true;
}

// Reads a piece of the reply's body; false when it is malformed.
bool readReplyBody(Secondary& server, std::string_view& data) {
    data.remove_prefix(server.body.skipFraming(data));
    std::string_view piece = data.substr(0, server.body.ahead());
    data.remove_prefix(piece.size());
    server.body.took(piece.size());
    EwsContext& context = *server.current;
    if (context.relay_chunked && !piece.empty())
        appendChunk(context.relayed, piece);
    else
        context.relayed += piece;
    return !server.body.malformed();
}

} // namespace

// ---------------------------------------------------------------------------------------- for the request's machine

bool forwardRequest(EwsContext& context) {
    Secondary* server = find(context.secondary);
    if (!server) {
        context.secondary = 0;
        context.fail(502);
        return true;
    }
    if (server->current != &context) {
        if (!takeTurn(context, *server)) return false;
        if (!server->open) return recover(context, true);
    }
    if (context.relayed.empty()) {
        flush(context, *server);
        context.sendContinue();
        ForwardedBody body(context, *server);
        bool whole = context.readBodyInto(body);
        if (context.diverted()) return true;
        if (whole && !std::exchange(context.request_sent, true) &&
            context.head.framing.kind == Framing::chunked)
            context.to_server += last_chunk;
        flush(context, *server);
    }
    if (!context.relayed.empty() || context.relay_done) {
        context.phase = EwsContext::Phase::sending;
        return true;
    }
    return server->open ? false : recover(context, false);
}

void tendRelay(EwsContext& context) {
    constexpr size_t plenty = 16384;
    Secondary* server = find(context.secondary);
    if (!server) return context.drop();
    if (context.relay_done) return leaveSecondary(context);
    if (!server->open) return context.drop(); // half a reply: only the end of the connection says so
    bool stop = context.relayed.size() >= plenty;
    if (stop == server->stopped) return;
    server->stopped = stop;
    const Hooks& hooks = kit().hooks;
    (stop ? hooks.ewaSecondaryFlowControl : hooks.ewaSecondaryUnFlowControl)(server->application);
}

void leaveSecondary(EwsContext& context) {
    Secondary* server = find(std::exchange(context.secondary, 0));
    if (!server) return;
    std::erase(server->waiting, &context);
    if (server->current == &context) {
        server->current = nullptr;
        if (std::exchange(server->stopped, false)) kit().hooks.ewaSecondaryUnFlowControl(server->application);
        bool reusable = context.relay_done && context.request_sent && context.to_server.empty() &&
                        server->head.framing.kind != Framing::until_close &&
                        (server->head.minor >= 1 ? !server->head.lists("Connection", "close")
                                                 : server->head.lists("Connection", "keep-alive"));
        if (!reusable) closeSecondary(*server);
    }
    if (!server->current && !server->waiting.empty()) server->waiting.front()->connection.ready = true;
}

void closeSecondary(Secondary& server) {
    server.unwanted = false;
    // The program may open a new connection from inside the hook.
    if (std::exchange(server.open, false)) kit().hooks.ewaSecondaryClose(server.application);
}

void closeUnwantedSecondaries() {
    for (auto& [handle, server] : kit().secondaries) {
        if (!server.unwanted) continue;
        closeSecondary(server);
        if (server.current) server.current->connection.ready = true;
    }
}

// --------------------------------------------------------------------------------------------- for the program

int ewsSecondaryRegister(void* application) {
    const Hooks& hooks = kit().hooks;
    if (!hooks.ewaSecondaryData || !hooks.ewaSecondaryClose || !hooks.ewaSecondaryFlowControl ||
        !hooks.ewaSecondaryUnFlowControl || !hooks.ewaNetLocalHostName)
        return 0;
    int handle = ++kit().last_handle;
    kit().secondaries[handle].application = application;
    return handle;
}

void ewsSecondaryRemove(int handle) {
    Secondary* server = find(handle);
    if (!server) return;
    if (server->current) server->current->connection.ready = true;
    for (EwsContext* context : server->waiting)
        context->connection.ready = true;
    kit().secondaries.erase(handle);
}

void ewsSecondaryOpened(int handle) {
    Secondary* server = find(handle);
    if (!server || server->open) return;
    server->open = true;
    server->full = server->unwanted = false;
}

void ewsSecondaryClosed(int handle) {
    Secondary* server = find(handle);
    if (!server || !server->open) return;
    server->open = false;
    if (!server->current) return;
    if (server->in_body && server->head.framing.kind == Framing::until_close) endRelay(*server->current);
    server->current->connection.ready = true;
}

int ewsSecondaryRedirect(EwsContext* context, int handle) {
    if (!find(handle) || context->answered()) return -1;
    context->secondary = handle;
    return 0;
}

void ewsSecondaryData(int handle, const uint8_t* bytes, size_t length) {
    Secondary* server = find(handle);
    if (!server || !server->open) return;
    std::string_view data(reinterpret_cast<const char*>(bytes), length);
    EwsContext* context = server->current;
    while (!data.empty()) {
        if (!context || context->relay_done) {
            server->unwanted = true; // nobody has asked for it
            return;
        }
        if (!(server->in_body ? readReplyBody(*server, data) : readReplyHead(*server, data))) {
            server->unwanted = true;
            break;
        }
        if (server->in_body && server->body.complete()) endRelay(*context);
    }
    if (context) context->connection.ready = true;
}

void ewsSecondaryUnFlowControl(int handle) {
    Secondary* server = find(handle);
    if (!server) return;
    server->full = false;
    if (server->current) server->current->connection.ready = true;
}

void ewsDistFinish(EwsContext* context, int) {
    if (context->secondary) ewsSecondaryClosed(context->secondary);
}

} // namespace http
