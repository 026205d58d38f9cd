#pragma once

// The file that holds private keys and certificates, and the seed of the key that stored data is encrypted with. It fills
// its flash sector, and is always written whole.

#include <cstdint>

namespace vireo {

inline constexpr char secure_storage_path[] = "/sfs/security/storage";
inline constexpr int secure_storage_size = 65536;

// Where things are: tag, check word, seed in plain, then the encrypted records.
inline constexpr char secure_storage_tag[] = "SECSTORE_1.1";
inline constexpr char secure_storage_old_tag[] = "SECSTORE_1.0"; // records in plain, no seed
inline constexpr int secure_storage_check = 13, secure_storage_seed = 17, secure_storage_records = 81;

} // namespace vireo
