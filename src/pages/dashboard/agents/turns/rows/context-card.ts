/** The answer to /context: what filled the chat's window then. The figures are shown as they were saved. */
import "./context-card.css";
import type { ContextMessage, ContextReport } from "../../../../../common/contract/records/chat-message.ts";
import { formatTokens } from "../../../../../common/rules/chats/format-tokens.ts";
import { h } from "../../../../design/elements.ts";
import { copyButton } from "../copy-button.ts";

interface Row {
  key?: string;
  label: string;
  tokens: number;
  share: number;
  exact?: boolean;
}

export function contextCard({ report, text }: ContextMessage): HTMLElement {
  // The chat's file may be older than the card, or come from elsewhere.
  if (!Array.isArray(report?.rows))
    return h("div", { class: "agent-context-card" }, text || "No context figures were saved with this card.");
  const { model, rows, free, window: size } = report;
  const total = totalText(report);
  const pieces = rows.filter(({ tokens }) => tokens > 0).map(piece);
  return h(
    "div",
    { class: "agent-context-card" },
    h("b", {}, "Context"),
    h("div", { class: "agent-context-card-head" }, h("span", {}, model), total),
    size > 0 && h("div", { class: "agent-context-card-bar", role: "img", "aria-label": total }, ...pieces),
    ...[...rows, ...(size > 0 ? [{ label: "Free space", ...free }] : [])].map((row) => line(row, size)),
    h("p", {}, legend(report)),
    ...nativeLines(report),
    copyButton("Copy these figures", () => text),
  );
}

function totalText({ used, window: size, share }: ContextReport): string {
  if (size > 0) return `${formatTokens(used)} of ${formatTokens(size)} tokens (${Math.round(share * 100)}%)`;
  return used > 0 ? `${formatTokens(used)} tokens` : "Nothing measured yet. The first answer measures it.";
}

function piece(row: Row): HTMLElement {
  const style = `width: ${Math.min(100, Math.max(0, row.share * 100))}%`;
  return h("i", { "data-key": row.key, title: `${row.label}: ${figure(row)}`, style });
}

function line(row: Row, size: number): HTMLElement {
  const percent = row.share * 100;
  return h(
    "div",
    { class: "agent-context-card-row" },
    h("i", { "data-key": row.key }),
    h("span", {}, row.label),
    h(
      "span",
      { title: row.exact === false && "Estimated from the size of what was written down." },
      figure(row),
    ),
    h("span", {}, size > 0 && `${percent.toFixed(percent < 10 ? 1 : 0)}%`),
  );
}

function figure({ tokens, exact }: Row): string {
  return `${exact === false ? "~" : ""}${formatTokens(tokens)}`;
}

function legend({ used, measuredTurns, rows }: ContextReport): string {
  if (used > 0 && !measuredTurns)
    return "This chat began before Tamsel kept the size of each turn, so only the total is measured. The full split starts with the next answer.";
  return rows.some(({ exact }) => !exact)
    ? "Rows marked ~ are estimates from the size of what was said. The total and the window are the CLI's own figures."
    : "Every figure is the CLI's own.";
}

function nativeLines({ native, nativeError, window: size }: ContextReport): HTMLElement[] {
  if (!native)
    return nativeError ? [h("p", {}, `Claude's own breakdown could not be read: ${nativeError}`)] : [];
  const total = native.window > 0 && `${formatTokens(native.used)} of ${formatTokens(native.window)} tokens`;
  return [
    h("b", {}, "Claude's own breakdown"),
    h("p", {}, [native.model, total].filter(Boolean).join("  ·  ")),
    ...native.rows.map((row) => line(row, size)),
    h("p", {}, "As Claude Code reports it, which it calls an estimate by category."),
  ];
}
