#include "kits/http/body_sinks.h"

#include "kits/http/form_record.h"
#include "kits/http/kit.h"

#include <algorithm>
#include <cassert>
#include <utility>

namespace http {

// ----------------------------------------------------------------------------------------------------- upload

void Upload::start(const FileSystem& system, intptr_t file) {
    assert(handle == 0);
    callbacks = system;
    handle = file;
}

size_t Upload::write(std::string_view data) {
    if (!callbacks.write) return data.size();
    auto length = static_cast<uint32_t>(std::min<size_t>(data.size(), UINT32_MAX));
    int taken = context.callBack([&] {
        return callbacks.write(&context, handle, reinterpret_cast<const uint8_t*>(data.data()), length);
    });
    if (taken >= 0) return std::min<size_t>(static_cast<size_t>(taken), length);
    if (!context.answered()) context.fail(500);
    return 0;
}

void Upload::close(int aborting) {
    intptr_t file = std::exchange(handle, 0); // whatever the callback does, it is called once
    if (file && callbacks.close) callbacks.close(&context, file, aborting);
}

// ------------------------------------------------------------------------------------------------------- file

bool FileBody::open() {
    if (upload.isOpen()) return true;
    const FileSystem callbacks = context.file.callbacks;
    if (!callbacks.put) return upload.start({}, 1), true; // nobody wants the body
    FileParameters parameters = context.file.parameters();
    intptr_t handle = context.callBack([&] { return callbacks.put(&context, &parameters); });
    if (handle)
        upload.start(callbacks, handle);
    else if (!context.diverted())
        context.fail(500);
    return !context.diverted();
}

bool FileBody::close() {
    upload.close(0);
    return true;
}

// ------------------------------------------------------------------------------------------------- urlencoded

bool UrlencodedBody::open() {
    if (context.body.ahead() + text.size() <= form_limit) return true;
    context.fail(413);
    return false;
}

size_t UrlencodedBody::take(std::string_view data) {
    text += data;
    if (text.size() > form_limit) context.fail(413);
    return data.size();
}

bool UrlencodedBody::close() {
    forEachField(text, [&](std::string_view name, std::string value) {
        record.post(name, context.keep(std::move(value)));
    });
    return true;
}

// -------------------------------------------------------------------------------------------------- multipart

size_t MultipartBody::take(std::string_view data) {
    size_t taken = reader.take(data, *this);
    if (reader.malformed() && !context.answered()) context.fail(400);
    return taken;
}

bool MultipartBody::close() {
    reader.flush(*this);
    if (context.diverted()) return false;
    if (!reader.complete()) context.fail(400);
    return reader.complete();
}

bool MultipartBody::partBegins(const FormPart& begun) {
    part = begun;
    value.clear();
    field_bytes += part.name.size();
    if (!part.is_file || !record.hasFile(part.name) || !kit().hooks.ewaFilePost) return true;

    std::string page = context.path.substr(0, context.path.rfind('/')); // of "/page.htm/config"
    int file_system = 0;
    intptr_t handle = kit().hooks.ewaFilePost(
        &context, {page.c_str(), part.name.c_str(), part.file_name.c_str(), part.type.c_str()}, &file_system);
    auto system = kit().file_systems.find(file_system);
    if (handle && system != kit().file_systems.end()) {
        upload.start(system->second, handle);
        record.postFile(part.name, context.keep(part.file_name), handle);
    }
    return !context.dropped;
}

size_t MultipartBody::partData(std::string_view data) {
    if (context.diverted()) return 0;
    if (upload.isOpen()) return upload.write(data);
    if (part.is_file) return data.size(); // nobody wants it
    field_bytes += data.size();
    if (field_bytes > form_limit) {
        context.fail(413);
        return 0;
    }
    value += data;
    return data.size();
}

bool MultipartBody::partEnds() {
    if (context.diverted()) return false;
    if (part.is_file)
        upload.close(0);
    else
        record.post(part.name, context.keep(std::move(value)));
    return true;
}

} // namespace http
