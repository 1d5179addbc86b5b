// Where messaging services have their message typed, the likeliest first.
const COMPOSERS = ['footer [contenteditable="true"][role="textbox"]', '[data-testid="conversation-compose-box-input"]',
    "#editable-message-text", '[role="textbox"][contenteditable="true"]', "textarea", 'input[type="text"]',
    'input[type="search"]'];

// As typing does, so that the page's own editor follows.
function fillEditable(element) {
    try {
        getSelection().selectAllChildren(element);
        if (document.execCommand("insertText", false, VALUE)) return;
        element.textContent = VALUE;
        element.dispatchEvent(new InputEvent("input", { bubbles: true, inputType: "insertText", data: VALUE }));
    } catch {
        element.textContent = VALUE;
        element.dispatchEvent(new Event("input", { bubbles: true }));
    }
}

// Frameworks replace an element's own setter, and overlook what is set through it.
function fillField(element, type) {
    const setter = Object.getOwnPropertyDescriptor(type.prototype, "value")?.set;
    if (setter) setter.call(element, VALUE);
    else element.value = VALUE;
    for (const name of ["input", "change"]) element.dispatchEvent(new Event(name, { bubbles: true }));
}

function run() {
    const element = findTarget(TARGET) || COMPOSERS.map((selector) => document.querySelector(selector)).find(Boolean);
    if (!element) return { ok: false, error: "Input element not found: " + TARGET };
    present(element, BADGE || "Draft", "nearest");
    const mode = element.isContentEditable ? "contenteditable" : element.tagName.toLowerCase();
    const isFile = element.type === "file"; // only a person may choose one
    if (mode === "contenteditable") fillEditable(element);
    else if (mode === "input" && !isFile)
        fillField(element, HTMLInputElement);
    else if (mode === "textarea") fillField(element, HTMLTextAreaElement);
    else return { ok: false, error: `Target is not an editable field (${mode})` };
    return { ok: true, mode, length: VALUE.length };
}
