// QEMU's own window ends with its X server, and would take the guest along as if its power had been cut. Xlib offers no
// way back from there, so a call that loses the server is left by a jump, and later ones don't reach it: the guest runs
// on without a window, and can be shut down.
#include <csetjmp>
#include <cstdlib>
#include <dlfcn.h>
#include <unistd.h>

namespace {

thread_local jmp_buf* wayOut = nullptr; // of the innermost call
bool hasEnded = false;

// These libraries were loaded later, for QEMU's window alone.
template<class F> F* inLibrary(const char* library, const char* name) {
    return reinterpret_cast<F*>(::dlsym(::dlopen(library, RTLD_LAZY | RTLD_NOLOAD), name));
}

} // namespace

#define INSTEAD extern "C" __attribute__((visibility("default")))

INSTEAD int _XIOError(void* display) {
    if (!wayOut) return inLibrary<int(void*)>("libX11.so.6", __func__)(display);
    hasEnded = true;
    // What this call had locked stays so, and libraries that clear up at the exit would wait for it for ever.
    ::on_exit([](int status, void*) { ::_exit(status); }, nullptr);
    ::longjmp(*wayOut, 1);
}

// None of them has more arguments, or any that isn't a whole number or an address.
#define UNTIL_THE_END(function)                                                                                        \
    INSTEAD long function(long a, long b, long c, long d, long e, long f) {                                            \
        static long (*own)(long, long, long, long, long, long) = nullptr;                                              \
        if (!own) own = inLibrary<long(long, long, long, long, long, long)>("libSDL2-2.0.so.0", #function);            \
        jmp_buf here;                                                                                                  \
        jmp_buf* const outer = wayOut;                                                                                 \
        long result = 0;                                                                                               \
        if (!hasEnded && setjmp(here) == 0) {                                                                          \
            wayOut = &here;                                                                                            \
            result = own(a, b, c, d, e, f);                                                                            \
        }                                                                                                              \
        wayOut = outer;                                                                                                \
        return result;                                                                                                 \
    }

UNTIL_THE_END(SDL_CreateColorCursor)
UNTIL_THE_END(SDL_CreateRenderer)
UNTIL_THE_END(SDL_CreateTexture)
UNTIL_THE_END(SDL_CreateWindow)
UNTIL_THE_END(SDL_DestroyRenderer)
UNTIL_THE_END(SDL_DestroyTexture)
UNTIL_THE_END(SDL_DestroyWindow)
UNTIL_THE_END(SDL_FreeCursor)
UNTIL_THE_END(SDL_GetMouseState)
UNTIL_THE_END(SDL_HideWindow)
UNTIL_THE_END(SDL_PollEvent)
UNTIL_THE_END(SDL_QuitSubSystem)
UNTIL_THE_END(SDL_RenderClear)
UNTIL_THE_END(SDL_RenderCopy)
UNTIL_THE_END(SDL_RenderPresent)
UNTIL_THE_END(SDL_RenderSetLogicalSize)
UNTIL_THE_END(SDL_SetCursor)
UNTIL_THE_END(SDL_SetRelativeMouseMode)
UNTIL_THE_END(SDL_SetWindowFullscreen)
UNTIL_THE_END(SDL_SetWindowGrab)
UNTIL_THE_END(SDL_SetWindowSize)
UNTIL_THE_END(SDL_SetWindowTitle)
UNTIL_THE_END(SDL_ShowCursor)
UNTIL_THE_END(SDL_ShowWindow)
UNTIL_THE_END(SDL_UpdateTexture)
UNTIL_THE_END(SDL_WarpMouseInWindow)
