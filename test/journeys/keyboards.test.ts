import { test } from "node:test";
import { newComputer } from "../app.ts";
import { lacks, lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { makeProject, newChat, visitAgents } from "./visitor.ts";

const CONTROL = "37";
const SHIFT = "50";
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

test("on keyboards of other countries the zoom keys zoom, and Ctrl+W closes one tab and not the window", {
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

  const W = "25";
  await pressWithControl([W]);
  await until(async () => (await visitor.texts(".agent-tab")).length === 1, "one of two tabs to close");
  await display.picture("russian-keyboard");
});
