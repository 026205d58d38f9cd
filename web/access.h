#pragma once

// What a request may reach, before the server looks for its page: who may ask at all, what is open while the pages are switched
// off, who is sent to HTTPS, and which addresses of old lead where.

#include "kits/http/request.h"

#include <string>

namespace vireo {

const char* ewaURLHook(http::EwsContext* context, const char* url);
// A form was posted without encryption, which pages need by now: what it is answered. Null: it may be taken.
const char* answerLostToHttps(http::EwsContext* context, const char* page);
const char* hideOwnPages(http::EwsContext* context, const char* url); // behind all other hooks
int ewaAuthCheckBasic(http::EwsContext* context, const char* realm, const char* user, const char* password);
void followPassword(); // the realm is open while there is none

// The address of this card's secure server for whoever reached it as `host` at `port`. A client on the machine that runs the card
// has its ports somewhere above 8000; the shift between the two stays the same.
std::string secureAddress(const std::string& host, const std::string& local_address, uint16_t port);

// The page of an error, and its status. Null: the kit writes a plain one.
const char* errorDocument(http::EwsContext* context, int status);

// Where clients that know the card ask it what it is (webservices/discovery); open at all times, and without TLS
inline constexpr char discovery_endpoint[] =
    "/StableWSDiscoveryEndpoint/schemas-xmlsoap-org_ws_2005_04_discovery";

bool hasPrinterServer(); // the printer has a web server of its own

} // namespace vireo
