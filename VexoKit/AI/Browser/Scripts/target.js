// The element that reads just so, else the one with the least text around the words.
function findByText(words) {
    let best = null;
    for (const element of document.querySelectorAll(
        'a, button, [role="button"], [role="listitem"], [role="row"], span, div')) {
        const text = oneLine(element.innerText || element.getAttribute("aria-label")).toLowerCase();
        if (!text) continue;
        if (text === words) return element;
        if (text.includes(words) && (!best || text.length < (best.innerText || "").length)) best = element;
    }
    return best;
}

function findTarget(target) {
    const listed = window.__vexoRefMap?.get(target.replace(/^@(\d+)$/, "@e$1"));
    if (listed) return listed.isConnected ? listed : null;
    if (target.toLowerCase().startsWith("text=")) return findByText(target.slice(5).trim().toLowerCase());
    try {
        return document.querySelector(target);
    } catch {
        return null; // no selector
    }
}
