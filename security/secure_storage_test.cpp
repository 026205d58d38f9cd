#include "security/secure_storage.h"

#include "datastore/test_store.h"
#include "datastore/tm.h"
#include "platform/bytes.h"
#include "platform/checksum.h"
#include "platform/errors.h"
#include "security/certificates.h"
#include "security/secure_area.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

std::string bytes(std::string_view hex) {
    std::string result;
    for (size_t i = 0; i < hex.size(); i += 2)
        result += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
    return result;
}

// Made for these tests; they protect nothing.
const std::string certificate =
    bytes("3082017330820119a00302010202145424a9bf3a4375287d27d8597e76e0f0dd84c4c9300a06082a8648ce3d040302300e31"
          "0c300a06035504030c036f6e653020170d3236313232333035333131325a180f32313236313132393035333131325a300e31"
          "0c300a06035504030c036f6e653059301306072a8648ce3d020106082a8648ce3d0301070342000494183bb90cd5035121d8"
          "d733af0bc00bcf05a5ead5274944363f7e50366e5e63516b2807a842d54397d5e668dd76571af83da508b14ed5231b0df8e4"
          "6f825f09a3533051301d0603551d0e0416041417486a6a304a67d4d68ee0c15d9abd591839b271301f0603551d2304183016"
          "801417486a6a304a67d4d68ee0c15d9abd591839b271300f0603551d130101ff040530030101ff300a06082a8648ce3d0403"
          "020348003045022100b28404b2a718008c6624362b4c043bbfbf5516f09da7045696a37f87e8b1143502207312fa7e97fe91"
          "658ebe16432f546262ae9136dbe72d02f3b67dfd8f0a6b8400");
const std::string private_key =
    bytes("307702010104208583eb113decdb9d2610e248ffe6b8a6b4b70b7d234ef89557df2c7dc74d6cbda00a06082a8648ce3d0301"
          "07a1440342000494183bb90cd5035121d8d733af0bc00bcf05a5ead5274944363f7e50366e5e63516b2807a842d54397d5e6"
          "68dd76571af83da508b14ed5231b0df8e46f825f09");
const std::string other_certificate =
    bytes("3082017430820119a003020102021434edcd2abed6ec039981f88ca8ead54981874eeb300a06082a8648ce3d040302300e31"
          "0c300a06035504030c0374776f3020170d3236313232333035333131325a180f32313236313132393035333131325a300e31"
          "0c300a06035504030c0374776f3059301306072a8648ce3d020106082a8648ce3d0301070342000451d83719984cac79a3fe"
          "7f05d6b23ddca194b221affdf7b549979c94fb753afb9ccd18f0a425a56b30c2e4bc32ee38f2fbb2418841ed02fe07fbf9ce"
          "c2cac66aa3533051301d0603551d0e0416041492f0310c47e5231abcfaabc348b121821f722bd6301f0603551d2304183016"
          "801492f0310c47e5231abcfaabc348b121821f722bd6300f0603551d130101ff040530030101ff300a06082a8648ce3d0403"
          "020349003046022100d5d1bc00c06e6d7346ae9e294ec0771276db1a4dd713eb644824daaf95378096022100dda0847d04b3"
          "79a497a1095cfcbe60e6502b4f2b65c3496871dbbc4a382f5679");

constexpr Key setting = 0x88770001;

class SecureStorage : public testing::Test {
protected:
    SecureStorage() { restart(); }

    void restart() {
        start.reset();
        start = std::make_unique<TestStart>(flash);
        result = createSecStorage();
        dmKeepUint32(setting, 0);
        dmKeepUniCode(key_replaced_ca_fingerprint, "", 1, 41);
    }
    int set(Key key, const std::string& value) {
        return dmSetUniCode(key, value.data(), static_cast<int>(value.size()));
    }
    std::string get(Key key) {
        std::string value(largest_secure_item, 0);
        value.resize(std::max(dmGetUniCode(key, value.data(), largest_secure_item), 0));
        return value;
    }

    TestFlash flash;
    std::unique_ptr<TestStart> start;
    int result = 0;
};

} // namespace

TEST_F(SecureStorage, KeepsItemsEncryptedOverARestart) {
    EXPECT_EQ(result, 0);
    EXPECT_EQ(getSecStoreLenLeft(SecureItem::trusted_ca), secure_storage_size - 150 + 1);
    EXPECT_EQ(get(key_device_private_key), std::string(1, 0));
    EXPECT_GE(set(key_device_private_key, private_key), 0);
    EXPECT_GE(set(key_device_certificate, certificate), 0);
    EXPECT_GE(dmSetUint32(setting, 7), 0);
    const std::string sector(flash.secure_storage.begin(), flash.secure_storage.end());
    EXPECT_EQ(sector.find(private_key.substr(10, 16)), sector.npos);
    restart();
    EXPECT_EQ(get(key_device_private_key), private_key);
    EXPECT_EQ(get(key_device_certificate), certificate);
    EXPECT_EQ(get(key_trusted_ca), std::string(1, 0));
    EXPECT_EQ(dmGetUint32D(setting, 0), 7u);
    const auto before = flash.secure_storage;
    restart();
    EXPECT_EQ(flash.secure_storage, before) << "nothing changed, nothing is written";
    EXPECT_GE(set(key_device_certificate, std::string(1, 0)), 0);
    EXPECT_EQ(getSecStoreLenLeft(SecureItem::trusted_ca),
              secure_storage_size - 150 + 2 - static_cast<int>(private_key.size()));
}

TEST_F(SecureStorage, RefusesWhatIsNoKeyOrCertificate) {
    EXPECT_EQ(set(key_trusted_ca, "certificate"), -1);
    EXPECT_EQ(errno, error_dm_value);
    EXPECT_EQ(set(key_trusted_ca, certificate.substr(0, 200)), -1);
    EXPECT_EQ(set(key_trusted_ca, certificate + "x"), -1);
    EXPECT_EQ(set(key_new_private_key, certificate), -1);
    EXPECT_GE(set(key_device_private_key, private_key), 0);
    EXPECT_EQ(set(key_device_certificate, other_certificate), -1) << "it belongs to another key";
    EXPECT_GE(set(key_device_certificate, certificate), 0);

    TransactionManagerInit();
    ConfigSession session(source_internal | session_read_write);
    EXPECT_NE(session.set(key_trusted_ca, "certificate", 11, 0), 0);
    EXPECT_EQ(
        session.set(key_trusted_ca, other_certificate.data(), static_cast<int>(other_certificate.size()), 0),
        0);
    EXPECT_EQ(session.commit(), 0);
    EXPECT_EQ(get(key_trusted_ca), other_certificate);
}

TEST_F(SecureStorage, RemembersTheCaThatWasReplaced) {
    EXPECT_GE(set(key_trusted_ca, certificate), 0);
    EXPECT_EQ(get(key_replaced_ca_fingerprint).size(), 1u);
    EXPECT_GE(set(key_trusted_ca, other_certificate), 0);
    EXPECT_EQ(get(key_replaced_ca_fingerprint).c_str(), sha1FingerPrint(certificate));
}

TEST_F(SecureStorage, AValueThatIsNotStoredIsNotShown) {
    const std::string large(60000, 'x');
    EXPECT_EQ(setSecStoreDataObject(SecureItem::new_certificate, large), 0);
    EXPECT_EQ(setSecStoreDataObject(SecureItem::trusted_ca, large), -1);
    EXPECT_EQ(errno, error_dm_length);
    struct BrokenFlash final : VxwDevice { // hides the good one
        BrokenFlash() : VxwDevice("/sfs") {}
        VxwDeviceContext* open(const char*, int, int) override { return nullptr; }
        int close(VxwDeviceContext*) override { return 0; }
    };
    {
        const BrokenFlash broken;
        EXPECT_EQ(setSecStoreDataObject(SecureItem::trusted_ca, "small"), -1);
        EXPECT_EQ(errno, error_io);
    }
    std::string value;
    EXPECT_EQ(getSecStoreDataObject(SecureItem::trusted_ca, &value), 0);
    EXPECT_EQ(getSecStoreDataObject(SecureItem::new_certificate, &value), 60000);
}

// Settings are encrypted with a key from the same sector: they survive what is lost of the certificates.
TEST_F(SecureStorage, ADamagedSectorCostsItsItemsOnly) {
    EXPECT_GE(set(key_trusted_ca, certificate), 0);
    EXPECT_GE(dmSetUint32(setting, 7), 0);
    start.reset(); // saves
    flash.secure_storage[40000] ^= 1;
    restart();
    EXPECT_EQ(result, 0);
    EXPECT_EQ(get(key_trusted_ca), std::string(1, 0));
    EXPECT_EQ(dmGetUint32D(setting, 0), 7u);
    EXPECT_GE(set(key_trusted_ca, certificate), 0);
    restart();
    EXPECT_EQ(get(key_trusted_ca), certificate);
    EXPECT_EQ(dmGetUint32D(setting, 0), 7u);
}

TEST_F(SecureStorage, TheOldFormIsConvertedAndSettingsWithIt) {
    start.reset();
    std::string old(secure_storage_size, 0);
    std::memcpy(old.data(), secure_storage_old_tag, sizeof secure_storage_old_tag);
    size_t place = secure_storage_seed;
    for (uint32_t tag = 1; tag <= 6; ++tag) {
        const std::string item = tag == 5 ? certificate : std::string(1, 0);
        storeLittle32(&old[place], tag % 6);
        storeLittle32(&old[place + 4], tag == 6 ? secure_storage_size - place - 8 : item.size());
        place += 8;
        if (tag < 6) place = item.copy(&old[place], item.size()) + place;
    }
    BlockChecksum check;
    crcbuf(&old[secure_storage_seed], old.size() - secure_storage_seed, &check);
    storeLittle32(&old[secure_storage_check], check.value);
    flash.secure_storage.assign(old.begin(), old.end());

    restart();
    EXPECT_EQ(get(key_trusted_ca), certificate);
    dmSetUint32(setting, 9);
    restart();
    EXPECT_EQ(get(key_trusted_ca), certificate);
    EXPECT_EQ(dmGetUint32D(setting, 0), 9u);
}

} // namespace vireo
