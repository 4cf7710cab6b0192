/** Reads the "/" picker's code when a box first holds a word that begins with a slash. */
import { messageBox } from "../../model/chats/message-box.ts";
import type { Pane } from "../../model/panes.ts";
import type { PanePart } from "../../model/view-part.ts";
import type { SkillPicker } from "./picker.ts";

const pickers = new WeakMap<Pane, SkillPicker | "loading">();

export const skillPicker: PanePart = {
  bind: (pane) =>
    messageBox(pane).addEventListener("input", async () => (await firstPicker(pane))?.onInput()),
  follows: ["composer"],
  async draw(pane) {
    const picker = pickers.get(pane) ?? (await firstPicker(pane));
    if (picker !== "loading") picker?.refresh();
  },
};

/** Makes a pane's picker, and returns it only then. From then on the picker listens to the box by itself. */
async function firstPicker(pane: Pane): Promise<SkillPicker | undefined> {
  if (pickers.has(pane) || !/(?<!\S)\//.test(messageBox(pane).value)) return undefined;
  pickers.set(pane, "loading");
  const { SkillPicker } = await import("./picker.ts");
  const picker = new SkillPicker(pane);
  pickers.set(pane, picker);
  return picker;
}
