import { assert } from "../../../test/pages/harness.ts";
import { timedTest } from "../design/page.fixture.ts";
import { showToast } from "./toast.ts";

timedTest("a toast goes soon, but not before its sentences can be read", async (turn) => {
  const isOn = () => document.getElementById("toast")?.classList.contains("is-on");
  const note = "The worktree branches from HEAD, so anything uncommitted in the project is not in it.";
  for (const [text, leastMs, mostMs] of [
    ["Copied", 1000, 1500],
    [note, 4000, 5000],
  ] as const) {
    showToast(text, "quiet");
    await turn(leastMs);
    assert.equal(isOn(), true, text);
    await turn(mostMs - leastMs);
    assert.equal(isOn(), false, text);
  }
});
