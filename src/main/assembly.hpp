#pragma once
#include "features/app.hpp"

namespace orvane_yorn {

// The real program's features, connections and voice engine.
Setup assemble(fs::path folder, desktop::Desktop& desktop);

} // namespace orvane_yorn
