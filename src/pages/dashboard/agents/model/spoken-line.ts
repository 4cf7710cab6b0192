/** The line of the view that only a screen reader has. It tells what others see at a glance. */
import { h } from "../../../design/elements.ts";
import { element } from "./frame.ts";
import { ownState } from "./own-state.ts";

/** Long enough to be read out. What stands there later is told again whenever a dialog over the view closes. */
const NEWS_MS = 4000;

const line = ownState(() => ({ timer: 0 }));

export function say(...texts: string[]): void {
  // The same words are new ones when they come again, so the elements are.
  element("agentNews")?.replaceChildren(...texts.map((text) => h("p", {}, text)));
  clearTimeout(line.timer);
  if (texts.length > 0) line.timer = window.setTimeout(say, NEWS_MS);
}
