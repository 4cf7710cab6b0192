import { bridge, setTheme, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { patchChat } from "../model/chats/listed-chats.ts";
import { redraw } from "../model/redraw.ts";
import { openComposer, send, startTurn } from "./composer.fixture.ts";

const lines = () =>
  [...document.querySelectorAll(".agent-notices span")].map(({ textContent }) => textContent);

test("what a turn notes stands until the next message, and what it says of its login until that is over", async () => {
  await openComposer();
  await startTurn("Make it faster");
  const reset = Date.now() + 5 * 3_600_000;
  const near = "This login is near its weekly usage limit (85% used). It resets Mon at 6:29 PM.";
  bridge.tell("a", { kind: "note", text: near, until: reset });
  bridge.tell("a", { kind: "note", text: "The limit of yesterday.", until: Date.now() - 1 });
  bridge.tell("a", { kind: "note", text: "Fast mode was off for this answer: no credits." });
  bridge.tell("b", { kind: "note", text: "Of another chat." });
  await until(() => lines().length === 2);
  assert.deepEqual([lines()[0], toastText()], [near, ""]);
  for (const theme of ["tamsel", "light"] as const) {
    setTheme(theme);
    await picture(`notices-${theme}`);
  }

  bridge.turns.get("a")!.end("Done.");
  await send("And now?");
  await until(() => lines().join() === near);
  patchChat("a", { coderChoiceId: "codex:big" });
  redraw.composer();
  await until(() => lines().length === 0);
  patchChat("a", { coderChoiceId: "claude:opus" });
  redraw.composer();
  await until(() => lines().length === 1);
  await person.click(document.querySelector('.agent-notices [aria-label="Dismiss"]')!);
  await until(() => lines().length === 0);
});
