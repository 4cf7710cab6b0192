import { h } from "../../../design/elements.ts";
import { guarded } from "../../../shared/guarded.ts";

/** A chat's file may hold anything. A message that can't be drawn is reported, and a notice takes its place. */
export function rowOrNotice(draw: () => HTMLElement): HTMLElement {
  return (
    guarded(draw) ??
    h("p", { class: "agent-turn-notice agent-row-damaged" }, "This message is damaged and can't be shown.")
  );
}
