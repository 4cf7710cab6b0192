/** Every look of the composer fits its pane. With TAMSEL_PICTURES set, each is saved as a picture too. */
import { bridge, setTheme } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { flashNote } from "../model/notes.ts";
import { drawn, fillComposer, openComposer, send, startTurn } from "./composer.fixture.ts";

const DRAFT = "Work the totals out once for the whole cart, and keep the rounding as it is today.\n".repeat(
  14,
);

const LOOKS: Record<string, () => Promise<unknown>> = {
  idle: async () => {},
  draft: async () => fillComposer({ text: DRAFT, attachments: [], pastes: [] }),
  running: () => startTurn("Make it faster"),
  async queue() {
    (await startTurn("Make it faster")).stream("I'll start with the place where the rows are priced.");
    await send("Then add a test for an empty cart");
    bridge.answer("chatJoin", () => ({ ok: true }));
    await send("Keep the rounding as it is");
    await person.type("And one more");
  },
  "model-menu": () => person.click(drawn("#agentModelBtn")),
  "model-list": () => send("/model"),
  "model-search": () => send("/model").then(() => person.type("o")),
  async reviewer() {
    await person.click(drawn("#agentModelBtn"));
    await person.press("End");
  },
  "mode-menu": () => person.click(drawn("#agentModeBtn")),
  toast: () => send("/planner"),
  "approval-menu": () => person.click(drawn("#agentApprovalBtn")),
};

for (const [theme, width] of [
  ["tamsel", 1100],
  ["light", 640],
] as const) {
  test(`in the theme ${theme}, ${width} pixels wide`, async () => {
    await person.resize(width, 620);
    for (const [name, act] of Object.entries(LOOKS)) {
      await openComposer(
        { fast: true, reviewerChoiceId: "codex:big" },
        { switches: { agentApprovalPicker: true } },
      );
      setTheme(theme);
      await act();
      await frame();
      for (const animation of document.getAnimations())
        if (animation.effect?.getTiming().iterations === 1) animation.finish();
      await picture(`${name}-${theme}-${width}`);
      for (const holder of [drawn("#agentComposer"), menu.element() ?? drawn("#agentChatScroll")]) {
        assert.ok(holder.scrollWidth <= holder.clientWidth, `${name} overflows sideways`);
        assert.ok(holder.getBoundingClientRect().right <= width, `${name} leaves the window`);
      }
    }
  });
}

test("the message box says which model answers, however little room the other buttons leave", async () => {
  await openComposer(
    { reviewerChoiceId: "codex:big", approvalLevel: "ask", effort: "xhigh" },
    { switches: { agentApprovalPicker: true } },
  );
  const words = () =>
    [...document.querySelectorAll<HTMLElement>(".agent-chip > span")]
      .filter((part) => part.checkVisibility() && part.textContent)
      .map(({ textContent }) => textContent);
  const check = async (where: string) => {
    await frame();
    await frame();
    const label = drawn("#agentModelLabel");
    assert.ok(label.scrollWidth <= label.clientWidth && label.clientWidth > 0, `cut ${where}`);
  };
  const seen = [];
  for (const width of [1100, 800, 740, 680, 560]) {
    await person.resize(width, 620);
    await check(`at ${width}`);
    seen.push(words().join(" "));
  }
  assert.deepEqual(seen, [
    "Opus 5 X-High Big 6 High Build Ask for approval",
    "Opus 5 X-High Build Ask for approval",
    "Opus 5 X-High Build",
    "Opus 5 X-High",
    "Opus 5",
  ]);

  await person.resize(800, 620);
  await check("at 800 again");
  setTheme("green");
  await check("in the wide letters of another theme");
  setTheme("tamsel");

  await startTurn("Make it faster");
  for (const width of [800, 740, 700, 680, 640, 600]) {
    await person.resize(width, 620);
    await person.type("a");
    await check(`beside both Send and Stop at ${width}`);
    await person.press("Backspace");
  }
});

test("a long notice stands over the message box and stays in a narrow window", async () => {
  await person.resize(720, 620);
  await openComposer();
  flashNote("Your projects could not be saved. ".repeat(5), "error");
  const { left, right } = drawn("#toast").getBoundingClientRect();
  assert.ok(left >= 0 && right <= 720, `from ${left} to ${right}`);
});

test("a notice is seen over a preview that hides the message box", async () => {
  await openComposer();
  flashNote("Saved");
  drawn(".agent-workspace").classList.add("preview-expanded");
  const toast = drawn("#toast");
  // A hidden element has its size all the same, but nothing can be pressed in it.
  toast.style.pointerEvents = "auto";
  await frame();
  await frame();
  const { x, y, width, height } = toast.getBoundingClientRect();
  assert.equal(document.elementFromPoint(x + width / 2, y + height / 2), toast);
});
