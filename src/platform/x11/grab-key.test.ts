import assert from "node:assert/strict";
import { test } from "node:test";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToX } from "./connection.ts";
import { grabKey } from "./grab-key.ts";

test("a global key is heard over another program, with Num Lock too, and has one owner", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  t.after(display.close);
  const [ours, theirs] = await Promise.all([
    connectToX(display.env.DISPLAY),
    connectToX(display.env.DISPLAY),
  ]);
  const editor = await display.openEditor();
  const held = { control: true, alt: true };
  let presses = 0;

  const release = (await grabKey(ours!, "K", held, () => presses++))!;
  assert.equal(await grabKey(theirs!, "K", held, () => {}), null);
  await display.xdotool("key", "ctrl+alt+k", "Num_Lock", "ctrl+alt+k", "k");
  await until(() => presses === 2 && editor.typed() === "k");

  release();
  await until(() => grabKey(theirs!, "K", held, () => {}), "the key is free again");
});
