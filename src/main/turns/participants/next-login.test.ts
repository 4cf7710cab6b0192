import assert from "node:assert/strict";
import { test } from "node:test";
import { until } from "../../../../test/until.ts";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { regionTime, resetWords } from "../../base/region-time.ts";
import { isQuotaError, isTransientLimit, quotaReset } from "../agent-quota.ts";
import {
  agentsFor,
  CODEX,
  given,
  OPUS,
  type OpenAgents,
  onDisk,
  rowsOf,
  type Script,
} from "../agents.fixture.ts";

const SPENT = "You've hit your limit · resets soon (Asia/Calcutta)";
const LIFTS_AT = Date.UTC(2100, 0, 4, 3);

function errorsInSight(chat: ChatAddress): string[] {
  return onDisk(chat).messages.flatMap((row) => (row.kind === "error" && !row.resolved ? row.text : []));
}

async function addLogin(app: OpenAgents, label: string) {
  return given(await app.zp.profileAdd({ cli: "claude", label })).profile;
}

test("limits are told from other errors, and a busy service from a spent allowance", () => {
  const at = (day: number, hour: number, minute: number) => new Date(2026, 7, day, hour, minute).getTime();
  for (const [text, ...expected] of [
    ["You've hit your limit · resets 8:20pm", true, false, `at ${regionTime(at(8, 20, 20))}`],
    [
      "You’ve hit your usage limit. Try again at Aug 10th, 2026 8:20 PM.",
      true,
      false,
      `Mon at ${regionTime(at(10, 20, 20))}`,
    ],
    ["spend limit reached (daily; resets tomorrow)", true, false, "tomorrow"],
    ["You're out of usage credits · resets 8:20pm", true, false, `at ${regionTime(at(8, 20, 20))}`],
    ["You're out of credits. Add credits to continue using Codex.", true, false, ""],
    ["You exceeded your current quota, please check your plan and billing details.", true, false, ""],
    ["Free usage exceeded, add credits", true, false, ""],
    ["API Error: 429 Insufficient balance. Please recharge.", true, false, ""],
    ["429 Too Many Requests", true, true, ""],
    ["overloaded_error", true, true, ""],
    ["Overloaded", true, true, ""],
    ["Selected model is at capacity. Please try a different model.", true, true, ""],
    ["Overloaded functions need one return type", false, false, ""],
    ["429 RESOURCE_EXHAUSTED", true, false, ""],
    ["TypeError: x\n at run (cli.js:429:17)\n at main (cli.js:8:429)", false, false, ""],
    ["Error 529 on line 14290", false, false, ""],
    ["You've hit your stride. No limit here", false, false, ""],
    ["JavaScript heap out of memory", false, false, ""],
  ] as const)
    assert.deepEqual(
      [isQuotaError(text), isTransientLimit(text), quotaReset(text, at(8, 12, 0)).resetText],
      expected,
      text,
    );
});

test("with no other login the chat is offered the other agents", async (t) => {
  const app = agentsFor(t);
  for (const [error, limit, words] of [
    [
      "429 Too Many Requests",
      { resetText: "", transient: true, spent: [] },
      /^Claude Code is busy right now/,
    ],
    [SPENT, { resetText: "soon", transient: false, spent: ["claude"] }, /^Claude Code resets soon\. Switch/],
    [
      "You've hit your limit · resets 2100-01-04 03:00 UTC",
      {
        resetText: resetWords(LIFTS_AT, Date.now()),
        resetsAt: LIFTS_AT,
        transient: false,
        spent: ["claude"],
      },
      /^Claude Code resets .* Switch/,
    ],
  ] as const) {
    const chat = await app.newChat();
    app.engine.next.push(() => ({ ok: false, error }));
    await app.zp.chatSend({ ...chat, text: "Go" });
    const row = onDisk(chat).messages.at(-1)!;
    assert.deepEqual(row.kind === "error" && row.limit, { cli: "claude", ...limit });
    assert.match(row.text, words);
    // The next message may come after a sign-in elsewhere, of which a kept process would know nothing.
    assert.equal(app.engine.released.includes(chat.chatId), !limit.transient);
  }
});

test("the error that ends a turn decides between busy and spent, not a retry before it", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  app.engine.next.push((agent) => {
    agent.tell({ kind: "retry", message: "429 Too Many Requests" }, { kind: "error", message: SPENT });
    return { ok: false, error: SPENT };
  });
  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.match(errorsInSight(chat).join("|"), /^Claude Code resets soon\.[^|]*$/);
});

test("two chats that hit one login's limit both move to the next, which stays fresh", async (t) => {
  const app = agentsFor(t);
  const [second] = [await addLogin(app, "Work"), await addLogin(app, "Spare")];
  const chats = [await app.newChat(), await app.newChat()];
  const runsOut: Script = async (agent) => {
    await until(() => app.engine.agents.length === 2);
    agent.tell({ kind: "session", sessionId: "old" }, { kind: "error", message: SPENT });
    return { ok: false, error: SPENT };
  };
  app.engine.next.push(runsOut, runsOut);

  const outcomes = await Promise.all(chats.map((chat) => app.zp.chatSend({ ...chat, text: "Go" })));

  assert.deepEqual(
    app.moves.map(({ from, to }) => `${from} to ${to}`),
    ["Default to Work", "Default to Work"],
  );
  for (const { error } of outcomes)
    assert.equal(error, "Default hit its usage limit. Claude Code now uses Work.");
  for (const chat of chats) {
    assert.match(errorsInSight(chat).join("|"), /^Default hit its limit, so this chat moved to Work\.[^|]*$/);
    await app.zp.chatSend({ ...chat, text: "Again" });
    const { options, prompt } = app.engine.last;
    assert.deepEqual([options.env?.CLAUDE_CONFIG_DIR, options.sessionId], [second.dir, ""]);
    assert.match(prompt, /## You\n\nGo.*Again$/s);
  }
});

test("the user is asked to send a message again only while nothing was done about it", async (t) => {
  const app = agentsFor(t);
  for (const label of ["Work", "Spare"]) await addLogin(app, label);
  for (const [steps, words] of [
    [[], /Send your message again to carry on/],
    [[{ kind: "tool", name: "Bash", detail: "mail Ada" }], /moved to Spare\. Send a message to carry on/],
  ] as const) {
    const chat = await app.newChat();
    app.engine.next.push((agent) => agent.tell(...steps) ?? { ok: false, error: SPENT });
    await app.zp.chatSend({ ...chat, text: "Send the mails" });
    assert.match(errorsInSight(chat).join("|"), words);
  }
});

test("a chat whose login runs out never moves to one that is signed out", async (t) => {
  const app = agentsFor(t);
  const lost = await addLogin(app, "Lost");
  const [first, second] = [await app.newChat(), await app.newChat()];
  await app.zp.chatSetModels({ ...first, accountId: lost.id });
  app.engine.next.push(() => ({ ok: false, error: "Not logged in · Please run /login" }));
  await app.zp.chatSend({ ...first, text: "Go" });

  app.engine.next.push(() => ({ ok: false, error: SPENT }));
  await app.zp.chatSend({ ...second, text: "Go" });
  assert.match(errorsInSight(second).join("|"), /^Claude Code resets soon/);

  given(await app.zp.chatSend({ ...first, text: "Go" }));
  const third = await app.newChat();
  app.engine.next.push(() => ({ ok: false, error: SPENT }));
  await app.zp.chatSend({ ...third, text: "Go" });
  assert.match(errorsInSight(third).join("|"), /moved to Lost/, "its login works again");
});

test("a login that answers again is no longer out of usage", async (t) => {
  const app = agentsFor(t);
  const spentAfter = async (coderChoiceId: string) => {
    const chat = await app.newChat({ coderChoiceId });
    app.engine.next.push(() => ({ ok: false, error: SPENT }));
    await app.zp.chatSend({ ...chat, text: "Go" });
    const row = onDisk(chat).messages.at(-1)!;
    return row.kind === "error" && row.limit?.spent;
  };
  assert.deepEqual(await spentAfter(OPUS), ["claude"]);
  assert.deepEqual(await spentAfter(CODEX), ["claude", "codex"]);
  given(await app.zp.chatSend({ ...(await app.newChat({ coderChoiceId: OPUS })), text: "Go" }));
  assert.deepEqual(await spentAfter(CODEX), ["codex"]);
});

test("a chat that the user has moved meanwhile stays there, and still says why its turn failed", async (t) => {
  const app = agentsFor(t);
  await addLogin(app, "Work");
  const chat = await app.newChat();
  app.engine.next.push(async () => {
    await app.zp.chatSetModels({ ...chat, coderChoiceId: CODEX });
    return { ok: false, error: SPENT };
  });
  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.deepEqual(
    [onDisk(chat).accountId, rowsOf(onDisk(chat)).at(-1)],
    ["", "error: Default hit its limit."],
  );
});

test("a chat that is pinned to no login never resumes a thread in another login's folder", async (t) => {
  const app = agentsFor(t);
  const work = await addLogin(app, "Work");
  const chat = await app.newChat();
  const threadOn = async (id: string) => {
    await app.zp.profileSetActive({ cli: "claude", id });
    await app.zp.chatSend({ ...chat, text: "Go" });
    return app.engine.last.options.sessionId;
  };
  assert.deepEqual(
    [await threadOn("default"), await threadOn(work.id), await threadOn("default"), await threadOn(work.id)],
    ["", "", "thread-1", "thread-2"],
  );
});

test("a stopped turn moves no login, and limit reports are told once", async (t) => {
  const app = agentsFor(t);
  await addLogin(app, "Work");
  const chat = await app.newChat();
  const near = { kind: "rate-limit", status: "allowed_warning", message: "Near", resetsAt: 77 } as const;
  const reached = { ...near, status: "rejected", message: "Reached" } as const;
  app.engine.usual = (agent) =>
    agent.tell(near, { ...near, resetsAt: 78 }, reached, reached, { kind: "retry", message: SPENT }) ?? {
      ok: false,
      outcome: "stopped",
    };

  await app.zp.chatSend({ ...chat, text: "One" });
  await app.zp.chatSend({ ...chat, text: "Two" });

  assert.deepEqual(app.moves, []);
  assert.equal(app.events.filter(({ kind }) => kind === "note").length, 1);
  assert.deepEqual(errorsInSight(chat), ["Reached", "Reached"]);
});
