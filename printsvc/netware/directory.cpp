#include "printsvc/netware/directory.h"

#include "platform/bytes.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr uint8_t bindery = 23, change_connection_state = 0x1D;
constexpr uint32_t ipx_address = 0;

enum Syntax : uint32_t { distinguished_name = 1, typed_name = 25 };

} // namespace

// -------------------------------------------------------------------------------------------------------------- messages

uint32_t DirectoryReader::number() {
    const uint32_t value = at_ + 4 <= bytes_.size() ? loadLittle32(&bytes_[at_]) : 0;
    at_ += 4;
    return value;
}

std::string_view DirectoryReader::field() {
    const size_t length = number();
    if (at_ > bytes_.size() || length > bytes_.size() - at_) {
        at_ = bytes_.size();
        return {};
    }
    const std::string_view field = bytes_.substr(at_, length);
    at_ += (length + 3) & ~size_t{3};
    return field;
}

TreeName DirectoryReader::name() {
    const std::string_view bytes = field();
    TreeName name;
    for (size_t at = 0; at + 2 <= bytes.size(); at += 2)
        name += char16_t(loadLittle16(&bytes[at]));
    return name.substr(0, name.find(u'\0'));
}

std::optional<sockaddr_nw> DirectoryReader::address() {
    const uint32_t protocol = number();
    const std::string_view bytes = field();
    sockaddr_nw address;
    if (protocol != ipx_address || bytes.size() != 12) return {};
    std::memcpy(&address.snw_network, bytes.data(), bytes.size());
    return address;
}

DirectoryWriter& DirectoryWriter::number(uint32_t value) {
    char bytes[4];
    storeLittle32(bytes, value);
    bytes_.append(bytes, sizeof bytes);
    return *this;
}
DirectoryWriter& DirectoryWriter::bytes(std::string_view bytes) {
    bytes_ += bytes;
    bytes_.resize((bytes_.size() + 3) & ~size_t{3});
    return *this;
}
DirectoryWriter& DirectoryWriter::field(std::string_view field) {
    return number(uint32_t(field.size())).bytes(field);
}
DirectoryWriter& DirectoryWriter::name(const TreeName& name) {
    return field(bytesOf(name));
}

std::string_view bytesOf(const TreeName& name) {
    return {reinterpret_cast<const char*>(name.c_str()), (name.size() + 1) * sizeof name[0]};
}

std::string textOf(const TreeName& name) {
    std::string text;
    for (const char16_t letter : name)
        text += letter < 0x100 ? char(letter) : '?';
    return text;
}

std::vector<WeighedName> namesIn(const DirectoryServer::Attribute& attribute) {
    std::vector<WeighedName> names;
    for (const std::string& value : attribute.values) {
        DirectoryWriter whole;
        DirectoryReader reader{attribute.syntax == typed_name ? std::string_view(value)
                                                              : whole.field(value).all()};
        WeighedName name;
        if (attribute.syntax == typed_name) {
            name.level = reader.number();
            name.interval = reader.number();
        }
        name.name = reader.name();
        if (!name.name.empty()) names.push_back(std::move(name));
    }
    return names;
}

// ------------------------------------------------------------------------------------------------------------- questions

// Messages travel in pieces. The server names those that are still to come by a handle.
std::optional<std::string> DirectoryServer::askDirectory(DirectoryVerb verb, const DirectoryWriter& parameters,
                                                         uint32_t version) {
    constexpr uint8_t in_pieces = 104, next_piece = 2;
    constexpr uint32_t no_more = 0xFFFFFFFF, largest_piece = 1432, largest_answer = 6012, flags = 0;
    constexpr size_t handle_at = 12, piece_at = 16, completion_size = 4;
    DirectoryWriter message, request;
    message.number(verb).number(largest_answer).number(version).bytes(parameters.all());
    request.number(no_more).number(largest_piece).number(uint32_t(message.all().size())).number(flags);
    request.bytes(message.all());

    std::string answer;
    for (uint32_t handle = 0; handle != no_more;) {
        const auto piece = ask(in_pieces, RequestBytes().byte(next_piece).bytes(request.all()));
        if (!piece || completion() != 0 || piece->size() < piece_at) return {};
        const std::string_view bytes = piece->bytes(piece_at, piece->size());
        answer += bytes;
        handle = swap32(piece->number(handle_at));
        const bool has_no_end = bytes.empty() && handle != no_more;
        if (has_no_end || answer.size() > largest_answer + completion_size) return {};
        request = DirectoryWriter().number(handle);
    }
    if (answer.size() < completion_size) return {};
    directory_completion_ = loadLittle32(answer.data());
    if (directory_completion_ != 0) return {};
    return answer.substr(completion_size);
}

std::optional<DirectoryServer::Place> DirectoryServer::resolve(const TreeName& name, ResolveFlags flags) {
    enum Kind : uint32_t { is_here = 1, is_elsewhere = 2, is_at_several = 6 };
    constexpr uint32_t scope = 0, one_protocol = 1;
    const auto answer = askDirectory(resolve_name, DirectoryWriter()
                                                       .number(flags)
                                                       .number(scope)
                                                       .name(name)
                                                       .number(one_protocol)
                                                       .number(ipx_address)
                                                       .number(one_protocol)
                                                       .number(ipx_address));
    if (!answer) return {};
    DirectoryReader reader{*answer};
    const uint32_t kind = reader.number();
    if (kind == is_here) return Place{.number = reader.number()};
    if (kind != is_elsewhere && kind != is_at_several) return {};
    reader.number(); // flags
    Place place{.number = reader.number()};
    for (uint32_t servers = reader.number(); servers > 0 && !reader.isAtEnd(); --servers) {
        const uint32_t addresses = kind == is_at_several ? reader.number() : 1;
        for (uint32_t i = 0; i < addresses && !reader.isAtEnd(); ++i) {
            const auto address = reader.address();
            if (!address) continue;
            place.elsewhere = address;
            return place;
        }
    }
    return {};
}

DirectoryServer::Attribute DirectoryServer::attribute(uint32_t entry, std::string_view name) {
    constexpr uint32_t from_the_first = 0xFFFFFFFF, names_and_values = 1, not_all = 0, one = 1;
    const auto answer = askDirectory(read_attribute, DirectoryWriter()
                                                         .number(from_the_first)
                                                         .number(entry)
                                                         .number(names_and_values)
                                                         .number(not_all)
                                                         .number(one)
                                                         .name(TreeName(name.begin(), name.end())));
    if (!answer) return {};
    DirectoryReader reader{*answer};
    reader.number(); // where to go on
    reader.number(); // names and values
    if (reader.number() == 0) return {};
    Attribute attribute{.syntax = reader.number()};
    reader.name();
    for (uint32_t values = reader.number(); values > 0 && !reader.isAtEnd(); --values)
        attribute.values.emplace_back(reader.field());
    return attribute;
}

std::optional<DirectoryServer::Entry> DirectoryServer::entry(uint32_t number) {
    const auto answer = askDirectory(read_entry, DirectoryWriter().number(number));
    if (!answer) return {};
    DirectoryReader reader{*answer};
    reader.number(); // flags
    reader.number(); // subordinates
    reader.number(); // time
    Entry entry{.kind = reader.name()};
    entry.name = reader.name();
    return entry;
}

std::string DirectoryServer::nameOf(uint32_t object) {
    const auto found = entry(objectOf(object));
    return found ? textOf(found->name) : "";
}

bool DirectoryServer::license() {
    constexpr int licensed = 1;
    if (licence_users_ == 0 &&
        (!ask(bindery, change_connection_state, RequestBytes().byte(licensed)) || completion() != 0))
        return false;
    ++licence_users_;
    return true;
}

void DirectoryServer::unlicense() {
    constexpr int not_licensed = 0;
    if (licence_users_ > 0 && --licence_users_ == 0)
        ask(bindery, change_connection_state, RequestBytes().byte(not_licensed));
}

} // namespace vireo
