function run() {
    const element = findTarget(TARGET);
    if (!element) return { ok: false, found: false, label: "" };
    const names = ["aria-label", "title", "data-testid"].map((name) => element.getAttribute(name));
    const label = [...names, (element.innerText || "").slice(0, 80)].filter(Boolean).join(" ");
    return { ok: true, found: true, tag: element.tagName.toLowerCase(), label };
}
