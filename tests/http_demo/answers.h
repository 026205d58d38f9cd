#pragma once

// What the pages of the demo ask for.

#include "kits/http/request.h"

#include <string>

namespace demo {

const char* translate(http::EwsContext* context, int number); // in the browser's language
const char* languageCookie(http::EwsContext* context);
int isSecure(http::EwsContext* context);

// The page of an iteration's round, or null behind the last one.
const char* page(http::EwsContext* context);
const char* pageTitle(http::EwsContext* context);

long requests(); // served so far
int hostRows();  // that the settings show

// What the last form brought.
const char* result();

void countRequest();
void forgetRequests();

// Hooked files, files.cpp: /files/echo, /files/slow?MILLISECONDS, /files/big?MEGABYTES, and uploads.
void registerFiles();
const char* filesHook(http::EwsContext* context, const char* path);
intptr_t acceptUpload(http::EwsContext* context, const http::UploadedFile& file, int* file_system);
std::string uploadSummary();

// Starts the kit with the demo's archives, files and its one password: "secret" for the realm "Master".
void startDemo(http::Hooks hooks);

} // namespace demo
