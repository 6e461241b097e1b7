#pragma once
#include "features/app.hpp"

// Pictures of the catalog, kept on the disk. A page gets them under the hash of the address that they came from.
namespace orvane_yorn::features::content {

class CatalogPictures {
public:
    explicit CatalogPictures(App& app)
        : app(app)
    {
    }

    // The picture's file. Asks the server when there is none, or after a week; what is kept serves when that fails.
    Task<std::optional<fs::path>> load(std::string hash);

    // The address for a page; itself for what isn't kept here.
    std::string address_for_page(const std::string& url);
    // The hash of a picture, by either of its addresses.
    std::optional<std::string> hash_of(const std::string& url);

private:
    struct Record;

    fs::path file(const std::string& hash, std::string_view ending) const;
    std::optional<Record> read_record(const std::string& hash) const;
    Task<> write_record(std::string hash, Record record) const;
    std::optional<std::string> source_of(const std::string& hash);
    Task<std::optional<fs::path>> fetch(std::string hash, std::string source, std::optional<Record> known);

    App& app;
    std::map<std::string, std::string> sources; // by hash
};

} // namespace orvane_yorn::features::content
