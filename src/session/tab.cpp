#include "session/tab.hpp"

#include "session/directory.hpp"

namespace orvane_yorn::session {

std::string_view name_of(State state)
{
    constexpr std::string_view names[] = {"connecting", "connected", "reconnecting", "disconnected", "error"};
    return names[int(state)];
}

Tab::Tab(Directory& directory, std::string id)
    : directory(directory)
    , id(std::move(id))
{
}

Tab::~Tab()
{
    tasks.end_now();
    drop_parts();
}

Later<Result<Rows>> Tab::ask(const link::Command& command, Loop::Time patience)
{
    if (!connection)
        return Later<Result<Rows>>(fail(closed ? "Verbindung geschlossen" : "Nicht verbunden"));
    link::Questions::Asked asked = questions.ask(command, patience);
    connection->send(std::move(asked.line));
    return std::move(asked.answer);
}

void Tab::deliver(const std::vector<codec::ParsedCommand>& rows)
{
    for (const codec::ParsedCommand& item : rows) {
        if (closed)
            return;
        directory.hooks.on_row(*this, item);
        questions.take(item);
    }
}

void Tab::lost(std::string why)
{
    connection = nullptr;
    questions.fail_all({std::move(why)});
}

void Tab::emit(std::string channel, const json& argument)
{
    if (!closed)
        directory.outbox.emit(std::move(channel), argument);
}

std::string Tab::t(std::string_view key, const i18n::Values& values) const
{
    return directory.texts.t(key, values);
}

} // namespace orvane_yorn::session
