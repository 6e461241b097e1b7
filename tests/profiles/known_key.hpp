#pragma once
#include "identity/identity.hpp"

// A key and what follows from it, worked out with other tools than ours.
namespace orvane_yorn::tests::known {

inline const std::string key =
    "MGwDAgeAAgEgAiBvajk+H3yIr5vWDDEv0lzgS/68WdS1d+aVi2qaKM0V1AIfRLWx6iMudIqfaZE22flWR1qAPCN1YMzvuEwQ+ppx"
    "cwIga4ayc/80/OGda4BO/1o/V0etpOqiLx1JwB5S3beHW0s=";
inline const std::string unique_id = "6bdU3q4zz9Q3uopqi7K0GybX5Ck=";
// Its byte 72 is zero, which ends the hashed range.
inline const std::string obfuscated =
    "2XED+hodclo8BU7Mh3TsApjGJ8J9VUh5SwEXZid1cENVW05QYB0BWjRWNVRRT1RnCgdAU3t/AzBUdH0HYHRnSgZYfUVQLEhWAD50"
    "VlMHDTJjAUZ0NHZ9U24pT0FEJkRhTkBGS2N3SWdhNGF5Yy84MC9PR2RhNEJPLzFvL1YwZXRwT3FpTHgxSndCNVMzYmVIVzBzPQ==";
inline const std::string behind_running_sum =
    "MF2dnaItLC4LSW8AtnZBoKDRXQToGS8QrmN6MCNjJgsZFhwq/JX0z+fqOunxqZpOUVaUg7RqHm5LYocp+GX+w3sOkp8zd4vfJUMK"
    "nF19FGnILiDrKh5CFH8xgCXhCjlS3BdExOq8v+GpsN1sN6Q=";

// The first offsets that reach these levels.
inline constexpr identity::FoundOffset level_8{35, 9}, level_12{7928, 12}, level_16{28135, 17};

} // namespace orvane_yorn::tests::known
