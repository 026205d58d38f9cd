#include "datastore/flash/flash_files.h"

#include "platform/errors.h"
#include "platform/io.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace vireo {

namespace {

constexpr std::string_view device_name = "/sfs";
constexpr std::string_view separators = "/\\";
constexpr int first_file_inode = 3, last_file_inode = 24; // the others stand for the root and the fixed images
constexpr int attribute_read_only = 1;
constexpr int access_bits_of_read_only = 0x6D;
constexpr uint32_t report_no_root = 0x17010235, report_damaged_sector = 0x17010236, report_blank = 0x17010237,
                   report_too_large = 0x1701069B, report_many_files = 0x1702005A;

bool hasDevice(std::string_view path) { // and not just a name that begins like it
    return path.starts_with(device_name) &&
           (path.size() == device_name.size() || separators.find(path[device_name.size()]) != separators.npos);
}

std::string_view withoutDevice(std::string_view path) {
    if (hasDevice(path)) path.remove_prefix(device_name.size());
    return path;
}

bool isDirectory(const FlashRecord* record) {
    return record->type == flash_directory;
}
bool isReadOnly(const FlashRecord* record) {
    return record->attribute == attribute_read_only;
}

} // namespace

// -------------------------------------------------------------------------------------------------------- mounting

bool FlashFiles::format() {
    if (!open_.empty()) return fail(error_busy, false);
    for (Children& children : children_)
        children.clear();
    return log_.format() && log_.put(root, {.type = flash_directory, .name = "/"}, {});
}

void FlashFiles::mount(bool format_first, bool in_use) {
    if (!format_first && log_.hasDamagedSector())
        report_(report_damaged_sector,
                "a part of the flash is damaged: stored files are lost, or older than they were");
    else if (!format_first && in_use && !log_.formatted())
        report_(report_blank, "the flash is blank: all settings are lost, and start from their defaults");
    if (format_first || !log_.formatted()) {
        format();
        return;
    }
    log_.load();
    const FlashRecord* top = log_.find(root);
    if (!top || top->name != "/" || !isDirectory(top)) {
        report_(report_no_root, "the root directory is lost, and the stored files with it");
        format();
        return;
    }
    mend();
}

// Reads the directories, and drops what a power cut left half done: children that do not exist, and files that no
// directory lists.
void FlashFiles::mend() {
    bool listed[flash_inodes] = {true};
    for (int inode = 0; inode < flash_inodes; ++inode) {
        const FlashRecord* record = log_.find(inode);
        if (!record || !isDirectory(record)) continue;
        Children children(static_cast<size_t>(record->size) / 2);
        if (!log_.read(inode, 0, children.data(), static_cast<int>(children.size() * 2))) children.clear();
        children_[inode] = children;
        std::erase_if(children,
                      [&](uint16_t child) { return !log_.find(child) || child == root || listed[child]; });
        for (uint16_t child : children)
            listed[child] = true;
        if (children != children_[inode]) storeChildren(inode, children);
    }
    for (int inode = first_file_inode; inode <= last_file_inode; ++inode)
        if (log_.find(inode) && !listed[inode]) log_.drop(inode);
}

// ----------------------------------------------------------------------------------------------------------- paths

int FlashFiles::findChild(int directory, std::string_view name) const {
    for (uint16_t child : children_[directory])
        if (log_.find(child) && log_.find(child)->name == name) return child;
    return -1;
}

FlashFiles::Location FlashFiles::locate(std::string_view path) const {
    Location location{.inode = root, .name = "/"};
    while (true) {
        path.remove_prefix(std::min(path.find_first_not_of(separators), path.size()));
        if (path.empty()) return location;
        if (location.inode < 0 || !isDirectory(log_.find(location.inode))) return {};
        const std::string_view name = path.substr(0, path.find_first_of(separators));
        location = {location.inode, findChild(location.inode, name), std::string(name)};
        path.remove_prefix(name.size());
    }
}

// ------------------------------------------------------------------------------------------------ opening and closing

bool FlashFiles::isOpen(int inode) const {
    return std::any_of(open_.begin(), open_.end(), [&](const FlashFile* file) { return file->inode == inode; });
}

int FlashFiles::freeInode() const {
    for (int inode = first_file_inode; inode <= last_file_inode; ++inode)
        if (!log_.find(inode)) return inode;
    return -1;
}

bool FlashFiles::storeChildren(int directory, Children children) {
    FlashRecord record = *log_.find(directory);
    record.size = static_cast<int32_t>(children.size() * 2);
    const auto* bytes = reinterpret_cast<const uint8_t*>(children.data());
    if (!log_.put(directory, record, {bytes, children.size() * 2})) return false;
    children_[directory] = std::move(children);
    return true;
}

int FlashFiles::create(const Location& location, bool directory) {
    const int inode = freeInode();
    if (inode < 0) {
        report_(report_many_files, "there are as many files as the flash can name");
        return fail(error_too_many_files);
    }
    if (location.name.size() > flash_longest_name) return fail(error_name_too_long);
    if (isReadOnly(log_.find(location.parent))) return fail(error_access);

    Children siblings = children_[location.parent];
    siblings.push_back(static_cast<uint16_t>(inode));
    if (!storeChildren(location.parent, siblings)) return -1;
    const FlashRecord record{.type = static_cast<uint16_t>(directory ? flash_directory : 0),
                             .name = location.name};
    if (log_.put(inode, record, {})) {
        children_[inode].clear();
        return inode;
    }
    const int error = errno;
    siblings.pop_back();
    storeChildren(location.parent, siblings);
    return fail(error);
}

FlashFile* FlashFiles::open(std::string_view path, int flags, int mode) {
    const Location location = locate(path);
    const int access = flags & ~(open_create | open_truncate) & 3;
    const bool wants_to_write = access != open_read_only;
    int inode = location.inode;
    if (inode < 0) {
        if (!(flags & open_create)) return fail<FlashFile*>(error_no_entry, nullptr);
        if (location.parent < 0) return fail<FlashFile*>(error_invalid, nullptr);
        const bool directory = mode & flash_directory;
        if (directory && wants_to_write) return fail<FlashFile*>(error_flash_write_refused, nullptr);
        inode = create(location, directory);
        if (inode < 0) return nullptr;
    }
    const FlashRecord* record = log_.find(inode);
    const bool truncates = flags & open_truncate && mode == 0 && record->size > 0;
    if ((wants_to_write || truncates) && (isDirectory(record) || isReadOnly(record)))
        return fail<FlashFile*>(error_flash_write_refused, nullptr);
    if (wants_to_write)
        for (const FlashFile* other : open_)
            if (other->inode == inode && other->mode != open_read_only)
                return fail<FlashFile*>(error_busy, nullptr);
    if (truncates) {
        FlashRecord emptied = *record;
        emptied.size = 0;
        if (!log_.put(inode, emptied, {})) return nullptr;
    }
    return open_.emplace_back(new FlashFile{.inode = inode, .mode = access});
}

int FlashFiles::close(FlashFile* file) {
    std::erase(open_, file);
    delete file;
    return 0;
}

// ------------------------------------------------------------------------------------------------ reading and writing

int FlashFiles::read(FlashFile& file, void* buffer, int count) {
    if (file.mode == open_write_only) return fail(error_access);
    count = std::min(count, size(file) - file.position);
    if (count <= 0) return 0;
    if (!log_.read(file.inode, file.position, buffer, count)) return -1;
    file.position += count;
    return count;
}

int FlashFiles::write(FlashFile& file, const void* buffer, int count) {
    if (file.mode == open_read_only) return fail(error_access);
    if (count <= 0) return 0;
    FlashRecord record = *log_.find(file.inode);
    if (count > log_.largestRecord() - file.position) {
        report_(report_too_large, ("\"" + record.name + "\" would not fit in a flash sector").c_str());
        return fail(error_no_space);
    }
    std::vector<uint8_t> data(static_cast<size_t>(std::max(record.size, file.position + count)));
    if (!log_.read(file.inode, 0, data.data(), record.size)) return -1;
    std::memcpy(&data[static_cast<size_t>(file.position)], buffer, static_cast<size_t>(count));
    record.size = static_cast<int32_t>(data.size());
    if (!log_.put(file.inode, record, data)) return -1;
    file.position += count;
    return count;
}

bool FlashFiles::rewrite(int inode, const FlashRecord& record) {
    std::vector<uint8_t> data(static_cast<size_t>(record.size));
    return log_.read(inode, 0, data.data(), record.size) && log_.put(inode, record, data);
}

int FlashFiles::seek(FlashFile& file, int position) {
    if (position < 0 || position > size(file)) return fail(error_invalid);
    file.position = position;
    return 0;
}

int FlashFiles::truncate(FlashFile& file, int new_size) {
    FlashRecord record = *log_.find(file.inode);
    if (isDirectory(&record) || new_size < 0 || new_size > record.size) return fail(error_invalid);
    record.size = new_size;
    if (!rewrite(file.inode, record)) return -1;
    for (FlashFile* other : open_)
        if (other->inode == file.inode) other->position = std::min(other->position, new_size);
    return 0;
}

// -------------------------------------------------------------------------------------------------- names and removal

int FlashFiles::removeInode(int parent, int inode) {
    if (isOpen(inode)) return fail(error_busy);
    if (isReadOnly(log_.find(parent))) return fail(error_access);
    if (!children_[inode].empty()) return fail(error_not_empty);
    Children siblings = children_[parent];
    std::erase(siblings, inode);
    return storeChildren(parent, siblings) && log_.drop(inode) ? 0 : -1;
}

int FlashFiles::remove(std::string_view path) {
    path = withoutDevice(path);
    if (path == "/" || path == "\\") return fail(error_flash_root);
    if (path == "/*" || path == "\\*") return format() ? 0 : -1;
    const Location location = locate(path);
    if (location.inode < 0) return fail(error_no_entry);
    if (location.inode == root) return fail(error_flash_root);
    return removeInode(location.parent, location.inode);
}

int FlashFiles::makeDirectory(std::string_view path) {
    FlashFile* directory = open(withoutDevice(path), open_create, flash_directory);
    return directory ? close(directory) : -1;
}

int FlashFiles::rename(FlashFile& file, std::string_view path) {
    FlashRecord record = *log_.find(file.inode);
    if (!hasDevice(path)) return fail(error_invalid);
    const Location target = locate(withoutDevice(path));
    if (target.name.size() > flash_longest_name) return fail(error_name_too_long);
    if (target.parent < 0 || target.name == record.name || file.inode == root) return fail(error_invalid);
    if (target.inode >= 0 && removeInode(target.parent, target.inode) < 0) return -1;
    record.name = target.name;
    return rewrite(file.inode, record) ? 0 : -1;
}

int FlashFiles::setAttribute(FlashFile& file, int attribute) {
    if (attribute != 0 && attribute != attribute_read_only) return fail(error_invalid);
    FlashRecord record = *log_.find(file.inode);
    record.attribute = static_cast<uint16_t>(attribute);
    return rewrite(file.inode, record) ? 0 : -1;
}

const char* FlashFiles::nextChild(FlashFile& directory) {
    if (!isDirectory(log_.find(directory.inode))) return fail<const char*>(error_not_directory, nullptr);
    const Children& children = children_[directory.inode];
    if (directory.next_child >= children.size()) return nullptr;
    return log_.find(children[directory.next_child++])->name.c_str();
}

int FlashFiles::status(const FlashFile& file, SfsStat* status) const {
    const FlashRecord* record = log_.find(file.inode);
    status->inode = file.inode;
    status->size = record->size;
    status->mode = isDirectory(record) ? flash_directory : flash_regular_file;
    if (isReadOnly(record)) status->mode |= access_bits_of_read_only;
    return 0;
}

} // namespace vireo
