import "./fold.css";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";

/** Details that most people don't need. Its head is a button, since in a dialog Enter on anything else presses the default. */
export function createFold(title: string, ...content: Node[]) {
  const body = h("div", { hidden: true }, ...content);
  const head = h(
    "button",
    { type: "button", "aria-expanded": "false", click: () => setOpen(Boolean(body.hidden)) },
    iconElement("chevron-right", 12),
    title,
  );

  function setOpen(isOpen: boolean): void {
    body.hidden = !isOpen;
    head.ariaExpanded = String(isOpen);
  }

  return { element: h("div", { class: "agent-setup-fold" }, head, body), setOpen };
}
