function oneLine(text) {
    return String(text || "").replace(/\s+/g, " ").trim();
}

// What the first element that matches shows, else the whole page.
function linesOf(selector) {
    const element = document.querySelector(selector) || document.body;
    return (element?.innerText || "").split(/[\r\n]+/).map(oneLine).filter(Boolean);
}
