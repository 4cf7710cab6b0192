import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { type Block, type DrawNested, endOfRun } from "./block.ts";
import { isBlank, isQuote, QUOTE_MARK } from "./line-kinds.ts";

interface Alert {
  kind: string;
  label: string;
  icon: IconName;
}

export const WARNING: Alert = { kind: "warning", label: "Warning", icon: "warning" };

const ALERTS: Alert[] = [
  { kind: "note", label: "Note", icon: "info" },
  { kind: "tip", label: "Tip", icon: "sparkle" },
  { kind: "important", label: "Important", icon: "star" },
  WARNING,
  { kind: "caution", label: "Caution", icon: "shield-alert" },
];

/** A quote, or an alert when it begins with a marker such as [!NOTE]. */
export function readQuote(lines: string[], at: number, drawNested: DrawNested): Block {
  const end = endOfRun(lines, at, isQuote);
  const body = lines.slice(at, end).map((line) => line.replace(QUOTE_MARK, ""));
  const [first = "", ...rest] = body.slice(endOfRun(body, 0, isBlank));
  const marker = /^\s*\[!(\w+)\]\s*/.exec(first);
  const alert = ALERTS.find(({ kind }) => kind === marker?.[1]?.toLowerCase());
  if (!marker || !alert) return { node: h("blockquote", {}, drawNested(body)), end };
  return { node: alertNode(alert, drawNested([first.slice(marker[0].length), ...rest])), end };
}

export function alertNode({ kind, label, icon }: Alert, content: Node): HTMLElement {
  return h(
    "div",
    { class: `agent-md-alert is-${kind}`, role: "note" },
    h("div", { class: "agent-md-alert-label" }, iconElement(icon), label),
    content,
  );
}
