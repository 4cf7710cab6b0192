import "./transcript.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, test } from "../../../../test/pages/harness.ts";
import { buildLiveWords } from "./live-words.ts";

test("a text that is longer than the screen shows its newest words, as text", async () => {
  let tell: (heard: { text: string }) => void = () => {};
  Object.assign(window, { zenpodTranscript: { onUpdate: (listener: typeof tell) => (tell = listener) } });
  const box = buildLiveWords();
  document.body.append(box);
  assert.equal(box.hidden, true);
  tell({ text: `${"many words ".repeat(2000)}<b>the last</b>` });
  const { bottom } = box.getBoundingClientRect();
  const range = document.createRange();
  range.setStart(box.firstChild!, box.textContent!.length - 4);
  range.setEnd(box.firstChild!, box.textContent!.length);
  assert.ok(range.getBoundingClientRect().bottom <= bottom);
  assert.deepEqual([box.children.length, box.classList.contains("is-clipped")], [0, true]);

  tell({ text: "Short again." });
  assert.equal(box.classList.contains("is-clipped"), false);
  await assertAccessible("the live words");
});
