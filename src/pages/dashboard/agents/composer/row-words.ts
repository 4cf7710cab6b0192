/**
 * Which words stand in the composer's row. Who answers the next message is always said, so when the row is too long, the
 * other buttons are left with their icons.
 */
import { whenFontChanges } from "../../../shared/text-sizes.ts";
import { type Pane, paneSlots } from "../model/panes.ts";
import type { PanePart } from "../model/view-part.ts";

/** In the order in which they go: the words of each button, the agent's effort, and the air between the icons. */
const DISPENSABLE = ["reviewer", "level", "mode", "effort", "air"];

const barOf = (pane: Pane) => pane.part("agentComposer").querySelector<HTMLElement>(".t-composer__bar")!;

export const rowWords: PanePart = {
  start: () => whenFontChanges(() => paneSlots.panes.forEach(fitWords)),
  bind(pane) {
    const sizes = new ResizeObserver(() => fitWords(pane));
    sizes.observe(barOf(pane));
    // While an agent works, the first letter brings a second button.
    sizes.observe(pane.part("agentSendSlot"));
  },
  follows: ["composer"],
  draw(pane) {
    const bar = barOf(pane);
    const words = [...bar.children].map((part) => (part as HTMLElement).hidden || part.textContent).join("|");
    // To measure costs a layout, and while the user types nothing in the row changes.
    if (bar.dataset.words === words) return;
    bar.dataset.words = words;
    fitWords(pane);
  },
};

function fitWords(pane: Pane): void {
  const bar = barOf(pane);
  const gap = bar.querySelector<HTMLElement>(".agent-composer__gap")!;
  for (let gone = 0; gone <= DISPENSABLE.length; gone++) {
    bar.dataset.without = DISPENSABLE.slice(0, gone).join(" ");
    if (gap.offsetWidth > 0) return;
  }
}
