/** A voice has one colour wherever it is shown. The style sheet has the six, for dark and for light themes. */

import { speakerSlot, YOU } from "../../../common/rules/meetings/transcript.ts";
import { h } from "../../design/elements.ts";

export function speakerColor(label: string): string {
  return label === YOU ? "var(--accent-text)" : `var(--speaker-${speakerSlot(label)})`;
}

/** The first letter of the name on the speaker's colour. */
export function meetingAvatar(name: string, label: string, large = false): HTMLElement {
  const [initial = "?"] = name.trim();
  const look = { style: `--speaker: ${speakerColor(label)}`, "data-tip": name, "aria-hidden": "true" };
  return h("span", { class: `meeting-avatar${large ? " is-large" : ""}`, ...look }, initial.toUpperCase());
}
