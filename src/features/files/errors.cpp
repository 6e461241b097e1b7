/*
 * Sorts errors by their key and by what the link helpers say of them, without regard to the
 * command that failed.
 */
#include "features/files/errors.hpp"

#include "link/refusals.hpp"

#include <algorithm>

namespace orvane_yorn::features::files {

bool is_of_data_connection(const Error& error)
{
    constexpr TextKey keys[] = {"error.transferBadAnswer", "error.transferIncomplete", "error.transferNoAnswer",
                                "error.transferProblem", "error.transferTimeout"};
    return std::ranges::count(keys, error.key) > 0;
}

bool is_retryable(const Error& error)
{
    // The two exceptions narrow only the passing trouble; a data connection error or a missing
    // answer is enough by itself.
    return is_of_data_connection(error) || link::is_unanswered(error)
        || (link::is_passing_trouble(error) && !link::is_unknown_file(error) && !link::is_flood_ban(error));
}

} // namespace orvane_yorn::features::files
