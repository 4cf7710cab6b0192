import type { Source } from "../../../../../common/rules/answers/sources.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { ownState } from "../../model/own-state.ts";
import { announceToggle } from "../folds.ts";
import { answerLink } from "./links.ts";

const SOURCES_SHOWN = 2;
const MOST_SOURCES = 500;
const SOURCE_ICONS: Record<Source["kind"], IconName> = { web: "globe", doc: "file", code: "code" };

const rows = ownState(() => ({
  /** The rows that the user unfolded, each as its targets. */
  open: new Set<string>(),
}));

/** An answer's sources as one line under it. Null if there are too many for a line. They then stay a list. */
export function sourcesRow(sources: Source[]): HTMLElement | null {
  if (sources.length > MOST_SOURCES) return null;
  const key = sources.map(({ target }) => target).join("|");
  const chips = sources.map(sourceChip);
  const button = h("button", { type: "button", class: "agent-sources-more", click: toggle });
  const label = h("span", {}, sources.length === 1 ? "Source" : "Sources");
  paint(rows.open.has(key));
  return h(
    "div",
    { class: "agent-sources", "data-source": JSON.stringify(sources) },
    label,
    ...chips,
    chips.length > SOURCES_SHOWN && button,
  );

  function paint(open: boolean): void {
    for (const chip of chips.slice(SOURCES_SHOWN)) chip.hidden = !open;
    button.textContent = open ? "Show less" : `+${chips.length - SOURCES_SHOWN} more`;
    button.ariaExpanded = String(open);
  }

  function toggle(): void {
    if (!rows.open.delete(key)) rows.open.add(key);
    paint(rows.open.has(key));
    announceToggle(button);
  }
}

function sourceChip({ text, target, kind }: Source): HTMLElement {
  const chip = answerLink(target, h("span", {}, text));
  chip.className = "agent-src";
  chip.prepend(iconElement(SOURCE_ICONS[kind], 14));
  return chip;
}
