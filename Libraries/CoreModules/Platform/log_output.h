// What texts from outside look like in a log, and how lines get into its file.
#pragma once

#include <string>
#include <string_view>

namespace VC {

// A text in one line. Control characters and those that turn the direction of writing are shown as
// "\x1B". For whatever cards, readers and users have given a name.
std::string VisibleText(std::string_view text);

// The same for a whole message, whose own line feeds and tabs stay. No further line of it begins
// with a number and a colon, as each message in a log does.
std::string VisibleLines(std::string_view text);

// Adds lines to the end of a file, which is made if needed; false when not all were written. Never
// waits for another program. In a folder where other users can put files it takes none but ordinary
// ones: theirs could lead anywhere.
bool AppendToLog(const std::string& path, std::string_view lines);

} // namespace VC
