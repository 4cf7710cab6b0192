/** A hidden line that only screen readers read out. It tells what other users see at a glance. */
import { h } from "../../../design/elements.ts";
import { element } from "./frame.ts";
import { ownState } from "./own-state.ts";

/**
 * Long enough to be read out. News that stayed longer would be read again when a dialog over the view closes.
 */
const NEWS_MS = 4000;

const line = ownState(() => ({ timer: 0 }));

export function say(...texts: string[]): void {
  // The elements are always new, so the same text is read out again when it is said twice.
  element("agentNews")?.replaceChildren(...texts.map((text) => h("p", {}, text)));
  clearTimeout(line.timer);
  if (texts.length > 0) line.timer = window.setTimeout(say, NEWS_MS);
}
