// mkarchive: compiles a folder of web pages into C++.
//
//     mkarchive FOLDER OUT
//
// writes OUT.h, with a struct for each form, and OUT.cpp, with the pages. README.md tells how pages are written.

#include "kits/http/documents.h"
#include "tools/mkarchive/archive_model.h"

#include <cstdio>
#include <fstream>

using namespace mkarchive;

static void writeFile(const std::string& path, const std::string& text) {
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file << text;
    file.close();
    if (!file) throw Error({path, 1}, "cannot be written");
}

int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "usage: mkarchive FOLDER OUT\n");
        return 2;
    }
    const std::string out = arguments[2];
    try {
        Archive archive = readFolder(arguments[1]);
        writeFile(out + ".h", headerCode(archive));
        writeFile(out + ".cpp", sourceCode(archive, dataBlock(archive), out + ".cpp"));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
