import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, frame, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { AgentUsageSummary } from "../../../common/contract/records/usage.ts";
import { createHistoryTotals } from "../dictation/history-totals.ts";
import { computeStreak, fmtElapsed, fmtResetAt, fmtUsd, longestStreak } from "./formats.ts";
import {
  all,
  bridge,
  button,
  card,
  chatRow,
  daysOf,
  loginRow,
  openHome,
  period,
  seen,
  summaryOf,
} from "./usage.fixture.ts";

const MINUTE = 60_000;
const ADA = { cli: "claude", id: "default", account: "ada@example.com" } as const;
const usageWindow = (label: string, usedPercent: number, hours = 3) => ({
  label,
  usedPercent,
  resetsAt: Date.now() + hours * 60 * MINUTE,
  resetText: "",
});
const answerSummary = (more: Partial<AgentUsageSummary>) =>
  bridge.answer("usageSummary", () => ({ ok: true, summary: summaryOf(more), logins: [] }));

test("a newcomer is shown the way to Agents, but not before the chats have been read", async () => {
  const home = await openHome();
  assert.deepEqual(seen(".home-nothing, .home-table"), []);
  home.report([]);
  await home.backendSays({}, []);
  assert.deepEqual(
    [card("Agents"), card("Tokens"), seen(".home-usage")],
    ["0", "0|0 in · 0 out", ["No agent logins yet."]],
  );
  await assertAccessible("an empty Home");
  await pictures("home-empty");
  await person.click(button("Open Agents"));
  assert.equal(document.body.dataset.view, "agents");
});

test("agents that work come first, then those that wait; a row keeps the focus while the list moves", async () => {
  const home = await openHome();
  const now = Date.now();
  const idle = Array.from({ length: 20 }, (_, index) =>
    chatRow(`idle ${index}`, { lastAt: now - (index + 200) * MINUTE }),
  );
  const rows = [
    ...idle,
    chatRow("failed", { state: "error", lastAt: now - 2 * MINUTE, contextTokens: 794, contextWindow: 1000 }),
    chatRow("asks", {
      state: "waiting",
      question: "Ship it?",
      lastAt: now - 125 * MINUTE,
      contextTokens: 795,
      contextWindow: 1000,
    }),
    chatRow("early", { state: "working", startedAt: now - 12 * MINUTE, lastAt: now }),
    chatRow("late", {
      state: "working",
      startedAt: now - 3 * MINUTE,
      activity: "Starting",
      accountLabel: "Work",
    }),
    chatRow("new", { state: "unread", project: "", cli: "" }),
  ];
  home.report(rows);
  assert.deepEqual(["Agents", "Running", "Waiting on you", "Unread answer"].map(card), ["25", "2", "2", "1"]);
  assert.deepEqual(seen("button.home-row").slice(0, 5), [
    "Claude Work|shop|late|Running · Starting|3m|Measuring",
    "Claude|shop|early|Running|12m|Measuring",
    "Claude|shop|asks|Asked: Ship it?|2h 05m ago|80%",
    "Claude|shop|failed|Ended in an error|2m ago|79%",
    "Agent|new|Finished · new answer|Not measured",
  ]);
  assert.deepEqual([all(".home-counters .home-dot").length, seen(".home-context.is-warning")], [24, ["80%"]]);

  await person.click(button("Show more"));
  await person.click(button("Show more"));
  assert.deepEqual(
    [button("Show more"), document.activeElement === all("button.home-row")[20]],
    [undefined, true],
  );
  home.report(rows.map((row) => (row.id === "idle 15" ? { ...row, state: "working", startedAt: now } : row)));
  assert.equal(document.activeElement, all("button.home-row")[0]);
  await person.press("Enter");
  assert.deepEqual([home.opened, document.body.dataset.view], [["idle 15"], "agents"]);
});

test("a range picked during the count-up wins and is kept; a first read that fails shows dashes, not zeros", async () => {
  await openHome(() => answerSummary({ week: period(1200, 6), month: period(5_700_000, 1234) }));
  button("30 days").click();
  await frame();
  await frame();
  assert.deepEqual(
    [card("Tokens"), card("Agent turns")],
    ["5.7M|5.1M in · 570.0k out", "1,234|247 chats · 4 projects"],
  );

  const home = await openHome(() => bridge.answer("usageSummary", () => ({ ok: false, error: "No." })), {
    keepStore: true,
  });
  assert.deepEqual([seen("h2")[0], card("Tokens")], ["Last 30 days", "-|Could not read the saved chats"]);
  await person.click(button("All time"));
  assert.equal(card("Agent turns"), "-");
  answerSummary({ totals: period(10, 1) });
  await home.frame.showView("today");
  await until(() => card("Tokens") === "10|9 in · 1 out");
});

test("the figures end on the account picked last, which is marked, and which is let go when it has left", async () => {
  const accounts = [
    { ...ADA, id: "work", turns: 3 },
    { cli: "codex", id: "old", account: "", turns: 1 },
  ];
  const prepare = () => {
    bridge.answer("usageSummary", ({ login }) => ({
      ok: true,
      logins: [{ ...ADA, label: "Default" }],
      summary: summaryOf({
        accounts,
        week: period(login ? 10 : 500),
        login: login ? { ...login, untracked: 1 } : null,
      }),
    }));
    bridge.answer("usageWindows", () => ({
      ok: true,
      at: 0,
      accounts: [loginRow(ADA), loginRow({ id: "b" })],
    }));
  };
  const home = await openHome(prepare);
  const release = bridge.hold("usageSummary");
  await home.frame.showView("today");
  await person.click(button("All accounts"));
  assert.deepEqual(seen("[role^=menuitem]"), [
    "All accounts",
    "ada@example.com",
    "Signed-in account|Past turns only",
  ]);
  await person.click(button("ada@"));
  await until(() => button("Claude · ada@example.com"));
  release();
  await until(() => card("Tokens")?.startsWith("10|"));
  assert.match(seen(".home-note")[0]!, / 1 older Claude turn counts under All accounts only\.$/);
  assert.deepEqual(
    all(".home-login").map(({ classList }) => classList.contains("is-picked")),
    [true, false],
  );

  await openHome(() => answerSummary({}), { keepStore: true });
  assert.deepEqual(
    bridge.calls("usageSummary").map(([{ login }]) => login),
    [ADA, null],
  );
  assert.ok(button("All accounts"));
});

test("hidden, Home asks and draws nothing; a turn that ended meanwhile forces the next read of the windows", async () => {
  const home = await openHome();
  await home.frame.showView("agents");
  const changes = new MutationObserver(() => {});
  changes.observe(document.getElementById("view-today")!, {
    subtree: true,
    childList: true,
    attributes: true,
  });
  bridge.tell("chat", { kind: "turn-end", ok: true });
  home.report([chatRow("a")]);
  await home.backendSays({ total_words: 5 }, []);
  assert.deepEqual([changes.takeRecords().length, bridge.calls("usageSummary").length], [0, 1]);

  for (let times = 0; times < 2; times++) {
    await home.frame.showView("today");
    await frame();
  }
  assert.deepEqual(
    bridge.calls("usageWindows").map(([{ force }]) => force),
    [true, true, false],
  );
});

test("in a minimised window a turn's end starts no CLI, and Home catches up when the window is back", async () => {
  await openHome();
  const reads = () => [bridge.calls("usageSummary").length, bridge.calls("usageWindows").length];
  const setHidden = (value: boolean) => {
    Object.defineProperty(document, "hidden", { value, configurable: true });
    document.dispatchEvent(new Event("visibilitychange"));
  };
  setHidden(true);
  bridge.tell("chat", { kind: "turn-end", ok: true });
  await frame();
  const whileAway = reads();
  setHidden(false);
  await frame();
  assert.deepEqual(
    [whileAway, reads()],
    [
      [1, 1],
      [2, 2],
    ],
  );
  assert.deepEqual(bridge.calls("usageWindows").at(-1), [{ force: true }]);
});

test("a login's block says how old its figures are, and a failed read takes none away", async () => {
  const windows = [
    usageWindow("5 hours", 74),
    usageWindow("week", 75),
    { label: "week · Opus", usedPercent: 95, resetsAt: 0, resetText: "8pm" },
  ];
  const resetsAt = new Date(2099, 0, 5, 9).getTime();
  const accounts = [
    loginRow({ ...ADA, plan: "MAX", windows, error: "It hung.", at: Date.now() - 3 * MINUTE }),
    loginRow({ cli: "grok", id: "b", label: "Work", plan: "api", resetsAt }),
  ];
  const home = await openHome(() => bridge.answer("usageWindows", () => ({ ok: true, at: 0, accounts })));
  bridge.answer("usageWindows", () => ({ ok: false, error: "" }));
  await home.frame.showView("today");
  await frame();
  assert.deepEqual(seen(".home-login-who"), ["Claude|Max|ada@example.com", "Grok|API|Work"]);
  assert.deepEqual(seen(".home-usage-note"), [
    "Last read 3m ago. It hung.",
    "No usage reported. Resets Mon, Jan 5, 2099 at 9:00 AM.",
  ]);
  assert.deepEqual(
    [seen(".is-warning .home-percent"), seen(".is-out")],
    [["75%"], ["Week · Opus|95%|Resets 8:00 PM"]],
  );

  await openHome(() => bridge.answer("usageWindows", () => ({ ok: false, error: "" })));
  assert.deepEqual(seen(".home-usage"), ["Could not read the usage windows."]);
});

const nine = new Date(2026, 0, 5, 9).getTime();
for (const [told, shown] of Object.entries({
  "with its date": { ...usageWindow("5 hours", 100), resetsAt: nine + 60 * MINUTE },
  "as a time of day": { ...usageWindow("5 hours", 100), resetsAt: 0, resetText: "10am" },
}))
  test(`an allowance whose end is told ${told} is read once more when that has come`, async () => {
    const { setInterval } = window;
    const { now } = Date;
    let tick = () => {};
    window.setInterval = ((run: () => void, ms: number) => {
      if (ms === 30_000) tick = run;
      return 0;
    }) as typeof window.setInterval;
    const windows = [shown];
    Date.now = () => nine;
    try {
      await openHome(() =>
        bridge.answer("usageWindows", () => ({ ok: true, at: 0, accounts: [loginRow({ windows })] })),
      );
      const reads: number[] = [];
      for (const minutes of [57, 61, 62]) {
        Date.now = () => nine + minutes * MINUTE;
        tick();
        await frame();
        reads.push(bridge.calls("usageWindows").length);
      }
      assert.deepEqual(reads, [1, 2, 2]);
      // What the main process has read within the last minute may be from before.
      assert.deepEqual(bridge.calls("usageWindows").at(-1), [{ force: true }]);
    } finally {
      Object.assign(window, { setInterval });
      Date.now = now;
    }
  });

test("time saved by dictation goes by the user's own rate, and by typing speed only when there is none", async () => {
  const home = await openHome();
  const days = daysOf(() => 0).map(({ date }, index) => ({
    date,
    words: index > 83 && index < 90 ? 98 : 0,
    durationSec: 30,
  }));
  await home.backendSays(undefined, undefined);
  assert.ok(!/\d/.test(card("Saved by dictation") ?? ""), "no figure before the first answer");
  await home.backendSays(undefined, days.toReversed());
  assert.equal(card("Saved by dictation"), "15 min|588 words · 6-day streak");
  await home.backendSays({ total_words: 2400, est_minutes_saved: 120, total_dictations: 31 }, undefined);
  assert.equal(card("Saved by dictation"), "29 min|588 words · 6-day streak");
  await person.click(button("All time"));
  assert.equal(card("Saved by dictation"), "2.0 hrs|2,400 words · 6-day streak");

  document.querySelector(".home-column")!.prepend(createHistoryTotals(home.stats));
  assert.deepEqual(seen(".history-totals > p"), ["2h|Time saved", "2,400|Words", "31|Dictations"]);
  assert.deepEqual(
    all(".history-week li")
      .slice(-2)
      .map(({ dataset }) => dataset.tip),
    ["98 words, 2m saved", "0 words, 0m saved"],
  );
});

test("Wren's cost is asked only while Wren is on, and a late answer for another range is dropped", async () => {
  const asked: { days: number; answer(costUsd: number): void }[] = [];
  const usageSummary = (days: number) =>
    new Promise((resolve) =>
      asked.push({ days, answer: (costUsd) => resolve({ ok: true, costUsd, talkMs: 276_000, talks: 3 }) }),
    );
  Object.assign(window, { zpVoice: { usageSummary } });
  const home = await openHome();
  assert.deepEqual([asked.length, card("Spent on Wren")], [0, undefined]);
  home.frame.applyAppFeatures({ wren: true });
  await person.click(button("All time"));
  asked[1]!.answer(0.004);
  asked[0]!.answer(7);
  await frame();
  assert.deepEqual(
    [asked.map(({ days }) => days), card("Spent on Wren")],
    [[7, 400], "<$0.01|4.6 min talked · 3 talks"],
  );
});

test("figures are written in their short forms", () => {
  assert.deepEqual([59_400, 59_600, 97 * 60 * MINUTE].map(fmtElapsed), ["59s", "1m", "4d 1h"]);
  assert.deepEqual([0, 99.999, 1234.4].map(fmtUsd), ["$0.00", "$100.00", "$1,234"]);
  const time = new Date(2026, 9, 12, 0, 5).getTime();
  assert.deepEqual([fmtResetAt(time, time), fmtResetAt(-1)], ["Mon, Oct 12 at 12:05 AM", ""]);
  assert.deepEqual([[], [1, 1, 0], [0, 1, 1], [1, 0, 0]].map(computeStreak), [0, 2, 2, 0]);
  assert.equal(longestStreak([1, 1, 1, 0, 1]), 3);
});

for (const [name, daysInUse] of [
  ["day", 1],
  ["year", 365],
] as const) {
  test(`after a ${name} of use every block has its figures`, async () => {
    const isYear = daysInUse > 1;
    const daily = daysOf((ago) =>
      ago >= daysInUse || ago % 7 === 5 ? 0 : ((ago * 37) % 23) * 310_000 + 840_000,
    );
    const shares = (names: string[]) =>
      names.slice(0, daysInUse).map((name, at) => ({
        name,
        tokens: 9e8 / 2 ** at / (isYear ? 1 : 1070),
        turns: isYear ? 2400 >> at : 5,
        share: isYear ? 0.5 / 2 ** at : 1,
      }));
    const home = await openHome(() => {
      answerSummary({
        daily,
        week: isYear ? period(31_400_000, 162) : period(840_000, 5),
        totals: period(1.8e9, isYear ? 4720 : 5),
        hours: Array.from({ length: 24 }, (_, hour) => ({
          hour,
          turns: 3,
          tokens:
            isYear || hour === 9
              ? Math.max(0, 50 - Math.min((hour - 9) ** 2, (hour - 14) ** 2) * 2) * 1e6
              : 0,
        })),
        models: shares(["Opus 5", "GPT-5.5", "Sonnet 5", "Kimi K3"]).map((one, at) => ({
          ...one,
          label: one.name,
          cli: ["Claude Code", "Codex", "Claude Code", "Kimi Code"][at]!,
        })),
        projects: shares([
          "shop",
          "a-project-with-a-very-long-folder-name-that-never-ends-at-all",
          ..."abcdefg",
        ]).map((one) => ({ ...one, path: `/home/ada/${one.name}` })),
        durations: ["Under 1 min", "1 to 5 min", "5 to 15 min", "15 to 30 min", "Over 30 min"].map(
          (label, at) => ({
            key: "under1",
            label,
            turns: isYear ? [1200, 2400, 800, 250, 70][at]! : [2, 3, 0, 0, 0][at]!,
          }),
        ),
      });
      const accounts = [
        loginRow({
          ...ADA,
          plan: "max",
          windows: [
            usageWindow("5 hours", 42),
            usageWindow("week", 78, 90),
            usageWindow("week · Opus", 97, 90),
          ],
        }),
        loginRow({
          cli: "codex",
          id: "w",
          label: "Work",
          plan: "plus",
          windows: [usageWindow("5 hours", 8), usageWindow("week", 31, 50)],
        }),
        loginRow({
          cli: "agy",
          account: "ada.augusta.lovelace@analytical.example.com",
          windows: [{ ...usageWindow("5 hours · Other models", 0), info: "GPT-OSS uses this limit" }],
          error: "agy did not answer /usage in time.",
          at: Date.now() - 9 * MINUTE,
        }),
        loginRow({ cli: "cursor", error: "Cursor account limits are available in your Cursor dashboard." }),
      ];
      bridge.answer("usageWindows", () => ({ ok: true, at: 0, accounts: accounts.slice(0, daysInUse) }));
    });
    const states = ["unread", "working", "waiting", "error"] as const;
    home.report(
      Array.from({ length: isYear ? 412 : 2 }, (_, at) =>
        chatRow(`${at}`, {
          title: ["Checkout rounding", "Move the mail queue off the main database", "Flaky login test"][
            at % 3
          ]!,
          cli: ["claude", "codex", "opencode"][at % 3]!,
          accountLabel: at === 1 ? "Work" : "",
          state: states[at] ?? "idle",
          question: "Shall I also migrate the old orders, or leave them?",
          startedAt: Date.now() - 4 * MINUTE,
          lastAt: Date.now() - (at * at * 40 + 2) * MINUTE,
          contextTokens: ((at * 29) % 90) + 5,
          contextWindow: 100,
        }),
      ),
    );
    await home.backendSays(
      { total_words: 9000, est_minutes_saved: 160 },
      daily.map(({ date, turns }) => ({ date, words: turns * 9 })),
    );
    await until(() => card("Agent turns")?.startsWith(isYear ? "162|" : "5|"));
    assert.deepEqual(seen(".home-block > header").slice(1, 3), [
      isYear
        ? "Current streak · 5 days|Best in 13 weeks · 6 days"
        : "Current streak · 1 day|Best in 13 weeks · 1 day",
      "Time of day|Peak 9:00 AM to 10:00 AM",
    ]);
    const cells = all(".home-heatmap > i");
    assert.equal((cells.length - 1) % 7, new Date().getDay(), "today stands in its weekday's row");
    await assertAccessible(`Home after a ${name}`);
    await pictures(`home-${name}`);
  });
}

async function pictures(name: string): Promise<void> {
  const { dataset } = document.documentElement;
  const size = [innerWidth, innerHeight] as const;
  for (const [theme, width] of [
    ["light", 720],
    ["dark", 1440],
  ] as const) {
    Object.assign(dataset, { theme, agentTheme: theme === "light" ? "light" : "tamsel" });
    await person.resize(width, 2100);
    const home = document.querySelector(".home")!;
    assert.equal(home.scrollWidth, home.clientWidth, `nothing sticks out at ${width}`);
    await picture(`${name}-${theme}`);
  }
  await person.resize(...size);
}
