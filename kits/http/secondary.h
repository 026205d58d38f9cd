#pragma once

// Secondary servers: web servers behind this one, to which a URL hook hands requests over.
//
// The program holds one connection to each and tells the kit its state; the kit writes the request into it
// (ewaSecondaryData), reads the reply's framing to find its end, and relays it. One request at a time runs over
// a connection, others wait for their turn. The connection stays open between requests.
//
// When the other side closes the connection while requests wait for it, these go through the URL hooks again,
// whose work it is to open it. So does a request without a body that was sent but not answered at all.
//
// The hooks of the program (server.h):
//   ewaSecondaryData         takes bytes for the server: how many, or -1 when the connection is broken. What it
//                            does not take is offered again after ewsSecondaryUnFlowControl.
//   ewaSecondaryClose        close the connection: what it would bring is for nobody. The program may open a
//                            new one at once.
//   ewaSecondaryFlowControl, ewaSecondaryUnFlowControl   stop and go on reading from the connection.

#include "kits/http/server.h"

namespace http {

// Returns the kit's handle of the server, 0 on failure. The connection counts as closed.
int ewsSecondaryRegister(void* application);
// The requests that it has are answered with "502 Bad Gateway".
void ewsSecondaryRemove(int server);

void ewsSecondaryOpened(int server); // may be repeated
void ewsSecondaryClosed(int server);

// Hands the request over; for URL hooks. 0, or -1 when there is no such server.
int ewsSecondaryRedirect(EwsContext* context, int server);

// Data from the server, copied by the call.
void ewsSecondaryData(int server, const uint8_t* data, size_t length);

// The server can take more of the request again.
void ewsSecondaryUnFlowControl(int server);

// The connection behind a forwarded request was closed, as ewsSecondaryClosed. `status` tells why (13: normally).
void ewsDistFinish(EwsContext* context, int status);

} // namespace http
