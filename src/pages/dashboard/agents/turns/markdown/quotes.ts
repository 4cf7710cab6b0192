import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { type Block, type DrawNested, endOfRun, firstText } from "./block.ts";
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
  const [alert, text] = readMarker(first);
  if (!alert) return { node: h("blockquote", { dir: "auto" }, drawNested(body)), end };
  return { node: alertNode(alert, drawNested([text, ...rest])), end };
}

/** For a drawn quote: if its words begin with a marker such as [!NOTE], an alert takes its place. */
export function quoteOrAlert(quote: HTMLElement): HTMLElement {
  const words = firstText(quote);
  const [alert, text] = readMarker(words?.data ?? "");
  if (!words || !alert) return quote;
  words.data = text;
  const content = document.createDocumentFragment();
  content.append(...quote.childNodes);
  return alertNode(alert, content);
}

function readMarker(text: string): [alert: Alert | undefined, rest: string] {
  const marker = /^\s*\[!(\w+)\]\s*/.exec(text);
  const alert = ALERTS.find(({ kind }) => kind === marker?.[1]?.toLowerCase());
  return [alert, text.slice(marker?.[0].length)];
}

export function alertNode({ kind, label, icon }: Alert, content: Node): HTMLElement {
  return h(
    "div",
    { class: `agent-md-alert is-${kind}`, role: "note" },
    h("div", { class: "agent-md-alert-label" }, iconElement(icon), label),
    content,
  );
}
