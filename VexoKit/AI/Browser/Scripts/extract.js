// The end of a long text is kept: in a conversation that is the newest.
function run() {
    const lines = linesOf('#main, main, [role="main"], .messages-layout, [data-testid="conversation-panel-messages"]');
    return { ok: true, title: document.title, url: location.href, text: lines.join("\n").slice(-MAX) };
}
