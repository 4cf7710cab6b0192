import { test } from "node:test";
import { newComputer } from "../app.ts";
import { lacks, lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { makeProject, newChat, visitAgents } from "./visitor.ts";

const CONTROL = "37";
const SHIFT = "50";
const [W, E, ACUTE] = ["25", "26", "21"] as const;
const PAD = { minus: ["82"], plus: ["86"] };
/** The keys that write these marks, as the X server counts them. */
const KEYBOARDS: Record<string, { minus: string[]; plus: string[] }> = {
  us: { minus: ["20"], plus: [SHIFT, "21"] },
  de: { minus: ["61"], plus: ["35"] },
  fr: { minus: ["15"], plus: [SHIFT, "21"] },
  es: { minus: ["61"], plus: ["35"] },
  se: { minus: ["61"], plus: ["20"] },
  ru: { minus: ["20"], plus: [SHIFT, "21"] },
};

const BOX_TEXT = "document.getElementById('agentComposerInput').value";

test("on keyboards of other countries the zoom keys zoom, accents are typed whole, and Ctrl+W closes one tab and not the window", {
  skip: lacksDisplay() || lacks("setxkbmap"),
}, async (t) => {
  const display = await openOwnDisplay();
  const computer = await newComputer(t, { env: display.env });
  t.after(display.close);
  const open = await computer.open();
  const visitor = await visitAgents(open);
  await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await newChat(visitor);

  const pressWithControl = async (keys: string[]) => {
    const held = [CONTROL, ...keys.slice(0, -1)];
    const down = held.flatMap((key) => ["keydown", key]);
    const up = held.toReversed().flatMap((key) => ["keyup", key]);
    await display.xdotool(...down, "key", keys.at(-1)!, ...up);
  };
  const zooms = (wanted: number, what: string) => until(() => visitor.page.zoomLevel() === wanted, what);
  for (const [layout, keys] of Object.entries(KEYBOARDS)) {
    await display.run("setxkbmap", "-layout", layout);
    for (const { minus, plus } of [keys, PAD]) {
      await pressWithControl(minus);
      await zooms(-0.5, `${layout}: Ctrl and minus`);
      await pressWithControl(plus);
      await zooms(0, `${layout}: Ctrl and plus`);
    }
  }

  // An accent needs the cursor in the box before its first key.
  await display.run("setxkbmap", "-layout", "de");
  await display.xdotool("mousemove", 700, 580, "mousedown", 1);
  await visitor.sees("#agentComposerInput:not(:focus)");
  await display.xdotool("mouseup", 1);
  await visitor.sees("#agentComposerInput:focus");
  // The browser reads a new layout with the first key after it.
  await display.xdotool("key", SHIFT, "key", ACUTE, "key", E);
  await until(
    async () => (await visitor.page.run(BOX_TEXT)) === "é",
    "an accent after a click beside the box",
  );

  await display.run("setxkbmap", "-layout", "ru");
  await pressWithControl([W]);
  await until(async () => (await visitor.texts(".agent-tab")).length === 1, "one of two tabs to close");
  await display.picture("russian-keyboard");
});
