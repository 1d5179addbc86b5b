function run() {
    const element = findTarget(TARGET);
    if (!element) return { ok: false, error: "Target not found: " + TARGET };
    const clicked = oneLine(element.getAttribute("aria-label") || element.innerText || element.tagName).slice(0, 80);
    present(element, BADGE || clicked || "Click", "center");
    try {
        element.click();
    } catch (error) {
        return { ok: false, error: String(error) };
    }
    return { ok: true, clicked };
}
