#include "Platform/Window/ErrorBox.h"

#include "Platform/Window/Display.h"

#include <SDL2/SDL_messagebox.h>

#include <csignal>

#include <pthread.h>
#include <sys/prctl.h>

namespace Platform {

bool ShowErrorBox(const std::string& title, const std::string& text) {
    // Nobody looks at a wish to quit while the box waits; and it can be a process of its own, which has to end with us.
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) std::signal(signal, SIG_DFL);
    pthread_atfork(nullptr, nullptr, [] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    return StartDisplay() && SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), text.c_str(), nullptr) == 0;
}

} // namespace Platform
