#include "tools/mkfirmware/firmware_writer.h"

#include "platform/checksum.h"

#include <cstring>
#include <memory>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <stdexcept>

namespace vireo::firmware_file {

namespace {

std::string filledUp(std::string bytes) {
    bytes.resize(blocksOf(bytes.size()) * block_size);
    return bytes;
}

std::string signatureOf(std::string_view bytes, const std::string& private_key) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(
        BIO_new_mem_buf(private_key.data(), static_cast<int>(private_key.size())), BIO_free);
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        PEM_read_bio_PrivateKey(text.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    unsigned char signature[4 * largest_signature];
    unsigned length = 0;
    if (!key || EVP_PKEY_get_size(key.get()) > static_cast<int>(largest_signature) ||
        !EVP_SignInit(context.get(), EVP_sha256()) ||
        !EVP_SignUpdate(context.get(), bytes.data(), bytes.size()) ||
        !EVP_SignFinal(context.get(), signature, &length, key.get()))
        throw std::runtime_error("this key cannot sign: it must be an RSA key of at most 2048 bits");
    std::string block(2 * largest_signature, 0);
    block.resize(static_cast<size_t>(
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(block.data()), signature, static_cast<int>(length))));
    return signature_mark + block;
}

// The checksum covers the header that names it. So four bytes behind the data bring it to a value that is known before: whatever
// came earlier has left the sum by then.
std::string endOf(BlockChecksum* sum) {
    std::string end;
    for (const uint8_t table_index : {1, 2, 3, 4}) {
        end += static_cast<char>(table_index ^ sum->value >> 24);
        crcbuf(&end.back(), 1, sum);
    }
    return end;
}

} // namespace

std::string fileHeader(const FileFacts& facts) {
    std::string block(block_size, 0);
    const auto put = [&](size_t at, std::string_view text) { text.copy(&block[at], text.size()); };
    put(0, mark);
    put(products_at, std::string_view(facts.products).substr(0, products_length));
    put(second_mark_at, second_mark);
    put(date_at, std::string_view(facts.date).substr(0, date_length));
    return block;
}

std::string image(ImageType type, const FileFacts& facts, std::string_view data, const std::string& private_key,
                  uint32_t flags) {
    BlockChecksum known, sum;
    endOf(&known);
    const auto length = static_cast<uint32_t>(block_size + data.size() + 4);
    const fl_pheader header{.type = type,
                            .hardware = facts.hardware,
                            .length = length,
                            .flags = flags,
                            .marker = marker,
                            .checksum = known.value,
                            .checksum_length = length};
    std::string bytes(block_size, 0);
    std::memcpy(bytes.data(), &header, sizeof header);
    bytes += data;
    crcbuf(bytes.data(), bytes.size(), &sum);
    bytes += endOf(&sum);
    bytes = filledUp(std::move(bytes));
    return private_key.empty() ? bytes : bytes + filledUp(signatureOf(bytes, private_key));
}

} // namespace vireo::firmware_file
