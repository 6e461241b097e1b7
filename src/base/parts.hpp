#pragma once
#include <memory>
#include <typeindex>
#include <vector>

namespace orvane_yorn {

// What higher floors keep with a tab or with the program, and what dies with it. A part is made when first asked for:
// from its owner, when it has such a constructor.
template <typename Owner> class Parts {
public:
    template <typename Part> Part& part()
    {
        for (const auto& [type, made] : parts)
            if (type == typeid(Part))
                return *static_cast<Part*>(made.get());
        std::shared_ptr<Part> made;
        if constexpr (requires(Owner& owner) { Part{owner}; })
            made.reset(new Part{static_cast<Owner&>(*this)});
        else
            made = std::make_shared<Part>();
        parts.emplace_back(typeid(Part), made);
        return *made;
    }

protected:
    // For the owner's destructor: parts go while the owner is whole, the youngest first.
    void drop_parts()
    {
        while (!parts.empty()) {
            std::shared_ptr<void> last = std::move(parts.back().second);
            parts.pop_back();
        }
    }

private:
    std::vector<std::pair<std::type_index, std::shared_ptr<void>>> parts;
};

} // namespace orvane_yorn
