// On most pages the main part grows with its content, and it is the page that scrolls.
function scrollsByItself(element) {
    return element.scrollHeight > element.clientHeight && !/visible|clip/.test(getComputedStyle(element).overflowY);
}

function run() {
    const parts = document.querySelectorAll(
        '[data-testid="conversation-panel-messages"], .MessageList, [role="main"], main');
    const scroller = [...parts].find(scrollsByItself) || document.scrollingElement || document.documentElement;
    if (!scroller) return { ok: false, error: "No scrollable container" };
    let top = scroller.scrollTop + (DIR === "up" ? -PX : PX);
    if (DIR === "top") top = 0;
    if (DIR === "bottom") top = scroller.scrollHeight;
    scroller.scrollTo({ top, behavior: "instant" });
    const range = Math.max(1, scroller.scrollHeight - scroller.clientHeight);
    return { ok: true, direction: DIR, progressPercent: Math.round(scroller.scrollTop / range * 100) };
}
