/**
 * Runs in a page of the app: how much input has reached it, and what could keep a click from its goal. It answers with
 * counts and states only. It is sent as text, so nothing outside it can be used.
 */
export const PAGE_PROBE = `(() => {
  const kinds = ["pointerdown", "pointerup", "click", "keydown", "wheel", "pointercancel"];
  const key = Symbol.for("tamsel-input-diagnostics");
  const counts = (window[key] ??= (() => {
    const counted = Object.fromEntries(kinds.map((kind) => [kind, 0]));
    for (const kind of kinds)
      addEventListener(kind, (event) => event.isTrusted && counted[kind]++, { capture: true, passive: true });
    return counted;
  })());
  const { activeElement, body } = document;
  const tag = activeElement?.tagName ?? "";
  const modals = [...document.querySelectorAll("dialog[open], [aria-modal=true]")];
  return {
    counts,
    focused: document.hasFocus(),
    hidden: document.hidden,
    activeTag: ["INPUT", "TEXTAREA", "BUTTON", "SELECT", "IFRAME", "BODY", "DIV"].includes(tag) ? tag : "OTHER",
    modalCount: modals.filter((modal) => modal.getClientRects().length > 0).length,
    pointerBlocked: getComputedStyle(body).pointerEvents === "none",
    inert: body.inert,
  };
})()`;
