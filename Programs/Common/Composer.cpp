#include "Common/Composer.h"

#include <QKeyEvent>

#include <xkbcommon/xkbcommon-compose.h>

#include <clocale>

namespace prompter {

namespace {

// Null where the system has no list of such characters for the language.
xkb_compose_state* NewState() {
    xkb_context* const context = xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES);
    xkb_context_set_log_level(context, XKB_LOG_LEVEL_CRITICAL);
    xkb_compose_table* const table = xkb_compose_table_new_from_locale(
        context, std::setlocale(LC_CTYPE, nullptr), XKB_COMPOSE_COMPILE_NO_FLAGS);
    xkb_compose_state* const state =
        table ? xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS) : nullptr;
    xkb_compose_table_unref(table);
    xkb_context_unref(context);
    return state;
}

} // namespace

Composer::Composer() : m_state(NewState(), xkb_compose_state_unref) {}

QString Composer::TextOf(const QKeyEvent& event) {
    if (!m_state)
        return event.text();
    xkb_compose_state_feed(m_state.get(), event.nativeVirtualKey());
    switch (xkb_compose_state_get_status(m_state.get())) {
    case XKB_COMPOSE_COMPOSING:
        return {};
    case XKB_COMPOSE_COMPOSED: {
        char text[256];
        xkb_compose_state_get_utf8(m_state.get(), text, sizeof text);
        return QString::fromUtf8(text);
    }
    default:
        return event.text();
    }
}

} // namespace prompter
