function drawRing(element, badge) {
    const box = element.getBoundingClientRect();
    if (box.width < 2 || box.height < 2) return;
    const id = "__vexoAgentHighlightRing";
    document.getElementById(id)?.remove();
    const ring = document.createElement("div");
    ring.id = id;
    ring.style.cssText = `position:fixed; left:${Math.max(0, box.left - 3)}px; top:${Math.max(0, box.top - 3)}px;
        width:${box.width + 6}px; height:${box.height + 6}px; border:2px solid #38E8FF; border-radius:8px;
        box-shadow:0 0 0 3px rgba(56,232,255,0.22), 0 4px 16px rgba(0,0,0,0.28); pointer-events:none;
        z-index:2147483647; transition:opacity 0.35s ease-out`;
    const pill = ring.appendChild(document.createElement("div"));
    pill.textContent = "AI · " + badge.slice(0, 36);
    pill.style.cssText = `position:absolute; top:-22px; left:0; background:#071921; color:#38E8FF;
        border:1px solid rgba(56,232,255,0.65); border-radius:999px; padding:2px 8px;
        font:600 10px -apple-system,BlinkMacSystemFont,sans-serif; white-space:nowrap;
        box-shadow:0 2px 8px rgba(0,0,0,0.35)`;
    document.body.appendChild(ring);
    setTimeout(() => ring.style.opacity = "0", 1250);
    setTimeout(() => ring.remove(), 1650);
}

// Shows the person what is about to be used. None of it may keep the action from happening.
function present(element, badge, inline) {
    for (const step of [() => element.scrollIntoView({ behavior: "instant", block: "center", inline }),
                        () => element.focus(), () => drawRing(element, badge)]) {
        try {
            step();
        } catch {}
    }
}
