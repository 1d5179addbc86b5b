const SELECTORS = new Map([
    ["all", 'a[href], button, input, textarea, select, [role="button"], [role="textbox"], [role="listitem"], ' +
        '[role="row"], [contenteditable="true"], [tabindex="0"]'],
    ["forms", 'input, textarea, select, [role="textbox"], [contenteditable="true"], button[type="submit"]'],
    ["buttons", 'button, [role="button"], input[type="submit"], input[type="button"]'],
    ["links", "a[href]"],
]);

function clean(text, limit) {
    const line = oneLine(text);
    return line.length > limit ? line.slice(0, limit) + "…" : line;
}

function search(root, selector) {
    try {
        return [...root.querySelectorAll(selector)];
    } catch {
        return [];
    }
}

function searchRoots() {
    const roots = [document];
    for (let i = 0; i < roots.length && roots.length < 40; ++i)
        for (const element of search(roots[i], "*")) if (element.shadowRoot) roots.push(element.shadowRoot);
    return roots;
}

function isVisible(element) {
    const style = getComputedStyle(element);
    const box = element.getBoundingClientRect();
    return style.display !== "none" && style.visibility !== "hidden" && style.opacity !== "0" &&
        box.width > 1 && box.height > 1;
}

// Its line without the reference; nothing for an element of which there is nothing to say.
function describe(element) {
    const attribute = (name) => element.getAttribute(name) || "";
    const tag = element.tagName.toLowerCase();
    const type = attribute("type").toLowerCase();
    const role = attribute("role");
    const label = clean(attribute("aria-label") || attribute("title"), 80) ||
        clean(element.innerText || element.textContent, 90) || clean(attribute("placeholder"), 60) ||
        attribute("data-testid");
    if (!label && tag !== "input" && tag !== "textarea" && !element.isContentEditable) return null;

    let kind = tag === "input" && type ? "input:" + type : tag;
    if (element.isContentEditable || role === "textbox") kind = "textbox";
    else if (role === "button") kind = "button";
    let value = ["input", "textarea", "select"].includes(tag) ? element.value : "";
    value = value && type === "password" ? "••••" : clean(value, 60);
    const isDisabled = element.disabled || attribute("aria-disabled") === "true";
    return [`[${kind}]`, label && `"${label}"`, value && `val="${value}"`, isDisabled && "(disabled)"]
        .filter(Boolean).join(" ");
}

function listElements() {
    const selector = SELECTORS.get(MODE) || SELECTORS.get("all");
    const references = window.__vexoRefMap = new Map();
    const lines = [];
    for (const element of searchRoots().flatMap((root) => search(root, selector))) {
        if (lines.length >= MAX_NODES) break;
        const description = isVisible(element) && describe(element);
        if (!description) continue;
        const reference = "@e" + (lines.length + 1);
        references.set(reference, element);
        lines.push(reference + " " + description);
    }
    return lines;
}

function without(lines, others) {
    const known = new Set(others);
    return lines.filter((line) => !known.has(line));
}

function run() {
    const elements = listElements();
    const lines = linesOf('main, [role="main"], #main');
    const page = { ok: true, title: document.title, url: location.href, nodeCount: elements.length };
    const previous = window.__vexoLastSnapshot;
    window.__vexoLastSnapshot = { url: page.url, title: page.title, elements, lines };

    if (DIFF && previous?.url === page.url) {
        const addedElements = without(elements, previous.elements);
        const removedCount = without(previous.elements, elements).length;
        const addedText = without(lines, previous.lines).join("\n").slice(-MAX_TEXT);
        const unchanged = !addedElements.length && !removedCount && !addedText && previous.title === page.title;
        return { ...page, isDiff: true, unchanged, addedElements, removedCount, addedText };
    }
    let text = lines.join("\n");
    if (text.length > MAX_TEXT) text = text.slice(0, MAX_TEXT) + "\n…[truncated]";
    return { ...page, isDiff: false, elements, text };
}
