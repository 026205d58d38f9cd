#pragma once

// One client at port 3910: a request over HTTP, with a document behind it perhaps, and its answer. It runs in a task of its own,
// which waits for the client and for the printer.

#include "kits/http/message.h"
#include "kits/http/multipart.h"
#include "printsvc/print_client.h"
#include "webservices/printing/operations.h"

namespace vireo {

class PrintingConnection final : http::MultipartReader::Receiver {
public:
    PrintingConnection(int socket, PrintingServices& services) : socket_(socket), services_(services) {}
    void serve(); // closes it

    // For the service's task, when others want his place: who prints keeps it.
    uint64_t givesWayAt() const { return is_awaited_ && !is_printing_ ? silence_.letsOthersByAt() : 0; }
    void sendAway() const;

private:
    bool readHead(http::RequestHead* head);
    void readBody(const http::RequestHead& head);
    bool awaitClient(); // false: he has been silent for too long
    bool receive();
    void send(std::string_view text);
    void answer(int status, const std::string& envelope);
    void answerRequest();

    // The parts of a body: the envelope, then documents
    bool partBegins(const http::FormPart& part) override;
    size_t partData(std::string_view data) override;
    void print(size_t least); // what has come of the document, if it is that much
    bool partEnds() override;
    void takeEnvelope(std::string_view piece);
    void endEnvelope();
    void refuse(const Fault* fault) { // the first reason counts
        if (!fault_) fault_ = fault;
    }

    const int socket_;
    Waiter waiter_{ClientSilence::followed};
    ClientSilence silence_;
    bool is_awaited_ = false;
    PrintingServices& services_;
    std::string input_, envelope_, document_;
    std::optional<ServiceRequest> request_;
    const Fault* fault_ = nullptr;
    int parts_ = 0;
    uint32_t job_ = 0;                                // that the documents are for
    bool has_document_ = false, is_printing_ = false; // one came; it goes to the printer
};

} // namespace vireo
