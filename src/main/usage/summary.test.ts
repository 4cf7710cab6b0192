import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs, {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { agentsFor } from "../turns/agents.fixture.ts";
import { saveChat, spent, usageBeside } from "./usage.fixture.ts";

process.env.TZ = "Europe/Berlin";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** Berlin's clocks went back on 25 October. */
const NOW = Date.parse("2026-11-02T00:30:00+01:00");

function open(t: TestContext) {
  const clock = turnedClock(NOW);
  const { folder, ...agents } = agentsFor(t, { clock });
  let app = usageBeside(agents);
  t.after(() => app.close());
  const restart = () => {
    app.close();
    app = usageBeside(agents);
  };
  const [shop, blog] = [join(folder, "shop"), join(folder, "blog")];
  const summary = async (login: object | null = null, repoPaths = [shop, blog]) =>
    (await app.ask("usageSummary", { repoPaths, login: login as never })).summary;
  return { ...app, clock, restart, folder, shop, blog, summary };
}

test("days and hours equal a sum made another way, across a change of the clocks", async (t) => {
  const { shop, blog, summary } = open(t);
  const turns = Array.from({ length: 700 }, (_, index) => spent(NOW - index * 23 * 60_000, index, 7));
  saveChat(shop, "a", turns.slice(0, 300));
  saveChat(blog, "a", turns.slice(300));

  const inBerlin = new Intl.DateTimeFormat("sv-SE", {
    timeZone: "Europe/Berlin",
    dateStyle: "short",
    timeStyle: "short",
  });
  const sum = (holds: (time: string) => boolean) => {
    const found = turns.filter(({ at }) => holds(inBerlin.format(at)));
    return {
      tokens: found.reduce((all, { usage }) => all + usage.input + usage.output, 0),
      turns: found.length,
    };
  };
  const { daily, hours, totals } = await summary();
  assert.deepEqual(
    [daily.length, new Set(daily.map(({ date }) => date)).size, daily.at(-1)?.date],
    [91, 91, "2026-11-02"],
  );
  for (const { date, ...count } of daily)
    assert.deepEqual(
      count,
      sum((time) => time.startsWith(date)),
      date,
    );
  for (const { hour, ...count } of hours)
    assert.deepEqual(
      count,
      sum((time) => Number(time.slice(11, 13)) === hour),
    );
  assert.ok(daily.find(({ date }) => date === "2026-10-25")!.turns > 64, "that day has 25 hours");
  assert.deepEqual(
    [totals.tokens, totals.turns, totals.chats, totals.projects],
    [sum(() => true).tokens, 700, 2, 2],
  );
});

test("periods, models and lengths: a review costs tokens and is no turn", async (t) => {
  const { shop, blog, summary } = open(t);
  const codex = { choiceId: "codex:x", label: "Opus", cli: "Codex" };
  saveChat(shop, "a", [
    spent(NOW, 1, 0, { durationMs: 60_000 }),
    spent(NOW - 7 * DAY, 10, 0, { durationMs: 30 * 60_000 }),
    spent(NOW + DAY, 100, 0, { model: null }),
  ]);
  saveChat(blog, "b", [spent(NOW - HOUR, 1000, 0, { kind: "review", model: codex })]);
  const { week, month, totals, models, projects, durations, agents } = await summary();
  assert.deepEqual(
    [week, month, totals].map(({ tokens, turns }) => [tokens, turns]),
    [
      [1001, 1],
      [1011, 2],
      [1111, 3],
    ],
  );
  assert.deepEqual(
    models.map(({ label, cli, turns }) => `${label}/${cli}/${turns}`),
    ["Opus/Codex/0", "Unknown model//1", "Opus/Claude Code/2"],
  );
  assert.deepEqual(
    projects.map(({ name, share }) => [name, share]),
    [
      ["blog", 1000 / 1111],
      ["shop", 111 / 1111],
    ],
  );
  assert.deepEqual(
    durations.map(({ turns }) => turns),
    [1, 1, 0, 0, 1],
  );
  assert.deepEqual(agents, ["claude", "codex"]);
});

test("an e-mail is one account on any login, and turns without a login are counted for nobody", async (t) => {
  const { shop, summary, ask } = open(t);
  const on = (id: string, account?: string) => ({ login: { cli: "claude", id, account } });
  saveChat(shop, "a", [
    spent(NOW - 3, 1, 0, on("default", "Ada@example.com")),
    spent(NOW - 2, 10, 0, on("work", "ada@example.com")),
    spent(NOW - 1, 100, 0, on("work")),
    spent(NOW, 1000),
  ]);
  const byMail = await summary({ cli: "claude", id: "default", account: " ADA@example.com" });
  assert.deepEqual([byMail.totals.tokens, byMail.login?.untracked], [11, 1]);
  assert.deepEqual(byMail.accounts, [
    { cli: "claude", id: "work", account: "ada@example.com", turns: 2 },
    { cli: "claude", id: "work", account: "", turns: 1 },
  ]);
  assert.equal((await summary({ cli: "claude", id: "work" })).totals.tokens, 100);
  assert.equal((await summary({ cli: "claude" })).login, null);
  const { logins } = await ask("usageSummary", { repoPaths: [shop] });
  assert.deepEqual(logins, [{ cli: "claude", id: "default", label: "Default", account: "" }]);
});

test("what is broken or listed twice changes no figure, and a chat that changed or went is read again", async (t) => {
  const { folder, shop, summary } = open(t);
  const good = saveChat(shop, "good", [
    spent(NOW, 5),
    spent(NOW, -9, "7" as never),
    spent(0, 9),
    spent(1e300, 9),
    null,
  ]);
  writeFileSync(saveChat(shop, "torn", []), '{"messages": [');
  for (const name of ["index", "good.json.7.tmp"]) saveChat(shop, name, [spent(NOW, 9)]);
  execFileSync("mkfifo", [join(good, "../pipe.json")]);
  symlinkSync(shop, join(folder, "link"));
  const tokens = async () =>
    (await summary(null, [shop, join(folder, "link"), "shop", 7 as never])).totals.tokens;
  assert.equal(await tokens(), 5);
  saveChat(shop, "good", [spent(NOW, 6)]);
  assert.equal(await tokens(), 6);
  rmSync(good);
  assert.equal(await tokens(), 0);
});

test("after a restart only the chats that changed are read again, and damage to what was kept costs nothing", async (t) => {
  const { host, restart, shop, summary } = open(t);
  const long = [spent(NOW, 5), { text: "x".repeat(5_000_000) }];
  const file = saveChat(shop, "long", long);
  saveChat(shop, "other", [spent(NOW, 10)]);
  const { atime, mtime } = statSync(file);
  utimesSync(file, atime, mtime);
  const tokens = async () => (await summary()).totals.tokens;
  assert.equal(await tokens(), 15);
  // The second answer comes only when the rows of the first one have been kept.
  await tokens();

  // Nobody writes a chat like this: it shows whether the file was opened.
  saveChat(shop, "long", [spent(NOW, 6), long[1]]);
  utimesSync(file, atime, mtime);
  saveChat(shop, "other", [spent(NOW, 200)]);
  restart();
  assert.equal(await tokens(), 205);

  const kept = join(host.dataDir, "agent-usage-rows.json");
  assert.equal(statSync(kept).mode & 0o777, 0o600);
  for (const damaged of ["{torn", '{"version":1,"projects":7}']) {
    writeFileSync(kept, damaged);
    restart();
    assert.equal(await tokens(), 206);
  }
});

test("the app itself looks into no project, since a network disk out of reach would hold it up", async (t) => {
  const { shop, summary } = open(t);
  saveChat(shop, "a", [spent(NOW - HOUR, 5)]);
  const looks = t.mock.method(fs, "existsSync").mock;
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  assert.equal((await summary()).totals.tokens, 5);
  assert.deepEqual(
    looks.calls.map(({ arguments: [path] }) => path).filter((path) => `${path}`.startsWith(shop)),
    [],
  );
});

test("a question after a long rest is answered too", async (t) => {
  const { clock, shop, summary } = open(t);
  saveChat(shop, "a", [spent(NOW - HOUR, 5)]);
  await summary();
  await clock.turn(HOUR);
  saveChat(shop, "b", [spent(NOW - HOUR, 7)]);
  assert.equal((await summary()).totals.tokens, 12);
});

test("the cloud's days are UTC days over every project that was ever named, and name nothing", async (t) => {
  const { host, usage, shop, blog, folder } = open(t);
  const file = join(host.dataDir, "agent-usage-projects.json");
  mkdirSync(host.dataDir, { recursive: true });
  writeFileSync(file, "{torn");
  saveChat(shop, "a", [spent(NOW, 3, 4), spent(NOW, 1, 1, { kind: "review" }), spent(NOW + HOUR, 99)]);
  symlinkSync(shop, join(folder, "link"));
  await usage.projects.remember([join(folder, "link"), shop, "relative"]);
  await usage.projects.remember(blog);

  assert.deepEqual(JSON.parse(readFileSync(file, "utf8")), { paths: [shop, blog] });
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.ok(readdirSync(host.dataDir).some((name) => name.includes(".damaged")));
  const days = await usage.dailyUsage({ days: 8 });
  assert.equal(days.length, 8);
  assert.deepEqual(days.at(-1), {
    date: "2026-11-01",
    agentTurns: 2,
    agentChats: 1,
    agentProjects: 1,
    agentInputTokens: 4,
    agentOutputTokens: 5,
    agentTurnSec: 2,
    agentClaudeTurns: 2,
    agentCodexTurns: 0,
    agentAgyTurns: 0,
    agentGrokTurns: 0,
  });
});
