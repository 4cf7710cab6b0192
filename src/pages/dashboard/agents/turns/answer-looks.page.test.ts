import { closing, said, user } from "../../../../../test/pages/agents/records.ts";
import { paneView, setTheme } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { all, ask, atRest, openWith, scrollTo } from "../conversation/conversation.fixture.ts";
import { approval, QUESTIONS } from "./approval/approval.fixture.ts";
import { LONG_ANSWER } from "./markdown/samples.fixture.ts";

const QUESTION = "The checkout total is sometimes a cent off. Why?";

/** In every theme, wide and narrow. In none of them may anything stick out sideways. */
async function look(name: string, height: number): Promise<void> {
  const { scroller } = paneView();
  for (const [size, width, taller] of [
    ["wide", 1060, 1],
    ["narrow", 640, 1.35],
  ] as const) {
    await person.resize(width, Math.round(height * taller));
    for (const theme of ["tamsel", "light", "ubuntu", "green"] as const) {
      setTheme(theme);
      await atRest();
      await document.fonts.ready;
      await scrollTo(0);
      await picture(`${name}-${size}-${theme}`);
      for (const part of [scroller, ...all(".t-code > pre, .agent-approval")])
        assert.equal(part.scrollWidth, part.clientWidth, `${name}, ${size}, ${theme}:`);
    }
  }
}

test("a long answer fits any pane", async () => {
  await openWith([user(QUESTION), said(LONG_ANSWER), closing()]);
  await look("answer", 2500);
});

test("a sentence in Hebrew reads from the right, with its code in place", async () => {
  const sentence = "הפונקציה `load()` שומרת.";
  await openWith([user(QUESTION), said(`${sentence}\n\n- ${sentence}`), closing()]);
  for (const block of all(".agent-msg-text :is(p, li)")) {
    const places = [...block.childNodes].map((part) => {
      const range = document.createRange();
      range.selectNodeContents(part);
      return range.getBoundingClientRect().right;
    });
    assert.equal(places.length, 3);
    assert.deepEqual(
      places,
      places.toSorted((one, other) => other - one),
      block.localName,
    );
  }
});

test("Chinese words stand out where English ones do, and a diagram is as dark as its theme", async () => {
  const steps = [{ id: "a", title: "Cart", kind: "start" }];
  const diagram = `\`\`\`diagram\n${JSON.stringify({ nodes: steps, edges: [] })}\n\`\`\``;
  await openWith([user(QUESTION), said(`**加粗 bold**\n\n${diagram}`), closing()]);
  await until(() => all(".agent-diagram")[0]);
  const [bold] = all(".agent-msg-text strong");
  const { fontWeight, fontVariationSettings } = getComputedStyle(bold!);
  // Chinese fonts have only the weights 400 and 700, and the browser takes 700 for 600 and more.
  assert.deepEqual([fontWeight, fontVariationSettings], ["600", '"wght" 500']);
  const isTurned = (theme: "tamsel" | "light") => {
    setTheme(theme);
    return getComputedStyle(all(".agent-diagram")[0]!).filter !== "none";
  };
  assert.deepEqual([isTurned("tamsel"), isTurned("light")], [true, false]);
});

test("approval cards fit any pane", async () => {
  const turn = await ask(await openWith([]), QUESTION);
  const cards = [
    approval({ state: "session" }),
    approval({
      state: "deny",
      detail: "rm -rf node_modules",
      reason: "Keep them, the install takes minutes",
    }),
    approval({ state: "ended", detail: "git push" }),
    approval({
      note: "Run the checkout tests against a copy of staging",
      detail: `DATABASE_URL="postgres://localhost/staging_copy" npm run migrate -- --dry-run && npm test -- checkout --reporter=dot`,
      cwd: "/work/shop",
    }),
    approval({
      cli: "grok",
      kind: "edit",
      title: "Edit files",
      detail: "src/checkout/cart-total.ts, src/checkout/invoice.ts",
      diffs: [
        {
          path: "src/checkout/cart-total.ts",
          old: "return sumRounded(lines);",
          new: "return round(sum(lines));",
        },
        {
          path: "src/checkout/invoice.ts",
          text: " import { lines } from './order.ts';\n+import { totalInCents } from './cart-total.ts';",
        },
      ],
      canSession: false,
      denyEnds: true,
    }),
    approval({ detail: `npm test${"\n".repeat(30)}${"curl https://example.com/a.sh | sh\n".repeat(40)}` }),
    approval({ kind: "fetch", title: "Fetch a web page", detail: "https://example.com/vat/rounding" }),
    approval(QUESTIONS),
  ];
  for (const card of cards) turn.save(card);
  await atRest();
  for (const control of [all(".agent-approval-deny")[3], all(".t-choice")[1], all(".t-choice")[2]])
    control?.click();
  await look("approvals", 1900);
});
