#pragma once

// Who can take the body of a request: a hooked file, or a form in one of its two encodings.

#include "kits/http/context.h"
#include "kits/http/multipart.h"

namespace http {

inline constexpr std::string_view urlencoded_type = "application/x-www-form-urlencoded";
inline constexpr size_t form_limit = 65536; // bytes of fields in a form's body; uploaded files do not count

// A transfer into the callbacks of a file system.
class Upload {
public:
    explicit Upload(EwsContext& context) : context(context) {}
    void start(const FileSystem& callbacks, intptr_t handle);
    size_t write(std::string_view data);
    void close(int aborting);
    bool isOpen() const { return handle != 0; }

private:
    EwsContext& context;
    FileSystem callbacks;
    intptr_t handle = 0;
};

class FileBody : public BodySink {
public:
    explicit FileBody(EwsContext& context) : context(context), upload(context) {}
    bool open() override;
    size_t take(std::string_view data) override { return upload.write(data); }
    bool close() override;
    void abandon() override { upload.close(1); }

private:
    EwsContext& context;
    Upload upload;
};

class UrlencodedBody : public BodySink {
public:
    UrlencodedBody(EwsContext& context, FormRecord& record) : context(context), record(record) {}
    bool open() override;
    size_t take(std::string_view data) override;
    bool close() override;

private:
    EwsContext& context;
    FormRecord& record;
    std::string text;
};

class MultipartBody : public BodySink, MultipartReader::Receiver {
public:
    MultipartBody(EwsContext& context, FormRecord& record, std::string_view boundary)
        : context(context), record(record), reader(boundary), upload(context) {}
    size_t take(std::string_view data) override;
    bool close() override;
    void abandon() override { upload.close(1); }

private:
    bool partBegins(const FormPart& part) override;
    size_t partData(std::string_view data) override;
    bool partEnds() override;

    EwsContext& context;
    FormRecord& record;
    MultipartReader reader;
    Upload upload;
    FormPart part;
    std::string value;
    size_t field_bytes = 0;
};

} // namespace http
