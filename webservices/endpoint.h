#pragma once

// A path on the web server where a service in a task of its own answers questions. The web server collects a question, and
// lets its client wait; the service answers it when it has the time:
//
//     static WebEndpoint endpoint({.path = "/ask", .type = "text/xml", .longest = 65536}); // before the web server starts
//
//     endpoint.open();                  // the rest belongs to the service's task
//     endpoint.addTo(waiter);           // before each wait
//     endpoint.serve(waiter, answerTo); // after each wait
//
// One question at a time: whoever has sent a whole one meanwhile is told to come again (503). A client that sends slowly keeps
// nobody out.

#include "datastore/waiter.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace vireo {

struct EndpointFacts {
    const char* path;
    const char* type;         // of questions and answers
    size_t longest;           // of a question; what comes behind is dropped
    bool only_secure = false; // over plain HTTP nothing is there
};

struct WebQuestion; // on its way

class WebEndpoint {
public:
    explicit WebEndpoint(const EndpointFacts& facts);

    void open();
    void close(); // nothing is there any more; who waits for an answer gets an error
    void addTo(Waiter& waiter) const;
    void serve(const Waiter& waiter, const std::function<std::string(std::string_view)>& answer);

private:
    friend struct EndpointLink; // the web server's side
    bool offer(const std::shared_ptr<WebQuestion>& question);

    const EndpointFacts facts_;
    std::string bell_name_;
    int bell_ = -1;
    bool is_open_ = false;
    std::shared_ptr<WebQuestion> question_; // from its end until its answer
};

} // namespace vireo
