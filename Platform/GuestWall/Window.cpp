// QEMU's own window, as people need it.
//
// It ends with its X server, and would take the guest along as if its power had been cut. Xlib offers no way back from
// there, so a call that loses the server is left by a jump, and later ones don't reach it: the guest runs on without a
// window, and can be shut down.
//
// QEMU also gives it as many pixels as the guest has, however small they are on this screen.
#include <algorithm>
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
template<class F> F* inX11(const char* name) { return inLibrary<F>("libX11.so.6", name); }
template<class F> F* inSDL(const char* name) { return inLibrary<F>("libSDL2-2.0.so.0", name); }

// The X server's resources say how many pixels this desktop wants for one, and XWayland's if programs are to enlarge
// their windows themselves.
double wantedScale() {
    const auto open = inX11<void*(const char*)>("XOpenDisplay");
    void* const display = open ? open(nullptr) : nullptr;
    if (!display) return 1;
    const char* const dpi = inX11<const char*(void*, const char*, const char*)>("XGetDefault")(display, "Xft", "dpi");
    const double scale = dpi ? std::atoi(dpi) / 96.0 : 1;
    inX11<int(void*)>("XCloseDisplay")(display);
    return scale;
}

void enlarge(long window, long& width, long& height) {
    const int screen = std::max(0, inSDL<int(long)>("SDL_GetWindowDisplayIndex")(window));
    int room[4] = {}; // x, y, width and height
    inSDL<int(int, int*)>("SDL_GetDisplayUsableBounds")(screen, room);
    const double fits = 0.95 * std::min(double(room[2]) / int(width), double(room[3]) / int(height)); // with its frame
    const int quarters = std::max(4, int(4 * std::min(wantedScale(), fits))); // a little more would only blur it
    width = int(width) * quarters / 4;
    height = int(height) * quarters / 4;
}

// Whole multiples show the guest's own pixels.
void smooth(long renderer, long texture) {
    float scale = 1, same = 1;
    inSDL<void(long, float*, float*)>("SDL_RenderGetScale")(renderer, &scale, &same);
    inSDL<int(long, int)>("SDL_SetTextureScaleMode")(texture, scale != float(int(scale)));
}

} // namespace

#define INSTEAD extern "C" __attribute__((visibility("default")))

// SDL tells where the pointer is in the guest's pixels. QEMU compares that with the window's own, so the pointer would
// never leave an enlarged one on the right or below, and QEMU 10 scales it a second time.
INSTEAD void SDL_GetWindowSize(void* window, int* width, int* height) {
    inSDL<void(void*, int*, int*)>("SDL_RenderGetLogicalSize")(inSDL<void*(void*)>("SDL_GetRenderer")(window), width,
                                                               height);
}

// The pointer leaves where it meets the picture's edge, and a quick one would miss that if there is a border beside it.
static void keepOnPicture(int* event) {
    if (event[0] < 0x400 || event[0] > 0x402) return; // a mouse that moved, or its buttons
    int width = 0, height = 0;
    SDL_GetWindowSize(inSDL<void*(int)>("SDL_GetWindowFromID")(event[2]), &width, &height);
    event[5] = std::max(0, std::min(event[5], width - 1));
    event[6] = std::max(0, std::min(event[6], height - 1));
}

INSTEAD int _XIOError(void* display) {
    if (!wayOut) return inX11<int(void*)>(__func__)(display);
    hasEnded = true;
    // What this call had locked stays so, and libraries that clear up at the exit would wait for it for ever.
    ::on_exit([](int status, void*) { ::_exit(status); }, nullptr);
    ::longjmp(*wayOut, 1);
}

// None of them has more arguments, or any that isn't a whole number or an address.
#define UNTIL_THE_END(function) BETWEEN(, function, )
#define BETWEEN(before, function, after)                                                                               \
    INSTEAD long function(long a, long b, long c, long d, long e, long f) {                                            \
        static long (*own)(long, long, long, long, long, long) = nullptr;                                              \
        if (!own) own = inSDL<long(long, long, long, long, long, long)>(#function);                                    \
        jmp_buf here;                                                                                                  \
        jmp_buf* const outer = wayOut;                                                                                 \
        long result = 0;                                                                                               \
        if (!hasEnded && setjmp(here) == 0) {                                                                          \
            wayOut = &here;                                                                                            \
            before;                                                                                                    \
            result = own(a, b, c, d, e, f);                                                                            \
            after;                                                                                                     \
        }                                                                                                              \
        wayOut = outer;                                                                                                \
        return result;                                                                                                 \
    }

UNTIL_THE_END(SDL_CreateColorCursor)
UNTIL_THE_END(SDL_CreateRenderer)
UNTIL_THE_END(SDL_CreateTexture)
BETWEEN(enlarge(0, d, e), SDL_CreateWindow, )
UNTIL_THE_END(SDL_DestroyRenderer)
UNTIL_THE_END(SDL_DestroyTexture)
UNTIL_THE_END(SDL_DestroyWindow)
UNTIL_THE_END(SDL_FreeCursor)
UNTIL_THE_END(SDL_GetMouseState)
UNTIL_THE_END(SDL_HideWindow)
BETWEEN(, SDL_PollEvent, keepOnPicture(reinterpret_cast<int*>(a)))
UNTIL_THE_END(SDL_QuitSubSystem)
UNTIL_THE_END(SDL_RenderClear)
BETWEEN(smooth(a, b), SDL_RenderCopy, )
UNTIL_THE_END(SDL_RenderPresent)
UNTIL_THE_END(SDL_RenderSetLogicalSize)
UNTIL_THE_END(SDL_SetCursor)
UNTIL_THE_END(SDL_SetRelativeMouseMode)
UNTIL_THE_END(SDL_SetWindowFullscreen)
UNTIL_THE_END(SDL_SetWindowGrab)
BETWEEN(enlarge(a, b, c), SDL_SetWindowSize, )
UNTIL_THE_END(SDL_SetWindowTitle)
UNTIL_THE_END(SDL_ShowCursor)
UNTIL_THE_END(SDL_ShowWindow)
UNTIL_THE_END(SDL_UpdateTexture)
UNTIL_THE_END(SDL_WarpMouseInWindow)
