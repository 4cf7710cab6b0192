import type { DrawnMessage, FromDialog, ToDialog } from "../chromium/dialogs/messages.ts";
import { h, icon } from "./elements.ts";

export function drawMessage(box: DrawnMessage, post: (message: FromDialog) => void) {
  const isMenu = box.buttons.some(({ menu }) => menu);
  const buttons = box.buttons.map(({ id, label, key = "" }) =>
    h(
      "button",
      {
        type: "button",
        className: id === box.defaultId ? "default" : "",
        onclick: () => post({ kind: "press", button: id }),
      },
      label,
      ...(key ? [h("kbd", { textContent: key })] : []),
    ),
  );
  const standard = buttons.find((button) => button.className === "default") ?? buttons.at(-1)!;
  const text = h("div", { className: "text" }, h("h1", { id: "message", textContent: box.message }));
  if (box.detail) text.append(h("p", { id: "detail", textContent: box.detail }));
  const scroller = h("div", { className: "scroller", tabIndex: -1 }, text);
  const element = h(
    "dialog",
    { className: "message", role: "alertdialog" },
    h("div", { className: "said" }, ...(box.type ? [icon(box.type)] : []), scroller),
    isMenu ? h("div", { className: "menus" }, ...inMenus(box, buttons)) : h("footer", {}, ...buttons),
  );
  element.classList.toggle("menu", isMenu);
  element.setAttribute("aria-labelledby", "message");
  element.setAttribute("aria-describedby", "detail");

  const PAGES: Record<string, number> = { PageUp: -1, PageDown: 1 };
  const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

  element.addEventListener("keydown", (event) => {
    const focused = buttons.findIndex((button) => button.matches(":focus"));
    if (event.key === "Enter") {
      // An Enter that has been held down since before the box came is no answer to it.
      if (event.repeat) event.preventDefault();
      else if (focused < 0) standard.click();
    } else if (event.key in PAGES)
      scroller.scrollBy({ top: PAGES[event.key]! * scroller.clientHeight * 0.9 });
    else if (event.key in STEPS) {
      event.preventDefault();
      buttons.at((focused + STEPS[event.key]!) % buttons.length)!.focus();
    }
  });

  const fit = () => {
    const missing = text.offsetHeight + 1 - scroller.clientHeight;
    if (missing !== 0) post({ kind: "fit", missing });
  };
  // Measured again after each change: only then does it show how much of the window its frame takes.
  if (box.alone) new ResizeObserver(fit).observe(scroller);

  return {
    element,
    focus: () => standard.focus(),
    receive(message: ToDialog) {
      if (message.kind === "answer")
        buttons[box.buttons.findIndex(({ label }) => label === message.answer)]?.click();
    },
  };
}

/** A group for each menu, under its name. */
function inMenus(box: DrawnMessage, buttons: HTMLElement[]): HTMLElement[] {
  const names = [...new Set(box.buttons.map(({ menu = "" }) => menu))];
  return names.map((name) => {
    const own = buttons.filter((_, at) => box.buttons[at]!.menu === name);
    return h("div", { role: "group", ariaLabel: name }, h("h2", { textContent: name }), ...own);
  });
}
