import assert from "node:assert/strict";
import type { ChromiumDesktop } from "../src/platform/chromium/desktop.ts";
import { until } from "./until.ts";

/** Answers the box with this text, once it is there: presses the button with this label, or chooses these paths. */
export async function answerDialog(
  { records }: Pick<ChromiumDesktop, "records">,
  text: string,
  answer: string | string[],
): Promise<void> {
  const find = () => records.dialogs.find((box) => `${box.text}\n${box.detail}`.includes(text));
  const box = await until(find, `a box that says "${text}"`);
  if (box.kind === "message" && !box.buttons.includes(String(answer)))
    assert.fail(`"${box.text}" has no button "${answer}", only: ${box.buttons.join(", ")}.`);
  box.answer(answer);
  await until(() => box.problem || !records.dialogs.includes(box), `an answer to "${box.text}"`);
  assert.ok(!records.dialogs.includes(box), `"${box.text}" is still open. ${box.problem}`);
}
