#include "kits/http/url.h"
#include "tools/mkarchive/archive_model.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

namespace mkarchive {

namespace fs = std::filesystem;

namespace {

struct FileType {
    const char* extension;
    const char* mime;
    bool has_directives;
    bool in_realm; // unless the page says {{realm none}}
};

constexpr FileType file_types[] = {
    {".html", "text/html;charset=utf-8", true, true},
    {".htm", "text/html;charset=utf-8", true, true},
    {".xml", "text/xml", true, true},
    {".txt", "text/plain;charset=utf-8", true, false},
    {".js", "text/javascript", true, false},
    {".css", "text/css", true, false},
    {".gif", "image/gif", false, false},
    {".png", "image/png", false, false},
    {".jpg", "image/jpeg", false, false},
    {".ico", "image/x-icon", false, false},
    {".svg", "image/svg+xml", false, false},
};

std::string readFile(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream text;
    text << file.rdbuf();
    if (!file) throw Error({path.string(), 1}, "cannot be read");
    return text.str();
}

// One setting a line: a word and its values. "#" begins a comment.
void readConfiguration(Archive& archive, const fs::path& path) {
    std::istringstream lines(readFile(path));
    Place place{path.string(), 0};
    for (std::string line; std::getline(lines, line);) {
        ++place.line;
        std::istringstream words(line.substr(0, line.find('#')));
        std::string setting, value;
        if (!(words >> setting)) continue;
        if (setting == "options") {
            while (words >> value)
                archive.options.push_back(value);
            continue;
        }
        if (!(words >> value)) throw Error(place, setting + " needs a value");
        if (setting == "name")
            archive.name = value;
        else if (setting == "namespace")
            archive.space = value;
        else if (setting == "include")
            archive.includes.push_back(value);
        else if (setting == "realm")
            archive.realm = value;
        else if (setting == "translate")
            archive.translate = value;
        else if (setting == "refused")
            archive.refused = value;
        else if (setting == "compress")
            archive.compress = value != "no";
        else if (setting == "link" && words >> archive.links[value])
            continue;
        else
            throw Error(place, "unknown setting " + setting);
    }
    if (archive.name.empty() || archive.space.empty()) throw Error(place, "name and namespace must be set");
}

} // namespace

Archive readFolder(const std::string& folder) {
    Archive archive;
    const fs::path configuration = fs::path(folder) / "archive.conf";
    readConfiguration(archive, configuration);

    std::vector<fs::path> paths;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) paths.push_back(entry.path());
    std::sort(paths.begin(), paths.end()); // the same folder gives the same archive
    for (const fs::path& path : paths) {
        struct stat status;
        if (stat(path.c_str(), &status) == 0)
            archive.modified = std::max<int64_t>(archive.modified, status.st_mtime);
        if (path == configuration) continue;
        auto type = std::find_if(std::begin(file_types), std::end(file_types),
                                 [&](const FileType& known) { return path.extension() == known.extension; });
        if (type == std::end(file_types))
            throw Error({path.string(), 1}, "a file of this kind cannot be served");
        Document document;
        document.path = http::normalisePath("/" + fs::relative(path, folder).generic_string()).value();
        document.mime = type->mime;
        document.in_realm = type->in_realm && !archive.realm.empty();
        std::string source = readFile(path);
        if (type->has_directives) {
            compilePage(archive, std::move(document), source, path.string());
        } else {
            document.content = std::move(source);
            archive.documents.push_back(std::move(document));
        }
    }
    // A page that answers a form is shown under the form's address, where a relative link would lead astray.
    for (const Document& document : archive.documents)
        if (document.relative_link && !archive.forms.empty())
            throw Error(*document.relative_link, "in an archive with forms, links begin with \"/\"");
    return archive;
}

} // namespace mkarchive
