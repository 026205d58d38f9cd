#include "texts/language_packs.h"

#include "platform/checksum.h"
#include "texts/language.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <zlib.h>

namespace vireo {

namespace {

constexpr size_t partition_size = 4 << 20, piece = 1024;

bool checksumIsRight(const ReadPartition& read, size_t start, size_t length, uint32_t expected) {
    BlockChecksum checksum;
    char buffer[piece];
    for (size_t done = 0; done < length;) {
        const size_t next = std::min(piece, length - done);
        if (!read(start + done, buffer, next)) return false;
        crcbuf(buffer, next, &checksum);
        done += next;
    }
    return checksum.value == expected;
}

int languageOfCode(const char* code) {
    for (const Language& language : nls_master_languages)
        if (language.code && !std::strncmp(language.code, code, 4)) return language.id;
    return -1;
}

// False for a line that makes no sense.
bool parsePack(const char* line, std::vector<PackPlace>& packs, bool& ended) {
    char code[5];
    unsigned number;
    size_t start, end;
    if (std::sscanf(line, "%4[^,],%u,%zu,%zu", code, &number, &start, &end) != 4) return false;
    ended = !std::strcmp(code, "0") && start == 0 && end == 0;
    if (ended) return true;
    const int language = languageOfCode(code);
    if (language < 0 || start < texts::header_size || end <= start || end > partition_size) return false;
    packs.push_back({language, start, end});
    return true;
}

} // namespace

std::vector<PackPlace> readPartitionHeader(const ReadPartition& read, std::string* problem) {
    const auto refuse = [&](const char* reason) {
        *problem = reason;
        return std::vector<PackPlace>{};
    };
    char header[texts::header_size + 1] = "";
    if (!read(0, header, texts::header_size)) return refuse("it cannot be read");

    unsigned first, second, checksum;
    size_t length;
    char version[16];
    const char* line = std::strchr(header, '\n');
    if (!line ||
        std::sscanf(header, "0x%x,0x%x,%15[^,],0x%zx,0x%x", &first, &second, version, &length, &checksum) !=
            5 ||
        first != texts::magic_1 || second != texts::magic_2 || std::strcmp(version, texts::version))
        return refuse("it has no header");
    const size_t start = static_cast<size_t>(++line - header);
    if (length > partition_size || !checksumIsRight(read, start, length, checksum))
        return refuse("its checksum is wrong");

    std::vector<PackPlace> packs;
    bool ended = false;
    for (int i = 0; i < texts::most_packs && line && !ended; ++i) {
        if (!parsePack(line, packs, ended)) return refuse("its list of languages makes no sense");
        line = std::strchr(line, '\n');
        if (line) ++line;
    }
    return packs;
}

std::unique_ptr<LanguagePack> LanguagePack::load(const ReadPartition& read, const PackPlace& place) {
    std::string packed(place.end - place.start, 0), inflated(texts::largest_pack, 0);
    if (!read(place.start, packed.data(), packed.size())) return nullptr;
    uLongf size = inflated.size();
    if (uncompress(reinterpret_cast<Bytef*>(inflated.data()), &size,
                   reinterpret_cast<const Bytef*>(packed.data()), packed.size()) != Z_OK)
        return nullptr;
    inflated.resize(size);
    return parse(std::move(inflated));
}

std::unique_ptr<LanguagePack> LanguagePack::parse(std::string inflated) {
    auto pack = std::make_unique<LanguagePack>();
    pack->bytes_ = std::move(inflated);
    const std::string_view bytes = pack->bytes_;
    size_t place = 0;
    const auto peek = [&] { // null when no whole text is left
        return bytes.find('\0', place) == bytes.npos ? nullptr : bytes.data() + place;
    };
    const auto take = [&] {
        const char* text = peek();
        if (text) place += std::strlen(text) + 1;
        return text;
    };
    if (!take()) return nullptr; // the title
    for (size_t i = 0; i < std::size(texts::groups); ++i) {
        const texts::Group& group = texts::groups[i];
        const char* tag = peek();
        if (!tag || std::strcmp(tag, group.start_tag)) continue;
        take();
        for (int text = 0; text < group.count; ++text)
            pack->groups_[i].push_back(take());
        tag = take();
        if (!tag || std::strcmp(tag, group.end_tag)) return nullptr;
    }
    return pack;
}

const char* LanguagePack::text(int number) const {
    const texts::Group* group = texts::groupOf(number);
    if (!group) return nullptr;
    const auto& texts = groups_[group - texts::groups];
    return texts.empty() ? nullptr : texts[static_cast<size_t>(number - group->first)];
}

} // namespace vireo
