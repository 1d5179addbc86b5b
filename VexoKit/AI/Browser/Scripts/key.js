function run() {
    const element = document.activeElement || document.body;
    for (const name of ["keydown", "keypress", "keyup"])
        element.dispatchEvent(new KeyboardEvent(name, { key: KEY, code: KEY, bubbles: true, cancelable: true }));
    return { ok: true, key: KEY };
}
