// Matching of names against patterns.
#include <algorithm>
#include <cstring>

#include "rof/directory.h"
#include "rof/text.h"
#include "vek/os.h"

namespace {

struct NAME {
    const char* Text;
    size_t Length;
    bool CaseSensitive;
};

// Whether a pattern's character other than '*' passes at `place`, which may be the end.
bool Passes(const NAME& name, size_t place, char wanted) {
    const char found = name.Text[place];
    return wanted == '?' ||
           (name.CaseSensitive ? found == wanted : RofToLower(found) == RofToLower(wanted));
}

size_t CountWithoutStars(const char* pattern) {
    return strlen(pattern) - std::count(pattern, pattern + strlen(pattern), '*');
}

// All ways through the pattern are followed at once: reached[i] says that what has been read of it
// can stand for the first i characters.
bool MatchesFromStar(const NAME& name, const char* pattern, bool* reached) {
    size_t needed = CountWithoutStars(pattern);
    reached[0] = true;
    for (; *pattern != '\0'; ++pattern) {
        if (*pattern == '*') {  // it leaves a character for each that follows, also for a '?'
            for (size_t i = 1; i + needed <= name.Length; ++i) reached[i] |= reached[i - 1];
            continue;
        }
        --needed;
        const bool stays_at_end = reached[name.Length] && *pattern == '?';
        for (size_t i = name.Length; i > 0; --i) {
            reached[i] = reached[i - 1] && Passes(name, i - 1, *pattern);
        }
        reached[0] = false;
        reached[name.Length] |= stays_at_end;
    }
    return reached[name.Length];
}

bool Matches(NAME name, const char* pattern) {
    for (; *pattern != '*'; ++pattern) {
        if (*pattern == '\0') return name.Length == 0;
        if (!Passes(name, 0, *pattern)) return false;
        if (name.Length > 0) name = {name.Text + 1, name.Length - 1, name.CaseSensitive};
    }
    bool* reached = VekAllocate<bool>(name.Length + 1);
    if (reached == nullptr) {
        VekDebugPrint(VEK_TRACE_ERROR, "Error: Out of memory!!");
        return CountWithoutStars(pattern) <= name.Length;
    }
    const bool matches = MatchesFromStar(name, pattern, reached);
    VekFreeMemory(reached);
    return matches;
}

bool MatchSigned(const char* name, const char* pattern, bool case_sensitive) {
    const bool negate = *pattern == '!';
    return RofWildcardMatchEx(name, negate ? pattern + 1 : pattern, case_sensitive, negate);
}

}  // namespace

bool RofWildcardMatchEx(const char* name, const char* pattern, bool case_sensitive, bool negate) {
    return Matches({name, strlen(name), case_sensitive}, pattern) != negate;
}

bool RofWildcardMatch(const char* name, const char* pattern) {
    return MatchSigned(name, pattern, true);
}

bool RofWildcardMatchNoCase(const char* name, const char* pattern) {
    return MatchSigned(name, pattern, false);
}
