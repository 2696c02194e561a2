#include "Common/Composer.h"

#include <QKeyEvent>

#include <xkbcommon/xkbcommon-compose.h>

#include <clocale>

namespace prompter {

namespace {

// Null where the system has no list of such characters.
xkb_compose_state* NewState() {
    xkb_context* const context = xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES);
    xkb_context_set_log_level(context, XKB_LOG_LEVEL_CRITICAL);
    // Many languages have a list only in UTF-8, and some have none.
    const char* const locales[] = {std::setlocale(LC_CTYPE, nullptr), "en_US.UTF-8"};
    xkb_compose_table* table = nullptr;
    for (const char* locale : locales) {
        if (!table)
            table =
                xkb_compose_table_new_from_locale(context, locale, XKB_COMPOSE_COMPILE_NO_FLAGS);
    }
    xkb_compose_state* const state =
        table ? xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS) : nullptr;
    xkb_compose_table_unref(table);
    xkb_context_unref(context);
    return state;
}

} // namespace

Composer::Composer() : m_state(NewState(), xkb_compose_state_unref) {}

QString Composer::TextOf(const QKeyEvent& event) {
    const QString nothing(QChar::Null);
    const bool isAccent =
        event.key() >= Qt::Key_Dead_Grave && event.key() <= Qt::Key_Dead_Longsolidusoverlay;
    const QString single = isAccent ? nothing : event.text();
    if (!m_state)
        return single;
    // The character before is still there after a key such as Shift, which doesn't count.
    if (xkb_compose_state_feed(m_state.get(), event.nativeVirtualKey()) == XKB_COMPOSE_FEED_IGNORED)
        return {};
    switch (xkb_compose_state_get_status(m_state.get())) {
    case XKB_COMPOSE_COMPOSING:
        return {};
    case XKB_COMPOSE_COMPOSED: {
        char text[256];
        xkb_compose_state_get_utf8(m_state.get(), text, sizeof text);
        return QString::fromUtf8(text);
    }
    case XKB_COMPOSE_CANCELLED:
        return nothing;
    default:
        return single;
    }
}

bool Composer::IsAmidCharacter() const {
    return m_state && xkb_compose_state_get_status(m_state.get()) == XKB_COMPOSE_COMPOSING;
}

void Composer::Reset() {
    if (m_state)
        xkb_compose_state_reset(m_state.get());
}

} // namespace prompter
