#pragma once
#include "base/result.hpp"

// What went wrong on the server, told by its number or, from an older server, by its words. What the data connection
// reports begins with "file transfer" and is none of the first two, whatever numbers stand in it.
namespace orvane_yorn::features::files {

bool is_of_data_connection(const Error& error);
bool is_file_not_found(const Error& error);
bool is_flood_ban(const Error& error);
// Another try may succeed.
bool is_retryable(const Error& error);

} // namespace orvane_yorn::features::files
