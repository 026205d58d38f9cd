#include "firmware/signature_tls.h"

#include "firmware/certificate.h"
#include "firmware/file_format.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

namespace vireo {

namespace {

template<auto free_it>
struct Free {
    void operator()(auto* object) const { free_it(object); }
};
using Bio = std::unique_ptr<BIO, Free<BIO_free>>;
using Certificate = std::unique_ptr<X509, Free<X509_free>>;
using PublicKey = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, Free<EVP_MD_CTX_free>>;

std::string libraryError() {
    char text[256];
    ERR_error_string_n(ERR_get_error(), text, sizeof text);
    return text;
}

// Null with the reason.
PublicKey publicKey(std::string* problem) {
    const Bio text(BIO_new_mem_buf(digitalcert.data(), static_cast<int>(digitalcert.size())));
    const Certificate certificate(text ? PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr) : nullptr);
    PublicKey key(certificate ? X509_get_pubkey(certificate.get()) : nullptr);
    if (!key)
        *problem = (!text          ? "could not create cert bio: "
                    : !certificate ? "could not load cert: "
                                   : "pKey is NULL: ") +
                   libraryError();
    return key;
}

} // namespace

struct ImageDigest::Context {
    DigestContext digest{EVP_MD_CTX_new()};
};

ImageDigest::ImageDigest() : context_(std::make_unique<Context>()) {}
ImageDigest::~ImageDigest() = default;

void ImageDigest::begin() {
    EVP_VerifyInit(context_->digest.get(), EVP_sha256());
}

void ImageDigest::add(const void* data, size_t length) {
    EVP_VerifyUpdate(context_->digest.get(), data, length);
}

bool ImageDigest::isSignedWith(std::string_view signature, std::string* problem) const {
    const PublicKey key = publicKey(problem);
    if (!key || signature.empty()) return false;
    const int result =
        EVP_VerifyFinal(context_->digest.get(), reinterpret_cast<const unsigned char*>(signature.data()),
                        static_cast<unsigned>(signature.size()), key.get());
    ERR_clear_error();
    return result == 1;
}

std::string decodeBase64Data(std::string_view text) {
    const size_t end =
        text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=\r\n");
    std::string packed;
    for (const char character : text.substr(0, end))
        if (character != '\r' && character != '\n') packed += character;
    const size_t padding = packed.size() - std::min(packed.size(), packed.find_last_not_of('=') + 1);
    std::string bytes(packed.size() / 4 * 3, 0);
    const int length =
        EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                        reinterpret_cast<const unsigned char*>(packed.data()), static_cast<int>(packed.size()));
    if (length < 0 || padding > 2) return "";
    bytes.resize(static_cast<size_t>(length) - padding);
    return bytes;
}

} // namespace vireo
