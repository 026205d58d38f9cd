#include "webservices/printing/connection.h"

#include "net/sockets/socket.h"
#include "printerlink/print_job.h"
#include "settings/tcp_ip.h"

namespace vireo {

namespace {

constexpr size_t longest_envelope = 65536, printed_at_once = 262144;
constexpr char soap_type[] = "application/soap+xml";

} // namespace

void PrintingConnection::sendAway() const {
    shutdown(socket_, shut_both); // which his task notices
}

bool PrintingConnection::awaitClient() {
    static const PrintJob none; // the printer has taken what he sent before
    silence_ = {};
    is_awaited_ = true;
    do {
        waiter_.toRead(socket_);
        waiter_.until(silence_.end());
        waiter_.wait();
        waiter_.dropChanges();
        silence_.watchPrinter(none);
    } while (!waiter_.canRead(socket_) && !hasCome(silence_.end()));
    is_awaited_ = false;
    return waiter_.canRead(socket_);
}

bool PrintingConnection::receive() {
    if (!awaitClient()) return false;
    constexpr size_t most = 32768;
    const size_t before = input_.size();
    input_.resize(before + most);
    const int length = recv(socket_, input_.data() + before, most, 0);
    input_.resize(before + static_cast<size_t>(std::max(length, 0)));
    return length > 0;
}

void PrintingConnection::send(std::string_view text) {
    while (!text.empty()) {
        const int sent = vireo::send(socket_, text.data(), static_cast<int>(text.size()), 0);
        if (sent <= 0) return;
        text.remove_prefix(static_cast<size_t>(sent));
    }
}

void PrintingConnection::answer(int status, const std::string& envelope) {
    send("HTTP/1.1 " + std::to_string(status) + (status == 200 ? " OK" : " Error") +
         "\r\nConnection: close\r\nContent-Type: " + soap_type +
         "; charset=utf-8\r\nContent-Length: " + std::to_string(envelope.size()) + "\r\n\r\n" + envelope);
}

// ---------------------------------------------------------------------------------------------------------------- the body

void PrintingConnection::takeEnvelope(std::string_view piece) {
    envelope_ += piece.substr(0, longest_envelope - std::min(longest_envelope, envelope_.size()));
}

void PrintingConnection::endEnvelope() {
    request_ = readServiceRequest(envelope_);
    if (request_ && bringsDocument(*request_)) refuse(checkDocument(*request_, services_.jobs, &job_));
}

bool PrintingConnection::partBegins(const http::FormPart&) {
    if (++parts_ == 1 || job_ == 0 || fault_) return true;
    has_document_ = true;
    refuse(beginDocument(job_, services_.jobs));
    is_printing_ = !fault_;
    return true;
}

size_t PrintingConnection::partData(std::string_view data) {
    if (parts_ == 1)
        takeEnvelope(data);
    else if (is_printing_) {
        document_.reserve(printed_at_once + data.size());
        document_ += data;
    }
    print(printed_at_once);
    return data.size();
}

void PrintingConnection::print(size_t least) {
    if (!is_printing_ || document_.size() < least) return;
    is_printing_ = services_.jobs.write(job_, std::exchange(document_, {}));
    if (!is_printing_) refuse(endDocument(job_, false, services_.jobs));
}

bool PrintingConnection::partEnds() {
    if (parts_ == 1)
        endEnvelope();
    else
        print(0);
    if (std::exchange(is_printing_, false)) refuse(endDocument(job_, true, services_.jobs));
    return true;
}

void PrintingConnection::readBody(const http::RequestHead& head) {
    const char* type = head.value("Content-Type");
    const std::string boundary = http::multipartBoundary(type ? type : "", "multipart/related");
    http::MultipartReader parts(boundary, http::MultipartReader::related);
    http::BodyReader reader(head.framing);
    for (;;) {
        std::string_view left = input_;
        while (!reader.complete() && !reader.malformed() && !left.empty()) {
            left.remove_prefix(reader.skipFraming(left));
            const std::string_view piece = left.substr(0, reader.ahead());
            boundary.empty() ? takeEnvelope(piece) : static_cast<void>(parts.take(piece, *this));
            reader.took(piece.size());
            left.remove_prefix(piece.size());
        }
        input_.clear();
        if (reader.complete() || reader.malformed() || !receive()) break;
    }
    if (boundary.empty()) endEnvelope();
    if (is_printing_) refuse(endDocument(job_, false, services_.jobs)); // the rest never came
    if (job_ != 0 && !has_document_ && !fault_) refuse(missDocument(job_, services_.jobs));
}

// ------------------------------------------------------------------------------------------------------------- the request

bool PrintingConnection::readHead(http::RequestHead* head) {
    size_t end;
    while ((end = http::findHeadEnd(input_)) == 0)
        if (input_.size() > http::head_limit || !receive()) return false;
    const int refusal = head->parse(input_.substr(0, end));
    input_.erase(0, end);
    if (refusal != 0 || head->method != "POST") {
        answer(refusal != 0 ? refusal : 405, "");
        return false;
    }
    if (head->lists("Expect", "100-continue")) send("HTTP/1.1 100 Continue\r\n\r\n");
    return true;
}

void PrintingConnection::answerRequest() {
    if (!request_) return answer(400, writeServiceFault({}, unknown_action));
    ServiceReply reply{.fault = fault_};
    if (!fault_) reply = job_ ? documentTaken() : answerServiceRequest(*request_, services_);
    if (reply.fault)
        return answer(reply.fault->is_senders ? 400 : 500, writeServiceFault(*request_, *reply.fault));
    answer(200, writeServiceAnswer(*request_, reply.action, reply.content));
}

void PrintingConnection::serve() {
    constexpr timeval to_take_the_answer{60, 0};
    setsockopt(socket_, socket_option::level, socket_option::send_time_out, to_take_the_answer);
    setsockopt(socket_, socket_option::level, socket_option::receive_buffer,
               static_cast<int>(key_tcp_window.find().value_or(32768)));
    http::RequestHead head;
    if (readHead(&head)) {
        readBody(head);
        answerRequest();
    }
    shutdown(socket_, shut_write);
    close(socket_);
}

} // namespace vireo
