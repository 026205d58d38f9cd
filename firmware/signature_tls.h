#pragma once

// What makes an image the maker's: the signature of its digest, checked with the certificate that is part of this program.

#include <memory>
#include <string>
#include <string_view>

namespace vireo {

class ImageDigest {
public:
    ImageDigest();
    ~ImageDigest();

    void begin();
    void add(const void* data, size_t length);

    // Of everything since `begin`. When it cannot be checked at all, `problem` says why; it stays empty for a signature that is
    // simply another one.
    bool isSignedWith(std::string_view signature, std::string* problem) const;

private:
    struct Context;
    std::unique_ptr<Context> context_;
};

std::string decodeBase64Data(std::string_view text); // up to the first that does not belong; "" for nonsense

} // namespace vireo
