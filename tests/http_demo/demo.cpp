#include "tests/http_demo/answers.h"

#include "tests/http_demo/manual.h"
#include "tests/http_demo/site.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

using namespace http;

namespace demo {

static int checkPassword(EwsContext* context, const char*, const char*, const char* password) {
    if (!password || std::strcmp(password, "secret") != 0) return 0;
    ewsContextSetAuthenticated(context);
    return 1;
}

void startDemo(Hooks hooks) {
    hooks.ewaAuthCheckBasic = checkPassword;
    hooks.ewaFilePost = acceptUpload;
    if (ewsInit(hooks) != 0 || !ewsDocumentInstallArchive(&demo_archive) ||
        !ewsDocumentInstallArchive(&manual_archive)) {
        std::fprintf(stderr, "The demo's pages cannot be installed.\n");
        std::exit(1);
    }
    ewsAuthRegister("Master", Authentication::basic);
    registerFiles();
    forgetRequests();
    ewsUrlHookRegisterPosition(filesHook, 1);
}

} // namespace demo
